#include "platform/result.h"

#include <gtest/gtest.h>

#include <memory>

using platform::Error, platform::Result;

static Result<int> Half(int number) {
    if (number % 2) return Error{"odd"};
    return number / 2;
}
static Result<std::string> Quarter(int number) {
    const auto half = Half(number);
    if (!half) return half.GetError();
    const auto quarter = Half(*half);
    return quarter ? Result<std::string>(std::to_string(*quarter)) : quarter.GetError();
}
static Result<void> Check(int number) {
    if (const auto half = Half(number); !half) return half.GetError();
    return {};
}

TEST(Results, HoldAValueOrAnError) {
    EXPECT_EQ(*Quarter(8), "2");
    EXPECT_EQ(Quarter(6).GetError().text, "odd");
    EXPECT_EQ(Half(7).ValueOr(-1), -1);
    EXPECT_EQ(Half(6).ValueOr(-1), 3);
    EXPECT_TRUE(Check(2));
    EXPECT_EQ(Check(3).GetError().text, "odd");
}

TEST(Results, SupportMoveOnlyTypes) {
    const auto make = [](bool good) -> Result<std::unique_ptr<int>> {
        if (!good) return Error{"none"};
        return std::make_unique<int>(5);
    };
    const std::unique_ptr<int> taken = *make(true);
    EXPECT_EQ(*taken, 5);
    EXPECT_EQ(make(false).ValueOr(nullptr), nullptr);
}
