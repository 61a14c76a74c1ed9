#include "game/play/map/map_change.h"

#include <algorithm>
#include <utility>

#include "game/data/paths.h"
#include "game/data/tokens.h"
#include "game/play/map/map_view.h"
#include "game/play/map/people.h"
#include "game/play/scripts/parallel.h"
#include "game/play/scripts/scripts.h"
#include "game/presentation/sound.h"
#include "game/state/game.h"
#include "game/state/report.h"

namespace varn {

// Selects the map's own panorama. A map can also be set to keep the current one.
static void ChoosePanorama(const Game& game, int map, BackdropSettings& panorama) {
    const Database& system = game.now.system;
    if (!HasField(system, sys::MapPanorama)) return;
    const int chosen = GetNumber(system, sys::MapPanorama.Of(map));
    if (chosen >= -1) {
        SetBackdrop(game, panorama, chosen);
    } else if (chosen == -3 && HasField(system, sys::MapPanoramaDescription)) {
        panorama.driftX = panorama.driftY = panorama.followRate = 0;
        ParseBackdrop(panorama, GetText(system, sys::MapPanoramaDescription.Of(map)));
    }
}

std::optional<MapData> ReadMapFile(Game& game, int map) {
    const std::string& folder = game.run.start.dataFolder;
    const std::string file = RestoreEscapeCodes(TextOr(game.now.system, sys::MapFile.Of(map), {}));
    const std::string path = file.empty() ? file : DataPath(folder, file);
    platform::Result<MapData> read = platform::Error{Localize("Cannot find map file %s", folder + file)};
    if (file.empty() || !path.empty()) read = LoadMap(game.data, path);
    if (read) return *std::move(read);
    ReportLines(game, Localize("Map Transfer Error"), read.GetError().text);  // an event may retry in every frame
    return {};
}

void OpenMap(Game& game, int number, MapData file) {
    Map& map = game.state.map;
    map.id = number;
    map.SetFile(game.now.system, file);
    map.UseTileSet(game.data, file.tileset);
    for (MapAxis* axis : {&map.x, &map.y}) axis->viewPosition = axis->scrollRemaining = 0;
    ChoosePanorama(game, number, game.state.system.panorama);
    game.state.people->MakeEvents(game, file);
    if (game.now.scripts->parallel.empty()) CollectParallelEvents(game);  // otherwise they keep running
}

bool OpenMap(Game& game, int number) {
    auto file = ReadMapFile(game, number);
    if (!file) {
        if (game.state.map.id < 0) game.now.outcome = Outcome::Quit;  // there is no current map to fall back on
        return false;
    }
    OpenMap(game, number, std::move(*file));
    return true;
}

constexpr struct {
    int kind;
    sys::Column entryColumn, fileColumn;
} MapSounds[] = {{SoundManager::Music, sys::MapMusic, sys::MapMusicFile},
                 {SoundManager::Ambience, sys::MapAmbience, sys::MapAmbienceFile}};
constexpr int ByFile = -3;  // in `entryColumn`: `fileColumn` has the file name

void PreloadMapSound(Game& game, int map) {
    for (const auto& [kind, entryColumn, fileColumn] : MapSounds) {
        const int entry = NumberOr(game.now.system, entryColumn.Of(map), -1);
        game.sound->QueuePreload(game, kind, entry, entry == ByFile ? TextOr(game.now.system, fileColumn.Of(map)) : "");
    }
}

void PlayMapSound(Game& game) {
    constexpr int fadeFrames = 5;
    const Database& system = game.now.system;
    for (const auto& [kind, entryColumn, fileColumn] : MapSounds) {
        std::optional<int> entry = GetNumber(system, entryColumn.Of(game.state.map.id));
        if (entry == ByFile && HasField(system, fileColumn)) {
            const std::string file = GetText(system, fileColumn.Of(game.state.map.id));
            entry = game.sound->PlayFile(game, {.kind = kind, .text = file, .frames = fadeFrames});
        }
        if (!entry || *entry < -1) continue;
        game.sound->PlayListed(game, kind, *entry, fadeFrames);
        game.sound->RestoreListedVolume(game, kind, fadeFrames);  // it may already be playing from the previous map
    }
}

bool ChangeMap(Game& game) {
    Map& map = game.state.map;
    People& people = *game.state.people;
    Player& hero = people.hero;
    const MapTransfer target = std::exchange(game.now.transfer, {}).value_or(MapTransfer());
    ++game.now.transfersDone;
    const bool changes = map.id != target.map || map.id < 0;  // if the game has no first map, OpenMap reports it
    if (changes) {
        if (!OpenMap(game, target.map)) return false;
        PlayMapSound(game);
    }
    hero.MoveTo(game, target.x, target.y, Character::HalfTiles);
    for (Event& event : people.events) event.startRequested = false;  // triggered at the hero's old position
    if (target.direction) hero.Face(target.direction);
    if (hero.animatesWalking || hero.animatesIdle) hero.pattern = hero.restPattern;
    hero.animationTime = 0;
    const auto [x, y] = ViewCentredOn(game, {hero.x, hero.y});
    map.x.viewPosition = x;
    map.y.viewPosition = y;
    hero.ResetFollowers();  // a parallel event may save the game immediately
    people.refreshRequested = true;
    people.Update(game);
    hero.ResetFollowers();
    return changes;
}

}  // namespace varn
