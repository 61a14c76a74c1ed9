// An event of the map. The last of its pages whose conditions hold says how it looks, how it moves, what starts it and
// what its script is.
#pragma once
#include <algorithm>
#include <optional>

#include "game/play/map/character.h"
#include "game/play/scripts/interpreter.h"

namespace varn {

struct Event : Character {
    std::shared_ptr<const MapEvent> source;  // as the map file has it
    int page = -1;                           // -1: none holds
    static constexpr int UnknownPage = -2;   // that of events in older saves, or one that is yet to be applied
    uint8_t trigger = StartCondition::DecideKey;
    CommandList commands;
    bool startRequested = false;  // the main interpreter starts it
    int hitX = 0, hitY = 0;       // half tiles that its hit area is wider and higher
    std::optional<Interpreter> parallel;

    Event() = default;
    Event(Game& game, std::shared_ptr<const MapEvent> source);

    void Begin(Game& game);    // once all events are there: its page may ask for any of them
    void Refresh(Game& game);  // looks for its page again
    void Update(Game& game);   // one frame
    void RequestStart();       // unless it has no script or fades out
    void Erase(int frames);    // fades out, starts no more, and stays away
    bool IsFading() const { return fading.has_value(); }
    int FramesToFade() const { return fading ? std::max(0, fading->time.left) : -1; }  // -1: it stays
    bool IsWalkOver(const Game& game) const;                                           // one can stand on it
    void TouchOnStep(const Game& game, int toward);  // before it steps there by itself: it may start on the hero
    void TakeSaved(Game& game, const Event& saved);

private:
    int pageDirection = 2;             // that a page gave it last
    std::optional<Timed<int>> fading;  // its opacity, to nothing

    void TakePage(Game& game, int chosen);
    bool MeetsHero(const Game& game, library::Point place, int reachDown) const;
    void TouchHeroAt(const Game& game, library::Point place);
    void StartByItself(const Game& game);
    void MoveByItself(Game& game);
};

}  // namespace varn
