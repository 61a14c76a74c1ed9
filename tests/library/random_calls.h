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

// Feeds library functions with seeded pseudo-random arguments, many of them extreme. A test
// supplies its own resource type, which must have a `random` member, and a table of named calls.
// The driver reseeds that member, then uses it both to pick entries and to produce their
// arguments, so one seed determines the run. Every draw advances the same engine, so adding or
// removing a draw changes all that follow it.
class RandomValues {
public:
    explicit RandomValues(unsigned seed) : generator(seed) {}
    // Returns 0 to limit - 1. The limit must be positive, since 0 would divide by zero.
    int Below(int limit) { return int(generator() % unsigned(limit)); }
    bool Bool() { return Below(2); }
    int Int() {
        constexpr int extremes[] = {INT_MIN, INT_MIN + 1, -1000000, -1, 0, 1, 70000, 1 << 24, INT_MAX - 1, INT_MAX};
        // Three draws in four give -70 to 229 (0 - 70 up to 299 - 70), the fourth an extreme.
        return Below(4) ? Below(300) - 70 : extremes[Below(std::size(extremes))];
    }
    double Real() {
        using Limits = std::numeric_limits<float>;
        // Includes values that fit a double but not an int, such as -3e9, or not a float, such as
        // 1e300.
        constexpr double extremes[] = {Limits::quiet_NaN(),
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
        return Below(4) ? Below(3000) / 10. - 70 : extremes[Below(std::size(extremes))];
    }
    float Float() { return float(Real()); }
    Point Position() { return {Int(), Int()}; }
    PointF PositionF() { return {Float(), Float()}; }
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

template <class Resources>
struct Call {
    const char* name;
    // A plain function pointer, so the lambdas in the tables must not capture anything.
    void (*run)(Resources& resources, RandomValues& random);
};

// Makes `count` random calls. For longer searches, set the environment variables RANDOM_SEED and RANDOM_CALLS.
template <class Resources>
void MakeRandomCalls(std::span<const Call<Resources>> calls, Resources& resources, int count) {
    constexpr double MaxCallSeconds = 120;  // CPU time, summed over all threads; only a hang takes this long
    // Text that isn't a number counts as 0, so it makes no calls if given as RANDOM_CALLS.
    const auto setting = [](const char* name, int fallback) {
        const char* value = std::getenv(name);
        return value ? std::atoi(value) : fallback;
    };
    resources.random = RandomValues(unsigned(setting("RANDOM_SEED", 1)));
    SetErrorOutput(false);  // most of these calls fail, so don't print their errors
    for (int i = 0; i < setting("RANDOM_CALLS", count); ++i) {
        // The table must not be empty, because Below needs a positive limit.
        const Call<Resources>& call = calls[size_t(resources.random.Below(int(calls.size())))];
        const std::clock_t start = std::clock();
        call.run(resources, resources.random);
        // A failure ends the run here. If it names call 41, the same seed with RANDOM_CALLS=42
        // stops right after that call.
        ASSERT_LT(double(std::clock() - start) / CLOCKS_PER_SEC, MaxCallSeconds) << call.name << ", call " << i;
    }
    SetErrorOutput(true);
}

}  // namespace library
