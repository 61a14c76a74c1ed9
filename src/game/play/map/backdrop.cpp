#include "game/play/map/backdrop.h"

#include "game/data/error_report.h"
#include "game/data/text.h"
#include "game/messages/messages.h"
#include "game/play/map/map_view.h"
#include "game/presentation/images.h"
#include "game/state/game.h"
#include "library/core/log.h"
#include "library/graphics/drawing.h"

namespace varn {

void SetBackdrop(const Game& game, BackdropSettings& backdrop, int number) {
    const Database& system = game.now.system;
    backdrop.number = number;
    if (number == -2) return;  // keep the image that the settings already name
    backdrop.image.clear();
    if (number < 0) return;
    backdrop.image = GetText(system, sys::BackdropImage.Of(number));
    backdrop.driftX = GetNumber(system, sys::BackdropX.Of(number));
    backdrop.driftY = GetNumber(system, sys::BackdropY.Of(number));
    if (HasField(system, sys::BackdropFollow)) backdrop.followRate = GetNumber(system, sys::BackdropFollow.Of(number));
}

void ParseBackdrop(BackdropSettings& backdrop, std::string_view text) {
    const auto lines = Lines(text);
    backdrop.image = lines.empty() ? std::string_view() : lines[0];
    backdrop.number = backdrop.image.empty() ? -1 : -2;
    if (lines.size() > 1) backdrop.driftX = ReadNumber(lines[1]);
    if (lines.size() > 2) backdrop.driftY = ReadNumber(lines[2]);
    if (lines.size() > 3) backdrop.followRate = std::clamp(ReadNumber(lines[3]), -999, 999);
}

BackdropSettings& Backdrop::Settings(Game& game) const {
    return fog ? game.state.system.fog : game.state.system.panorama;
}

void Backdrop::LoadImage(Game& game) {
    BackdropSettings& settings = Settings(game);
    const bool isMissing = !missing.empty() && settings.number == number;  // already reported
    if (isMissing && settings.image == missing) settings.image.clear();
    if (settings.number >= 0 && settings.image.empty() && !isMissing) SetBackdrop(game, settings, settings.number);
    const std::string_view wanted = settings.number == -1 ? std::string_view() : settings.image;
    if (wanted == name) return;
    // Scripts can animate a drifting backdrop by changing its file, so only a new number restarts the drift.
    const library::Point drifted = settings.number == number ? drift : library::Point();
    Reset();
    drift = {settings.driftX ? drifted.x : 0, settings.driftY ? drifted.y : 0};
    number = settings.number;
    name = wanted;
    if (name.empty()) return;
    image = LoadTexture(game, name);
    if (!image) {
        if (settings.number == -2)
            ShowErrorBox(Localize(fog ? Text("The fog was changed, but the following image does not exist!")
                                      : Text("The background was changed, but the following image does not exist!")),
                         name);
        else
            ShowErrorBox(Localize(fog ? Text("The fog was changed to image %d, but there is no image!")
                                      : Text("The background was changed to image %d, but there is no image!"),
                                  settings.number),
                         name);
        missing = std::exchange(name, {});
        settings.image.clear();
        return;
    }
    const int width = game.run.start.ViewWidth(), height = game.run.start.ViewHeight();
    const auto [ownWidth, ownHeight] = image->size;
    if (settings.number == -2 && (ownWidth < width || ownHeight < height))
        ShowErrorBox(
            Localize(fog ? Text("The new fog image is smaller than the screen! > %d x %d (minimum: %dx%d)")
                         : Text("The new background image is smaller than the screen! > %d x %d (minimum: %dx%d)"),
                     ownWidth, ownHeight, width, height),
            Localize("It cannot be displayed correctly. Please make the image at least as large as the screen."), name);
}

void Backdrop::Reload(Game& game) {
    if (!name.empty()) image = LoadTexture(game, name);
    if (missing.empty() || !LoadTexture(game, missing)) return;
    if (BackdropSettings& settings = Settings(game); settings.number == number && settings.image.empty())
        settings.image = missing;
    missing.clear();
}

void Backdrop::UpdateScroll(Game& game) {
    LoadImage(game);
    if (!image) return;
    const BackdropSettings& settings = Settings(game);
    const int frameStep = game.run.start.frameStep;
    const auto scroll = [&](int& offset, int speed, int pixels) {
        const int size = 8 * pixels;
        offset = Wrap(offset + int((fog ? speed / frameStep : int64_t{speed} * frameStep) % size), size);
    };
    scroll(drift.x, settings.driftX, image->size.width);
    scroll(drift.y, settings.driftY, image->size.height);
}

void Backdrop::Draw(Game& game, library::Ink ink) {
    LoadImage(game);
    if (!image) return;
    const BackdropSettings& settings = Settings(game);
    constexpr library::Blend blends[] = {library::Blend::Mix, library::Blend::Add, library::Blend::Subtract,
                                         library::Blend::Multiply};
    if (fog) {
        ink.blend = blends[std::clamp(settings.blend, 0, 3)];
        ink.opacity = settings.opacity;
    } else {
        ink.opaque = true;
        ink.masked = false;
    }
    const ViewScale scale(game);
    const auto [width, height] = image->size;
    const auto screenStart = [&](int offset, int pixels, const MapAxis& axis) {  // returns a screen coordinate
        const int size = 8 * pixels, follow = settings.followRate ? -2 * axis.viewPosition / settings.followRate : 0;
        return Wrap(offset + follow % size + axis.shakePixels, size) / 8;
    };
    // Zooming can reveal areas beyond the edges of the screen.
    const library::Rect area = scale.percent != 100 ? VisibleArea(game) : library::Rect{0, 0, width, height};
    const int x = area.left - Wrap(area.left - screenStart(drift.x, width, game.state.map.x), width);
    const int y = area.top - Wrap(area.top - screenStart(drift.y, height, game.state.map.y), height);
    for (int left = x; left < area.right; left += width)
        for (int top = y; top < area.bottom; top += height)
            scale.Draw(*image, {0, 0}, image->size, {left, top, left + width, top + height}, ink);
}

}  // namespace varn
