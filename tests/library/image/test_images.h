// Test helpers: conversion between small images and lists of pixel values, and images of random noise.
#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "library/image/image.h"

namespace library {

using Pixels = std::vector<uint32_t>;

// Returns each pixel's bytes as a little-endian integer, row by row.
inline Pixels ReadPixels(const ImageView& image) {
    Pixels pixels;
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x) {
            uint32_t pixel = 0;
            std::copy_n(image.At(x, y), std::min<int>(image.format.bytesPerPixel, 4),
                        reinterpret_cast<uint8_t*>(&pixel));
            pixels.push_back(pixel);
        }
    return pixels;
}

inline Image MakeImage(int width, const ColorFormat& format, const Pixels& pixels) {
    Image image = MakeImage(width, int(pixels.size()) / width, format);
    for (size_t i = 0; i < pixels.size(); ++i)
        std::copy_n(reinterpret_cast<const uint8_t*>(&pixels[i]), format.bytesPerPixel,
                    image.At(int(i) % width, int(i) / width));
    return image;
}

struct Noise {
    uint32_t state = 12345;
    uint32_t operator()() {
        state ^= state << 13;
        state ^= state >> 17;
        return state ^= state << 5;
    }
};

inline Image MakeNoise(int width, int height, const ColorFormat& format) {
    Pixels pixels(size_t(width) * height);
    std::ranges::generate(pixels, Noise());
    return MakeImage(width, format, pixels);
}

}  // namespace library
