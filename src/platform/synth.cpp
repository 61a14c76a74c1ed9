#include "platform/synth.h"

#include <algorithm>

#include "platform/files.h"
#include "platform/system.h"

namespace platform {
namespace {

// Returns the XDG data folders, starting with the user's own.
std::vector<std::string> DataFolders() {
    const auto variable = [](const char* name, const std::string& fallback) {
        const std::string value(EnvironmentValue(name));
        return value.empty() ? fallback : value;
    };
    const std::string home = variable("HOME", "") + "/.local/share";
    const std::string all =
        variable("XDG_DATA_HOME", home) + ":" + variable("XDG_DATA_DIRS", "/usr/local/share:/usr/share");
    std::vector<std::string> folders;
    for (size_t at = 0; at <= all.size();) {
        const size_t end = std::min(all.find(':', at), all.size());
        if (end > at) folders.push_back(all.substr(at, end - at));
        at = end + 1;
    }
    return folders;
}

void AddFontsIn(const std::string& folder, std::vector<std::string>& fonts) {
    const size_t first = fonts.size();
    for (const char* ending : {".sf2", ".sf3"})
        for (const FolderEntry& file : ListFiles(folder, ending))  // the synthesiser needs exact file names
            fonts.push_back(ResolvePath(folder + "/" + file.name));
    // Prefer the user's default SoundFont, then General MIDI ones. Others may contain only a single instrument.
    const auto rank = [](const std::string& path) {
        const std::u32string name = FoldName(path.substr(path.rfind('/') + 1));
        return name.starts_with(U"DEFAULT") ? 0 : name.find(U"GM") != name.npos ? 1 : 2;
    };
    std::ranges::stable_sort(fonts.begin() + ptrdiff_t(first), fonts.end(), {}, rank);
}

}  // namespace

std::vector<std::string> FindSoundFonts(std::string_view folder) {
    std::vector<std::string> fonts;
    if (!folder.empty()) AddFontsIn(std::string(folder), fonts);
    for (const std::string& shared : DataFolders())
        for (const char* subfolder : {"/sounds/sf2", "/sounds/sf3", "/soundfonts"})
            AddFontsIn(shared + subfolder, fonts);
    return fonts;
}

}  // namespace platform
