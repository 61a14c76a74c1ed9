// Character sprite sheets: four rows (down, left, right, up) of three patterns, with the idle pattern in the middle. A
// character's feet are at the bottom of its 16 x 20 cell.
#include <array>

#include "canvas.h"
#include "pictures.h"

namespace sample {

static constexpr int Width = 16, Height = 20;
// The order is that of the rows in a sheet, because SaveSheet converts row numbers to views.
enum View { Down, Left, Right, Up };

// Draws each of the twelve sprites on a separate canvas, so that outlines don't spill into neighbouring cells.
template <class DrawSprite>
static void SaveSheet(const std::string& path, DrawSprite draw) {
    // The sheet is 48 x 80 pixels. Column and row follow from pattern and view, so the sprite for
    // Left with pattern 2 goes to (32, 20).
    Canvas sheet(3 * Width, 4 * Height);
    for (int view = 0; view < 4; ++view)
        for (int pattern = 0; pattern < 3; ++pattern) {
            Canvas sprite(Width, Height);
            draw(sprite, View(view), pattern);
            sheet.Copy(sprite, pattern * Width, view * Height);
        }
    sheet.Save(path);
}

// `colors` maps placeholder letters to palette colours: A and B for hair, C and D coat, T trousers, S shoes.
struct Person {
    // The string consists of pairs, a placeholder followed by its colour: in "AcBb", A is painted
    // as c and B as b. Letters in the art that have no pair here, such as h for the skin, are
    // palette colours themselves.
    std::string_view colors;
    bool longHair = false, skirt = false, beard = false, apron = false;
};

// `y` is the head's top row, and the head is ten rows high. Hair and beard are painted over it
// afterwards, so their order matters. Side views are drawn facing left and mirrored for Right.
static void DrawHead(Canvas& sprite, const Person& person, View view, int y) {
    if (view == Down)
        sprite.Art(0, y,
                   {".....AAAAAA.....",  //
                    "....AAAAAAAA....",  //
                    "...AAAAAAAAAA...",  //
                    "...AABAAAAAAA...",  //
                    "...ABhBBAABBA...",  //
                    "...BhhhhhhhhB...",  //
                    "...BhkhhhhkhB...",  //
                    "...hhkhhhhkhh...",  //
                    "....hhhhhhhh....",  //
                    ".....HhhhhH....."},
                   person.colors);
    else if (view == Up)
        sprite.Art(0, y,
                   {".....AAAAAA.....",  //
                    "....AAAAAAAA....",  //
                    "...AAAAAAAAAA...",  //
                    "...AAAAAAAAAA...",  //
                    "...AAAAAAAAAA...",  //
                    "...BAAAAAAAAB...",  //
                    "...BAAAAAAAAB...",  //
                    "...hBAAAAAABh...",  //
                    "....BBAAAABB....",  //
                    ".....BBBBBB....."},
                   person.colors);
    else
        sprite.Art(0, y,
                   {".....AAAAAA.....",  //
                    "....AAAAAAAA....",  //
                    "...AAAAAAAAAA...",  //
                    "...AAAAAAAAAA...",  //
                    "...hBBAAAAAAA...",  //
                    "...hhhBAAAAAB...",  //
                    "...hkhhBBAAAB...",  //
                    "...hkhhhhBABB...",  //
                    "....hhhhhHBB....",  //
                    ".....HhhhH......"},
                   person.colors, view == Right);
    // Long hair starts at the head's ninth row and hangs down over the shoulders, which works only
    // because DrawPerson draws the body before the head. From the front it is just two strands,
    // leaving face and coat visible; from behind it covers the full width.
    if (person.longHair) {
        if (view == Down)
            sprite.Art(0, y + 8, {"..BA........AB..", "..BA........AB..", "..BA........AB..", "...B........B..."},
                       person.colors);
        else if (view == Up)
            sprite.Art(
                0, y + 8,
                {"...AAAAAAAAAA...", "...AAAAAAAAAA...", "...BAAAAAAAAB...", "....BAABBAAB....", ".....BB..BB....."},
                person.colors);
        else
            sprite.Art(
                0, y + 8,
                {".........AAAA...", ".........AAAA...", ".........BAAA...", "..........BAB...", "...........B...."},
                person.colors, view == Right);
    }
    // There is no beard for Up, where the head is seen from behind.
    if (person.beard) {
        if (view == Down)
            sprite.Art(0, y + 8, {"....AhhAAhhA....", "....AAAkkAAA....", ".....AAAAAA.....", "......BAAB......"},
                       person.colors);
        if (view == Left || view == Right)
            sprite.Art(0, y + 8, {"...AAAhhhA......", "...AAAAAAA......", "....AAAAB.......", ".....BB........."},
                       person.colors, view == Right);
    }
}

// The torso takes five rows from `y` and the legs three more. With y = 11 these are rows 11 to 15
// and 16 to 18, which leaves row 19 of the cell for the outline below the shoes.
static void DrawBody(Canvas& sprite, const Person& person, View view, int pattern, int y) {
    const bool side = view == Left || view == Right;
    if (side)
        sprite.Art(0, y,
                   {".....CCCCC......", "....CCCCCCC.....", "....CCDDCCC.....", "....CCDDCCD.....", "....CChhCCD....."},
                   person.colors, view == Right);
    else
        sprite.Art(0, y,
                   {"....CCCCCCCC....", "...CCCCCCCCCC...", "...CDCCCCCCDC...", "...hDCCCCCCDh...", "....DCCCCCCD...."},
                   person.colors);
    // The apron is visible in full from the front, while from behind only its straps and knot are
    // drawn. Side views have none. No colour pairs are passed, so its letters are palette colours.
    if (person.apron && view == Down)
        sprite.Art(0, y + 1, {".....w....w.....", ".....wWWWWw.....", ".....WWWWWW.....", ".....WWWWWW....."});
    if (person.apron && view == Up) sprite.Art(0, y + 3, {"....wwwWWwww....", ".......ww......."});

    // Indexed by pattern, then by row. The middle entry stands on both feet. In the outer two, one
    // shoe is a row higher than the other, on opposite sides, so that alternating them gives a
    // walk.
    static constexpr std::array<std::array<std::string_view, 3>, 3> front = {{
        {"....TTTTTTTT....", "....TTT..SSS....", "....SSS........."},
        {"....TTTTTTTT....", "....TTT..TTT....", "....SSS..SSS...."},
        {"....TTTTTTTT....", "....SSS..TTT....", ".........SSS...."},
    }};
    // The same for side views: a long stride, both legs together, and the legs passing each other.
    // They face left like the rest of the side art.
    static constexpr std::array<std::array<std::string_view, 3>, 3> profile = {{
        {".....TTTTTT.....", "....TTT..TT.....", "...SSS...SSS...."},
        {".....TTTTT......", ".....TTTTT......", "....SSSSS......."},
        {".....TTTTTT.....", ".....TTTTTT.....", "....SSSSSS......"},
    }};
    const auto& legs = (side ? profile : front)[size_t(pattern)];
    sprite.Art(0, y + 5, {legs[0], legs[1], legs[2]}, person.colors, view == Right);
    // Drawn after the legs, because it covers their upper two rows. Only the row of shoes still
    // shows the walk.
    if (person.skirt) {
        if (side)
            sprite.Art(0, y + 5, {"....CCCCCCC.....", "...DCCCCCCCD...."}, person.colors, view == Right);
        else
            sprite.Art(0, y + 5, {"...DCCCCCCCCD...", "...DDCCCCCCDD..."}, person.colors);
    }
}

// The body comes first, so that hair and beard can fall over it. The head takes rows 1 to 10,
// directly above the body, and leaves row 0 for the outline. The outline comes last because it has
// to follow the finished shape.
static void DrawPerson(Canvas& sprite, const Person& person, View view, int pattern) {
    DrawBody(sprite, person, view, pattern, 11);
    DrawHead(sprite, person, view, 1);
    sprite.Outline('k');
}

// Draws only the hero's scarf, as an overlay for the hero's sprite sheet.
static void DrawScarf(Canvas& sprite, View view, int pattern) {
    // Row 10 is the last row of the head and row 11 the first of the body, so the scarf covers the
    // neck that DrawPerson leaves there. Moving the head or body means moving this too. Unlike the
    // other sprites, it gets no outline.
    const int y = 10;
    switch (view) {
        case Down:
            sprite.Art(
                0, y,
                {"....RRRRRRRR....", "....rRRRRRRr....", ".........Rr.....", ".........RR.....", ".........yy....."});
            break;
        case Up:
            sprite.Art(
                0, y,
                {"....RRRRRRRR....", "....rRRRRRRr....", ".....Rr.........", ".....Rr.........", ".....yy........."});
            break;
        default: {
            // The end of the scarf is long in the two walking patterns and short in the idle one,
            // so it flutters while the hero walks. Only the side views do this; the front and back
            // views ignore the pattern.
            static constexpr std::string_view tails[] = {".........RRRRRy.", ".........RRR....", ".........RRRRyy."};
            sprite.Art(0, y, {"....RRRRRR......", "....rRRRRr......", tails[pattern]}, {}, view == Right);
        }
    }
}

// Front and back share one drawing, while the side views have their own, with the legs and paws as
// separate rows for each pattern.
static void DrawCat(Canvas& sprite, View view, int pattern) {
    if (view == Down || view == Up) {
        sprite.Art(0, 8,
                   {"....o......o....",  //
                    "....oo....oo....",  //
                    "....oooooooo....",  //
                    "....ookookoo....",  //
                    "....oofQQfoo....",  //
                    ".....offffo.....",  //
                    "....oWWWWWWo....",  //
                    "....oWWWWWWo....",  //
                    "....ooWWWWoo....",  //
                    "....oo.oo.oo....", "....WW.oo.WW...."});
        // From behind, the face is painted over with fur, and stripes and a tail are added. The
        // tail's left edge moves from column 6 to 8 with the pattern, so it swings.
        if (view == Up) {
            sprite.Box(5, 11, 6, 6, 'o');
            sprite.Box(5, 12, 6, 1, 'c');
            sprite.Box(5, 15, 6, 1, 'c');
            sprite.Box(7 + (pattern - 1), 12, 2, 6, 'c');
        }
        // Hides part of one white paw under fur, the left one in pattern 0 and the right one in
        // pattern 2, which looks like a step. The idle pattern shows both.
        if (pattern != 1) sprite.Box(pattern == 0 ? 4 : 10, 18, 2, 1, 'o');
    } else {
        // `legs` and `paws` belong together: entry n of both forms the two lowest rows of pattern
        // n.
        static constexpr std::string_view legs[] = {"..oo..o...oo..o.", "...oo.....oo....", "....oo.o..o.oo.."};
        static constexpr std::string_view paws[] = {"..WW.WW..WW...W.", "...WW.....WW....", "...WW..W.WW..WW."};
        sprite.Art(0, 8,
                   {".o..o.........o.",  //
                    ".oooo..........o",  //
                    ".okoo..........o",  //
                    "Qoooooocooocoooo",  //
                    ".WWoocoocoocooo.",  //
                    "..WWoooooooooo..",  //
                    "...WWWWoooWWoo..",  //
                    "...oo......ooo..", legs[pattern], paws[pattern]},
                   {}, view == Right);
    }
    sprite.Outline('k');
}

static void DrawGull(Canvas& sprite, View view, int pattern) {
    const int y = 5;
    // From the side, the body stays the same and only the wing changes: raised above the back in
    // pattern 0, level in 1 and hanging below the body in 2.
    if (view == Left || view == Right) {
        sprite.Art(0, y + 4,
                   {"..WWW...........", ".oWkWW..........", "oo.WWWWWWWWWg...", "....wWWWWWWwggg.", ".....wwwww......"},
                   {}, view == Right);
        if (pattern == 0)
            sprite.Art(
                0, y,
                {".......mg.......", ".......mgg......", "......WgggW.....", "......WWggW.....", "......WWWWW....."},
                {}, view == Right);
        if (pattern == 1) sprite.Art(0, y + 5, {"......ggggggmm..", ".......wggmm...."}, {}, view == Right);
        if (pattern == 2)
            sprite.Art(
                0, y + 7,
                {"......gggg......", "......wggg......", ".......ggm......", ".......gmm......", "........m......."},
                {}, view == Right);
    } else {
        // From behind, the eyes are painted in the body's white, which makes them disappear.
        const char face = view == Down ? 'k' : 'W';
        sprite.Box(6, y + 3, 4, 7, 'W');
        sprite.Dot(6, y + 4, face);
        sprite.Dot(9, y + 4, face);
        if (view == Down) sprite.Box(7, y + 5, 2, 2, 'o');
        sprite.Box(7, y + 10, 2, 2, 'g');
        static constexpr int lift[] = {-3, 0, 3};
        for (int i = 0; i < 6; ++i) {
            // Each wing has six columns, and the further out a column is, the more it is lifted or
            // lowered. In pattern 0 the column next to the body is at row 11 and the tip at 11 - 3
            // = 8; in pattern 2 the tip is at 14. Integer division rounds towards zero, so both
            // directions bend alike.
            const int rise = y + 6 + lift[pattern] * i / 5;
            sprite.Box(5 - i, rise, 1, 2, i > 3 ? 'm' : i ? 'g' : 'W');
            sprite.Box(10 + i, rise, 1, 2, i > 3 ? 'm' : i ? 'g' : 'W');
        }
    }
    sprite.Outline('k');
}

// Draws objects that open, light up or move. Each row is a different object, and its patterns are its states.
static void DrawThing(Canvas& sprite, View view, int state) {
    switch (view) {
        case Down: {  // a chest: shut, ajar, open
            sprite.Box(1, 10, 14, 8, 'c');
            sprite.Box(1, 17, 14, 1, 'b');
            sprite.Box(1, 10, 14, 1, 'b');
            // The lid gets flatter and moves up as the chest opens. Its lower edge is at top +
            // lid, which is 11, 8 or 5.
            const int lid = state == 0 ? 5 : state == 1 ? 4 : 3, top = state == 0 ? 6 : state == 1 ? 4 : 2;
            if (state) {
                // Fills the gap between the lid and the front with the dark inside, down to row
                // 10: rows 8 to 10 when ajar and 5 to 10 when open. The contents are drawn only
                // when it is open.
                sprite.Box(2, top + lid, 12, 10 - top - lid + 1, 'a');
                if (state == 2) sprite.Art(0, 8, {"....y.YyyY.y....", "...yYyyYyyyYy..."});
            }
            sprite.Box(1, top, 14, lid, 'e');
            sprite.Box(2, top, 12, 1, 'f');
            for (const int x : {2, 12}) {
                sprite.Box(x, top, 2, lid, 'm');
                sprite.Box(x, 11, 2, 6, 'm');
            }
            // When the chest is shut, the clasp covers the seam between lid and front. Otherwise
            // it sits two rows lower, on the front.
            sprite.Box(7, state ? 11 : 9, 2, 3, 'y');
            break;
        }
        case Left: {  // a door: shut, ajar, open
            sprite.Box(1, 1, 14, 18, 'b');
            sprite.Box(2, 2, 12, 17, 'a');
            sprite.Box(2, 16, 12, 3, 'd');
            // The leaf is hinged on the left, and the narrower it is, the more of the dark doorway
            // behind it shows. The doorway must be painted first.
            const int width = state == 0 ? 12 : state == 1 ? 7 : 3;
            sprite.Box(2, 2, width, 17, 'c');
            for (int x = 2; x < 2 + width; x += 3) sprite.Box(x, 2, 1, 17, 'e');
            sprite.Box(2, 5, width, 1, 'm');
            sprite.Box(2, 14, width, 1, 'm');
            // The knob stays near the leaf's free edge, at column 11 when shut and 6 when ajar. An
            // open leaf is only 3 wide and has no room for it.
            if (width > 4) sprite.Box(width - 1, 10, 2, 2, 'y');
            return sprite.Outline('k');
        }
        case Right: {  // a lamp: dark, glowing, lit
            sprite.Box(7, 9, 2, 9, 'm');
            sprite.Box(5, 17, 6, 2, 'd');
            sprite.Box(7, 9, 1, 9, 'g');
            sprite.Box(5, 2, 6, 7, state == 0 ? 'n' : state == 1 ? 'o' : 'Y');
            // The flame appears only when the lamp is on, over the glass. The frame is drawn after
            // both, so the metal keeps its edge.
            if (state) sprite.Box(7, 4, 2, 4, state == 1 ? 'y' : 'W');
            sprite.Frame(5, 2, 6, 7, 'm');
            sprite.Box(4, 1, 8, 1, 'd');
            sprite.Box(6, 0, 4, 1, 'd');
            sprite.Box(4, 9, 8, 1, 'd');
            break;
        }
        case Up:  // a well, with three frames of ripples
            // The discs go from the outside in: outer wall, rim, shaft and water. Posts, roof and
            // bucket follow, because they stand in front.
            sprite.Disc(8, 13, 7, 5.4, 'm');
            sprite.Disc(8, 11.5, 7, 4.6, 'g');
            sprite.Disc(8, 11.5, 5, 3, 'n');
            sprite.Disc(8, 12, 4.4, 2.2, 'u');
            // The two ripples move in opposite directions: over the three states the first starts
            // at column 5, 6 and 7, the second at 9, 8 and 7.
            sprite.Box(5 + state, 11, 3 + state % 2, 1, 't');
            sprite.Box(9 - state, 13, 2, 1, 's');
            for (const int x : {2, 6, 10, 13}) sprite.Box(x, 15, 1, 2, 'd');
            sprite.Box(1, 2, 1, 10, 'b');
            sprite.Box(14, 2, 1, 10, 'b');
            sprite.Box(1, 2, 14, 1, 'c');
            sprite.Box(0, 1, 16, 1, 'e');
            sprite.Box(8, 3, 1, 5, 'f');
            sprite.Art(0, 6, {".......eee......", ".......ccc......"});
            break;
    }
    sprite.Outline('k');
}

void DrawPeople(const std::string& folder) {
    const std::string characters = folder + "Characters/";
    const std::pair<const char*, Person> people[] = {
        {"Hero", {"AcBbCsDuTnSa"}},
        {"Mira", {"AoBrC3D2T2Sb", true, true}},
        {"Keeper", {"AwBgCrDaTdSa", false, false, true, true}},
    };
    for (const auto& [name, person] : people)
        SaveSheet(characters + name + ".png",
                  [&](Canvas& sprite, View view, int pattern) { DrawPerson(sprite, person, view, pattern); });
    // Has the same cells as Hero.png, so the scarf for a view and pattern fits on the hero's
    // sprite for the same ones.
    SaveSheet(characters + "Scarf.png", DrawScarf);
    SaveSheet(characters + "Cat.png", DrawCat);
    SaveSheet(characters + "Gull.png", DrawGull);
    SaveSheet(characters + "Things.png", DrawThing);

    // Also three by four cells, but of 12 x 4 pixels. Each contains the same ellipse, so the
    // shadow looks the same for every view and pattern.
    Canvas shadow(36, 16);
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 3; ++x) shadow.Disc(12 * x + 6, 4 * y + 2, 5, 2, 'k');
    shadow.Fade(0.35);
    shadow.Save(characters + "Shadow.png");
}

}  // namespace sample
