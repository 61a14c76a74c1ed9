// Devices that no test machine has: pads and an input method. They speak to the program as real ones do.
#pragma once
#include <string>

namespace support {

class VirtualPad {
public:
    // A gamepad has a layout that the system knows: 6 axes (left x, y, right x, y, triggers), 15 buttons.
    enum Kind { Gamepad, Joystick };
    explicit VirtualPad(Kind kind, int axes = 6, int buttons = 15, int hats = 0);
    ~VirtualPad();
    VirtualPad(const VirtualPad&) = delete;

    void SetAxis(int axis, int value);
    void Press(int button, bool down = true);
    void SetHat(int hat, int directions);  // 1 up, 2 right, 4 down, 8 left

private:
    int id = -1;
    void* joystick = nullptr;
};

// A key that is down no longer when the program looks. As SDL names it: 'a', or a number.
void Strike(int key, bool shift = false);

void EndProgram();                  // as the system asks for it
std::string TitleOf(void* window);  // by its handle, as the system has it

// What an input method shows before it is text, and the text that comes of it.
void Compose(const std::string& text, int targetStart, int targetLength);
void Commit(const std::string& text);

}  // namespace support
