#include "game/play/scripts/arithmetic.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace varn {
namespace {

int64_t Power(int64_t base, int exponent, bool wrap) {
    if (exponent < 0) return base == 1 ? 1 : base == -1 ? (exponent % 2 ? -1 : 1) : 0;
    int64_t result = 1;
    // Once the result exceeds 32 bits only its sign matters, so a few iterations are enough unless it wraps.
    while (exponent > 0) {
        if (wrap) {
            if (exponent & 1) result = int32_t(uint32_t(result) * uint32_t(base));
            base = int32_t(uint32_t(base) * uint32_t(base));
            exponent >>= 1;
            continue;
        }
        if (base == 0 || base == 1) return result * base;
        if (base == -1) return exponent % 2 ? -result : result;
        result *= base;
        --exponent;
        if (result < std::numeric_limits<int>::min() || result > std::numeric_limits<int>::max())
            return exponent % 2 && base < 0 ? -result : result;
    }
    return result;
}

double Radians(int tenths) { return tenths % 3600 * (std::numbers::pi / 1800); }

int64_t Angle(int x, int y) {
    const int tenths = int(std::lround(std::atan2(y, x) * (1800 / std::numbers::pi)));
    return (tenths + 3600) % 3600;
}

int64_t Calculate64(Operator op, int64_t a, int64_t b, GameRandom& random, bool wrap) {
    switch (op) {
        case Operator::Add: return a + b;
        case Operator::Subtract: return a - b;
        case Operator::Multiply: return a * b;
        case Operator::Divide: return b ? a / b : 0;
        case Operator::Remainder: return b ? a % b : 0;
        case Operator::Maximum: return std::max(a, b);
        case Operator::Minimum: return std::min(a, b);
        case Operator::And: return a & b;
        case Operator::Or: return a | b;
        case Operator::ExclusiveOr: return a ^ b;
        case Operator::ShiftLeft: return a * (int64_t(1) << (b & 31));
        case Operator::ShiftRight: return a >> (b & 31);
        case Operator::Random: return std::min(a, b) + random.Next() % (std::abs(a - b) + 1);
        case Operator::Percent: return a * b / 100;
        case Operator::Power: return Power(a, int(b), wrap);
        case Operator::Distance: return std::abs(a - b);
        case Operator::Angle: return Angle(int(a), int(b));
        case Operator::Sine: return std::llround(double(b) * std::sin(Radians(int(a))));
        case Operator::Cosine: return std::llround(double(b) * std::cos(Radians(int(a))));
        case Operator::Length: return std::llround(std::hypot(double(a), double(b)));
        case Operator::SquareRoot: return a < 0 ? 0 : std::llround(double(b ? b : 1) * std::sqrt(double(a)));
        default: return b;
    }
}

}  // namespace

int Calculate(Operator op, int a, int b, GameRandom& random, bool wrap) {
    const int64_t result = Calculate64(op, a, b, random, wrap);
    return wrap ? int(uint32_t(uint64_t(result))) : Saturate(result);
}

}  // namespace varn
