// Full-screen images, the portrait, the lamp's glow and the loading bar.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "canvas.h"
#include "font.h"
#include "pictures.h"

namespace sample {

static constexpr int Width = 320, Height = 240;

// Mixes two colours with 2 x 2 ordered dithering, which gives five levels for `amount` from 0 to 1.
static Color Dithered(Color from, Color to, double amount, int x, int y) {
    // An amount of 0.5 exceeds 0.2 and 0.4, which lie on a diagonal, so half of the pixels change
    // colour in a checkerboard. The coordinates must not be negative, because they index the
    // table.
    static constexpr double threshold[2][2] = {{0.2, 0.6}, {0.8, 0.4}};
    return amount > threshold[y % 2][x % 2] ? to : from;
}

// Returns the colour at `position` (0 to 1) in a dithered gradient through `paints`, which are listed from top to
// bottom.
static Color Gradient(std::string_view paints, double position, int x, int y) {
    // The limit of 0.999 keeps index + 1 inside `paints`: with seven colours, position 1 becomes
    // 5.994, which mixes the last two. At least two colours are required.
    const double at = std::clamp(position, 0.0, 0.999) * double(paints.size() - 1);
    const size_t index = size_t(at);
    return Dithered(Paint(paints[index]), Paint(paints[index + 1]), at - double(index), x, y);
}

static void DrawSea(Canvas& scene, int horizon, std::string_view paints, char light) {
    for (int y = horizon; y < scene.height; ++y) {
        const double depth = double(y - horizon) / (scene.height - horizon);
        for (int x = 0; x < scene.width; ++x) scene.Dot(x, y, Gradient(paints, depth, x, y));
    }
    for (int i = 0; i < 260; ++i) {  // waves: short and dense at the horizon, long in the foreground
        // The exponent pulls the values towards 0, the horizon: 0.5 becomes about 0.33. That is
        // why the waves are denser there. The same depth also determines their length.
        const double depth = std::pow(Noise(i, 1, 21), 1.6);
        const int y = horizon + 1 + int(depth * (scene.height - horizon - 2)),
                  length = 2 + int(depth * 12 * (0.5 + Noise(i, 2, 21)));
        const int x = int(Noise(i, 3, 21) * scene.width);
        for (int dx = 0; dx < length; ++dx)
            scene.Dot((x + dx) % scene.width, y,
                      Noise(i, 4, 21) < 0.3 ? light : paints[size_t(depth * 0.99 * double(paints.size() - 1))]);
    }
}

static void DrawClouds(Canvas& scene, int top, int bottom, std::string_view paints) {  // highlight, mid-tone, shadow
    for (int y = top; y < bottom; ++y)
        for (int x = 0; x < scene.width; ++x) {
            // Three layers of noise with weights that add up to 1. The third argument is the
            // number of noise steps across the 320 pixel width, such as 320 / 40 = 8, and has to
            // change along with the divisor of x for the image to tile.
            const auto puff = [&](double dy) {
                return 0.6 * SmoothNoise(x / 40.0, (y + dy) / 12.0, 8, 31) +
                       0.3 * SmoothNoise(x / 10.0, (y + dy) / 4.0, 32, 32) +
                       0.1 * SmoothNoise(x / 4.0, (y + dy) / 2.0, 80, 33);
            };
            // `middle` is 0 at the top of the band and 1 halfway down, which lowers the limit for
            // a cloud from 0.72 to 0.56. Clouds are therefore thickest in the middle and thin out
            // towards both edges.
            const double here = puff(0), middle = (y - top) * (bottom - y) * 4.0 / ((bottom - top) * (bottom - top));
            if (here < 0.72 - 0.16 * middle) continue;
            scene.Dot(x, y,
                      puff(-4) < 0.68 - 0.16 * middle  ? paints[0]
                      : puff(4) < 0.68 - 0.16 * middle ? paints[2]
                                                       : paints[1]);
        }
}

static void DrawStars(Canvas& scene, int bottom) {
    for (int i = 0; i < 90; ++i) {
        // The exponent moves stars towards the top of the sky. Callers draw the clouds afterwards,
        // so that these hide the stars behind them.
        const int x = int(Noise(i, 1, 41) * scene.width), y = int(std::pow(Noise(i, 2, 41), 1.4) * bottom);
        scene.Dot(x, y, i % 7 == 0 ? 'W' : i % 2 ? 't' : 's');
        if (i % 15 == 0)
            for (const auto& [dx, dy] : {std::pair{-1, 0}, {1, 0}, {0, -1}, {0, 1}}) scene.Dot(x + dx, y + dy, 's');
    }
}

static void DrawGlow(Canvas& scene, int x, int y, int radius, char paint, double strength) {
    for (int dy = -radius; dy <= radius; ++dy)
        for (int dx = -radius; dx <= radius; ++dx) {
            const double falloff = 1 - std::hypot(dx, dy) / radius;
            if (falloff <= 0) continue;
            Color light = Paint(paint);
            // Rounding down to eighths turns the glow into visible rings. Halfway out, falloff is
            // 0.5, and 0.25 * 8 = 2 gives a quarter of `strength`. Beyond about 65% of the radius
            // the result is 0, so the visible light is smaller than `radius`. `strength` must not
            // exceed 1, or the alpha value wouldn't fit.
            light.alpha = uint8_t(255 * strength * std::floor(falloff * falloff * 8) / 8);
            scene.Dot(x + dx, y + dy, light);
        }
}

static void DrawHouse(Canvas& scene, int x, int y, int width, char roof) {  // (x, y) is its bottom left corner
    const int wall = 7, peak = width / 2;
    scene.Box(x, y - wall, width, wall, 'd');
    scene.Box(x, y - wall, 1, wall, 'm');
    // The roof gets two pixels narrower with each row. A house 14 wide has seven rows, from 16
    // pixels at the dark eaves to 4 at the top.
    for (int row = 0; row <= peak - 1; ++row)
        scene.Box(x - 1 + row, y - wall - 1 - row, width + 2 - 2 * row, 1, row ? roof : 'k');
    for (int window = x + 2; window + 2 < x + width; window += 5) {
        // The noise depends on the window's position, and the next line repeats the same call, so
        // only lit windows get a highlight.
        scene.Box(window, y - wall + 2, 2, 3, Noise(window, y, 51) > 0.3 ? 'y' : 'n');
        if (Noise(window, y, 51) > 0.3) scene.Dot(window, y - wall + 2, 'Y');
    }
}

// Painted from back to front, as each step covers the previous ones: sky, stars, moon, clouds,
// sea, land, houses, pier and finally the text.
static Canvas Title() {
    Canvas scene(Width, Height);
    const int horizon = 150;
    for (int y = 0; y < horizon; ++y)
        for (int x = 0; x < Width; ++x) scene.Dot(x, y, Gradient("knnupqQoy", double(y) / horizon, x, y));
    DrawStars(scene, 90);
    for (int y = 58; y < 82; ++y)  // the moon
        for (int x = 278; x < 302; ++x)
            if (std::hypot(x - 290, y - 70) < 11 && std::hypot(x - 286, y - 67.5) > 9.8) scene.Dot(x, y, 'Y');
    DrawClouds(scene, 84, 134, "Qqp");
    DrawSea(scene, horizon, "oqpunnk", 'Q');

    // A headland with the village, and hills in the background.
    for (int x = 0; x < Width; ++x) {
        // The sum of the waves can drop to -3, so the height is limited to 0 below. The hills rise
        // gradually between x = 130 and 190 instead of starting with a cliff.
        const int far = int(12 + 10 * std::sin(x / 46.0 + 2) + 5 * std::sin(x / 17.0));
        if (x > 130)
            scene.Box(x, horizon - std::max(0, far * std::min(x - 130, 60) / 60), 1,
                      std::max(0, far * std::min(x - 130, 60) / 60), 'p');
        // The headland has its full height up to x = 136 and slopes down to nothing at 196.
        const double slope = std::clamp((196.0 - x) / 60, 0.0, 1.0);
        const int near = int(slope * (34 + 6 * std::sin(x / 21.0) + 3 * std::sin(x / 7.0)));
        scene.Box(x, horizon + 6 - near, 1, near + int(8 * slope), 'k');
        if (near > 2) scene.Dot(x, horizon + 6 - near, '1');
    }
    // The five houses higher up the hill come first, so that the roofs of the lower ones overlap
    // them.
    const struct {
        int x, y, width;
        char roof;
    } houses[] = {{8, 128, 14, 'r'},  {30, 123, 16, 'r'},  {52, 130, 12, 'p'}, {70, 126, 15, 'r'},
                  {92, 133, 12, 'r'}, {18, 144, 16, 'r'},  {44, 146, 14, 'p'}, {66, 144, 17, 'r'},
                  {92, 148, 13, 'r'}, {114, 145, 14, 'p'}, {136, 150, 12, 'r'}};
    for (const auto& house : houses) DrawHouse(scene, house.x, house.y, house.width, house.roof);

    // The pier with its lamp, and the light on the water.
    for (int x = 150; x < 246; ++x) {
        scene.Box(x, 163, 1, 2, x % 9 == 0 ? 'a' : 'b');
        scene.Dot(x, 162, 'e');
        if (x % 16 < 2) scene.Box(x, 165, 1, 9, 'a');
    }
    scene.Box(236, 136, 2, 26, 'k');
    scene.Box(233, 128, 8, 9, 'k');
    scene.Box(234, 129, 6, 7, 'y');
    scene.Box(235, 130, 4, 5, 'W');
    scene.Box(232, 127, 10, 1, 'k');
    scene.Box(235, 125, 4, 2, 'k');
    // Follows the lamp, because its light is blended over what is already there.
    DrawGlow(scene, 237, 132, 44, 'y', 0.75);
    for (int y = 176; y < 236; y += 2) {
        // The reflection widens towards the viewer: without the noise, half its width is 3 at the
        // top and 11 at the bottom. Every other row is left out, so the water shows through.
        const int halfWidth = 3 + (y - 176) / 7 + int(4 * Noise(y, 0, 61));
        scene.Box(237 - halfWidth + int(3 * Noise(y, 1, 61)), y, halfWidth * 2, 1, y < 200 ? 'Y' : 'y');
    }
    // The dark copy, two pixels down and to the right, is the shadow and must come first.
    DrawText(scene, "Lantern Bay", 22, 22, 4, 'k', 2);
    DrawText(scene, "Lantern Bay", 20, 20, 4, 'Y', 2);
    return scene;
}

static Canvas Portrait() {
    Canvas face(48, 48);
    face.Disc(24, 24, 23.5, 23.5, 'n');
    face.Disc(24, 24, 22, 22, 'u');
    face.Disc(24, 22, 15.5, 17, 'R');  // back hair
    face.Disc(24, 29, 15.5, 13, 'R');
    face.Disc(24, 50, 17, 13, '1');  // shoulders
    face.Disc(24, 49, 15, 11.5, '3');
    face.Box(20, 33, 8, 7, 'H');  // neck
    face.Disc(24, 39, 5, 3, 'h');
    face.Disc(24, 24, 11, 12.5, 'h');  // face
    face.Disc(24, 33.5, 6, 2.5, 'h');
    face.Disc(24, 13, 14, 8.5, 'o');  // front hair
    face.Disc(19, 11, 7, 4, 'y');
    face.Disc(19, 12.5, 7.5, 4, 'o');
    // Six strands of hair, alternately 2 and 4 pixels long, with a one pixel gap between them.
    for (int i = 0; i < 6; ++i) face.Box(13 + i * 4, 19, 3, 2 + i % 2 * 2, 'o');
    face.Disc(12, 26, 2.6, 12, 'o');
    face.Disc(36, 26, 2.6, 12, 'o');
    face.Box(13, 24, 1, 12, 'R');
    face.Box(34, 24, 1, 12, 'R');
    face.Art(16, 24, {".kkk......kkk...", "kWukk....kkuWk..", ".Wuu......uuW...", ".wu........uw..."});
    face.Box(23, 29, 2, 1, 'H');
    face.Box(21, 32, 6, 1, 'R');
    face.Dot(20, 31, 'H');
    face.Dot(27, 31, 'H');
    face.Box(15, 29, 3, 2, 'Q');
    face.Box(30, 29, 3, 2, 'Q');
    // Copying only the pixels within the circle cuts off shoulders and hair that extend beyond the
    // round backdrop. The corners stay as they are on a new canvas.
    Canvas round(48, 48);
    for (int y = 0; y < 48; ++y)
        for (int x = 0; x < 48; ++x)
            if (std::hypot(x - 23.5, y - 23.5) < 23.4) round.Dot(x, y, face.Get(x, y));
    // The circle is about 145 pixels long, so 400 steps leave no gaps in the border.
    for (int step = 0; step < 400; ++step) {
        const double angle = step * std::numbers::pi / 200;
        round.Dot(int(std::lround(23.5 + 23 * std::cos(angle))), int(std::lround(23.5 + 23 * std::sin(angle))), 'e');
    }
    return round;
}

void DrawScenes(const std::string& folder) {
    Title().Save(folder + "Pictures/Title.png");
    Portrait().Save(folder + "Pictures/Mira.png");

    Canvas glow(64, 64);
    DrawGlow(glow, 32, 32, 32, 'y', 0.9);
    // A smaller white glow over the yellow one makes the centre brighter.
    DrawGlow(glow, 32, 32, 14, 'W', 0.8);
    glow.Save(folder + "Pictures/Glow.png");

    Canvas sky(Width, Height);  // tiles horizontally
    // The gradient ends at row 84, where the sea begins.
    for (int y = 0; y < 84; ++y)
        for (int x = 0; x < Width; ++x) sky.Dot(x, y, Gradient("nupqQoy", y / 84.0, x, y));
    DrawStars(sky, 40);
    DrawClouds(sky, 34, 78, "FQq");
    DrawSea(sky, 84, "yoqpuun", 'Q');
    sky.Save(folder + "Backdrop/Sky.png");

    Canvas mist(Width, Height);
    for (int y = 0; y < Height; ++y)
        for (int x = 0; x < Width; ++x) {
            const double thick =
                0.65 * SmoothNoise(x / 80.0, y / 60.0, 4, 71) + 0.35 * SmoothNoise(x / 20.0, y / 15.0, 16, 72);
            Color white = Paint('v');
            // Gives seven levels of opacity in steps of 14, from 0 to 84. A thickness of 0.5 gives
            // int(2.4) = 2 and so 28, while anything up to 0.38 is fully transparent.
            white.alpha = uint8_t(14 * std::clamp(int((thick - 0.38) * 20), 0, 6));
            mist.Dot(x, y, white);
        }
    mist.Save(folder + "Backdrop/Mist.png");

    Canvas loading(Width, Height, Paint('k'));
    DrawGlow(loading, 160, 96, 60, 'o', 0.5);
    loading.Box(154, 88, 12, 16, 'y');
    loading.Box(157, 91, 6, 11, 'W');
    loading.Frame(153, 87, 14, 18, 'e');
    loading.Box(151, 85, 18, 2, 'e');
    loading.Box(156, 82, 8, 3, 'c');
    loading.Box(151, 105, 18, 2, 'e');
    // Two pixels larger than the 200 x 6 bar on every side, so the bar fits inside with a one
    // pixel gap to the frame's line.
    loading.Frame(58, 146, 204, 10, 'm');
    loading.Save(folder + "Loading.png");
    Canvas bar(200, 6);
    for (int x = 0; x < bar.width; ++x) {
        bar.Box(x, 0, 1, 6, 'o');
        bar.Box(x, 0, 1, 2, 'y');
    }
    bar.Save(folder + "LoadingBar.png");
}

}  // namespace sample
