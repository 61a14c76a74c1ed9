// Fixture and helpers for drawing text on a small hidden screen, with the software renderer or the GPU.
#pragma once
#include <gtest/gtest.h>

#include <algorithm>

#include "library/core/handles.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/image/image.h"
#include "library/window/window.h"
#include "platform/window.h"
#include "tests/library/graphics/graphics_test.h"
#include "tests/support/support.h"

namespace library {

constexpr Smoothing Smooth = Smoothing::Finer;
struct GlyphStyle {
    Smoothing smoothing;
    int outline;
};
// A loop over this table covers both smoothing modes, each without an outline and with an outline
// of 2.
constexpr GlyphStyle GlyphStyles[] = {{Smoothing::None, 0}, {Smoothing::None, 2}, {Smooth, 0}, {Smooth, 2}};
constexpr Color Red = {255, 0, 0}, Green = {0, 255, 0};

class Text : public testing::TestWithParam<Renderer> {
protected:
    static constexpr int Width = 320, Height = 240;

    // The screen mode and renderer are chosen before the window and graphics start, and fonts
    // start last. TearDown ends the three in the opposite order. The ASSERT checks end the setup
    // early, because the later steps need the earlier ones.
    void SetUp() override {
        platform::UseHiddenDisplay();
        EXPECT_TRUE(ChangeScreenMode({Width, Height}));
        SelectRenderer(GetParam());
        ASSERT_TRUE(StartWindow());
        SetRunsInBackground(true);
        ASSERT_TRUE(StartGraphics());
        StartFonts();
        // Stops the test if graphics started on the other kind of renderer, since its results
        // would then say nothing about the parameter.
        ASSERT_EQ(UsesGpu(), GetParam() != Renderer::Software);
        SetRenderTarget(BackScreen);
    }
    void TearDown() override {
        EndFonts();
        EndGraphics();
        EndWindow();
        platform::UseHiddenDisplay(false);
    }

    // Runs `draw` on a black screen and returns the result.
    template <class Draw>
    static Image Render(Draw draw) {
        ClearScreen();
        draw();
        auto image = ReadTexture(BackScreen);
        EXPECT_TRUE(image);
        return *std::move(image);
    }
};

// Sets the alpha bits to 255, so that colours compare by red, green and blue alone.
inline Color At(const Image& image, int x, int y) { return FromARGB(image.Row<uint32_t>(y)[x] | 0xFF000000); }

// Returns the bounding box of the pixels for which `isText` is true.
template <class IsText>
Rect FindBounds(const Image& image, IsText isText) {
    // The box starts inside out, so the first match sets all four edges; without a match it stays
    // that way. Right and bottom are exclusive: a single match at (5, 7) gives {5, 7, 6, 8}.
    Rect box = {image.width, image.height, 0, 0};
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x)
            if (isText(At(image, x, y)))
                box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x + 1),
                       std::max(box.bottom, y + 1)};
    return box;
}
inline Rect FindBounds(const Image& image) {
    // One channel above 100 is enough, so coloured outlines count as text while the faintest
    // smoothed edges don't.
    return FindBounds(image, [](Color c) { return std::max({c.red, c.green, c.blue}) > 100; });
}

// The margin grows the area on each side, then the offset moves it along both axes: {10, 10, 20,
// 20} with margin 2 and offset 1 becomes {9, 9, 23, 23}.
inline Rect Expand(Rect area, int margin, int offset) {
    return {area.left - margin + offset, area.top - margin + offset, area.right + margin + offset,
            area.bottom + margin + offset};
}
inline void ExpectNear(Rect a, Rect b, int tolerance) {
    EXPECT_NEAR(a.left, b.left, tolerance);
    EXPECT_NEAR(a.top, b.top, tolerance);
    EXPECT_NEAR(a.right, b.right, tolerance);
    EXPECT_NEAR(a.bottom, b.bottom, tolerance);
}

}  // namespace library
