// Shared helpers for the tests that call the library with random and extreme arguments.
#pragma once
#include <gtest/gtest.h>

#include <climits>
#include <cstdlib>
#include <ctime>
#include <limits>
#include <random>
#include <span>

#include "library/core/geometry.h"
#include "library/core/ink.h"
#include "library/core/log.h"

namespace library {

class Numbers {
public:
    explicit Numbers(unsigned seed) : generator(seed) {}
    int Below(int limit) { return int(generator() % unsigned(limit)); }
    bool Bool() { return Below(2); }
    int Int() {
        constexpr int ends[] = {INT_MIN, INT_MIN + 1, -1000000, -1, 0, 1, 70000, 1 << 24, INT_MAX - 1, INT_MAX};
        return Below(4) ? Below(300) - 70 : ends[Below(std::size(ends))];
    }
    double Real() {
        using Limits = std::numeric_limits<float>;
        constexpr double ends[] = {Limits::quiet_NaN(),
                                   Limits::infinity(),
                                   -Limits::infinity(),
                                   Limits::max(),
                                   Limits::lowest(),
                                   Limits::min(),
                                   1e-30,
                                   -3e9,
                                   2147483648.,
                                   0,
                                   1e300,
                                   .5};
        return Below(4) ? Below(3000) / 10. - 70 : ends[Below(std::size(ends))];
    }
    float Float() { return float(Real()); }
    Point Place() { return {Int(), Int()}; }
    PointF PlaceF() { return {Float(), Float()}; }
    Rect Area() { return {Int(), Int(), Int(), Int()}; }
    RectF AreaF() { return {Float(), Float(), Float(), Float()}; }
    library::Flip Flip() { return {Bool(), Bool()}; }
    library::Ink Ink() {
        constexpr Blend blends[] = {Blend::Copy,     Blend::Mix,      Blend::Add,  Blend::Subtract,
                                    Blend::Multiply, Blend::Inverted, Blend::Fade, Blend::Replace};
        return {blends[Below(std::size(blends))], Int(), {Int(), Int(), Int()}, Bool(), Bool(), Bool()};
    }

private:
    std::mt19937 generator;
};

template <class World>
struct Call {
    const char* name;
    void (*run)(World& world, Numbers& any);
};

// Makes `count` random calls. For longer searches, set the environment variables RANDOM_SEED and RANDOM_CALLS.
template <class World>
void CallAtRandom(std::span<const Call<World>> calls, World& world, int count) {
    constexpr double Patience = 120;  // CPU seconds per call, summed over all threads; only a hang takes this long
    const auto setting = [](const char* name, int fallback) {
        const char* value = std::getenv(name);
        return value ? std::atoi(value) : fallback;
    };
    world.any = Numbers(unsigned(setting("RANDOM_SEED", 1)));
    SetErrorOutput(false);  // most of these calls fail, so don't print their errors
    for (int i = 0; i < setting("RANDOM_CALLS", count); ++i) {
        const Call<World>& call = calls[size_t(world.any.Below(int(calls.size())))];
        const std::clock_t start = std::clock();
        call.run(world, world.any);
        ASSERT_LT(double(std::clock() - start) / CLOCKS_PER_SEC, Patience) << call.name << ", call " << i;
    }
    SetErrorOutput(true);
}

}  // namespace library
