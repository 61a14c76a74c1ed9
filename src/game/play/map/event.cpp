#include "game/play/map/event.h"

#include "game/play/map/people.h"
#include "game/play/scripts/parallel.h"
#include "game/play/scripts/scripts.h"
#include "game/state/game.h"

namespace varn {

static int FindPage(Game& game, const MapEvent& event) {
    for (int page = int(event.pages.size()) - 1; page >= 0; --page)
        if (CheckEventPageConditions(game, event.pages[size_t(page)].start, event.id)) return page;
    return -1;
}

Event::Event(Game& game, std::shared_ptr<const MapEvent> from) : Character(game.data.basic), source(std::move(from)) {
    id = source->id;
    through = true;
    MoveTo(game, source->x, source->y, Cells);
}

void Event::Begin(Game& game) {
    if (source->pages.empty()) return;
    const int options = source->pages[size_t(std::max(0, FindPage(game, *source)))].route.options;
    if (options & MoveRoute::HalfTileUp) --y;
    if (options & MoveRoute::HalfTileLeft) --x;
    SnapDrawnPosition(game);
    Refresh(game);
}

void Event::Refresh(Game& game) {
    if (!source) return;
    const int chosen = erased ? -1 : FindPage(game, *source);
    if (chosen != page) ApplyPage(game, chosen);
}

void Event::ApplyPage(Game& game, int chosen) {
    page = chosen;
    startRequested = false;
    if (parallel) parallel->Clear(game);
    parallel.reset();
    if (page < 0) {
        tile = -1;
        graphic.clear();
        overlays.clear();
        through = true;
        hitMarginX = hitMarginY = 0;
        moveKind = MoveRoute::Stationary;
        trigger = StartCondition::ConfirmKey;
        commands = nullptr;
        return;
    }
    const EventPage& from = source->pages[size_t(page)];
    const MoveRoute& pageRoute = from.route;
    tile = from.tile;
    graphic = from.graphic;
    opacity = from.opacity;
    blend = from.blend;
    moveKind = pageRoute.kind;
    speed = pageRoute.speed;
    frequency = pageRoute.frequency;
    animationSpeed = pageRoute.animationSpeed;
    animatesWalking = pageRoute.options & MoveRoute::AnimatesMoving;
    animatesIdle = pageRoute.options & MoveRoute::AnimatesStanding;
    tall = pageRoute.options & MoveRoute::Tall;
    directionFixed = pageRoute.options & MoveRoute::DirectionFixed;
    through = pageRoute.options & MoveRoute::Through;
    topPriority = pageRoute.options & MoveRoute::TopPriority;
    stepLength = game.data.basic.settings[BasicInfo::WholeTileSteps] == 1 ? 2 : 1;
    shadow = from.shadow;
    hitMarginX = from.hitMarginX;
    hitMarginY = from.hitMarginY;
    if (from.direction != pageDirection) {  // otherwise the event keeps its current direction
        pageDirection = from.direction;
        direction = int16_t(std::clamp(pageDirection, 1, 9));
        facingBefore = 0;
    }
    if (from.pattern != restPattern) pattern = restPattern = from.pattern;

    const SharedRoute own(source, &pageRoute);  // shares ownership of the event's source
    if (forcedRoute) {
        savedRoute = own;
        savedRouteIndex = 0;
    } else {
        route = own;
        routeIndex = 0;
    }
    fading.reset();
    trigger = from.start.trigger;
    commands = from.commands;
    if (trigger == StartCondition::Parallel) parallel.emplace();
    StartByItself(game);
}

// A save stores an event's appearance and movement; everything else comes from the page that was active. The next frame
// checks whether that page's conditions still hold.
void Event::RestoreSaved(Game& game, const Event& saved) {
    if (source && saved.page != UnknownPage && saved.page != page) {
        if (saved.page >= -1 && saved.page < int(source->pages.size()))
            ApplyPage(game, saved.page);
        else
            page = UnknownPage;  // the author has since deleted the page
    }
    startRequested = false;  // it may have touched the hero at its initial position
    const auto ofPage = std::tuple(restPattern, hidden, tall, shadow);
    SavedCharacter::operator=(saved);
    if (saved.page == UnknownPage) std::tie(restPattern, hidden, tall, shadow) = ofPage;  // not in older saves
    Resume(game);
    // The script that turned the event towards the hero is not resumed, so turn it back.
    const int before = std::exchange(facingBefore, 0);
    if (std::exchange(turnedAtStart, false)) Face(before);
    if (saved.IsFading()) Erase(saved.FramesToFade());
    if (page < 0) pageDirection = direction;  // so that the next page applies its own direction
}

void Event::RequestStart() {
    if (commands && !commands->empty() && !IsFading()) startRequested = true;
}

void Event::Erase(int frames) {
    fading = {{0, opacity}, {frames, frames}};
    startRequested = false;
}

bool Event::IsWalkable(const Game& game) const {
    const int step = game.data.basic.settings[BasicInfo::WholeTileSteps] + 1;
    return (through || !HasGraphic()) && game.state.map.CanMove(x, y, 0, step);
}

// Returns whether the hero is at or next to this position.
bool Event::IsHeroNear(const Game& game, library::Point position, int reachDown) const {
    const Player& hero = game.state.people->hero;
    return std::abs(hero.x - position.x) <= hitMarginX + 1 && hero.y >= position.y - hitMarginY - hero.tall &&
           hero.y <= position.y + hitMarginY + reachDown && !IsJumping();
}

void Event::TouchHeroAt(const Game& game, library::Point position) {
    if (trigger == StartCondition::EventTouch && !game.now.scripts->main.Running() &&
        IsHeroNear(game, position, game.state.people->hero.tall) && !IsWalkable(game))
        RequestStart();
}

void Event::TouchOnStep(const Game& game, int dir) {
    const Direction& vector = Directions[dir];
    if (hitMarginX || hitMarginY || !CanStep(game, x, y, dir))
        TouchHeroAt(game, {x + vector.dx * stepLength, y + vector.dy * stepLength});
}

void Event::StartByItself(const Game& game) {
    if (trigger == StartCondition::Auto) RequestStart();
    if (trigger == StartCondition::EventTouch && !game.now.scripts->main.Running() &&
        IsHeroNear(game, {x, y}, tall ? 0 : game.state.people->hero.tall) && IsWalkable(game))
        RequestStart();
}

void Event::Update(Game& game) {
    if (fading && !erased) {
        if (fading->time.remaining <= 0) {
            erased = true;
            Refresh(game);
        }
        fading->time.remaining -= game.run.start.frameStep;
        opacity = int16_t(fading->Now());
    }
    Character::Update(game);
    const SystemState& system = game.state.system;
    const bool mayMove = system.eventsMove || !game.now.scripts->main.Running();
    if (mayMove && !forcedRoute && IsReadyToMove()) MoveByItself(game);
    if (slide.x && slide.y) TouchHeroAt(game, SlideFront().first);
    WrapPosition(game);
    StartByItself(game);
    if (parallel && !IsFading()) {
        if (!parallel->Running()) parallel->Start(game, commands, game.state.map.id, id);
        parallel->RunFrame(game);
    }
    slide = {};
}

void Event::MoveByItself(Game& game) {
    if (moveKind == MoveRoute::Custom) return RunMoveRoute(game, true);
    if (moveKind != MoveRoute::Random && moveKind != MoveRoute::TowardHero) return;
    enum Action : uint8_t { Seek, Wander, Forward, Pause };
    constexpr Action actions[][6] = {{Wander, Wander, Wander, Wander, Forward, Pause},
                                     {Seek, Seek, Seek, Seek, Wander, Forward}};
    constexpr int sight = 20;  // half tiles
    const bool seeks = moveKind == MoveRoute::TowardHero;
    Action action = Wander;
    if (!seeks || DistanceToHero(game) < sight) action = actions[seeks][game.state.variables.random.Next() % 6];
    switch (action) {
        case Seek: StepTowardHero(game, true); break;
        case Wander: StepRandom(game, true); break;
        case Forward: StepForward(game, true); break;
        case Pause: idleFrames = 0; break;
    }
}

}  // namespace varn
