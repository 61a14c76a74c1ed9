// One table of operations for each way to draw: OpenGL 3, OpenGL 2, software. The calls of drawing.h, textures.h,
// screens.h and masks.h check handles and cut areas; what arrives here is valid. What can fail says why; the public
// call logs it.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "library/core/geometry.h"
#include "library/core/handles.h"
#include "library/core/result.h"
#include "library/graphics/drawing.h"
#include "library/graphics/letters.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/image/filter.h"
#include "library/software/memory_image.h"

namespace library {

namespace hardware {
struct DeviceImage;
}

struct PixelSource;  // restore.cpp

// Of formats that are no colours of 8 bits; 0 for those.
constexpr int CountChannels(TextureFormat format) {
    constexpr int counts[] = {0, 0, 1, 2, 1, 2, 4, 1, 2, 4, 1, 2, 4};
    return counts[size_t(format)];
}
constexpr bool HasColors(TextureFormat format) { return CountChannels(format) % 4 == 0; }
constexpr bool HasFloats(TextureFormat format) { return format >= TextureFormat::R16F; }

// The pixels behind one or more textures.
struct TextureImage {
    Size size;
    TextureFormat format = TextureFormat::ARGB8;
    bool target = false, rewritten = false, grows = false;  // TextureOptions
    bool cube = false;                                      // no draw shows it, but shaders
    int levels = 1;         // the picture itself and its smaller copies, each half as large
    bool asInFile = false;  // the next pixels may stay compressed, and bring all levels and sides with them
    int samples = 1;        // TextureOptions
    bool wipe = false;      // a wipe image: its strength is the alpha; in software drawing one byte a pixel
    int movie = -1;         // whose frames feed the image
    std::shared_ptr<const PixelSource> source;  // restore.h; null: none is kept
    bool changed = false;                       // since it had the pixels of that

    std::shared_ptr<hardware::DeviceImage> onDevice;  // where the pixels are with a hardware back end
    MemoryImage memory;                               // and in software drawing

    Size SizeOfLevel(int level) const { return {std::max(size.width >> level, 1), std::max(size.height >> level, 1)}; }
    bool HasAlpha() const { return format == TextureFormat::ARGB8 || CountChannels(format) == 4; }
    TextureImage() = default;
    TextureImage(const TextureImage&) = delete;
    ~TextureImage();  // releases the pixels and the movie
};

struct Texture {
    static constexpr HandleType Type = HandleType::Texture;
    std::shared_ptr<TextureImage> image;
    Size size;
    PointF corner;       // where it begins in its image; between pixels only when it was made so
    bool stays = false;  // TextureOptions
    int* lost = nullptr;
    // The whole pixels of the image that belong to it.
    Rect Pixels() const { return AreaAt({int(corner.x), int(corner.y)}, size); }
    ~Texture();
};

struct MeshDraw;  // mesh.h
struct SceneView;
struct Shader;
struct Surface;  // draw_3d.h

// A filter that can be done: all areas lie inside their pictures, and one that reads a second picture has it.
struct FilterJob {
    const ImageFilter& filter;
    Texture *source = nullptr, *target = nullptr, *second = nullptr;  // source, target: null for the screen
    Rect area, secondArea;
    Point position;  // of the result in the target, which may cut it; negative only for filters that resize
    bool premultiplied = false;

    Size SizeOfResult() const {  // the area of planes is one of what they make
        return TraitsOf(filter).planes ? SizeOf(area) : GetFilteredSize(filter, SizeOf(area));
    }
};

struct BackEnd {
    // Makes the device and the draw screen; false: this way doesn't work here. cardOnly: see SelectRenderer.
    bool (*open)(bool cardOnly);
    void (*close)();         // no texture is left by then
    bool (*resizeScreen)();  // GetScreenSize has changed; textures, masks and fonts stay
    bool (*sendScreen)();    // what was drawn, to the device; false: the last frame was the same. Null without one
    void (*showScreen)();
    void (*showAgain)();  // the last picture: the window has lost it, or has another size
    // What is drawn there belongs to no frame: the next one is compared with the last one as if nothing had been. Null:
    // this way has nothing to rehearse.
    void (*drawApart)(const std::function<void()>& draw) = nullptr;
    // The graphics card may be reset by the system: everything on it is gone then. Null: this way has no card.
    bool (*tellsOfLoss)();  // whether the next call would ever tell it
    bool (*isLost)();

