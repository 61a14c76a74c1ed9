// A test fixture that builds a map from a text sketch and plays the player's input frame by frame.
//   . free   # wall   C counter   , bush   * above all characters   ^ in front of characters further up
//   @ the hero   a b c ... events 0, 1, 2 ...   Characters stand on free ground.
#pragma once
#include "game/play/map/map_change.h"
#include "game/play/map/people.h"
#include "tests/game/play/scripts/script_world.h"

namespace platform {
inline std::ostream& operator<<(std::ostream& out, Point point) { return out << point.x << ',' << point.y; }
}  // namespace platform

namespace varn {

using Sketch = std::vector<std::string_view>;
using library::Point;

class MapWorld : public ScriptWorld {
protected:
    enum BaseTile { Free, Wall, Counter, Bush, Above, InFront, Special };
    enum AutoTile { Lake = 1 };

    MapWorld() {
        SetLanguage(Language::Japanese);
        TileSet tiles;
        tiles.flags.assign(TileSet::BaseTiles + 10, 0);
        tiles.tags.assign(TileSet::BaseTiles + 10, 0);
        const int flags[] = {0,
                             TileSet::AllClosed,
                             TileSet::AllClosed | TileSet::Counter,
                             TileSet::Bush,
                             TileSet::AlwaysAbove,
                             TileSet::AboveRowsAbove};
        std::ranges::copy(flags, tiles.flags.begin() + TileSet::BaseTiles);
        data.tileSets = {std::make_shared<const TileSet>(tiles)};
        auto& maps = game.now.system.Edit(sys::Maps);
        maps.fields = AssignFieldIndices({{"File", true}, {"Music"}, {"Ambience"}, {"Loops"}});
        maps.entries.assign(3, {"", {-1, -1, 0}, {""}});
    }
    ~MapWorld() override { SetLanguage(Language::English); }

    // Returns the page of a visible, stationary character with a trivial script.
    static EventPage Person(uint8_t trigger = StartCondition::ConfirmKey) {
        return {.graphic = "Someone.png", .start = {trigger, {}}, .commands = List({Line(0, Code::Blank)})};
    }

    // Builds and opens the map. Events default to `Person()` unless their pages are given. `loop` has the same meaning
    // as in the system database: 3 loops in both directions.
    void BuildMap(const Sketch& rows, std::vector<std::vector<EventPage>> pages = {}, int loop = 0) {
        mapData = {};
        mapData.width = int(rows[0].size());
        mapData.height = int(rows.size());
        mapData.layers.fill(std::vector(size_t(mapData.width * mapData.height), MapData::EmptyCell));
        std::vector<std::shared_ptr<const MapEvent>> events(26);
        Point hero;
        for (int y = 0; y < mapData.height; ++y)
            for (int x = 0; x < mapData.width; ++x) {
                const char letter = rows[size_t(y)][size_t(x)];
                const size_t tile = std::string_view(".#C,*^").find(letter);
                mapData.layers[0][size_t(x * mapData.height + y)] = tile == std::string_view::npos ? 0 : int(tile);
                if (letter == '@') hero = {x, y};
                if (letter < 'a' || letter > 'z') continue;
                const size_t id = size_t(letter - 'a');
                events[id] = std::make_shared<const MapEvent>(
                    MapEvent{int(id), {letter}, x, y, id < pages.size() ? pages[id] : std::vector{Person()}});
            }
        std::erase(events, nullptr);
        mapData.events = std::move(events);
        game.now.system.Edit(sys::Maps).entries[1].numbers[2] = loop;
        Player& player = game.state.people->hero = Player(data.basic);
        OpenMap(game, 1, mapData);
        player.MoveTo(game, hero.x, hero.y, Character::Cells);
        player.ResetFollowers();
    }

    // Runs one frame with the player holding `direction`.
    void RunMapFrame(int direction = 0) {
        Input& input = game.input;
        input.dir8 = direction;
        input.dir4 = direction;
        game.state.people->Update(game);
        Hero().UpdateMovement(game);
        Hero().UpdateInput(game);
        input.confirm.Update(false);
    }
    void RunMapFrames(int count, int direction = 0) {
        for (; count > 0; --count) RunMapFrame(direction);
    }
    // Takes one step and runs frames until it is complete.
    void Walk(int direction) {
        RunMapFrame(direction);
        for (int i = 0; i < 100 && Hero().IsMoving(game); ++i) RunMapFrame();
    }
    void Confirm() {
        game.input.confirm.pressed = true;
        RunMapFrame();
    }
    // Returns the letters of the events that have been triggered, and clears their start requests.
    std::string TakeTriggeredEvents() {
        std::string letters;
        for (Event& event : game.state.people->events)
            if (std::exchange(event.startRequested, false)) letters += char('a' + event.id);
        return letters;
    }

    Player& Hero() { return game.state.people->hero; }
    Event& FindEvent(int id) { return *game.state.people->FindEvent(id); }
    static Point PositionOf(const Character& character) { return {character.x, character.y}; }

    Map& map = game.state.map;
    MapData mapData;
};

}  // namespace varn
