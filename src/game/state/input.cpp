#include "game/state/input.h"

#include <algorithm>

#include "game/data/error_report.h"
#include "game/state/game.h"
#include "game/state/replay.h"

namespace varn {
namespace {

enum Slot { Confirm, Cancel, Sub };  // index into the key configuration, and into simulated and allowed buttons

constexpr int StickThreshold = 50, TriggerThreshold = 10;
constexpr uint32_t Button11 = 0x4000, Button12 = 0x8000;

struct DirectionRule {
    int buttonIndex;          // index into the simulated and allowed buttons
    std::array<Key, 2> keys;  // arrow key and numeric keypad key
    int hatFrom, hatTo;       // in hundredths of a degree
    int digit;
};
constexpr DirectionRule DirectionRules[4] = {
    {3, {Key::Up, Key::Num8}, 31500, 4500, 8},
    {4, {Key::Down, Key::Num2}, 13500, 22500, 2},
    {5, {Key::Left, Key::Num4}, 22500, 31500, 4},
    {6, {Key::Right, Key::Num6}, 4500, 13500, 6},
};

bool HatPointsTo(const DirectionRule& rule, int hat) {
    if (hat < 0) return false;
    return rule.hatFrom < rule.hatTo ? hat >= rule.hatFrom && hat <= rule.hatTo
                                     : hat >= rule.hatFrom || hat <= rule.hatTo;
}

// A held button repeats after `delay` polls, then every `interval` polls.
bool RepeatsAt(int polls, int delay, int interval) {
    return polls == delay || (polls > delay && (polls - delay) % interval == 0);
}

}  // namespace

void Input::Restart() {
    Input restarted;
    restarted.keys = keys;
    restarted.padButtons = padButtons;
    restarted.mouseButtons = mouseButtons;
    restarted.ignoredBits = ignoredBits | liveBits;
    *this = restarted;
}

void Input::Poll(Game& game) { Poll(game, game.run.devices(game)); }

void Input::Poll(Game& game, const InputDevices& devices) {
    Replay& replay = game.state.replay;
    if (replay.playing && replay.stopRequested) return;
    liveBits = ReadLive(game, devices, replay.playing);
    if (!replay.playing) {
        replay.Record(liveBits);
        ApplyButtons(game, liveBits);
        return;
    }
    const auto step = replay.Step(game.state.variables.random.state);
    ApplyButtons(game, step.bits);
    if (!step.report.empty()) ShowErrorBox(step.report);
}

void Input::PollLive(const Game& game, const InputDevices& devices) {
    ignoredBits = 0;  // a page sees all held buttons
    liveBits = ReadLive(game, devices, false);
    ApplyButtons(game, liveBits);
}

void Input::ResumeAfterPage(const Game& game, const InputDevices& devices) {
    Input live = *this;
    live.simulated = {};
    live.PollLive(game, devices);
    ignoredBits |= live.liveBits & ~liveBits;  // the page isn't part of the replay
    if (game.state.replay.playing) return;
    keys = previousKeys = live.keys;
    for (const Key key : {Key::F3, Key::F4, Key::F5, Key::F6, Key::F7, Key::F8, Key::F9, Key::F11, Key::F12})
        keys[key] = false;
    padButtons = previousPadButtons = live.padButtons;
    mouseButtons = live.mouseButtons;
    for (InputButton& button : mouseButtons) button.pressed = button.repeats = false;
    mouseX = live.mouseX;
    mouseY = live.mouseY;
    mouseWheel = 0;
}

uint8_t Input::ReadLive(const Game& game, const InputDevices& devices, bool replaying) {
    ReadPad(devices);
    ReadKeys(devices);
    if (!replaying) ReadMouse(game, devices);
    const uint8_t bits = FindLiveBits(game.state.system, devices.active, replaying);
    simulated = {};
    wasActive = {devices.active, wasActive[0]};
    ignoredBits &= bits;
    return bits & ~ignoredBits;
}

void Input::ReadPad(const InputDevices& devices) {
    const bool pad = devices.active && allowed.pad;
    previousPadButtons = padButtons;
    padButtons = pad ? devices.padButtons : 0;
    if (pad && devices.leftTrigger >= TriggerThreshold) padButtons |= Button11;
    if (pad && devices.rightTrigger >= TriggerThreshold) padButtons |= Button12;
    hat = pad ? devices.hat : -1;
    if (pad && hat == -1) hatTrusted = true;
    ResolveHat(pad);
    stickX = pad ? devices.stickX : 0;
    stickY = pad ? devices.stickY : 0;
    stickZ = pad ? devices.stickZ : 0;
    stickRx = pad ? devices.stickRx : 0;
    stickRy = pad ? devices.stickRy : 0;
    leftTrigger = pad ? devices.leftTrigger : -1;
    rightTrigger = pad ? devices.rightTrigger : -1;
}

void Input::ReadKeys(const InputDevices& devices) {
    previousKeys = keys;
    for (size_t key = 0; key < keys.size(); ++key)
        keys[key] = (devices.active && allowed.keys[key] && devices.keys[key]) || simulated.keys[key];
    simulatedEnter = simulated.keys[Key::Enter];
}

uint8_t Input::FindLiveBits(const SystemState& system, bool active, bool replaying) const {
    const auto anyKey = [&](std::initializer_list<Key> list) {
        return std::ranges::any_of(list, [&](Key key) { return KeyDown(key); });
    };
    const auto configured = [&](Slot slot) {
        const int key = system.keyConfigKeyboard[slot] - 100;
        return (padButtons & uint32_t(system.keyConfigPad[slot])) != 0 || (key >= 0 && key < 256 && KeyDown(Key(key)));
    };
    const auto isDown = [&](int button, bool down) {
        return replaying ? down : simulated.buttons[size_t(button)] || (allowed.buttons[size_t(button)] && down);
    };

    uint8_t bits = 0;
    if (!replaying) {
        const int sticks[4] = {-stickY, stickY, -stickX, stickX};
        for (int button = Up; button <= Right; ++button) {
            const DirectionRule& rule = DirectionRules[button];
            const bool pushed = active && ((system.stickDirections && sticks[button] >= StickThreshold) ||
                                           anyKey({rule.keys[0], rule.keys[1]}));
            const bool pointed = hatTrusted && system.hatDirections && HatPointsTo(rule, hat);
            if (isDown(rule.buttonIndex, pushed) || pointed) bits |= uint8_t(1 << button);
        }
    }
    // The same keys control replay playback, except for those that the player might rest a hand on.
    if (isDown(Confirm,
               configured(Confirm) || anyKey({Key::Enter, Key::Space}) || (!replaying && KeyDown(Key::NumEnter))))
        bits |= ConfirmBit;
    if (isDown(Cancel, configured(Cancel) || anyKey({Key::Num0, Key::Insert, Key::Escape, Key::Backspace})))
        bits |= CancelBit;
    if (isDown(Sub, configured(Sub) || anyKey({Key::LeftShift, Key::RightShift}))) bits |= SubBit;
    if (!replaying && (padButtons & Button11)) bits |= Pad11Bit;
    return bits;
}

// A diagonal resolves to the direction that wasn't pressed before. A released hat keeps its last direction.
void Input::ResolveHat(bool pad) {
    constexpr int quarter = 9000, turn = 4 * quarter;
    if (!pad) {
        hatCardinal = hatDirection = -1;
    } else if (hat >= 0 && hat % quarter == 0) {
        hatCardinal = hatDirection = hat % turn;
    } else if (hat >= 0 && hat % quarter == quarter / 2) {
        const int before = hat - quarter / 2, after = (hat + quarter / 2) % turn;
        const int vertical = before % (turn / 2) == 0 ? before : after, horizontal = before + after - vertical;
        hatDirection = hatCardinal == vertical ? horizontal : vertical;
    }
}

void Input::ReadMouse(const Game& game, const InputDevices& devices) {
    const int scale = std::max(game.run.start.screenScale, 1);
    const int width = game.run.start.screenWidth, height = game.run.start.screenHeight;
    const bool mouse = devices.active && allowed.mouse;
    library::Point position = mouse ? devices.mouse : library::Point{mouseX * scale, mouseY * scale};
    if (simulated.mouseX) position.x = *simulated.mouseX;
    if (simulated.mouseY) position.y = *simulated.mouseY;
    const bool inside = position.x >= 0 && position.x <= width && position.y >= 0 && position.y <= height;
    for (size_t i = 0; i < mouseButtons.size(); ++i) {
        const bool down = mouse && (devices.mouseButtons >> i & 1) && (inside || mouseButtons[i].held);
        mouseButtons[i].Update(down || simulated.mouseButtons[i]);
    }
    if (simulated.wheel)
        mouseWheel = *simulated.wheel;
    else if (mouse)  // ignore wheel rotation that happened while another window was active
        mouseWheel = wasActive[0] && wasActive[1] ? devices.wheel : 0;
    else
        mouseWheel = 0;

    if (!devices.active || position.y < -1)
        pointerOutside = true;
    else if (position.y >= 0)
        pointerOutside = false;
    const int x = std::clamp(position.x, 0, width) / scale, y = std::clamp(position.y, 0, height) / scale;
    mouseMoveX = x - mouseX;
    mouseMoveY = y - mouseY;
    mouseX = x;
    mouseY = y;
}

void Input::ApplyButtons(const Game& game, uint8_t bits) {
    for (int button = Up; button <= Right; ++button) directionButtons[size_t(button)].Update(bits >> button & 1);
    confirm.Update(bits & ConfirmBit);
    cancel.Update(bits & CancelBit);
    sub.Update(bits & SubBit);
    pad11.Update(bits & Pad11Bit);
    UpdateDir8();
    UpdateDir4();
    UpdateRepeats(game);
}

// Of two opposite directions, the one pressed last wins. When it is released, the other takes over if it is still held.
void Input::UpdateDir8() {
    for (int button = Up; button <= Right; ++button) {
        const int opposite = button ^ 1;
        if (directionButtons[size_t(button)].pressed) {
            lastPressedOnAxis[size_t(button)] = true;
            lastPressedOnAxis[size_t(opposite)] = false;
        } else if (!directionButtons[size_t(button)].held) {
            lastPressedOnAxis[size_t(button)] = false;
            lastPressedOnAxis[size_t(opposite)] = directionButtons[size_t(opposite)].held;
        }
    }
    dirVertical = lastPressedOnAxis[Up] ? 8 : lastPressedOnAxis[Down] ? 2 : 0;
    dirHorizontal = lastPressedOnAxis[Left] ? 4 : lastPressedOnAxis[Right] ? 6 : 0;
    previousDir8 = dir8;
    dir8 = !dirVertical ? dirHorizontal : !dirHorizontal ? dirVertical : dirVertical + (dirHorizontal == 4 ? -1 : 1);
}

// Of all four directions, the one pressed last wins. When it is released, the first held one in `Fallbacks` takes over,
// starting with the opposite one.
void Input::UpdateDir4() {
    constexpr DirectionButton Fallbacks[4][3] = {
        {Down, Left, Right}, {Up, Left, Right}, {Right, Up, Down}, {Left, Up, Down}};
    dir4Pressed = 0;
    for (int button = Up; button <= Right; ++button) {
        if (directionButtons[size_t(button)].pressed) {
            lastPressed = {};
            lastPressed[size_t(button)] = true;
            dir4Pressed = DirectionRules[button].digit;
        } else if (!directionButtons[size_t(button)].held) {
            lastPressed[size_t(button)] = false;
            if (std::ranges::none_of(lastPressed, std::identity()))
                for (const DirectionButton fallback : Fallbacks[button])
                    if (directionButtons[fallback].held) {
                        lastPressed[fallback] = true;
                        break;
                    }
        }
    }
    dir4 = 0;
    for (int button = Up; button <= Right; ++button)
        if (lastPressed[size_t(button)]) dir4 = DirectionRules[button].digit;
}

void Input::UpdateRepeats(const Game& game) {
    const int delay = std::max(game.state.system.keyRepeatDelay / game.run.start.frameStep, 1);
    const int interval = std::max(game.state.system.keyRepeatInterval / game.run.start.frameStep, 1);
    for (InputButton* button : {&confirm, &cancel, &sub, &directionButtons[Up], &directionButtons[Down],
                                &directionButtons[Left], &directionButtons[Right]})
        button->repeats = RepeatsAt(button->frames, delay, interval);
    dir8Frames = dir8 && dir8 == previousDir8 ? dir8Frames + 1 : 0;
    const bool repeats = dir8Frames > 0 && RepeatsAt(dir8Frames, delay, interval);
    const auto isNewlyPressed = [&](int digit) {
        return std::ranges::any_of(DirectionRules, [&](const DirectionRule& rule) {
            return rule.digit == digit && directionButtons[size_t(&rule - DirectionRules)].pressed;
        });
    };
    dir4Repeat = repeats ? dir4 : dir4Pressed;
    dir8Repeat = repeats || dir8 != previousDir8 ? dir8 : 0;
    dirVerticalRepeat = repeats || isNewlyPressed(dirVertical) ? dirVertical : 0;
    dirHorizontalRepeat = repeats || isNewlyPressed(dirHorizontal) ? dirHorizontal : 0;
}

}  // namespace varn
