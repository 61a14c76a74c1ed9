// Simulated devices that test machines lack: gamepads and an input method. They send the same events as real ones.
#pragma once
#include <string>

namespace support {

class VirtualPad {
public:
    // A Gamepad has the standard layout: 6 axes (left x and y, right x and y, two triggers) and 15 buttons.
    enum Kind { Gamepad, Joystick };
    explicit VirtualPad(Kind kind, int axes = 6, int buttons = 15, int hats = 0);
    ~VirtualPad();
    VirtualPad(const VirtualPad&) = delete;

    void SetAxis(int axis, int value);
    void Press(int button, bool down = true);
    void SetHat(int hat, int directions);  // bit mask: 1 up, 2 right, 4 down, 8 left

private:
    int id = -1;
    void* joystick = nullptr;
};

// Simulates a key tap that is over before the program polls the keyboard. `key` is an SDL key code, such as 'a'.
enum class Modifier { None, Shift, Alt };
void TapKey(int key, Modifier modifier = Modifier::None);

void SendQuitEvent();               // asks the program to quit, as the system does
std::string TitleOf(void* window);  // returns the title of the SDL window with this handle
bool AcceptsDrops();                // returns true if files or text can be dropped on windows

// Compose sends an input method's uncommitted composition string, and Commit sends the final text.
void Compose(const std::string& text, int targetStart, int targetLength);
void Commit(const std::string& text);

}  // namespace support
