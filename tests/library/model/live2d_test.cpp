#include "library/model/live2d.h"

#include <cstdlib>
#include <filesystem>

#include "library/core/log.h"
#include "library/model/live2d_values.h"
#include "platform/system.h"
#include "tests/support/support.h"

namespace library {
namespace {

TEST(Live2D, LogsWhichFunctionIsMissing) {
    support::TemporaryFolder folder;
    SetLogFilePath(folder / "Log.txt");
    SetLogFileOutput(true);
    int lookups = 0;
    EXPECT_TRUE(HasLive2DFunctions([&](const char*) -> void* { return ++lookups, &lookups; }));
    EXPECT_EQ(lookups, 36);
    EXPECT_FALSE(HasLive2DFunctions(
        [&](const char* name) -> void* { return name == std::string_view("csmGetMocVersion") ? nullptr : &lookups; }));
    SetLogFileOutput(false);
    EXPECT_NE(support::ReadText(folder / "Log.txt").find("The Live2D library lacks the function csmGetMocVersion\n"),
              std::string::npos);
}

// An unrelated library stands in for the real one: it loads, but lacks the functions.
TEST(Live2D, LibraryIsFoundNextToTheExecutable) {
    const auto core = std::filesystem::path(platform::ExecutablePath()).parent_path() / "libLive2DCubismCore.so";
    support::TemporaryFolder folder;
    SetLogFilePath(folder / "Log.txt");
    SetLogFileOutput(true);
    std::filesystem::remove(core);
    std::filesystem::create_symlink("../varn_media.so", core);
    EXPECT_FALSE(StartLive2D());
    std::filesystem::remove(core);
    SetLogFileOutput(false);
    EXPECT_NE(support::ReadText(folder / "Log.txt").find("The Live2D library is loaded\n"), std::string::npos);
}

TEST(Live2D, ExposesItsFunctionsAndReleasesModelsAtTheEnd) {
    support::TemporaryFolder folder;
    std::string source;
    HasLive2DFunctions([&](const char* name) { return &(source += FormatText("int %s() { return 7; }\n", name)); });
    support::WriteText(folder / "core.c", source);
    ASSERT_EQ(std::system(("cc -shared -fPIC -o " + folder / "core.so " + folder / "core.c").c_str()), 0);
    SetLive2DLibrary(folder / "core.so");
    const bool started = StartLive2D();
    SetLive2DLibrary("");
    ASSERT_TRUE(started);
    EXPECT_EQ(reinterpret_cast<int (*)()>(FindLive2DFunction("csmGetVersion"))(), 7);
    const auto model = std::make_shared<int>();
    LookupHandle<Live2DModel>(AllocateHandle(HandleType::Live2DModel))->model = model;
    EndLive2D();
    EXPECT_EQ(model.use_count(), 1);
    EXPECT_FALSE(FindLive2DFunction("csmGetVersion"));
}

TEST(Live2D, ValuesConvertToTextAndBoolean) {
    const struct {
        Live2DValue value;
        std::string_view text;
        bool isText, truth;  // `truth` is the result with a default of true
    } cases[] = {
        {{Live2DValue::Text, "idle"}, "idle", true, true},
        {{Live2DValue::Bool, {}, false}, "false", false, false},
        {{}, "JsonNullValue", false, true},
        {Live2DValue::Find("motion"), "JsonError:type mismatch", true, true},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.value.GetText(), c.text);
        EXPECT_EQ(c.value.IsText(), c.isText);
        EXPECT_EQ(c.value == c.text, c.isText);
        EXPECT_EQ(c.value.ToBool(true), c.truth);
    }
}

}  // namespace
}  // namespace library
