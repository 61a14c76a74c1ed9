// Files that players and scripts write as text.
#include "app/game_ini.h"
#include "data/files.h"
#include "data/text.h"

extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
    const std::string_view text(data, size);
    varn::FormatGameIni(varn::ParseGameIni(text));
    varn::FromBase64(text);
    varn::StripTextTokens(text);
    return 0;
}
