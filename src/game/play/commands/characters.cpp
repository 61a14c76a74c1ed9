// Commands that move the characters on the map and change their appearance and properties.
#include "game/play/commands/characters.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include "game/data/limits.h"
#include "game/play/map/people.h"
#include "game/play/scripts/character_fields.h"
#include "game/presentation/images.h"

namespace varn {
namespace {

int PackColor(int red, int green, int blue) {  // each from -200 to 200; 0 means no change
    const auto part = [](int offset) { return std::clamp(offset / 2 + 100, 0, 200); };
    return part(red) << 16 | part(green) << 8 | part(blue);
}

bool IsDirection(int digit) { return digit >= 1 && digit <= 9 && digit != 5; }

template <class Found>
Found* OrReport(const CommandRun& run, int id, Found* character) {
    if (!character) ReportMissingCharacter(run.game, id);
    return character;
}

}  // namespace

int CharacterId(const CommandRun& run, int id) { return id == ThisEvent ? RunningEvent(run.game) : id; }

Character* FindCharacter(const CommandRun& run, int id) {
    return OrReport(run, id, varn::FindCharacter(run.game.state, CharacterId(run, id)));
}

// The route is stored in the script's command list, so the character shares ownership of that list.
static void Route(CommandRun& run) {
    const int id = run.Int(0);
    Character* character = FindCharacter(run, id);
    if (!character || !run.command.route) return;
    character->ForceRoute(run.game, SharedRoute(run.Call().script->commands, &*run.command.route));
    if (!(run.command.route->flags & MoveRoute::Wait)) return;
    run.WaitUntil(WaitFor::Route, CharacterId(run, id));
}

static void Place(CommandRun& run) {
    const auto [id, x, y, halfTiles, direction] = run.Ints<5>();
    Character* character = FindCharacter(run, id);
    if (!character) return;
    PlaceCharacter(run.game, *character, x, y, halfTiles);
    if (IsDirection(direction)) character->Face(direction);
}

static void EraseEvent(CommandRun& run) {
    const auto [id, frames] = run.Ints<2>();
    if (id == ThisEvent && run.Call().eventId < 0) {
        ReportLines(run.game, Localize("[ERROR] Erase Event: A common event cannot be erased."),
                    DescribeCommonEvent(run.game, run.Call().script->commonEvent));
        return;
    }
    Event* event = run.game.state.people->FindEvent(CharacterId(run, id));
    if (OrReport(run, id, event)) event->Erase(std::max(frames, 0));
}

static void CharacterEffect(CommandRun& run) {
    using enum EffectCode;
    const auto [id, effect, a, b, c, frames] = run.Ints<6>();
    Character* character = FindCharacter(run, id);
    if (!character) return;
    constexpr int maxFrames = 100000, farthest = 10000;  // `farthest` is in pixels
    const int length = std::clamp(frames, 1, maxFrames);
    switch (const auto what = EffectCode(effect)) {
        case Tint: character->tint = {PackColor(a, b, c), length, length}; break;
        case Shift: character->SlideByPixels(run.game, a, b); break;
        case Shake:
            character->shake = {.amplitude = {std::clamp(a, -farthest, farthest), std::clamp(b, -farthest, farthest)},
                                .swings = std::min(c, limits::Number),
                                .halfSwing = length,
                                .countdown = 2 * length + 1};
            break;
        case FlashPingPong:
        case FlashRepeat:
            character->pulse = {PackColor(a, b, c), std::clamp(frames, 0, maxFrames), 0, what == FlashRepeat};
            break;
        case PatternsOnce: character->fixedFrame = a; break;
        case Opacity: character->opacityShift.GoTo(std::clamp(a, -255, 255), length); break;
        case EndEffects:
            character->tint = {};
            character->pulse = {};
            character->shake = {};
            character->opacityShift = {};
            character->fixedFrame = 0;
            break;
        case Masked:
        case NotMasked: character->masked = what == Masked; break;
        default: break;
    }
}

static void Graphic(CommandRun& run) {
    const auto [id, slot] = run.Ints<2>();
    const std::string image = run.Text(0);
    Character* character = FindCharacter(run, id);
    if (!character) return;
    if (slot <= 0)
        character->graphic = image;
    else
        character->SetOverlayGraphics(image, slot);
}

static void SetCharacter(CommandRun& run) {
    enum What {
        Speed,
        Frequency,
        AnimationSpeed,
        Opacity,
        Blend,
        Pattern,
        AnimatesIdle,
        AnimatesWalking,
        DirectionFixed,
        Through,
        TopPriority,
        Tall,
        StepLength,
        Hidden,
        Tile
    };
    const auto [id, what, value] = run.Ints<3>();
    Character* character = FindCharacter(run, id);
    if (!character) return;
    const auto within = [value](int lowest, int highest) { return int16_t(std::clamp(value, lowest, highest)); };
    switch (what) {
        case Speed: character->speed = within(0, 6); break;
        case Frequency: character->frequency = within(0, 100); break;
        case AnimationSpeed: character->animationSpeed = within(0, 6); break;
        case Opacity: character->opacity = within(0, 255); break;
        case Blend: character->blend = within(0, 3); break;
        case Pattern: character->pattern = character->restPattern = within(0, 4); break;
        case AnimatesIdle: character->animatesIdle = value; break;
        case AnimatesWalking: character->animatesWalking = value; break;
        case DirectionFixed: character->directionFixed = value; break;
        case Through: character->through = value; break;
        case TopPriority: character->topPriority = value; break;
        case Tall: character->tall = value; break;
        case StepLength: character->stepLength = within(1, 2); break;
        case Hidden: character->hidden = value; break;
        case Tile: character->tile = std::clamp(value, -1, BeyondAnyMap); break;
        default: break;
    }
}

// The party is a list of images, starting with the hero's.
static void Party(CommandRun& run) {
    enum What { Remove, Replace, Insert, Append, RemoveImage, Swap, Gather, Follow, Stay, InUnison, OneByOne };
    constexpr int members = 6;
    const auto [what, member, other] = run.Ints<3>();
    const std::string image = run.Text(0);
    Player& player = run.game.state.people->hero;

    std::array<std::string, members> images = {player.graphic};
    for (size_t i = 1; i < images.size(); ++i) images[i] = player.followers[i - 1].graphic;
    const auto applyImages = [&] {
        player.graphic = images[0];
        for (size_t i = 1; i < images.size(); ++i) player.followers[i - 1].graphic = images[i];
    };
    const auto isMember = [&](int position) {
        if (position < 1)
            ReportLines(run.game, Localize("Character ERROR: Member 0 or lower was specified"),
                        Localize("The member number must be 1 or higher"));
        if (position > members)
            ReportLines(run.game, Localize("Character ERROR: Member 7 or higher was specified"),
                        Localize("The member number must be 6 or lower"));
        return position >= 1 && position <= members;
    };
    const auto remove = [&](auto slot) {
        if (slot == images.end()) return;
        std::move(slot + 1, images.end(), slot);
        images.back().clear();
    };

    const bool namesMember = what == Remove || what == Replace || what == Insert || what == Swap;
    if (namesMember && !isMember(member)) return;
    const auto slot = images.begin() + (namesMember ? member - 1 : 0);
    switch (what) {
        case Remove: remove(slot); break;
        case Replace: *slot = image; break;
        case Insert:
            std::move_backward(slot, images.end() - 1, images.end());
            *slot = image;
            break;
        case Append:
            if (const auto emptySlot = std::ranges::find(images, std::string()); emptySlot != images.end())
                *emptySlot = image;
            break;
        case RemoveImage: remove(std::ranges::find(images, image)); break;
        case Swap:
            if (isMember(other)) std::swap(*slot, images[size_t(other) - 1]);
            break;
        case Gather: player.ResetFollowers(); break;
        case Follow:
        case Stay: run.game.state.system.followersFollow = what == Follow; break;
        case InUnison:
        case OneByOne: player.inUnison = what == InUnison; break;
        default: break;
    }
    applyImages();
}

constinit const CommandInfo CharacterRows[] = {
    {Code::Route, "Route", "v character", "", 'U', Route},
    {Code::Place, "Place", "v character, v x, v y, n half=0, v direction=0", "", '-', Place},
    {Code::EraseEvent, "EraseEvent", "v event=-1, v frames=0", "", '-', EraseEvent},
    {Code::CharacterEffect, "CharacterEffect", "v character, n effect, v a=0, v b=0, v c=0, v frames=0", "", '-',
     CharacterEffect},
    {Code::Graphic, "Graphic", "v character, v slot=0", "P image", '-', Graphic},
    {Code::SetCharacter, "SetCharacter", "v character, n what, v value", "", '-', SetCharacter},
    {Code::Party, "Party", "n what, v member=1, v other=1", "P image", '-', Party},
};
constinit const std::span<const CommandInfo> CharacterCommands = CharacterRows;

}  // namespace varn
