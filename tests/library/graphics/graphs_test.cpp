// Graphs: where their pixels come from, and what can be done with them. Each on both ways to draw.
#include "graphics/hooks.h"
#include "graphics_test.h"
#include "support/support.h"

using namespace DoRir;

namespace {

class Graphs : public testing::TestWithParam<GraphicsApiType> {
protected:
    void SetUp() override { ASSERT_TRUE(OpenGraphics(GetParam())); }
    void TearDown() override { CloseGraphics(); }
};

INSTANTIATE_TEST_SUITE_P(, Graphs, testing::Values(GraphicsApiType::Software, GraphicsApiType::Direct3D11),
                         [](const auto& info) {
                             return info.param == GraphicsApiType::Software ? "Software" : "Device";
                         });

}  // namespace

TEST_P(Graphs, TakeNoDamagedImageForAMovie) {
    static int asked;
    SetMovieHooks({.open = [](int, const MovieHooks::OpenFile&, Size&) -> platform::Result<int> {
        ++asked;
        return platform::Fault{"no movie"};
    }});
    support::TemporaryFolder folder;
    const struct {
        std::string_view bytes;
        bool mayBeMovie;
    } cases[] = {{"\x89PNG\r\n\x1A\nbroken", false}, {"BM broken", false},
                 {"\xFF\xD8\xFF broken", false},     {"DDS broken", false},
                 {"RIFF....AVI LIST....", true},     {"", true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bytes);
        support::WriteText(folder / "picture", c.bytes);
        asked = 0;
        EXPECT_EQ(LoadGraphFromFile(folder / "picture"), -1);
        EXPECT_EQ(CreateGraphFromMemoryFile(support::Bytes(c.bytes)), -1);
        EXPECT_EQ(asked, c.mayBeMovie ? 2 : 0);
    }
    SetMovieHooks({});
}
