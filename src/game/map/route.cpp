// The steps of move routes. Those that take time end the run of a frame, the others follow each other at once.
#include "game.h"
#include "interpreter/arithmetic.h"
#include "interpreter/character_fields.h"
#include "interpreter/report.h"
#include "interpreter/variables.h"

namespace varn {
namespace {

enum class Takes : uint8_t { NoTime, Turn, Move };

struct RouteStep {
    Takes takes;
    void (*run)(Game&, Game_Character&, int a, int b);  // null: nothing happens
    uint8_t values = 0;                                 // 1, 2: this argument is a variable's value
    bool touches = false;                               // an event that goes by itself may start on the hero
};

template <int Direction>
constexpr RouteStep StepTo = {Takes::Move, [](Game& game, Game_Character& c, int, int) { c.Step(game, Direction); }, 0,
                              true};
template <int Direction>
constexpr RouteStep FaceTo = {Takes::Turn,
                              [](Game& game, Game_Character& c, int, int) { c.FaceRoughly(game, Direction); }};
template <auto Member, int Value>
constexpr RouteStep Put = {Takes::NoTime, [](Game&, Game_Character& c, int, int) { c.*Member = Value; }};
template <auto Member, int Least, int Most, int Values = 0>
constexpr RouteStep Take = {Takes::NoTime,
                            [](Game&, Game_Character& c, int a, int) {
                                using Number = std::remove_reference_t<decltype(c.*Member)>;
                                c.*Member = Number(std::clamp(a, Least, Most));
                            },
                            Values};
template <int Pattern>
constexpr RouteStep Rest = {Takes::NoTime, [](Game& game, Game_Character& c, int, int) {
                                c.restPattern = Pattern;
                                if (!game.data->rules.restsLater) c.pattern = Pattern;
                            }};

void FaceAnywhere(Game& game, Game_Character& c, int, int) {
    constexpr int ways[] = {Up, Right, Left, Down, 1, 3, 7, 9};
    const int count = game.data->basic.settings[BasicInfoData::MoveDirections];
    if (count == 4 || count == 8) c.FaceRoughly(game, ways[game.state.variables.random.Next() % count]);
}

void SetVariable(Game& game, int variable, int value) {
    Variables(game).Put(variable, value);
    game.state.map.refreshRequested = true;
}

using C = Game_Character;
constexpr int Any = INT32_MAX;

constexpr RouteStep Steps[] = {
    // by code
    StepTo<Down>,
    StepTo<Left>,
    StepTo<Right>,
    StepTo<Up>,
    StepTo<1>,
    StepTo<3>,
    StepTo<7>,
    StepTo<9>,
    FaceTo<Down>,
    FaceTo<Left>,
    FaceTo<Right>,
    FaceTo<Up>,
    FaceTo<1>,
    FaceTo<3>,
    FaceTo<7>,
    FaceTo<9>,
    {Takes::Move, [](Game& game, C& c, int, int) { c.StepRandom(game); }, 0, true},  // 16
    {Takes::Move, [](Game& game, C& c, int, int) { c.StepTowardPlayer(game); }, 0, true},
    {Takes::Move, [](Game& game, C& c, int, int) { c.StepAwayFromPlayer(game); }},
    {Takes::Move, [](Game& game, C& c, int, int) { c.StepForward(game); }, 0, true},
    {Takes::Move, [](Game& game, C& c, int, int) { c.StepBackward(game); }},  // 20
    {Takes::Move, [](Game& game, C& c, int a, int b) { c.Jump(game, a, b); }, 3},
    {Takes::Turn, [](Game& game, C& c, int, int) { c.Turn(game, true); }},
    {Takes::Turn, [](Game& game, C& c, int, int) { c.Turn(game, false); }},
    {Takes::Turn, [](Game& game, C& c, int, int) { c.Turn(game, game.state.variables.random.Next() % 2 == 0); }},
    {Takes::Turn, FaceAnywhere},  // 25
    {Takes::Turn, [](Game& game, C& c, int, int) { c.TurnTowardPlayer(game); }},
    {Takes::Turn, [](Game& game, C& c, int, int) { c.TurnAwayFromPlayer(game); }},
    {Takes::NoTime, [](Game& game, C&, int a, int b) { SetVariable(game, a, b); }, 2},
    Take<&C::speed, 0, 6>,
    Take<&C::frequency, 0, 100>,  // 30
    Take<&C::animationSpeed, 0, 6>,
    Put<&C::steps, true>,
    Put<&C::steps, false>,
    Put<&C::walks, true>,
    Put<&C::walks, false>,
    Put<&C::directionFixed, true>,
    Put<&C::directionFixed, false>,
    Put<&C::through, true>,
    Put<&C::through, false>,
    Put<&C::topPriority, true>,  // 40
    Put<&C::topPriority, false>,
    {},
    {},
    {Takes::NoTime,
     [](Game& game, C& c, int a, int) {
         c.graphic = GetText(game.data->sysDB, {sys::CharacterImages, a, 0});
     },
     1},
    Take<&C::opacity, 0, 255, 1>,
    {Takes::NoTime, [](Game& game, C&, int a, int) { game.sound.PlayListed(game, SoundManager::Effect, a); }, 1},
    Take<&C::routeWait, 0, Any, 1>,
    Put<&C::stepLength, 1>,
    Put<&C::stepLength, 2>,
    Rest<0>,  // 50
    Rest<1>,
    Rest<2>,
    {Takes::Move, [](Game& game, C& c, int a, int) { c.StepTowardCharacter(game, a); }, 1},
    {Takes::Move, [](Game& game, C& c, int a, int b) { c.StepTowardCell(game, a, b); }, 3},
    {Takes::NoTime,
     [](Game& game, C&, int a, int b) { SetVariable(game, a, Saturate(int64_t{Variables(game).Number(a)} + b)); }, 2},
    Rest<3>,
    Rest<4>,
    Take<&C::height, -BeyondAnyMap, BeyondAnyMap, 1>,
};
static_assert(std::size(Steps) == 59);

// A route has no running event: what it calls its own is the character's. Common events have no part in it.
int Resolve(Game& game, int argument, int character) {
    const auto report = [&game](Text text) {
        Report(game, text);
        return 0;
    };
    switch (const Place place = FindPlace(argument); place.kind) {
        case Place::OwnEventSelf:
            if (character >= 0) return EventSelfId(character, place.index);
            return report("[動作指定]主人公あるいは仲間に対してはセルフ変数を利用できません。");
        case Place::OwnCommonSelf:
        case Place::OwnCommonText: return report("[動作指定]ではコモンセルフ変数を利用できません。");
        case Place::Field:
        case Place::Image: return FieldIds + (place.owner == ThisEvent ? character : place.owner) * 10 + place.index;
        default: return argument;
    }
}

}  // namespace

void Game_Character::ForceRoute(Game& game, SharedRoute forced) {
    if (!forcedRoute) {
        savedRoute = std::move(route);
        savedRouteIndex = routeIndex;
    }
    route = std::move(forced);
    routeIndex = 0;
    forcedRoute = true;
    routeWait = facingBefore = 0;
    RunMoveRoute(game);
    if (game.state.system.immediateMoveRoute) RunMoveRoute(game);
}

void Game_Character::RunMoveRoute(Game& game, bool own) {
    const bool atOnce = !own && game.state.system.immediateMoveRoute;
    if (!atOnce && (IsJumping() || IsMoving(game))) return;
    const SharedRoute running = route;  // a step may replace it
    const size_t count = running ? running->commands.size() : 0;
    for (size_t done = 0; routeWait <= 0 && done <= count; ++done) {
        if (size_t(routeIndex) >= count) {
            if (running && running->flags & MoveRoute::Repeat) {
                routeIndex = 0;
                return;
            }
            if (forcedRoute) {
                forcedRoute = false;
                route = std::exchange(savedRoute, nullptr);
                routeIndex = savedRouteIndex;
            }
            stopCount = 0;
            return;
        }
        const MoveCommand& command = running->commands[size_t(routeIndex)];
        const RouteStep step = command.code < std::size(Steps) ? Steps[command.code] : RouteStep();
        int args[2] = {};
        for (size_t i = 0; i < std::min<size_t>(command.args.size(), 2); ++i) {
            args[i] = Resolve(game, command.args[i], id);
            if (step.values >> i & 1) args[i] = Variables(game).Number(args[i]);
        }
        touchesHero = own && step.touches;
        if (step.run) step.run(game, *this, args[0], args[1]);
        touchesHero = false;

        const bool goesOn =
            step.takes != Takes::Move || running->flags & MoveRoute::SkipBlocked || IsJumping() || IsMoving(game);
        if (goesOn) ++routeIndex;
        if (step.takes != Takes::NoTime) return;
    }
}

}  // namespace varn
