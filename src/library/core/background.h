// Loads that other threads do while the program goes on. A load gives its handle at once; whoever uses the handle
// before it is ready waits for it, so that no caller needs to know. Files are read and decoded on other threads, and
// what needs the graphics or sound device is done on the game's thread, in PumpMessages or at the first use.
//
//     std::vector<int> pictures;
//     {
//         const InBackground here;
//         for (const auto& path : paths) pictures.push_back(LoadTexture(path).Or(-1));
//     }
//     while (CountLoads() && NextFrame()) DrawLoadingScreen(CountLoads());
//
// The result of such a load only tells that there is a handle, and bytes that it is given are copied. A handle that is
// still loading can be deleted, but not loaded anew. Parts of a texture that is loaded anew show its old picture until
// it is ready.
#pragma once
#include <string>

namespace library {

class InBackground {  // loads begin in the background as long as it lives
public:
    InBackground();
    ~InBackground();
    InBackground(const InBackground&) = delete;
};

int CountLoads();  // that are not ready; the cells of a sheet are one
enum class LoadState { Ready, Loading, Failed };
LoadState GetLoadState(int handle);    // Failed: the handle names nothing any more
std::string GetLoadFault(int handle);  // why, for people; of the last 100 loads that failed

}  // namespace library
