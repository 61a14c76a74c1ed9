#include "tests/support/support.h"

#include <filesystem>
#include <fstream>
#include <sstream>

namespace support {

static std::string MakeFolder() {
    std::string path = std::filesystem::temp_directory_path() / "varn-test-XXXXXX";
    if (!mkdtemp(path.data())) std::abort();
    return path;
}

TemporaryFolder::TemporaryFolder() : path(MakeFolder()) {}
TemporaryFolder::~TemporaryFolder() { std::filesystem::remove_all(path); }

void WriteText(const std::string& path, std::string_view text) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream(path, std::ios::binary) << text;
}

std::string ReadText(const std::string& path) {
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

void AddToSeedCorpus(std::span<const std::byte> file) {
    const char* folder = std::getenv("SEED_CORPUS");
    if (!folder) return;
    const std::string_view bytes(reinterpret_cast<const char*>(file.data()), file.size());
    WriteText(std::string(folder) + "/" + std::to_string(std::hash<std::string_view>()(bytes)), bytes);
}

}  // namespace support
