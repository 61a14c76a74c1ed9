#include <string>
#include "interpreter/commands/commands.h"

namespace varn {
std::string RestoreEscapeCodes(std::string_view t) { return std::string(t); }
}  // namespace varn
namespace varn::commands {
Next WaitUntil(CommandRun&) { return Next::GoOn; }
Next CallPage(CommandRun&) { return Next::GoOn; }
Next Query(CommandRun&) { return Next::GoOn; }
Next Message(CommandRun&) { return Next::GoOn; }
Next Choices(CommandRun&) { return Next::GoOn; }
Next CloseWindow(CommandRun&) { return Next::GoOn; }
Next InputText(CommandRun&) { return Next::GoOn; }
Next Picture(CommandRun&) { return Next::GoOn; }
Next PictureText(CommandRun&) { return Next::GoOn; }
Next PictureQuad(CommandRun&) { return Next::GoOn; }
Next MovePicture(CommandRun&) { return Next::GoOn; }
Next MoveQuad(CommandRun&) { return Next::GoOn; }
Next ErasePicture(CommandRun&) { return Next::GoOn; }
Next PictureEffect(CommandRun&) { return Next::GoOn; }
Next DropDelays(CommandRun&) { return Next::GoOn; }
Next Tone(CommandRun&) { return Next::GoOn; }
Next Flash(CommandRun&) { return Next::GoOn; }
Next Shake(CommandRun&) { return Next::GoOn; }
Next Filter(CommandRun&) { return Next::GoOn; }
Next Transition(CommandRun&) { return Next::GoOn; }
Next HoldScreen(CommandRun&) { return Next::GoOn; }
Next ShowScreen(CommandRun&) { return Next::GoOn; }
Next Zoom(CommandRun&) { return Next::GoOn; }
Next Mask(CommandRun&) { return Next::GoOn; }
Next Display(CommandRun&) { return Next::GoOn; }
Next Sound(CommandRun&) { return Next::GoOn; }
Next StopSound(CommandRun&) { return Next::GoOn; }
Next SoundData(CommandRun&) { return Next::GoOn; }
Next ChangeMusic(CommandRun&) { return Next::GoOn; }
Next ReadInput(CommandRun&) { return Next::GoOn; }
Next WaitInput(CommandRun&) { return Next::GoOn; }
Next SimulateInput(CommandRun&) { return Next::GoOn; }
Next ForbidInput(CommandRun&) { return Next::GoOn; }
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
Next Title(CommandRun&) { return Next::GoOn; }
Next EndGame(CommandRun&) { return Next::GoOn; }
Next Pause(CommandRun&) { return Next::GoOn; }
Next Clipboard(CommandRun&) { return Next::GoOn; }
Next Save(CommandRun&) { return Next::GoOn; }
Next Load(CommandRun&) { return Next::GoOn; }
Next ReadSave(CommandRun&) { return Next::GoOn; }
Next WriteSave(CommandRun&) { return Next::GoOn; }
Next ReadFile(CommandRun&) { return Next::GoOn; }
Next WriteFile(CommandRun&) { return Next::GoOn; }
Next ListFiles(CommandRun&) { return Next::GoOn; }
Next CopyFile(CommandRun&) { return Next::GoOn; }
Next DeleteFile(CommandRun&) { return Next::GoOn; }
Next Screenshot(CommandRun&) { return Next::GoOn; }
Next FileInfo(CommandRun&) { return Next::GoOn; }
Next Download(CommandRun&) { return Next::GoOn; }
Next StopDownload(CommandRun&) { return Next::GoOn; }
Next OpenOutside(CommandRun&) { return Next::GoOn; }
}  // namespace varn::commands
