#include "map/current_map.h"

#include <cmath>

#include "data/error_report.h"
#include "game.h"
#include "interpreter/parallel_common_event.h"
#include "interpreter/script_state.h"
#include "map/map_view.h"
#include "messages/messages.h"
#include "presentation/sound_manager.h"

namespace varn {
namespace {

void UpdateScroll(MapAxis& axis, int tileSize, int viewPixels) {
    const int step = std::clamp(axis.scrollLeft, -axis.scrollStep, axis.scrollStep);
    if (step) axis.display = KeepOnMap(axis, axis.display + step, tileSize, viewPixels);
    axis.scrollLeft -= step;
}

// Swings between both sides; when its time is over it goes on until it comes through the middle.
void UpdateShake(MapAxis& axis, int frameStep, int tileSize) {
    if (axis.shakeLeft > 0 || axis.shakeOffset) {
        const int change = axis.shakeSpeed * axis.shakePower * axis.shakeDirection * 64 / frameStep / 10;
        const int next = axis.shakeOffset + change, widest = axis.shakePower * 128;
        const bool sameSide = (axis.shakeOffset > 0 && next > 0) || (axis.shakeOffset < 0 && next < 0);
        axis.shakeOffset = axis.shakeLeft > 1 || sameSide ? next : 0;
        if (axis.shakeOffset > widest) axis.shakeDirection = -1;
        if (axis.shakeOffset < -widest) axis.shakeDirection = 1;
        if (axis.shakeLeft > 0 && axis.shakeLeft < Shake::Endless) --axis.shakeLeft;
    }
    axis.shakePixels = axis.shakeOffset * tileSize / 2048;
}

// The panorama that the map itself has; a map may leave the running one alone.
void ChoosePanorama(const Game& game, int map, BackdropSettings& panorama) {
    const Database& sysDB = game.data->sysDB;
    constexpr int number = 4, description = 7;
    if (GetDBFieldCount(sysDB, sys::Maps) <= number) return;
    const int chosen = GetNumber(sysDB, {sys::Maps, map, number});
    if (chosen >= -1) {
        ChooseBackdrop(game, panorama, chosen);
    } else if (chosen == -3 && GetDBFieldCount(sysDB, sys::Maps) > description) {
        panorama.x = panorama.y = panorama.follow = 0;
        DescribeBackdrop(panorama, GetText(sysDB, {sys::Maps, map, description}));
    }
}

// How far the hero stands off the screen's middle.
library::Point CameraOffset(const Game& game) {
    const auto [x, y] = game.state.system.cameraOffset;
    return {std::clamp(x, -BeyondAnyMap, BeyondAnyMap), std::clamp(y, -BeyondAnyMap, BeyondAnyMap)};
}

}  // namespace

int KeepOnMap(const MapAxis& axis, int display, int tileSize, int viewPixels) {
    const int size = axis.cells * tileSize * 4;
    return axis.loops ? Wrap(display, size) : std::max(0, std::min(display, size - viewPixels * 4));
}

std::optional<MapData> ReadMapFile(const Game& game, int map) {
    const std::string file = GetText(game.data->sysDB, {sys::Maps, map, 0});
    auto read = LoadMap(*game.data, file.empty() ? file : game.run.start.dataFolder + file);
    if (!ReadOrReport(read, "マップ移動エラー")) return {};
    return *std::move(read);
}

void Game_CurrentMap::TakeTiles(MapData& file) {
    x.cells = file.width;
    y.cells = file.height;
    layers = Shared<Layers>(std::move(file.layers));
}

bool Game_CurrentMap::Setup(Game& game, int map) {
    auto file = ReadMapFile(game, map);
    if (!file) {
        game.now.outcome = Outcome::Ends;
        return false;
    }
    Setup(game, map, std::move(*file));
    return true;
}

void Game_CurrentMap::Setup(Game& game, int map, MapData file) {
    id = map;
    TakeTiles(file);
    UseTileSet(game, file.tileset);
    for (MapAxis* axis : {&x, &y}) axis->display = axis->scrollLeft = 0;
    ChoosePanorama(game, map, game.state.system.panorama);
    MakeEvents(game, file);
    if (game.now.scripts->parallel.empty()) CollectParallelEvents(game);  // else they go on
}

void Game_CurrentMap::UseTileSet(const Game& game, int number) {
    const auto set = GetTileSet(*game.data, number);
    tileset = number;
    tileImages = set->images;
    tileFlags = set->flags;
    terrainTags = set->tags;
}

void Game_CurrentMap::MakeEvents(Game& game, const MapData& file) {
    name = file.name;
    const int loop = GetNumber(game.data->sysDB, {sys::Maps, id, 3});
    x.loops = loop == 1 || loop == 3;
    y.loops = loop == 2 || loop == 3;
    const auto changes = [](const auto& page) { return ChangesByItself(page.start); };
    refreshAlways = std::ranges::any_of(game.data->commonEvents, changes);
    refreshRequested = false;
    for (Game_Event& event : events)
        if (event.parallel) event.parallel->Clear(game);
    events.clear();
    crowd = {};
    events.reserve(file.events.size());
    for (const auto& event : file.events) {
        events.emplace_back(game, event);
        refreshAlways |= std::ranges::any_of(event->pages, changes);
    }
    for (Game_Event& event : events) event.Begin(game);
}

void Game_CurrentMap::Restore(Game& game, MapData file) {
    // The map may have grown since: its events find their places on it as it is now.
    const auto saved = std::tuple(x.cells, y.cells, layers);
    TakeTiles(file);
    if (tileset < 0 || size_t(tileset) >= game.data->tileSets.size()) tileset = file.tileset;
    const auto set = GetTileSet(*game.data, tileset);
    terrainTags = set->tags;
    if (tileFlags.empty()) tileFlags = set->flags;  // the flags of old saves are of no use

    const std::vector<Game_Event> oldEvents = std::exchange(events, {});
    MakeEvents(game, file);
    if (tilesSaved) std::tie(x.cells, y.cells, layers) = saved;
    bool missing = false;
    for (const Game_Event& old : oldEvents) {
        Game_Event* event = FindEvent(old.id);
        missing |= !event;
        if (!event) event = &*events.emplace(std::ranges::lower_bound(events, old.id, {}, &Game_Event::id));
        event->TakeSaved(game, old);
    }
    if (missing)
        ShowErrorBox(Say("【警告】エディットにより、これから表示しようとしているマップのイベント数が、セーブ時より少な"
                         "くなっています！"),
                     Say("このままイベントを起動させると、IDズレや強制終了エラーが発生する可能性があります"),
                     Say("安全のため、この後、マップを再移動するなどして、マップの再読み込みを行ってください。"));
    x.display = KeepOnMap(x, x.display, game.run.start.tileSize, game.run.start.ViewWidth());
    y.display = KeepOnMap(y, y.display, game.run.start.tileSize, game.run.start.ViewHeight());
    game.state.player.Resume(game);
    for (Game_Character& follower : game.state.player.followers) follower.Resume(game);
    refreshRequested = true;
}

void Game_CurrentMap::PlayMapSound(Game& game) {
    constexpr int fadeFrames = 5, byFile = -3;
    const Database& sysDB = game.data->sysDB;
    const struct {
        int kind, entryField, fileField;
    } sounds[] = {{SoundManager::Music, 1, 5}, {SoundManager::Ambience, 2, 6}};
    for (const auto& [kind, entryField, fileField] : sounds) {
        int entry = GetNumber(sysDB, {sys::Maps, id, entryField});
        if (entry == byFile && GetDBFieldCount(sysDB, sys::Maps) > fileField) {
            const std::string file = GetText(sysDB, {sys::Maps, id, fileField});
            entry = game.sound->PlayFile(game, {.kind = kind, .text = file, .frames = fadeFrames});
        }
        if (entry >= -1) game.sound->PlayListed(game, kind, entry, fadeFrames);
    }
}

void Game_CurrentMap::RefreshEvents(Game& game) {
    refreshRequested = false;
    if (id < 0) return;
    for (Game_Event& event : events) event.Refresh(game);
    for (ParallelCommonEvent& common : game.now.scripts->parallel) common.RefreshStart(game);
}

void Game_CurrentMap::Update(Game& game) {
    game.now.commandsRun = 0;
    if (refreshRequested || refreshAlways) RefreshEvents(game);
    const int tileSize = game.run.start.tileSize;
    for (const auto& [axis, pixels] : {std::pair{&x, game.run.start.ViewWidth()}, {&y, game.run.start.ViewHeight()}}) {
        UpdateScroll(*axis, tileSize, pixels);
        UpdateShake(*axis, game.run.start.frameStep, tileSize);
    }
    zoom.Update();
    crowd.BeginFrame(2 * x.cells, 2 * y.cells);
    for (const Game_Event& event : events) crowd.Add(event.id, event.x, event.y);
    for (Game_Event& event : events) event.Update(game);
    frames = (frames + 1) % 2400000;
}

void Game_CurrentMap::Zoom::GoTo(library::Point centre, int percent, int frames) {
    const std::array target = {centre.x, centre.y, percent};
    for (size_t i = 0; i < way.size(); ++i) way[i] = {target[i], current[i]};
    // A view that is not zoomed has no centre. It takes the other's, so that this point keeps still on the way.
    auto& [x, y, zoom] = way;
    for (Tween<int>* part : {&x, &y})
        if (zoom.start == 100)
            part->start = part->target;
        else if (zoom.target == 100)
            part->target = part->start;
    time = {frames, frames};
}

void Game_CurrentMap::Zoom::Update() {
    time.Pass();
    for (size_t i = 0; i < way.size(); ++i) {
        current[i] = way[i].At(time);
        if (time.left <= 0) way[i].start = current[i];
    }
}

void Game_CurrentMap::StartScroll(int dx, int dy, int speed) {
    const double length = std::max(1.0, std::hypot(dx, dy));
    const int step = 1 << std::clamp(speed + (speed < 8), 1, 20);
    for (const auto& [axis, way] : {std::pair{&x, dx}, {&y, dy}}) {
        const int distance = std::clamp(way, -(1 << 30), 1 << 30);  // can be added to any display
        axis->scrollLeft = distance;
        axis->scrollStep = std::max(1, speed == 8 ? std::abs(distance) : int(step * std::abs(distance / length)));
    }
}

void Game_CurrentMap::FollowHero(const Game& game, library::Point before) {
    if (game.state.system.scrollLocked) return;
    const Game_Player& hero = game.state.player;
    const int tileSize = game.run.start.tileSize;
    const auto follow = [&](MapAxis& axis, int from, int to, int pixels, int offset) {
        const int before = to / 4 - axis.display / 4, place = std::max(before, axis.Inside(before, tileSize));
        const int offMiddle = 2 * place - (pixels + 2 * offset - tileSize);
        if ((to > from && offMiddle > 0) || (to < from && offMiddle < 0))
            axis.display = KeepOnMap(axis, axis.display + to - from, tileSize, pixels);
    };
    const library::Point offset = CameraOffset(game);
    follow(x, before.x, hero.fineX, game.run.start.ViewWidth(), offset.x);
    follow(y, before.y, hero.fineY, game.run.start.ViewHeight(), offset.y);
}

Game_Event* Game_CurrentMap::FindEvent(int event) {
    const auto found = std::ranges::lower_bound(events, event, {}, &Game_Event::id);
    return found != events.end() && found->id == event ? &*found : nullptr;
}

int Game_CurrentMap::FindEventByName(std::string_view wanted) const {
    int found = -1;
    for (const Game_Event& event : events)
        if (event.source && event.source->name == wanted) found = event.id;
    return found;
}

bool Game_CurrentMap::Covers(const Game_Character& character, int column, int row) const {
    const auto way = [](const MapAxis& axis, int place, int from) {
        const int size = 2 * axis.cells;
        return axis.loops ? Wrap(place - from, size) : Wrap(place, size) - from;
    };
    const int off = way(x, column, character.x), below = way(y, row, character.y);
    return (off == 0 || off == 1) && (below == 0 || (character.tall && below == 1));
}

int Game_CurrentMap::FindEventAt(int column, int row) const {
    for (const Game_Event& event : events)
        if (Covers(event, column, row) && !event.through && event.HasGraphic()) return event.id;
    return -1;
}

library::Point DisplayAround(const Game& game, library::Point halfTile) {
    const int tileSize = game.run.start.tileSize;
    const auto around = [&](const MapAxis& axis, int place, int pixels, int offset) {
        return KeepOnMap(axis, (2 * place + 2) * tileSize - 2 * pixels - 4 * offset, tileSize, pixels);
    };
    const library::Point offset = CameraOffset(game);
    return {around(game.state.map.x, halfTile.x, game.run.start.ViewWidth(), offset.x),
            around(game.state.map.y, halfTile.y, game.run.start.ViewHeight(), offset.y)};
}

bool ChangeMap(Game& game) {
    Game_CurrentMap& map = game.state.map;
    Game_Player& hero = game.state.player;
    const GoToMap target = std::exchange(game.now.transfer, {}).value_or(GoToMap());
    const bool changes = map.id != target.map;
    if (changes) {
        if (!map.Setup(game, target.map)) return false;
        map.PlayMapSound(game);
    }
    hero.MoveTo(game, target.x, target.y, Game_Character::HalfTiles);
    for (Game_Event& event : map.events) event.startRequested = false;  // by the hero where he was before
    if (target.direction) hero.Face(target.direction);
    if (hero.walks || hero.steps) hero.pattern = hero.restPattern;
    hero.animationTime = 0;
    const auto [x, y] = DisplayAround(game, {hero.x, hero.y});
    map.x.display = x;
    map.y.display = y;
    map.refreshRequested = true;
    map.Update(game);
    hero.ResetFollowers();
    return changes;
}

// Old saves have no tiles, fewer autotiles, or flags of one byte.
static void ReadTiles(SaveReader& a, Game_CurrentMap& map) {
    int mark = -1;
    if (a.version >= 105) {
        SaveReader ahead = a;
        ahead(mark);
    }
    map.tilesSaved = mark != -1;
    if (!map.tilesSaved) return a.Since(105, mark);
    const int width = map.x.cells, height = map.y.cells;
    if (width < 1 || height < 1 || width > INT32_MAX / height) return a.Fail();
    for (auto& layer : map.layers.Edit()) {
        a.Run(layer, size_t(width) * size_t(height));
        if (std::ranges::any_of(layer, [](int tile) { return tile < 0; })) a.Fail();
    }
}
static void ReadTileFlags(SaveReader& a, std::vector<int>& flags) {
    constexpr size_t oldAutoTiles = 16;
    if (a.version < 100) {
        std::vector<uint8_t> bytes;
        a(bytes);
        flags.assign(bytes.begin(), bytes.end());
    } else {
        a(flags);
    }
    if (a.version < 115) flags.clear();  // those of the tileset count
    if (a.version < 138 && flags.size() > oldAutoTiles) flags.insert(flags.begin() + oldAutoTiles, oldAutoTiles, 0);
}
static void WriteTiles(SaveWriter& a, const Game_CurrentMap& map) {
    if (!map.tilesSaved) return a(-1);
    for (const auto& layer : *map.layers) a.Run(layer, layer.size());
}

template <class Archive>
static void Fields(Archive& a, MapAxis& axis) {  // how the view moves
    a(axis.scrollLeft, axis.scrollStep, axis.shakePower, axis.shakeSpeed, axis.shakeLeft);
    if constexpr (!Archive::Reading) return;
    constexpr int farthest = 1 << 28, strongest = 1 << 10;  // a damaged save may hold any numbers
    axis.scrollLeft = std::clamp(axis.scrollLeft, -farthest, farthest);
    axis.scrollStep = std::clamp(axis.scrollStep, 1, farthest);
    axis.shakePower = std::clamp(axis.shakePower, 0, strongest);
    axis.shakeSpeed = std::clamp(axis.shakeSpeed, 0, strongest);
    axis.shakeLeft = std::max(axis.shakeLeft, 0);
}

template <class Archive>
static void OwnFields(Archive& a, Game_Event& event) {  // what only events have
    int framesToFade = event.FramesToFade();
    a(event.page, framesToFade);
    if constexpr (Archive::Reading)
        if (framesToFade >= 0) event.Erase(framesToFade);
}

template <class Archive>
static void MapFields(Archive& a, Game_CurrentMap& map) {
    constexpr bool reads = Archive::Reading;
    a(map.id, map.x.display, map.y.display);
    a.Since(105, map.x.cells, map.y.cells);
    if constexpr (reads)
        ReadTiles(a, map);
    else
        WriteTiles(a, map);
    const size_t images = a.version < 115 ? 8 : a.version < 138 ? 16 : map.tileImages.size();
    for (size_t i = 0; i < images; ++i) a.Text16(map.tileImages[i]);
    if constexpr (reads)
        ReadTileFlags(a, map.tileFlags);
    else
        a(map.tileFlags);

    int count = int(map.events.size());
    a(count);
    if constexpr (reads) map.events.clear();
    for (int i = 0; i < count; ++i) {
        if constexpr (reads) {
            if (!a.Ok()) return;
            map.events.emplace_back();
        }
        Fields(a, static_cast<Game_Character&>(map.events[size_t(i)]));
    }
    auto& [current, way, time] = map.zoom;
    for (Tween<int>& part : way) a.Since(114, part.target, part.start);
    a.Since(114, time.total, time.left, current);

    // So many numbers follow; older saves have none of them.
    const auto expected = uint32_t(1 + 2 * 5 + 2 * map.events.size());
    uint32_t numbers = expected;
    a(numbers);
    if (numbers == expected) {
        a(map.tileset, map.x, map.y);
        for (Game_Event& event : map.events) OwnFields(a, event);
    } else if constexpr (reads) {
        std::vector<int> unknown;
        a.Run(unknown, numbers);
        map.tileset = -1;
        for (Game_Event& event : map.events) event.page = Game_Event::UnknownPage;
    }
}
void Fields(SaveWriter& a, Game_CurrentMap& map) { MapFields(a, map); }
void Fields(SaveReader& a, Game_CurrentMap& map) { MapFields(a, map); }

}  // namespace varn
