// How much a game may ask for. Each limit has its reason beside it; none forbids what games sensibly do. Authors find
// those that they can meet in docs/.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace varn {

// What scripts calculate stops at the largest and the smallest number, so that a full purse never turns into a debt.
constexpr int Saturate(int64_t value) { return int(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX)); }

namespace limits {

constexpr size_t ScriptText = 16 << 20;  // bytes; a longer text is cut, so that a script can't use up the memory
constexpr size_t AllTexts = 256 << 20;   // bytes of all texts that scripts keep; so many variables could hold 16 TB
constexpr size_t CallLevels = 500;       // of scripts; one that calls itself without end is told so
constexpr size_t Reserved = 10000;   // common events that wait for their turn; a loop could reserve them without end
constexpr size_t Pictures = 100000;  // at once; each takes about a kilobyte, and a command may name 2^32 of them
constexpr size_t DelayedCommands = 1000;  // of one picture; a loop could add them without end
constexpr int Places = 1000000;           // that one command writes in a row: so many string variables there are
constexpr int64_t Download = 1 << 30;     // bytes of one; it lies in memory until it is written
constexpr int64_t Unpacked = 1 << 30;     // bytes of all that an archive from the network holds; so do they
constexpr size_t UnpackedFiles = 10000;   // that it may bring; a gigabyte has room for millions of empty ones

// Numbers of scripts are cut to these where they enter, so that whoever sums them up finds room.
constexpr int Number = 1 << 29;    // of any kind; can be doubled
constexpr int Pixels = 500000;     // of a place, a way or a size; no map is as large
constexpr int Frames = 100000000;  // of a change: 19 days
constexpr int Percent = 1000000;

constexpr int Cut(int value, int most) { return std::clamp(value, -most, most); }

}  // namespace limits
}  // namespace varn
