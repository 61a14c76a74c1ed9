// The sample game's map events and common events.
#include "game.h"
#include "game/data/script_writer.h"
#include "tiles.h"

namespace sample {

using varn::Compare;
using varn::Condition;
using varn::EventPage;
using varn::Keep;
using varn::MapEvent;
using varn::MoveCommand;
using varn::MoveRoute;
using varn::RouteCode;
using Start = varn::StartCondition;
using Script = varn::ScriptWriter;
using enum varn::Code;
using Events = std::vector<std::shared_ptr<const MapEvent>>;

// Variable IDs.
constexpr int SelfVariable(int n) { return 1100000 + n; }  // self variable of this event
// The result is an ID, not the content: Variable(Coins) is 2000004. Commands take such an ID both
// as a target and as an operand, as when the keeper compares Coins with Variable(Price), so a
// plain number in this range can't be used as a constant there.
constexpr int Variable(int n) { return 2000000 + n; }
constexpr int SpareVariable(int n) { return 2100000 + n; }  // in the first spare set
using enum varn::system_id::Number;

// Lamp must equal the ID of the lamp event on the pier, because the "Lamp light" script looks the
// event up by this number.
constexpr int Hero = -2, ThisEvent = -1, Lamp = 1;
// These are bits in the value that ReadInput stores, so test them with AllBits and not with Equal:
// a value of 3 means that both are pressed.
constexpr int ConfirmButton = 1, CancelButton = 2;

// The game's variables.
enum VariableNumber {
    // While this is 0, the prologue starts by itself; its last command sets it to 1.
    PrologueSeen = 0,
    LampPromised = 1,
    LampLit = 2,
    ClockShown = 3,
    // The message texts show this variable as \v[4], so a new number here must be changed in those
    // strings as well.
    Coins = 4,
    Price = 10,
    SaveDone = 11,
    LampX = 12,
    LampY = 13,
    FrameShown = 17,
    JustLoaded = 18,
    Pressed = 19,
};
// Item 1, for example, gives 1100000100. Message texts name such a count as \cdb[0:1:0] instead,
// so both forms must stay in step.
constexpr int InBag(int item) { return 1100000000 + item * 100; }  // ID of the database field with the item's count

// The names are std::string so that a literal can be appended with +. Each one switches the text
// color for the name, switches it back, and ends the line, so the speech starts on the second
// line.
static const std::string MiraSays = "\\c[13]Mira\\c[0]\n", KeeperSays = "\\c[13]Keeper\\c[0]\n";
static const std::string Things = "Characters/Things.png";
// In Things.png, these directions select the chest, the door, the lamp and the well.
enum Facing : uint8_t { FacingDown = 2, FacingLeft = 4, FacingRight = 6, FacingUp = 8 };

// Where an event has two pages, the unconditional one comes first and the one with a condition
// second. This relies on the later page winning once its condition holds; in the opposite order,
// the state change would never show.
static std::shared_ptr<const MapEvent> Event(int id, const char* name, int x, int y, std::vector<EventPage> pages) {
    return std::make_shared<const MapEvent>(MapEvent{id, name, x, y, std::move(pages)});
}

// Returns a page for an object, which shows its state through its idle pattern and never turns.
static EventPage Thing(Facing which, uint8_t pattern, Start start, varn::CommandList commands) {
    // DirectionFixed matters because the direction picks the object in the image: a chest that
    // turned toward the hero would become another object.
    return {.graphic = Things,
            .direction = which,
            .pattern = pattern,
            .start = std::move(start),
            .route = {.options = MoveRoute::DirectionFixed},
            .commands = std::move(commands)};
}

// Returns a page for a character with a shadow.
static EventPage Person(const char* name, varn::CommandList commands, Start start = {}, MoveRoute route = {}) {
    // The name is also the image's file name, so "Mira" loads Characters/Mira.png. A shadow of 0
    // is the number of a shadow, not the lack of one.
    return {.graphic = std::string("Characters/") + name + ".png",
            .start = std::move(start),
            .route = std::move(route),
            .commands = std::move(commands),
            .shadow = 0};
}

static MoveCommand WaitFrames(int frames) { return {RouteCode::Wait, {frames}, {}}; }
// This counts on the route codes for the patterns following Rest0 without gaps: pattern 2 becomes
// Rest0 + 2.
static MoveCommand ShowPattern(int pattern) { return {RouteCode(int(RouteCode::Rest0) + pattern), {}, {}}; }
static std::vector<MoveCommand> Steps(RouteCode code, int count) {
    // The parentheses select the vector constructor that makes count copies of one command.
    return std::vector(size_t(count), MoveCommand{code, {}, {}});
}

// Play, Give and the portrait helpers append to the script passed in and return it, so a chain can
// go on after them. They need a named Script, since a temporary doesn't bind to the reference.
static Script& Play(Script& script, int effect) { return script.Do(Sound, {2, effect}); }
// The third number of Set chooses the operation: without it the value is assigned, 1 adds and 2
// subtracts. A count of 1 therefore raises the amount in the bag by one.
static Script& Give(Script& script, int item, int count) { return script.Do(Set, {InBag(item), count, 1}); }

// Picture numbers are shared by all scripts here: 1 is the message frame, 5 and 6 the title, 20
// the lamp's glow and 900 the clock. A new picture needs a number of its own.
constexpr int Portrait = 10;
static Script& ShowPortrait(Script& script) {
    return script.Do(Picture, {Portrait, Keep, 0, 1, 1, 528, 196, 1, 255, 0, 10}, {"Pictures/Mira.png"});
}
static Script& HidePortrait(Script& script) { return script.Do(ErasePicture, {Portrait, Keep, 10}); }

Events MakeVillageEvents() {
    Script prologue;
    // The settings come first, so they are in place before any message opens. The wait of 30
    // frames matches the fade of pictures 5 and 6, and PrologueSeen is set last because it ends
    // the condition that starts this script.
    prologue.Do(Set, {ConfirmSound, sound::Confirm})
        .Do(Set, {MoveSound, sound::Move})
        .Do(Set, {CancelSound, sound::Cancel})
        .Do(Set, {MouseInMessages, 1})
        .Do(Set, {MessageX, 26})  // positions the text inside the message frame
        .Do(Set, {MessageY, 318})
        .Do(Picture, {5, Keep, 0, 1, 1, 0, 0, 1, 255}, {"Pictures/Title.png"})
        .Do(PictureText, {6, Keep, 320, 424, 1, 255, 0, 30, 100, 100, 0, 5},
            {"\\font[0]\\E<C>\\c[13]Press \\c[0]\\sysS[0]\\c[13] to go ashore"})
        .Do(WaitInput, {0, ConfirmButton})
        .Do(ErasePicture, {5, 6, 30})
        .Do(Wait, {30})
        .Do(Set, {Variable(PrologueSeen), 1});

    Script door;
    // The three patterns play before the transfer, so the door is seen opening. The hero arrives
    // at (9, 11), one tile above the way out at (9, 12), and so doesn't stand on the exit at once.
    Play(door, sound::Door)
        .Move(ThisEvent, {ShowPattern(0), WaitFrames(4), ShowPattern(1), WaitFrames(6), ShowPattern(2), WaitFrames(6)})
        .Do(Transition, {-1, 20})
        .Do(Transfer, {map::House, 9, 11, 2, FacingUp});

    Script mira;
    // The commands right after Ask belong to the first choice, and Case(1) starts the second. Only
    // the first choice sets the self variable that brings up Mira's second page, so after "Not
    // today." she asks again next time.
    ShowPortrait(mira)
        .Say(MiraSays + "The lamp on the pier has gone out, and the boats\ncan't find the bay. Will you help me?")
        .Ask({"I will light it.", "Not today."}, 1)
        .Do(Set, {SelfVariable(0), 1})
        .Do(Set, {Variable(LampPromised), 1});
    // The helper starts a new statement, but the choice opened above is still open in the script,
    // so the oil is given only to a hero who agreed.
    Give(mira, item::LampOil, 1)
        .Say(MiraSays + "Thank you! Take this \\i[1]oil.\nThe pier lies to the east.")
        .Case(1)
        .Say(MiraSays + "Then the sea must wait another night.")
        .End();
    // This stands after End, so the portrait goes away whichever answer was chosen.
    HidePortrait(mira);
    Script miraLater;
    // This page runs from the promise on, so it has to tell the time before the lamp is lit from
    // the time after. Until then, each talk applies the scarf graphic again, which changes nothing
    // the second time.
    ShowPortrait(miraLater)
        .If(Variable(LampLit), Compare::Equal, 1)
        .Say(MiraSays + "I can see the light from here. The boats are\ncoming home! Thank you.")
        .Else()
        .Say(MiraSays + "I see you have \\cdb[0:0:0] oil. It's cold out there,\nso take my scarf.")
        .Do(Graphic, {Hero, 1}, {"Characters/Scarf.png"})
        .End();
    HidePortrait(miraLater);

    Script cat;
    // The cat has a single page, so the script itself checks whether the shell was given. The
    // sound stands before the If and plays on each visit, while the self variable limits the shell
    // to one.
    Play(cat, sound::Cat).If(SelfVariable(0), Compare::Equal, 0).Do(Set, {SelfVariable(0), 1});
    Give(cat, item::Shell, 1).Say("The cat puts a \\i[2]shell at your feet.").Else().Say("Meow.").End();

    Script well;
    // Each pattern stays for 20 frames, so one pass of the animation takes 60. The page starts in
    // parallel, which leaves the hero free to move meanwhile.
    for (const int pattern : {0, 1, 2}) well.Move(ThisEvent, {ShowPattern(pattern)}, 0).Do(Wait, {20});
    // Adds 1 for each pass of the animation.
    well.Do(Set, {SpareVariable(0), 1, 1});

    Script chest;
    // The animation ends on pattern 2, the one the chest's second page shows, so nothing jumps
    // when the page changes.
    Play(chest, sound::Chest)
        .Move(ThisEvent, {ShowPattern(1), WaitFrames(6), ShowPattern(2), WaitFrames(10)})
        .Do(Set, {Variable(Coins), 5, 1});
    // The self variable switches to the page that says the chest is empty; without it, the coins
    // and the key could be taken again and again.
    Give(chest, item::SilverKey, 1).Say("5 coins, and a \\i[3]silver key!").Do(Set, {SelfVariable(0), 1});

    // The call of common event 5, "Lamp light", has to follow the transfer: it looks up event 1 of
    // the current map, which is the lamp on the pier but the door in the village. The screen is
    // darkened only while the lamp is unlit.
    const auto east = Script()
                          .Do(Backdrop, {1, MistFog})
                          .If(Variable(LampLit), Compare::Equal, 0)
                          .Do(Tone, {72, 72, 96, 30})
                          .End()
                          .Do(Transition, {WaveWipe, 40})
                          .Do(Transfer, {map::Pier, 2, 8, 2, FacingRight})
                          .If(Variable(LampLit), Compare::Equal, 1)
                          .Do(Call, {5})
                          .End();

    // Mira and the chest share this condition, yet don't affect each other, because a self
    // variable belongs to the event that reads it.
    const Condition talked = {SelfVariable(0), Compare::Equal, 1};
    const Start touched = {Start::HeroTouch, {}};
    // Walks left, pauses, walks down, right and up, then faces a random direction.
    std::vector<MoveCommand> stroll = Steps(RouteCode::StepLeft, 3);
    // The steps cancel out, 3 left against 3 right and 2 down against 2 up, so an unblocked round
    // ends where it began and the repeated route doesn't wander off. Keep the counts balanced when
    // changing them.
    stroll.push_back(WaitFrames(40));
    for (const auto& [code, count] :
         {std::pair{RouteCode::StepDown, 2}, {RouteCode::StepRight, 3}, {RouteCode::StepUp, 2}})
        for (const MoveCommand& step : Steps(code, count)) stroll.push_back(step);
    stroll.push_back({RouteCode::FaceAnywhere, {}, {}});

    // Positions here and the targets of transfers in the other maps depend on each other. The door
    // at (5, 5), for instance, goes with an arrival at (5, 6), and the east exit at (29, 11) with
    // one at (28, 11).
    return {
        Event(0, "Prologue", 0, 0,
              {{.start = {Start::Auto, {{Variable(PrologueSeen), Compare::Equal, 0}}}, .commands = prologue}}),
        Event(1, "Door", 5, 5, {Thing(FacingLeft, 0, touched, door)}),
        Event(2, "Mira", 13, 8, {Person("Mira", mira), Person("Mira", miraLater, {Start::ConfirmKey, {talked}})}),
        Event(3, "Cat", 25, 13,
              {Person("Cat", cat, {},
                      {.kind = MoveRoute::Custom,
                       .frequency = 2,
                       .flags = MoveRoute::Repeat | MoveRoute::SkipBlocked,
                       .commands = stroll})}),
        Event(4, "Well", 19, 17, {Thing(FacingUp, 0, {Start::Parallel, {}}, well)}),
        Event(5, "Chest", 4, 11,
              {Thing(FacingDown, 0, {}, chest),
               Thing(FacingDown, 2, {Start::ConfirmKey, {talked}}, Script().Say("It is empty."))}),
        Event(6, "Sign", 21, 9,
              {{.tile = SignPost,
                .commands =
                    Script().Say("<C>\\f[28]\\c[13]\\r[Lantern Bay,HARBOUR OF LIGHTS]\\f[22]\\c[0]\n<L>\\i[1]House  -  "
                                 "west\\.\\.\\.\n\\i[2]Pier  -  east.\\! Mind the step!")}}),
        Event(7, "East", 29, 11, {{.start = touched, .commands = east, .hitMarginY = 2}}),
        Event(8, "Old sign", 3, 7,
              {{.tile = SignPost,
                .commands = Script().Say(
                    "\\font[3]ようこそ、灯りの\\r[湾,わん]へ。\n夜の海には、小さな光がひとつあればいい。")}}),
    };
}

Events MakeHouseEvents() {
    // The hero arrives one tile below the village door, facing away from it, so the touch that
    // starts the door script isn't repeated on arrival.
    const auto out = Script().Do(Transition, {-1, 20}).Do(Transfer, {map::Village, 5, 6, 2, FacingDown});
    Script keeper;
    keeper.Do(DbGet, {0, 0, item::LampOil, 0, Variable(Price)})
        .Say(KeeperSays + "Oil for a lamp? \\udb[0:0:0] coins, please.\nYou have \\v[4].")
        .Ask({"Buy oil", "Leave"}, 1)
        .If(Variable(Coins), Compare::GreaterOrEqual, Variable(Price))
        .Do(Set, {Variable(Coins), Variable(Price), 2});
    // The payment above is made only after the comparison, so Coins can't drop below zero: with 5
    // coins and a price of 3, 2 are left. The first End closes the If and the second the choice;
    // "Leave" needs no case, as it does nothing.
    Give(keeper, item::LampOil, 1)
        .Say(KeeperSays + "Here is your \\i[1]oil. Come again!")
        .Else()
        .Say(KeeperSays + "Come back when you can pay.")
        .End()
        .End();
    // The self variable remembers which of the two Sound commands is due, and each branch flips
    // it, so using the box repeatedly alternates between them.
    const auto musicBox = Script()
                              .If(SelfVariable(0), Compare::Equal, 0)
                              .Do(Sound, {0, -2, 30}, {"Sound/Pier.wav"})
                              .Do(Set, {SelfVariable(0), 1})
                              .Else()
                              .Do(Sound, {0, 0, 30})
                              .Do(Set, {SelfVariable(0), 0})
                              .End();
    return {
        Event(0, "Way out", 9, 12, {{.start = {Start::HeroTouch, {}}, .commands = out, .hitMarginX = 2}}),
        Event(1, "Keeper", 5, 5, {Person("Keeper", keeper)}),
        Event(2, "Music box", 7, 3, {{.tile = MusicBoxOnTable, .commands = musicBox}}),
    };
}

Events MakePierEvents() {
    // Leaving undoes what belongs to the pier: the fog, the glow in picture 20 and the screen
    // tone. Pictures aren't tied to a map here, so the glow is erased before the village appears.
    const auto back = Script()
                          .Do(Backdrop, {1, -1})
                          .Do(ErasePicture, {20, Keep, 0})
                          .Do(Tone, {100, 100, 100, 30})
                          .Do(Transition, {-1, 20})
                          .Do(Transfer, {map::Village, 28, 11, 2, FacingLeft});
    // Without oil nothing is changed, so the hero can come back later. Otherwise one oil is used
    // up, and LampLit brings up the second page, whose pattern 2 is the one the animation ends on.
    // The glow is requested here because the call in the village's east exit only covers later
    // visits.
    const auto lamp = Script()
                          .If(InBag(item::LampOil), Compare::Less, 1)
                          .Say("The lamp is dry. It needs \\i[1]oil.")
                          .Else()
                          .Do(Set, {InBag(item::LampOil), 1, 2})
                          .Move(ThisEvent, {ShowPattern(1), WaitFrames(20), ShowPattern(2)})
                          .Do(Set, {Variable(LampLit), 1})
                          .Do(Tone, {112, 104, 92, 60})
                          .Do(Call, {5})
                          .Say("A warm light falls on the water.\nMira will be glad to hear of it.")
                          .End();
    // The gull's route sets a height of 24 and then takes a random step, over and over. Through
    // lets it pass over what would block a walker.
    return {
        Event(0, "Way back", 1, 8, {{.start = {Start::HeroTouch, {}}, .commands = back}}),
        Event(Lamp, "Lamp", 12, 8,
              {Thing(FacingRight, 0, {}, lamp),
               Thing(FacingRight, 2, {Start::ConfirmKey, {{Variable(LampLit), Compare::Equal, 1}}},
                     Script().Say("It burns with a quiet flame."))}),
        Event(2, "Gull", 18, 9,
              {Person("Gull", {}, {},
                      {.kind = MoveRoute::Custom,
                       .frequency = 1,
                       .options = MoveRoute::AnimatesMoving | MoveRoute::Through,
                       .flags = MoveRoute::Repeat | MoveRoute::SkipBlocked,
                       .commands = {{RouteCode::Height, {24}, {}}, {RouteCode::StepAnywhere, {}, {}}}})}),
    };
}

varn::CommonEventList MakeCommonEvents() {
    // Choices count from 0, so Bag is handled right after Ask, and Save is case 1. 97 is no choice
    // but the number passed to Ask, and its case is empty. The text after Load is reached only if
    // no saved game took over. Switching the clock off must also erase picture 900, which its
    // script would otherwise leave on the screen.
    const auto menu = Script()
                          .Ask({"Bag", "Save", "Load", "Clock", "Title"}, 97)
                          .Say(
                              "\\i[1]Lamp oil: \\cdb[0:0:0]\n\\i[2]Shells: \\cdb[0:1:0]   \\i[3]Silver keys: "
                              "\\cdb[0:2:0]\nCoins: \\v[4]")
                          .Case(1)  // JustLoaded is set only in the save, so the greeting appears only after loading
                          .Do(Set, {Variable(JustLoaded), 1})
                          .Do(Save, {1, Variable(SaveDone)})
                          .Do(Set, {Variable(JustLoaded), 0})
                          .If(Variable(SaveDone), Compare::Equal, 1)
                          .Say("Saved.")
                          .End()
                          .Case(2)
                          .Do(Load, {1})
                          .Say("There is nothing to load yet.")
                          .Case(3)
                          .Do(Set, {Variable(ClockShown), 1, 10})  // toggles the variable
                          .If(Variable(ClockShown), Compare::Equal, 0)
                          .Do(ErasePicture, {900})
                          .End()
                          .Case(4)
                          .Do(Title)
                          .Case(97)
                          .End();
    // All three conditions must hold, so the menu can't open over a message or a running script.
    // AllBits accepts a value of 3 as well as 2, since both contain the cancel bit. Reserve names
    // the menu by its position, 0, in the list below.
    const auto menuKey = Script()
                             .Do(ReadInput, {Variable(Pressed), 0, 1})
                             .If({{Variable(Pressed), Compare::AllBits, CancelButton},
                                  {MessageOpen, Compare::Equal, 0},
                                  {ScriptRunning, Compare::Equal, 0}})
                             .Do(Reserve, {0})
                             .End();
    // Messages have no built-in frame, so this script shows one behind the text while a message is open.
    const auto frame = Script()
                           .If({{MessageOpen, Compare::Equal, 1}, {Variable(FrameShown), Compare::Equal, 0}})
                           .Do(Picture, {1, Keep, 1, 624, 172, 8, 296}, {"Window/Frame.png"})
                           .Do(Set, {Variable(FrameShown), 1})
                           .End()
                           .If({{MessageOpen, Compare::Equal, 0}, {Variable(FrameShown), Compare::Equal, 1}})
                           .Do(ErasePicture, {1})
                           .Do(Set, {Variable(FrameShown), 0})
                           .End();
    // The text is drawn anew every 30 frames while ClockShown is 1. The picture number must match
    // the one that the menu erases.
    const auto clock = Script()
                           .Do(PictureText, {900, Keep, 632, 8, 1, 255, 0, 0, 100, 100, 0, 3}, {"\\c[13]\\sys[29] s"})
                           .Do(Wait, {30});
    // The variable is cleared before the message, so the condition that started this script no
    // longer holds and the greeting comes once per load.
    const auto loaded = Script().Do(Set, {Variable(JustLoaded), 0}).Say("Welcome back.");
    // The lamp's position goes into LampX and LampY, and the picture takes these variables as its
    // coordinates. Subtracting 30 raises the glow above the queried point: 200 becomes 170. The
    // script works only on the pier map, where event 1 is the lamp.
    const auto light =
        Script()
            .Do(Query, {Variable(LampX), 20, Lamp})
            .Do(Query, {Variable(LampY), 21, Lamp})
            .Do(Set, {Variable(LampY), 30, 2})
            .Do(Picture, {20, Keep, 0, 1, 1, Variable(LampX), Variable(LampY), 1, 200, 0x101, 30, 100, 100, 0, 1},
                {"Pictures/Glow.png"})
            .Do(PictureEffect, {20, Keep, 7, 110, 110, 20, 60});
    // The order is part of the interface: Reserve uses 0 for "Menu" and Call uses 5 for "Lamp
    // light". Add new entries at the end, or adjust those numbers.
    return {
        {"Menu", {}, menu},
        {"Menu key", {Start::ParallelAlways, {}}, menuKey},
        {"Message frame", {Start::ParallelAlways, {}}, frame},
        {"Clock", {Start::ParallelWhile, {{Variable(ClockShown), Compare::Equal, 1}}}, clock},
        {"Loaded", {Start::Automatic, {{Variable(JustLoaded), Compare::Equal, 1}}}, loaded},
        {"Lamp light", {}, light},
    };
}

}  // namespace sample
