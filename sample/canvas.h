// A small drawing board for the sample game's pictures. They are drawn at half size, pixel by pixel, and saved with
// every dot doubled, so that all of them share one grain.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "library/image/color_format.h"

namespace sample {

using library::Color;

// The paint box: one letter for each colour, also in drawings made of letters. '.' is clear.
Color Paint(char letter);

Color MixColors(Color from, Color to, double amount);

// The same number for the same place, 0 to 1.
double Grain(int x, int y, int seed = 0);
double Clouds(double x, double y, int period, int seed);  // soft hills and valleys that repeat after `period`

class Canvas {
public:
    Canvas(int width, int height, Color color = {0, 0, 0, 0})
        : width(width), height(height), pixels(size_t(width * height), color) {}

    const int width, height;

    Color Get(int x, int y) const { return Inside(x, y) ? pixels[size_t(y * width + x)] : Color{0, 0, 0, 0}; }
    void Dot(int x, int y, Color color);  // laid over what is there, by its alpha
    void Dot(int x, int y, char paint) { Dot(x, y, Paint(paint)); }
    void Erase(int x, int y);
    void Box(int x, int y, int boxWidth, int boxHeight, char paint);
    void Frame(int x, int y, int boxWidth, int boxHeight, char paint);
    void Disc(double x, double y, double radiusX, double radiusY, char paint);
    void Line(int x, int y, int toX, int toY, char paint);

    // A drawing made of letters. `swap` holds pairs: a letter of the drawing, the paint to use for it.
    void Art(int x, int y, std::initializer_list<std::string_view> rows, std::string_view swap = {},
             bool mirror = false);
    void Copy(const Canvas& from, int x, int y, bool mirror = false);

    void Fade(double amount);  // makes everything clearer

    // Dark lines round everything that is drawn so far.
    void Outline(char paint);

    void Save(const std::string& path, int scale = 2) const;

private:
    bool Inside(int x, int y) const { return x >= 0 && y >= 0 && x < width && y < height; }
    std::vector<Color> pixels;
};

}  // namespace sample
