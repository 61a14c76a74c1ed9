// A bit-mixing function, used both to scramble data files and saves and to generate the game's random numbers.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace varn {

constexpr uint32_t GoldenRatio = 0x9E3779B9;

constexpr uint32_t Mix(uint32_t x) {  // every input bit affects every output bit
    x ^= x >> 16;
    x *= 0x85EBCA6B;
    x ^= x >> 13;
    x *= 0xC2B2AE35;
    return x ^ x >> 16;
}

// Scrambles `bytes` in place; calling it again unscrambles them. Does nothing if all seeds are 0.
void ScrambleFileBuffer(std::span<std::byte> bytes, std::array<uint8_t, 3> seeds);

// The game's random number generator. Its state is stored in saves and replays, so that games are reproducible.
struct GameRandom {
    int state = 0;

    int Next() {  // returns 0 to 2147483647; all bits are equally random
        state = int(uint32_t(state) + GoldenRatio);
        return int(Mix(uint32_t(state)) & 0x7FFFFFFF);
    }
};

}  // namespace varn
