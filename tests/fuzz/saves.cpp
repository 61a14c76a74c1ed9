// What the running game writes: the records of a save, recordings and the player's settings. The first byte says which.
#include "fuzz/time_limit.h"
#include "game.h"

template <auto Member>
static void Read(std::span<const uint8_t> bytes) {
    varn::SavedGame saved;
    varn::SaveReader reader(bytes);
    reader(saved.*Member);
}

static void ReadSettings(std::span<const uint8_t> bytes) {
    varn::FormatGameIni(varn::ParseGameIni({reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const fuzz::TimeLimit limit;
    using Save = varn::SavedGame;
    constexpr void (*read[])(std::span<const uint8_t>) = {
        ReadSettings,        Read<&Save::map>,      Read<&Save::system>, Read<&Save::variables>,
        Read<&Save::player>, Read<&Save::pictures>, Read<&Save::replay>};
    if (size && data[0] < std::size(read)) read[data[0]]({data + 1, size - 1});
    return 0;
}
