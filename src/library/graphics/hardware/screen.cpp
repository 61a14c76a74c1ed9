#include <vector>

#include "graphics/hardware/operations.h"
#include "graphics/hardware/painting.h"
#include "platform/window.h"
#include "window/window.h"

namespace library::hardware {

static struct {
    std::shared_ptr<gpu::Texture> screen;  // as large as the game wants it, whatever the window measures
    gpu::Texture* target = nullptr;        // this, or a screen graph's
    Rect part;                             // of the target: all that is drawn on
    std::shared_ptr<gpu::Texture> mask;
    bool masked = false;
    std::vector<uint8_t> pixels;  // what was read last
} state;

gpu::Texture* GetDrawTarget() { return state.target; }
Point GetDrawCorner() { return {state.part.left, state.part.top}; }
gpu::Texture* GetMaskTexture() { return state.masked ? state.mask.get() : nullptr; }

int ResizeScreen() {
    auto screen = MakeTexture(QueryScreenSize(), gpu::Format::BGRX8);
    if (!screen) return -1;
    Flush();
    if (!state.target || state.target == state.screen.get()) {
        state.target = screen.get();
        state.part = AreaAt({}, QueryScreenSize());
    }
    state.screen = std::move(screen);
    return 0;
}

void CloseScreen() { state = {}; }

int SetDrawScreen(Graph* screen) {
    state.target = screen ? TakeOwnTexture(*screen->image) : state.screen.get();
    state.part = screen ? screen->Pixels() : AreaAt({}, QueryScreenSize());
    UpdateVertexColor();
    return ChangePaint();
}

int ClearDrawScreen(const Rect* area) {
    const gpu::Texture& target = *state.target;
    const gpu::Box box = area ? ToBox(*area, state.part.left, state.part.top) : ToBox(state.part);
    const bool whole = box == gpu::Box{0, 0, target.desc.width, target.desc.height};
    ClearTarget(*state.target, {}, whole ? nullptr : &box);
    return 0;
}

static ImageView ViewRead(Size size, GraphFormat format) {
    ImageView view = {.format = format == GraphFormat::R8      ? R8
                                : format == GraphFormat::RG8   ? RG8
                                : format == GraphFormat::ARGB8 ? ARGB32
                                                               : XRGB32,
                      .width = size.width,
                      .height = size.height};
    view.pitch = view.width * view.format.bytesPerPixel;
    state.pixels.resize(size_t(view.pitch) * view.height);
    view.pixels = state.pixels.data();
    return view;
}

// The area of the image, into the view.
static bool Read(GraphImage& image, const Rect& area, const ImageView& view) {
    for (const Piece& piece : image.texture->pieces) {
        Rect part = area;
        ClipRectToRect(part, piece.area);
        if (part.IsEmpty()) continue;
        const auto moved = [&part](const Rect& from) -> Rect {
            return {part.left - from.left, part.top - from.top, part.right - from.left, part.bottom - from.top};
        };
        if (!Read(*piece.image, moved(piece.held), view.Part(moved(area)))) return false;
    }
    if (IsInPieces(image)) return true;
    const GraphTexture* texture = TextureToDraw(image);
    return texture && GetDevice()->Read({texture->texture.get()}, ToBox(area, int(texture->left), int(texture->top)),
                                        view.pixels, view.pitch);
}

int ReadDrawScreenImage(Rect area, ImageView& view, Graph* graph) {
    Flush();
    view = ViewRead(SizeOf(area), graph ? graph->image->format : GraphFormat::XRGB8);
    if (!graph) return GetDevice()->Read({state.screen.get()}, ToBox(area), view.pixels, view.pitch) ? 0 : -1;
    const Rect pixels = graph->Pixels();
    const Rect part = AreaAt({area.left + pixels.left, area.top + pixels.top}, SizeOf(area));
    return Read(*graph->image, part, view) ? 0 : -1;
}

int CopyGraphRect(Graph* source, Rect area, Graph& target, Point position) {
    if (IsInPieces(*target.image) || (source && IsInPieces(*source->image))) {
        ImageView pixels;
        if (ReadDrawScreenImage(area, pixels, source)) return -1;
        return BlitImageToGraphTexture(pixels, pixels.Bounds(), target, position);
    }
    gpu::Texture* to = TakeOwnTexture(*target.image);
    const GraphTexture* texture = source ? TextureToDraw(*source->image) : nullptr;
    if (!to || (source && !texture)) return -1;
    gpu::Texture* from = source ? texture->texture.get() : state.screen.get();
    const Rect pixels = source ? source->Pixels() : Rect{}, targetPixels = target.Pixels();
    const gpu::Box box =
        source ? ToBox(area, int(texture->left) + pixels.left, int(texture->top) + pixels.top) : ToBox(area);
    const gpu::Box place = ToBox(AreaAt(position, SizeOf(area)), targetPixels.left, targetPixels.top);
    if (from != to) return CopyArea(*from, box, *to, place), 0;
    // Areas of one texture may overlap.
    const Size size = SizeOf(area);
    const std::shared_ptr<gpu::Texture> between = MakeTexture(size, to->desc.format);
    if (!between) return -1;
    const gpu::Box whole = {0, 0, size.width, size.height};
    CopyArea(*from, box, *between, whole);
    CopyArea(*between, whole, *to, place);
    KeepUntilDrawn(between, size);
    return 0;
}

int UpdateMask(const ImageView* mask, Rect changed) {
    state.masked = mask != nullptr;
    if (mask) {
        if (!state.mask || state.mask->desc.width != mask->width || state.mask->desc.height != mask->height) {
            Flush();
            state.mask = MakeTexture({mask->width, mask->height}, gpu::Format::R8);
            if (!state.mask) return -1;
            changed = mask->Bounds();
        }
        if (!changed.IsEmpty()) {
            BeforeTextureChange(state.mask.get());
            GetDevice()->Update({state.mask.get()}, ToBox(changed), mask->At(changed.left, changed.top), mask->pitch);
        }
    }
    return ChangePaint();
}

int FlipScreen() {
    ShowFrame(*state.screen, GetAppearance());
    return 0;
}
int RefreshWindow() {
    ShowAgain(*state.screen, GetAppearance());
    return 0;
}

}  // namespace library::hardware
