// How much a game may ask for. Each limit has its reason beside it; none forbids what games sensibly do. Authors find
// those that they can meet in docs/.
#pragma once
#include <cstddef>

namespace varn::limits {

constexpr size_t ScriptText = 16 << 20;  // bytes; a longer text is cut, so that a script can't use up the memory
constexpr size_t CallLevels = 500;       // of scripts; one that calls itself without end is told so

}  // namespace varn::limits
