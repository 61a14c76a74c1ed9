// A character on the map: the hero, a follower or a map event.
//
// A step changes the position (x, y) immediately, and the drawn position then catches up over the following frames.
// A blocked move is not an error; it simply doesn't happen. Directions are numeric keypad digits.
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

using SharedRoute = std::shared_ptr<const MoveRoute>;  // null means an empty route

// Character ids. Ids of 0 and above are map events.
constexpr int ThisEvent = -1, Hero = -2, FirstFollower = -3, LastFollower = -7;

// The part of a character that is stored in a save. The fields that collision and touch checks read come first.
struct SavedCharacter {
    int id = Hero;
    int x = 0, y = 0;      // in half tiles
    int tile = -1;         // tile to draw instead of `graphic`; -1 means none
    std::string graphic;   // image file, relative to the data folder
    bool through = false;  // passes through everything, and doesn't block other characters
    bool tall = false;     // also occupies the half tile above

    int16_t direction = 2;  // facing direction
    int stepLength = 1;     // in half tiles
    int16_t speed = 3;      // 0 to 6
    int16_t frequency = 6;  // moves by itself after being idle for 20 x frequency² frames
    int16_t moveKind = MoveRoute::Stationary;
    bool directionFixed = false;
    bool erased = false;  // the event has been erased and has no active page

    int drawnX = 0, drawnY = 0;                  // in quarter pixels
    int shiftX = 0, shiftY = 0;                  // offset from (x, y) in pixels, from 0 to less than half a tile
    int height = 0;                              // pixels above the ground
    int jumpFramesLeft = 0, halfJumpFrames = 0;  // remaining and half the total duration of a jump

    int16_t opacity = 255;
    int16_t blend = 0;                     // 0 normal, 1 add, 2 subtract, 3 multiply (weighted by opacity)
    int16_t pattern = 1, restPattern = 1;  // sprite sheet column: current, and when idle
    int16_t animationSpeed = 2;            // 0 to 6
    bool animatesWalking = true;
    bool animatesIdle = false;          // while standing still
    bool topPriority = false;           // drawn on top of other characters
    bool hidden = false;                // not drawn, but still blocks other characters
    int shadow = 0;                     // entry in system database type 9; 0xFF means none
    std::vector<std::string> overlays;  // up to 5 images drawn over `graphic`

    SharedRoute route, savedRoute;
    int16_t routeIndex = 0, savedRouteIndex = 0;
    bool forcedRoute = false;  // `route` was set by a script; the character's own route is in `savedRoute`
    int routeWait = 0;         // in frames

    int facingBefore = 0;  // direction before a script turned it towards the hero; 0 if it was not turned
    bool turnedAtStart = false;

    // Effects applied by scripts.
    struct Pulse {  // a pulsing tint; the colour is 0xRRGGBB, with each channel from 0 to 200 percent
        int color = 0, length = 0, phase = 0;
        int mode = 0;  // 0 fades out and back in, 1 fades out and restarts
    } pulse;
    Timed<int> opacityShift;  // added to `opacity`; its start value is not saved
    int fixedFrame = 0;       // sprite sheet cell (from 1) shown instead of the animation; 0 means none
    uint8_t masked = 0;       // whether the screen mask applies: 0 no, 1 yes, otherwise same as the map
};
void Fields(SaveWriter& a, SavedCharacter& character);
void Fields(SaveReader& a, SavedCharacter& character);

struct Character : SavedCharacter {
    bool slidesAlongWalls = false;  // when a diagonal step is blocked
    int idleFrames = 0;             // since the last step or turn
    int lastStep = 0;               // direction of the last step

    static constexpr int NeutralTint = 0x646464;
    struct Tint {  // same colour format as Pulse
        int color = NeutralTint, frames = 1, left = 0;
    } tint;
    Shake shake;

