// 1000 pictures per frame: 950 images from 10 files and 50 texts of 20 characters. Half of the pictures move, rotate,
// change colour and shake. Measures the main thread's CPU time to update and draw them, up to building the batch of
// quads; "with flush" adds the driver's work, without filling pixels. Dear ImGui draws one quad or text for each
// picture and keeps no state. The pictures that change colour need a second quad here, because their blue exceeds 100
// percent.
#include <cstdlib>

#include "clock.h"
#include "common.h"
#include "gpu.h"

#include <imgui.h>

#include <cmath>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "game/data/error_report.h"
#include "game/presentation/pictures.h"
#include "game/state/game.h"
#include "library/graphics/hardware/command_queue.h"
#include "library/graphics/screens.h"
#include "library/image/image_file.h"
#include "library/library.h"
#include "library/window/window.h"
#include "platform/system.h"

namespace {

using namespace varn;

constexpr int Count = 1000, Texts = 50, Files = 10, ViewWidth = 640, ViewHeight = 480, Size = 32;
constexpr const char* Line = "Pictures that speak.";

bool IsText(int number) { return number % (Count / Texts) == 0; }
bool Moves(int number) { return number % 2; }

void Measure(
    benchmark::State& state, const std::function<void()>& frame, const std::function<void()>& after = [] {}) {
    for (int i = 0; i < 10; ++i) frame(), after();
    for (auto _ : state) {
        const double start = bench::ThreadCpuTime();
        frame();
        state.SetIterationTime(bench::ThreadCpuTime() - start);
        after();
    }
    bench::SetRate(state, "frames/ms", 1e-3);
}

void DrawWithImGui(benchmark::State& state) {
    IMGUI_CHECKVERSION();
    ImGui::CreateContext();
    ImGui::GetIO().IniFilename = nullptr;  // don't write imgui.ini
    ImFontAtlas& fonts = *ImGui::GetIO().Fonts;
    ImFont* font = fonts.AddFontFromFileTTF("/usr/share/fonts/opentype/ipafont-gothic/ipag.ttf", 20);
    fonts.Build();
    ImGui::GetIO().DisplaySize = {ViewWidth, ViewHeight};
    ImGui::NewFrame();
    ImDrawList list(ImGui::GetDrawListSharedData());
    int time = 0;
    Measure(state, [&] {
        list._ResetForNewFrame();
        list.PushTextureID(fonts.TexID);
        list.PushClipRect({0, 0}, {ViewWidth, ViewHeight});
        ++time;
        for (int i = 0; i < Count; ++i) {
            const float x = float(i * 37 % 600 + Moves(i) * (time + i) % 40), y = float(i * 61 % 440);
            if (IsText(i)) {
                list.AddText(font, 20, {x, y}, 0xFFFFFFFF, Line);
                continue;
            }
            const float angle = Moves(i) ? float(time + i) * .01f : 0, sine = std::sin(angle) * 16,
                        cosine = std::cos(angle) * 16;
            list.AddImageQuad(fonts.TexID, {x - cosine + sine, y - sine - cosine},
                              {x + cosine + sine, y + sine - cosine}, {x + cosine - sine, y + sine + cosine},
                              {x - cosine - sine, y - sine + cosine});
        }
    });
    ImGui::EndFrame();
    ImGui::DestroyContext();
}

void DrawOwn(benchmark::State& state, bool flush) {
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / "varn_pictures";
    std::filesystem::create_directories(folder);
    if (!library::ChangeScreenMode({ViewWidth, ViewHeight})) std::abort();
    if (!library::StartLibrary()) std::abort();
    library::SetRunsInBackground(true);
    library::SetRenderTarget(library::BackScreen);
    {
        Game game;
        game.run.start.dataFolder = folder.string() + "/";
        game.now.system.tables.resize(24);
        for (int i = 0; i < Files; ++i) {
            library::Image image = library::MakeImage(Size, Size, library::ARGB32);
            std::fill_n(image.Row<uint32_t>(0), Size * Size, 0xFF204060 + uint32_t(i * 0x100A05));
            (void)library::WritePNG((folder / (std::to_string(i) + ".png")).string(), image, 1);
        }
        for (int i = 0; i < Count; ++i) {
            PictureShow show = {.source = std::to_string(i % Files) + ".png",
                                .changes = {.positions = {{{i * 37 % 600, i * 61 % 440}}}, .opacity = 255, .blend = 0}};
            if (IsText(i)) show.kind = PictureKind::Text, show.source = Line;
            ShowPictures(game, i, i, show);
            if (!Moves(i)) continue;
            game.state.pictures->Find(i)->Move(
                game, {.positions = {{{100, 100}}}, .angle = 36000, .color = {{50, 100, 150}}, .frames = 1000000});
            ApplyToPictures(game, i, i, EffectCode::Shake, {5, 5, 100000, 4});
        }
        Measure(
            state,
            [&] {
                ClipToOnePixel();
                game.state.pictures->UpdateAll(game);
                game.state.pictures->DrawLayer(game, 0);
                if (flush) library::hardware::Flush();
            },
            [] {
                library::PresentFrame();
                library::ClearScreen();
            });
    }
    library::EndLibrary();
    std::filesystem::remove_all(folder);
}

}  // namespace

int main(int argc, char** argv) {
    KeepFreedMemory();
    bench::UseOneCore();
    platform::UseHugePages();  // as the game runtime does
    const auto add = [](const char* name, auto run) {
        benchmark::RegisterBenchmark(name, run)->UseManualTime()->Iterations(30);  // the untimed present is slow
    };
    add("1000 pictures/Dear ImGui", DrawWithImGui);
    add("1000 pictures/own", [](benchmark::State& state) { DrawOwn(state, false); });
    add("1000 pictures/own with flush", [](benchmark::State& state) { DrawOwn(state, true); });
    return bench::RunBenchmarks(argc, argv);
}
