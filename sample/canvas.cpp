#include "canvas.h"

#include <cmath>

#include "exit_on_failure.h"
#include "game/data/mix.h"
#include "library/image/image_file.h"

namespace sample {

Color Paint(char letter) {
    static constexpr struct {
        char letter;
        uint32_t rgb;
    } palette[] = {
        {'k', 0x2B2233}, {'d', 0x4B3B4F}, {'m', 0x7A6470}, {'g', 0xA8959A}, {'w', 0xD9CFC7}, {'W', 0xFFF6E4},
        {'1', 0x2C5348}, {'2', 0x3C7350}, {'3', 0x559457}, {'4', 0x7FB55F}, {'5', 0xB4D679}, {'a', 0x472C2A},
        {'b', 0x6C4334}, {'c', 0x966342}, {'e', 0xC28F5A}, {'f', 0xE4BE83}, {'F', 0xF3DDAE}, {'r', 0x863045},
        {'R', 0xBF4B50}, {'o', 0xE5854F}, {'y', 0xF5C35A}, {'Y', 0xFFE9A0}, {'n', 0x22305A}, {'u', 0x315890},
        {'s', 0x4788BC}, {'t', 0x78BED6}, {'v', 0xB4E4E2}, {'p', 0x603A72}, {'q', 0xA25C93}, {'Q', 0xE298AC},
        {'h', 0xF4CDA6}, {'H', 0xD59C7C},
    };
    for (const auto& paint : palette)
        if (paint.letter == letter) return library::FromARGB(0xFF000000 | paint.rgb);
    return {0, 0, 0, 0};
}

Color MixColors(Color from, Color to, double amount) {
    const auto mix = [&](int a, int b) { return uint8_t(std::lround(a + (b - a) * std::clamp(amount, 0.0, 1.0))); };
    return {mix(from.red, to.red), mix(from.green, to.green), mix(from.blue, to.blue), mix(from.alpha, to.alpha)};
}

double Noise(int x, int y, int seed) {
    return varn::Mix(uint32_t(x) * 73856093u ^ uint32_t(y) * 19349663u ^ uint32_t(seed) * 83492791u) / 4294967296.0;
}

double SmoothNoise(double x, double y, int period, int seed) {
    const int left = int(std::floor(x)), top = int(std::floor(y));
    const auto ease = [](double t) { return t * t * (3 - 2 * t); };
    const auto corner = [&](int dx, int dy) {
        const auto wrap = [&](int v) { return (v % period + period) % period; };
        return Noise(wrap(left + dx), wrap(top + dy), seed);
    };
    const double u = ease(x - left), v = ease(y - top);
    return std::lerp(std::lerp(corner(0, 0), corner(1, 0), u), std::lerp(corner(0, 1), corner(1, 1), u), v);
}

void Canvas::Dot(int x, int y, Color color) {
    if (!Inside(x, y) || color.alpha == 0) return;
    Color& pixel = pixels[size_t(y * width + x)];
    const int alpha = color.alpha + pixel.alpha * (255 - color.alpha) / 255;
    Color below = pixel;
    if (below.alpha == 0) below = color;
    pixel = MixColors(below, color, double(color.alpha) / alpha);
    pixel.alpha = uint8_t(alpha);
}

void Canvas::Erase(int x, int y) {
    if (Inside(x, y)) pixels[size_t(y * width + x)] = {0, 0, 0, 0};
}

void Canvas::Box(int x, int y, int boxWidth, int boxHeight, char paint) {
    for (int dy = 0; dy < boxHeight; ++dy)
        for (int dx = 0; dx < boxWidth; ++dx) Dot(x + dx, y + dy, paint);
}

void Canvas::Frame(int x, int y, int boxWidth, int boxHeight, char paint) {
    Box(x, y, boxWidth, 1, paint);
    Box(x, y + boxHeight - 1, boxWidth, 1, paint);
    Box(x, y, 1, boxHeight, paint);
    Box(x + boxWidth - 1, y, 1, boxHeight, paint);
}

void Canvas::Disc(double x, double y, double radiusX, double radiusY, char paint) {
    for (int py = int(y - radiusY) - 1; py <= y + radiusY + 1; ++py)
        for (int px = int(x - radiusX) - 1; px <= x + radiusX + 1; ++px) {
            const double dx = (px + 0.5 - x) / radiusX, dy = (py + 0.5 - y) / radiusY;
            if (dx * dx + dy * dy <= 1) Dot(px, py, paint);
        }
}

void Canvas::Line(int x, int y, int toX, int toY, char paint) {
    const int steps = std::max({std::abs(toX - x), std::abs(toY - y), 1});
    for (int i = 0; i <= steps; ++i)
        Dot(x + int(std::lround(double(toX - x) * i / steps)), y + int(std::lround(double(toY - y) * i / steps)),
            paint);
}

void Canvas::Art(int x, int y, std::initializer_list<std::string_view> rows, std::string_view swap, bool mirror) {
    for (const auto row : rows) {
        for (int i = 0; i < int(row.size()); ++i) {
            char letter = row[size_t(mirror ? int(row.size()) - 1 - i : i)];
            for (size_t pair = 0; pair + 1 < swap.size(); pair += 2)
                if (swap[pair] == letter) {
                    letter = swap[pair + 1];
                    break;
                }
            Dot(x + i, y, letter);
        }
        ++y;
    }
}

void Canvas::Copy(const Canvas& from, int x, int y, bool mirror) {
    for (int dy = 0; dy < from.height; ++dy)
        for (int dx = 0; dx < from.width; ++dx) Dot(x + dx, y + dy, from.Get(mirror ? from.width - 1 - dx : dx, dy));
}

void Canvas::Fade(double amount) {
    for (Color& pixel : pixels) pixel.alpha = uint8_t(pixel.alpha * amount);
}

void Canvas::Outline(char paint) {
    const std::vector<Color> drawn = pixels;
    const auto isDrawn = [&](int x, int y) { return Inside(x, y) && drawn[size_t(y * width + x)].alpha == 255; };
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            if (!isDrawn(x, y) && (isDrawn(x - 1, y) || isDrawn(x + 1, y) || isDrawn(x, y - 1) || isDrawn(x, y + 1)))
                Dot(x, y, paint);
}

void Canvas::Save(const std::string& path, int scale) const {
    library::Image image = library::MakeImage(width * scale, height * scale, library::ARGB32);
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x) image.Row<uint32_t>(y)[x] = library::ToARGB(Get(x / scale, y / scale));
    ExitOnFailure(image && library::WritePNG(path, image, 9), path);
}

}  // namespace sample
