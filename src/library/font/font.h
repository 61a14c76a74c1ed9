// Fonts behind handles, and text drawn with them.
//
// A font is a face at one size, thickness and type. Any text can be shown: faces that the machine lacks are replaced by
// others of the same look, and the log names them. Fonts of equal settings share their glyphs, which outlive them, so
// that deleting and making fonts costs next to nothing.
//
// Handle -2 is the default font, whose settings can change at any time. Positions are pixels of the draw screen, the
// top left of the text; a line break starts a new line. Text obeys the draw settings as graphs do. Results are 0, or -1
// for a stale handle.
#pragma once
#include <string>
#include <string_view>

#include "core/geometry.h"
#include "core/text.h"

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

int DrawTextWithFont(int x, int y, std::string_view text, int color, int font, int edgeColor = 0);
int DrawScaledTextWithFont(float x, float y, PointF scale, std::string_view text, int color, int font,
                           int edgeColor = 0);

struct TextTurn {
    PointF scale = {1, 1};
    PointF centre;     // of the unscaled text; it comes to lie at the position
    double angle = 0;  // radians, clockwise
};
int DrawRotatedTextWithFont(float x, float y, const TextTurn& turn, std::string_view text, int color, int font,
                            int edgeColor = 0);

int DrawFormattedText(int x, int y, int color, std::string_view format, const auto&... values) {
    return DrawTextWithFont(x, y, FormatText(format, values...), color, DefaultFont);
}

int GetTextWidthWithFont(std::string_view text, int font);  // pixels; the widest line

}  // namespace library
