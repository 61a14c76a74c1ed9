#include <vector>

#include "graphics/hardware/operations.h"
#include "graphics/hardware/painting.h"
#include "platform/window.h"
#include "window/window.h"

namespace DoRir::hardware {

static struct {
    std::shared_ptr<gpu::Texture> screen;  // as large as the game wants it, whatever the window measures
    gpu::Texture* target = nullptr;        // this, or a screen graph's
    std::shared_ptr<gpu::Texture> mask;
    bool masked = false;
    std::vector<uint8_t> pixels;  // what was read last
} state;

gpu::Texture* GetDrawTarget() { return state.target; }
gpu::Texture* GetMaskTexture() { return state.masked ? state.mask.get() : nullptr; }

static Rect PlaceAt(Point position, const Rect& area) {
    return {position.x, position.y, position.x + area.Width(), position.y + area.Height()};
}

int ResizeScreen() {
    auto screen = MakeTexture(QueryScreenSize(), gpu::Format::BGRX8);
    if (!screen) return -1;
    Flush();
    if (!state.target || state.target == state.screen.get()) state.target = screen.get();
    state.screen = std::move(screen);
    return 0;
}

void CloseScreen() { state = {}; }

int SetDrawScreen(GraphHandleData* screen) {
    state.target = screen ? TakeOwnTexture(*screen->image) : state.screen.get();
    UpdateVertexColor();
    return ChangePaint();
}

int ClearDrawScreen(const Rect* area) {
    const Color color = FromARGB(GetBackgroundColor());
    const std::array<float, 4> rgba = {color.red / 255.f, color.green / 255.f, color.blue / 255.f, color.alpha / 255.f};
    const gpu::Box box = area ? ToBox(*area) : gpu::Box{};
    ClearTarget(*state.target, rgba, area ? &box : nullptr);
    return 0;
}

// A graph's texture, or the screen that is drawn on; `x`, `y`: where the graph starts in it.
struct Source {
    gpu::Texture* texture;
    int x = 0, y = 0;
};
static Source FindSource(GraphHandleData* graph) {
    if (!graph) return {state.target};
    const GraphTexture* texture = TextureToDraw(*graph->image);
    if (!texture) return {};
    return {texture->texture.get(), int(texture->left + graph->part.left), int(texture->top + graph->part.top)};
}

int ReadDrawScreenImage(Rect area, ImageView& view, GraphHandleData* graph) {
    const Source source = FindSource(graph);
    if (!source.texture) return -1;
    Flush();
    const gpu::Format format = source.texture->desc.format;
    view.format = format == gpu::Format::R8 ? R8 : format == gpu::Format::RG8 ? RG8 : ARGB32;
    if (format == gpu::Format::BGRX8 || (graph && !graph->image->HasAlpha() && view.format.alpha.width))
        view.format = XRGB32;
    view.width = area.Width(), view.height = area.Height();
    view.pitch = view.width * view.format.bytesPerPixel;
    state.pixels.resize(size_t(view.pitch) * view.height);
    view.pixels = state.pixels.data();
    return GetDevice()->Read({source.texture}, ToBox(area, source.x, source.y), view.pixels, view.pitch) ? 0 : -1;
}

int CopyGraphRect(GraphHandleData* source, Rect area, GraphHandleData& target, Point position) {
    gpu::Texture* to = TakeOwnTexture(*target.image);
    Source from = FindSource(source);
    if (!to || !from.texture) return -1;
    gpu::Box box = ToBox(area, from.x, from.y);
    if (from.texture == to) {
        // Areas of one texture may overlap.
        const std::shared_ptr<gpu::Texture> between = MakeTexture({area.Width(), area.Height()}, to->desc.format);
        if (!between) return -1;
        const gpu::Box whole = {0, 0, area.Width(), area.Height()};
        CopyArea(*from.texture, box, *between, whole);
        KeepUntilDrawn(between);
        from.texture = between.get(), box = whole;
    }
    CopyArea(*from.texture, box, *to, ToBox(PlaceAt(position, area), int(target.part.left), int(target.part.top)));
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

}  // namespace DoRir::hardware
