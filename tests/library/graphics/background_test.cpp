// Textures that load in the background must behave as if they had loaded immediately, whatever happens in the meantime.
#include "library/core/background.h"

#include <random>
#include <thread>

#include "graphics_test.h"
#include "library/core/loads.h"
#include "library/files/streams.h"
#include "library/graphics/hooks.h"
#include "library/graphics/masks.h"
#include "library/image/image_file.h"
#include "tests/support/support.h"

using namespace library;

namespace {

constexpr Size ImageSize = {24, 16};
// The top byte stays zero, so comparisons must mask out alpha. For the small images, x changes
// only red, and the file and y change only the lower two bytes: at most 5 * 0x2A3B + 15 * 0x0B =
// 0xD3CC, which doesn't carry into red.
uint32_t ColorAt(int file, int x, int y) { return uint32_t(file * 0x2A3B + x * 0x050000 + y * 0x0B); }

class Background : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override {
        ASSERT_TRUE(OpenGraphics(GetParam()));
        for (int i = 0; i < ValidFiles; ++i) {
            const auto pixel = [i](int x, int y) { return 0xFF000000 | ColorAt(i, x, y); };
            const Image image = MakeImage(ImageSize.width, ImageSize.height, pixel);
            // Odd files are PNG and even ones BMP. The paths have no extension, so the name
            // doesn't reveal the format.
            ASSERT_TRUE(i % 2 ? WritePNG(Path(i), image, 6) : WriteBMP(Path(i), image));
        }
        // The next file is corrupt, and the last one is missing.
        support::WriteText(Path(ValidFiles), support::ReadText(Path(1)).substr(0, 60));
    }
    void TearDown() override {
        // Loads end first, while the graphics that they deliver textures to still exist.
        EndLoads();
        CloseGraphics();
    }
    // Numbers 0 to 5 are valid, 6 is the corrupt file and 7 the missing one.
    static constexpr int ValidFiles = 6, Files = ValidFiles + 2;
    std::string Path(int file) const { return folder / "picture" + std::to_string(file); }

    // Returns the number of the file that the texture shows, `Files` if none matches, or -1 for an invalid texture.
    int FileShown(int texture) {
        // Tests call this for textures that are still loading, so the read has to wait for the
        // load. A failed load gives no pixels and thus -1.
        const auto pixels = ReadTexture(texture);
        if (!pixels) return -1;
        for (int i = 0; i < ValidFiles; ++i) {
            bool same = true;
            for (int y = 0; y < pixels->height; ++y)
                for (int x = 0; x < pixels->width; ++x)
                    same &= (pixels->Row<uint32_t>(y)[x] & 0xFFFFFF) == ColorAt(i, x, y);
            if (same) return i;
        }
        return Files;
    }
    const support::TemporaryFolder folder;
};

INSTANTIATE_TEST_SUITE_P(, Background, testing::Values(Renderer::Software, Renderer::OpenGL3),
                         [](const auto& info) { return info.param == Renderer::Software ? "Software" : "OpenGL3"; });

}  // namespace

TEST_P(Background, LoadsEveryKindOfTexture) {
    // Loaded before the background scope begins, so this texture is complete at once and isn't
    // among the pending loads.
    const int here = *LoadTexture(Path(3));
    const auto bytes = std::make_unique<std::vector<std::byte>>(*LoadWholeFile(Path(2)));
    std::vector<int> cells;
    int wipe, mask, copied;
    {
        const InBackground background;
        copied = *LoadTexture(*bytes);
        std::ranges::fill(*bytes, std::byte(0));  // the loader has its own copy
        cells = *LoadSheet(Path(1), {.columns = 3, .rows = 2});
        wipe = *LoadWipe(Path(1));
        mask = *LoadMask(Path(1));
        EXPECT_TRUE(ReloadTexture(here, Path(5)));
        EXPECT_FALSE(ReloadTexture(here, Path(4)));  // only one reload at a time
    }
    // The copied bytes, the sheet, the wipe, the mask and the accepted reload. A sheet is one
    // load, however many cells it has.
    EXPECT_EQ(CountLoads(), 5);
    // Textures count while they still load: `here`, `copied`, six cells and the wipe. The mask
    // isn't a texture.
    EXPECT_EQ(CountTextures(), 9);
    EXPECT_EQ(FileShown(copied), 2);
    EXPECT_EQ(FileShown(here), 5);
    ASSERT_EQ(cells.size(), 6u);
    EXPECT_EQ(GetTextureSize(cells[5]), (Size{8, 8}));
    // Asking for the size of cell 5 completed the load of the whole sheet, so cell 0 is ready too.
    EXPECT_EQ(GetLoadState(cells[0]), LoadState::Ready);
    // Cell 5 is in column 2 of row 1. With cells of 8 by 8 pixels, its first pixel is (16, 8) of
    // the file.
    EXPECT_EQ(ReadTexture(cells[5])->Row<uint32_t>(0)[0] & 0xFFFFFF, ColorAt(1, 16, 8));
    EXPECT_EQ(GetTextureSize(wipe), ImageSize);
    EXPECT_EQ(GetMaskSize(mask), ImageSize);
    // Nothing called FinishLoads; using each result was enough to complete its load.
    EXPECT_EQ(CountLoads(), 0);
    // Failed loads are logged and leave no textures behind.
    const InBackground background;
    // In the background, loading returns a handle even for a bad file. The failure shows only in
    // the load state afterwards.
    const int corrupt = *LoadTexture(Path(ValidFiles)), missing = *LoadTexture(Path(ValidFiles + 1));
    // An image 24 pixels wide can't be divided into 100 columns, but the 100 handles are handed
    // out before that is known.
    const auto tooMany = *LoadSheet(Path(1), {.columns = 100, .rows = 1});
    while (CountLoads()) FinishLoads();
    for (const int texture : {corrupt, missing, tooMany[0], tooMany[99]})
        EXPECT_EQ(GetLoadState(texture), LoadState::Failed);
    EXPECT_EQ(CountTextures(), 9);
}

