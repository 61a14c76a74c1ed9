// Serialises the map in a save: its tiles, view and events, in file order.
#include <algorithm>
#include <optional>
#include <tuple>
#include <utility>

#include "game/data/error_report.h"
#include "game/data/limits.h"
#include "game/messages/messages.h"
#include "game/play/map/map_change.h"
#include "game/play/map/people.h"
#include "game/state/game.h"

namespace varn {

// Older saves may have no tiles, fewer autotiles, or one-byte flags.
static void ReadTiles(SaveReader& a, Map& map) {
    int mark = -1;
    if (a.version >= 105) {
        SaveReader ahead = a;
        ahead(mark);
    }
    map.tilesSaved = mark != -1;
    if (!map.tilesSaved) return a.Since(105, mark);
    const int width = map.x.cells, height = map.y.cells;
    if (!MapData::IsValidSize(width) || !MapData::IsValidSize(height)) return a.Fail();
    for (auto& layer : map.layers.Edit()) {
        a.UncountedList(layer, size_t(width) * size_t(height));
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
    if (a.version < 115) flags.clear();  // the tileset's flags are used instead
    if (a.version < 138 && flags.size() > oldAutoTiles) flags.insert(flags.begin() + oldAutoTiles, oldAutoTiles, 0);
}
static void WriteTiles(SaveWriter& a, const Map& map) {
    if (!map.tilesSaved) return a(-1);
    for (const auto& layer : *map.layers) a.UncountedList(layer, layer.size());
}

template <class Archive>
static void Fields(Archive& a, MapAxis& axis) {  // scrolling and shaking
    a(axis.scrollRemaining, axis.scrollStep, axis.shakePower, axis.shakeSpeed, axis.shakeRemaining);
    if constexpr (!Archive::Reading) return;
    constexpr int farthest = 1 << 28, strongest = 1 << 10;  // a corrupt save can contain arbitrary values
    axis.scrollRemaining = std::clamp(axis.scrollRemaining, -farthest, farthest);
    axis.scrollStep = std::clamp(axis.scrollStep, 1, farthest);
    axis.shakePower = std::clamp(axis.shakePower, 0, strongest);
    axis.shakeSpeed = std::clamp(axis.shakeSpeed, 0, strongest);
    axis.shakeRemaining = std::max(axis.shakeRemaining, 0);
}

template <class Archive, class Zoom>
static void ZoomFields(Archive& a, Zoom& zoom) {
    auto& [current, tweens, time] = zoom;
    for (auto* part : {&tweens[0], &tweens[1]}) AsClamped(a, limits::Pixels, part->target, part->start);
    AsClamped(a, limits::Percent, tweens[2].target, tweens[2].start);
    a(time.total, time.remaining);
    AsClamped(a, limits::Pixels, current[0], current[1]);
    AsClamped(a, limits::Percent, current[2]);
}

// The fields that events have in addition to those of other characters.
template <class Archive, class Event>
static void EventFields(Archive& a, Event& event) {
    int framesToFade = event.FramesToFade();
    a(event.page, framesToFade);
    if constexpr (Archive::Reading)
        if (framesToFade >= 0) event.Erase(framesToFade);
}

template <class Archive, class Saved>
static void MapFields(Archive& a, Saved& saved) {
    constexpr bool reads = Archive::Reading;
    auto& map = saved.map;
    auto& events = saved.people->events;
    a(map.id, map.x.viewPosition, map.y.viewPosition);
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

    int count = int(events.size());
    a(count);
    if constexpr (reads) events.clear();
    for (int i = 0; i < count; ++i) {
        if constexpr (reads) {
            if (!a.Ok()) return;
            events.emplace_back();
        }
        if constexpr (reads)
            a(static_cast<SavedCharacter&>(events[size_t(i)]));
        else
            a(static_cast<const SavedCharacter&>(events[size_t(i)]));
    }
    if (a.version >= 114) ZoomFields(a, map.zoom);

    const bool sectionRead = a.Section([&](auto& section) {
        section(map.tileset, map.x, map.y);
        for (auto& event : events) EventFields(section, event);
    });
    if constexpr (reads)
        if (!sectionRead) {
            map.tileset = -1;
            for (Event& event : events) event.page = Event::UnknownPage;
        }
}

void WriteMap(SaveWriter& a, const SavedGame& saved) { MapFields(a, saved); }
void ReadMap(SaveReader& a, SavedGame& saved) { MapFields(a, saved); }

void RestoreMap(Game& game, MapData file) {
    Map& map = game.state.map;
    People& people = *game.state.people;
    // The map may have grown since the save, so create its events using the current size.
    const auto saved = std::tuple(map.x.cells, map.y.cells, map.layers);
    map.SetFile(game.now.system, file);
    if (map.tileset < 0 || size_t(map.tileset) >= game.data.tileSets.size()) map.tileset = file.tileset;
    const auto set = GetTileSet(game.data, map.tileset);
    map.terrainTags = set->tags;
    if (map.tileFlags.empty()) map.tileFlags = set->flags;  // the flags in old saves are unusable

    const std::vector<Event> oldEvents = std::exchange(people.events, {});
    people.MakeEvents(game, file);
    if (map.tilesSaved) std::tie(map.x.cells, map.y.cells, map.layers) = saved;
    bool missing = false;
    for (const Event& old : oldEvents) {
        Event* event = people.FindEvent(old.id);
        missing |= !event;
        if (!event) event = &*people.events.emplace(std::ranges::lower_bound(people.events, old.id, {}, &Event::id));
        event->RestoreSaved(game, old);
    }
    if (missing)
        ShowErrorBox(
            Localize(
                " [Warning] The map event number being viewed by effect of editing is lower than the saved number!"),
            Localize("If events run before then, their IDs may not match and the game may crash."),
            Localize("To be safe, please reload the map, for example by leaving and re-entering it."));
    for (const auto& [axis, pixels] :
         {std::pair{&map.x, game.run.start.ViewWidth()}, {&map.y, game.run.start.ViewHeight()}})
        axis->viewPosition = KeepOnMap(*axis, axis->viewPosition, game.run.start.tileSize, pixels);
    people.hero.Resume(game);
    for (Character& follower : people.hero.followers) follower.Resume(game);
    people.refreshRequested = true;
}

}  // namespace varn
