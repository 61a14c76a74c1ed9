#include "game/app/function_keys.h"

#include <algorithm>

#include "game/app/debug_pages.h"
#include "game/app/debug_window.h"
#include "game/app/notice.h"
#include "game/app/reload.h"
#include "game/data/error_report.h"
#include "game/data/paths.h"
#include "game/play/begin.h"
#include "game/play/commands/files.h"
#include "game/presentation/screen_effects.h"
#include "game/presentation/window_mode.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/graphics/screens.h"
#include "library/window/window.h"
#include "platform/clock.h"

namespace varn {
namespace {

void CycleFrameSkip(Game& game) { SetFrameSkip(game, (game.state.system.frameSkipLevel + 1) % 3); }

void ToggleFrameRates(Game& game) { game.run.titleBar = {.showsRates = !game.run.titleBar.showsRates}; }

void ToggleMouseLock(Game& game) {
    if (!game.run.mouse.allowed) return;
    game.run.mouse.locked = !game.run.mouse.locked;
    game.run.titleBar = {};
}

void ToggleWindowFrame(Game& game) { SetWindowMode(game, GetWindowMode() == Framed ? Frameless : Framed); }

void ResetToTitle(Game& game) {
    if (!game.run.settings.f12Resets) return;
    game.state.system.resetHistory = 1;
    game.now.outcome = Outcome::ReturnToTitle;
}

void TakeScreenshot(Game& game) {
    if (!game.run.settings.screenshots) return;
    library::SetMainWindowTitle(Localize("Taking Screenshot. Please wait."));
    const auto now = platform::GetLocalTime();
    const std::string name = library::FormatText("ScreenShot_%d_%02d%02d_%02d_%02d_%02d.png", now.year, now.month,
                                                 now.day, now.hour, now.minute, now.second);
    if (SaveScreen(game, {0, 0, game.run.start.screenWidth, game.run.start.screenHeight}, name))
        ShowNotice(game, Localize("Screenshot taken") + "\n" + name);
    else
        ShowErrorBox(Localize("Unable to write to %s\r\nPlease check access permissions.", GamePath() + name));
    game.run.titleBar = {};
}

void ToggleLog(Game& game) { game.run.showsLog = !game.run.showsLog; }

struct FunctionKey {
    enum When { Always, NormalPlay, TestPlay, TestPlayWithShift, TestPlayWithoutShift };
    Key key;
    int setting;  // the game setting that enables the key, or -1 for none
    When when;
    void (*action)(Game& game);
};
constexpr FunctionKey FunctionKeys[] = {
    {Key::F3, -1, FunctionKey::TestPlay, ToggleDebugWindow},
    {Key::F4, BasicInfo::AllowF4, FunctionKey::Always, StepWindowSize},
    {Key::F5, BasicInfo::AllowF5, FunctionKey::Always, CycleFrameSkip},
    {Key::F6, -1, FunctionKey::TestPlay, ToggleLog},
    {Key::F8, BasicInfo::AllowF8, FunctionKey::Always, ToggleFrameRates},
    {Key::F7, -1, FunctionKey::TestPlay, ShowPictureDebugPage},
    {Key::F9, -1, FunctionKey::Always, ToggleMouseLock},
    {Key::F9, -1, FunctionKey::TestPlay, ShowSystemVariablePage},
    {Key::F11, BasicInfo::AllowF11, FunctionKey::NormalPlay, ToggleWindowFrame},
    {Key::F11, -1, FunctionKey::TestPlayWithShift, ToggleWindowFrame},
    {Key::F11, -1, FunctionKey::TestPlayWithoutShift, ReloadGameData},
    {Key::F12, BasicInfo::AllowF12, FunctionKey::Always, ResetToTitle},
    {Key::PrintScreen, BasicInfo::AllowScreenshot, FunctionKey::Always, TakeScreenshot},
    {Key::ScrollLock, BasicInfo::AllowScreenshot, FunctionKey::Always, TakeScreenshot},
    {Key::Pause, BasicInfo::AllowScreenshot, FunctionKey::Always, TakeScreenshot},
};

}  // namespace

void HandleFunctionKeys(Game& game) {
    const Input& input = game.input;
    const bool test = game.run.start.testPlay, shift = input.KeyDown(Key::LeftShift) || input.KeyDown(Key::RightShift);
    const bool applies[] = {true, !test, test, test && shift, test && !shift};  // indexed by FunctionKey::When
    for (const FunctionKey& key : FunctionKeys)
        if (input.KeyPressed(key.key) && applies[key.when] &&
            (key.setting < 0 || game.data.basic.settings[size_t(key.setting)]))
            key.action(game);
}

}  // namespace varn
