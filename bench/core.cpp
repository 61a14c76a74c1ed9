// Handle lookup, file reading and background loading: costs that underlie the rest of the library.
#include "clock.h"
#include "common.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "library/core/background.h"
#include "library/core/handles.h"
#include "library/core/loads.h"
#include "library/files/archive.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/image/image_file.h"
#include "library/window/window.h"
#include "platform/clock.h"
#include "platform/system.h"
#include "platform/window.h"

using namespace library;

namespace {

struct Thing {
    static constexpr HandleType Type = HandleType::Light;
    int value = 1;
};

void LookUpHandles(benchmark::State& state) {
    StartHandles<Thing>(4096, "Thing");
    std::vector<int> handles(1024);
    for (int& handle : handles) handle = AllocateHandle(Thing::Type);
    int sum = 0;
    for (auto _ : state)
        for (const int handle : handles) sum += LookupHandle<Thing>(handle)->value;
    benchmark::DoNotOptimize(sum);
    EndHandles(Thing::Type);
    bench::SetRate(state, "1000 M/s", double(handles.size()) / 1e9);
}

// 64 files of 1 MB, in a folder and in two archives, one of them encrypted. Fully random data is stored uncompressed,
// like images and music. If `mask` masks out half of the bits, the files are compressed, like text and game data.
struct GameFiles {
    std::string folder;
    explicit GameFiles(uint32_t mask)
        : folder(std::filesystem::temp_directory_path() / ("varn-bench-" + std::to_string(mask))) {
        std::filesystem::create_directories(folder + "/Data");
        bench::Random random;
        std::vector<uint32_t> content(1 << 18);
        for (int i = 0; i < 64; i++) {
            for (auto& word : content) word = random() & mask;
            std::ofstream(PathOf(i), std::ios::binary).write(reinterpret_cast<char*>(content.data()), 1 << 20);
        }
        (void)PackArchive::Write(folder + "/Data", folder + "/Data.varn");
        (void)PackArchive::Write(folder + "/Data", folder + "/Data.sealed", "key");
    }
    ~GameFiles() { std::filesystem::remove_all(folder); }
    std::string PathOf(int i) const { return folder + "/Data/" + std::to_string(i) + ".bin"; }
};

// Reads from the archive with the given extension, or from the plain files if it is null.
template <uint32_t mask = 0xFFFFFFFF>
void ReadFiles(benchmark::State& state, const char* archiveExtension) {
    static const GameFiles files(mask);
    SetArchiveSettings(
        {.on = archiveExtension != nullptr, .extension = archiveExtension ? archiveExtension : "", .keyText = "key"});
    int i = 0;
    for (auto _ : state) benchmark::DoNotOptimize(LoadWholeFile(files.PathOf(i++ % 64)));
    bench::SetRate(state, "GB/s", (1 << 20) / 1e9);
}

// Large images to load while an animated loading screen is shown.
struct LargeImages {
    static constexpr int Count = 200;
    static constexpr Size ImageSize = {1280, 720};
    std::string folder = std::filesystem::temp_directory_path() / "varn-bench-pictures";
    LargeImages() {
        std::filesystem::create_directories(folder);
        Image image = MakeImage(ImageSize.width, ImageSize.height, ARGB32);
        bench::Random random;
        for (int i = 0; i < 8; i++) {
            for (int y = 0; y < ImageSize.height; y++)
                for (int x = 0; x < ImageSize.width; x++)
                    image.Row<uint32_t>(y)[x] = uint32_t(x * i + y) * 0x10101 + (random() & 0x030303) + 0xFF000000;
            (void)WritePNG(PathOf(i), image, 6);
        }
        platform::UseHiddenDisplay(true);
        SelectRenderer(Renderer::Software);
        if (!StartWindow()) std::abort();
        if (!StartGraphics()) std::abort();
        AddPumpStep(FinishLoads);
        SetRenderTarget(BackScreen);
    }
    ~LargeImages() {
        EndLoads();
        EndGraphics();
        EndWindow();
        std::filesystem::remove_all(folder);
    }
    std::string PathOf(int i) const { return folder + "/" + std::to_string(i % 8) + ".png"; }
    void Load() const {
        for (int i = 0; i < Count; i++) (void)LoadTexture(PathOf(i));
    }
};

void LoadLargeImages(benchmark::State& state, bool inBackground) {
    const bench::AllCores cores;
    static const LargeImages images;
    double longestFrame = 0, maxFrameCpuTime = 0;  // in milliseconds
    for (auto _ : state) {
        if (inBackground) {
            const InBackground here;
            images.Load();
        } else {
            images.Load();
        }
        for (int64_t lastPresent = platform::NowNanoseconds(), presentAt = lastPresent; CountLoads();) {
            const double cpuTimeBefore = bench::ThreadCpuTime();
            PumpMessages();
            ClearScreen();
            DrawBox({0, 0, 640 - CountLoads() * 3, 20}, {255, 255, 255});
            maxFrameCpuTime = std::max(maxFrameCpuTime, (bench::ThreadCpuTime() - cpuTimeBefore) * 1e3);
            platform::SleepUntil(presentAt = std::max(presentAt + 1'000'000'000 / 60, platform::NowNanoseconds()));
            PresentFrame();
            const int64_t now = platform::NowNanoseconds();
            longestFrame = std::max(longestFrame, double(now - lastPresent) / 1e6);
            lastPresent = now;
        }
        state.PauseTiming();
        ReleaseAllTextures();
        state.ResumeTiming();
    }
    bench::SetRate(state, "images/s", LargeImages::Count);
    if (!inBackground) return;
    state.counters["longest frame, ms:"] = longestFrame;
    state.counters["most CPU time, ms:"] = maxFrameCpuTime;
}

}  // namespace

int main(int argc, char** argv) {
    platform::UseHugePages();  // as the game runtime does
    bench::UseOneCore();
    benchmark::RegisterBenchmark("handle lookup/own", LookUpHandles);
    benchmark::RegisterBenchmark("1 MB file/plain file", ReadFiles<>, nullptr);
    benchmark::RegisterBenchmark("1 MB file/own archive", ReadFiles<>, "varn");
    benchmark::RegisterBenchmark("1 MB file/own encrypted archive", ReadFiles<>, "sealed");
    benchmark::RegisterBenchmark("compressed 1 MB file/archive", ReadFiles<0x0F0F0F0F>, "varn");
    benchmark::RegisterBenchmark("compressed 1 MB file/own encrypted archive", ReadFiles<0x0F0F0F0F>, "sealed");
    benchmark::RegisterBenchmark("200 large images/sequential", LoadLargeImages, false)->UseRealTime();
    benchmark::RegisterBenchmark("200 large images/own in the background", LoadLargeImages, true)->UseRealTime();
    return bench::RunBenchmarks(argc, argv);
}
