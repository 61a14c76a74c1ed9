// Background loading. A load returns its handle immediately. Using the handle before it is ready blocks until the load
// has finished, so the code that uses it needs no special handling. Files are read and decoded on worker threads. Work
// that needs the GPU or the sound device runs on the game thread, in PumpMessages or when the handle is first used.
//
//     std::vector<int> textures;
//     {
//         const InBackground here;
//         for (const auto& path : paths) textures.push_back(LoadTexture(path).ValueOr(-1));
//     }
//     while (CountLoads() && NextFrame()) DrawLoadingScreen(CountLoads());
//
// - A successful result only means that a handle was created. The load itself can still fail (GetLoadState).
// - If you load from memory, the bytes are copied.
// - A handle that is still loading can be deleted, but not reloaded.
// - While a texture is being reloaded, its parts (MakePart) keep showing the old image.
#pragma once
#include <string>

namespace library {

class InBackground {  // while an instance exists, new loads run in the background
public:
    InBackground();
    ~InBackground();
    InBackground(const InBackground&) = delete;
};

int CountLoads();  // returns the number of unfinished loads; a sprite sheet counts as one
enum class LoadState { Ready, Loading, Failed };
LoadState GetLoadState(int handle);    // returns Failed for any invalid handle, including a deleted one
std::string GetLoadError(int handle);  // returns the error message if the load is among the last 100 that failed

}  // namespace library
