/*
 * Keeps a small pixel font as rows of text and uses it in two ways: DrawText paints its dots onto
 * a canvas, and WriteFont turns them into a TrueType file. Both paths read the sheet through the
 * same two helpers for dots and widths, so shapes and spacing agree between drawn text and the
 * font file. For the file, Outline turns each character into rectangles, the tables are collected
 * as big-endian bytes, and a directory with checksums and offsets is put in front of them. If the
 * file can't be written, the program ends.
 */
#include "font.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <iterator>
#include <vector>

#include "exit_on_failure.h"
#include "platform/files.h"

namespace sample {

// Rows 0 to 6 of a cell stand on the baseline, and rows 7 and 8 hang below it, as in "g" or "p". A
// full line of the sheet is 16 * 6 = 96 columns wide.
static constexpr int CellWidth = 6, CellHeight = 9, Baseline = 7, PerLine = 16;
// The sheet holds exactly these 95 characters in ASCII order. Text passed to the functions below
// must stay within them, since the position in the sheet is computed from the character code.
static constexpr char First = ' ', Last = '~';

// clang-format off
static constexpr std::string_view Sheet[] = {
    "      #     # #    # #    #   ##  #  ##   #       #   #                                       # ",
    "      #     # #    # #   #### ## #  #  #  #      #     #    # # #   #                        #  ",
    "      #           ##### # #      #  # #         #       #    ###    #                        #  ",
    "      #            # #   ###    #    #          #       #   ##### #####       ####          #   ",
    "      #           #####   # #  #    # # #       #       #    ###    #                      #    ",
    "                   # #  ####   # ## #  #         #     #    # # #   #    #                 #    ",
    "      #            # #    #   #  ##  ## #         #   #                  #          #     #     ",
    "                                                                        #                       ",
    "                                                                                                ",
    " ###   #     ###  #####    #  #####   ##  #####  ###   ###                 #        #      ###  ",
    "#   # ##    #   #    #    ##  #      #        # #   # #   #               #          #    #   # ",
    "#  ##  #        #   #    # #  ####  #        #  #   # #   # #      #     #    ####    #       # ",
    "# # #  #       #     #  #  #      # ####    #    ###   ####             #              #     #  ",
    "##  #  #      #       # #####     # #   #  #    #   #     #              #    ####    #     #   ",
    "#   #  #     #    #   #    #  #   # #   #  #    #   #    #  #      #      #          #          ",
    " ###  ###   #####  ###     #   ###   ###   #     ###   ##          #       #        #       #   ",
    "                                                                  #                             ",
    "                                                                                                ",
    " ###   ###  ####   ###  ###   ##### #####  ###  #   # ###     ### #   # #     #   # #   #  ###  ",
    "#   # #   # #   # #   # #  #  #     #     #   # #   #  #       #  #  #  #     ## ## #   # #   # ",
    "# ### #   # #   # #     #   # #     #     #     #   #  #       #  # #   #     # # # ##  # #   # ",
    "# # # ##### ####  #     #   # ####  ####  # ### #####  #       #  ##    #     # # # # # # #   # ",
    "# ### #   # #   # #     #   # #     #     #   # #   #  #       #  # #   #     #   # #  ## #   # ",
    "#     #   # #   # #   # #  #  #     #     #   # #   #  #    #  #  #  #  #     #   # #   # #   # ",
    " ###  #   # ####   ###  ###   ##### #      #### #   # ###    ##   #   # ##### #   # #   #  ###  ",
    "                                                                                                ",
    "                                                                                                ",
    "####   ###  ####   #### ##### #   # #   # #   # #   # #   # ##### ###   #     ###     #         ",
    "#   # #   # #   # #       #   #   # #   # #   # #   # #   #     # #      #      #    # #        ",
    "#   # #   # #   # #       #   #   # #   # #   #  # #   # #     #  #      #      #   #   #       ",
    "####  #   # ####   ###    #   #   # #   # # # #   #     #     #   #       #     #               ",
    "#     # # # # #       #   #   #   # #   # # # #  # #    #    #    #        #    #               ",
    "#     #  #  #  #      #   #   #   #  # #  ## ## #   #   #   #     #        #    #               ",
    "#      ## # #   # ####    #    ###    #   #   # #   #   #   ##### ###       # ###               ",
    "                                                                                          ##### ",
    "                                                                                                ",
    "#           #              #         ##         #     #      #    #     #                       ",
    " #          #              #        #           #                 #     #                       ",
    "       ##   ###    ###   ###   ##   ###    ###  ###   #      #    #  #  #     ####  ###    ##   ",
    "         #  #  #  #     #  #  #  #  #     #  #  #  #  #      #    # #   #     # # # #  #  #  #  ",
    "       ###  #  #  #     #  #  ####  #     #  #  #  #  #      #    ##    #     # # # #  #  #  #  ",
    "      #  #  #  #  #     #  #  #     #     #  #  #  #  #      #    # #   #     # # # #  #  #  #  ",
    "       ###  ###    ###   ###   ###  #      ###  #  #  #      #    #  #   #    # # # #  #   ##   ",
    "                                             #               #                                  ",
    "                                           ##               #                                   ",
    "                         #                                          #   #     #           ",
    "                         #                                         #    #      #          ",
    "###    ###  # #    ###  ###   #  #  #   # #   # #  #  #  #  ####   #    #      #     #  # ",
    "#  #  #  #  ##    #      #    #  #  #   # # # # #  #  #  #     #  #     #       #   # ##  ",
    "#  #  #  #  #      ##    #    #  #  #   # # # #  ##   #  #   ##    #    #      #          ",
    "#  #  #  #  #        #   #    #  #   # #  # # # #  #  #  #  #      #    #      #          ",
    "###    ###  #     ###     #    ###    #    # #  #  #   ###  ####    #   #     #           ",
    "#        #                                               #                                ",
    "#        #                                             ##                                 "
};
// clang-format on

static bool HasDot(char c, int x, int y) {
    const int position = c - First;
    return Sheet[position / PerLine * CellHeight + y][size_t(position % PerLine * CellWidth + x)] == '#';
}

static int WidthOf(char c) {  // in pixels, excluding the spacing after the glyph
    // A space has no dots to measure, so its width is fixed here.
    if (c == ' ') return 3;
    // Searches from the right for the last column with a dot. Empty columns on the left count
    // toward the width, while those on the right don't: "!" has dots only in column 0 and is 1
    // wide.
    for (int x = CellWidth - 1; x >= 0; --x)
        for (int y = 0; y < CellHeight; ++y)
            if (HasDot(c, x, y)) return x + 1;
    return 0;
}

// The point (x, y) is the top left corner of the first cell, not the baseline. The extra space is
// added unscaled after each character.
void DrawText(Canvas& canvas, std::string_view text, int x, int y, int scale, char paint, int space) {
    for (const char c : text) {
        for (int dy = 0; dy < CellHeight; ++dy)
            for (int dx = 0; dx < CellWidth; ++dx)
                if (HasDot(c, dx, dy)) canvas.Box(x + dx * scale, y + dy * scale, scale, scale, paint);
        // Glyphs are spaced by their own widths with one empty dot between them: "!" at scale 2
        // with no extra space moves on by (1 + 1) * 2 = 4.
        x += (WidthOf(c) + 1) * scale + space;
    }
}

// A TrueType file is a list of tables of big-endian numbers.
struct Table {
    std::string bytes;

