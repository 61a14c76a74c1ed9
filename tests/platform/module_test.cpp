#include "platform/module.h"

#include <gtest/gtest.h>

namespace platform {

TEST(Modules, AreFoundWhereTheLinkerTold) {
    const auto media = Module::Open("varn_media.so");
    ASSERT_TRUE(media) << media.Why().text;
    EXPECT_TRUE((*media)->Find("varnMedia"));
    EXPECT_FALSE((*media)->Find("varnNothing"));
}

TEST(Modules, AFaultNamesWhatIsMissing) {
    const auto none = Module::Open("varn_none.so");
    ASSERT_FALSE(none);
    EXPECT_TRUE(none.Why().text.starts_with("varn_none.so: ")) << none.Why().text;
}

}  // namespace platform
