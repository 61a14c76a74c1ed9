#include "library/text_input/field_view.h"

#include <algorithm>
#include <vector>

#include "library/core/text.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/window/window.h"
#include "platform/input.h"

namespace library {
namespace {

// Wraps text in an area: a character that would cross the right edge starts a new line.
struct LineLayout {
    Rect area;
    int size;  // font size
    int Height() const { return size + size / 10 * 3; }

    // Returns the position of the next character and advances the pen past it.
    Point PlaceCharacter(Point& pen, int width, int lineStart) const {
        if (pen.x + width > area.right && pen.x > lineStart) pen = {lineStart, pen.y + Height()};
        const Point position = pen;
        pen.x += width;
        return position;
    }
    // Moves the start position of a text into the area, wrapping it if it is past the right edge.
    Point Start(Point wanted) const {
        Point start = {std::max(wanted.x, area.left), std::max(wanted.y, area.top)};
        if (start.x <= area.right) return start;
        const int lines = (start.x - area.right - 1) / area.Width() + 1;
        return {start.x - lines * area.Width(), start.y + lines * Height()};
    }
};

int WidthOf(std::string_view character) { return GetTextWidth(character, DefaultFont); }

void DrawBox(Point position, int width, int height, Color color) { DrawBox(AreaAt(position, {width, height}), color); }

// Returns the positions of the characters starting at `from`, followed by the position after the last one.
std::vector<Point> LayOut(const TextField& field, int from, const std::vector<int>& widths, Point start,
                          const LineLayout& lines) {
    std::vector<Point> positions;
    Point pen = start;
    for (int i = from; i < field.Length(); ++i) {
        positions.push_back(lines.PlaceCharacter(pen, widths[size_t(i)], start.x));
        if (field.At(i) == CodeLineBreak) pen = {start.x, pen.y + lines.Height()};
    }
    positions.push_back(pen);
    return positions;
}

void DrawCursor(Point position, const LineLayout& lines, Color color) {
    constexpr int Width = 2;
    const int fittingWidth = std::min(Width, lines.area.right - position.x);
    if (fittingWidth > 0) DrawBox(position, fittingWidth, lines.size, color);
    if (fittingWidth < Width)
        DrawBox({lines.area.left, position.y + lines.Height()}, Width - std::max(fittingWidth, 0), lines.size, color);
}

void DrawComposition(Point origin, const LineLayout& lines, const TextInputColors& colors) {
    const platform::Composition& composition = platform::GetComposition();
    const int thickness = lines.size / 10;
    Point pen = lines.Start(origin);
    int index = 0;
    for (size_t position = 0; position < composition.text.size(); ++index) {
        const size_t from = position;
        ReadCharCode(composition.text, position);
        const std::string_view character = std::string_view(composition.text).substr(from, position - from);
        const int width = WidthOf(character);
        const Point at = lines.PlaceCharacter(pen, width, lines.area.left);
        const bool target =
            index >= composition.targetStart && index < composition.targetStart + composition.targetLength;
        DrawBox(at, width, lines.size, target ? colors.targetBackground : colors.compositionBackground);
        DrawText(
            character, at,
            {.color = colors.composition, .outline = target ? colors.targetBackground : colors.compositionOutline});
        DrawBox({at.x, at.y + lines.size + thickness}, width, target ? 2 * thickness : thickness,
                colors.compositionLine);
    }
}

}  // namespace

void DrawTextField(const TextField& field, int& scrollStart, Point position, const TextInputColors& colors,
                   bool active) {
    const LineLayout lines = {GetDrawSettings().area, GetDefaultFont().size};
    if (lines.area.IsEmpty()) return;
    const Point start = lines.Start(position);
    const int bottom = std::max(lines.area.bottom - lines.Height(), start.y);  // y of the last visible line

    std::vector<int> widths(size_t(field.Length()));
    for (int i = 0; i < field.Length(); ++i)
        if (field.At(i) != CodeLineBreak) widths[size_t(i)] = WidthOf(field.Substring(i, i + 1));

    // Show all lines if they fit. Otherwise scroll so that the cursor's line is visible.
    const auto layOut = [&](int from) { return LayOut(field, from, widths, start, lines); };
    const int cursor = field.Cursor();
    std::vector<Point> positions = layOut(0);
    if (positions.back().y <= bottom) {
        scrollStart = 0;
    } else {
        if (cursor < scrollStart) scrollStart = field.LineStart(cursor);
        scrollStart = std::min(scrollStart, field.Length());
        positions = layOut(scrollStart);
        while (positions[size_t(cursor - scrollStart)].y > bottom) positions = layOut(++scrollStart);
    }

    const TextField::Range selection = field.Selection();
    for (int i = scrollStart; i < field.Length(); ++i) {
        const Point at = positions[size_t(i - scrollStart)];
        if (at.y > bottom) break;
        const bool selected = selection.Contains(i);
        if (selected) DrawBox(at, widths[size_t(i)], lines.size, colors.selection);
        if (widths[size_t(i)])
            DrawText(field.Substring(i, i + 1), at,
                     {.color = selected ? colors.selectedText : colors.text,
                      .outline = selected ? colors.selectedTextOutline : colors.textOutline});
    }
    if (!active) return;
    const Point at = positions[size_t(cursor - scrollStart)];
    DrawCursor(at, lines, colors.cursor);
    DrawComposition(at, lines, colors);
    const Point corner = DrawScreenToWindowPos(at), end = DrawScreenToWindowPos({at.x + 2, at.y + lines.size});
    platform::SetTextInputArea({corner.x, corner.y, end.x, end.y});
}

}  // namespace library
