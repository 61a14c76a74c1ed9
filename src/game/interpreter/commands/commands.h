// The handlers of the event commands, one for each command that the compiler leaves to them. What each does, and what
// its arguments mean, is told in docs/event-commands.md.
#pragma once
#include "interpreter/command_table.h"

namespace varn::commands {

// Notes, flow, branches, calls
Next DebugText(CommandRun& run);
Next WatchVariable(CommandRun& run);
Next WatchPicture(CommandRun& run);
Next Wait(CommandRun& run);
Next WaitUntil(CommandRun& run);
Next Jump(CommandRun& run);
Next Return(CommandRun& run);
Next Stop(CommandRun& run);
Next Call(CommandRun& run);
Next CallPage(CommandRun& run);
Next Reserve(CommandRun& run);
Next CallFile(CommandRun& run);

// Numbers
Next Set(CommandRun& run);
Next Fill(CommandRun& run);
Next CopyRange(CommandRun& run);
Next Query(CommandRun& run);
Next SetSelf(CommandRun& run);

// Texts
Next SetText(CommandRun& run);
Next EditText(CommandRun& run);
Next TextInfo(CommandRun& run);
Next PickText(CommandRun& run);
Next SplitText(CommandRun& run);
Next JoinText(CommandRun& run);

// Databases
Next DbGet(CommandRun& run);
Next DbSet(CommandRun& run);
Next DbSetText(CommandRun& run);
Next DbInfo(CommandRun& run);
Next DbResize(CommandRun& run);
Next DbInsert(CommandRun& run);
Next DbExtract(CommandRun& run);
Next DbCopy(CommandRun& run);
Next DbReset(CommandRun& run);
Next DbCsv(CommandRun& run);

// Messages, choices, text input
Next Message(CommandRun& run);
Next Choices(CommandRun& run);
Next CloseWindow(CommandRun& run);
Next InputText(CommandRun& run);

// Pictures
Next Picture(CommandRun& run);
Next PictureText(CommandRun& run);
Next PictureQuad(CommandRun& run);
Next MovePicture(CommandRun& run);
Next MoveQuad(CommandRun& run);
Next ErasePicture(CommandRun& run);
Next PictureEffect(CommandRun& run);
Next DropDelays(CommandRun& run);

// Screen and sound
Next Tone(CommandRun& run);
Next Flash(CommandRun& run);
Next Shake(CommandRun& run);
Next Filter(CommandRun& run);
Next Transition(CommandRun& run);
Next HoldScreen(CommandRun& run);
Next ShowScreen(CommandRun& run);
Next Zoom(CommandRun& run);
Next Mask(CommandRun& run);
Next Display(CommandRun& run);
Next Sound(CommandRun& run);
Next StopSound(CommandRun& run);
Next SoundData(CommandRun& run);
Next ChangeMusic(CommandRun& run);

// Input
Next ReadInput(CommandRun& run);
Next WaitInput(CommandRun& run);
Next SimulateInput(CommandRun& run);
Next ForbidInput(CommandRun& run);

// Map, characters, party
Next Transfer(CommandRun& run);
Next Scroll(CommandRun& run);
Next ScrollLock(CommandRun& run);
Next SetTiles(CommandRun& run);
Next TileFlags(CommandRun& run);
Next TileSet(CommandRun& run);
Next Backdrop(CommandRun& run);
Next TileImage(CommandRun& run);
Next LoadTiles(CommandRun& run);
Next Route(CommandRun& run);
Next Place(CommandRun& run);
Next EraseEvent(CommandRun& run);
Next CharacterEffect(CommandRun& run);
Next Graphic(CommandRun& run);
Next SetCharacter(CommandRun& run);
Next EventsMove(CommandRun& run);
Next Party(CommandRun& run);

// Game, saves, files, network
Next Title(CommandRun& run);
Next EndGame(CommandRun& run);
Next Pause(CommandRun& run);
Next Clipboard(CommandRun& run);
Next Save(CommandRun& run);
Next Load(CommandRun& run);
Next ReadSave(CommandRun& run);
Next WriteSave(CommandRun& run);
Next ReadFile(CommandRun& run);
Next WriteFile(CommandRun& run);
Next ListFiles(CommandRun& run);
Next CopyFile(CommandRun& run);
Next DeleteFile(CommandRun& run);
Next Screenshot(CommandRun& run);
Next FileInfo(CommandRun& run);
Next Download(CommandRun& run);
Next StopDownload(CommandRun& run);
Next OpenOutside(CommandRun& run);

}  // namespace varn::commands
