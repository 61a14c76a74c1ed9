#include <sys/stat.h>

#include <cmath>
#include <filesystem>
#include <numbers>

#include "library/core/clock.h"
#include "library/core/handles.h"
#include "library/core/log.h"
#include "library/core/math.h"
#include "library/core/text.h"
#include "platform/clock.h"
#include "platform/system.h"
#include "tests/support/support.h"

using namespace library;

namespace {

struct Lamp {
    static constexpr HandleType Type = HandleType::Light;
    int brightness = 7;
    static inline int alive = 0;
    Lamp() { ++alive; }
    ~Lamp() { --alive; }
};

struct Shade {
    static constexpr HandleType Type = HandleType::Model;
};

struct Lamps : testing::Test {
    void SetUp() override { StartHandles<Lamp>(3, "Light"); }
    void TearDown() override {
        EndHandles(Lamp::Type);
        EXPECT_EQ(Lamp::alive, 0);
    }
};

}  // namespace

TEST_F(Lamps, AStaleHandleStaysInvalidWhenItsSlotIsReused) {
    const int first = AllocateHandle(Lamp::Type);
    ASSERT_TRUE(LookupHandle<Lamp>(first));
    LookupHandle<Lamp>(first)->brightness = 1;
    int notified = 0;
    SetHandleDeleteNotify(first, &notified);
    EXPECT_TRUE(DeleteHandle(first));
    EXPECT_EQ(notified, -1);
    const int second = AllocateHandle(Lamp::Type);
    EXPECT_EQ(second & 0x3FFFF, first & 0x3FFFF);
    EXPECT_FALSE(LookupHandle<Lamp>(first));
    EXPECT_EQ(LookupHandle<Lamp>(second)->brightness, 7);
    for (const int handle : {first, -1, 0, second ^ 1 << 26, second | 1 << 17}) EXPECT_FALSE(DeleteHandle(handle));
}

TEST_F(Lamps, HandlesOfAnotherTypeAreInvalid) {
    StartHandles<Shade>(3, "Shade");
    const int lamp = AllocateHandle(Lamp::Type), shade = AllocateHandle(Shade::Type);
    EXPECT_TRUE(LookupHandle<Lamp>(lamp) && LookupHandle<Shade>(shade));
    EXPECT_FALSE(LookupHandle<Lamp>(shade) || LookupHandle<Shade>(lamp));
    EndHandles(Shade::Type);
}

TEST_F(Lamps, AFullTableRejectsAllocationAndAHandleCanBeReallocated) {
    int lamps[3];
    for (int& lamp : lamps) lamp = AllocateHandle(Lamp::Type);
    EXPECT_EQ(AllocateHandle(Lamp::Type), -1);
    EXPECT_EQ(Lamp::alive, 3);
    DeleteHandle(lamps[1]);
    EXPECT_EQ(AllocateHandle(Lamp::Type, lamps[1]), lamps[1]);
    static int kept;
    kept = lamps[2];
    DeleteHandlesOfType(Lamp::Type, [](int handle) { return handle == kept; });
    std::vector<int> left;
    ForEachHandle<Lamp>([&](int handle, Lamp&) { left.push_back(handle); });
    EXPECT_EQ(left, std::vector{lamps[2]});
}

TEST(Text, FormatsLikePrintf) {
    EXPECT_EQ(FormatText("%d %5.1f|%-4s|%04d|%x %%", -3, 2.25, "ab", 42, -1), "-3   2.2|ab  |0042|ffffffff %");
    EXPECT_EQ(FormatText("%I64d %ld %c", int64_t(1) << 40, 5, U'あ'), "1099511627776 5 あ");
    EXPECT_EQ(FormatText("%.4s|%.3s|%.2s|%.9s|%.3s", "あい", "あい", "あい", "あい", "a\x80\x80\x80"),
              "あ|あ||あい|a\x80\x80");
    // Format strings from game data may be malformed or not match the arguments.
    EXPECT_EQ(FormatText("%s %s %", "one"), "one  ");
    EXPECT_EQ(FormatText("%n%d", "7"), "7");
    EXPECT_EQ(FormatText("%d %s", "12", 3), "12 3");
    EXPECT_EQ(FormatText("%999999999d", 1).size(), 4096U);
    EXPECT_EQ(FormatText("%*d", std::numeric_limits<int>::max(), 1).size(), 4096U);
    EXPECT_EQ(FormatText("%*9d", std::numeric_limits<int>::max(), 1).size(), 4097U);  // "9" is an unknown conversion
}

