// The hero: a character that the player steers, with five followers that walk where he walked. He starts events by
// touching them and by the decide key.
#pragma once
#include <array>
#include <vector>

#include "game/play/map/character.h"

namespace varn {

struct Player : Character {
    std::array<Character, 5> followers;
    bool inUnison = false;  // the followers take each of his steps at once

    Player() = default;
    explicit Player(const BasicInfo& basic);

    void ResetFollowers();  // all stand on the hero

    // The two halves of his frame. What the player does is done unless a script, a message or a transition holds him.
    void UpdateMovement(Game& game);
    void UpdateInput(Game& game, bool ignoreDecide = false);

    void RecordStep(int toward);  // for the followers

private:
    struct Slid {
        int x = 0, y = 0;  // pixels
    };
    template <class Archive>
    friend void Fields(Archive& a, Slid& slid) {
        a(slid.x, slid.y);
    }
    template <class Archive>
    friend void PlayerFields(Archive& a, Player& player);

    std::vector<int> stepHistory;                      // directions, the newest first
    std::vector<Slid> slideHistory;                    // the same
    bool stepRecorded = false, slideRecorded = false;  // in this frame
    int lastRecorded = 0;                              // in unison

    bool CanAct(const Game& game) const;
    void UpdateFollowers(Game& game);
    // Start the events that wait for it.
    void StartHere(Game& game, int triggers);  // a bit for each StartCondition::PageKind
    void StartTouched(Game& game, library::Point point, int toward);
    void StartInFront(Game& game);
};
void Fields(SaveWriter& a, Player& player);
void Fields(SaveReader& a, Player& player);

}  // namespace varn
