// What the graphics don't offer yet.
#include "graphics/back_end.h"
#include "graphics/hooks.h"

namespace DoRir {
#define WAITS __attribute__((weak))
WAITS void SetMovieHooks(const MovieHooks&) {}
WAITS void SetModelHooks(const ModelHooks&) {}
WAITS MEMIMG* SoftDrawTarget() { return nullptr; }
WAITS MEMIMG* SoftTextImage(bool) { return nullptr; }
}  // namespace DoRir