TEST(Text, ConvertsBetweenEncodings) {
    const std::string text = "Aé漢字ｶﾅ";
    for (const auto encoding :
         {TextEncoding::Utf16LE, TextEncoding::Utf16BE, TextEncoding::Utf32LE, TextEncoding::Utf32BE})
        EXPECT_EQ(
            ConvertTextEncoding(ConvertTextEncoding(text, TextEncoding::Utf8, encoding), encoding, TextEncoding::Utf8),
            text);
    const struct {
        TextEncoding encoding;
        const char *bytes, *text;
    } cases[] = {
        {TextEncoding::ShiftJIS, "\x8A\xBF\x8E\x9A\\~", "漢字\\~"},
        {TextEncoding::ShiftJIS, "\x87\x40\xFA\x40", "①ⅰ"},  // vendor extensions
        {TextEncoding::ShiftJIS, "a\x81", "a?"},
        {TextEncoding::Iso8859_15, "\xA4\xE9", "€é"},
        {TextEncoding::Windows1252, "\x80", "€"},
        {TextEncoding::Ascii, "a\xE9", "a?"},
        {TextEncoding::UHC, "\xC7\xD1", "한"},
    };
    for (const auto& c : cases) EXPECT_EQ(ConvertTextEncoding(c.bytes, c.encoding, TextEncoding::Utf8), c.text);
    EXPECT_EQ(ConvertTextEncoding("a한b", TextEncoding::Utf8, TextEncoding::ShiftJIS), "a?b");
    EXPECT_EQ(WideToUtf8(Utf8ToWide("𠮟る")), "𠮟る");
    EXPECT_EQ(Utf8ToWide("𠮟").size(), 2U);
}

TEST(Text, EachInvalidByteBecomesAReplacementCharacter) {
    std::u32string codes;
    constexpr std::string_view text = "a\x80\xE3\x81z\xC0\xAF\xED\xA0\x80";
    for (size_t at = 0; at < text.size();) codes += ReadCharCode(text, at);
    EXPECT_EQ(codes, U"a\uFFFD\uFFFD\uFFFDz\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD");
}

static const int64_t timeOfGlobal = GetMicrosecondTime();  // initialised before the library's globals

TEST(Clock, IsValidInTheConstructorsOfGlobals) { EXPECT_LE(timeOfGlobal, GetMicrosecondTime()); }

TEST(Clock, DoesNotOverflowAfterAMonth) {
    constexpr int64_t month = int64_t{31} * 24 * 3600 * 1000;
    const auto sleep = [] {  // runs in a separate process
        platform::FreezeClock();
        platform::SleepFor(month * 1'000'000);
        std::exit(GetMillisecondTime() >= month ? 0 : 1);
    };
    EXPECT_EXIT(sleep(), testing::ExitedWithCode(0), "");
}

