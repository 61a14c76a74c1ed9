#include "library/image/yuv.h"

#include "test_images.h"

namespace library {
namespace {

// 3 x 3 pixels in 4:2:0, so the last column and row have their own chroma samples.
struct Frame {
    std::vector<uint8_t> y = {16, 235, 16, 126, 126, 126, 126, 126, 126}, u = {128, 128, 128, 255},
                         v = {128, 255, 128, 128};
    YuvFrame planar{3, 3, {y.data(), 3}, {u.data(), 2}, {v.data(), 2}};
};

TEST(MovieFrames, AreConvertedToRgb) {
    Frame frame;
    Image image = MakeImage(3, 3, XRGB32);
    EXPECT_TRUE(ConvertYuv(frame.planar, image));
    EXPECT_EQ(ReadPixels(image), (Pixels{0xFF000000, 0xFFFEFEFE, 0xFFCA0000,  //
                                         0xFF808080, 0xFF808080, 0xFFFF1880,  //
                                         0xFF808080, 0xFF808080, 0xFF804EFF}));
    frame.planar.fullRange = true;
    ConvertYuv(frame.planar, image);
    EXPECT_EQ(ReadPixels(image)[0], 0xFF101010);
    Image small = MakeImage(2, 3, XRGB32);
    EXPECT_FALSE(ConvertYuv(frame.planar, small));
}

TEST(MovieFrames, KeepTheirColoursInEveryColourSpaceAndRange) {
    const struct {
        bool bt709, fullRange;
        uint8_t y, u, v;
    } reds[] = {{false, false, 81, 90, 240},
                {false, true, 76, 85, 255},
                {true, false, 63, 102, 240},
                {true, true, 54, 99, 255}};
    for (const auto& red : reds) {
        SCOPED_TRACE(testing::Message() << red.bt709 << red.fullRange);
        const YuvFrame frame = {.width = 1,
                                .height = 1,
                                .y = {&red.y, 1},
                                .u = {&red.u, 1},
                                .v = {&red.v, 1},
                                .fullRange = red.fullRange,
                                .bt709 = red.bt709};
        Image image = MakeImage(1, 1, XRGB32);
        EXPECT_TRUE(ConvertYuv(frame, image));
        const Color color = FromARGB(ReadPixels(image)[0]);
        EXPECT_GE(color.red, 253);
        EXPECT_LE(color.green, 2);
        EXPECT_LE(color.blue, 2);
    }
}

TEST(MovieFrames, SamplesCanBeInterleaved) {
    const std::vector<uint8_t> packed = {10, 1, 20, 2};  // y, u, y, v
    const YuvFrame frame{.width = 2,
                         .height = 1,
                         .y = {&packed[0], 4, 2},
                         .u = {&packed[1], 4, 4},
                         .v = {&packed[3], 4, 4},
                         .chromaShiftY = 0};
    Image luma = MakeImage(2, 1, R8), chroma = MakeImage(1, 1, RG8);
    EXPECT_TRUE(SplitYuvPlanes(frame, luma, chroma));
    EXPECT_EQ(ReadPixels(luma), (Pixels{10, 20}));
    EXPECT_EQ(ReadPixels(chroma), Pixels{0x0201});
}

TEST(MovieFrames, AreSplitIntoPlanesForTheGpu) {
    Frame frame;
    Image luma = MakeImage(3, 3, R8), chroma = MakeImage(2, 2, RG8);
    EXPECT_TRUE(SplitYuvPlanes(frame.planar, luma, chroma));
    EXPECT_EQ(ReadPixels(luma), Pixels(frame.y.begin(), frame.y.end()));
    EXPECT_EQ(ReadPixels(chroma), (Pixels{0x8080, 0xFF80, 0x8080, 0x80FF}));
}

}  // namespace
}  // namespace library
