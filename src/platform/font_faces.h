// Finds font faces and rasterises their glyphs.
//
// Games use the font names of another operating system. A face is looked up by its family name or full name in any
// language, ignoring case. A missing face is replaced by a similar-looking substitute, and a character that a face
// lacks is taken from another face, so text can be drawn as long as any font is installed.
// The font lists are read when the first face is requested. Call these functions only from the game thread.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// Adds a game's own font from the contents of its file, which may come from an archive. Its faces take precedence over
// the system's. If the data is not a valid font, this is logged under `name`.
void AddFont(std::span<const std::byte> file, std::string_view name);

// Returns true if the face or a substitute for it is installed and supports the language. Languages are written as
// "ja", "ko", "zh-tw" or "zh-cn"; an empty one is ignored.
bool IsFaceInstalled(std::string_view name, std::string_view language = {});
// Returns the sorted, unique full names of the faces that match `name` (all if it is empty) and support `languages`.
std::vector<std::string> ListFaces(std::string_view name, std::span<const std::string_view> languages);

struct FaceMetrics {  // in font units; the em square is `unitsPerEm` units wide
    int unitsPerEm = 1;
    int ascent = 0;  // ascent and descent: the extent of a line above and below the baseline
    int descent = 0;
    int lineGap = 0;    // extra space that the face recommends between lines
    int fixedSize = 0;  // in pixels, for a bitmap face with a single size; 0 means scalable
};

// Sizes are measured in steps, with a whole number of steps per pixel. A glyph's left edge and the baseline are aligned
// to steps, which gives text subpixel positioning while vertical strokes still start with a sharp edge.
struct GlyphSize {
    int stepsPerPixel = 1;  // up to 16
    int em = 16;            // size of the em square
    int baseline = 14;      // distance from the top of the line
    bool smooth = true;     // anti-aliased; if false, coverage is all or nothing and `stepsPerPixel` must be 1
    bool vertical = false;  // use the vertical forms of characters that are upright in vertical text
};

struct GlyphBitmap {
    int left = 0;     // steps from the pen to the first column
    int top = 0;      // pixels from the top of the line to the first row
    int advance = 0;  // steps to the next pen position
    int width = 0, height = 0;
    std::vector<uint8_t> coverage;  // 0 to 255, row by row
    // The glyph is upright in vertical text: `left` is relative to the column's centre; `top` and `advance` point down.
    bool upright = false;
};

class FontFace {
public:
    const std::string name;   // the name that the system uses
    const bool isSubstitute;  // true if this is a substitute for the requested face
    const FaceMetrics metrics;

    virtual ~FontFace() = default;
    // Rasterises a glyph. `selector` is the variation selector after it, or 0. Returns false if there is no glyph.
    virtual bool Render(char32_t code, char32_t selector, const GlyphSize& size, GlyphBitmap& bitmap) = 0;
    // Returns the offset of the second character when it follows the first, in font units.
    virtual int Kerning(char32_t first, char32_t second) = 0;

protected:
    FontFace(std::string name, bool isSubstitute, const FaceMetrics& metrics)
        : name(std::move(name)), isSubstitute(isSubstitute), metrics(metrics) {}
};

// Opens a face, or the default face that games expect if `name` is empty. `weight` is 100 to 900, and 700 or more is
// bold. `language` determines the fallback faces for missing characters; if it is empty, it is chosen to suit the face.
// Returns null only if no font is installed at all.
std::shared_ptr<FontFace> OpenFontFace(std::string_view name, int weight = 400, bool italic = false,
                                       std::string_view language = {});

}  // namespace platform