TEST(Log, TimestampsAndIndentsLines) {
    support::TemporaryFolder folder;
    SetLogFilePath(folder / "Log.txt");
    LogWrite("nothing yet\n");
    SetLogFileOutput(true);
    LogWrite("start... ");
    LogWrite("done\n");
    LogIndentIn();
    EXPECT_EQ(Report({5, "inner"}).text, "inner");
    LogIndentOut();
    SetLogFileOutput(false);
    const std::string log = support::ReadText(folder / "Log.txt");
    EXPECT_TRUE(log.starts_with("\xEF\xBB\xBF"));
    EXPECT_EQ(log.find("nothing"), log.npos);
    EXPECT_NE(log.find(": start... done\n"), log.npos);
    EXPECT_NE(log.find(":     inner\n"), log.npos);
    EXPECT_EQ(GetLastLibraryError().code, 5);
    const auto lines = GetLastLogLines(2);
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_TRUE(lines[0].ends_with(": start... done"));
    EXPECT_TRUE(lines[1].ends_with(":     inner"));
}

TEST(Log, AppendsWhenReenabledOrSwitchedBackToAFile) {
    support::TemporaryFolder folder;
    support::WriteText(folder / "Log.txt", "of another day");
    const auto write = [&](const char* file, const char* text) {
        SetLogFilePath(folder / file);
        SetLogFileOutput(true);
        LogWrite(text);
        SetLogFileOutput(false);
    };
    write("Log.txt", "one\n");
    write("Log.txt", "two... ");
    write("Other.txt", "three\n");
    write("Log.txt", "four\n");
    std::string log = support::ReadText(folder / "Log.txt"), lines;
    for (size_t at = log.find(": "); at != log.npos; at = log.find(": ", at + 1))
        lines += log.substr(at, log.find('\n', at) - at);
    EXPECT_TRUE(log.starts_with("\xEF\xBB\xBF"));
    EXPECT_EQ(lines, ": one: two... : four");
}

// The executable's folder may be untrusted, and contain a link or a pipe with the name of the log file.
TEST(Log, CanBeRedirectedOnlyByTheProgram) {
    support::TemporaryFolder folder;
    support::WriteText(folder / "precious", "precious");
    const std::string program = platform::ProgramPath(), folders[] = {"Link", "Nowhere", "Twin", "Pipe"};
    for (const std::string& name : folders) support::WriteText(folder / name + "/program", "");
    std::filesystem::create_symlink(folder / "precious", folder / "Link/LOG.txt");
    std::filesystem::create_symlink(folder / "new", folder / "Nowhere/Log.txt");
    std::filesystem::create_hard_link(folder / "precious", folder / "Twin/Log.txt");
    ASSERT_EQ(mkfifo((folder / "Pipe/Log.txt").c_str(), 0666), 0);
    SetLogFileOutput(true);
    for (const std::string& name : folders) {
        platform::SetProgramPath(folder / name + "/program");
        SetLogFilePath("");
        EXPECT_EQ(LogWrite("line\n"), name == "Twin") << name;
    }
    SetLogFilePath("/dev/stderr");
    testing::internal::CaptureStderr();
    EXPECT_TRUE(LogWrite("line\n"));
    SetLogFileOutput(false);
    EXPECT_TRUE(testing::internal::GetCapturedStderr().ends_with("line\n"));
    platform::SetProgramPath(program);
    EXPECT_EQ(support::ReadText(folder / "precious"), "precious");
    EXPECT_FALSE(std::filesystem::exists(folder / "new"));
}

TEST(Math, FastSinCosIsAccurateAndTruncationIsSafe) {
    for (const float angle : {0.0F, 1.0F, -2.5F, 9.99F, 50.0F, -1000.0F}) {
        float sine, cosine;
        FastSinCos(angle, sine, cosine);
        EXPECT_NEAR(sine, std::sin(angle), 1e-4);
        EXPECT_NEAR(cosine, std::cos(angle), 1e-4);
    }
    float sine, cosine;
    FastSinCos(float(std::numbers::pi / 2), sine, cosine);
    EXPECT_EQ(sine, 1.0F);
    EXPECT_EQ(TruncateToInt(-2.9), -2);
    EXPECT_EQ(TruncateToInt(1e10), std::numeric_limits<int>::min());
    EXPECT_EQ(TruncateToInt(std::nan("")), std::numeric_limits<int>::min());
}
