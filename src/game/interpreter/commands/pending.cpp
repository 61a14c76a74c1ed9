// Commands whose part of the game is not there yet.
#include <string>
#include "input/input.h"
#include "interpreter/commands/commands.h"
#include "text_input/text_input.h"
#include "window/window.h"

namespace DoRir {
#define WAITS __attribute__((weak))
WAITS int CreateTextInputHandle(const TextInputOptions&) { return -1; }
WAITS int DeleteTextInputHandle(int) { return -1; }
WAITS int ActivateTextInputHandle(int) { return -1; }
WAITS int QueryTextInputState(int) { return -1; }
WAITS std::string ReadTextInputString(int) { return {}; }
WAITS int SetTextInputString(std::string_view, int) { return -1; }
WAITS int GetTouchPointCount() { return 0; }
WAITS int GetTouchPoint(int, TouchPoint&) { return -1; }
WAITS bool IsMainWindowActive() { return false; }
WAITS double GetWindowScaleRate() { return 1; }
WAITS void SetWindowScaleRate(double, double) {}
WAITS void SetMouseCursorVisible(bool) {}
WAITS void SetMousePosition(int, int) {}
WAITS std::string ReadClipboardText() { return {}; }
WAITS void WriteClipboardText(std::string_view) {}
WAITS void SetDefaultFontSize(int) {}
}  // namespace DoRir

namespace varn::commands {
Next CallPage(CommandRun&) { return Next::GoOn; }
Next Query(CommandRun&) { return Next::GoOn; }
Next Picture(CommandRun&) { return Next::GoOn; }
Next PictureText(CommandRun&) { return Next::GoOn; }
Next PictureQuad(CommandRun&) { return Next::GoOn; }
Next MovePicture(CommandRun&) { return Next::GoOn; }
Next MoveQuad(CommandRun&) { return Next::GoOn; }
Next ErasePicture(CommandRun&) { return Next::GoOn; }
Next PictureEffect(CommandRun&) { return Next::GoOn; }
Next DropDelays(CommandRun&) { return Next::GoOn; }
Next Shake(CommandRun&) { return Next::GoOn; }
Next Filter(CommandRun&) { return Next::GoOn; }
Next Transition(CommandRun&) { return Next::GoOn; }
Next HoldScreen(CommandRun&) { return Next::GoOn; }
Next ShowScreen(CommandRun&) { return Next::GoOn; }
Next Zoom(CommandRun&) { return Next::GoOn; }
Next Mask(CommandRun&) { return Next::GoOn; }
Next Sound(CommandRun&) { return Next::GoOn; }
Next StopSound(CommandRun&) { return Next::GoOn; }
Next SoundData(CommandRun&) { return Next::GoOn; }
Next ChangeMusic(CommandRun&) { return Next::GoOn; }
Next Transfer(CommandRun&) { return Next::GoOn; }
Next Scroll(CommandRun&) { return Next::GoOn; }
Next ScrollLock(CommandRun&) { return Next::GoOn; }
Next SetTiles(CommandRun&) { return Next::GoOn; }
Next TileFlags(CommandRun&) { return Next::GoOn; }
Next TileSet(CommandRun&) { return Next::GoOn; }
Next Backdrop(CommandRun&) { return Next::GoOn; }
Next TileImage(CommandRun&) { return Next::GoOn; }
Next LoadTiles(CommandRun&) { return Next::GoOn; }
Next Route(CommandRun&) { return Next::GoOn; }
Next Place(CommandRun&) { return Next::GoOn; }
Next EraseEvent(CommandRun&) { return Next::GoOn; }
Next CharacterEffect(CommandRun&) { return Next::GoOn; }
Next Graphic(CommandRun&) { return Next::GoOn; }
Next SetCharacter(CommandRun&) { return Next::GoOn; }
Next EventsMove(CommandRun&) { return Next::GoOn; }
Next Party(CommandRun&) { return Next::GoOn; }
Next Save(CommandRun&) { return Next::GoOn; }
Next Load(CommandRun&) { return Next::GoOn; }
Next ReadSave(CommandRun&) { return Next::GoOn; }
Next WriteSave(CommandRun&) { return Next::GoOn; }
Next Screenshot(CommandRun&) { return Next::GoOn; }
Next Download(CommandRun&) { return Next::GoOn; }
Next StopDownload(CommandRun&) { return Next::GoOn; }
}  // namespace varn::commands