    // Pixels.
    Result<void> (*makePixels)(TextureImage& image);  // all 0
    // Pixels in plain memory: any thread can prepare those of a picture, and makePixels leaves them as they are.
    MemoryImage (*preparePixels)(const ImageView& picture) = nullptr;
    void (*releasePixels)(TextureImage& image);
    Result<void> (*writePixels)(Texture& texture, Point at, const ImageView& image, Rect area);
    // Null in place of a texture to read: the draw screen. The view serves until the next call.
    Result<ImageView> (*readPixels)(Texture* texture, Rect area);
    // Of a side of a cube and a smaller copy of the picture. Null in software drawing, which has neither.
    Result<ImageView> (*readSurface)(TextureImage& image, int face, int level);
    Result<void> (*copyPixels)(Texture* source, Rect area, Texture& target, Point at);
    void (*clear)(Rect area);  // of what is drawn on, to transparent black, whatever the draw area
    void (*fill)(Texture& texture, Rect area, Color color);  // pixels become the colour with its alpha
    bool (*filterTexture)(const FilterJob& job);  // false: not in this way; filters.cpp does it on the processor

    // GetDrawSettings() has changed in this respect.
    void (*setScreen)(Texture* screen, int face, int level);  // null: the draw screen
    void (*setArea)();
    void (*setSecondPicture)();  // or whether every draw is masked, or the depth

    // Draws. A part counts in the pixels of its texture, and is never more than it has. The second picture lies on the
    // whole texture.
    void (*drawPlain)(Texture& texture, Ink ink, Rect part, PointF at);       // at its own size
    void (*drawPicture)(Texture& texture, Ink ink, RectF part, RectF place);  // reversed sides mirror
    void (*drawQuad)(Texture& texture, Ink ink, const Corners& corners);
    void (*drawRotated)(Texture& texture, Ink ink,
                        const Rotation& rotation);  // about its middle, with one scale for both axes
    void (*drawQuads)(Texture& texture, Ink ink, std::span<const TextureQuad> quads);
    void (*drawLetters)(const Letters& text, const Rotation& rotation, Ink ink);              // null on the device
    void (*drawPageLetters)(Texture& texture, Ink ink, std::span<const PageLetter> letters);  // null in software
    // Three corners for each. Without a texture only their colours. Null in software drawing.
    void (*drawTriangles)(Texture* texture, Ink ink, std::span<const ScreenVertex> corners);
    void (*fillAreas)(std::span<const Rect> areas, Color color, Ink ink);  // inside the draw area
    void (*fillQuad)(const Corners& corners, Color color, Ink ink);        // with soft edges; null in software drawing

    // Whatever waits of the draws above goes first. Null: nothing is seen in space.
    void (*renderMesh)(const MeshDraw& mesh, const Surface& surface, const SceneView& view) = nullptr;
    void (*clearDepth)(Rect area) = nullptr;  // of what is drawn on
    // With renderMesh there are also these.
    Result<void> (*checkShader)(const Shader& shader) = nullptr;
    int (*countTargets)() = nullptr;  // that a shader writes at once
    int (*countMatrices)() = nullptr;

    // The full-screen mask, one byte a pixel: masked draws leave alone what is not 0. It has changed in this area.
    // Null: there is none.
    void (*setMask)(const ImageView* mask, Rect changed);
};

extern const BackEnd SoftwareBackEnd;  // software/back_end.cpp
extern const BackEnd OpenGL3BackEnd;   // hardware/back_ends.cpp
extern const BackEnd OpenGL2BackEnd;   // the same

// The second picture that draws obey now; null when there is none.
inline Texture* FindSecondPicture() {
    const int texture = GetDrawSettings().second.texture;
    return texture > 0 ? LookupHandle<Texture>(texture) : nullptr;
}

// How the draw screen appears in the window.
struct Appearance {
    Rect place;
    bool smooth = false;   // scaled with colours between the pixels'
    unsigned exposed = 0;  // another number when the window has lost what it showed
    bool hidden = false;   // minimised: frames are drawn, but not shown
    bool operator==(const Appearance&) const = default;
};
Appearance GetAppearance();

}  // namespace library
