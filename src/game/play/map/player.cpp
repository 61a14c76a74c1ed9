#include "game/play/map/player.h"

#include "game/play/map/people.h"
#include "game/play/scripts/scripts.h"
#include "game/state/game.h"

namespace varn {
namespace {

// Extra distance in each direction at which a point still touches an event, in half tiles.
struct Reach {
    int left = 0, right = 0, up = 0, down = 0;
};
bool Touches(const Event& event, library::Point point, Reach reach) {
    const int x = event.x - point.x, y = event.y - point.y;
    return !event.IsJumping() && x >= -event.hitMarginX - reach.left && x <= event.hitMarginX + reach.right &&
           y >= -event.hitMarginY - reach.up && y <= event.hitMarginY + reach.down + event.tall;
}

constexpr int TriggerBit(int trigger) { return 1 << trigger; }
constexpr int TouchTriggers = TriggerBit(StartCondition::HeroTouch) | TriggerBit(StartCondition::EventTouch);

// Returns whether a script, a message or a screen transition prevents the hero from moving.
bool IsControlSuspended(const Game& game) {
    const TransientState& now = game.now;
    return game.now.scripts->main.Running() || now.dialogue.IsOpen() || now.screen.transition.held;
}

}  // namespace

Player::Player(const BasicInfo& basic) : Character(basic) {
    id = Hero;
    slidesAlongWalls = true;
    for (size_t i = 0; i < followers.size(); ++i) {
        followers[i] = Character(basic);
        followers[i].id = FirstFollower - int(i);
        followers[i].through = true;
    }
}

bool Player::CanAct(const Game& game) const { return !IsMoving(game) && !forcedRoute && !IsControlSuspended(game); }

void Player::UpdateInput(Game& game, bool ignoreConfirm) {
    const Input& input = game.input;
    if (CanAct(game)) {
        const int directions = game.data.basic.settings[BasicInfo::MoveDirections];
        auto [dx, dy, clockwise] = Directions[directions == 8 ? input.dir8 : directions == 4 ? input.dir4 : 0];
        const auto& allowed = input.allowed.hero;  // confirm, cancel, sub, up, down, left, right
        if (dx && !allowed[dx < 0 ? 5 : 6]) dx = 0;
        if (dy && !allowed[dy < 0 ? 3 : 4]) dy = 0;
        if (dx || dy) {
            StartTouched(game, {x + dx * stepLength, y + dy * stepLength}, 0);
            Step(game, DirectionOf(dx, dy), !directionFixed);
        }
    }
    if (game.data.rules.scriptsFirst) UpdateMovement(game);
    if (!ignoreConfirm && CanAct(game) && input.allowed.hero[0] && input.confirm.pressed) {
        StartHere(game, TriggerBit(StartCondition::ConfirmKey));
        StartInFront(game);
    }
}

void Player::UpdateMovement(Game& game) {
    const SystemState& system = game.state.system;
    const bool wasMoving = IsMoving(game);
    const library::Point before = {drawnX, drawnY};
    shadow = uint8_t(system.heroShadow);
    Update(game);
    slideRecorded = slide.doneX || slide.doneY;
    if (slideRecorded) slideHistory.insert(slideHistory.begin(), PixelOffset{slide.doneX, slide.doneY});
    UpdateFollowers(game);
    game.state.map.Follow(game, before, {drawnX, drawnY});

    WrapPosition(game);
    const bool mayMove = system.eventsMove || !game.now.scripts->main.Running();
    if (forcedRoute || (mayMove && moveKind == MoveRoute::Custom && IsReadyToMove())) RunMoveRoute(game);

    if (slide.x || slide.y) {
        const auto [point, dir] = SlideFront();
        StartTouched(game, point, dir);
        FaceByVector(game, slide.x, slide.y);
    }
    if (!IsMoving(game) || slide.enteredHalfTile) {
        const bool arrives = wasMoving || slide.enteredHalfTile;
        StartHere(game, arrives ? TouchTriggers : TriggerBit(StartCondition::EventTouch));
    }
    slide = {};
}

void Player::StartHere(Game& game, int triggers) {
    if (game.now.scripts->main.Running()) return;
    for (Event& event : game.state.people->events) {
        const int sideReach = event.trigger == StartCondition::EventTouch;
        if (triggers & TriggerBit(event.trigger) && Touches(event, {x, y}, {sideReach, sideReach, tall, 0}))
            event.RequestStart();
    }
}

void Player::StartTouched(Game& game, library::Point point, int dir) {
    if (game.now.scripts->main.Running()) return;
    const int right = (dir == Down || dir == Up) && shiftX > 0, down = (dir == Left || dir == Right) && shiftY > 0;
    for (Event& event : game.state.people->events)
        if (TouchTriggers & TriggerBit(event.trigger) && Touches(event, point, {1, 1 + right, tall, down}) &&
            !event.IsWalkable(game))
            event.RequestStart();
}

// Starts the event that the hero is facing, even across a counter.
void Player::StartInFront(Game& game) {
    if (game.now.scripts->main.Running()) return;
    Map& map = game.state.map;
    const Direction& facing = Directions[direction];
    const bool horizontal = !facing.dy, vertical = !facing.dx;
    library::Point front = {x + facing.dx * stepLength, y + facing.dy * (facing.dy < 0 && tall ? 2 : stepLength)};
    if (facing.dx < 0 && shiftX > 0) ++front.x;
    if (facing.dy < 0 && shiftY > 0) ++front.y;
    const auto wrapAxis = [](const MapAxis& axis, int& position) {
        const int size = 2 * axis.cells;
        if (axis.loops && position >= size - 1) position -= size - 1;
        if (axis.loops && position < 0) position += size;
    };
    wrapAxis(map.x, front.x);
    wrapAxis(map.y, front.y);

    const auto start = [&](library::Point point, Reach reach) {
        for (Event& event : game.state.people->events) {
            if (event.trigger != StartCondition::ConfirmKey || !Touches(event, point, reach) || event.IsWalkable(game))
                continue;
            event.RequestStart();
            return true;
        }
        return false;
    };
    if (start(front, {1, 1 + (vertical && shiftX > 0), horizontal && tall, horizontal && shiftY > 0})) return;
    if (map.IsCounterAt(game, front.x, front.y))
        start({front.x + 2 * facing.dx, front.y + 2 * facing.dy}, {1, 1, 0, 0});
}

void Player::RecordStep(int dir) {
    if (inUnison)
        lastRecorded = dir;
    else
        stepHistory.insert(stepHistory.begin(), dir);
    stepRecorded = true;
}

void Player::ResetFollowers() {
    for (Character& follower : followers) {
        follower.x = x, follower.y = y;
        follower.drawnX = drawnX, follower.drawnY = drawnY;
        follower.shiftX = shiftX, follower.shiftY = shiftY;
    }
    stepHistory.assign(100, 0);
    slideHistory.clear();
    stepRecorded = slideRecorded = false;  // the followers have no pending step
}

void Player::UpdateFollowers(Game& game) {
    const SystemState& system = game.state.system;
    const size_t spacing = size_t(std::max<int>(0, system.followerSpacing));
    const auto recorded = [](const auto& history, size_t position) {
        return position < history.size() ? history[position]
                                         : typename std::remove_cvref_t<decltype(history)>::value_type{};
    };
    for (size_t i = 0; i < followers.size(); ++i) {
        Character& follower = followers[i];
        const int shadowSetting = system.followerShadows[i];
        follower.shadow = shadowSetting == -1 ? shadow : shadowSetting < 0 ? 0xFF : shadowSetting;
        if (system.followersFollow) {
            follower.speed = speed;
            if (stepRecorded)
                follower.Step(game,
                              inUnison ? lastRecorded : recorded(stepHistory, (i + 1) * std::max<size_t>(1, spacing)));
            if (slideRecorded) {
                const auto [dx, dy] = recorded(slideHistory, inUnison ? 0 : (i + 1) * std::max<size_t>(1, 3 * spacing));
                follower.SlideByPixels(game, dx, dy);
                follower.FaceByVector(game, dx, dy);
            }
        }
        follower.Update(game);
        follower.WrapPosition(game);
        follower.slide = {};
    }
    if (stepRecorded && !inUnison && !stepHistory.empty()) stepHistory.pop_back();
    if (slideRecorded && slideHistory.size() > 18 * std::max<size_t>(1, spacing)) slideHistory.pop_back();
    stepRecorded = slideRecorded = false;
}

template <class Archive>
void PlayerFields(Archive& a, Player& player) {
    int count = int(player.followers.size());
    a(static_cast<Character&>(player), count);
    if constexpr (Archive::Reading)
        if (count != int(player.followers.size())) return a.Fail();
    // 0 if the followers have no pending step. Otherwise 1, plus the step's direction if they walk in unison.
    uint8_t pendingStep = player.stepRecorded ? uint8_t(1 + (player.inUnison ? player.lastRecorded : 0)) : 0;
    a(player.followers, player.inUnison, pendingStep, player.stepHistory);
    if constexpr (Archive::Reading) {
        player.stepRecorded = pendingStep != 0;
        player.lastRecorded = std::max(pendingStep - 1, 0);
    }
    a.Since(138, player.slideHistory);
}
void Fields(SaveWriter& a, Player& player) { PlayerFields(a, player); }
void Fields(SaveReader& a, Player& player) { PlayerFields(a, player); }

}  // namespace varn
