// Script arithmetic: one set of operators shared by all commands that calculate. Results are computed in 64 bits and
// saturate at the limits of a 32-bit integer, so that a large amount of gold never overflows into a debt.
#pragma once
#include <cstdint>

#include "game/data/limits.h"
#include "game/data/mix.h"

namespace varn {

enum class Operator : uint8_t {
    Assign,  // yields b, or a when it is the second operator of `Set`
    Add,
    Subtract,
    Multiply,
    Divide,     // rounds towards zero; 0 if b is 0
    Remainder,  // has the sign of a; 0 if b is 0
    Maximum,
    Minimum,
    And,
    Or,
    ExclusiveOr,
    ShiftLeft,   // by 0 to 31 bits
    ShiftRight,  // preserves the sign
    Random,      // between a and b inclusive, in either order
    Percent,     // a x b / 100
    Power,
    Distance,  // |a - b|
    Angle,     // of the vector (a, b), in tenths of a degree; 0 points right, increasing clockwise on the screen
    Sine,      // b x sin(a / 10 degrees); this and the following operators round to the nearest integer
    Cosine,
    Length,      // of the vector (a, b)
    SquareRoot,  // b x square root of a; b = 0 is treated as 1, and a negative a gives 0
    Count
};

// Saturating addition and subtraction, using the CPU's overflow check for speed.
constexpr int SaturatingAdd(int a, int b) {
    int sum = 0;
    if (__builtin_add_overflow(a, b, &sum)) [[unlikely]]
        return Saturate(int64_t{a} + b);
    return sum;
}
constexpr int SaturatingSubtract(int a, int b) {
    int difference = 0;
    if (__builtin_sub_overflow(a, b, &difference)) [[unlikely]]
        return Saturate(int64_t{a} - b);
    return difference;
}

// Applies an operator. With `wrap`, keeps the low 32 bits instead of saturating. Returns b for an unknown operator.
int Calculate(Operator op, int a, int b, GameRandom& random, bool wrap = false);

constexpr bool DividesByZero(Operator op, int b) {
    return b == 0 && (op == Operator::Divide || op == Operator::Remainder);
}

}  // namespace varn
