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

struct PictureRange {
    int first, last;

    size_t Count() const { return std::min(size_t(std::abs(int64_t{last} - first)) + 1, limits::Pictures); }
};
PictureRange ReadPictureRange(const CommandRun& run) {
    const auto [first, last] = run.Ints<2>();
    return {first, last == Keep ? first : last};
}

std::optional<int> OptionalValue(int value, int limit = limits::Number) {
    return value == Keep ? std::nullopt : std::optional(Clamp(value, limit));
}

library::Point ClampedPoint(int x, int y) { return {Clamp(x, limits::Pixels), Clamp(y, limits::Pixels)}; }

ColorChange OptionalColor(int red, int green, int blue) {
    const auto part = [](int percent) {
        return percent == Keep ? std::nullopt : std::optional(std::clamp(percent, 0, 200));
    };
    return {part(red), part(green), part(blue)};
}

// Reads the thirteen arguments that describe a picture's appearance, starting at argument `first`.
PictureShow ReadAppearance(const CommandRun& run, size_t first) {
    enum BlendFlag { KeepBlend = 15, OnMap = 0x100, Tiled = 0x200 };
    const auto [pattern, opacity, blend, frames, zoomX, zoomY, angle, anchor, red, green, blue, delay, relative] =
        run.Ints<13>(first);
    PictureShow show{.anchor = anchor, .mapLinked = (blend & OnMap) != 0, .tiledWindow = (blend & Tiled) != 0};
    show.changes = {.relative = relative != 0,
                    .pattern = OptionalValue(pattern),
                    .opacity = OptionalValue(opacity),
                    .zoom = {OptionalValue(zoomX, limits::Percent), OptionalValue(zoomY, limits::Percent)},
                    .angle = OptionalValue(angle),
                    .color = OptionalColor(red, green, blue),
                    .frames = std::clamp(frames, 0, limits::Frames),
                    .delay = std::max(delay, 0)};
    if ((blend & KeepBlend) != KeepBlend) show.changes.blend = blend & KeepBlend;
    return show;
}

// Reads the same arguments for a move, which changes either both zoom factors or neither.
PictureMove ReadAppearanceChange(const CommandRun& run, size_t first) {
    PictureMove move = ReadAppearance(run, first).changes;
    if (!move.zoom[0] || !move.zoom[1]) move.zoom = {};
    return move;
}

void ReadCorners(const CommandRun& run, size_t first, PictureMove& move) {
    const auto coordinates = run.Ints<8>(first);
    for (size_t i = 0; i < move.positions.size(); ++i)
        move.positions[i] = ClampedPoint(coordinates[i * 2], coordinates[i * 2 + 1]);
    move.usesCorners = true;
}

// Logs the operation for each affected picture that is being watched in test play.
void LogWatchedPictures(Game& game, PictureRange range, Text what) {
    for (const int watched : game.now.scripts->watchedPictures)
        if (watched >= range.first && watched <= range.last)
            WriteDebugLine(game, Localize("# PictureWatch=> %d <%s>", watched, Localize(what)));
}

void Show(const CommandRun& run, PictureRange range, const PictureShow& show) {
    if (!ReserveTextBytes(run.game, show.source.size() * range.Count())) return;
    ShowPictures(run.game, range.first, range.last, show, run.interpreter.Location());
    LogWatchedPictures(run.game, range, "New");
}

void Move(const CommandRun& run, PictureRange range, const PictureMove& move) {
    for (PictureRecord& picture : run.game.state.pictures->Range(range.first, range.last)) {
        picture.Move(run.game, move);
        picture.movedBy = run.interpreter.Location();
    }
    LogWatchedPictures(run.game, range, "Move");
}

}  // namespace

static void Picture(CommandRun& run) {
    enum Kind { File, WindowOrShape };
    const PictureRange range = ReadPictureRange(run);
    const auto [kind, columns, rows, x, y] = run.Ints<5>(2);
    PictureShow show = ReadAppearance(run, 7);
    show.kind = kind == WindowOrShape ? PictureKind::Window : PictureKind::Image;
    show.source = run.Text(0);
    show.columns = Clamp(columns, limits::Pixels);
    show.rows = Clamp(rows, limits::Pixels);
    show.changes.positions[0] = ClampedPoint(x, y);
    Show(run, range, show);
}

static void PictureText(CommandRun& run) {
    const PictureRange range = ReadPictureRange(run);
    const auto [x, y] = run.Ints<2>(2);
    PictureShow show = ReadAppearance(run, 4);
    show.kind = PictureKind::Text;
    show.source = run.Text(0);
    show.changes.positions[0] = ClampedPoint(x, y);
    Show(run, range, show);
}

static void PictureQuad(CommandRun& run) {
    const PictureRange range = ReadPictureRange(run);
    const auto [columns, rows] = run.Ints<2>(2);
    PictureMove corners;
    ReadCorners(run, 4, corners);
    PictureShow show = ReadAppearance(run, 12);
    show.kind = PictureKind::Quad;
    show.source = run.Text(0);
    show.columns = columns;
    show.rows = rows;
    show.changes.positions = corners.positions;
    show.changes.usesCorners = true;
    Show(run, range, show);
}

static void MovePicture(CommandRun& run) {
    const PictureRange range = ReadPictureRange(run);
    const auto [x, y] = run.Ints<2>(2);
    PictureMove move = ReadAppearanceChange(run, 4);
    move.positions[0] = ClampedPoint(x, y);
    Move(run, range, move);
}

static void MoveQuad(CommandRun& run) {
    const PictureRange range = ReadPictureRange(run);
    PictureMove corners;
    ReadCorners(run, 2, corners);
    PictureMove move = ReadAppearanceChange(run, 10);
    move.positions = corners.positions;
    move.usesCorners = true;
    Move(run, range, move);
}

static void ErasePicture(CommandRun& run) {
    const PictureRange range = ReadPictureRange(run);
    const auto [frames, delay, red, green, blue] = run.Ints<5>(2);
    const PictureErase erase{std::clamp(frames, 0, limits::Frames), std::max(delay, 0),
                             OptionalColor(red, green, blue)};
    for (PictureRecord& picture : run.game.state.pictures->Range(range.first, range.last))
        picture.Erase(run.game, erase);
    LogWatchedPictures(run.game, range, "Delete");
}

// Each copy of a picture has its own strings.
static bool ReserveTextOfCopies(Game& game, PictureRange range, EffectCode effect, int source) {
    if (effect != EffectCode::Copy && effect != EffectCode::Move) return true;
    const PictureRecord* original = game.state.pictures->Find(source);
    const size_t copies = range.Count() - (effect == EffectCode::Move);
    return !original || ReserveTextBytes(game, TextBytesOf(*original) * copies);
}

static void PictureEffect(CommandRun& run) {
    const PictureRange range = ReadPictureRange(run);
    const auto [effect, a, b, c, frames] = run.Ints<5>(2);
    if (!ReserveTextOfCopies(run.game, range, EffectCode(effect), a)) return;
    ApplyToPictures(run.game, range.first, range.last, EffectCode(effect), {a, b, c, frames},
                    run.interpreter.Location());
    LogWatchedPictures(run.game, range, "Effect");
}

static void DropDelays(CommandRun& run) {
    const PictureRange range = ReadPictureRange(run);
    for (PictureRecord& picture : run.game.state.pictures->Range(range.first, range.last)) picture.delayed.clear();
    LogWatchedPictures(run.game, range, "Reset Delay");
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
