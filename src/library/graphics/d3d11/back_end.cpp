// Direct3D 11: the newest devices; all its bodies are the shared ones.
#include "graphics/hardware/bodies.h"

namespace library {

static constexpr BackEnd MakeTable() {
    BackEnd table = hardware::SharedBodies;
    table.open = [](bool cardOnly) { return hardware::Open(false, cardOnly); };
    return table;
}
constinit const BackEnd D3D11BackEnd = MakeTable();

}  // namespace library
