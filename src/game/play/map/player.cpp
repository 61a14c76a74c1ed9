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
    return !event.IsJumping() && x >= -event.hitX - reach.left && x <= event.hitX + reach.right &&
           y >= -event.hitY - reach.up && y <= event.hitY + reach.down + event.tall;
}

constexpr int Bit(int trigger) { return 1 << trigger; }
constexpr int Touch = Bit(StartCondition::HeroTouch) | Bit(StartCondition::EventTouch);

// Returns whether a script, a message or a screen transition prevents the hero from moving.
bool IsHeld(const Game& game) {
    const TransientState& now = game.now;
    return game.now.scripts->main.Running() || now.dialogue.IsOpen() || now.screen.transition.held;
}

}  // namespace

Player::Player(const BasicInfo& basic) : Character(basic) {
    id = Hero;
    slides = true;
    for (size_t i = 0; i < followers.size(); ++i) {
        followers[i] = Character(basic);
        followers[i].id = FirstFollower - int(i);
        followers[i].through = true;
    }
}

bool Player::CanAct(const Game& game) const { return !IsMoving(game) && !forcedRoute && !IsHeld(game); }

void Player::UpdateInput(Game& game, bool ignoreConfirm) {
    const Input& input = game.input;
    if (CanAct(game)) {
        const int directions = game.data.basic.settings[BasicInfo::MoveDirections];
        auto [dx, dy, next] = Directions[directions == 8 ? input.dir8 : directions == 4 ? input.dir4 : 0];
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
        StartHere(game, Bit(StartCondition::ConfirmKey));
        StartInFront(game);
    }
}

void Player::UpdateMovement(Game& game) {
    const SystemState& system = game.state.system;
    const bool wasMoving = IsMoving(game);
    const library::Point before = {fineX, fineY};
    shadow = uint8_t(system.heroShadow);
    Update(game);
    slideRecorded = slide.doneX || slide.doneY;
    if (slideRecorded) slideHistory.insert(slideHistory.begin(), Slid{slide.doneX, slide.doneY});
    UpdateFollowers(game);
    game.state.map.Follow(game, before, {fineX, fineY});

    WrapPosition(game);
    const bool free = system.eventsMove || !game.now.scripts->main.Running();
    if (forcedRoute || (free && moveKind == MoveRoute::Custom && IsReadyToMove())) RunMoveRoute(game);

    if (slide.x || slide.y) {
        const auto [point, toward] = SlideFront();
        StartTouched(game, point, toward);
        FaceByVector(game, slide.x, slide.y);
    }
    if (!IsMoving(game) || slide.crossed) {
        const bool arrives = wasMoving || slide.crossed;
        StartHere(game, arrives ? Touch : Bit(StartCondition::EventTouch));
    }
    slide = {};
}

void Player::StartHere(Game& game, int triggers) {
    if (game.now.scripts->main.Running()) return;
    for (Event& event : game.state.people->events) {
        const int beside = event.trigger == StartCondition::EventTouch;
        if (triggers & Bit(event.trigger) && Touches(event, {x, y}, {beside, beside, tall, 0})) event.RequestStart();
    }
}

void Player::StartTouched(Game& game, library::Point point, int toward) {
    if (game.now.scripts->main.Running()) return;
    const int right = (toward == Down || toward == Up) && shiftX > 0,
              down = (toward == Left || toward == Right) && shiftY > 0;
    for (Event& event : game.state.people->events)
        if (Touch & Bit(event.trigger) && Touches(event, point, {1, 1 + right, tall, down}) && !event.IsWalkable(game))
            event.RequestStart();
}

// Starts the event that the hero is facing, even across a counter.
void Player::StartInFront(Game& game) {
    if (game.now.scripts->main.Running()) return;
    Map& map = game.state.map;
    const Direction& way = Directions[direction];
    const bool sideways = !way.dy, upright = !way.dx;
    library::Point front = {x + way.dx * stepLength, y + way.dy * (way.dy < 0 && tall ? 2 : stepLength)};
    if (way.dx < 0 && shiftX > 0) ++front.x;
    if (way.dy < 0 && shiftY > 0) ++front.y;
    const auto goRound = [](const MapAxis& axis, int& position) {
        const int size = 2 * axis.cells;
        if (axis.loops && position >= size - 1) position -= size - 1;
        if (axis.loops && position < 0) position += size;
    };
    goRound(map.x, front.x);
    goRound(map.y, front.y);

    const auto start = [&](library::Point point, Reach reach) {
        for (Event& event : game.state.people->events) {
            if (event.trigger != StartCondition::ConfirmKey || !Touches(event, point, reach) || event.IsWalkable(game))
                continue;
            event.RequestStart();
            return true;
        }
        return false;
    };
    if (start(front, {1, 1 + (upright && shiftX > 0), sideways && tall, sideways && shiftY > 0})) return;
    if (map.IsCounterAt(game, front.x, front.y)) start({front.x + 2 * way.dx, front.y + 2 * way.dy}, {1, 1, 0, 0});
}

void Player::RecordStep(int toward) {
    if (inUnison)
        lastRecorded = toward;
    else
        stepHistory.insert(stepHistory.begin(), toward);
    stepRecorded = true;
}

void Player::ResetFollowers() {
    for (Character& follower : followers) {
        follower.x = x, follower.y = y;
        follower.fineX = fineX, follower.fineY = fineY;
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
        const int own = system.followerShadows[i];
        follower.shadow = own == -1 ? shadow : own < 0 ? 0xFF : own;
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
    uint8_t owed = player.stepRecorded ? uint8_t(1 + (player.inUnison ? player.lastRecorded : 0)) : 0;
    a(player.followers, player.inUnison, owed, player.stepHistory);
    if constexpr (Archive::Reading) {
        player.stepRecorded = owed != 0;
        player.lastRecorded = std::max(owed - 1, 0);
    }
    a.Since(138, player.slideHistory);
}
void Fields(SaveWriter& a, Player& player) { PlayerFields(a, player); }
void Fields(SaveReader& a, Player& player) { PlayerFields(a, player); }

}  // namespace varn
