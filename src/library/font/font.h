// Fonts, identified by handles, and text drawing.
//
// A font is a typeface at one size and weight, with optional anti-aliasing and an optional outline. If a typeface is
// not installed, a similar one is substituted and the substitution is logged, so any text can be displayed. Fonts with
// the same settings share a glyph cache that outlives them, so deleting and recreating fonts is very cheap.
//
// Handle -2 (DefaultFont) is the default font, whose settings you can change at any time. Text is positioned by its
// top-left corner, in pixels of the current render target, and "\n" starts a new line. Drawing with a deleted font does
// nothing, and queries about it return an empty result.
//
// Vertical text runs from top to bottom, with each line to the left of the previous one. Its position is the top-left
// corner of the first line. By default every character is rotated 90 degrees clockwise. If the typeface name starts
// with "@", characters that are upright in vertical writing are drawn upright, using the typeface's vertical forms,
// while Latin text remains rotated. The "@" is ignored in horizontal text.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "library/core/geometry.h"
#include "library/core/handles.h"
#include "library/core/ink.h"
#include "library/core/result.h"
#include "library/core/text.h"
#include "library/image/color_format.h"

namespace library {

constexpr int DefaultFont = -2;

// Selects the regional glyph forms for characters that come from a fallback typeface. `Default` uses the forms that
// suit the font's own typeface.
enum class FontCharSet : uint8_t { Default, ShiftJis, Hangul, Big5, Gb2312, Western, Latin9, Utf8 };

// Anti-aliasing. `None` disables it; the others enable it with 1, 4, 8 and 16 subpixel steps per pixel respectively.
enum class Smoothing : uint8_t { None, Plain, Fine, Finer, Finest };

// A negative size, thickness or outline selects that field's default.
struct FontSettings {
    std::string face = {};  // typeface name; empty selects the default typeface
    int size = 16;          // character height in pixels, up to 4096
    int thickness = 6;      // weight, 0 to 9; 7 and above is bold
    Smoothing smoothing = {};
    int outline = 0;  // width in pixels, up to 256; 0 means no outline
    bool italic = false;
    int spacing = 0;  // extra spacing after each character, in pixels
    FontCharSet charSet = {};
    bool operator==(const FontSettings&) const = default;
};

void StartFonts();  // call after the graphics system has started
void EndFonts();

// Creates a font; delete it with DeleteHandle. To request a specific handle, pass it as `wanted` (see AllocateHandle).
Result<int> MakeFont(const FontSettings& font, int wanted = -1);
void SetFontSpacing(int font, int spacing);  // sets FontSettings::spacing
void DeleteAllFonts();
void ClearGlyphs();  // clears the glyph textures; they are refilled on demand

struct FontState {
    FontSettings settings = {};
    std::string face = {};  // the typeface in use, which is a substitute if the requested one is missing
    int lineHeight = 0;     // distance from one line to the next, in pixels
};
std::optional<FontState> GetFontState(int font);
// Returns true if the font's glyphs fit in the shared glyph textures. Always false in the software renderer, which
// doesn't use them.
bool IsFontTextureCached(int font);

// Returns true if the typeface, or a lookalike of it, is installed.
bool IsFontInstalled(std::string_view face, FontCharSet charSet = {});
struct FontSearch {  // empty fields match every typeface
    std::string face = {};
    FontCharSet charSet = {};
    bool japanese = false;
};
std::vector<std::string> ListFonts(const FontSearch& search = {});  // returns full names, without duplicates

FontSettings GetDefaultFont();
void SetDefaultFont(const FontSettings& font);
void SetDefaultFontName(std::string_view face);
void SetDefaultFontSize(int size);
void SetDefaultFontSmoothing(Smoothing smoothing);
void SetDefaultFontOutline(int outline);
void SetDefaultFontThickness(int thickness);
void SetDefaultFontSpacing(int spacing);

// Replaces a character of this font with a texture, except where a variation selector follows the character. The whole
// texture is drawn at `offset` from the pen position and the top of the line, without an outline. Like a glyph, it is
// multiplied by the text colour, so a white image takes on that colour and a coloured image is unchanged in white text.
// A font can have up to 256 images, and adding the same character again replaces its image. Changing the default font's
// settings removes its images.
Result<void> AddFontImage(int font, std::string_view character, int texture, Point offset, int advance);

// Loads a bitmap font created by MakeBitmapFont. The file contains pre-rendered glyphs, so text looks the same on every
// machine. Characters that are not in the file are not drawn, and in vertical text all characters are rotated.
Result<int> LoadFont(std::span<const std::byte> file, int outline = 0);
Result<std::vector<std::byte>> MakeBitmapFont(int font, std::string_view characters);  // omits the outline

struct TextStyle {
    int font = DefaultFont;
    Color color = {255, 255, 255}, outline = {};  // `outline` applies if the font has an outline
    PointF scale = {1, 1}, centre = {};           // `centre` is the point of the unscaled text placed at `at`
    double angle = 0;                             // radians, clockwise
    bool vertical = false;
};

// Caches the layout of text that doesn't change between frames. Pass one to DrawText, then call Draw to redraw. To
// cache the text of several DrawText calls together, pass the same one to each. The first call after Draw has returned
// false starts over. To start over at any other time, assign {}.
class DrawnText {
public:
    // Redraws the text. Returns false without drawing if you must call DrawText instead: the cache is empty, the text
    // was rotated, its glyphs were evicted, a second texture (such as a wipe image) is set, or the software renderer is
    // in use.
    bool Draw(Ink ink = {}) const;

private:
    friend void DrawText(std::string_view text, PointF at, const TextStyle& style, Ink ink, DrawnText* drawn);
    std::shared_ptr<struct PageText> glyphs;
};
void DrawText(std::string_view text, PointF at, const TextStyle& style = {}, Ink ink = {}, DrawnText* drawn = nullptr);

// Returns the size of the whole text, including all its lines.
std::optional<Size> GetTextSize(std::string_view text, int font = DefaultFont, bool vertical = false);
int GetTextWidth(std::string_view text, int font = DefaultFont);  // returns the width of the widest line, in pixels

}  // namespace library
