// A page of 400 outlined characters (300 Japanese, 100 Latin), drawn one at a time as a game does in every frame. Each
// takes two quads from the glyph atlas. Measures the main thread's CPU time, up to building the batch of quads.
// "with flush" adds the driver's work, which includes rasterising each quad if there is no GPU. "clipped" excludes
// rasterisation, as the other benchmarks do.
#include <cstdlib>

#include "clock.h"
#include "common.h"
#include "gpu.h"

#include <imgui.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "library/core/text.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/hardware/command_queue.h"
#include "library/graphics/screens.h"
#include "library/window/window.h"

namespace {

constexpr int Count = 400, Columns = 40, Size = 24;
constexpr const char* FontFile = "/usr/share/fonts/opentype/ipafont-gothic/ipag.ttf";

const std::vector<std::string>& Page() {
    static const auto page = [] {
        std::vector<std::string> characters(Count);
        for (int i = 0; i < Count; i++)
            library::AppendCharCode(characters[i], i % 4 == 3 ? 'A' + i / 4 % 58
                                                   : i % 4    ? 0x3042 + i % 80
                                                              : 0x4E00 + i);
        return characters;
    }();
    return page;
}

// `prepare` is called before each page and is not timed.
void DrawPages(
    benchmark::State& state, const std::function<void()>& prepare,
    const std::function<void(int x, int y, const std::string& character)>& draw,
    const std::function<void()>& finish = [] {}) {
    const auto drawPage = [&] {
        prepare();
        const double start = bench::ThreadCpuTime();
        for (int i = 0; i < Count; i++) draw(i % Columns * 28 + 5, i / Columns * 30 + 5, Page()[i]);
        finish();
        return bench::ThreadCpuTime() - start;
    };
    drawPage();  // warm-up: rasterises the glyphs
    for (auto _ : state) state.SetIterationTime(drawPage());
    bench::SetRate(state, "pages/ms", 1e-3);
}

void DrawWithImGui(benchmark::State& state) {
    IMGUI_CHECKVERSION();
    ImGui::CreateContext();
    ImGui::GetIO().IniFilename = nullptr;  // don't write imgui.ini
    ImFontAtlas& fonts = *ImGui::GetIO().Fonts;
    ImFontGlyphRangesBuilder builder;
    for (const std::string& character : Page()) builder.AddText(character.c_str());
    ImVector<ImWchar> ranges;
    builder.BuildRanges(&ranges);
    ImFont* font = fonts.AddFontFromFileTTF(FontFile, Size, nullptr, ranges.Data);
    fonts.Build();
    ImGui::GetIO().DisplaySize = {1280, 720};
    ImGui::NewFrame();
    ImDrawList list(ImGui::GetDrawListSharedData());
    DrawPages(
        state,
        [&] {
            list._ResetForNewFrame();
            list.PushTextureID(fonts.TexID);
            list.PushClipRect({0, 0}, {1280, 720});
        },
        [&](int x, int y, const std::string& character) {
            for (ImU32 color : {0xFF000000, 0xFFFFFFFF})
                list.AddText(font, Size, {float(x), float(y)}, color, character.data(),
                             character.data() + character.size());
        });
    ImGui::EndFrame();
    ImGui::DestroyContext();
}

enum TimedWork { Queue, Flush, FlushClipped };
void DrawOwn(benchmark::State& state, bool vertical, TimedWork timedWork) {
    using namespace library;
    if (!ChangeScreenMode({1280, 720})) std::abort();
    if (!StartWindow() || !StartGraphics()) std::abort();
    StartFonts();
    SetRunsInBackground(true);
    SetRenderTarget(BackScreen);
    const int font =
        MakeFont({.face = "IPAGothic", .size = Size, .smoothing = Smoothing::Finer, .outline = 1}).ValueOr(-1);
    int frame = 0;
    DrawPages(
        state,
        [&] {
            PresentFrame();
            ClearScreen();
            if (timedWork == FlushClipped) hardware::Flush(), ClipToOnePixel();
            DrawBox({0, 0, 1, 1}, FromARGB(uint32_t(++frame)));  // identical frames are skipped
        },
        [&](int x, int y, const std::string& character) {
            DrawText(character, {x, y}, {.font = font, .vertical = vertical});
        },
        [&] {
            if (timedWork != Queue) hardware::Flush();
        });
    EndFonts();
    EndGraphics();
    EndWindow();
}

}  // namespace

int main(int argc, char** argv) {
    KeepFreedMemory();
    bench::UseOneCore();
    const auto add = [](const char* name, auto run) {
        benchmark::RegisterBenchmark(name, run)->UseManualTime()->Iterations(30);  // the untimed present is slow
    };
    add("400 outlined characters/Dear ImGui", DrawWithImGui);
    add("400 outlined characters/own", [](benchmark::State& state) { DrawOwn(state, false, Queue); });
    add("400 outlined characters/own, vertical", [](benchmark::State& state) { DrawOwn(state, true, Queue); });
    add("400 outlined characters/own with flush", [](benchmark::State& state) { DrawOwn(state, false, Flush); });
    add("400 outlined characters/own with flush, clipped",
        [](benchmark::State& state) { DrawOwn(state, false, FlushClipped); });
    return bench::RunBenchmarks(argc, argv);
}
