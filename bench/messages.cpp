// Game text with formatting codes: drawing 50 texts per frame, and laying out one text. Each has two lines and 48
// characters in three colours and two sizes. Measures the main thread's CPU time, up to building the batch of quads.
#include <cstdlib>

#include "clock.h"
#include "common.h"
#include "gpu.h"

#include <imgui.h>

#define QT_NO_KEYWORDS  // our code uses "slots" and similar words as identifiers
#include <QGuiApplication>
#include <QTextLayout>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "game/play/scripts/text_codes.h"
#include "game/presentation/fonts.h"
#include "game/presentation/text_state.h"
#include "game/state/game.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/library.h"
#include "library/window/window.h"
#include "platform/window.h"

namespace {

constexpr int Texts = 50, Passes = 10;  // several passes per frame, because presenting a frame evicts the caches
constexpr int Size = 20, LargeSize = 28;
constexpr const char *Face = "IPAGothic", *FontFile = "/usr/share/fonts/opentype/ipafont-gothic/ipag.ttf";

struct Run {
    const char* text;
    int color, size;
};
constexpr Run Lines[2][3] = {{{"Lantern oil: ", 0, Size}, {"1234", 1, Size}, {" of 5678 ", 0, Size}},
                             {{"灯台の明かり", 2, LargeSize}, {"が見える。", 0, Size}, {"Hurry home!", 1, Size}}};
constexpr uint32_t Colors[] = {0xFFFFFF, 0xFF5050, 0x50FF50};

void MeasureCpuTime(benchmark::State& state, const std::function<void()>& prepare, const std::function<void()>& work) {
    const auto runOnce = [&] {
        prepare();
        const double start = bench::ThreadCpuTime();
        work();
        return bench::ThreadCpuTime() - start;
    };
    runOnce();  // warm-up: rasterises the glyphs
    for (auto _ : state) state.SetIterationTime(runOnce());
}

std::string MakeFormattedText() {
    std::string text;
    for (const auto& line : Lines) {
        if (!text.empty()) text += '\n';
        for (const Run& run : line)
            text += "\\c[" + std::to_string(run.color) + "]\\f[" + std::to_string(run.size) + "]" + run.text;
    }
    return text;
}

void WithGame(const std::function<void(varn::Game&, std::string text)>& use) {
    platform::UseHiddenDisplay();
    if (!library::ChangeScreenMode({1280, 720})) std::abort();
    if (!library::StartLibrary()) std::abort();
    library::SetRunsInBackground(true);
    library::SetRenderTarget(library::BackScreen);
    auto game = std::make_unique<varn::Game>();
    varn::Database& system = game->now.system;
    system.kind = varn::Database::System;
    system.tables.resize(24);
    varn::DataTable& colors = system.Edit(varn::sys::TextColors);
    colors.fields = varn::AssignFieldIndices({{"Red"}, {"Green"}, {"Blue"}});
    for (const uint32_t color : Colors)
        colors.entries.push_back({.numbers = {int(color >> 16), int(color >> 8 & 255), int(color & 255)}});
    game->data.basic.strings[varn::BasicInfo::FontFaces] = Face;
    varn::SetupFontFaces(*game);
    use(*game, varn::ExpandEscapeCodes(*game, MakeFormattedText()));
    game = nullptr;
    library::EndLibrary();
}

void DrawOwn(benchmark::State& state) {
    WithGame([&](varn::Game& game, const std::string& expandedText) {
        std::vector<varn::TextState> texts(Texts);
        for (int i = 0; i < Texts; ++i) {
            texts[i].position = {float(i % 4 * 320), float(i / 4 * 52)};
            texts[i].SetText(expandedText, true);
        }
        int frame = 0;
        MeasureCpuTime(
            state,
            [&] {
                library::PresentFrame();
                library::ClearScreen();
                library::DrawBox({0, 0, 1, 1}, library::FromARGB(uint32_t(++frame)));  // identical frames are skipped
            },
            [&] {
                for (int pass = 0; pass < Passes; ++pass)
                    for (varn::TextState& text : texts) {
                        text.Type(game);
                        text.DrawText(game);
                    }
            });
    });
    bench::SetRate(state, "frames/ms", Passes * 1e-3);
}

void DrawWithImGui(benchmark::State& state) {
    ImGui::CreateContext();
    ImGui::GetIO().IniFilename = nullptr;  // don't write imgui.ini
    ImFontAtlas& fonts = *ImGui::GetIO().Fonts;
    ImFontGlyphRangesBuilder builder;
    for (const auto& line : Lines)
        for (const Run& run : line) builder.AddText(run.text);
    ImVector<ImWchar> ranges;
    builder.BuildRanges(&ranges);
    ImFont* small = fonts.AddFontFromFileTTF(FontFile, Size, nullptr, ranges.Data);
    ImFont* large = fonts.AddFontFromFileTTF(FontFile, LargeSize, nullptr, ranges.Data);
    fonts.Build();
    ImGui::GetIO().DisplaySize = {1280, 720};
    ImGui::NewFrame();
    ImDrawList list(ImGui::GetDrawListSharedData());

    struct PositionedRun {  // the layout is computed only once, as in our implementation
        const Run* run;
        ImFont* font;
        ImVec2 position;
    };
    std::vector<PositionedRun> positionedRuns;
    for (int i = 0; i < Texts; ++i)
        for (int line = 0; line < 2; ++line) {
            float x = float(i % 4 * 320);
            for (const Run& run : Lines[line]) {
                ImFont* font = run.size == Size ? small : large;
                positionedRuns.push_back({&run, font, {x, float(i / 4 * 52 + line * 26)}});
                x += font->CalcTextSizeA(float(run.size), 1e9f, 0, run.text).x;
            }
        }
    MeasureCpuTime(
        state,
        [&] {
            list._ResetForNewFrame();
            list.PushTextureID(fonts.TexID);
            list.PushClipRect({0, 0}, {1280, 720});
        },
        [&] {
            for (int pass = 0; pass < Passes; ++pass)
                for (const auto& [run, font, position] : positionedRuns)
                    list.AddText(font, float(run->size), position, Colors[run->color] | 0xFF000000, run->text);
        });
    ImGui::EndFrame();
    ImGui::DestroyContext();
    bench::SetRate(state, "frames/ms", Passes * 1e-3);
}

void LayOutOwn(benchmark::State& state) {
    WithGame([&](varn::Game& game, const std::string& expandedText) {
        MeasureCpuTime(
            state, [] {}, [&] { benchmark::DoNotOptimize(varn::MakeTextLayout(game, expandedText, false)); });
    });
    bench::SetRate(state, "texts/ms", 1e-3);
}

void LayOutWithQt(benchmark::State& state) {
    QString text;
    QList<QTextLayout::FormatRange> formats;
    for (const auto& line : Lines) {
        for (const Run& run : line) {
            const QString part = QString::fromUtf8(run.text);
            QTextCharFormat format;
            QFont font(Face);
            font.setPixelSize(run.size);
            format.setFont(font);
            format.setForeground(QColor(QRgb(Colors[run.color])));
            formats.append({int(text.size()), int(part.size()), format});
            text += part;
        }
        text += QChar::LineSeparator;
    }
    MeasureCpuTime(
        state, [] {},
        [&] {
            QTextLayout layout(text);
            layout.setFormats(formats);
            layout.beginLayout();
            for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine())
                line.setLineWidth(1e6);
            layout.endLayout();
            benchmark::DoNotOptimize(layout.boundingRect());
        });
    bench::SetRate(state, "texts/ms", 1e-3);
}

}  // namespace

int main(int argc, char** argv) {
    KeepFreedMemory();
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    QGuiApplication application(argc, argv);
    bench::UseOneCore();
    const auto add = [](const char* name, auto run) {
        benchmark::RegisterBenchmark(name, run)->UseManualTime()->Iterations(100);  // the untimed present is slow
    };
    add("draw 50 texts/Dear ImGui", DrawWithImGui);
    add("draw 50 texts/own", DrawOwn);
    add("text layout/Qt", LayOutWithQt);
    add("text layout/own", LayOutOwn);
    return bench::RunBenchmarks(argc, argv);
}
