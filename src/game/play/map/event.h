// A map event. Its active page is the last one whose conditions hold, and determines the event's appearance, movement,
// trigger and script.
#pragma once
#include <algorithm>
#include <optional>

#include "game/play/map/character.h"
#include "game/play/scripts/interpreter.h"

namespace varn {

struct Event : Character {
    std::shared_ptr<const MapEvent> source;  // the event's definition in the map file
    int page = -1;                           // active page; -1 if no page's conditions hold
    static constexpr int UnknownPage = -2;   // the event comes from an older save, or its page is yet to be applied
    uint8_t trigger = StartCondition::ConfirmKey;
    CommandList commands;
    bool startRequested = false;         // the event is waiting for the main interpreter to start it
    int hitMarginX = 0, hitMarginY = 0;  // extends the hit area on each side, in half tiles
    std::optional<Interpreter> parallel;

    Event() = default;
    Event(Game& game, std::shared_ptr<const MapEvent> source);

    void Begin(Game& game);    // call once all events exist, since page conditions can refer to any of them
    void Refresh(Game& game);  // re-evaluates which page is active
    void Update(Game& game);   // runs one frame
    void RequestStart();       // does nothing if the event has no script or is fading out
    void Erase(int frames);    // fades the event out and erases it; it can't start in the meantime
    bool IsFading() const { return fading.has_value(); }
    int FramesToFade() const { return fading ? std::max(0, fading->time.remaining) : -1; }  // -1 if not fading
    bool IsWalkable(const Game& game) const;  // returns whether the hero can stand on the event
    // Triggers the event if a step in this direction touches the hero. Called before each step it takes by itself.
    void TouchOnStep(const Game& game, int dir);
    void RestoreSaved(Game& game, const Event& saved);

private:
    int pageDirection = 2;             // the direction most recently set by a page
    std::optional<Timed<int>> fading;  // opacity while fading out

    void ApplyPage(Game& game, int chosen);
    bool IsHeroNear(const Game& game, library::Point position, int reachDown) const;
    void TouchHeroAt(const Game& game, library::Point position);
    void StartByItself(const Game& game);
    void MoveByItself(Game& game);
};

}  // namespace varn
