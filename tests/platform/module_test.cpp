#include "platform/module.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "platform/system.h"

namespace platform {

TEST(Modules, AreFoundOnTheLinkersSearchPath) {
    const auto media = Module::Open("varn_media.so");
    ASSERT_TRUE(media) << media.GetError().text;
    EXPECT_TRUE((*media)->Find("varnMedia"));
    EXPECT_FALSE((*media)->Find("varnNothing"));
}

// The executable may be in the folder of a downloaded game.
TEST(Modules, OnlyOurOwnAreLoadedFromNextToTheExecutable) {
    const std::filesystem::path folder = std::filesystem::path(ExecutablePath()).parent_path();
    const std::string name = "planted" + std::to_string(getpid()) + ".so";
    std::filesystem::create_symlink("../varn_media.so", folder / name);
    EXPECT_FALSE(Module::Open(name));
    EXPECT_TRUE(Module::OpenBundled(name));
    std::filesystem::remove(folder / name);
}

TEST(Modules, TheErrorNamesTheMissingModule) {
    const auto missing = Module::Open("varn_none.so");
    ASSERT_FALSE(missing);
    EXPECT_TRUE(missing.GetError().text.starts_with("varn_none.so: ")) << missing.GetError().text;
}

}  // namespace platform
