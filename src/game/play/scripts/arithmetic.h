// The arithmetic of scripts: one table of operators for every command that calculates. Results are worked out wider
// than 32 bits and stop at the largest and smallest number, so that a full purse never turns into a debt.
#pragma once
#include <cstdint>

#include "game/data/limits.h"
#include "game/data/mix.h"

namespace varn {

enum class Operator : uint8_t {
    Take,  // b alone; as the second operator of `Set`: a alone
    Add,
    Subtract,
    Multiply,
    Divide,     // toward zero; by 0: 0
    Remainder,  // with the sign of a; by 0: 0
    Larger,
    Smaller,
    And,
    Or,
    ExclusiveOr,
    ShiftLeft,   // by 0 to 31
    ShiftRight,  // keeps the sign
    Random,      // from the smaller to the larger of both
    Percent,     // a x b / 100
    Power,
    Distance,
    Angle,  // of the vector (a, b): tenths of a degree, 0 to the right, clockwise on the screen
    Sine,   // b x sine of a / 10 degrees; this and the next ones are rounded to the nearest number
    Cosine,
    Length,      // of the vector (a, b)
    SquareRoot,  // b x square root of a; b = 0 counts as 1, a below 0 gives 0
    Count
};

// Saturate of the sum and of the difference, as fast as the processor has them.
constexpr int Sum(int a, int b) {
    int sum = 0;
    if (__builtin_add_overflow(a, b, &sum)) [[unlikely]]
        return Saturate(int64_t{a} + b);
    return sum;
}
constexpr int Difference(int a, int b) {
    int difference = 0;
    if (__builtin_sub_overflow(a, b, &difference)) [[unlikely]]
        return Saturate(int64_t{a} - b);
    return difference;
}

// With `wrap` the low 32 bits are kept instead. An unknown operator gives b.
int Calculate(Operator what, int a, int b, GameRandom& random, bool wrap = false);

constexpr bool DividesByZero(Operator what, int b) {
    return b == 0 && (what == Operator::Divide || what == Operator::Remainder);
}

}  // namespace varn
