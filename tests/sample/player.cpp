#include "player.h"
#include "game/play/map/people.h"

#include <algorithm>
#include <sstream>

#include "game/play/scripts/variables.h"
#include "game/presentation/pictures.h"
#include "game/state/game.h"
#include "library/core/text.h"

namespace varn {
namespace {

constexpr VariableId MessageOpen = system_id::MessageOpen, ScriptRunning = system_id::ScriptRunning;
constexpr int StepTimeout = 1200;  // frames

bool IsBusy(Game& game) {
    return Variables(game).Number(MessageOpen) || Variables(game).Number(ScriptRunning) || game.now.transfer ||
           game.now.screen.transition.Running();
}

bool IsChoosing(const Game& game) { return game.now.dialogue.choices.line != -1; }

struct ArrowKey {
    char letter;
    Key key;
};
constexpr ArrowKey ArrowKeys[] = {{'L', Key::Left}, {'R', Key::Right}, {'U', Key::Up}, {'D', Key::Down}};

enum Maps { Village, House, Pier };
constexpr VariableId PrologueSeen = 2000000, LampLit = 2000002, Coins = 2000004, SaveSlot = system_id::SaveSlot;
constexpr VariableId OilInBag = 1100000000, KeysInBag = 1100000200;
constexpr VariableId MiraAsked = 1000020;  // self variable 0 of event 2

bool Is(Game& game, VariableId id, int value) { return Variables(game).Number(id) == value; }
bool HeroIsAt(const Game& game, int map, int x, int y) {
    const Player& hero = game.state.people->hero;
    return game.state.map.id == map && hero.x == 2 * x && hero.y == 2 * y;
}

}  // namespace

const std::vector<PlaythroughSection> SamplePlaythrough = {
    {"!", "the title picture is erased",
     [](Game& g) { return HeroIsAt(g, Village, 9, 7) && Is(g, PrologueSeen, 1) && !g.state.pictures->Find(5); }},
    {"R3 D1 R T", "Mira is asking her question", [](Game& g) { return IsChoosing(g); }},
    {"!", "Mira has handed over the oil", [](Game& g) { return Is(g, MiraAsked, 1) && Is(g, OilInBag, 1); }},
    {"L5 D6 L2 U3 L !", "the chest is open", [](Game& g) { return Is(g, Coins, 5) && Is(g, KeysInBag, 1); }},
    {"X #2 !", "the game is saved", [](Game& g) { return Is(g, SaveSlot, 1); }},
    {"D3 R2 U5 L2 U3 U !", "the door leads into the house", [](Game& g) { return HeroIsAt(g, House, 9, 11); }},
    {"L4 U4 U !", "the keeper answers across the counter", [](Game& g) { return HeroIsAt(g, House, 5, 7); }},
    {"X #3 !", "the save is loaded", [](Game& g) { return HeroIsAt(g, Village, 5, 11) && Is(g, Coins, 5); }},
    {"D3 R2 U5 L2 U3 R23 D5 R1", "the transition leads to the pier", [](Game& g) { return HeroIsAt(g, Pier, 2, 8); }},
    {"R9 R !", "the lamp is lit", [](Game& g) { return Is(g, LampLit, 1) && Is(g, OilInBag, 0); }},
    {"D1 L20", "the pier map wraps around", [](Game& g) { return HeroIsAt(g, Pier, 15, 9); }},
};

SamplePlayer PlaySections(Game& game, const std::vector<PlaythroughSection>& sections,
                          std::function<void(const std::string&)> onSectionEnd) {
    const auto hero = [&game]() -> const Player& { return game.state.people->hero; };  // loading replaces the hero
    const auto error = [&](const PlaythroughSection& section) {
        return library::FormatText("%s: expected that %s; the hero is on map %d at %d, %d", section.keys, section.goal,
                                   game.state.map.id, hero().x / 2, hero().y / 2);
    };
    for (const PlaythroughSection& section : sections) {
        std::istringstream keys(section.keys);
        for (std::string word; keys >> word;) {
            const char letter = word[0];
            const int count = word.size() > 1 ? std::stoi(word.substr(1)) : 0;
            int framesLeft = StepTimeout;
            if (letter == '!') {
                for (int idleChecks = 0; idleChecks < 5 && --framesLeft;
                     idleChecks = IsBusy(game) ? 0 : idleChecks + 1) {
                    co_yield idleChecks ? Key::None : Key::Enter;
                    for (int idleFrames = 0; idleFrames < 3; ++idleFrames) co_yield Key::None;
                }
            } else if (letter == 'T') {
                co_yield Key::Enter;
                for (int idleFrames = 0; idleFrames < 240; ++idleFrames) co_yield Key::None;
            } else if (letter == 'X') {
                co_yield Key::Escape;
                while (!IsChoosing(game) && --framesLeft) co_yield Key::None;
                for (int idleFrames = 0; idleFrames < 20; ++idleFrames) co_yield Key::None;
            } else if (letter == '#') {
                for (int line = 1; line < count; ++line) {
                    co_yield Key::Down;
                    co_yield Key::None;
                }
                co_yield Key::Enter;
                while (IsChoosing(game) && --framesLeft) co_yield Key::None;
            } else {
                const ArrowKey& arrow = *std::ranges::find(ArrowKeys, letter, &ArrowKey::letter);
                while ((IsBusy(game) || hero().IsMoving(game)) && --framesLeft) co_yield Key::None;
                const auto column = [&] { return Wrap(hero().x, 2 * game.state.map.x.cells); };
                int x = column(), y = hero().y, steps = 0;
                for (int frames = 0; --framesLeft && !IsBusy(game) && (count ? steps < count : frames < 12); ++frames) {
                    co_yield arrow.key;
                    if (x == column() && y == hero().y) continue;
                    x = column(), y = hero().y;
                    ++steps;
                }
                while (hero().IsMoving(game) && --framesLeft) co_yield Key::None;
            }
            if (framesLeft <= 0) {
                onSectionEnd(error(section));
                co_return;
            }
        }
        for (int framesLeft = StepTimeout; !section.isReached(game) && --framesLeft;) co_yield Key::None;
        onSectionEnd(section.isReached(game) ? "" : error(section));
    }
}

}  // namespace varn
