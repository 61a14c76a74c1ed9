#include "game/play/commands/input.h"

#include <algorithm>
#include <array>

#include "game/data/limits.h"
#include "game/play/commands/values.h"
#include "game/play/scripts/command_run.h"
#include "game/play/scripts/scripts.h"
#include "library/font/font.h"
#include "library/input/input.h"
#include "library/text_input/text_input.h"

namespace varn {
namespace {

// The bit that scripts use for each button, in the order of the tables in `Input`.
constexpr int ButtonBits[] = {1, 2, 4, 0x80, 0x10, 0x20, 0x40};  // confirm, cancel, sub, up, down, left, right
constexpr int AllButtons = 0xF7;
constexpr int FirstKey = 100, LastKey = 355;

enum When { Held, Pressed, PressedOrRepeating };

std::array<const InputButton*, 7> Buttons(const Input& input) {
    return {&input.confirm,
            &input.cancel,
            &input.sub,
            &input.directionButtons[0],
            &input.directionButtons[1],
            &input.directionButtons[2],
            &input.directionButtons[3]};
}

int GetButtonMask(const Input& input, int when, bool confirmRepeats, bool cancelRepeats) {
    int mask = 0;
    const auto buttons = Buttons(input);
    for (size_t i = 0; i < buttons.size(); ++i) {
        const bool repeats = when == PressedOrRepeating || (i == 0 && confirmRepeats) || (i == 1 && cancelRepeats);
        if (when == Held ? buttons[i]->held : buttons[i]->pressed || (repeats && buttons[i]->repeats))
            mask |= ButtonBits[i];
    }
    return mask;
}

bool AnyDirectionPressed(const Input& input) {
    return std::ranges::any_of(input.directionButtons, &InputButton::pressed);
}

int ReadDevice(Game& game, int what, int when, int a) {
    enum What {
        ButtonMask,
        Direction8,
        Direction4,
        Keyboard,
        PadButton,
        MouseButtons,
        MouseX,
        MouseY,
        MouseMoveX,
        MouseMoveY,
        Wheel,
        StickX,
        StickY,
        StickRx,
        StickRy,
        StickZ,
        LeftTrigger,
        RightTrigger,
        Hat,
        TouchPoints,
        TouchX,
        TouchY,
        TouchId,
        HatDirection
    };
    const Input& input = game.input;
    const auto touch = [a](int library::TouchPoint::*part, int scale = 1) {
        const auto point = library::GetTouchPoint(a);
        return point ? (*point).*part / scale : -1;
    };
    switch (what) {
        case ButtonMask: return GetButtonMask(input, when, false, false);
        case Direction8:
            return when == Held || (when == Pressed && AnyDirectionPressed(input)) ? input.dir8
                   : when == Pressed                                               ? 0
                                                                                   : input.dir8Repeat;
        case Direction4: return when == Held ? input.dir4 : when == Pressed ? input.dir4Pressed : input.dir4Repeat;
        case Keyboard:
            if (a >= FirstKey && a <= LastKey)
                return when ? input.KeyPressed(Key(a - FirstKey)) : input.KeyDown(Key(a - FirstKey));
            return FindPressedKeyCode(input, when != Held);
        case PadButton: {
            const int found = FindPressedPadCode(input, when != Held, a);
            return a ? found != 0 : found;
        }
        case MouseButtons: {
            int mask = 0;
            for (size_t i = 0; i < input.mouseButtons.size(); ++i)
                if (when == Held ? input.mouseButtons[i].held : input.mouseButtons[i].pressed) mask |= 1 << i;
            return mask;
        }
        case MouseX: return input.mouseX;
        case MouseY: return input.mouseY;
        case MouseMoveX: return input.mouseMoveX;
        case MouseMoveY: return input.mouseMoveY;
        case Wheel: return input.mouseWheel;
        case StickX: return input.stickX;
        case StickY: return input.stickY;
        case StickRx: return input.stickRx;
        case StickRy: return input.stickRy;
        case StickZ: return input.stickZ;
        case LeftTrigger: return input.leftTrigger;
        case RightTrigger: return input.rightTrigger;
        case Hat: return input.hat;
        case TouchPoints: return library::GetTouchPointCount();
        case TouchX: return touch(&library::TouchPoint::x, game.run.start.screenScale);
        case TouchY: return touch(&library::TouchPoint::y, game.run.start.screenScale);
        case TouchId: return touch(&library::TouchPoint::id);
        case HatDirection: return input.hatDirection;
        default: return 0;
    }
}

}  // namespace

static void ReadInput(CommandRun& run) {
    const auto [to, what, when, a] = run.Ints<4>();
    run.Store(to, ReadDevice(run.game, what, when, a));
}

static void WaitInput(CommandRun& run) {
    const auto [to, buttons, when] = run.Ints<3>();
    run.Wait(WaitFor::Input, (buttons & AllButtons ? buttons & AllButtons : AllButtons) | when << 8, to);
}

bool PollInput(Game& game, int buttons, VariableId to) {
    const SystemState& system = game.state.system;
    const int pressed =
        GetButtonMask(game.input, buttons >> 8, system.confirmRepeat, system.cancelRepeat) & buttons & AllButtons;
    if (pressed && to) Variables(game).Put(to, pressed);
    return pressed != 0;
}

static void SimulateInput(CommandRun& run) {
    enum Device { ButtonDevice, Mouse, Keyboard };
    enum MouseFlag { Moves = 8, Wheel = 16 };  // these follow the bits of the mouse buttons
    const auto [device, value, x, y, wheel] = run.Ints<5>();
    using limits::Clamp;
    auto& simulated = run.game.input.simulated;
    if (device == ButtonDevice) {
        for (size_t i = 0; i < simulated.buttons.size(); ++i)
            if (value & ButtonBits[i]) simulated.buttons[i] = true;
    } else if (device == Mouse) {
        for (size_t i = 0; i < simulated.mouseButtons.size(); ++i)
            if (value & 1 << i) simulated.mouseButtons[i] = true;
        const int scale = run.game.run.start.screenScale;  // a real mouse reports screen pixels
        if (value & Moves && x != Keep) simulated.mouseX = Clamp(x, limits::Pixels) * scale;
        if (value & Moves && y != Keep) simulated.mouseY = Clamp(y, limits::Pixels) * scale;
        if (value & Wheel && wheel != Keep) simulated.wheel = Clamp(wheel, limits::Pixels);
    } else if (device == Keyboard && value >= FirstKey && value <= LastKey) {
        simulated.keys[Key(value - FirstKey)] = true;
    }
}

static void ForbidInput(CommandRun& run) {
    enum Device { ButtonDevice, Mouse, Pad, Keyboard };
    constexpr int ForHero = 0x100, Everywhere = 0x200;
    const auto [device, value, allow] = run.Ints<3>();
    auto& allowed = run.game.input.allowed;
    switch (device) {
        case ButtonDevice:
            for (size_t i = 0; i < allowed.buttons.size(); ++i) {
                if (!(value & ButtonBits[i])) continue;
                allowed.buttons[i] = !(value & Everywhere);
                allowed.hero[i] = !(value & (Everywhere | ForHero));
            }
            break;
        case Mouse: allowed.mouse = allow; break;
        case Pad: allowed.pad = allow; break;
        case Keyboard:
            if (value == -1)
                allowed.keys.fill(allow);
            else if (value >= FirstKey && value <= LastKey)
                allowed.keys[Key(value - FirstKey)] = allow;
            break;
        default: break;
    }
}

static void InputText(CommandRun& run) {
    enum Option { EscCancels = 1, SingleByteOnly = 2, DigitsOnly = 4, MultiByteOnly = 8, MultiLine = 16 };
    const auto [to, bytes, options] = run.Ints<3>();
    const std::string start = run.Text(0);
    CloseTextField(run.game, run.interpreter);
    const int field = library::MakeTextInput({.maxLength = bytes,
                                              .cancelAllowed = (options & EscCancels) != 0,
                                              .singleByteOnly = (options & SingleByteOnly) != 0,
                                              .numericOnly = (options & DigitsOnly) != 0,
                                              .multiByteOnly = (options & MultiByteOnly) != 0,
                                              .multiLine = (options & MultiLine) != 0});
    if (field < 0) return;
    library::SetTextInputText(start, field);
    library::ActivateTextInput(field);
    run.interpreter.textInput = run.game.now.scripts->lastTextField = field;
    run.game.now.scripts->textFields.push_back(field);
    run.game.state.system.textInputState = 1;
    run.Wait(WaitFor::TextInput, to);
}

bool PollTypedText(Game& game, Interpreter& interpreter, VariableId to) {
    using enum library::TextInputState;
    const auto state = game.input.simulatedEnter ? Entered : library::GetTextInputState(interpreter.textInput);
    if (state == Editing) return false;
    const std::string text = library::GetTextInputText(interpreter.textInput);
    CloseTextField(game, interpreter);
    game.state.system.textInputState = state == Entered ? 0 : -1;
    if (state == Entered && to) StoreText(game, to, text);
    return true;
}

void CloseTextField(Game& game, Interpreter& interpreter) {
    if (interpreter.textInput < 0) return;
    std::vector<int>& fields = game.now.scripts->textFields;
    std::erase(fields, interpreter.textInput);
    library::DeleteTextInput(std::exchange(interpreter.textInput, -1));
    game.state.system.textInputState = -1;
    if (fields.empty()) return;
    // Return the keyboard focus to another script's field, which would otherwise wait forever.
    const int last = game.now.scripts->lastTextField = fields.back();
    if (library::GetTextInputState(last) == library::TextInputState::Editing) library::ActivateTextInput(last);
}

// Uses the text input's typeface at the message font size.
void Interpreter::DrawTextField(Game& game) const {
    if (textInput < 0) return;
    enum Look { Smooth = 1, Outlined = 2 };
    const SystemState& system = game.state.system;
    const int scale = game.run.start.screenScale;
    const library::FontSettings originalFont = library::GetDefaultFont();
    library::FontSettings font = originalFont;
    font.size = std::clamp(system.messageFontSize, 4, 128 / scale) * scale;
    if (!(system.textInputSmoothing & Smooth)) font.smoothing = library::Smoothing::None;
    font.outline = system.textInputSmoothing & Outlined ? 1 : 0;
    library::SetDefaultFont(font);
    library::DrawTextInput(system.textInputX * scale, system.textInputY * scale, textInput);
    library::SetDefaultFont(originalFont);
}

constinit const CommandInfo InputRows[] = {
    {Code::InputText, "InputText", "d to, v bytes=64, n options=1", "O start text", 'U', InputText},
    {Code::ReadInput, "ReadInput", "d to, n what=0, n when=0, v a=0", "", '-', ReadInput},
    {Code::WaitInput, "WaitInput", "d to=0, v buttons=0, n when=1", "", 'U', WaitInput},
    {Code::SimulateInput, "SimulateInput", "n device, v value, v x=K, v y=K, v wheel=K", "", '-', SimulateInput},
    {Code::ForbidInput, "ForbidInput", "n device, v value, n allow=0", "", '-', ForbidInput},
};
constinit const std::span<const CommandInfo> InputCommands = InputRows;

}  // namespace varn
