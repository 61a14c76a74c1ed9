// Handles and files: what every other call of the library pays for.
#include "common.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "core/handles.h"
#include "files/archive.h"

using namespace library;

namespace {

struct Thing {
    static constexpr HandleType Type = HandleType::Light;
    int value = 1;
};

void LookUpHandles(benchmark::State& state) {
    InitHandleType<Thing>(Thing::Type, 4096, "Thing");
    std::vector<int> handles(1024);
    for (int& handle : handles) handle = AllocateHandle(Thing::Type);
    int sum = 0;
    for (auto _ : state)
        for (const int handle : handles) sum += LookupHandle<Thing>(handle)->value;
    benchmark::DoNotOptimize(sum);
    TerminateHandleType(Thing::Type);
    bench::rate(state, "1000 M/s", double(handles.size()) / 1e9);
}

// 64 files of 1 MB that don't get smaller, in a folder and in its archive.
struct Game {
    std::string folder = std::filesystem::temp_directory_path() / "varn-bench-files";
    Game() {
        std::filesystem::create_directories(folder + "/Data");
        bench::Random random;
        std::vector<uint32_t> content(1 << 18);
        for (int i = 0; i < 64; i++) {
            for (auto& word : content) word = random();
            std::ofstream(Name(i), std::ios::binary).write(reinterpret_cast<char*>(content.data()), 1 << 20);
        }
        PackArchive::Write(folder + "/Data", folder + "/Data.varn");
    }
    ~Game() { std::filesystem::remove_all(folder); }
    std::string Name(int i) const { return folder + "/Data/" + std::to_string(i) + ".bin"; }
};

void ReadFiles(benchmark::State& state, bool packed) {
    static const Game game;
    EnableArchiveLookup(packed);
    int i = 0;
    for (auto _ : state) benchmark::DoNotOptimize(LoadWholeFile(game.Name(i++ % 64)));
    bench::rate(state, "GB/s", (1 << 20) / 1e9);
}

}  // namespace

int main(int argc, char** argv) {
    bench::useOneCore();
    benchmark::RegisterBenchmark("handle look-up/own", LookUpHandles);
    benchmark::RegisterBenchmark("file of 1 MB/plain file", ReadFiles, false);
    benchmark::RegisterBenchmark("file of 1 MB/own archive", ReadFiles, true);
    return bench::run(argc, argv);
}
