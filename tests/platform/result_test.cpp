#include "platform/result.h"

#include <gtest/gtest.h>

#include <memory>

using platform::Fault, platform::Result;

static Result<int> Half(int number) {
    if (number % 2) return Fault{"odd"};
    return number / 2;
}
static Result<std::string> Quarter(int number) {
    const auto half = Half(number);
    if (!half) return half.Why();
    const auto quarter = Half(*half);
    return quarter ? Result<std::string>(std::to_string(*quarter)) : quarter.Why();
}
static Result<void> Check(int number) {
    if (const auto half = Half(number); !half) return half.Why();
    return {};
}

TEST(Results, HoldAValueOrAnError) {
    EXPECT_EQ(*Quarter(8), "2");
    EXPECT_EQ(Quarter(6).Why().text, "odd");
    EXPECT_EQ(Half(7).Or(-1), -1);
    EXPECT_EQ(Half(6).Or(-1), 3);
    EXPECT_TRUE(Check(2));
    EXPECT_EQ(Check(3).Why().text, "odd");
}

TEST(Results, SupportMoveOnlyTypes) {
    const auto make = [](bool good) -> Result<std::unique_ptr<int>> {
        if (!good) return Fault{"none"};
        return std::make_unique<int>(5);
    };
    const std::unique_ptr<int> taken = *make(true);
    EXPECT_EQ(*taken, 5);
    EXPECT_EQ(make(false).Or(nullptr), nullptr);
}
