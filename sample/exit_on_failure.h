// Ends the generator when a file can't be written, so that the build doesn't succeed with an incomplete game.
#pragma once
#include <cstdio>
#include <cstdlib>
#include <string>

namespace sample {

inline void ExitOnFailure(bool done, const std::string& path) {
    if (done) return;
    std::fprintf(stderr, "Cannot write %s\n", path.c_str());
    std::exit(1);
}

}  // namespace sample
