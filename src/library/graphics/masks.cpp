#include "graphics/masks.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "files/streams.h"
#include "graphics/state.h"
#include "image/image_file.h"
#include "window/window.h"

namespace library {

struct Mask {
    static constexpr HandleType Type = HandleType::Mask;
    BaseImage image;  // R8
};

static struct {
    BaseImage image;  // R8; 0 lets draws through
    int nested = 0;   // masked draws within each other
    bool changedWhileOff = false;
} mask;

void InitMasks() { InitHandleType<Mask>(HandleType::Mask, 32768, "Mask"); }
void TerminateMasks() {
    DeleteFullScreenMask();
    TerminateHandleType(HandleType::Mask);
}

static void SendMask(Rect changed) {
    const bool masked = graphics.settings.masked;
    if (!masked)
        mask.changedWhileOff |= !changed.IsEmpty();
    else if (std::exchange(mask.changedWhileOff, false))
        changed = mask.image.Bounds();
    if (graphics.backEnd) Do(graphics.backEnd->updateMask, masked ? &mask.image : nullptr, changed);
}

int SetMaskScreenEnabled(bool enabled) {
    if (!mask.image) return -1;
    if (graphics.settings.masked == enabled) return 0;
    graphics.settings.masked = enabled;
    SendMask({});
    return 0;
}

// Never shrinks, so that a smaller screen in between loses nothing.
static int GrowMask(Size size) {
    size = {std::max(size.width, mask.image.width), std::max(size.height, mask.image.height)};
    if (mask.image && size == Size{mask.image.width, mask.image.height}) return 0;
    BaseImage grown = MakeBaseImage(size.width, size.height, R8);
    if (!grown) return -1;
    std::memset(grown.pixels, 0, size_t(grown.pitch) * grown.height);
    if (mask.image) BltWholeBaseImage(mask.image, grown);
    mask.image = std::move(grown);
    SendMask(mask.image.Bounds());
    return 0;
}
void FitMaskToTarget() {
    if (mask.image) GrowMask(graphics.targetSize);
}

int CreateFullScreenMask() {
    WaitWhileInactive();
    if (GrowMask(graphics.screen)) return -1;
    return SetMaskScreenEnabled(true);
}
int DeleteFullScreenMask() {
    SetMaskScreenEnabled(false);
    mask.image = {};
    return 0;
}

int FillFullScreenMask(int value) {
    if (!mask.image) return -1;
    std::memset(mask.image.pixels, value ? 0xFF : 0, size_t(mask.image.pitch) * mask.image.height);
    SendMask(mask.image.Bounds());
    return 0;
}

int LoadMaskFromFile(std::string_view path) {
    const auto file = LoadWholeFile(path);
    const auto image = file ? LoadBaseImage(*file) : std::nullopt;
    if (!image) return -1;
    BaseImage values = TakeChannel(*image, 0);
    if (!values) return -1;
    const int handle = AllocateHandle(HandleType::Mask);
    if (handle >= 0) LookupHandle<Mask>(handle)->image = std::move(values);
    return handle;
}
int GetMaskSize(int handle, Size& size) {
    const Mask* data = LookupHandle<Mask>(handle);
    if (!data) return -1;
    size = {data->image.width, data->image.height};
    return 0;
}
void ReleaseAllMasks() { DeleteHandlesOfType(HandleType::Mask); }

int DrawMaskToScreen(int x, int y, int handle, int mode) {
    const Mask* data = LookupHandle<Mask>(handle);
    if (!data) return -1;
    if (!mask.image) return 0;
    Rect area = AreaAt({x, y}, {data->image.width, data->image.height});
    ClipRectToRect(area, graphics.settings.area);
    ClipRectToRect(area, mask.image.Bounds());
    if (area.IsEmpty()) return 0;
    for (int row = area.top; row < area.bottom; ++row) {
        const uint8_t* from = data->image.Row(row - y) + (area.left - x);
        uint8_t* to = mask.image.Row(row) + area.left;
        for (int i = 0; i < area.Width(); ++i)
            to[i] = mode == 0 ? to[i] & from[i] : mode == 1 ? to[i] | from[i] : mode == 2 ? from[i] : to[i];
    }
    SendMask(area);
    return 0;
}

void BeginMaskedDraw(Rect area) {
    if (!graphics.settings.masked || mask.nested++ > 0 || !graphics.backEnd) return;
    ClipRectToRect(area, graphics.settings.area);
    Do(graphics.backEnd->beginMaskedDraw, area);
}
void EndMaskedDraw(Rect area) {
    if (!graphics.settings.masked || --mask.nested > 0 || !graphics.backEnd) return;
    ClipRectToRect(area, graphics.settings.area);
    Do(graphics.backEnd->endMaskedDraw, area);
}

}  // namespace library
