// Fuzzes deserialising the structs in data files and saves, bypassing the checksums. The first byte selects the struct.
#include "game/data/records.h"
#include "game/data/basic_info.h"
#include "game/data/database.h"
#include "game/data/files.h"
#include "tests/fuzz/time_limit.h"

template <class Record>
static void Read(std::span<const uint8_t> bytes) {
    varn::SaveReader reader(bytes);
    Record record;
    reader(record);
    if (!reader.Ok()) return;
    varn::Valid(record);
    varn::SaveWriter writer;
    writer(record);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const fuzz::TimeLimit limit;
    using namespace varn;
    constexpr void (*readers[])(std::span<const uint8_t>) = {Read<BasicInfo>,
                                                             Read<MapData>,
                                                             Read<CommonEventList>,
                                                             Read<TileSetList>,
                                                             Read<std::vector<TableContents>>,
                                                             Read<std::vector<TableDefinition>>,
                                                             Read<std::vector<MapTreeNode>>};
    if (size && data[0] < std::size(readers)) readers[data[0]]({data + 1, size - 1});
    return 0;
}
