// The sounds of the sample game, computed note by note.
#pragma once
#include <string>

namespace sample {

void WriteSounds(const std::string& folder);

}  // namespace sample
