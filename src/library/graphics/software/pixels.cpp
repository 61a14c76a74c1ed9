// Pixel storage, pixel access and filters for textures and the screen.
#include <algorithm>
#include <utility>

#include "library/graphics/software/state.h"

namespace library::software {

bool MakeEmpty(MemoryImage& image, Size size, PixelKind kind, bool alpha) {
    MemoryImage made;
    if (!SetupPixels(made, size.width, size.height, kind, alpha)) return false;
    made.data->hasKeyColor = alpha;  // without alpha, no colour is transparent
    FillPixels(made, made.Bounds(), 0);
    image = std::move(made);
    return true;
}

MemoryImage GetScratchImage(MemoryImage& scratch, Size size, bool alpha, PixelKind kind) {
    const bool isOther = scratch.data && scratch.data->pixelKind != kind;
    if (scratch.width < size.width || scratch.height < size.height || isOther)
        if (!MakeEmpty(scratch, {std::max(scratch.width, size.width), std::max(scratch.height, size.height)}, kind,
                       alpha))
            return {};
    return BorrowPart(scratch, AreaAt({}, size));
}

static const Error NoMemory = {"Not enough memory for the image"};

MemoryImage PreparePixels(const ImageView& image) {
    const bool alpha = image.format.HasAlpha();
    MemoryImage made;
    if (!SetupPixels(made, image.width, image.height, PixelKind::XRGB32, alpha)) return {};
    made.data->hasKeyColor = alpha;
    return Transfer(image, image.Bounds(), made, {}) ? made : MemoryImage();
}
Result<void> MakePixels(TextureImage& image) {
    if (image.memory.data && image.format != TextureFormat::R5G6B5) return {};
    if (image.renderTarget && image.HasAlpha())
        return Error{"In the software renderer a render target can't have alpha: use TextureFormat::XRGB8"};
    if (image.format >= TextureFormat::R16)
        image.format = image.HasAlpha() ? TextureFormat::ARGB8 : TextureFormat::XRGB8;
    const PixelKind kind = image.format == TextureFormat::R8       ? PixelKind::Byte
                           : image.format == TextureFormat::RG8    ? PixelKind::TwoBytes
                           : image.format == TextureFormat::R5G6B5 ? PixelKind::R5G6B5
                                                                   : PixelKind::XRGB32;
    const MemoryImage prepared = std::exchange(image.memory, {});  // PreparePixels always uses 32 bits per pixel
    if (!MakeEmpty(image.memory, image.size, kind, image.HasAlpha())) return NoMemory;
    if (prepared.data) CopyRect(image.memory, prepared, prepared.Bounds(), {});
    return {};
}
void ReleasePixels(TextureImage& image) { image.memory = {}; }

static ImageView ViewPixels(const Texture* texture, Rect area) {
    ImageView view = ViewOf(BorrowPart(texture ? PixelsOf(*texture) : state.screen, area));
    // MemoryImage treats these pixels as a single value for all channels, so set the real format.
    if (texture && texture->image->format == TextureFormat::R8) view.format = R8;
    if (texture && texture->image->format == TextureFormat::RG8) view.format = RG8;
    return view;
}
ImageView ViewPixels(const Texture& texture) {
    return ViewPixels(&texture, {0, 0, texture.size.width, texture.size.height});
}
Result<ImageView> ReadPixels(Texture* texture, Rect area) { return ViewPixels(texture, area); }

Result<void> WritePixels(Texture& texture, Point at, const ImageView& image, Rect area) {
    if (image.format.blockType) {
        Image pixels = MakeImage(image.width, image.height, ARGB32);
        if (!pixels || !CopyImage(image, pixels)) return NoMemory;
        return WritePixels(texture, at, pixels, area);
    }
    MemoryImage target = PixelsOf(texture);
    ImageView pixels = ViewPixels(texture);
    const bool written = texture.image->format == TextureFormat::RG8 ? CopyArea(image, area, pixels, at)
                                                                     : Transfer(image, area, target, at);
    return written ? Result<void>() : Error{"The image's pixel format can't be written to this texture"};
}

Result<void> CopyPixels(Texture* source, Rect area, Texture& target, Point at) {
    const MemoryImage from = BorrowPart(source ? PixelsOf(*source) : state.screen, area);
    MemoryImage to = PixelsOf(target);
    // Areas of the same image may overlap.
    const bool same = from.data.get() == to.data.get();
    const Image copy = same ? CloneImage(ViewOf(from)) : Image();
    if (same && !copy) return NoMemory;
    same ? Transfer(copy, copy.Bounds(), to, at) : CopyRect(to, from, from.Bounds(), at);
    return {};
}

void Clear(Rect area) { FillPixels(*state.target, area, 0); }
void Fill(Texture& texture, Rect area, Color color) {
    MemoryImage image = PixelsOf(texture);
    FillPixels(image, area, ToStored(image, color));
}

bool FilterTexture(const FilterJob& job) {
    const auto [x, y] = job.position;
    const bool planes = TraitsOf(job.filter).planes;
    if (x < 0 || y < 0 || (planes && (job.area.left || job.area.top))) return false;
    Rect destination = AreaAt(job.position, job.SizeOfResult());
    ClipRectToRect(destination, AreaAt({}, job.target ? job.target->size : GetScreenSize()));
    const ImageView source = ViewPixels(job.source, planes ? WholeOf(*job.source) : job.area);
    const ImageView second = job.second ? ViewPixels(job.second, job.secondArea) : ImageView();
    ImageView target = ViewPixels(job.target, destination);
    return bool(FilterImage(source, target, job.filter, job.second ? &second : nullptr, job.premultiplied));
}

}  // namespace library::software
