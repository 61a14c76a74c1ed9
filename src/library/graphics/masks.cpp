#include "library/graphics/masks.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

#include "library/core/loads.h"
#include "library/core/log.h"
#include "library/graphics/state.h"
#include "library/image/image_file.h"
#include "library/window/window.h"

namespace library {

struct Mask {
    static constexpr HandleType Type = HandleType::Mask;
    Image image;  // R8; 0 means not covered
};

static Image screenMask;  // same format as Mask::image

static void SendMask(Rect changed) {
    if (graphics.backEnd) graphics.backEnd->setMask(screenMask ? &screenMask : nullptr, changed);
}

void SendWholeMask() { SendMask(screenMask.Bounds()); }

void StartMasks() { StartHandles<Mask>(32768, "Mask"); }
void EndMasks() {
    DeleteScreenMask();
    EndHandles(HandleType::Mask);
}

// The mask never shrinks, so switching to a smaller render target and back loses nothing.
static bool GrowMask(Size size) {
    size = {std::max(size.width, screenMask.width), std::max(size.height, screenMask.height)};
    if (screenMask && size == Size{screenMask.width, screenMask.height}) return true;
    Image grown = MakeImage(size.width, size.height, R8);
    if (!grown) return false;
    std::memset(grown.pixels, 0, size_t(grown.pitch) * grown.height);
    if (screenMask) CopyImage(screenMask, grown);
    screenMask = std::move(grown);
    SendMask(screenMask.Bounds());
    return true;
}
void FitMaskToTarget() {
    if (screenMask) GrowMask(graphics.targetSize);
}

Result<void> MakeScreenMask() {
    WaitWhileInactive();
    if (!GrowMask(graphics.screen) || !GrowMask(graphics.targetSize))
        return Report({"Not enough memory for the full-screen mask"});
    SetMasked(true);
    return {};
}
void DeleteScreenMask() {
    SetMasked(false);
    screenMask = {};
    SendMask({});
}

void FillScreenMask(bool covered) {
    if (!screenMask) return;
    std::memset(screenMask.pixels, covered ? 0xFF : 0, size_t(screenMask.pitch) * screenMask.height);
    SendMask(screenMask.Bounds());
}

Result<int> LoadMask(std::string_view path, const ImageOptions& options) {
    const int mask = AllocateHandle(HandleType::Mask);
    if (mask < 0) return GetHandleError(HandleType::Mask);
    ImageOptions maskOptions = options;
    maskOptions.alphaImage = {};  // unused for masks, and may be dangling by the time the file is read
    const auto read = [maskOptions, path = std::string(path)]() -> Result<Image> {
        const auto image = LoadImage(path, maskOptions);
        if (!image) return image.GetError();
        Image values = ExtractChannel(*image, 0);
        return values ? Result<Image>(std::move(values)) : Error{"Not enough memory for the mask"};
    };
    const auto keep = [mask](Result<Image> values) -> Result<void> {
        if (!values) return values.GetError();
        LookupHandle<Mask>(mask)->image = *std::move(values);
        return {};
    };
    const auto loaded = Load({{mask}, std::string(path)}, read, keep);
    if (!loaded) return loaded.GetError();
    return mask;
}
std::optional<Size> GetMaskSize(int mask) {
    const Mask* data = LookupHandle<Mask>(mask);
    return data ? std::optional(Size{data->image.width, data->image.height}) : std::nullopt;
}
void ReleaseAllMasks() { DeleteHandlesOfType(HandleType::Mask); }

void DrawMask(int mask, Point at, MaskMode mode) {
    const Mask* data = LookupHandle<Mask>(mask);
    if (!data || !screenMask) return;
    Rect area = AreaAt(at, {data->image.width, data->image.height});
    ClipRectToRect(area, graphics.settings.area);
    ClipRectToRect(area, screenMask.Bounds());
    if (area.IsEmpty()) return;
    for (int row = area.top; row < area.bottom; ++row) {
        const uint8_t* from = data->image.Row(row - at.y) + (area.left - at.x);
        uint8_t* to = screenMask.Row(row) + area.left;
        for (int i = 0; i < area.Width(); ++i)  // every grey covers, so Both can't be a bitwise AND
            to[i] = mode == MaskMode::Both     ? (from[i] ? to[i] : 0)
                    : mode == MaskMode::Either ? to[i] | from[i]
                                               : from[i];
    }
    SendMask(area);
}

}  // namespace library
