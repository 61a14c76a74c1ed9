#include <utility>
#include <vector>

#include "library/core/log.h"
#include "library/graphics/hardware/batch.h"
#include "library/graphics/hardware/operations.h"
#include "library/graphics/mesh.h"
#include "library/graphics/state.h"
#include "library/window/window.h"
#include "platform/window.h"

namespace library::hardware {

static struct {
    std::shared_ptr<gpu::Texture> screen;   // has the game's resolution, regardless of the window size
    gpu::Surface target;                    // `screen` or an image's texture
    gpu::Texture* resolveTarget = nullptr;  // the texture that a multisampled target is resolved into, otherwise null
    Rect part;                              // the area of `target` that is rendered to
    std::shared_ptr<gpu::Texture> mask;
    std::vector<uint8_t> pixels;  // result of the most recent read
} state;

const gpu::Surface& GetDrawTarget() { return state.target; }
gpu::Texture* GetScreenTexture() { return state.screen.get(); }
bool IsDrawnOn(const gpu::Texture* texture) {
    return texture == state.target.texture || texture == state.resolveTarget;
}
Point GetDrawOrigin() { return {state.part.left, state.part.top}; }
gpu::Texture* GetMaskTexture() { return state.mask.get(); }

bool ResizeScreen() {
    using enum gpu::Format;
    const bool is16Bit = GetScreenColorDepth() == 16 && GetDevice()->FormatSupport(B5G6R5) & gpu::Target;
    auto screen = MakeDeviceTexture(GetScreenSize(), is16Bit ? B5G6R5 : BGRX8);
    if (!screen) return false;
    Flush();
    if (!state.target.texture || state.target.texture == state.screen.get()) {
        state.target = {screen.get()};
        state.part = AreaAt({}, GetScreenSize());
    }
    state.screen = std::move(screen);
    return true;
}

bool Open(bool old, bool gpuOnly) {
    if (!OpenDeviceState(gpu::OpenDevice(*GetMainWindow(), old))) return false;
    const bool rejected = gpuOnly && GetDevice()->IsSoftwareDriver();
    // Try the longest shader program. A GPU that can't link it would fail to draw some images.
    const bool drawsAll = !old || FindProgram("draw", "MIXED WIPE MASKED VERTEX_INK");
    if (rejected) LogFormat("The graphics device %s was rejected: it is a software OpenGL driver", GetDevice()->Name());
    if (rejected || !drawsAll || !GetFlatTexture(nullptr).texture || !ResizeScreen()) {
        Close();
        return false;
    }
    LogFormat("Graphics Device:%s", GetDevice()->Name());
    return true;
}

void Close() {
    ReleaseFrames();
    ReleasePrograms();
    Release3D();
    state = {};
    ReleaseFilterTextures();
    ReleaseAtlases();
    CloseDeviceState();
}

void SetRenderTarget(Texture* texture, int face, int level) {
    const auto copy = [](gpu::Texture* from, gpu::Texture* to) {
        const Rect whole = {0, 0, to->desc.width, to->desc.height};
        CopyArea(*from, whole, {to}, whole);
    };
    if (state.resolveTarget) copy(state.target.texture, std::exchange(state.resolveTarget, nullptr));
    state.target = {texture ? GetDedicatedTexture(*texture->image) : state.screen.get(), face, level};
    if (gpu::Texture* multisampled = texture && !level ? texture->image->onDevice->multisampled.get() : nullptr) {
        state.resolveTarget = std::exchange(state.target.texture, multisampled);
        copy(state.resolveTarget, multisampled);
    }
    state.part = !texture ? AreaAt({}, GetScreenSize())
                 : level  ? AreaAt({}, texture->image->SizeOfLevel(level))
                          : texture->AreaInImage();
    batch.End();
}
void SetArea() { batch.area = GetDrawSettings().area; }
void UpdateDrawSettings() { batch.End(); }

bool CanDetectLoss() { return GetDevice()->CanDetectLoss(); }
bool IsLost() { return GetDevice()->IsLost(); }

void Clear(Rect area) {
    const Rect box = Moved(area, state.part.left, state.part.top);
    const auto clear = [&box](const gpu::Surface& target) {
        ClearTarget(target, {}, box == AreaAt({}, GetSurfaceSize(target)) ? nullptr : &box);
    };
    clear(state.target);
    for (const auto& [texture, face, level] : FindExtraTargets())
        if (texture) clear({GetDedicatedTexture(*texture->image), face, level});
}
void Fill(Texture& texture, Rect area, Color color) {
    FillImage(*texture.image, Moved(area, texture.AreaInImage().left, texture.AreaInImage().top), color);
}

static ImageView PrepareReadBuffer(Size size, const ColorFormat& format) {
    ImageView view = {.format = format, .width = size.width, .height = size.height};
    view.pitch = view.width * view.format.bytesPerPixel;
    state.pixels.resize(size_t(view.pitch) * view.height);
    view.pixels = state.pixels.data();
    return view;
}

// Reads an area of the image into `view`.
static bool Read(TextureImage& image, const Rect& area, const ImageView& view) {
    for (const Piece& piece : image.onDevice->pieces) {
        Rect part = area;
        ClipRectToRect(part, piece.area);
        if (part.IsEmpty()) continue;
        const auto moved = [&part](const Rect& from) -> Rect {
            return {part.left - from.left, part.top - from.top, part.right - from.left, part.bottom - from.top};
        };
        if (!Read(*piece.image, moved(piece.stored), view.Part(moved(area)))) return false;
    }
    if (IsInPieces(image)) return true;
    const DeviceImage* onDevice = ImageToRead(image);
    return onDevice && GetDevice()->Read({onDevice->texture.get()},
                                         Moved(area, int(onDevice->left), int(onDevice->top)), view.pixels, view.pitch);
}

Result<ImageView> ReadPixels(Texture* texture, Rect area) {
    Flush();
    const ImageView view = PrepareReadBuffer(
        SizeOf(area), texture ? GetPixelFormat(*texture->image) : GetPixelFormat(state.screen->desc.format));
    const Rect imageArea = texture ? texture->AreaInImage() : Rect{};
    const Rect part = AreaAt({area.left + imageArea.left, area.top + imageArea.top}, SizeOf(area));
    const bool read = texture ? Read(*texture->image, part, view)
                              : GetDevice()->Read({state.screen.get()}, area, view.pixels, view.pitch);
    return read ? Result<ImageView>(view) : Error{"Cannot read the pixels from the GPU"};
}

Result<ImageView> ReadSurface(TextureImage& image, int face, int level) {
    Flush();
    gpu::Texture* texture = GetDedicatedTexture(image);
    if (level) UpdateMipmaps(texture);
    const Size size = image.SizeOfLevel(level);
    const ImageView view = PrepareReadBuffer(size, GetPixelFormat(image));
    const bool read = texture && GetDevice()->Read({texture, face, level}, AreaAt({}, size), view.pixels, view.pitch);
    return read ? Result<ImageView>(view) : Error{"Cannot read the pixels from the GPU"};
}

Result<void> CopyPixels(Texture* source, Rect area, Texture& target, Point at) {
    const auto copyThroughMemory = [&]() -> Result<void> {
        const auto pixels = ReadPixels(source, area);
        return pixels ? WritePixels(target, at, *pixels, pixels->Bounds()) : pixels.GetError();
    };
    if (IsInPieces(*target.image) || (source && IsInPieces(*source->image))) return copyThroughMemory();
    static const Error noMemory = {"Not enough GPU memory for the image"};
    gpu::Texture* to = GetDedicatedTexture(*target.image);
    const DeviceImage* onDevice = source ? ImageToRead(*source->image) : nullptr;
    if (!to || (source && !onDevice)) return noMemory;
    gpu::Texture* from = source ? onDevice->texture.get() : state.screen.get();
    if (!CanBeDrawnOn(*from) || !CanBeDrawnOn(*to)) return copyThroughMemory();  // the GPU can't copy such formats
    const Rect imageArea = source ? source->AreaInImage() : Rect{}, targetArea = target.AreaInImage();
    const Rect box =
        source ? Moved(area, int(onDevice->left) + imageArea.left, int(onDevice->top) + imageArea.top) : area;
    const Rect destination = Moved(AreaAt(at, SizeOf(area)), targetArea.left, targetArea.top);
    if (from != to) return CopyArea(*from, box, {to}, destination), Result<void>();
    // Two areas of the same texture may overlap, so copy through a temporary texture.
    const Size size = SizeOf(area);
    const std::shared_ptr<gpu::Texture> temporary = MakeDeviceTexture(size, to->desc.format);
    if (!temporary) return noMemory;
    const Rect whole = {0, 0, size.width, size.height};
    CopyArea(*from, box, {temporary.get()}, whole);
    CopyArea(*temporary, whole, {to}, destination);
    KeepUntilDrawn(temporary, size);
    return {};
}

void SetMask(const ImageView* mask, Rect changed) {
    batch.End();
    const gpu::TextureDesc old = state.mask ? state.mask->desc : gpu::TextureDesc{};
    if (!mask || old.width != mask->width || old.height != mask->height) {
        if (state.mask) KeepUntilDrawn(std::exchange(state.mask, nullptr), {old.width, old.height});
        if (!mask) return;
        state.mask = MakeDeviceTexture({mask->width, mask->height}, gpu::Format::R8);
        changed = mask->Bounds();
    }
    if (!state.mask || changed.IsEmpty()) return;
    BeforeTextureChange(state.mask.get());
    GetDevice()->Upload({state.mask.get()}, changed, mask->At(changed.left, changed.top), mask->pitch);
}

bool SubmitScreen() { return SubmitFrame(GetAppearance()); }
void ShowScreen() { ShowFrame(*state.screen, GetAppearance()); }
void ShowAgain() { hardware::ShowAgain(*state.screen, GetAppearance()); }

}  // namespace library::hardware
