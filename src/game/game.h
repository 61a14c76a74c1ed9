// All that plays, in one value. Module headers only declare `struct Game;`, their .cpp files include this.
#pragma once

namespace varn {

struct Game {};

}  // namespace varn
