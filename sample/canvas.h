// A small canvas for drawing the sample game's images. They are drawn as pixel art at half size and by default scaled
// up 2x when saved, so that they all have the same pixel size.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "library/image/color_format.h"

namespace sample {

using library::Color;

// Returns the palette colour for a letter. ASCII art uses the same letters; '.' is transparent.
Color Paint(char letter);

Color MixColors(Color from, Color to, double amount);

// Returns a pseudo-random number from 0 to 1 that depends only on the arguments.
double Noise(int x, int y, int seed = 0);
double SmoothNoise(double x, double y, int period, int seed);  // smooth value noise that repeats after `period`

class Canvas {
public:
    Canvas(int width, int height, Color color = {0, 0, 0, 0})
        : width(width), height(height), pixels(size_t(width * height), color) {}

    const int width, height;

    Color Get(int x, int y) const { return Inside(x, y) ? pixels[size_t(y * width + x)] : Color{0, 0, 0, 0}; }
    void Dot(int x, int y, Color color);  // alpha-blends the colour over the pixel
    void Dot(int x, int y, char paint) { Dot(x, y, Paint(paint)); }
    void Erase(int x, int y);
    void Box(int x, int y, int boxWidth, int boxHeight, char paint);
    void Frame(int x, int y, int boxWidth, int boxHeight, char paint);
    void Disc(double x, double y, double radiusX, double radiusY, char paint);
    void Line(int x, int y, int toX, int toY, char paint);

    // Draws ASCII art. `swap` holds pairs of letters: one in the art, then the palette letter to use instead.
    void Art(int x, int y, std::initializer_list<std::string_view> rows, std::string_view swap = {},
             bool mirror = false);
    void Copy(const Canvas& from, int x, int y, bool mirror = false);

    void Fade(double amount);  // multiplies every pixel's alpha by `amount`

    // Draws a one-pixel outline around all opaque pixels.
    void Outline(char paint);

    void Save(const std::string& path, int scale = 2) const;

private:
    bool Inside(int x, int y) const { return x >= 0 && y >= 0 && x < width && y < height; }
    std::vector<Color> pixels;
};

}  // namespace sample
