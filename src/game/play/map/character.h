// Whoever stands on the map: the hero, those who follow him, and the map's events.
//
// A step changes the place (x, y) at once; the drawn place glides after it, frame by frame. Movement never fails, it
// only refuses. Directions are keypad digits.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "game/data/records.h"
#include "game/state/grid.h"
#include "game/state/tween.h"
#include "library/core/geometry.h"

namespace varn {

struct Game;
struct BasicInfo;
struct Map;
struct SavedGame;

using SharedRoute = std::shared_ptr<const MoveRoute>;  // null: no steps

// Numbers of characters; 0 and up are the events of the map.
constexpr int ThisEvent = -1, Hero = -2, FirstFollower = -3, LastFollower = -7;

// What a save holds of a character. What steps and touches ask of everyone comes first.
struct SavedCharacter {
    int id = Hero;
    int x = 0, y = 0;      // half tiles
    int tile = -1;         // a tile drawn as its image, -1 none
    std::string graphic;   // image below the data folder
    bool through = false;  // passes everything, and everything passes it
    bool tall = false;     // takes up the half tile above it, too

    int16_t direction = 2;  // that it faces
    int stepLength = 1;     // half tiles
    int16_t speed = 3;      // 0 to 6
    int16_t frequency = 6;  // it moves by itself after 20 x frequency² frames of rest
    int16_t moveKind = MoveRoute::Stands;
    bool directionFixed = false;
    bool erased = false;  // an event that never comes back

    int fineX = 0, fineY = 0;        // where it is drawn, quarter pixels
    int shiftX = 0, shiftY = 0;      // pixels that it stands off its place: 0 to less than a half tile
    int height = 0;                  // pixels above the ground
    int jumpLeft = 0, jumpHalf = 0;  // frames

    int16_t opacity = 255;
    int16_t blend = 0;                     // 0 normal, 1 add, 2 subtract, 3 multiply by strength
    int16_t pattern = 1, restPattern = 1;  // column of the image: now, and when it rests
    int16_t animationSpeed = 2;            // 0 to 6
    bool walks = true;                     // moves its legs while it goes
    bool steps = false;                    // and while it stands
    bool topPriority = false;              // drawn over the others
    bool hidden = false;                   // isn't drawn, but is in the way as before
    int shadow = 0;                        // entry of system database type 9, 0xFF none
    std::vector<std::string> overlays;     // up to 5 images over its own

    SharedRoute route, savedRoute;
    int16_t routeIndex = 0, savedRouteIndex = 0;
    bool forcedRoute = false;  // `route` comes from a script; its own waits as the saved one
    int routeWait = 0;         // frames

    int facingBefore = 0;  // before a script turned it toward the hero; 0: it was not turned
    bool turnedAtStart = false;

    // Effects of scripts.
    struct Pulse {  // a colour that comes and goes: 0xRRGGBB in percent, 0 to 200
        int color = 0, length = 0, phase = 0;
        int mode = 0;  // 0 to and fro, 1 again and again
    } pulse;
    Timed<int> opacityShift;  // added to its opacity; a save does not have its start
    int fixedFrame = 0;       // of its image, from 1: shown instead of the animated one
    uint8_t masked = 0;       // by the full-screen mask: 0 no, 1 yes, others as the map is
};
void Fields(SaveWriter& a, SavedCharacter& character);
void Fields(SaveReader& a, SavedCharacter& character);

struct Character : SavedCharacter {
    bool slides = false;  // along the wall when a diagonal step is blocked
    int stopCount = 0;    // frames since its last step or turn
    int lastStep = 0;     // its direction

    static constexpr int NeutralTint = 0x646464;
    struct Tint {  // as in Pulse
        int color = NeutralTint, frames = 1, left = 0;
    } tint;
    Shake shake;

    // How far it has come in moving and animating; nothing for others.
    struct Slide {         // in this frame, pixels
        int x = 0, y = 0;  // asked for
        int doneX = 0, doneY = 0;
        bool crossed = false;  // it came to another place
    } slide;
    double animationTime = 0;  // frames toward the next pattern
    int animationStep = 0;
    unsigned recentMoves = 0;  // a bit for each of the last frames, the newest first
    bool slidesOnce = false;   // slides, until it has come round the corner

    Character() = default;
    explicit Character(const BasicInfo& basic);

    bool HasGraphic() const { return tile != -1 || !graphic.empty(); }
    bool IsJumping() const { return jumpLeft > 0; }
    bool IsRested() const { return stopCount > 20 * int64_t{frequency} * frequency; }
    bool IsMoving(const Game& game) const;  // what is drawn has not arrived yet

    void SetOverlayGraphics(std::string_view name, int slot);  // 1 to 5; "" takes one away

    enum Unit { Cells, HalfTiles };
    void MoveTo(Game& game, int toX, int toY, Unit unit);  // at once; a place beyond the map is reported
    void Arrive(const Game& game);                         // is drawn where it stands
    void Resume(const Game& game);  // when it was loaded: goes on with the step or jump that it was in
    bool CanStep(const Game& game, int fromX, int fromY, int direction) const;  // direction 0: may it stand there
    // False: something is in the way. `touches`: an event that goes by itself may start on the hero.
    bool Step(Game& game, int direction, bool turnFirst = true, bool touches = false);
    void StepForward(Game& game, bool touches = false) { Step(game, direction, false, touches); }
    void StepBackward(Game& game);
    void StepRandom(Game& game, bool touches = false);
    void StepTowardPlayer(Game& game, bool touches = false);
    void StepAwayFromPlayer(Game& game);
    void StepTowardCharacter(Game& game, int character);
    void StepTowardCell(Game& game, int cellX, int cellY);
    void Jump(Game& game, int dx, int dy);           // in steps; 0, 0: on the spot
    void SlideByPixels(Game& game, int dx, int dy);  // as far as the way is free; the view follows the hero

    void Face(int toward);                           // turns do nothing while its direction is fixed
    void FaceRoughly(const Game& game, int toward);  // a diagonal as well as its images allow
    void FaceByVector(const Game& game, int dx, int dy);
    void Turn(const Game& game, bool clockwise);
    void TurnTowardPlayer(const Game& game);
    void TurnAwayFromPlayer(const Game& game);

    void ForceRoute(Game& game, SharedRoute forced);  // by a script, instead of its own until it ends
    void RunMoveRoute(Game& game, bool own = false);  // until a step takes time; own: an event's by itself
    void Update(Game& game);                          // one frame: glides, animates, runs a forced route
    void GoRound(const Game& game);                   // to the other side of a map that has no edge

    // Pixels of the game's base size: the middle of its feet.
    library::Point DrawPlace(const Game& game) const;
    int DrawOrderY(const Game& game) const;  // without its jump and height

    bool Covers(const Map& map, int atX, int atY) const;
    int DistanceToPlayer(const Game& game) const;  // half tiles, on both axes together

protected:
    std::pair<library::Point, int> SlideFront() const;  // what it slides into, and the direction

private:
    bool CanEnter(const Game& game, int fromX, int fromY, int direction) const;
    void Go(Game& game, int way, int asked);
    void StepToward(Game& game, library::Point place, bool touches = false);
    void StepAlong(Game& game, int wayX, int wayY, bool diagonals, bool touches = false);
    void FaceAlong(const Game& game, int wayX, int wayY, bool diagonals);
    library::Point WayFromPlayer(const Game& game) const;
    void Glide(const Game& game);
    void Animate(const Game& game);
};

// Null when there is none.
Character* FindCharacter(SavedGame& state, int id);

}  // namespace varn
