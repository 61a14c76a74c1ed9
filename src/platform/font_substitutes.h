// Substitutes for the fonts of another operating system, which games request by name.
#pragma once
#include <ranges>
#include <string>
#include <string_view>

namespace platform {

// The names of a face, and its substitutes. The first installed substitute is used. Names in both lists are separated
// by "|". The language determines the fallback faces for missing characters.
struct Substitute {
    std::string_view names, faces;
    const char* language;
};

const Substitute* FindSubstitute(const std::string& name);  // returns null if there is no substitute

inline auto SplitNames(std::string_view list) {
    return list | std::views::split('|') |
           std::views::transform([](auto name) { return std::string(name.begin(), name.end()); });
}

bool SameName(const char* a, const char* b);  // ignores case

}  // namespace platform
