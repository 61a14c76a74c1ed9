// The player's input as the game sees it: keyboard, a pad and mouse become eight virtual buttons and directions, with
// what went down in this frame, what repeats, and which of two directions counts. Scripts simulate and forbid input
// here. One poll a frame; everything else reads this record and never the devices.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "library/core/geometry.h"
#include "platform/keys.h"

namespace varn {

struct Game;
struct SystemState;

// The virtual buttons as one byte: the unit of recordings.
enum ButtonBit : uint8_t {
    UpBit = 1,
    DownBit = 2,
    LeftBit = 4,
    RightBit = 8,
    DecideBit = 0x10,
    CancelBit = 0x20,
    SubBit = 0x40,
    Pad11Bit = 0x80
};

using platform::Key, platform::KeyTable;

// What the devices say at one moment.
struct InputDevices {
    bool active = false;  // the window has the focus
    KeyTable keys{};
    uint32_t padButtons = 0;  // 1 down, 2 left, 4 right, 8 up, buttons from 0x10
    int hat = -1;             // in 1/100 degree, -1 centred
    int stickX = 0, stickY = 0, stickZ = 0, stickRx = 0, stickRy = 0;  // -1000 to 1000
    int leftTrigger = -1, rightTrigger = -1;                           // 0 to 255, -1: the pad has none
    library::Point mouse;                                              // in pixels of the window's picture
    int mouseButtons = 0;                                              // 1 left, 2 right, 4 middle
    int wheel = 0;                                                     // notches
};

struct InputButton {
    bool held = false, pressed = false, repeats = false;  // pressed: went down in this frame
    int frames = 0;                                       // polls for which it has been held

    void Update(bool down) {
        pressed = down && !held;
        frames = down ? frames + 1 : 0;
        held = down;
    }
};

struct Input {
    enum Side { Up, Down, Left, Right };

    // Directions are keypad digits, 0 none. A repeating one is 0 but in the frames that start or repeat it.
    std::array<InputButton, 4> sides;  // by Side
    int dir8 = 0, dir8Repeat = 0;
    int dir4 = 0, dir4Pressed = 0, dir4Repeat = 0;  // of several sides the one that was pressed last
    int dirVertical = 0, dirVerticalRepeat = 0;
    int dirHorizontal = 0, dirHorizontalRepeat = 0;

    InputButton decide, cancel, sub, pad11;  // as played: live, or from a recording
    uint8_t liveBits = 0;                    // as the devices have them, whatever is played

    KeyTable keys{}, previousKeys{};  // after what scripts forbid and simulate; none while the window is inactive
    bool KeyDown(Key key) const { return keys[key]; }
    bool KeyPressed(Key key) const { return keys[key] && !previousKeys[key]; }

    std::array<InputButton, 3> mouseButtons;  // left, right, middle
    int mouseX = 0, mouseY = 0;               // in pixels of the game's base size
    int mouseMoveX = 0, mouseMoveY = 0;       // since the last poll
    int mouseWheel = 0;                       // notches
    bool pointerOutside = false;              // above the game's picture, or in another window

    uint32_t padButtons = 0, previousPadButtons = 0;  // triggers count as buttons 11 and 12
    int hat = -1;
    int hatDirection = -1;  // the same as one of four angles; the last one when it is let go
    int stickX = 0, stickY = 0, stickZ = 0, stickRx = 0, stickRy = 0;
    int leftTrigger = -1, rightTrigger = -1;
    bool hatTrusted = true;  // a hat that is stuck off its centre never steers

    // What scripts simulate: acts on the next poll only.
    struct Simulated {
        std::array<bool, 7> buttons{};  // decide, cancel, sub, up, down, left, right
        KeyTable keys{};
        std::array<bool, 3> mouseButtons{};
        std::optional<int> mouseX, mouseY, wheel;
    } simulated;
    bool simulatedEnter = false;  // the last poll had a simulated Enter

    // What scripts allow: stays until it is changed.
    struct Allowed {
        std::array<bool, 7> buttons = {true, true, true, true, true, true, true};  // in the order above
        std::array<bool, 7> hero = {true, true, true, true, true, true, true};     // for the hero's steps and actions
        KeyTable keys;
        bool mouse = true, pad = true;
        Allowed() { keys.fill(true); }
    } allowed;

    // For a new game: scripts forbid nothing any more, and what is held counts only once it is pressed again.
    void Restart();

    // One frame of input, recorded, or taken from the recording that plays.
    void Poll(Game& game);
    void Poll(Game& game, const InputDevices& devices);

    // The same for a page that stands still over the game, such as an error report: nothing is recorded or played.
    void PollLive(const Game& game, const InputDevices& devices);
    // Behind such a page: what is held closed it and means nothing to the game. Only function keys still act.
    void ResumeAfterPage(const Game& game, const InputDevices& devices);

private:
    uint8_t heldBits = 0;  // live buttons that are held since before this game
    int previousDir8 = 0, dir8Frames = 0;
    int hatCardinal = -1;              // the last angle that was no diagonal
    std::array<bool, 2> wasActive{};   // in the last two polls
    std::array<bool, 4> lastOfAxis{};  // by Side: of two opposite sides the one that was pressed last
    std::array<bool, 4> lastOfAll{};

    void ResolveHat(bool pad);
    uint8_t ReadLive(const Game& game, const InputDevices& devices, bool replaying);
    void ReadMouse(const Game& game, const InputDevices& devices);
    void Play(const Game& game, uint8_t bits);
};

// Key configuration: slot 0 decide, 1 cancel, 2 sub. Keyboard codes are key codes + 100; pad codes are 301 up. A code
// that another slot has changes places with it.
void SetKeyConfig(SystemState& system, int code, int slot, bool keyboard);
void ReportWrongKeyCode(Game& game, int code, bool keyboard);  // one that SetKeyConfig doesn't take; in test play
int GetKeyConfig(const SystemState& system, int slot, bool keyboard);  // 0: no such code
std::string GetKeyConfigName(const SystemState& system, int slot, bool keyboard);
std::string GetKeyName(Key key);

// For scripts that ask for any key or button: 0 when none is down. A new one was not down in the last poll.
int FindPressedKeyCode(const Input& input, bool newOnly);
int FindPressedPadCode(const Input& input, bool newOnly, int padCode);  // only that one; no code, such as 0: any

}  // namespace varn
