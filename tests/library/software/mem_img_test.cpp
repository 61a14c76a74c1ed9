/*
 * Checks how a MEMIMG is allocated, viewed and filled, and how pixels enter it. A test sets an
 * image up, writes through FillMemImg or a copy function, then reads raw pixels back through At.
 * Setup, copy and transfer report 0 for success and -1 for refusal, so an ASSERT guards each setup
 * that later lines rely on.
 */
#include <gtest/gtest.h>

#include <climits>
#include <cstring>

#include "software/mem_img.h"

using namespace DoRir;

namespace {

uint32_t At(const MEMIMG& image, int x, int y) { return *reinterpret_cast<const uint32_t*>(image.At(x, y)); }

TEST(MemImg, ViewsShareTheirPixels) {
    MEMIMG image;
    ASSERT_EQ(SetupMemImg(image, 10, 4, 0, false), 0);
    // Ten 16-bit pixels need 20 bytes, and the row is padded to 32.
    EXPECT_EQ(image.data->rowBytes, 32);
    EXPECT_EQ(SetupMemImg(image, 10, 4, 0, false), -1) << "the view is in use";

    // Offsets add up through nested views: (2, 1) plus (1, 1) is (3, 2) in the first image.
    MEMIMG part = DeriveMemImg(DeriveMemImg(image, {2, 1, 10, 4}), {1, 1, 8, 3});
    EXPECT_EQ(part.pixels, image.At(3, 2));
    EXPECT_FALSE(DeriveMemImg(image, {1, 0, 11, 4}).data);
    image = {};
    FillMemImg(part, {-5, -5, 50, 50}, 7);  // the pixels live as long as the last view
    EXPECT_EQ(*part.At(6, 1), 7);
}

TEST(MemImg, RefusesWhatCannotBe) {
    MEMIMG image;
    EXPECT_EQ(SetupMemImg(image, -1, 4, 1, false), -1);
    EXPECT_EQ(SetupMemImg(image, INT_MAX, 1, 1, false), -1);
    // At one byte per pixel this is just over 2^28 bytes.
    EXPECT_EQ(SetupMemImg(image, 16385, 16384, 2, false), -1);
    EXPECT_EQ(SetupMemImg(image, 4, 4, 4, false), -1);
    EXPECT_FALSE(image.data);
    FillMemImg(image, {0, 0, 4, 4}, 7);
}

TEST(MemImg, TakesPixelsOfAnyFormat) {
    BASEIMAGE picture = MakeBaseImage(3, 2, RGB24);
    PaintBaseImage(picture, {10, 20, 30});
    const struct {
        int kind;
        bool alpha;
        uint32_t expected;
    } cases[] = {
        {1, false, 0xFF0A141E}, {1, true, 0xFF0A141E}, {0, false, 0x08A3}, {0, true, 0xFFFF08A3}, {2, false, 10}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.kind << c.alpha);
        MEMIMG image;
        ASSERT_EQ(SetupMemImg(image, 8, 4, c.kind, c.alpha), 0);
        FillMemImg(image, image.Bounds(), 0);
        // Only the picture's top left pixel fits at (7, 3) of an 8 by 4 image; the rest is
        // clipped.
        ASSERT_EQ(TransferBaseImageToMemImg(picture, picture.Bounds(), image, {7, 3}), 0);
        uint32_t pixel = 0;
        std::memcpy(&pixel, image.At(7, 3), image.data->format->bytesPerPixel);
        EXPECT_EQ(pixel, c.expected);
        EXPECT_EQ(image.data->hasKeyColor, c.alpha);
        EXPECT_EQ(TransferBaseImageToMemImg(picture, picture.Bounds(), image, {8, 0}), -1);
    }
}

TEST(MemImg, CopiesBetweenFormats) {
    MEMIMG small, large;
    ASSERT_EQ(SetupMemImg(small, 2, 2, 0, false), 0);
    ASSERT_EQ(SetupMemImg(large, 4, 4, 1, false), 0);
    FillMemImg(small, small.Bounds(), 0xF800);
    FillMemImg(large, large.Bounds(), 0);
    ASSERT_EQ(CopyMemImgRect(large, small, small.Bounds(), {3, 3}), 0);
    // Red 31 becomes 0xF8, not 0xFF, and byte 3 is left out of the comparison.
    EXPECT_EQ(At(large, 3, 3) & 0xFFFFFF, 0xF80000);
    EXPECT_EQ(At(large, 2, 3), 0);
}

TEST(MemImg, CopiesTheIndexesOfPalettes) {
    MEMIMG from, to;
    ASSERT_EQ(SetupMemImg(from, 2, 1, 1, false, true), 0);
    ASSERT_EQ(SetupMemImg(to, 2, 1, 1, false, true), 0);
    // Only the source gets this palette, so matching by colour could not pass for copying indexes.
    from.data->palette = {1, 2, 3, 4, 5};
    *from.At(0, 0) = 4, *from.At(1, 0) = 2;
    ASSERT_EQ(CopyMemImgRect(to, from, from.Bounds(), {}), 0);
    EXPECT_EQ(*to.At(0, 0), 4);
    EXPECT_EQ(*to.At(1, 0), 2);
}

}  // namespace
