// The player's input as the game sees it. Maps the keyboard, one gamepad and the mouse to eight virtual buttons and to
// directions, and tracks new presses, key repeat and which of two directions takes precedence. Scripts can simulate and
// disable input here. Input is polled once per frame; all other code reads this struct rather than the devices.
//
// In identifiers, `hat` is the gamepad's D-pad.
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

// The virtual buttons as one byte, which is how replays store them.
enum ButtonBit : uint8_t {
    UpBit = 1,
    DownBit = 2,
    LeftBit = 4,
    RightBit = 8,
    ConfirmBit = 0x10,
    CancelBit = 0x20,
    SubBit = 0x40,
    Pad11Bit = 0x80
};

using platform::Key, platform::KeyTable;

// A snapshot of the input devices.
struct InputDevices {
    bool active = false;  // the window has the focus
    KeyTable keys{};
    uint32_t padButtons = 0;  // 1 down, 2 left, 4 right, 8 up, buttons from 0x10
    int hat = -1;             // in hundredths of a degree; -1 means centred
    int stickX = 0, stickY = 0, stickZ = 0, stickRx = 0, stickRy = 0;  // -1000 to 1000
    int leftTrigger = -1, rightTrigger = -1;                           // 0 to 255, or -1 if there is none
    library::Point mouse;                                              // in screen pixels (base size x scale)
    int mouseButtons = 0;                                              // 1 left, 2 right, 4 middle
    int wheel = 0;                                                     // notches
};

struct InputButton {
    bool held = false, pressed = false, repeats = false;  // `pressed` means it went down in this frame
    int frames = 0;                                       // number of polls for which it has been held

    void Update(bool down) {
        pressed = down && !held;
        frames = down ? frames + 1 : 0;
        held = down;
    }
};

struct Input {
    enum DirectionButton { Up, Down, Left, Right };

    // Directions are numeric keypad digits, or 0 for none. The `Repeat` fields are non-zero only in frames in which the
    // direction is first pressed or repeats.
    std::array<InputButton, 4> directionButtons;  // indexed by DirectionButton
    int dir8 = 0, dir8Repeat = 0;
    int dir4 = 0, dir4Pressed = 0, dir4Repeat = 0;  // if several are held, the one pressed last
    int dirVertical = 0, dirVerticalRepeat = 0;
    int dirHorizontal = 0, dirHorizontalRepeat = 0;

    InputButton confirm, cancel, sub, pad11;  // from the devices, or from the replay if one is playing
    uint8_t liveBits = 0;                     // always from the devices, even during a replay

    KeyTable keys{}, previousKeys{};  // includes script overrides; real keys are up while the window is inactive
    bool KeyDown(Key key) const { return keys[key]; }
    bool KeyPressed(Key key) const { return keys[key] && !previousKeys[key]; }

    std::array<InputButton, 3> mouseButtons;  // left, right, middle
    int mouseX = 0, mouseY = 0;               // in pixels of the game's base size
    int mouseMoveX = 0, mouseMoveY = 0;       // since the last poll
    int mouseWheel = 0;                       // notches
    bool pointerOutside = false;              // the pointer is past the top edge, or another window is active

    uint32_t padButtons = 0, previousPadButtons = 0;  // the triggers act as buttons 11 and 12
    int hat = -1;
    int hatDirection = -1;  // `hat` snapped to one of four angles; keeps its value when the hat is released
    int stickX = 0, stickY = 0, stickZ = 0, stickRx = 0, stickRy = 0;
    int leftTrigger = -1, rightTrigger = -1;
    bool hatTrusted = true;  // false until a hat that starts off-centre has been centred, as it may be stuck

    // Input simulated by scripts. Applies to the next poll only.
    struct Simulated {
        std::array<bool, 7> buttons{};  // confirm, cancel, sub, up, down, left, right
        KeyTable keys{};
        std::array<bool, 3> mouseButtons{};
        std::optional<int> mouseX, mouseY, wheel;  // the position is in screen pixels, as in InputDevices
    } simulated;
    bool simulatedEnter = false;  // the last poll had a simulated Enter

    // Input that scripts allow. Persists until it is changed.
    struct Allowed {
        std::array<bool, 7> buttons = {true, true, true, true, true, true, true};  // in the order above
        std::array<bool, 7> hero = {true, true, true, true, true, true, true};     // for the hero's steps and actions
        KeyTable keys;
        bool mouse = true, pad = true;
        Allowed() { keys.fill(true); }
    } allowed;

    // Resets for a new game: enables all input, and ignores held buttons until they are pressed again.
    void Restart();

    // Reads and records one frame of input, or takes it from the replay if one is playing.
    void Poll(Game& game);
    void Poll(Game& game, const InputDevices& devices);

    // Reads input for a page shown over the paused game, such as an error report. Nothing is recorded or played back.
    void PollLive(const Game& game, const InputDevices& devices);
    // Call after such a page closes, so that the game ignores the input that closed it. Only function keys still act.
    void ResumeAfterPage(const Game& game, const InputDevices& devices);

private:
    uint8_t ignoredBits = 0;  // buttons held since before this game or during a page; ignored until released
    int previousDir8 = 0, dir8Frames = 0;
    int hatCardinal = -1;                     // the last non-diagonal angle
    std::array<bool, 2> wasActive{};          // whether the window had the focus in the last two polls
    std::array<bool, 4> lastPressedOnAxis{};  // which of two opposite buttons was pressed last
    std::array<bool, 4> lastPressed{};        // which of all four was pressed last

    // Reads the devices and returns the virtual buttons that they press.
    uint8_t ReadLive(const Game& game, const InputDevices& devices, bool replaying);
    void ReadPad(const InputDevices& devices);
    void ResolveHat(bool pad);
    void ReadKeys(const InputDevices& devices);
    void ReadMouse(const Game& game, const InputDevices& devices);
    uint8_t FindLiveBits(const SystemState& system, bool active, bool replaying) const;

    // Updates the virtual buttons, and the directions that follow from them.
    void ApplyButtons(const Game& game, uint8_t bits);
    void UpdateDir8();
    void UpdateDir4();
    void UpdateRepeats(const Game& game);
};

// Key configuration. Slot 0 is confirm, 1 is cancel and 2 is sub. Keyboard codes are key codes + 100, and gamepad codes
// start at 301. If another slot already has the code, the two slots are swapped.
void SetKeyConfig(SystemState& system, int code, int slot, bool keyboard);
void ReportWrongKeyCode(Game& game, int code, bool keyboard);          // in test play, reports an invalid code
int GetKeyConfig(const SystemState& system, int slot, bool keyboard);  // returns 0 if there is no code
std::string GetKeyConfigName(const SystemState& system, int slot, bool keyboard);
std::string GetKeyName(Key key);

// These return the code of any key or button that is down, or 0 if none is. `newOnly` excludes those that were already
// down in the previous poll. If `padCode` is a gamepad code, only that button is checked; pass 0 to check all.
int FindPressedKeyCode(const Input& input, bool newOnly);
int FindPressedPadCode(const Input& input, bool newOnly, int padCode);

}  // namespace varn
