// Renders contact sheets of the filters and blend types, and compares them with reference images.
#include "library/image/filter.h"
#include "library/image/image_file.h"
#include "test_images.h"
#include "tests/support/reference_image.h"

namespace library {
namespace {

Image LoadPicture(const std::string& name) {
    const auto image = LoadImage(std::string(PICTURES "/") + name + ".png");
    return image ? ConvertedCopy(*image, ARGB32) : Image();
}

// A grid of equally sized images, on a chequered background that shows their transparency.
class Sheet {
public:
    Sheet(Size cell, int columns, int count) : cell(cell), columns(columns) {
        image = MakeImage(cell.width * columns, cell.height * ((count + columns - 1) / columns), ARGB32);
        for (int y = 0; y < image.height; ++y)
            for (int x = 0; x < image.width; ++x)
                image.Row<uint32_t>(y)[x] = (x / 8 + y / 8) % 2 ? 0xFF708090 : 0xFF8090A0;
    }
    void Add(const ImageView& source) {
        const int left = next % columns * cell.width, top = next / columns * cell.height;
        ImageView cellArea = image.Part({left, top, left + cell.width, top + cell.height});
        EXPECT_TRUE(FilterImage(cellArea, cellArea, BlendOver{}, &source));
        ++next;
    }
    void ExpectMatchesReference(const std::string& name) const { support::ExpectMatchesReference(name, image); }

private:
    Size cell;
    int columns, next = 0;
    Image image;
};

TEST(Sheets, FiltersMatchTheReferenceImage) {
    const Image village = LoadPicture("village"), dusk = MakeImage(3, ARGB32, {0xFF201040, 0xFFE06030, 0xFFFFF0B0});
    const ImageFilter filters[] = {Mono{},
                                   Mono{.blue = -60, .red = 40},
                                   Gauss{8, 400},
                                   Gauss{32, 5000},
                                   BrightClip{.threshold = 110, .fill = Color{}},
                                   BrightnessScale{60, 200},
                                   Hsb{.hue = 120},
                                   Hsb{.absoluteHue = true, .hue = 220},
                                   Hsb{.saturation = 120},
                                   Invert{},
                                   Level{.minimum = 40, .maximum = 220, .gamma = 140},
                                   TwoColor{110, {30, 40, 90}, {250, 240, 200}},
                                   GradientMap{},
                                   FloatColorScale{{1.2f, 1, .7f, 1}, {.05f, 0, 0, 0}}};
    Sheet sheet({village.width, village.height}, 5, int(std::size(filters)) + 1);
    sheet.Add(village);
    for (const ImageFilter& filter : filters) {
        Image result = CloneImage(village);
        EXPECT_TRUE(FilterImage(village, result, filter, &dusk));
        sheet.Add(result);
    }
    sheet.ExpectMatchesReference("filters");
}

TEST(Sheets, BlendsMatchTheReferenceImage) {
    const Image village = LoadPicture("village"), face = LoadPicture("face");
    Sheet sheet({village.width, village.height}, 5, 18);
    sheet.Add(village);
    sheet.Add(face);
    for (int type = 0; type <= int(BlendType::MultiplyAlphaOnly); ++type) {
        if (type == 1) continue;
        Image result = CloneImage(village);
        EXPECT_TRUE(FilterImage(village, result, BlendOver{BlendType(type)}, &face));
        sheet.Add(result);
    }
    sheet.ExpectMatchesReference("blends");
}

TEST(Sheets, ScalingMatchesTheReferenceImage) {
    const Image face = LoadPicture("face");
    const ImageView part = face.Part({30, 10, 90, 55});
    Sheet sheet({part.width * 3, part.height * 3}, 2, 4);
    for (const Size size : {Size{part.width * 3, part.height * 3}, {face.width / 5, face.height / 5}})
        for (const ImageFilter& filter : {ImageFilter(Bicubic{size}), ImageFilter(Lanczos3{size})}) {
            const ImageView& source = size.width > face.width ? part : face;
            Image result = MakeImage(part.width * 3, part.height * 3, ARGB32);
            ClearArea(result, result.Bounds());
            EXPECT_TRUE(FilterImage(source, result, filter));
            sheet.Add(result);
        }
    sheet.ExpectMatchesReference("scales");
}

}  // namespace
}  // namespace library
