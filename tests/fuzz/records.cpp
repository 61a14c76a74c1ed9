// The records of data files and saves, behind their check sums. The first byte says which.
#include "data/records.h"
#include "data/basic_info.h"
#include "data/database.h"
#include "data/files.h"
#include "fuzz/time_limit.h"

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
    constexpr void (*read[])(std::span<const uint8_t>) = {Read<BasicInfo>,
                                                          Read<MapData>,
                                                          Read<CommonEventList>,
                                                          Read<TileSetList>,
                                                          Read<std::vector<Shared<DBType>>>,
                                                          Read<std::vector<Shared<DBTypeDef>>>,
                                                          Read<std::vector<MapPlace>>};
    if (size && data[0] < std::size(read)) read[data[0]]({data + 1, size - 1});
    return 0;
}
