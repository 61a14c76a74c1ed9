// Commands that change the map and the view of it.
#include <algorithm>

#include "game/data/error_report.h"
#include "game/data/limits.h"
#include "game/data/paths.h"
#include "game/data/text.h"
#include "game/play/commands/files.h"
#include "game/play/map/map_view.h"
#include "game/play/map/people.h"
#include "game/play/scripts/command_run.h"
#include "game/presentation/images.h"
#include "game/presentation/screen_effects.h"
#include "library/files/streams.h"

namespace varn {

using limits::Clamp;

// Takes effect after this frame's scripts, even if this script is stopped first. The next command runs on the new map.
static void Transfer(CommandRun& run) {
    enum Flag { HalfTiles = 1, WithTransition = 2 };
    TransientState& now = run.game.now;
    // A transfer whose transition has begun is not replaced.
    if (now.transfer && now.transfer->transition && !now.transfer->nextFrame) return run.RunAgain();
    const auto [map, x, y, flags, direction] = run.Ints<5>();
    const int unit = flags & HalfTiles ? 1 : 2;
    const bool transition = flags & WithTransition || (now.transfer && now.transfer->transition);
    if (transition) varn::HoldScreen(run.game);
    now.transfer = {.map = map < 0 ? run.game.state.map.id : map,
                    .x = Saturate(int64_t{x} * unit),
                    .y = Saturate(int64_t{y} * unit),
                    .direction = direction,
                    .transition = transition,
                    .nextFrame = transition && !now.screen.transition.held};
    run.Wait(WaitFor::Transfer, flags & WithTransition && run.game.state.system.transitionWaits, now.transfersDone);
}

static void Scroll(CommandRun& run) {
    enum Mode { ByCells, ByPixels, ToCell, ToHero };
    const auto [mode, x, y, speed, wait] = run.Ints<5>();
    const Game& game = run.game;
    Map& map = run.game.state.map;
    const int perPixel = 4, perCell = game.run.start.tileSize * perPixel;
    if (mode == ByCells || mode == ByPixels) {
        const int unit = mode == ByCells ? perCell : perPixel;
        map.StartScroll(Saturate(int64_t{x} * unit), Saturate(int64_t{y} * unit), speed);
    } else {
        const Player& hero = game.state.people->hero;
        const auto toHalfTiles = [](int cell) { return std::clamp(cell, -BeyondAnyMap, BeyondAnyMap) * 2; };
        const library::Point middle =
            mode == ToHero ? library::Point{hero.x, hero.y} : library::Point{toHalfTiles(x), toHalfTiles(y)};
        const library::Point view = ViewCentredOn(game, middle);
        const auto distanceTo = [&](const MapAxis& axis, int to) {
            return axis.Distance(axis.viewPosition, to, perCell);
        };
        map.StartScroll(distanceTo(map.x, view.x), distanceTo(map.y, view.y), speed);
    }
    if (wait) run.WaitUntil(WaitFor::Scroll);
}

static void ScrollLock(CommandRun& run) { run.game.state.system.scrollLocked = run.Int(0); }

static void EventsMove(CommandRun& run) { run.game.state.system.eventsMove = run.Int(0); }

static void SetTiles(CommandRun& run) {
    const auto [layer, x, y, tile, width, height, join] = run.Ints<7>();
    run.game.state.map.SetTiles(layer, {x, y, Saturate(int64_t{x} + width), Saturate(int64_t{y} + height)}, tile, join);
}

static void LoadTiles(CommandRun& run) {
    const auto [layer, x, y] = run.Ints<3>();
    const std::string file = run.Text(0);
    if (!MayUseFile(run.game, file, false)) return;
    if (library::GetFileSize(GameFile(file)) < 0) {
        ReportLines(run.game, Localize("Cannot find the following dungeon data"), file);
        return;
    }
    const auto text = ReadTextFile(file);
    if (!ReadOrReport(run.game, text)) return;
    const int left = std::clamp(x, -BeyondAnyMap, BeyondAnyMap);
    int row = std::clamp(y, -BeyondAnyMap, BeyondAnyMap);
    for (std::string_view line : Lines(*text)) {
        for (int column = left; !line.empty(); ++column) {
            const size_t end = std::min(line.find(','), line.size());
            run.game.state.map.SetTiles(layer, {column, row, column + 1, row + 1}, ReadNumber(line.substr(0, end)),
                                        false);
            line.remove_prefix(std::min(end + 1, line.size()));
        }
        ++row;
    }
}

static void TileFlags(CommandRun& run) {
    enum What { Set, Add, Remove, Restore };
    const auto [tile, flags, what] = run.Ints<3>();
    Game& game = run.game;
    auto& all = game.state.map.tileFlags;
    if (tile < 0 || size_t(tile) >= all.size()) return;
    int& current = all[size_t(tile)];
    switch (what) {
        case Set: current = flags; break;
        case Add: current |= flags; break;
        case Remove: current &= ~flags; break;
        case Restore: {
            const auto set = GetTileSet(game.data, game.state.map.tileset);
            current = size_t(tile) < set->flags.size() ? set->flags[size_t(tile)] : 0;
            break;
        }
        default: break;
    }
}

static void TileSet(CommandRun& run) {
    enum What { WholeSet, Image, AutotileImage };
    const auto [what, number] = run.Ints<2>();
    const std::string image = run.Text(0);
    Map& map = run.game.state.map;
    if (what == WholeSet)
        map.UseTileSet(run.game.data, number);
    else if (what == Image)
        map.tileImages[0] = image;
    else if (what == AutotileImage && number > 0 && size_t(number) < map.tileImages.size())
        map.tileImages[size_t(number)] = image;
    ++run.game.images->changes;
}

static void TileImage(CommandRun& run) {
    const auto [index, frames, period, x, y] = run.Ints<5>();
    const std::string file = run.Text(0);
    constexpr int maxIndex = 100032;  // the highest base tile
    if (index < 0 || index > maxIndex) return;
    auto& images = run.game.state.system.tileImages;
    if (size_t(index) >= images.size()) images.resize(size_t(index) + 1);
    images[size_t(index)] = {.file = file,
                             .frames = std::clamp(frames, 1, limits::Pixels),
                             .period = std::clamp(period, 1, limits::Frames),
                             .x = Clamp(x, limits::Pixels),
                             .y = Clamp(y, limits::Pixels)};
    ++run.game.images->changes;
}

// An image from the database has its own drift and follow rate, unless the command overrides them.
static void Backdrop(CommandRun& run) {
    enum Which { Panorama, Fog };
    const auto [which, number, x, y, follow, blend, opacity] = run.Ints<7>();
    const std::string file = run.Text(0);
    auto& system = run.game.state.system;
    BackdropSettings& backdrop = which == Fog ? system.fog : system.panorama;
    if (file.empty()) {
        SetBackdrop(run.game, backdrop, number);
    } else {
        backdrop = {};
        ParseBackdrop(backdrop, file);
    }
    if (x != Keep) backdrop.driftX = Clamp(x, limits::Pixels);
    if (y != Keep) backdrop.driftY = Clamp(y, limits::Pixels);
    if (follow != Keep) backdrop.followRate = Clamp(follow, limits::Pixels);
    if (which == Fog) {
        backdrop.blend = blend;
        backdrop.opacity = std::clamp(opacity, 0, 255);
    }
}

static void Zoom(CommandRun& run) {
    const auto [percent, x, y, frames, wait] = run.Ints<5>();
    const StartValues& start = run.game.run.start;
    const library::Point centre = {x == Keep ? start.ViewWidth() / 2 : Clamp(x, limits::Pixels),
                                   y == Keep ? start.ViewHeight() / 2 : Clamp(y, limits::Pixels)};
    run.game.state.map.zoom.GoTo(centre, std::clamp(percent, 1, limits::Percent),
                                 std::clamp(frames, 0, limits::Frames));
    if (wait) run.WaitUntil(WaitFor::Zoom);
}

// Power and speed are exponents: adding 1 doubles the effect.
static void Shake(CommandRun& run) {
    enum Axes { Horizontal = 1, Vertical = 2 };
    constexpr int endless = 100000, maxExponent = 10;
    const auto [axes, power, speed, frames, wait] = run.Ints<5>();
    Map& map = run.game.state.map;
    const auto shake = [&](MapAxis& axis) {
        axis.shakePower = 1 << std::clamp(power, 0, maxExponent);
        axis.shakeSpeed = 1 << std::clamp(speed, 0, maxExponent);
        axis.shakeRemaining = frames >= endless ? frames : std::max(frames, 0) + 1;
        axis.shakeDirection = 1;
    };
    if (power < 0) {
        map.x.shakeRemaining = map.y.shakeRemaining = 0;
        return;
    }
    if (axes & Horizontal) shake(map.x);
    if (axes & Vertical) shake(map.y);
    if (wait && frames > 0 && frames < endless)
        run.WaitFrames(frames * run.game.run.start.frameStep);  // a shake is timed in actual frames
}

constinit const CommandInfo MapRows[] = {
    {Code::Shake, "Shake", "n axes=3, v power=-1, v speed=0, v frames=0, n wait=0", "", 'W', Shake},
    {Code::Zoom, "Zoom", "v percent=100, v x=K, v y=K, v frames=0, n wait=0", "", 'W', Zoom},
    {Code::Transfer, "Transfer", "v map=-1, v x, v y, n flags=0, v direction=0", "", 'F', Transfer},
    {Code::Scroll, "Scroll", "n mode=0, v x, v y, v speed=3, n wait=0", "", 'W', Scroll},
    {Code::ScrollLock, "ScrollLock", "n on=1", "", '-', ScrollLock},
    {Code::SetTiles, "SetTiles", "v layer, v x, v y, v tile, v width=1, v height=1, n join=1", "", '-', SetTiles},
    {Code::TileFlags, "TileFlags", "v tile index, v flags, n what=0", "", '-', TileFlags},
    {Code::TileSet, "TileSet", "n what=0, v a", "P image", '-', TileSet},
    {Code::Backdrop, "Backdrop", "n which, v number, v x=K, v y=K, v follow=K, n blend=0, v opacity=255", "P file", '-',
     Backdrop},
    {Code::TileImage, "TileImage", "v index, v frames=1, v period=1, v x=0, v y=0", "P file", '-', TileImage},
    {Code::LoadTiles, "LoadTiles", "v layer, v x, v y", "P file", '-', LoadTiles},
    {Code::EventsMove, "EventsMove", "n on=1", "", '-', EventsMove},
};
constinit const std::span<const CommandInfo> MapCommands = MapRows;

}  // namespace varn