    // Writes the lowest size bytes of the value, highest byte first, so 0x409 in two bytes becomes
    // 04 09. Negative numbers come out in two's complement, -200 as FF 38, and higher bits are
    // dropped, so the caller must choose a size that fits.
    Table& Put(int size, int64_t value) {
        for (int shift = 8 * (size - 1); shift >= 0; shift -= 8) bytes += char(value >> shift);
        return *this;
    }
    Table& Words(std::initializer_list<int> values) {
        for (const int value : values) Put(2, value);
        return *this;
    }
    // The 64-bit parameter lets unsigned 32-bit values such as checksums stand in a braced list
    // without a narrowing error.
    Table& Longs(std::initializer_list<int64_t> values) {
        for (const int64_t value : values) Put(4, value);
        return *this;
    }
    // This is the TrueType checksum: the sum of the big-endian 32-bit words, with overflow
    // wrapping around. Missing bytes at the end count as zero, so padding doesn't alter it: 01 02
    // 03 04 05 gives 0x01020304 + 0x05000000 = 0x06020304. The cast to uint8_t keeps bytes above
    // 0x7F from turning negative.
    uint32_t Sum() const {
        uint32_t sum = 0;
        for (size_t i = 0; i < bytes.size(); ++i) sum += uint32_t(uint8_t(bytes[i])) << (24 - 8 * (i % 4));
        return sum;
    }
};

// One dot is 100 font units. The glyphs reach 700 above the baseline and 200 below it, so the
// ascent of 900 leaves two dots of space between lines.
static constexpr int Dot = 100, Ascent = 9 * Dot, Descent = 2 * Dot, Em = Ascent + Descent;

// Returns a character's glyph data, with one rectangle for each horizontal run of pixels.
static std::string Outline(char c) {
    // Edges in font units, with y pointing up. A run is one dot high, so its lower edge is top -
    // Dot and isn't stored.
    struct Run {
        int left, right, top;
    };
    std::vector<Run> runs;
    // Rows are visited from top to bottom, so the first run is the highest and the last the
    // lowest; the bounding box below depends on this order.
    for (int y = 0; y < CellHeight; ++y)
        for (int x = 0; x < CellWidth; ++x) {
            if (!HasDot(c, x, y)) continue;
            // The inner loop moves x to the first cell after the run. The outer loop then steps
            // over that cell, which loses nothing because it is empty or past the edge.
            const int left = x;
            while (x < CellWidth && HasDot(c, x, y)) ++x;
            // Row 0 has its top at 700 and row 7 at 0, so the rows below the baseline extend into
            // negative y.
            runs.push_back({left * Dot, x * Dot, (Baseline - y) * Dot});
        }
    // An empty string becomes a glyph of length zero, which is how TrueType stores a character
    // without an outline, such as the space.
    if (runs.empty()) return {};
    const int left = std::ranges::min(runs, {}, &Run::left).left, right = std::ranges::max(runs, {}, &Run::right).right;
    Table glyph;
    // The glyph header: the number of contours, then the smallest x and y and the largest x and y.
    glyph.Words({int(runs.size()), left, runs.back().top - Dot, right, runs.front().top});
    for (size_t i = 0; i < runs.size(); ++i) glyph.Put(2, int(i) * 4 + 3);  // last point of each contour
    glyph.Put(2, 0);                                                        // no instructions
    // The flags don't announce one-byte or repeated coordinates, so each delta below must be
    // written with two bytes.
    glyph.bytes.append(runs.size() * 4, '\x01');                            // all points are on-curve
    for (const bool vertical : {false, true}) {                             // x deltas, then y deltas
        // Starts at 0 for each axis but is kept from run to run, because TrueType stores a point
        // relative to the previous one even across contours.
        int last = 0;
        // The corners go top left, top right, bottom right, bottom left, the clockwise order of a
        // filled contour. A run from 0 to 100 with its top at 700, if first, gives the x deltas 0,
        // 100, 0, -100 and the y deltas 700, 0, -100, 0.
        for (const Run& run : runs)
            for (const int position : vertical ? std::array{run.top, run.top, run.top - Dot, run.top - Dot}
                                               : std::array{run.left, run.right, run.right, run.left}) {
                glyph.Put(2, position - last);
                last = position;
            }
    }
    if (glyph.bytes.size() % 2) glyph.Put(1, 0);
    return glyph.bytes;
}

void WriteFont(const std::string& path) {
    constexpr int characters = Last - First + 1, glyphs = characters + 1;  // glyph 0 is the missing-character glyph
    constexpr int space = First, end = Last;
    // These three tables are filled side by side in one loop, so their entries share the same
    // glyph order.
    Table glyf, loca, hmtx;
    int widest = 0, points = 0;
    for (int i = 0; i < glyphs; ++i) {
        // Glyph 0 borrows the shape of "?". The others are shifted by one: the space is glyph 1
        // and "A" is glyph 34, which the cmap table below has to match.
        const char c = i ? char(First + i - 1) : '?';
        const std::string outline = Outline(c);
        // The offset is taken before the outline is added. A glyph's length is the distance to the
        // next offset, which is why one more entry follows the loop.
        loca.Put(4, int64_t(glyf.bytes.size()));
        glyf.bytes += outline;
        // Despite its name, points holds the largest number of contours; maxp multiplies it by 4
        // for the points. Byte 1 is the low byte of the contour count and is enough, as 9 rows
        // with up to 3 runs make 27 at most.
        if (!outline.empty()) points = std::max(points, int(uint8_t(outline[1])));
        // The same spacing as in DrawText, in font units.
        const int advance = (WidthOf(c) + 1) * Dot;
        widest = std::max(widest, advance);
        hmtx.Words({advance, 0});
    }
    loca.Put(4, int64_t(glyf.bytes.size()));

    Table names, texts;
    const std::pair<int, std::string_view> entries[] = {{1, "Lantern"}, {2, "Regular"}, {4, "Lantern"}, {6, "Lantern"}};
    // The texts start after a header of 6 bytes and four records of 12 bytes, at offset 54.
    names.Words({0, int(std::size(entries)), 6 + 12 * int(std::size(entries))});
    for (const auto& [id, text] : entries) {
        // Lengths and offsets are in bytes, and each character takes two, so "Lantern" has length
        // 14 and the next text starts at 14. The offset must be read before the loop below appends
        // the text.
        names.Words({3, 1, 0x409, id, int(text.size()) * 2, int(texts.bytes.size())});
        for (const char c : text) texts.Put(2, c);
    }
    names.bytes += texts.bytes;

    // The entries must stay sorted by tag, with capitals before small letters, as readers may
    // search the directory by halving. The cmap segment adds 1 - space to a code, so 65 becomes
    // glyph 34, and the closing segment sends 0xFFFF to glyph 0.
    const std::pair<std::string_view, Table> tables[] = {
        {"OS/2", Table()
                     .Words({4, widest, 400, 5, 0, 500, 500, 0, 100, 500, 500, 0, 300, 100, 300, 0})
                     .Words({0, 0, 0, 0, 0})  // PANOSE classification: unspecified
                     .Longs({1, 0, 0, 0, 0x4E4F4E45})
                     .Words({0x40, space, end, Ascent, -Descent, 0, Ascent, Descent})
                     .Longs({1, 0})
                     .Words({5 * Dot, 7 * Dot, 0, space, 1})},
        {"cmap", Table()
                     .Words({0, 1, 3, 1})
                     .Longs({12})
                     .Words({4, 32, 0, 4, 4, 1, 0, end, 0xFFFF, 0, space, 0xFFFF, 1 - space, 1, 0, 0})},
        {"glyf", glyf},
        {"head", Table()
                     .Longs({0x10000, 0x10000, 0, 0x5F0F3CF5})
                     .Words({3, Em})
                     .Longs({0, 0, 0, 0})  // no timestamps, so the output is reproducible
                     .Words({0, -Descent, widest, 7 * Dot, 0, 8, 2, 1, 0})},
        {"hhea",
         Table().Longs({0x10000}).Words({Ascent, -Descent, 0, widest, 0, 0, widest, 1, 0, 0, 0, 0, 0, 0, 0, glyphs})},
        {"hmtx", hmtx},
        {"loca", loca},
        {"maxp", Table().Longs({0x10000}).Words({glyphs, points * 4, points, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0})},
        {"name", names},
        {"post", Table().Longs({0x30000, 0}).Words({-Dot, Dot}).Longs({0, 0, 0, 0, 0})},
    };
    // The header needs values for a binary search: with 10 tables, log is 3, the search range 16 *
    // 8 = 128 and the remainder 160 - 128 = 32.
    constexpr int count = int(std::size(tables)), log = std::bit_width(unsigned(count)) - 1;
    // The directory and the table data grow separately, since the directory comes first in the
    // file but needs the position of each table.
    Table file, content;
    file.Longs({0x10000}).Words({count, 16 << log, log, 16 * count - (16 << log)});
    for (const auto& [tag, table] : tables) {
        file.bytes += tag;
        // The offset counts from the start of the file, so the first table lies at 12 + 160 = 172.
        // The length is the one without padding.
        file.Longs({table.Sum(), 12 + 16 * count + int64_t(content.bytes.size()), int64_t(table.bytes.size())});
        content.bytes += table.bytes;
        // Fills up with zeros to a multiple of 4, where the next table must start: 54 bytes become
        // 56, and 56 stay as they are.
        content.bytes.resize((content.bytes.size() + 3) / 4 * 4);
    }
    file.bytes += content.bytes;
    ExitOnFailure(bool(platform::WriteFile(path, std::as_bytes(std::span(file.bytes)))), path);
}

}  // namespace sample
