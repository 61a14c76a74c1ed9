// The frame, cursors and icons used by messages and choices, and the wipe image for a transition.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "canvas.h"
#include "pictures.h"

namespace sample {

void DrawWindows(const std::string& folder) {
    Canvas waiting(8, 32);  // the wait cursor: a small flame, in four vertically stacked frames
    static constexpr int sway[] = {0, 1, 0, -1};
    for (int frame = 0; frame < 4; ++frame) {
        const int y = frame * 8, x = 4 + sway[frame];
        waiting.Box(x - 1, y, 1, 2, 'o');
        waiting.Box(2, y + 3, 4, 3, 'o');
        waiting.Box(x - 2, y + 2, 3, 2, 'o');
        waiting.Box(3, y + 4, 2, 2, frame % 2 ? 'Y' : 'y');
        waiting.Box(3, y + 6, 2, 1, 'y');
    }
    waiting.Save(folder + "Window/Skin.png");

    // A nine-slice image with 4 x 4 cells: the corners keep their size, and the edges and centre are stretched.
    Canvas frame(12, 12);
    Color night = Paint('n');
    night = MixColors(night, Paint('k'), 0.45);
    night.alpha = 225;
    for (int y = 1; y < 11; ++y)
        for (int x = 1; x < 11; ++x) frame.Dot(x, y, night);
    frame.Frame(0, 0, 12, 12, 'k');
    frame.Frame(1, 1, 10, 10, 'e');
    frame.Box(1, 1, 10, 1, 'f');
    frame.Frame(2, 2, 8, 8, 'k');
    for (const int x : {0, 11})
        for (const int y : {0, 11}) frame.Erase(x, y);
    for (const int x : {2, 9})
        for (const int y : {2, 9}) frame.Dot(x, y, 'y');
    frame.Save(folder + "Window/Frame.png");

    Canvas cursor(12, 24);
    for (int step = 0; step < 2; ++step) {
        Color light = Paint(step ? 'Y' : 'y');
        light.alpha = 70;
        for (int y = 1; y < 11; ++y)
            for (int x = 1; x < 11; ++x) cursor.Dot(x, 12 * step + y, light);
        cursor.Frame(0, 12 * step, 12, 12, step ? 'Y' : 'y');
        for (const int x : {0, 11})
            for (const int y : {0, 11}) cursor.Erase(x, 12 * step + y);
    }
    cursor.Save(folder + "Window/Cursor.png");

    Canvas oil(10, 10), shell(10, 10), key(10, 10);
    oil.Art(0, 0,
            {"....kk....", "...kffk...", "....bb....", "...kttk...", "..ktyytk..", ".ktyYyytk.", ".ktyyyytk.",
             ".ktyyyytk.", ".kooooook.", "..kkkkkk.."});
    shell.Art(0, 0,
              {"...kkkk...", "..kWQWQk..", ".kQWQWQWk.", "kWQWQWQWQk", "kWQWQWQWQk", "kQWQWQWQqk", ".kQWQWQqk.",
               "..kQWQqk..", "...kqqk...", "....kk...."});
    key.Art(0, 0,
            {".kkkk.....", "kWwwgk....", "kwkkgk....", "kwkkgk....", "kgwggkkkkk", ".kkkkwwwwk", "....kkkgkg",
             "......kgkg", "......kkkk", ".........."});
    oil.Save(folder + "BasicData/icon001.png");
    shell.Save(folder + "BasicData/icon002.png");
    key.Save(folder + "BasicData/icon003.png");

    // Dark pixels change first, so the wipe is a wave that rolls in from the right.
    Canvas wipe(640, 480);
    for (int y = 0; y < wipe.height; ++y)
        for (int x = 0; x < wipe.width; ++x) {
            const double crest =
                26 * std::sin(y * std::numbers::pi / 60) + 14 * std::sin(y * std::numbers::pi / 24 + 1);
            const auto grey = uint8_t(std::clamp(255 * (wipe.width - x + crest + 40) / (wipe.width + 80), 0.0, 255.0));
            wipe.Dot(x, y, Color{grey, grey, grey});
        }
    wipe.Save(folder + "Effects/Wipe.png", 1);
}

}  // namespace sample
