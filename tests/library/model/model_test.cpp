#include "model/model.h"

#include <string_view>

#include "core/log.h"
#include "model/live2d_core.h"
#include "support/support.h"

namespace library {
namespace {

TEST(Live2D, NamesTheFunctionThatItsLibraryLacks) {
    support::TemporaryFolder folder;
    SetLogFilePath(folder / "Log.txt");
    SetLogFileOutput(true);
    int asked = 0;
    EXPECT_EQ(CheckLive2DFunctions([&](const char*) -> void* { return ++asked, &asked; }), 0);
    EXPECT_EQ(asked, 36);
    EXPECT_EQ(CheckLive2DFunctions([&](const char* name) -> void* {
                  return name == std::string_view("csmGetMocVersion") ? nullptr : &asked;
              }),
              -1);
    SetLogFileOutput(false);
    EXPECT_NE(support::ReadText(folder / "Log.txt")
                  .find("Error : Live2D API _csmGetMocVersion@8\t\t\t\tを取得できませんでした\n"),
              std::string::npos);
}

}  // namespace
}  // namespace library
