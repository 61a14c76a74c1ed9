/*
 * Checks the storage behind MemoryImage and the ways pixels get into it. SetupPixels either
 * allocates rows or wraps the caller's, PartOf makes views on them, and Transfer and CopyRect
 * convert into the target's format. The functions report refusal as false, and a refused setup or
 * part leaves an image without data. Tests read the bytes back through At, or from the caller's
 * own buffer.
 */
#include <gtest/gtest.h>

#include <array>
#include <climits>
#include <cstring>
#include <vector>

#include "library/software/draw.h"

using namespace library;

namespace {

// Reads four bytes, so it suits only images with 32-bit pixels.
uint32_t At(const MemoryImage& image, int x, int y) { return *reinterpret_cast<const uint32_t*>(image.At(x, y)); }

TEST(MemoryImage, ViewsShareTheirPixels) {
    MemoryImage image;
    ASSERT_TRUE(SetupPixels(image, 10, 4, PixelKind::R5G6B5, false));
    EXPECT_EQ(image.data->rowBytes, 32);
    EXPECT_FALSE(SetupPixels(image, 10, 4, PixelKind::R5G6B5, false)) << "the view is in use";

    MemoryImage part = PartOf(PartOf(image, {2, 1, 10, 4}), {1, 1, 8, 3});
    EXPECT_EQ(part.pixels, image.At(3, 2));
    // The right edge of 11 lies outside the 10 pixel wide image, so the part is refused, not
    // clipped.
    EXPECT_FALSE(PartOf(image, {1, 0, 11, 4}).data);
    image = {};
    // The part is 7 by 2 pixels, so this area is clipped to it and (6, 1) below is its last pixel.
    FillPixels(part, {-5, -5, 50, 50}, 7);  // the last view keeps the pixels alive
    EXPECT_EQ(*part.At(6, 1), 7);
}

TEST(MemoryImage, RejectsInvalidSizes) {
    MemoryImage image;
    EXPECT_FALSE(SetupPixels(image, -1, 4, PixelKind::XRGB32, false));
    EXPECT_FALSE(SetupPixels(image, INT_MAX, 1, PixelKind::XRGB32, false));
    EXPECT_FALSE(SetupPixels(image, 16385, 16384, PixelKind::Byte, false));
    EXPECT_FALSE(image.data);
    // Filling an image that was never set up must do nothing.
    FillPixels(image, {0, 0, 4, 4}, 7);
}

TEST(MemoryImage, ConvertsPixelsToItsOwnFormat) {
    Image source = MakeImage(3, 2, RGB24);
    FillImage(source, {10, 20, 30});
    // For 16 bits, 10, 20 and 30 shrink to 1, 5 and 3, which pack into 0x08A3. A Byte image stores
    // the red value, 10.
    const struct {
        PixelKind kind;
        bool alpha;
        uint32_t expected;
    } cases[] = {{PixelKind::XRGB32, false, 0xFF0A141E},
                 {PixelKind::XRGB32, true, 0xFF0A141E},
                 {PixelKind::R5G6B5, false, 0x08A3},
                 {PixelKind::Byte, false, 10}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << int(c.kind) << c.alpha);
        MemoryImage image;
        ASSERT_TRUE(SetupPixels(image, 8, 4, c.kind, c.alpha));
        FillPixels(image, image.Bounds(), 0);
        ASSERT_TRUE(Transfer(source, source.Bounds(), image, {7, 3}));
        uint32_t pixel = 0;
        std::memcpy(&pixel, image.At(7, 3), image.data->format->bytesPerPixel);
        EXPECT_EQ(pixel, c.expected);
        EXPECT_EQ(image.data->hasKeyColor, c.alpha);
        // At x = 8 no pixel lands in the image, which counts as failure, while the partly clipped
        // transfer above succeeds.
        EXPECT_FALSE(Transfer(source, source.Bounds(), image, {8, 0}));
    }
}

