// Resource limits for games, each with its reason. None of them restricts a reasonable game. Those that authors may run
// into are documented in docs/.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace varn {

// Script arithmetic saturates instead of overflowing, so that a large fortune never turns into a debt.
constexpr int Saturate(int64_t value) { return int(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX)); }

namespace limits {

constexpr size_t ScriptText = 16 << 20;   // bytes per string; longer ones are truncated so that memory can't run out
constexpr size_t AllTexts = 256 << 20;    // total bytes in script strings; the variables could otherwise hold 16 TB
constexpr size_t CallLevels = 500;        // script call depth; infinite recursion is reported as an error
constexpr size_t Reserved = 10000;        // queued common events; a loop could queue them indefinitely
constexpr size_t Pictures = 100000;       // existing at once; each takes about 1 KB, and one command can address 2^32
constexpr size_t DelayedCommands = 1000;  // per picture; a loop could add them indefinitely
constexpr int VariableRun = 1000000;      // consecutive variables written by one command; covers all string variables
constexpr int64_t Download = 1 << 30;     // bytes per download, which is held in memory until it is written
constexpr int64_t Unpacked = 1 << 30;     // total unpacked bytes of a downloaded archive, also held in memory
constexpr size_t UnpackedFiles = 10000;   // files per downloaded archive; a gigabyte could hold millions of empty ones

// Numbers from scripts are clamped to these limits on input, so that later sums can't overflow.
constexpr int Number = 1 << 29;    // any number; can safely be doubled
constexpr int Pixels = 500000;     // a position, distance or size; larger than any map
constexpr int Frames = 100000000;  // a duration: 19 days
constexpr int Percent = 1000000;

constexpr int Clamp(int value, int limit) { return std::clamp(value, -limit, limit); }

}  // namespace limits
}  // namespace varn