TEST_P(Background, UploadsAtMostTwoLargeImagesPerFrame) {
    // Replaces the small file 0 with a large image.
    ASSERT_TRUE(WriteBMP(Path(0), MakeImage(1280, 720, [](int x, int y) { return ColorAt(0, x, y); })));
    {
        const InBackground background;
        for (int i = 0; i < 10; ++i) (void)LoadTexture(Path(0));
    }
    while (const int pending = CountLoads()) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));  // long enough to read more than two
        FinishLoads();
        // The difference is the number of loads that one FinishLoads call completed. The software
        // renderer has no upload to limit, so there all ten may finish at once.
        EXPECT_LE(pending - CountLoads(), UsesGpu() ? 2 : 10);
    }
    EXPECT_EQ(CountTextures(), 10);
}

TEST_P(Background, OpensMoviesOnAWorkerThread) {
    // Static variables can be used in the hooks without a capture. One records the thread that
    // opens the movie, the other the thread that asks for a frame.
    static std::thread::id opened, shown;
    SetMovieHooks({.open = [](const MovieHooks::OpenFile& openFile) -> platform::Result<MovieHooks::Show> {
        EXPECT_TRUE(openFile());
        opened = std::this_thread::get_id();
        return MovieHooks::Show([](int, Size& size) -> platform::Result<int> {
            shown = std::this_thread::get_id();
            size = ImageSize;
            return 0;
        });
    }});
    // MP4 files have "ftyp" at byte 4, which is enough to have this file treated as a movie; the
    // hooks never read the rest.
    support::WriteText(Path(0), "....ftypisom");
    int movie;
    {
        const InBackground background;
        movie = *LoadTexture(Path(0));
    }
    while (CountLoads()) FinishLoads();
    EXPECT_EQ(GetTextureSize(movie), ImageSize);
    // Opening may happen on a worker, but frames must be shown on the thread that runs the test.
    EXPECT_EQ(shown, std::this_thread::get_id());
    EXPECT_NE(opened, shown);
    // The hooks outlive the test unless they are reset, and would affect later ones.
    SetMovieHooks({});
}

TEST_P(Background, RandomOperationsBehaveAsWithImmediateLoads) {
    // The fixed seed repeats the same operations in each run, so a failure can be reproduced.
    std::mt19937 random(11);
    const auto below = [&](size_t limit) { return int(random() % limit); };
    struct LoadedTexture {
        // `file` is what FileShown should return, with -1 for a load that must fail.
        int texture, file;
    };
    for (int round = 0; round < 10; ++round) {
        std::vector<LoadedTexture> loaded;
        const InBackground background;
        for (int step = 0; step < 100; ++step) {
            const int file = below(Files), index = loaded.empty() ? -1 : below(loaded.size());
            // Without textures there is nothing to operate on, so the step must load one.
            // Otherwise two of the six cases load, which lets the list grow on average.
            switch (index < 0 ? 0 : below(6)) {
                case 0:
                case 1: loaded.push_back({*LoadTexture(Path(file)), file < ValidFiles ? file : -1}); break;
                case 2: EXPECT_EQ(FileShown(loaded[size_t(index)].texture), loaded[size_t(index)].file); break;
                case 3:
                    // A rejected reload changes nothing, and an accepted one of a bad file leaves
                    // the old picture, so the expectation changes only for a valid file.
                    if (ReloadTexture(loaded[size_t(index)].texture, Path(file)) && file < ValidFiles)
                        loaded[size_t(index)].file = file;
                    break;
                case 4:
                    // The texture may still be loading here, and its load must not disturb those
                    // that remain.
                    DeleteHandle(loaded[size_t(index)].texture);
                    loaded.erase(loaded.begin() + index);
                    break;
                default: DrawTexture(loaded[size_t(index)].texture, {below(Width), below(Height)}), FinishLoads();
            }
        }
        // In odd rounds the skipped reads leave loads pending, and ReleaseAllTextures has to drop
        // them as well.
        if (round % 2) loaded.clear();  // release them without waiting for their loads
        for (const auto& [texture, file] : loaded) EXPECT_EQ(FileShown(texture), file);
        ReleaseAllTextures();
        EXPECT_EQ(CountLoads(), 0);
    }
}
