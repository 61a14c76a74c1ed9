// The sample game's music and sound effects, all synthesised.
#pragma once
#include <string>

namespace sample {

void WriteSounds(const std::string& folder);

}  // namespace sample
