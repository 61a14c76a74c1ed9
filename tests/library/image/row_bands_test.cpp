#include "library/image/row_bands.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

namespace library {

TEST(RowBands, CoverEachRowOnceWithConcurrentCallers) {
    const auto call = [] {
        for (const int rows : {1, 2, 99, 1000}) {
            std::vector<std::atomic<int>> visits(static_cast<size_t>(rows));
            ForRowBands(rows, 1'000'000 / rows, PixelCost::Expensive, [&](int top, int bottom) {
                for (int y = top; y < bottom; ++y) ++visits[size_t(y)];
            });
            EXPECT_EQ(std::ranges::count_if(visits, [](const auto& times) { return times == 1; }), rows);
        }
    };
    const std::jthread other([&] {
        for (int i = 0; i < 100; ++i) call();
    });
    for (int i = 0; i < 100; ++i) call();
}

}  // namespace library
