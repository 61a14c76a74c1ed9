#include "library/graphics/restore.h"

#include <unordered_map>
#include <utility>

#include "library/core/log.h"
#include "library/graphics/state.h"
#include "library/window/window.h"

namespace library {

static bool keepsSources = true;
void SetSourcesKept(bool kept) {
    keepsSources = kept;
    if (kept) return;
    ForEachHandle<Texture>([](int, Texture& texture) {
        if (texture.image) texture.image->source = nullptr;
    });
}
bool AreSourcesKept() { return keepsSources && graphics.backEnd->canDetectLoss && graphics.backEnd->canDetectLoss(); }
void KeepSource(int texture, std::function<Image()> read, Point offset) {
    TextureImage& image = *LookupHandle<Texture>(texture)->image;
    image.source = std::make_shared<const PixelSource>(PixelSource{std::move(read), offset});
    image.changed = graphics.target && graphics.target->image.get() == &image;
}

// Refills an image from its source. Returns false if its previous contents could not be fully restored.
static bool Refill(const std::shared_ptr<TextureImage>& image) {
    const bool changed = std::exchange(image->changed, false);
    if (!image->source) return false;
    Image pixels = image->source->read();
    if (pixels && image->wipe) pixels = ExtractChannel(pixels, 2);
    const Point offset = image->source->offset;
    return pixels && Contains({pixels.width, pixels.height}, AreaAt(offset, image->size)) &&
           WriteWhole(image, pixels, offset) && !changed && (pixels.cubeMap || !image->cube);
}

void RestoreGraphics() {
    LogWrite("The GPU context was lost; reopening the graphics device\n");
    ForEachHandle<Texture>([](int, Texture& texture) {
        if (texture.image) graphics.backEnd->releasePixels(*texture.image);
    });
    graphics.backEnd->close();
    const DrawSettings before = std::exchange(graphics.settings, {});
    if (!OpenBackEnd()) return RequestQuit();

    std::unordered_map<const TextureImage*, bool> restored;
    ForEachHandle<Texture>([&](int, Texture& texture) {
        if (!texture.image) return;
        if (!UsesGpu() && texture.image->HasAlpha()) texture.image->renderTarget = false;  // or makePixels would fail
        const auto [image, isFirst] = restored.try_emplace(texture.image.get());
        if (isFirst) image->second = graphics.backEnd->makePixels(*texture.image) && Refill(texture.image);
        if (!image->second && texture.lostFlag) *texture.lostFlag = 1;
    });
    SendWholeMask();
    SetDrawSurface(before.screen, before.face, before.level);  // the new device has no render target yet
    RestoreDrawSettings(before);
    LogWrite("Finished restoring the textures\n");
}

}  // namespace library
