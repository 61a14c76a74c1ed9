// The hero: the character that the player controls, with five followers that retrace the hero's steps. The hero
// triggers events by touching them or with the confirm button.
#pragma once
#include <array>
#include <vector>

#include "game/play/map/character.h"

namespace varn {

struct Player : Character {
    std::array<Character, 5> followers;
    bool inUnison = false;  // the followers take each step at the same time as the hero

    Player() = default;
    explicit Player(const BasicInfo& basic);

    void ResetFollowers();  // moves all followers to the hero's position

    // The two halves of the hero's frame. Input is ignored while a script, a message or a transition blocks the hero.
    // With older data (DataRules::scriptsFirst), UpdateInput also calls UpdateMovement, before the confirm button acts.
    void UpdateMovement(Game& game);
    void UpdateInput(Game& game, bool ignoreConfirm = false);

    void RecordStep(int dir);  // records a step for the followers to repeat

private:
    struct PixelOffset {
        int x = 0, y = 0;  // in pixels
    };
    template <class Archive>
    friend void Fields(Archive& a, PixelOffset& offset) {
        a(offset.x, offset.y);
    }
    template <class Archive>
    friend void PlayerFields(Archive& a, Player& player);

    std::vector<int> stepHistory;                      // directions, newest first
    std::vector<PixelOffset> slideHistory;             // newest first
    bool stepRecorded = false, slideRecorded = false;  // in this frame
    int lastRecorded = 0;                              // direction of the last step, used with `inUnison`

    bool CanAct(const Game& game) const;
    void UpdateFollowers(Game& game);
    // These request the start of events whose trigger matches.
    void StartHere(Game& game, int triggers);  // `triggers` has one bit per StartCondition::PageTrigger
    void StartTouched(Game& game, library::Point point, int dir);
    void StartInFront(Game& game);
};
void Fields(SaveWriter& a, Player& player);
void Fields(SaveReader& a, Player& player);

}  // namespace varn
