// Pictures that load in the background look as if they had been there from the start, whatever is done meanwhile.
#include "core/background.h"

#include <random>

#include "core/loads.h"
#include "files/streams.h"
#include "graphics/masks.h"
#include "graphics_test.h"
#include "image/image_file.h"
#include "support/support.h"

using namespace library;

namespace {

constexpr Size Picture = {24, 16};
uint32_t ColorAt(int file, int x, int y) { return uint32_t(file * 0x2A3B + x * 0x050000 + y * 0x0B); }

class Background : public testing::TestWithParam<GraphicsApiType> {
protected:
    void SetUp() override {
        ASSERT_TRUE(OpenGraphics(GetParam()));
        for (int i = 0; i < Sound; ++i) {
            const auto pixel = [i](int x, int y) { return 0xFF000000 | ColorAt(i, x, y); };
            const BaseImage image = MakePicture(Picture.width, Picture.height, pixel);
            ASSERT_TRUE(i % 2 ? WriteBaseImageAsPNG(Path(i), image, 6) : WriteBaseImageAsBMP(Path(i), image));
        }
        support::WriteText(Path(Sound), support::ReadText(Path(1)).substr(0, 60));  // damaged; the last one is missing
    }
    void TearDown() override {
        EndLoads();
        CloseGraphics();
    }
    static constexpr int Sound = 6, Files = Sound + 2;
    std::string Path(int file) const { return folder / "picture" + std::to_string(file); }

    // What the graph shows: the number of a file, or -1 when there is no such graph.
    int FileShown(int graph) {
        const auto pixels = ReadGraph(graph);
        if (!pixels) return -1;
        for (int i = 0; i < Sound; ++i) {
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

INSTANTIATE_TEST_SUITE_P(, Background, testing::Values(GraphicsApiType::Software, GraphicsApiType::Direct3D11),
                         [](const auto& info) {
                             return info.param == GraphicsApiType::Software ? "Software" : "Device";
                         });

}  // namespace

TEST_P(Background, LoadsEveryKindOfPicture) {
    const int here = *LoadGraph(Path(3));
    const auto bytes = std::make_unique<std::vector<std::byte>>(*LoadWholeFile(Path(2)));
    std::vector<int> cells;
    int rule, mask, copied;
    {
        const InBackground background;
        copied = *LoadGraph(*bytes);
        std::ranges::fill(*bytes, std::byte(0));  // it has its own
        cells = *LoadSheet(Path(1), {.columns = 3, .rows = 2});
        rule = *LoadRule(Path(1));
        mask = *LoadMask(Path(1));
        EXPECT_TRUE(ReloadGraph(here, Path(5)));
        EXPECT_FALSE(ReloadGraph(here, Path(4)));  // one at a time
    }
    EXPECT_EQ(CountLoads(), 5);
    EXPECT_EQ(GetGraphHandleCount(), 9);
    EXPECT_EQ(FileShown(copied), 2);
    EXPECT_EQ(FileShown(here), 5);
    ASSERT_EQ(cells.size(), 6u);
    EXPECT_EQ(GetGraphSize(cells[5]), (Size{8, 8}));
    EXPECT_EQ(GetLoadState(cells[0]), LoadState::Ready);
    EXPECT_EQ(ReadGraph(cells[5])->Row<uint32_t>(0)[0] & 0xFFFFFF, ColorAt(1, 16, 8));
    EXPECT_EQ(GetGraphSize(rule), Picture);
    EXPECT_EQ(GetMaskSize(mask), Picture);
    EXPECT_EQ(CountLoads(), 0);
    // What can't be loaded is told in the log, and leaves nothing.
    const InBackground background;
    const int damaged = *LoadGraph(Path(Sound)), missing = *LoadGraph(Path(Sound + 1));
    const auto tooMany = *LoadSheet(Path(1), {.columns = 100, .rows = 1});
    while (CountLoads()) FinishLoads();
    for (const int graph : {damaged, missing, tooMany[0], tooMany[99]})
        EXPECT_EQ(GetLoadState(graph), LoadState::Failed);
    EXPECT_EQ(GetGraphHandleCount(), 9);
}

TEST_P(Background, ShowsInNoPicture) {
    std::mt19937 random(11);
    const auto below = [&](size_t limit) { return int(random() % limit); };
    struct Known {
        int graph, file;
    };
    for (int round = 0; round < 10; ++round) {
        std::vector<Known> known;
        const InBackground background;
        for (int step = 0; step < 100; ++step) {
            const int file = below(Files), one = known.empty() ? -1 : below(known.size());
            switch (one < 0 ? 0 : below(6)) {
                case 0:
                case 1: known.push_back({*LoadGraph(Path(file)), file < Sound ? file : -1}); break;
                case 2: EXPECT_EQ(FileShown(known[size_t(one)].graph), known[size_t(one)].file); break;
                case 3:
                    if (ReloadGraph(known[size_t(one)].graph, Path(file)) && file < Sound)
                        known[size_t(one)].file = file;
                    break;
                case 4:
                    DeleteHandle(known[size_t(one)].graph);
                    known.erase(known.begin() + one);
                    break;
                default: DrawGraph(known[size_t(one)].graph, {below(Width), below(Height)}), FinishLoads();
            }
        }
        if (round % 2) known.clear();  // they are released as they are
        for (const auto& [graph, file] : known) EXPECT_EQ(FileShown(graph), file);
        ReleaseAllGraphs();
        EXPECT_EQ(CountLoads(), 0);
    }
}