    // Progress of movement and animation, for internal use.
    struct Slide {         // movement by pixels in this frame
        int x = 0, y = 0;  // requested distance
        int doneX = 0, doneY = 0;
        bool enteredHalfTile = false;
    } slide;
    double animationTime = 0;  // frames since the pattern last advanced
    int animationStep = 0;
    unsigned recentMoves = 0;         // one bit per recent frame, set if it was moving; bit 0 is the newest
    bool slidesAroundCorner = false;  // like `slidesAlongWalls`, but only until it has rounded the corner

    Character() = default;
    explicit Character(const BasicInfo& basic);

    bool HasGraphic() const { return tile != -1 || !graphic.empty(); }
    bool IsJumping() const { return jumpFramesLeft > 0; }
    bool IsReadyToMove() const { return idleFrames > 20 * int64_t{frequency} * frequency; }
    bool IsMoving(const Game& game) const;  // returns whether the drawn position is still catching up

    void SetOverlayGraphics(std::string_view name, int slot);  // `slot` is 1 to 5; "" removes the overlay

    enum Unit { Cells, HalfTiles };
    // Moves the character immediately. Reports a position beyond the map's right or bottom edge.
    void MoveTo(Game& game, int toX, int toY, Unit unit);
    void SnapDrawnPosition(const Game& game);  // to the actual position
    void Resume(const Game& game);             // after a load, continues the step or jump that was in progress
    // Returns whether the step is possible. Direction 0 checks whether the character can stand at the position.
    bool CanStep(const Game& game, int fromX, int fromY, int direction) const;
    // Returns false if the step is blocked. With `touches`, an event moving by itself can start by touching the hero.
    bool Step(Game& game, int direction, bool turnFirst = true, bool touches = false);
    void StepForward(Game& game, bool touches = false) { Step(game, direction, false, touches); }
    void StepBackward(Game& game);
    void StepRandom(Game& game, bool touches = false);
    void StepTowardHero(Game& game, bool touches = false);
    void StepAwayFromHero(Game& game);
    void StepTowardCharacter(Game& game, int character);
    void StepTowardCell(Game& game, int cellX, int cellY);
    void Jump(Game& game, int dx, int dy);           // in steps; (0, 0) jumps on the spot
    void SlideByPixels(Game& game, int dx, int dy);  // moves until blocked; the view follows the hero

    void Face(int dir);                           // all turns are ignored while `directionFixed` is set
    void FaceRoughly(const Game& game, int dir);  // approximates a diagonal if sprites have only 4 directions
    void FaceByVector(const Game& game, int dx, int dy);
    void Turn(const Game& game, bool clockwise);
    void TurnTowardHero(const Game& game);
    void TurnAwayFromHero(const Game& game);

    // Replaces the character's own route with a script's route until that one ends.
    void ForceRoute(Game& game, SharedRoute forced);
    // Runs route steps until one of them takes time. `own` means that an event is following its own route.
    void RunMoveRoute(Game& game, bool own = false);
    void Update(Game& game);              // moves, animates and runs any forced route for one frame
    void WrapPosition(const Game& game);  // wraps the position around the edges of a looping map

    // Returns the screen position of the centre of the character's feet, in base-size pixels.
    library::Point DrawPosition(const Game& game) const;
    int DrawOrderY(const Game& game) const;  // like DrawPosition().y, but ignores jumps and height

    bool Covers(const Map& map, int atX, int atY) const;
    int DistanceToHero(const Game& game) const;  // returns the Manhattan distance in half tiles

protected:
    std::pair<library::Point, int> SlideFront() const;  // returns the position it is sliding into, and the direction

private:
    bool CanEnter(const Game& game, int fromX, int fromY, int direction) const;
    void MoveOneStep(Game& game, int stepDir, int requestedDir);
    void StepToward(Game& game, library::Point position, bool touches = false);
    void StepAlong(Game& game, int offsetX, int offsetY, bool diagonals, bool touches = false);
    void FaceAlong(const Game& game, int offsetX, int offsetY, bool diagonals);
    library::Point OffsetFromHero(const Game& game) const;
    void MoveDrawnPosition(const Game& game);
    void Animate(const Game& game);
};

// Returns null if there is no such character.
Character* FindCharacter(SavedGame& state, int id);

}  // namespace varn
