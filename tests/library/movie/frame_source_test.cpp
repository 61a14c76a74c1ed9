#include "library/movie/frame_source.h"

#include <chrono>

#include "tests/support/media.h"
#include "tests/support/screen.h"
#include "tests/support/support.h"

namespace library {
namespace {

// Uses a movie in which frame N has a luma of 16 + 4 * N.
class DecodedFrames : public testing::Test {
protected:
    void SetUp() override {
        support::RunFfmpeg(
            "-f lavfi -i \"color=black:s=32x16:r=25:d=1,format=yuv420p,geq=lum=16+4*N:cb=128:cr=128\" "
            "-c:v libtheora -q:v 9 " +
            folder / "movie.ogv");
        auto movie = MovieFile::Open(*OpenFileStream(folder / "Movie.OGV"));
        ASSERT_TRUE(movie);
        source = std::make_unique<FrameSource>(*std::move(movie));
    }
    // Waits until the frame is decoded and returns the number that its luma encodes, or -1 on a timeout.
    int Show(int64_t frame) {
        const platform::MovieFrame* image = nullptr;
        const bool isDecoded = support::Eventually([&] {
            image = source->Show(frame);
            return image && image->number == frame;
        });
        return isDecoded ? (image->luma[5] - 16 + 2) / 4 : -1;
    }
    const support::TemporaryFolder folder;
    std::unique_ptr<FrameSource> source;
};

TEST_F(DecodedFrames, AreDecodedInOrderAndAfterASeek) {
    EXPECT_EQ(source->Frames(), 25);
    EXPECT_TRUE(source->IsTheora());
    for (const int frame : {0, 1, 2, 7, 24}) EXPECT_EQ(Show(frame), frame);
    EXPECT_FALSE(source->Show(24));  // the current frame is still correct
    for (const int frame : {10, 24, 0}) {
        source->Seek(frame);
        const auto* image = source->Show(frame);  // blocks until the frame is decoded
        ASSERT_TRUE(image);
        EXPECT_EQ(image->number, frame);
    }
    EXPECT_EQ(Show(1), 1);
}

TEST_F(DecodedFrames, WrapAroundWhenLooping) {
    source->SetLoops(true);
    for (const int frame : {20, 24, 25, 30, 49, 50, 101}) EXPECT_EQ(Show(frame), frame % 25);
    source->SetLoops(false);
    source->Seek(24);
    EXPECT_EQ(Show(24), 24);
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_FALSE(source->Show(25));
    source->SetLoops(true);
    EXPECT_EQ(Show(25), 0);
}

TEST(MovieFile, RejectsFilesWithoutVideo) {
    const support::TemporaryFolder folder;
    support::WriteText(folder / "text.ogv", "no movie");
    EXPECT_FALSE(MovieFile::Open(*OpenFileStream(folder / "text.ogv")));
    support::RunFfmpeg("-f lavfi -i color=s=32x16 -frames:v 0 " + folder / "no_pictures.wmv");
    EXPECT_FALSE(MovieFile::Open(*OpenFileStream(folder / "no_pictures.wmv")));
}

}  // namespace
}  // namespace library
