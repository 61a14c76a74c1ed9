// Fuzzes reading the files that a running game writes: the parts of a save, replays and the player's settings. The
// first byte selects the reader.
#include "game/play/map/map_change.h"
#include "game/play/map/people.h"
#include "game/presentation/pictures.h"
#include "game/state/game.h"
#include "tests/fuzz/time_limit.h"

template <auto Part>
static void Read(std::span<const uint8_t> bytes) {
    varn::SavedGame saved;
    varn::SaveReader reader(bytes);
    Part(reader, saved);
}

static void ReadSettings(std::span<const uint8_t> bytes) {
    varn::FormatSettings(varn::ParseSettings({reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const fuzz::TimeLimit limit;
    using Reader = varn::SaveReader;
    using Save = varn::SavedGame;
    constexpr void (*readers[])(std::span<const uint8_t>) = {ReadSettings,
                                                             Read<varn::ReadMap>,
                                                             Read<[](Reader& a, Save& save) { a(save.system); }>,
                                                             Read<[](Reader& a, Save& save) { a(save.variables); }>,
                                                             Read<[](Reader& a, Save& save) { a(save.people->hero); }>,
                                                             Read<[](Reader& a, Save& save) { a(*save.pictures); }>,
                                                             Read<[](Reader& a, Save& save) { a(save.replay); }>};
    if (size && data[0] < std::size(readers)) readers[data[0]]({data + 1, size - 1});
    return 0;
}
