// Fonts behind handles, and text drawn with them.
//
// A font is a face at one size and thickness, smoothed or not, with or without an edge. Any text can be shown: faces
// that the machine lacks are replaced by others of the same look, and the log names them. Fonts of equal settings share
// their glyphs, which outlive them, so that deleting and making fonts costs next to nothing.
//
// Handle -2 is the default font, whose settings can change at any time. A text lies with its top left at its place, in
// pixels of the screen that is drawn on; a line break starts a new line. A font that is gone draws and answers nothing.
//
// A vertical text runs down, each line to the left of the last one, and its place is the top left of its first line.
// All its characters lie turned by a quarter clockwise. With a face whose name begins with "@", those stand upright
// that do so in vertical writing, in the form that the face has for it; Latin words stay turned. In horizontal text
// such a name means the plain face.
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

// Whose forms the characters have that a face must borrow. Default: those that suit the face.
enum class FontCharSet : uint8_t { Default, ShiftJis, Hangul, Big5, Gb2312, Western, Latin9, Utf8 };

// Hard pixels, or greys from ever finer shapes: 1, 4, 8 and 16 steps a pixel.
enum class Smoothing : uint8_t { Hard, Plain, Fine, Finer, Finest };

struct FontSettings {       // a negative number means its default
    std::string face = {};  // empty: the default face
    int size = 16;          // height of a character in pixels, up to 4096
    int thickness = 6;      // 0 to 9; bold from 7 on
    Smoothing smoothing = {};
    int edge = 0;  // pixels around each glyph, up to 256; 0: none
    bool italic = false;
    int space = 0;  // more pixels after each character
    FontCharSet charSet = {};
    bool operator==(const FontSettings&) const = default;
};

void StartFonts();  // graphics run by then
void EndFonts();

Result<int> MakeFont(const FontSettings& font, int wanted = -1);  // DeleteHandle deletes it
void SetFontSpace(int font, int space);                           // FontSettings
void DeleteAllFonts();                                            // deletes every font
void ForgetGlyphs();                                              // their glyphs are made again

struct FontState {
    FontSettings settings = {};
    std::string face = {};  // the one that serves: another name when the machine lacks the wanted one
    int lineHeight = 0;     // from one line to the next, pixels
};
std::optional<FontState> GetFontState(int font);
bool IsFontTextureCached(int font);  // its glyphs fit the texture; false in software drawing, which needs none

// What is installed. A face counts as installed when one that looks like it is.
bool IsFontInstalled(std::string_view face, FontCharSet charSet = {});
struct FontSearch {  // what is empty doesn't count
    std::string face = {};
    FontCharSet charSet = {};
    bool japanese = false;
};
std::vector<std::string> ListFonts(const FontSearch& search = {});  // full names, each once

FontSettings GetDefaultFont();
void SetDefaultFont(const FontSettings& font);
void SetDefaultFontName(std::string_view face);
void SetDefaultFontSize(int size);
void SetDefaultFontSmoothing(Smoothing smoothing);
void SetDefaultFontEdge(int edge);
void SetDefaultFontThickness(int thickness);
void SetDefaultFontSpace(int space);

// A picture that stands in texts of this font for a character, unless a variation selector follows it: drawn whole, at
// this place from the pen and the top of the line. It takes the text's colour as letters do, so that a white one
// becomes it and a coloured one keeps its own in white text, and has no edge. Up to 256 a font; the same character
// again replaces its picture. Other settings of the default font end its pictures.
Result<void> AddFontPicture(int font, std::string_view character, int texture, Point offset, int advance);

// Ready-made letters, equal on every machine: the file holds their pictures (MakeBitmapFont). Characters that it lacks
// are not shown, and vertical text is all turned.
Result<int> LoadFont(std::span<const std::byte> file, int edge = 0);
Result<std::vector<std::byte>> MakeBitmapFont(int font, std::string_view characters);  // without an edge

struct TextLook {
    int font = DefaultFont;
    Color color = {255, 255, 255}, edge = {};  // edge: of fonts that have one
    PointF scale = {1, 1}, centre = {};        // of the unscaled text; it comes to lie at the place
    double angle = 0;                          // radians, clockwise
    bool vertical = false;
};

// Texts that stay as they are from frame to frame: to draw them again takes no other look at their characters.
class DrawnText {
public:
    // False, and nothing is drawn, when there is none, or it has to be drawn anew: it was turned, a wipe image lies
    // over it, its letters made room for others. Always so in software drawing.
    bool Draw(Ink ink = {}) const;

private:
    friend void DrawText(std::string_view text, PointF at, const TextLook& look, Ink ink, DrawnText* drawn);
    std::shared_ptr<struct PageText> letters;
};
void DrawText(std::string_view text, PointF at, const TextLook& look = {}, Ink ink = {}, DrawnText* drawn = nullptr);

std::optional<Size> GetTextSize(std::string_view text, int font = DefaultFont,
                                bool vertical = false);           // of all its lines
int GetTextWidth(std::string_view text, int font = DefaultFont);  // pixels; the widest line

}  // namespace library
