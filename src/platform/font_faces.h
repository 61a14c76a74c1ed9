// Font faces and the pictures of their glyphs.
//
// Games name the faces of another system. A face is found by its family or full name in any language, letter case
// aside; for one that is missing a stand-in of the same look serves, and a character that a face lacks comes from
// another one that has it: any text can be shown while any font is installed.
// The lists of fonts are read when the first face is asked for. Everything here belongs to the game's thread.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// A game's own font, the bytes of its file: it may come out of an archive. Its faces win over the system's. When it is
// no font, a report says so of this name.
void AddFont(std::span<const std::byte> file, std::string_view name);

// Languages are named as "ja", "ko", "zh-tw", "zh-cn"; an empty one doesn't count.
bool IsFaceInstalled(std::string_view name, std::string_view language = {});  // itself, or one that looks like it
// Full names, in order, each once: of one face or, where that is empty, of all.
std::vector<std::string> ListFaces(std::string_view name, std::span<const std::string_view> languages);

struct FaceMetrics {  // in units of the face, `unitsPerEm` to the side of its square
    int unitsPerEm = 1;
    int ascent = 0;  // of a line, above and below the base line
    int descent = 0;
    int lineGap = 0;    // more room that the face asks for between lines
    int fixedSize = 0;  // pixels, of a face whose pictures have but one size; 0: any
};

// Sizes are counted in steps, a whole number of them to the pixel: a glyph's left side and the base line lie on steps.
// So text has finer places than pixels, and upright strokes begin with a sharp side.
struct GlyphSize {
    int stepsPerPixel = 1;  // up to 16
    int em = 16;            // side of the face's square
    int baseLine = 14;      // below the top of the line
    bool smooth = true;     // else each pixel is covered or not; needs one step a pixel
    bool vertical = false;  // characters that stand upright in vertical text come in their form for it
};

struct GlyphPicture {
    int left = 0;     // steps from the pen to the first column
    int top = 0;      // pixels from the top of the line to the first row
    int advance = 0;  // steps to the next pen
    int width = 0, height = 0;
    std::vector<uint8_t> coverage;  // 0 to 255, row by row
    bool upright = false;  // in vertical text: `left` counts from the column's middle, and `top` and `advance` run down
};

class FontFace {
public:
    const std::string name;  // as the system calls it
    const bool isStandIn;    // for the face that was asked for
    const FaceMetrics metrics;

    virtual ~FontFace() = default;
    // `selector` is the variation selector that follows the character, or 0. False when there is nothing to show.
    virtual bool Render(char32_t code, char32_t selector, const GlyphSize& size, GlyphPicture& picture) = 0;
    // Units of the face that the second character moves when it follows the first.
    virtual int Kerning(char32_t first, char32_t second) = 0;

protected:
    FontFace(std::string name, bool isStandIn, const FaceMetrics& metrics)
        : name(std::move(name)), isStandIn(isStandIn), metrics(metrics) {}
};

// An empty name: the face that games expect where they name none. The weight is 100 to 900; from 700 on the face is
// bold. The language decides which faces characters are borrowed from; empty: the one that suits the face. Null when no
// font is installed at all.
std::shared_ptr<FontFace> OpenFontFace(std::string_view name, int weight = 400, bool italic = false,
                                       std::string_view language = {});

}  // namespace platform
