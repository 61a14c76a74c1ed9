// Commands that show, move and erase pictures. Each applies to the picture numbers from `first` to `last`.
#include <algorithm>
#include <optional>

#include "game/data/limits.h"
#include "game/play/scripts/command_run.h"
#include "game/play/scripts/scripts.h"
#include "game/play/scripts/text_budget.h"
#include "game/presentation/pictures.h"

namespace varn {
namespace {

using limits::Clamp;

struct Numbers {
    int first, last;

    size_t Count() const { return std::min(size_t(std::abs(int64_t{last} - first)) + 1, limits::Pictures); }
};
Numbers ReadNumbers(const CommandRun& run) {
    const auto [first, last] = run.Ints<2>();
    return {first, last == Keep ? first : last};
}

std::optional<int> Given(int value, int most = limits::Number) {
    return value == Keep ? std::nullopt : std::optional(Clamp(value, most));
}

library::Point PlaceAt(int x, int y) { return {Clamp(x, limits::Pixels), Clamp(y, limits::Pixels)}; }

ColorChange GivenColor(int red, int green, int blue) {
    const auto part = [](int percent) {
        return percent == Keep ? std::nullopt : std::optional(std::clamp(percent, 0, 200));
    };
    return {part(red), part(green), part(blue)};
}

// Reads the thirteen arguments that describe a picture's appearance, starting at argument `first`.
PictureShow ReadLook(const CommandRun& run, size_t first) {
    enum BlendFlag { KeepBlend = 15, OnMap = 0x100, Tiled = 0x200 };
    const auto [pattern, opacity, blend, frames, zoomX, zoomY, angle, anchor, red, green, blue, delay, relative] =
        run.Ints<13>(first);
    PictureShow show{.anchor = anchor, .mapLinked = (blend & OnMap) != 0, .tiledWindow = (blend & Tiled) != 0};
    show.look = {.relative = relative != 0,
                 .pattern = Given(pattern),
                 .opacity = Given(opacity),
                 .zoom = {Given(zoomX, limits::Percent), Given(zoomY, limits::Percent)},
                 .angle = Given(angle),
                 .color = GivenColor(red, green, blue),
                 .frames = std::clamp(frames, 0, limits::Frames),
                 .delay = std::max(delay, 0)};
    if ((blend & KeepBlend) != KeepBlend) show.look.blend = blend & KeepBlend;
    return show;
}

// Reads the same arguments for a move, which changes either both zoom factors or neither.
PictureMove ReadChange(const CommandRun& run, size_t first) {
    PictureMove move = ReadLook(run, first).look;
    if (!move.zoom[0] || !move.zoom[1]) move.zoom = {};
    return move;
}

void ReadCorners(const CommandRun& run, size_t first, PictureMove& look) {
    const auto places = run.Ints<8>(first);
    for (size_t i = 0; i < look.positions.size(); ++i) look.positions[i] = PlaceAt(places[i * 2], places[i * 2 + 1]);
    look.corners = true;
}

// Logs the operation for each affected picture that is being watched in test play.
void Tell(Game& game, Numbers numbers, Text what) {
    for (const int watched : game.now.scripts->watchedPictures)
        if (watched >= numbers.first && watched <= numbers.last)
            WriteDebugLine(game, Localize("# PictureWatch=> %d <%s>", watched, Localize(what)));
}

void Show(const CommandRun& run, Numbers numbers, const PictureShow& show) {
    if (!ReserveTextBytes(run.game, show.source.size() * numbers.Count())) return;
    ShowPictures(run.game, numbers.first, numbers.last, show, run.interpreter.Location());
    Tell(run.game, numbers, "New");
}

void Move(const CommandRun& run, Numbers numbers, const PictureMove& move) {
    for (PictureRecord& picture : run.game.state.pictures->Range(numbers.first, numbers.last)) {
        picture.Move(run.game, move);
        picture.movedBy = run.interpreter.Location();
    }
    Tell(run.game, numbers, "Move");
}

}  // namespace

static void Picture(CommandRun& run) {
    enum Kind { File, WindowOrShape };
    const Numbers numbers = ReadNumbers(run);
    const auto [kind, columns, rows, x, y] = run.Ints<5>(2);
    PictureShow show = ReadLook(run, 7);
    show.kind = kind == WindowOrShape ? PictureKind::Window : PictureKind::Image;
    show.source = run.Text(0);
    show.columns = Clamp(columns, limits::Pixels);
    show.rows = Clamp(rows, limits::Pixels);
    show.look.positions[0] = PlaceAt(x, y);
    Show(run, numbers, show);
}

static void PictureText(CommandRun& run) {
    const Numbers numbers = ReadNumbers(run);
    const auto [x, y] = run.Ints<2>(2);
    PictureShow show = ReadLook(run, 4);
    show.kind = PictureKind::Text;
    show.source = run.Text(0);
    show.look.positions[0] = PlaceAt(x, y);
    Show(run, numbers, show);
}

static void PictureQuad(CommandRun& run) {
    const Numbers numbers = ReadNumbers(run);
    const auto [columns, rows] = run.Ints<2>(2);
    PictureMove corners;
    ReadCorners(run, 4, corners);
    PictureShow show = ReadLook(run, 12);
    show.kind = PictureKind::Quad;
    show.source = run.Text(0);
    show.columns = columns;
    show.rows = rows;
    show.look.positions = corners.positions;
    show.look.corners = true;
    Show(run, numbers, show);
}

static void MovePicture(CommandRun& run) {
    const Numbers numbers = ReadNumbers(run);
    const auto [x, y] = run.Ints<2>(2);
    PictureMove move = ReadChange(run, 4);
    move.positions[0] = PlaceAt(x, y);
    Move(run, numbers, move);
}

static void MoveQuad(CommandRun& run) {
    const Numbers numbers = ReadNumbers(run);
    PictureMove corners;
    ReadCorners(run, 2, corners);
    PictureMove move = ReadChange(run, 10);
    move.positions = corners.positions;
    move.corners = true;
    Move(run, numbers, move);
}

static void ErasePicture(CommandRun& run) {
    const Numbers numbers = ReadNumbers(run);
    const auto [frames, delay, red, green, blue] = run.Ints<5>(2);
    const PictureErase erase{std::clamp(frames, 0, limits::Frames), std::max(delay, 0), GivenColor(red, green, blue)};
    for (PictureRecord& picture : run.game.state.pictures->Range(numbers.first, numbers.last))
        picture.Erase(run.game, erase);
    Tell(run.game, numbers, "Delete");
}

// Each copy of a picture has its own strings.
static bool ReserveTextOfCopies(Game& game, Numbers numbers, EffectCode effect, int source) {
    if (effect != EffectCode::Copy && effect != EffectCode::Move) return true;
    const PictureRecord* original = game.state.pictures->Find(source);
    const size_t copies = numbers.Count() - (effect == EffectCode::Move);
    return !original || ReserveTextBytes(game, TextBytesOf(*original) * copies);
}

static void PictureEffect(CommandRun& run) {
    const Numbers numbers = ReadNumbers(run);
    const auto [effect, a, b, c, frames] = run.Ints<5>(2);
    if (!ReserveTextOfCopies(run.game, numbers, EffectCode(effect), a)) return;
    ApplyToPictures(run.game, numbers.first, numbers.last, EffectCode(effect), {a, b, c, frames},
                    run.interpreter.Location());
    Tell(run.game, numbers, "Effect");
}

static void DropDelays(CommandRun& run) {
    const Numbers numbers = ReadNumbers(run);
    for (PictureRecord& picture : run.game.state.pictures->Range(numbers.first, numbers.last)) picture.delayed.clear();
    Tell(run.game, numbers, "Reset Delay");
}

constinit const CommandInfo PictureRows[] = {
    {Code::Picture, "Picture", "v first, v last=K, n kind=0, v columns=1, v rows=1, v x, v y, look", "P file", '-',
     Picture},
    {Code::PictureText, "PictureText", "v first, v last=K, v x, v y, look", "T text", '-', PictureText},
    {Code::PictureQuad, "PictureQuad",
     "v first, v last=K, v columns=1, v rows=1, v x0, v y0, v x1, v y1, v x2, v y2, v x3, v y3, look", "P file", '-',
     PictureQuad},
    {Code::MovePicture, "MovePicture", "v first, v last=K, v x, v y, changed look", "", '-', MovePicture},
    {Code::MoveQuad, "MoveQuad", "v first, v last=K, v x0, v y0, v x1, v y1, v x2, v y2, v x3, v y3, changed look", "",
     '-', MoveQuad},
    {Code::ErasePicture, "ErasePicture", "v first, v last=K, v frames=0, v delay=0, v red=K, v green=K, v blue=K", "",
     '-', ErasePicture},
    {Code::PictureEffect, "PictureEffect", "v first, v last=K, n effect, v a=0, v b=0, v c=0, v frames=0", "", '-',
     PictureEffect},
    {Code::DropDelays, "DropDelays", "v first, v last=K", "", '-', DropDelays},
};
constinit const std::span<const CommandInfo> PictureCommands = PictureRows;

}  // namespace varn
