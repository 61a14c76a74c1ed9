// Bodies that are still to come.
#include "app/save_files.h"
#include "app/window_mode.h"
#include "game.h"

namespace varn {

bool WriteSaveFile(Game&, int, std::string_view) { return false; }
bool LoadSaveFile(Game&, int, std::string_view, LoadMode) { return false; }
void ForgetSaveFile(Game&, std::string_view) {}
int ReadSaveFileInt(Game&, int, VariableId, std::string_view) { return 0; }
std::string ReadSaveFileString(Game&, int, VariableId, std::string_view) { return {}; }
void WriteSaveFileInt(Game&, int, VariableId, int, std::string_view) {}
void WriteSaveFileString(Game&, int, VariableId, std::string_view, std::string_view) {}
bool StartDownload(Game&, DownloadRequest) { return true; }
void AbortDownload(Game&) {}
bool IsDownloading(const Game&) { return false; }
WindowMode GetWindowMode() { return Framed; }
void SetWindowMode(Game&, WindowMode) {}

}  // namespace varn
