// Fonts behind handles, and text drawn with them.
//
// A font is a face at one size, thickness and type. Any text can be shown: faces that the machine lacks are replaced by
// others of the same look, and the log names them. Fonts of equal settings share their glyphs, which outlive them, so
// that deleting and making fonts costs next to nothing.
//
// Handle -2 is the default font, whose settings can change at any time. A text lies with its top left at its place, in
// pixels of the screen that is drawn on; a line break starts a new line. Results are 0, or -1 for a stale handle; a
// font that is gone draws nothing.
#pragma once
#include <string>
#include <string_view>

#include "core/geometry.h"
#include "core/ink.h"
#include "core/text.h"
#include "image/color_format.h"

namespace library {

constexpr int DefaultFont = -2;

struct FontSettings {   // a negative number means its default
    std::string face;   // empty: the default face
    int size = 16;      // height of a character in pixels, up to 4096
    int thickness = 6;  // 0 to 9; bold from 7 on
    int type = 0;       // 0 hard pixels, 2 grey, 0x12, 0x22 and 0x32 finer grey; one more: with an edge
    int edge = 1;       // pixels around each glyph, for types with an edge; up to 256
    bool italic = false;
    int space = 0;  // more pixels after each character
    bool operator==(const FontSettings&) const = default;
};

int InitFontSystem();  // graphics run by then
int TerminateFontSystem();

int CreateFontToHandle(const FontSettings& font, int wanted = -1);  // DeleteHandle deletes it
int ResetAllFontHandles();                                          // deletes every font
int RecreateAllFontHandles();                                       // their glyphs are made again

bool IsFontInstalled(std::string_view face);
bool IsFontTextureCached(int font);  // its glyphs fit the texture; false in software drawing, which needs none
int GetFontHandleSize(int font);     // the size asked for

FontSettings GetDefaultFont();
void SetDefaultFont(const FontSettings& font);
void SetDefaultFontName(std::string_view face);
void SetDefaultFontSize(int size);
void SetDefaultFontType(int type);
void SetDefaultFontThickness(int thickness);
void SetDefaultFontSpace(int space);

struct TextLook {
    int font = DefaultFont;
    Color color = {255, 255, 255}, edge;  // edge: of fonts that have one
    PointF scale = {1, 1}, centre;        // of the unscaled text; it comes to lie at the place
    double angle = 0;                     // radians, clockwise
};
void DrawText(std::string_view text, PointF at, const TextLook& look = {}, Ink ink = {});

int GetTextWidthWithFont(std::string_view text, int font);  // pixels; the widest line

}  // namespace library
