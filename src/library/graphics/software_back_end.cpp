#include "graphics/back_end.h"
namespace DoRir {
const BackEnd SoftwareBackEnd = {.initializeGraphics = [] { return -1; }};
}
