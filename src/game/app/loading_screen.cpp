#include "game/app/loading_screen.h"

#include "game/data/game_data.h"
#include "game/data/paths.h"
#include "game/data/text.h"
#include "game/state/report.h"
#include "library/core/clock.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/image/image_file.h"
#include "library/window/window.h"

namespace varn {
namespace {

constexpr std::string_view Light = "<LIGHT>";  // in the gauge's file name, selects additive blending
constexpr int FrameMs = 16, MissingMs = 1500;  // duration of a fade step, and of the missing file message

LoadingImages::File Read(const GameData& data, std::string_view name) {
    if (name.empty()) return {};
    LoadingImages::File file;
    const std::string path = DataPath(data.folder, ReplaceAll(name, Light, ""));
    if (auto image = library::LoadImage(path)) file.image = *std::move(image);
    if (!file.image) file.missing = name;
    return file;
}

void CoverScreen(int opacity) {
    const library::Size screen = library::GetScreenSize();
    library::DrawBox({0, 0, screen.width, screen.height}, {0, 0, 0}, {.opacity = opacity});
}

std::string FillTitle(const BasicInfo& basic, std::string_view form) {
    return ReplaceAll(ReplaceAll(form, "<TITLE>", basic.strings[BasicInfo::Title]), "<TITLE_PLUS>",
                      basic.strings[BasicInfo::TitleSuffix]);
}

}  // namespace

LoadingImages::LoadingImages(const GameData& data)
    : background(Read(data, data.basic.strings[BasicInfo::LoadingImage])),
      gauge(Read(data, data.basic.strings[BasicInfo::LoadingGauge])) {}

void LoadingScreen::Open(const LoadingImages& images) {
    next = library::GetMillisecondTime();
    std::string missing;
    const auto makeTexture = [&](const LoadingImages::File& file) {
        if (!file.missing.empty()) missing += Localize("Cannot find  %s", file.missing) + "\n\n";
        return library::OwnedHandle(file.image ? library::MakeTexture(*file.image).ValueOr(-1) : -1);
    };
    background = makeTexture(images.background);
    gauge = makeTexture(images.gauge);
    if (missing.empty()) return;
    library::SetDefaultFontSize(14);
    library::DrawText(missing, {10, 120});
    library::PresentFrame();
    library::WaitMilliseconds(MissingMs);
}

void LoadingScreen::Close() {
    background = {};
    gauge = {};
}

void LoadingScreen::Show(int progress, int darkness) {
    const BasicInfo& basic = data.basic;
    library::ClearScreen();
    if (const auto size = library::GetTextureSize(background))
        library::DrawStretched(background, {0, 0, size->width * scale, size->height * scale});
    if (const auto size = library::GetTextureSize(gauge)) {
        const bool additive = basic.strings[BasicInfo::LoadingGauge].find(Light) != std::string::npos;
        const int filled = size->width * progress / 100;
        const int x = basic.gaugeX * scale, y = basic.gaugeY * scale;
        library::DrawPartStretched(gauge, {0, 0, filled, size->height},
                                   {x, y, x + filled * scale, y + size->height * scale},
                                   {.blend = additive ? library::Blend::Add : library::Blend::Mix});
    }
    if (darkness > 0) CoverScreen(darkness * 255 / 100);
    library::PresentFrame();
}

void LoadingScreen::FadeIn(std::initializer_list<int> darkness) {
    Fade(data.basic.settings[BasicInfo::LoadingFades] & 1, 0, darkness);
}

void LoadingScreen::FadeOut(std::initializer_list<int> darkness) {
    Fade(data.basic.settings[BasicInfo::LoadingFades] & 2, 100, darkness);
}

void LoadingScreen::Fade(bool enabled, int progress, std::initializer_list<int> darkness) {
    const bool hasImages = background >= 0 || gauge >= 0;
    if (!enabled || !hasImages) return Show(progress);
    // Count the time spent loading since the last fade towards this one, but leave enough for the fade to be visible.
    constexpr int maxDelay = 2 * FrameMs;
    const int64_t now = library::GetMillisecondTime();
    if (now - next > maxDelay) next = now - maxDelay;
    const auto timeUntil = [](int64_t moment) {
        return int(std::max<int64_t>(moment - library::GetMillisecondTime(), 0));
    };
    const int64_t end = next + FrameMs * int64_t(darkness.size());
    for (const int step : darkness) {
        Show(progress, step);
        next += FrameMs;
        // Shader warm-up may delay a step, but not the end of the fade.
        while (timeUntil(next) && library::WarmUpDraw(timeUntil(end))) {
        }
        library::WaitMilliseconds(timeUntil(next));
    }
}

std::string GameWindowTitle(const BasicInfo& basic) {
    const std::string& custom = basic.strings[BasicInfo::TitleTemplate];
    return FillTitle(
        basic, custom.empty() ? Localize("<TITLE><TITLE_PLUS>          F4:Change Display / F8:Change Info") : custom);
}

void ShowStartTitle(const BasicInfo& basic, int step) {
    constexpr int cells = 4;
    std::string title;
    if (step < 0) {
        title = GameWindowTitle(basic);
    } else {
        title = basic.customTitle ? FillTitle(basic, basic.strings[BasicInfo::LoadingTemplate])
                                  : Localize("Starting up. Initializing.") + " <GUAGE>";
        std::string gauge;
        for (int cell = 0; cell < cells; ++cell) gauge += Localize(cell < step ? Text("/") : Text("|"));
        title = ReplaceAll(title, "<GUAGE>", gauge);
    }
    library::SetMainWindowTitle(title);
    library::PumpMessages();
}

}  // namespace varn
