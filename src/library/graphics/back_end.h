// The table of operations that each renderer (OpenGL 3, OpenGL 2, software) implements. The functions in drawing.h,
// textures.h, screens.h and masks.h validate handles and clip areas, so the arguments here are always valid. An
// operation that fails returns the reason, and the public function logs it.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "library/core/geometry.h"
#include "library/core/handles.h"
#include "library/core/matrix.h"
#include "library/core/result.h"
#include "library/graphics/drawing.h"
#include "library/graphics/glyph_drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/image/filter.h"
#include "library/software/memory_image.h"

namespace library {

namespace hardware {
struct DeviceImage;
}

struct PixelSource;  // restore.h

// Returns the number of channels, or 0 for ARGB8, XRGB8 and R5G6B5.
constexpr int CountChannels(TextureFormat format) {
    constexpr int counts[] = {0, 0, 0, 1, 2, 1, 2, 4, 1, 2, 4, 1, 2, 4};
    return counts[size_t(format)];
}
constexpr bool HasColors(TextureFormat format) { return CountChannels(format) % 4 == 0; }
constexpr bool HasFloats(TextureFormat format) { return format >= TextureFormat::R16F; }

// The pixels shared by one or more textures.
struct TextureImage {
    Size size;
    TextureFormat format = TextureFormat::ARGB8;
    bool renderTarget = false, dynamic = false, writeOnce = false;  // see TextureOptions
    bool cube = false;                                              // cube map; only shaders can sample it
    int levels = 1;                      // number of mipmap levels, including the full-size image
    bool nextWriteHasAllLevels = false;  // it also has all cube map faces, and may stay compressed
    int samples = 1;                     // see TextureOptions
    bool wipe = false;  // wipe image: its values act as alpha; one byte per pixel in the software renderer
    int movie = -1;     // handle of the movie that supplies the pixels, or -1
    std::shared_ptr<const PixelSource> source;  // see restore.h; null if no source is kept
    bool changed = false;                       // the pixels have changed since they were read from `source`

    std::shared_ptr<hardware::DeviceImage> onDevice;  // pixel storage for the OpenGL renderers
    MemoryImage memory;                               // pixel storage for the software renderer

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
    PointF offset;            // position in the image; fractional only if it was created that way
    bool persistent = false;  // see TextureOptions
    int* lostFlag = nullptr;
    // Returns the texture's area of the image, in whole pixels.
    Rect AreaInImage() const { return AreaAt({int(offset.x), int(offset.y)}, size); }
    ~Texture();
};

struct MeshDraw;  // mesh.h
struct SceneView;
struct Shader;
struct Material;  // draw_3d.h

// A validated filter request: all areas are inside their images, and `second` is set if the filter needs it.
struct FilterJob {
    const ImageFilter& filter;
    Texture *source = nullptr, *target = nullptr, *second = nullptr;  // a null source or target means the screen
    Rect area, secondArea;
    Point position;  // the result's offset in the target, which may clip it; negative only for filters that resize
    bool premultiplied = false;
    Matrix4D toClipSpace = {};  // the current camera's transform from camera space to clip space, for SSAO

    Size SizeOfResult() const {  // for planar input, `area` already refers to the output image
        return TraitsOf(filter).planes ? SizeOf(area) : GetFilteredSize(filter, SizeOf(area));
    }
};

struct BackEnd {
    // Creates the device and the screen. Returns false if this renderer is unavailable.
    // For `gpuOnly`, see SelectRenderer.
    bool (*open)(bool gpuOnly);
    void (*close)();         // called after all textures have been released
    bool (*resizeScreen)();  // called when the screen's size or colour depth changes; textures and masks are kept
    // Submits the frame to the GPU. Returns false if it matches the previous one. Null in the software renderer.
    bool (*submitScreen)();
    void (*showScreen)();
    void (*showAgain)();  // presents the last frame again after the window was exposed or resized
    // Runs `draw` outside any frame, so that it doesn't affect the comparison of the next frame with the previous one.
    // Null if the renderer needs no shader warm-up.
    void (*drawOutsideFrame)(const std::function<void()>& draw) = nullptr;
    // The system can reset the GPU, which loses the context and everything in it. Null in the software renderer.
    bool (*canDetectLoss)();  // returns whether `isLost` can ever return true
    bool (*isLost)();

