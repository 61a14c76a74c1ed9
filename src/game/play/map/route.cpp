#include "game/play/map/route.h"

#include "game/data/limits.h"
#include "game/play/map/people.h"
#include "game/play/scripts/variables.h"
#include "game/presentation/images.h"
#include "game/presentation/sound.h"
#include "game/state/game.h"
#include "game/state/report.h"

namespace varn {
namespace {

using Action = RouteStep::Action;
using enum RouteStep::ActionKind;

template <int Direction>
constexpr Action StepTo = {Move, nullptr,
                           [](Game& game, Character& c, bool touches) { c.Step(game, Direction, true, touches); }};
template <int Direction>
constexpr Action FaceTo = {Turn, [](Game& game, Character& c, int, int) { c.FaceRoughly(game, Direction); }};
template <auto Function>
constexpr Action Movement = {Move, [](Game& game, Character& c, int, int) { (c.*Function)(game); }};
template <auto Function>
constexpr Action TouchingMovement = {Move, nullptr,
                                     [](Game& game, Character& c, bool touches) { (c.*Function)(game, touches); }};
template <auto Function>
constexpr Action Turning = {Turn, [](Game& game, Character& c, int, int) { (c.*Function)(game); }};
template <auto Member, int Value>
constexpr Action SetTo = {Instant, [](Game&, Character& c, int, int) { c.*Member = Value; }};
template <auto Member, int Least, int Most>
constexpr Action SetFromArgument = {Instant, [](Game&, Character& c, int a, int) {
                                        using Number = std::remove_reference_t<decltype(c.*Member)>;
                                        c.*Member = Number(std::clamp(a, Least, Most));
                                    }};
template <int Pattern>
constexpr Action SetIdlePattern = {Instant, [](Game& game, Character& c, int, int) {
                                       c.restPattern = Pattern;
                                       if (!game.data.rules.delaysIdlePattern) c.pattern = Pattern;
                                   }};

void FaceAnywhere(Game& game, Character& c, int, int) {
    constexpr int directions[] = {Up, Right, Left, Down, 1, 3, 7, 9};
    const int count = game.data.basic.settings[BasicInfo::MoveDirections];
    if (count == 4 || count == 8) c.FaceRoughly(game, directions[game.state.variables.random.Next() % count]);
}

void TurnEitherWay(Game& game, Character& c, int, int) { c.Turn(game, game.state.variables.random.Next() % 2 == 0); }

void SetVariable(Game& game, Character&, int variable, int value) {
    Variables(game).Put(variable, value);
    game.state.people->refreshRequested = true;
}

void AddToVariable(Game& game, Character& c, int variable, int value) {
    SetVariable(game, c, variable, Saturate(int64_t{Variables(game).Number(variable)} + value));
}

void StepTowardCharacter(Game& game, Character& c, int character, int) { c.StepTowardCharacter(game, character); }
void StepTowardCell(Game& game, Character& c, int x, int y) { c.StepTowardCell(game, x, y); }

void PlayEffect(Game& game, Character&, int entry, int) { game.sound->PlayListed(game, SoundManager::Effect, entry); }

void ShowListedImage(Game& game, Character& c, int entry, int) {
    c.graphic = GetText(game.now.system, sys::CharacterImage.Of(entry));
}

using C = Character;
constexpr int NoLimit = INT32_MAX;

constexpr RouteStep Steps[] = {
    {RouteCode::StepDown, "StepDown", "", StepTo<Down>},
    {RouteCode::StepLeft, "StepLeft", "", StepTo<Left>},
    {RouteCode::StepRight, "StepRight", "", StepTo<Right>},
    {RouteCode::StepUp, "StepUp", "", StepTo<Up>},
    {RouteCode::StepDownLeft, "StepDownLeft", "", StepTo<1>},
    {RouteCode::StepDownRight, "StepDownRight", "", StepTo<3>},
    {RouteCode::StepUpLeft, "StepUpLeft", "", StepTo<7>},
    {RouteCode::StepUpRight, "StepUpRight", "", StepTo<9>},
    {RouteCode::FaceDown, "FaceDown", "", FaceTo<Down>},
    {RouteCode::FaceLeft, "FaceLeft", "", FaceTo<Left>},
    {RouteCode::FaceRight, "FaceRight", "", FaceTo<Right>},
    {RouteCode::FaceUp, "FaceUp", "", FaceTo<Up>},
    {RouteCode::FaceDownLeft, "FaceDownLeft", "", FaceTo<1>},
    {RouteCode::FaceDownRight, "FaceDownRight", "", FaceTo<3>},
    {RouteCode::FaceUpLeft, "FaceUpLeft", "", FaceTo<7>},
    {RouteCode::FaceUpRight, "FaceUpRight", "", FaceTo<9>},
    {RouteCode::StepAnywhere, "StepAnywhere", "", TouchingMovement<&C::StepRandom>},
    {RouteCode::StepTowardHero, "StepTowardHero", "", TouchingMovement<&C::StepTowardHero>},
    {RouteCode::StepAwayFromHero, "StepAwayFromHero", "", Movement<&C::StepAwayFromHero>},
    {RouteCode::StepForward, "StepForward", "", TouchingMovement<&C::StepForward>},
    {RouteCode::StepBackward, "StepBackward", "", Movement<&C::StepBackward>},
    {RouteCode::Jump, "Jump", "v x, v y", {Move, [](Game& game, C& c, int a, int b) { c.Jump(game, a, b); }}},
    {RouteCode::TurnClockwise, "TurnClockwise", "", {Turn, [](Game& game, C& c, int, int) { c.Turn(game, true); }}},
    {RouteCode::TurnOtherWay, "TurnOtherWay", "", {Turn, [](Game& game, C& c, int, int) { c.Turn(game, false); }}},
    {RouteCode::TurnEitherWay, "TurnEitherWay", "", {Turn, TurnEitherWay}},
    {RouteCode::FaceAnywhere, "FaceAnywhere", "", {Turn, FaceAnywhere}},
    {RouteCode::FaceHero, "FaceHero", "", Turning<&C::TurnTowardHero>},
    {RouteCode::FaceAwayFromHero, "FaceAwayFromHero", "", Turning<&C::TurnAwayFromHero>},
    {RouteCode::SetVariable, "SetVariable", "d to, v value", {Instant, SetVariable}},
    {RouteCode::Speed, "Speed", "n speed", SetFromArgument<&C::speed, 0, 6>},
    {RouteCode::Frequency, "Frequency", "n frequency", SetFromArgument<&C::frequency, 0, 100>},
    {RouteCode::AnimationSpeed, "AnimationSpeed", "n speed", SetFromArgument<&C::animationSpeed, 0, 6>},
    {RouteCode::StepsOn, "StepsOn", "", SetTo<&C::animatesIdle, true>},
    {RouteCode::StepsOff, "StepsOff", "", SetTo<&C::animatesIdle, false>},
    {RouteCode::WalksOn, "WalksOn", "", SetTo<&C::animatesWalking, true>},
    {RouteCode::WalksOff, "WalksOff", "", SetTo<&C::animatesWalking, false>},
    {RouteCode::DirectionFixedOn, "DirectionFixedOn", "", SetTo<&C::directionFixed, true>},
    {RouteCode::DirectionFixedOff, "DirectionFixedOff", "", SetTo<&C::directionFixed, false>},
    {RouteCode::ThroughOn, "ThroughOn", "", SetTo<&C::through, true>},
    {RouteCode::ThroughOff, "ThroughOff", "", SetTo<&C::through, false>},
    {RouteCode::TopPriorityOn, "TopPriorityOn", "", SetTo<&C::topPriority, true>},
    {RouteCode::TopPriorityOff, "TopPriorityOff", "", SetTo<&C::topPriority, false>},
    {RouteCode::Graphic, "Graphic", "v image", {Instant, ShowListedImage}},
    {RouteCode::Opacity, "Opacity", "v opacity", SetFromArgument<&C::opacity, 0, 255>},
    {RouteCode::Sound, "Sound", "v effect", {Instant, PlayEffect}},
    {RouteCode::Wait, "Wait", "v frames", SetFromArgument<&C::routeWait, 0, NoLimit>},
    {RouteCode::HalfSteps, "HalfSteps", "", SetTo<&C::stepLength, 1>},
    {RouteCode::WholeSteps, "WholeSteps", "", SetTo<&C::stepLength, 2>},
    {RouteCode::Rest0, "Rest0", "", SetIdlePattern<0>},
    {RouteCode::Rest1, "Rest1", "", SetIdlePattern<1>},
    {RouteCode::Rest2, "Rest2", "", SetIdlePattern<2>},
    {RouteCode::StepTowardCharacter, "StepTowardCharacter", "v character", {Move, StepTowardCharacter}},
    {RouteCode::StepTowardCell, "StepTowardCell", "v x, v y", {Move, StepTowardCell}},
    {RouteCode::AddToVariable, "AddToVariable", "d to, v value", {Instant, AddToVariable}},
    {RouteCode::Rest3, "Rest3", "", SetIdlePattern<3>},
    {RouteCode::Rest4, "Rest4", "", SetIdlePattern<4>},
    {RouteCode::Height, "Height", "v pixels", SetFromArgument<&C::height, -BeyondAnyMap, BeyondAnyMap>},
};

constexpr auto ByCode = [] {
    std::array<const RouteStep*, size_t(RouteCode::Height) + 1> table{};
    for (const RouteStep& step : Steps) table[size_t(step.code)] = &step;
    return table;
}();

// A route has no running event, so "this event" means the moving character. Common event self variables are invalid.
int Resolve(Game& game, int argument, int character) {
    const auto report = [&game](Text text) {
        Report(game, text);
        return 0;
    };
    switch (const VariableAddress address = DecodeVariableId(argument); address.kind) {
        case VariableAddress::OwnEventSelf:
            if (character >= 0) return EventSelfId(character, address.index);
            return report("[Move Route] Self variables cannot be used for the hero or party members.");
        case VariableAddress::OwnCommonSelf:
        case VariableAddress::OwnCommonText: return report("[Move Route] Common Self variables cannot be used.");
        case VariableAddress::Field:
        case VariableAddress::Image:
            return FieldIds + (address.owner == ThisEvent ? character : address.owner) * 10 + address.index;
        default: return argument;
    }
}

}  // namespace

std::span<const RouteStep> RouteSteps() { return Steps; }

void Character::ForceRoute(Game& game, SharedRoute forced) {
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

void Character::RunMoveRoute(Game& game, bool own) {
    const bool immediate = !own && game.state.system.immediateMoveRoute;
    if (!immediate && (IsJumping() || IsMoving(game))) return;
    const SharedRoute currentRoute = route;  // a step may replace `route`
    const size_t count = currentRoute ? currentRoute->commands.size() : 0;
    for (size_t done = 0; routeWait <= 0 && done <= count; ++done) {
        if (size_t(routeIndex) >= count) {
            if (currentRoute && currentRoute->flags & MoveRoute::Repeat) {
                routeIndex = 0;
                return;
            }
            if (forcedRoute) {
                forcedRoute = false;
                route = std::exchange(savedRoute, nullptr);
                routeIndex = savedRouteIndex;
            }
            idleFrames = 0;
            return;
        }
        const MoveCommand& command = currentRoute->commands[size_t(routeIndex)];
        const RouteStep* step = size_t(command.code) < ByCode.size() ? ByCode[size_t(command.code)] : nullptr;
        const Action action = step ? step->action : Action();
        int args[2] = {};
        for (size_t i = 0; i < std::min<size_t>(command.args.size(), 2); ++i) {
            args[i] = Resolve(game, command.args[i], id);
            if (step && step->parameters[i].kind == 'v') args[i] = Variables(game).Number(args[i]);
        }
        if (action.run) action.run(game, *this, args[0], args[1]);
        if (action.runWithTouch) action.runWithTouch(game, *this, own);

        const bool continues =
            action.kind != Move || currentRoute->flags & MoveRoute::SkipBlocked || IsJumping() || IsMoving(game);
        if (continues) ++routeIndex;
        if (action.kind != Instant) return;
    }
}

}  // namespace varn
