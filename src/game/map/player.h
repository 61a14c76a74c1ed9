// The hero: a character that the player steers, with five followers that walk where he walked. He starts events by
// touching them and by the decide key.
#pragma once
#include <array>
#include <vector>

#include "map/character.h"

namespace varn {

struct Game_Player : Game_Character {
    std::array<Game_Character, 5> followers;
    bool inUnison = false;  // the followers take each of his steps at once

    Game_Player() = default;
    explicit Game_Player(const BasicInfoData& basic);

    void ResetFollowers();  // all stand on the hero

    // The two halves of his frame; data of version 230 or older do both at once.
    void UpdateMovement(Game& game);
    void UpdateInput(Game& game);  // steps and the decide key, unless a script, a message or a transition holds him
};
void Fields(SaveWriter& a, Game_Player& player);
void Fields(SaveReader& a, Game_Player& player);

}  // namespace varn