    // Pixels.
    Result<void> (*makePixels)(TextureImage& image);  // zero-initialised
    // Converts an image to the renderer's storage in CPU memory; thread-safe. makePixels keeps such prepared pixels.
    MemoryImage (*preparePixels)(const ImageView& pixels) = nullptr;
    void (*releasePixels)(TextureImage& image);
    Result<void> (*writePixels)(Texture& texture, Point at, const ImageView& image, Rect area);
    // A null source texture means the screen. The view is valid until the next call.
    Result<ImageView> (*readPixels)(Texture* texture, Rect area);
    // Reads one mipmap level of one face. Null in the software renderer, which has neither cube maps nor mipmaps.
    Result<ImageView> (*readSurface)(TextureImage& image, int face, int level);
    Result<void> (*copyPixels)(Texture* source, Rect area, Texture& target, Point at);
    void (*clear)(Rect area);  // clears the current render target to transparent black, ignoring the draw area
    void (*fill)(Texture& texture, Rect area, Color color);  // also writes the colour's alpha
    bool (*filterTexture)(const FilterJob& job);             // returns false to make filters.cpp fall back to the CPU

    // Called when the corresponding draw setting changes (GetDrawSettings).
    void (*setRenderTarget)(Texture* texture, int face, int level);  // null means the screen
    void (*setArea)();
    void (*updateDrawSettings)();  // called for the second texture, mask flag, added colour, alpha test and depth

    // Draws. `part` is in texture pixels and is always inside the texture. The second texture is positioned relative to
    // the whole texture.
    void (*drawPlain)(Texture& texture, Ink ink, Rect part, PointF at);           // unscaled
    void (*drawImage)(Texture& texture, Ink ink, RectF part, RectF destination);  // swapped sides flip the image
    void (*drawQuad)(Texture& texture, Ink ink, const Corners& corners);
    // Rotates about the centre, with the same scale on both axes.
    void (*drawRotated)(Texture& texture, Ink ink, const Rotation& rotation);
    void (*drawQuads)(Texture& texture, Ink ink, std::span<const TextureQuad> quads);
    void (*drawMemoryGlyphs)(const MemoryGlyphs& text, const Rotation& rotation, Ink ink);  // software only
    void (*drawPageGlyphs)(Texture& texture, Ink ink, std::span<const PageGlyph> glyphs);   // GPU only
    // Takes three vertices per triangle. Without a texture, draws only their colours. Null in the software renderer.
    void (*drawTriangles)(Texture* texture, Ink ink, std::span<const ScreenVertex> corners);
    void (*fillAreas)(std::span<const Rect> areas, Color color, Ink ink);  // already clipped to the draw area
    void (*fillQuad)(const Corners& corners, Color color, Ink ink);        // anti-aliased; GPU only

    // Flushes pending 2D draws, then draws a mesh. Null if the renderer doesn't support 3D.
    void (*renderMesh)(const MeshDraw& mesh, const Material& material, const SceneView& view) = nullptr;
    void (*clearDepth)(Rect area) = nullptr;  // on the current render target
    // These must be set if renderMesh is.
    Result<void> (*checkShader)(const Shader& shader) = nullptr;
    int (*countTargets)() = nullptr;  // returns how many render targets a shader can write at once
    int (*countMatrices)() = nullptr;

    // Updates the area `changed` of the full-screen mask. The mask has one byte per pixel, and masked draws skip pixels
    // where it is non-zero. Null removes the mask.
    void (*setMask)(const ImageView* mask, Rect changed);
};

extern const BackEnd SoftwareBackEnd;  // software/back_end.cpp
extern const BackEnd OpenGL3BackEnd;   // hardware/back_ends.cpp
extern const BackEnd OpenGL2BackEnd;   // hardware/back_ends.cpp

// Returns the current second texture, or null if there is none.
inline Texture* FindSecondTexture() {
    const int texture = GetDrawSettings().second.texture;
    return texture > 0 ? LookupHandle<Texture>(texture) : nullptr;
}

// How the screen is displayed in the window.
struct Appearance {
    Rect area;
    bool smooth = false;       // scaled with linear filtering
    unsigned exposeCount = 0;  // changes whenever the window's contents are lost
    bool hidden = false;       // the window is minimised: frames are drawn but not presented
    bool operator==(const Appearance&) const = default;
};
Appearance GetAppearance();

}  // namespace library
