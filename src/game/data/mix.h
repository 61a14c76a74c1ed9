// One mixing function: it scrambles the bodies of data files and saves, and it makes the game's random numbers.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace varn {

constexpr uint32_t Golden = 0x9E3779B9;

constexpr uint32_t Mix(uint32_t x) {  // every bit of x reaches every bit of the result
    x ^= x >> 16;
    x *= 0x85EBCA6B;
    x ^= x >> 13;
    x *= 0xC2B2AE35;
    return x ^ x >> 16;
}

// Scrambles in place; the same call unscrambles. Seeds that are all 0 change nothing.
void ScrambleFileBuffer(std::span<std::byte> bytes, std::array<uint8_t, 3> seeds);

// The random numbers of the running game. The state is saved and replayed: equal states give equal games.
struct GameRandom {
    int state = 0;

    int Next() {  // 0 to 2147483647; every bit is as good as the others
        state = int(uint32_t(state) + Golden);
        return int(Mix(uint32_t(state)) & 0x7FFFFFFF);
    }
};

}  // namespace varn