TEST(MemoryImage, WrapsPixelsOwnedByTheCaller) {
    std::vector<uint32_t> frame(8 * 5, 7);  // rows of 5 pixels with a stride of 8
    auto* pixels = reinterpret_cast<uint8_t*>(frame.data());
    MemoryImage image;
    // Nine 4-byte pixels take 36 bytes, more than the stride of 32.
    EXPECT_FALSE(SetupPixels(image, 9, 5, PixelKind::XRGB32, false, pixels, 32)) << "rows overlap";
    // The 20 bytes of a row would fit, but 30 is no multiple of the 4-byte pixel size.
    EXPECT_FALSE(SetupPixels(image, 5, 5, PixelKind::XRGB32, false, pixels, 30)) << "rows are misaligned";
    ASSERT_TRUE(SetupPixels(image, 5, 5, PixelKind::XRGB32, false, pixels, 32));
    // The clip area is set apart from the image, so it is given here before FillAreas draws.
    SetPixelClip(image.Bounds());
    FillAreas(image, {{{-3, 1, 99, 99}}}, 0x123456);
    image = {};
    // Row 0 lies above the filled area and the last three pixels of each row are padding, so both
    // must keep their 7. The buffer is still readable after the image is released because the
    // vector owns it.
    for (int i = 0; i < 40; ++i) EXPECT_EQ(frame[size_t(i)], i >= 8 && i % 8 < 5 ? 0x123456u : 7u) << i;
}

TEST(MemoryImage, TransferAppliesAColourKeyOrAnAlphaImage) {
    Image source = MakeImage(3, 1, XRGB32), alpha = MakeImage(3, 1, XRGB32);
    // The middle pixel has the key colour. The alpha image holds 0, 100 and 200 in its red
    // channel, which is where Transfer reads opacity.
    for (int i = 0; i < 3; ++i)
        source.Row<uint32_t>(0)[i] = i == 1 ? 0xFF00FF : 0x102030, alpha.Row<uint32_t>(0)[i] = uint32_t(i * 100) << 16;
    MemoryImage image;
    ASSERT_TRUE(SetupPixels(image, 3, 1, PixelKind::XRGB32, true));
    image.data->keyColor = 0xFF00FF;
    // Byte 3 of a 32-bit pixel holds its alpha.
    const auto alphas = [&] { return std::array{image.At(0, 0)[3], image.At(1, 0)[3], image.At(2, 0)[3]}; };
    ASSERT_TRUE(Transfer(source, source.Bounds(), image, {}, {.keyed = true}));
    EXPECT_EQ(alphas(), (std::array<uint8_t, 3>{255, 0, 255}));
    ASSERT_TRUE(Transfer(source, source.Bounds(), image, {}, {.alpha = &alpha}));
    EXPECT_EQ(alphas(), (std::array<uint8_t, 3>{0, 100, 200}));
    // A target without alpha gets a colour key instead.
    for (const PixelKind kind : {PixelKind::R5G6B5, PixelKind::XRGB32}) {
        MemoryImage plain;
        ASSERT_TRUE(SetupPixels(plain, 3, 1, kind, false));
        ASSERT_TRUE(Transfer(source, source.Bounds(), plain, {}, {.keyed = true}));
        EXPECT_TRUE(plain.data->hasKeyColor);
    }
}

TEST(MemoryImage, CopiesBetweenFormats) {
    MemoryImage small, large;
    ASSERT_TRUE(SetupPixels(small, 2, 2, PixelKind::R5G6B5, false));
    ASSERT_TRUE(SetupPixels(large, 4, 4, PixelKind::XRGB32, false));
    FillPixels(small, small.Bounds(), 0xF800);
    FillPixels(large, large.Bounds(), 0);
    // Only one pixel of the 2 by 2 source lands inside at (3, 3), so its neighbour (2, 3) must
    // stay 0.
    ASSERT_TRUE(CopyRect(large, small, small.Bounds(), {3, 3}));
    EXPECT_EQ(At(large, 3, 3) & 0xFFFFFF, 0xF80000);
    EXPECT_EQ(At(large, 2, 3), 0);
}

TEST(MemoryImage, CopiesPaletteIndices) {
    MemoryImage from, to;
    ASSERT_TRUE(SetupPixels(from, 2, 1, PixelKind::XRGB32, false, true));
    ASSERT_TRUE(SetupPixels(to, 2, 1, PixelKind::XRGB32, false, true));
    // The target's palette is left alone: the copy must carry the indices 4 and 2 over as they
    // are, without looking up colours.
    from.data->palette = {1, 2, 3, 4, 5};
    *from.At(0, 0) = 4, *from.At(1, 0) = 2;
    ASSERT_TRUE(CopyRect(to, from, from.Bounds(), {}));
    EXPECT_EQ(*to.At(0, 0), 4);
    EXPECT_EQ(*to.At(1, 0), 2);
}

}  // namespace
