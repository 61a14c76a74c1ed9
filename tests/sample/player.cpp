#include "player.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

#include "game.h"
#include "interpreter/variable_store.h"

namespace varn {
namespace {

constexpr VariableId MessageOpen = 9000012, ScriptRunning = 9000013;
constexpr int Patience = 1200;  // frames for which anything may take

bool IsBusy(Game& game) {
    return Game_VariableStore::GetInt(game, MessageOpen) || Game_VariableStore::GetInt(game, ScriptRunning) ||
           game.transient.transferPending || game.transient.transition.Running();
}

bool IsChoosing(const Game& game) { return game.transient.choiceLine != -1; }

struct Way {
    char letter;
    int key, direction;
};
constexpr Way Ways[] = {{'L', Key::Left, 4}, {'R', Key::Right, 6}, {'U', Key::Up, 8}, {'D', Key::Down, 2}};

}  // namespace

Player PlayWalk(Game& game, const std::vector<Stretch>& walk, std::function<void(size_t)> after) {
    const Game_Player& hero = game.state.player;
    for (size_t i = 0; i < walk.size(); ++i) {
        std::istringstream keys(walk[i].keys);
        for (std::string word; keys >> word;) {
            const char letter = word[0];
            const int count = word.size() > 1 ? std::stoi(word.substr(1)) : 0;
            int left = Patience;
            if (letter == '!') {
                for (int quiet = 0; quiet < 5 && --left; quiet = IsBusy(game) ? 0 : quiet + 1) {
                    co_yield quiet ? 0 : Key::Enter;
                    for (int rest = 0; rest < 3; ++rest) co_yield 0;
                }
            } else if (letter == 'X') {
                co_yield Key::Esc;
                while (!IsChoosing(game) && --left) co_yield 0;
                for (int rest = 0; rest < 20; ++rest) co_yield 0;
            } else if (letter == '#') {
                for (int line = 1; line < count; ++line) {
                    co_yield Key::Down;
                    co_yield 0;
                }
                co_yield Key::Enter;
                while (IsChoosing(game) && --left) co_yield 0;
            } else {
                const Way& way = *std::ranges::find(Ways, letter, &Way::letter);
                while ((IsBusy(game) || hero.IsMoving(game)) && --left) co_yield 0;
                const auto column = [&] { return Wrap(hero.x, 2 * game.state.map.x.cells); };
                int x = column(), y = hero.y, steps = 0;
                for (int frames = 0; --left && !IsBusy(game) && (count ? steps < count : frames < 12); ++frames) {
                    co_yield way.key;
                    if (x == column() && y == hero.y) continue;
                    x = column(), y = hero.y;
                    ++steps;
                }
                while (hero.IsMoving(game) && --left) co_yield 0;
                if (!count) {
                    EXPECT_EQ(hero.direction, way.direction) << walk[i].keys;
                }
            }
            if (left <= 0) {
                ADD_FAILURE() << "\"" << walk[i].keys << "\" doesn't come to its end at " << word;
                co_return;
            }
        }
        for (int left = Patience; !walk[i].holds(game) && --left;) co_yield 0;
        EXPECT_TRUE(walk[i].holds(game)) << walk[i].keys << ": " << walk[i].then << "; the hero is on map "
                                         << game.state.map.id << " at " << hero.x / 2 << ", " << hero.y / 2;
        after(i);
    }
}

}  // namespace varn
