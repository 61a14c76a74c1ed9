// Tests of the commands for strings, databases, windows, input and files.
#include <cstdlib>
#include <ctime>
#include <filesystem>

#include "game/data/limits.h"
#include "game/play/scripts/command_table.h"
#include "game/play/scripts/parallel.h"
#include "game/play/scripts/scripts.h"
#include "library/files/archive.h"
#include "library/files/streams.h"
#include "library/text_input/text_input.h"
#include "platform/system.h"
#include "tests/game/play/scripts/script_world.h"
#include "tests/support/screen.h"

namespace varn {
namespace {

class Commands : public ScriptWorld {};

TEST_F(Commands, EditStrings) {
    const struct {
        std::vector<int> what;  // what, a, b
        std::vector<std::string> texts;
        const char* result;
    } cases[] = {
        {{0}, {"as it is"}, "as it is"},
        {{1, 1, 2}, {"日本語です"}, "本語"},
        {{1, 1, -1}, {"日本語"}, "本語"},
        {{1, 9, 2}, {"abc"}, ""},
        {{2, 1}, {"a\nb\nc"}, "b"},
        {{3}, {"banana", "an", "o"}, "booa"},
        {{3}, {"banana", "", "o"}, "banana"},
        {{4}, {"a=b=c", "="}, "a"},
        {{4}, {"abc", "="}, "abc"},
        {{5}, {"a=b=c", "="}, "b=c"},
        {{5}, {"abc", "="}, ""},
        {{6, 2}, {"a,b,c", ","}, "c"},
        {{7}, {" \n a b　"}, "a b"},
        {{8}, {"Abc é"}, "ABC é"},
        {{9}, {"ABC É"}, "abc É"},
        {{10, 5}, {"7", "0"}, "00007"},
        {{11, 5}, {"ab", "日本"}, "ab日本日"},
        {{12, 3}, {"ab"}, "ababab"},
        {{13, -7, 3}, {}, "-007"},
        {{14, -1234567}, {}, "-1,234,567"},
        {{14, 999}, {}, "999"},
        {{16}, {R"(\E\f[30]a\i[7]\c[2]b)"}, R"(\E\f[30]a\i[7]\c[2]b)"},
        {{17}, {"ab"}, "YWI="},
        {{18}, {"YWI="}, "ab"},
        {{19}, {"a b/é"}, "a%20b%2F%C3%A9"},
        {{19}, {"a\\\\b"}, "a%5Cb"},
        {{20, 1}, {"日本", "x"}, "日x本"},
        {{21, 1, 1}, {"日本語"}, "日語"},
        {{22}, {"b\na\nc"}, "a\nb\nc"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.what) + testing::PrintToString(c.texts));
        std::vector<int> args = {S + 1};
        args.insert(args.end(), c.what.begin(), c.what.end());
        Run({Line(0, Code::EditText, args, c.texts)});
        EXPECT_EQ(GetText(S + 1), c.result);
    }
    EXPECT_TRUE(reports.empty());
    Run({Line(0, Code::EditText, {S + 1, 18}, {"%%%"}), Line(0, Code::EditText, {S + 1, 0}, {"\xFF"})});
    EXPECT_EQ(reports.size(), 2u);
    EXPECT_EQ(GetText(S + 1), "a\nb\nc");  // unchanged
}

// A formatting code counts as one character and is never split.
TEST_F(Commands, FormattingCodesAreNeverSplit) {
    const std::string red = "\x01\x06\x02\x0E\x0E\x1A\x01";
    Variables(game).Put(S + 1, red + "日本");
    Run({Line(0, Code::TextInfo, {V + 1, 0}, {"\\s[1]"}), Line(0, Code::EditText, {S + 2, 1, 0, 2}, {"\\s[1]"})});
    EXPECT_EQ(Get(V + 1), 3);
    EXPECT_EQ(GetText(S + 2), red + "日");

    // Token bytes can look like characters: colour 18 and icon 18 contain a space, and colour 55 contains an "E".
    Run({Line(0, Code::EditText, {S + 3, 3}, {"\\c[18]a b", " ", ""}),
         Line(0, Code::EditText, {S + 4, 9}, {"\\c[55]AB"}), Line(0, Code::EditText, {S + 5, 7}, {" a\\i[18] "}),
         Line(0, Code::SplitText, {S + 6, 9, V + 1}, {"a\\i[18]b", " "})});
    EXPECT_EQ(GetText(S + 3), std::string("\x01\x06\x02\x0E\x0E \x01") + "ab");
    EXPECT_EQ(GetText(S + 4), std::string("\x01\x06\x02\x0E\x0E"
                                          "E\x01") +
                                  "ab");
    EXPECT_EQ(GetText(S + 5), "a\x01\x05\x16\x0E\x0E ");
    EXPECT_EQ(Get(V + 1), 1);
}

TEST_F(Commands, SearchLongStringsInLinearTime) {  // would take minutes if each match rescanned the rest
    constexpr int parts = 3'000'000;
    std::string text;
    for (int i = 0; i < parts; ++i) text += "a,";
    Variables(game).Put(S + 1, text);
    Run({Line(0, Code::EditText, {S + 2, 3}, {"\\s[1]", ",", ""}), Line(0, Code::TextInfo, {V + 1, 4}, {"\\s[1]", ","}),
         Line(0, Code::SplitText, {S + 3, 1, V + 2}, {"\\s[1]", ","})});
    EXPECT_EQ(GetText(S + 2), std::string(parts, 'a'));
    EXPECT_EQ(Get(V + 1), parts);
    EXPECT_EQ(GetText(S + 3), "a");
}

TEST_F(Commands, QueryStringProperties) {
    const struct {
        int what, a;
        std::vector<std::string> texts;
        int result;
    } cases[] = {
        {0, 0, {"日本x"}, 3},
        {1, 0, {"日本x"}, 7},
        {2, 0, {"a\nb"}, 2},
        {3, 0, {"日本本", "本"}, 1},
        {3, 2, {"日本本", "本"}, 2},
        {3, 0, {"ab", "c"}, -1},
        {4, 0, {"banana", "an"}, 2},
        {5, 0, {" 12a"}, 12},
        {5, 0, {"-99999999999"}, std::numeric_limits<int>::min()},
        {6, 0, {"ffz"}, 255},
        {7, 1, {"a日"}, 0x65E5},
        {8, 0, {"a", "b"}, -1},
        {9, 0, {"a,b,", ","}, 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.what << testing::PrintToString(c.texts));
        Run({Line(0, Code::TextInfo, {V + 1, c.what, c.a}, c.texts)});
        EXPECT_EQ(Get(V + 1), c.result);
    }
}

TEST_F(Commands, SplitJoinCopyAndFillConsecutiveVariables) {
    Run({Line(0, Code::SplitText, {S + 1, 9, V + 1}, {"a,b,,d", ","}),
         Line(0, Code::SplitText, {V + 2, 2}, {"7\n8\n9", ""}), Line(0, Code::JoinText, {S + 9, S + 1, 4}, {"-"}),
         Line(0, Code::JoinText, {S + 10, V + 1, 3}, {"+"}), Line(0, Code::PickText, {S + 11, 1}, {"x", "y"}),
         Line(0, Code::CopyRange, {S + 2, 3, S + 1}), Line(0, Code::Fill, {V + 10, 3, 5, 0, 2})});
    EXPECT_EQ(Get(V + 1), 4);
    EXPECT_EQ(GetText(S + 9), "a-b--d");
    EXPECT_EQ(GetText(S + 10), "4+7+8");
    EXPECT_EQ(GetText(S + 11), "y");
    EXPECT_EQ(GetText(S + 1) + GetText(S + 2) + GetText(S + 3) + GetText(S + 4), "aab");
    EXPECT_EQ(Get(V + 10) * 100 + Get(V + 11) * 10 + Get(V + 12), 579);
}

class Databases : public ScriptWorld {
protected:
    Databases() {
        const DataTable items = {.name = "items",
                                 .fields = AssignFieldIndices({{"name", true}, {"price", false, 0, 3}}),
                                 .entries = {{"", {10}, {"bread"}}, {"", {20}, {"sword"}}},
                                 .naming = DataTable::FirstText};
        game.state.changeable.tables = game.now.user.tables = {items};
        game.state.changeable.kind = Database::Changeable;
        data.databases[Database::Changeable] = std::make_shared<const Database>(game.state.changeable);
    }
};

TEST_F(Databases, CellsAreReadAndWrittenByNumberAndByName) {
    Run({Line(0, Code::DbGet, {1, 0, 1, 1, V + 1}),
         Line(0, Code::DbGet, {1, 0, 0, 0, S + 1}, {"items", "sword", "name"}),
         Line(0, Code::DbSet, {1, 0, 0, 1, 5, 1}), Line(0, Code::DbSetText, {1, 0, 0, 0, 1}, {"", "", "", "!"}),
         Line(0, Code::Set, {V + 2, 1100000001}), Line(0, Code::DbInfo, {1, 0, 0, 0, 4, V + 3}, {"", "sword"}),
         Line(0, Code::SetText, {S + 2}, {"a "}), Line(0, Code::DbGet, {1, 0, 1, 0, S + 2, 1})});
    EXPECT_EQ(Get(V + 1), 20);
    EXPECT_EQ(GetText(S + 1), "sword");
    EXPECT_EQ(GetText(S + 2), "a sword");
    EXPECT_EQ(Get(V + 2), 15);
    EXPECT_EQ(GetText(1100000000), "bread!");
    EXPECT_EQ(Get(V + 3), 1);
    EXPECT_TRUE(reports.empty());
}

TEST_F(Databases, LookingUpAMissingNameIsNotAnError) {
    const struct {
        std::vector<std::string> names;
        int what, answer;
    } cases[] = {
        {{"items"}, 3, 0}, {{"axes"}, 3, -1},         {{"items", "sword"}, 4, 1},  {{"", "axe"}, 4, -1},
        {{"axes"}, 4, -1}, {{"", "", "price"}, 5, 1}, {{"", "", "weight"}, 5, -1}, {{"items", "axe"}, 3, 0},
    };
    for (const auto& c : cases) {
        Put(V + 1, 99);
        Run({Line(0, Code::DbInfo, {1, 0, 0, 0, c.what, V + 1}, c.names)});
        EXPECT_EQ(Get(V + 1), c.answer) << c.what;
    }
    EXPECT_TRUE(reports.empty());
}

TEST_F(Databases, WrongTypesNamesAndIndicesAreReported) {
    const EventCommand wrong[] = {
        Line(0, Code::DbGet, {1, 0, 0, 0, V + 1}),                  // string into a number variable
        Line(0, Code::DbGet, {1, 0, 0, 1, S + 1}),                  // number into a string variable
        Line(0, Code::DbSet, {1, 0, 0, 0, 5}),                      // number into a string field
        Line(0, Code::DbSetText, {1, 0, 0, 1}, {"", "", "", "x"}),  // string into a number field
        Line(0, Code::DbGet, {1, 0, 0, 0, V + 1}, {"nothing"}),     // unknown table
        Line(0, Code::DbGet, {1, 0, 0, 0, V + 1}, {"", "axe"}),
        Line(0, Code::DbGet, {1, 0, -1, 0, V + 1}),
        Line(0, Code::DbGet, {1, 0, 7, 1, V + 1}),  // beyond the end
        Line(0, Code::DbResize, {0, 0, 5}),         // only the changeable database can be resized
        Line(0, Code::DbResize, {1, 0, 5}, {"nothing"}),
        Line(0, Code::DbInsert, {1, 3, 0}),
        Line(0, Code::DbExtract, {1, 0, 2}),
        Line(0, Code::DbCopy, {0, 0, 0, 1, 0, 1, 2}),  // the second entry doesn't fit
    };
    for (const auto& command : wrong) {
        SCOPED_TRACE(testing::PrintToString(command.args));
        reports.clear();
        Run({command});
        EXPECT_EQ(reports.size(), 1u);
    }
    EXPECT_EQ(Get(V + 1), 0);
    EXPECT_EQ(GetText(1100000000), "bread");
    EXPECT_EQ(Get(1100000001), 10);
}

TEST_F(Databases, AMissingCellIsNotReportedEveryFrame) {
    for (int frame = 0; frame < 9; ++frame)
        Run({Line(0, Code::If, {0, 1105000000, 0, 1}), Line(0, Code::End),
             Line(0, Code::SetText, {S + 1}, {"\\cdb[5:0:0]"})});
    EXPECT_EQ(reports.size(), 6u);  // three for each line
}

TEST_F(Databases, EntriesAreInsertedRemovedAndReset) {
    Run({Line(0, Code::DbInsert, {1, 0, 1, 1})});
    EXPECT_EQ(GetText(1100000200), "sword");
    EXPECT_EQ(Get(1100000101), 3);  // the field's initial value
    Run({Line(0, Code::DbCopy, {0, 0, 1, 1, 0, 0, 1}), Line(0, Code::DbExtract, {1, 0, 1, 1})});
    EXPECT_EQ(GetText(1100000000) + GetText(1100000100), "swordsword");
    Run({Line(0, Code::DbResize, {1, 0, 9}), Line(0, Code::DbReset, {1, 0})});
    EXPECT_EQ(game.state.changeable[0].Count(), 2);
    EXPECT_EQ(GetText(1100000000), "bread");
    Run({Line(0, Code::Set, {1100000001, 7}), Line(0, Code::Set, {1100000101, 8}), Line(0, Code::DbReset, {1, -1, 1})});
    EXPECT_EQ(std::pair(Get(1100000001), Get(1100000101)), std::pair(7, 20)) << "one entry is reset in every table";
}

TEST_F(Databases, TablesSurviveARoundTripThroughCsv) {
    const TemporaryGameFolder folder;
    Variables(game).Put(1100000000, "a \"b\", c\nd");
    Run({Line(0, Code::DbCsv, {1, 1, 0}, {"out/items.csv"})});
    EXPECT_EQ(support::ReadText(folder / "out/items.csv"), "\"a \"\"b\"\", c\r\nd\",10\r\nsword,20\r\n");
    Run({Line(0, Code::DbCsv, {0, 1, 0, 1}, {"out/items.csv"})});  // imports starting at entry 1
    EXPECT_EQ(game.state.changeable[0].Count(), 3);
    EXPECT_EQ(GetText(1100000100), "a \"b\", c\nd");
    EXPECT_EQ(GetText(1100000200), "sword");
    EXPECT_EQ(Get(1100000201), 20);
    EXPECT_TRUE(reports.empty());
}

TEST_F(Databases, CsvFilesMustBeUtf8ButMayContainFormatting) {
    const TemporaryGameFolder folder;
    support::WriteText(folder / "shift-jis.csv", "\x83\x89\x83\x93\x83v,5\n");
    Run({Line(0, Code::DbCsv, {0, 1, 0}, {"shift-jis.csv"})});
    EXPECT_EQ(GetText(1100000000), "bread");
    EXPECT_EQ(std::exchange(reports, {}).size(), 1u);

    Run({Line(0, Code::SetText, {S}, {"\\-[40]wide"}), Line(0, Code::SetText, {1100000000}, {"\\s[0]"}),
         Line(0, Code::DbCsv, {1, 1, 0}, {"wide.csv"}), Line(0, Code::SetText, {1100000000}, {"bread"}),
         Line(0, Code::DbCsv, {0, 1, 0}, {"wide.csv"})});
    EXPECT_EQ(GetText(1100000000), GetText(S));
    EXPECT_TRUE(reports.empty());
}

// A loop could otherwise exhaust memory with long strings, or with self variables of maps that don't exist.
TEST_F(Commands, MemoryUseIsLimited) {
    const std::string longest(limits::ScriptText, 'x');
    for (int i = 0; i < int(limits::AllTexts / limits::ScriptText); ++i) Variables(game).Put(S + i, longest);
    EXPECT_TRUE(reports.empty());
    Run({Line(0, Code::SetText, {S + 50}, {"\\s[0]"}), Line(0, Code::SetText, {S}, {""}),
         Line(0, Code::SetText, {S + 51}, {"\\s[1]"}), Line(0, Code::PictureText, {1, 9}, {"\\s[1]"})});
    EXPECT_EQ(GetText(S + 50), "");
    EXPECT_EQ(GetText(S + 51), longest);
    EXPECT_EQ(reports.size(), 2u);
    reports.clear();

    Run({Line(0, Code::SetText, {S + 51}, {""}),
         Line(0, Code::Picture, {1, Keep, 1, 9, 9, 0, 0}, {"<SQUARE>" + std::string(limits::ScriptText / 2, ' ')}),
         Line(0, Code::PictureEffect, {2, 9, 15, 1}), Line(0, Code::PictureEffect, {2, Keep, 16, 1}),
         Line(0, Code::Query, {V + 1, 42})});
    EXPECT_EQ(Get(V + 1), 1) << "copying the picture exceeds the budget, but moving it works";
    EXPECT_EQ(reports.size(), 1u);
    reports.clear();

    game.now.system.Edit(sys::Maps).entries.resize(3);
    Run({Line(0, Code::SetSelf, {2, 5, 0, 7}), Line(0, Code::SetSelf, {3, 5, 0, 7})});
    EXPECT_EQ(Variables(game).OfMap(2).Number(EventSelfId(5, 0)), 7);
    EXPECT_FALSE(game.state.variables.events.contains(3));
    EXPECT_EQ(reports.size(), 1u);
}

TEST_F(Commands, SavesKeepTheValuesOfVariables) {
    SetCommonEvent(1, {});
    Put(V + 99, -5);
    Put(2300019, 7);
    Put(15000107, 0);  // reported, because this is a string variable
    Put(15000199, 9);
    Put(1000034, 0);
    game.state.variables.GetEventSelf(12, 34)[9] = 77;
    Variables(game).Put(S + 3, "é");
    Variables(game).Put(15000106, "text");
    game.state.variables.random.state = 99;

    SaveWriter writer;
    writer(game.state.variables);
    VariableStore read;
    SaveReader reader(writer.bytes);
    reader(read);
    EXPECT_TRUE(reader.Ok() && !reader.Remaining());
    game.state.variables = std::move(read);
    CompileCommonEvents(game);
    EXPECT_EQ(Get(V + 99), -5);
    EXPECT_EQ(Get(2300019), 7);
    EXPECT_EQ(Get(15000199), 9);
    EXPECT_EQ(game.state.variables.FindSelf(12, 34, 9), 77);
    EXPECT_EQ(GetText(S + 3) + GetText(15000106), "étext");
    EXPECT_EQ(game.state.variables.random.state, 99);

    // A truncated block is rejected, without reading past its end.
    for (size_t size = 0; size < writer.bytes.size(); size += 7) {
        SaveReader truncated(std::span(writer.bytes).first(size));
        VariableStore broken;
        truncated(broken);
        EXPECT_FALSE(truncated.Ok());
    }
}

// Simulates the responses of the message and choice windows.
class Windows : public ScriptWorld {
protected:
    void CloseMessage() {
        game.now.dialogue.message.text.clear();
        game.now.dialogue.message.request.Answer();
    }
    void Choose(int result) {
        game.now.dialogue.choices.lines.clear();
        game.now.dialogue.choices.request.Answer(result);
        if (game.now.dialogue.message.heldOpen) CloseMessage();
        game.now.dialogue.message.heldOpen = false;
    }
};

TEST_F(Windows, AMessageBlocksItsScriptUntilItCloses) {
    Run({Line(0, Code::Message, {}, {"Hello"}), Line(0, Code::Message, {1}, {"and"}), Line(0, Code::Set, {V + 1, 1}),
         Line(0, Code::Message, {}, {""}), Line(0, Code::Set, {V + 2, 1})},
        5);
    EXPECT_EQ(game.now.dialogue.message.text, "Hello");
    EXPECT_EQ(Get(V + 1), 0);
    CloseMessage();
    RunFrames(3);
    EXPECT_EQ(game.now.dialogue.message.text, "and");
    EXPECT_EQ(Get(V + 1), 1);  // the script continues, but the next message waits
    EXPECT_EQ(Get(V + 2), 0);
    CloseMessage();
    RunFrames(1);
    EXPECT_EQ(Get(V + 2), 1);
    game.state.system.messagePrefix = "<C>";  // a prefix alone doesn't make an empty message appear
    Run({Line(0, Code::Message, {}, {"\\s[1]"}), Line(0, Code::Set, {V + 2, 2})});
    EXPECT_EQ(Get(V + 2), 2);
    EXPECT_EQ(GetText(system_id::LastMessage), "and");
}

TEST_F(Windows, EveryChoiceReachesItsCase) {
    const std::vector<EventCommand> list = {
        Line(0, Code::Message, {}, {"Well?"}), Line(0, Code::Choices, {97, 1, -1000000, V + 2}, {"a", "b", "c"}),
        Line(1, Code::Set, {V + 1, 100}),      Line(0, Code::Case, {1}),
        Line(1, Code::Set, {V + 1, 101}),      Line(0, Code::Case, {2}),
        Line(1, Code::Set, {V + 1, 102}),      Line(0, Code::Case, {97}),
        Line(1, Code::Set, {V + 1, 197}),      Line(0, Code::Case, {98}),
        Line(1, Code::Set, {V + 1, 198}),      Line(0, Code::End),
        Line(0, Code::Set, {V + 3, 1, 1}),
    };
    for (const int result : {0, 1, 2, 97, 98}) {
        Run(list, 3);
        EXPECT_TRUE(game.now.dialogue.message.heldOpen);
        EXPECT_EQ(game.now.dialogue.choices.lines.size(), 3u);
        Choose(result);
        RunFrames(1);
        EXPECT_EQ(Get(V + 1), 100 + result);
        EXPECT_EQ(Get(V + 2), result);
    }
    EXPECT_EQ(Get(V + 3), 5);

    // If all choices are empty, the cancel case runs.
    Run({Line(0, Code::Choices, {1, 0, 1}, {"", ""}), Line(1, Code::Set, {V + 1, 1}), Line(0, Code::Case, {1}),
         Line(1, Code::Set, {V + 1, 2})},
        2);
    EXPECT_EQ(Get(V + 1), 2);
    EXPECT_EQ(Get(system_id::FirstChoice), 0) << "the initial selection must not carry over to the next choices";
}

TEST_F(Windows, AnAnswerIsKeptWhenAnotherScriptAsksNext) {
    Run({Line(0, Code::Choices, {-1, 0, Keep, V + 1}, {"a", "b"}), Line(0, Code::End)});
    Interpreter earlier;  // runs before the first script in each frame
    earlier.Start(game, List({Line(0, Code::Choices, {-1, 0, Keep, V + 2}, {"c", "d", "e"}), Line(0, Code::End)}), 1,
                  4);
    for (const int result : {1, 2}) {
        Choose(result);
        earlier.RunFrame(game);
        RunFrames(1);
        EXPECT_EQ(Get(V + result), result);
    }
}

TEST_F(Windows, AnEndedScriptLeavesNoOpenQuestion) {
    Run({Line(0, Code::Choices, {}, {"a"})}, 2);
    interpreter.Clear(game);
    EXPECT_TRUE(game.now.dialogue.choices.closeRequested);
    Choose(0);
    Run({Line(0, Code::Choices, {}, {"b"}), Line(1, Code::Set, {V + 1, 1})}, 2);
    EXPECT_EQ(Get(V + 1), 0);
    Choose(0);
    RunFrames(1);
    EXPECT_EQ(Get(V + 1), 1);
}

TEST_F(Commands, ButtonsAreReadSimulatedAndDisabled) {
    game.input.confirm.pressed = game.input.directionButtons[Input::Left].held = true;
    Run({Line(0, Code::ReadInput, {V + 1, 0, 1}), Line(0, Code::ReadInput, {V + 2, 0, 0}),
         Line(0, Code::WaitInput, {V + 3, 6}), Line(0, Code::Set, {V + 4, 1})},
        3);
    EXPECT_EQ(Get(V + 1), 1);
    EXPECT_EQ(Get(V + 2), 0x20);
    EXPECT_EQ(Get(V + 4), 0);
    game.input.cancel.pressed = true;
    RunFrames(1);
    EXPECT_EQ(Get(V + 3), 2);
    EXPECT_EQ(Get(V + 4), 1);

    Run({Line(0, Code::SimulateInput, {0, 0x81}), Line(0, Code::SimulateInput, {2, 157}),
         Line(0, Code::ForbidInput, {0, 0x201}), Line(0, Code::ForbidInput, {0, 0x110})});
    EXPECT_EQ(game.input.simulated.buttons, (std::array{true, false, false, true, false, false, false}));
    EXPECT_TRUE(game.input.simulated.keys[Key::Space]);
    EXPECT_EQ(game.input.allowed.buttons, (std::array{false, true, true, true, true, true, true}));
    EXPECT_EQ(game.input.allowed.hero, (std::array{false, true, true, true, false, true, true}));
    game.run.start.screenScale = 2;
    Run({Line(0, Code::ReadInput, {V + 1, 20})});
    EXPECT_EQ(Get(V + 1), -1);  // no touch input
    Run({Line(0, Code::SimulateInput, {1, 8, 100, 50})});
    game.input.Poll(game, {});
    EXPECT_EQ(Get(system_id::MouseX), 100);
    EXPECT_EQ(Get(system_id::MouseY), 50);
}

// Polls as a parallel event does, by restarting the command list every frame.
TEST_F(Commands, AGamepadButtonCountsAsPressedForOneFrame) {
    constexpr uint32_t first = 0x10, second = 0x20;
    const struct {
        uint32_t held;
        int isFirst, isSecond, any;
    } frames[] = {
        {first, 1, 0, 301}, {first, 0, 0, 0}, {first | second, 0, 1, 302}, {second, 0, 0, 0}, {first, 1, 0, 301},
    };
    for (const auto& frame : frames) {
        SCOPED_TRACE(&frame - frames);
        game.input.Poll(game, {.active = true, .padButtons = frame.held});
        Run({Line(0, Code::ReadInput, {V + 1, 4, 1, 301}), Line(0, Code::ReadInput, {V + 2, 4, 1, 302}),
             Line(0, Code::ReadInput, {V + 3, 4, 1}), Line(0, Code::ReadInput, {V + 4, 4, 1, -1})});
        EXPECT_EQ(std::tuple(Get(V + 1), Get(V + 2), Get(V + 3)), std::tuple(frame.isFirst, frame.isSecond, frame.any));
        EXPECT_EQ(Get(V + 4), frame.any != 0) << "an invalid code means any button";
    }
}

TEST_F(Commands, TypedTextIsReadableDuringInput) {
    library::StartTextInput();
    Run({Line(0, Code::InputText, {S + 1}, {"Aki\\Save"})});
    EXPECT_EQ(GetText(system_id::TypedText), "Aki\\Save");
    interpreter.Clear(game);
    EXPECT_EQ(GetText(system_id::TypedText), "");
    library::EndTextInput();
}

TEST_F(Commands, TypingResumesAfterAnotherScriptsTextField) {
    library::StartTextInput();
    const auto type = [](std::u32string_view text) {
        for (const char32_t code : text) library::PushInputChar(code);
        library::UpdateTextInput();
    };
    Run({Line(0, Code::InputText, {S + 1})});
    type(U"A");
    Interpreter other;
    other.Start(game, List({Line(0, Code::InputText, {S + 2})}), 1, 4);
    other.RunFrame(game);
    type(U"Mira\r");
    other.RunFrame(game);
    type(U"ki\r");
    EXPECT_EQ(GetText(system_id::TypedText), "Aki");
    RunFrames(1);
    EXPECT_EQ(GetText(S + 1), "Aki");
    EXPECT_EQ(GetText(S + 2), "Mira");
    library::EndTextInput();
}

class Files : public ScriptWorld {
protected:
    TemporaryGameFolder folder;
};

TEST_F(Files, AreWrittenReadCopiedListedAndDeleted) {
    Run({Line(0, Code::WriteFile, {0, 0, V + 1}, {"notes/a.txt", "one\ntwo"}),
         Line(0, Code::WriteFile, {0, 1}, {"notes/a.txt", "3"}),
         Line(0, Code::ReadFile, {S + 1, 0, V + 2}, {"notes/a.txt"}), Line(0, Code::WriteFile, {2}, {"b.bin", "AP8="}),
         Line(0, Code::ReadFile, {S + 2, 2}, {"b.bin"}), Line(0, Code::CopyFile, {V + 3}, {"b.bin", "notes/B.bin"}),
         Line(0, Code::ListFiles, {S + 3, 0, V + 4}, {"notes/*.b*"}), Line(0, Code::DeleteFile, {V + 5}, {"b.bin"}),
         Line(0, Code::FileInfo, {V + 6}, {"b.bin"}), Line(0, Code::FileInfo, {V + 7, 1}, {"notes/b.bin"})});
    EXPECT_TRUE(reports.empty());
    EXPECT_EQ(support::ReadText(folder / "notes/a.txt"), "one\r\ntwo3");
    EXPECT_EQ(GetText(S + 1), "one\ntwo3");
    EXPECT_EQ(GetText(S + 2), "AP8=");
    Run({Line(0, Code::WriteFile, {}, {"d.txt", "C:\\\\Town\\Square <C>"})});
    EXPECT_EQ(support::ReadText(folder / "d.txt"), "C:\\Town\\Square <C>");
    const std::string formatted = R"(\c[2]red \f[30]large \i[7] \mx[-4]\cE[-1]\sp[0]\-[-3])";
    Run({Line(0, Code::WriteFile, {}, {"d.txt", formatted})});
    EXPECT_EQ(support::ReadText(folder / "d.txt"), formatted);
    Variables(game).Put(S + 5, "a\r\nb");  // a string that already contains CRLF
    Run({Line(0, Code::WriteFile, {}, {"c.txt", "\\s[5]"})});
    EXPECT_EQ(support::ReadText(folder / "c.txt"), "a\r\nb");
    EXPECT_EQ(GetText(S + 3), "B.bin");
    const int expected[] = {1, 1, 1, 1, 1, 0, 2};
    for (int i = 0; i < 7; ++i) EXPECT_EQ(Get(V + 1 + i), expected[i]) << i;
    game.run.start.dataFolder = folder / "Data/";
    EXPECT_EQ(GetText(system_id::DataFolder), "Data/");  // relative to the game folder
}

// Half a character at the end would make the text commands reject the string.
TEST_F(Files, ALongFileIsCutBetweenCharacters) {
    support::WriteText(folder / "long.txt", std::string(limits::ScriptText - 1, 'a') + "é");
    Run({Line(0, Code::ReadFile, {S + 1}, {"long.txt"}), Line(0, Code::EditText, {S + 2, 1, 0, 2}, {"\\s[1]"})});
    EXPECT_EQ(GetText(S + 1).size(), limits::ScriptText - 1);
    EXPECT_EQ(GetText(S + 2), "aa");
    EXPECT_TRUE(reports.empty());
}

TEST_F(Files, ACopiedSaveIsReadableImmediately) {
    constexpr int isSavedGame = system_id::IsSavedGame;
    data.databases[Database::Changeable] = std::make_shared<const Database>();
    Run({Line(0, Code::Save, {1}), Line(0, Code::ReadSave, {2, isSavedGame, V + 1}),
         Line(0, Code::CopyFile, {}, {"Save/SaveData01.sav", "Save/SaveData02.sav"}),
         Line(0, Code::ReadSave, {2, isSavedGame, V + 2})});
    EXPECT_EQ(Get(V + 1), 0);
    EXPECT_EQ(Get(V + 2), 1);
}

TEST_F(Files, AllSpellingsOfASaveNameReferToTheSameSave) {
    constexpr int isSavedGame = system_id::IsSavedGame;
    data.databases[Database::Changeable] = std::make_shared<const Database>();
    Run({Line(0, Code::WriteSave, {1, V + 1, 5}, {"Save/Slot"}),
         Line(0, Code::ReadSave, {1, V + 1, V + 2}, {"SAVE/slot"})});
    EXPECT_EQ(Get(V + 2), 5);
    Put(V + 1, 6);  // the player has made progress
    Run({Line(0, Code::ReadSave, {0, V + 1, V + 7}, {"Save/Slot01.sav ."}), Line(0, Code::Save, {1}, {"save\\\\Slot"}),
         Line(0, Code::WriteSave, {1, V + 3, 7}, {"Save/Slot"}),
         Line(0, Code::ReadSave, {0, V + 1, V + 7}, {"Save/Slot01.sav ."}),
         Line(0, Code::ReadSave, {1, V + 1, V + 4}, {"Save/SLOT"}),
         Line(0, Code::DeleteFile, {V + 5}, {"save/slot01.SAV"}),
         Line(0, Code::ReadSave, {1, isSavedGame, V + 6}, {"Save/Slot"})});
    EXPECT_EQ(Get(V + 4), 6);
    EXPECT_EQ(Get(V + 5), 1);
    EXPECT_EQ(Get(V + 6), 0);
    EXPECT_EQ(Get(V + 7), 6);
    Run({Line(0, Code::Save, {}, {"Save/Sam Jr."}), Line(0, Code::DeleteFile, {V + 8}, {"Save/Sam Jr."})});
    EXPECT_EQ(Get(V + 8), 1);
    EXPECT_TRUE(reports.empty());
}

TEST_F(Files, ARandomSaveSlotIsEvaluatedOnce) {
    auto expected = game.state.variables.random;
    expected.Next();
    Run({Line(0, Code::ReadSave, {RandomIds + 9, V + 1, V + 2}, {"Save/Slot"})});
    EXPECT_EQ(game.state.variables.random.state, expected.state);
}

// Each command runs in the same frame as the save, while the write is still pending or in progress.
TEST_F(Files, APendingSaveIsVisibleToEveryFileCommand) {
    data.databases[Database::Changeable] = std::make_shared<const Database>();
    const std::string save = "Save/Slot01.sav";
    const EventCommand commands[] = {
        Line(0, Code::ReadFile, {S + 1, 2, V + 1}, {save}),   Line(0, Code::ListFiles, {S + 1, 0, V + 1}, {"Save/*"}),
        Line(0, Code::CopyFile, {V + 1}, {save, "Copy.sav"}), Line(0, Code::FileInfo, {V + 1}, {save}),
        Line(0, Code::FileInfo, {V + 1}, {save + " "}),       Line(0, Code::DeleteFile, {V + 1}, {save}),
    };
    const EventCommand saves[] = {Line(0, Code::Save, {1}, {"Save/Slot"}),
                                  Line(0, Code::WriteSave, {1, V + 2, 5}, {"Save/Slot"})};
    for (const EventCommand& saved : saves)
        for (const EventCommand& command : commands) {
            SCOPED_TRACE(command.Arg(0));
            Run({Line(0, Code::DeleteFile, {}, {save}), Line(0, Code::Set, {V + 1, 0}), saved, command});
            EXPECT_EQ(Get(V + 1), 1);
        }
    EXPECT_TRUE(reports.empty());
}

// A save is cached once a menu has read it. Every command that changes its file must evict it.
TEST_F(Files, ChangingASaveFileEvictsItFromTheCache) {
    game.state.changeable.tables = {
        DataTable{.name = "items", .fields = AssignFieldIndices({{"price"}}), .entries = {{"", {10}}}}};
    support::WriteText(folder / "other.txt", "other");
    const std::string save = "Save/Slot01.sav";
    const EventCommand commands[] = {
        Line(0, Code::WriteFile, {}, {save, "text"}),
        Line(0, Code::WriteFile, {0, 1}, {save, "more"}),
        Line(0, Code::CopyFile, {}, {"other.txt", save}),
        Line(0, Code::DbCsv, {1, 1, 0}, {save}),
        Line(0, Code::DeleteFile, {}, {save}),
    };
    for (const EventCommand& command : commands) {
        SCOPED_TRACE(command.Arg(0));
        game.now.saves[library::FileKey(folder / save)] = nullptr;
        Run({command});
        EXPECT_TRUE(game.now.saves.empty());
    }
    EXPECT_TRUE(reports.empty());
}

TEST_F(Files, MissingFilesAreReportedOnlyWhenNeeded) {
    support::WriteText(folder / "starter", "#!/bin/sh\n");
    const struct {
        EventCommand command;
        const char* reportedName;  // expected in the report; null means no report
    } cases[] = {
        {Line(0, Code::CopyFile, {V + 1}, {"missing.txt", "b.txt"}), "missing.txt"},
        {Line(0, Code::DeleteFile, {V + 1}, {"missing.txt"}), nullptr},  // nothing to delete
        {Line(0, Code::DeleteFile, {V + 1}, {"missing.sh"}), nullptr},
        {Line(0, Code::DeleteFile, {V + 1}, {"starter"}), "starter"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.command.texts[0]);
        reports.clear();
        Put(V + 1, 5);
        Run({c.command});
        EXPECT_EQ(Get(V + 1), 0);
        ASSERT_EQ(reports.size(), c.reportedName ? 1u : 0u);
        if (!c.reportedName) continue;
        EXPECT_NE(reports[0].find(c.reportedName), std::string::npos);
        EXPECT_EQ(reports[0].find("../"), std::string::npos);
    }
}

TEST_F(Files, ErrorsAreNotReportedEveryFrame) {
    game.state.changeable.tables.resize(1);
    std::filesystem::create_directory(folder / "taken");
    interpreter.main = true;
    const EventCommand commands[] = {
        Line(0, Code::ReadFile, {S + 1}, {"missing.txt"}),
        Line(0, Code::ReadFile, {S + 1, 2}, {"missing.bin"}),
        Line(0, Code::DbCsv, {0, 1}, {"missing.csv"}),
        Line(0, Code::DbCsv, {1, 1}, {"taken"}),
        Line(0, Code::CallFile, {}, {"missing.common"}),
        Line(0, Code::Download, {}, {"nameless"}),
        Line(0, Code::Download, {}, {"http://localhost/a.txt", "../a.txt"}),
    };
    for (const EventCommand& command : commands) {
        SCOPED_TRACE(command.texts[0]);
        reports.clear();
        for (int frame = 0; frame < 9; ++frame) Run({command});
        ASSERT_EQ(reports.size(), 3u);
        EXPECT_NE(reports[0].find("MapEv 3 line 0"), std::string::npos) << reports[0];
    }
}

// For example, the game's USB stick was unplugged.
TEST_F(Files, AMissingGameFolderIsReported) {
    const support::TemporaryFolder elsewhere;
    std::filesystem::rename(folder.path, elsewhere / "game");
    Put(V + 1, 5);
    Run({Line(0, Code::Save, {1, V + 1})});
    EXPECT_EQ(Get(V + 1), 0);
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_EQ(reports[0].find("space"), std::string::npos) << reports[0];
}

TEST_F(Files, ScriptsCannotAccessForbiddenPaths) {
    support::WriteText(folder / "a.txt", "x");  // so that copying doesn't fail for lack of a source
    support::WriteText(folder / "Data/b.txt", "x");
    const EventCommand rejected[] = {
        Line(0, Code::WriteFile, {0, 0, V + 1}, {"../out.txt", "x"}),
        Line(0, Code::WriteFile, {0, 0, V + 1}, {"/tmp/out.txt", "x"}),
        Line(0, Code::WriteFile, {0, 0, V + 1}, {"a/..\\..\\out.txt", "x"}),
        Line(0, Code::WriteFile, {0, 0, V + 1}, {"Data/BasicData/Game.dat", "x"}),
        Line(0, Code::WriteFile, {0, 0, V + 1}, {"run.sh", "x"}),
        Line(0, Code::WriteFile, {0, 0, V + 1}, {"", "x"}),
        Line(0, Code::ReadFile, {S + 1, 0, V + 1}, {"../secret.txt"}),
        Line(0, Code::CopyFile, {V + 1}, {"a.txt", "Data/a.txt"}),
        Line(0, Code::CopyFile, {V + 1}, {"Data/b.txt", "b.txt"}),
        Line(0, Code::DeleteFile, {V + 1}, {"../a.txt"}),
        Line(0, Code::FileInfo, {V + 1}, {"../a.txt"}),
        Line(0, Code::ListFiles, {S + 1, 0, V + 1}, {"nowhere/*"}),
    };
    for (const auto& command : rejected) {
        SCOPED_TRACE(testing::PrintToString(command.texts));
        reports.clear();
        game.now.reports.occurrences.clear();  // otherwise the fourth identical report would only be logged
        Put(V + 1, 5);
        Run({command});
        EXPECT_EQ(reports.size(), 1u);
        EXPECT_EQ(Get(V + 1), 0);
    }
}

TEST_F(Files, LinksDoNotLetScriptsLeaveTheGameFolder) {
    const support::TemporaryFolder outside;
    support::WriteText(outside / "secret.txt", "secret");
    for (const char* name : {"link.txt", "notes.txt.new", "shot.png.new", "_NetDownloadData"})
        std::filesystem::create_symlink(outside / "secret.txt", folder / name);
    std::filesystem::create_hard_link(outside / "secret.txt", folder / "hard.txt");
    Run({Line(0, Code::WriteFile, {0, 0, V + 1}, {"notes.txt", "x"}),
         Line(0, Code::WriteFile, {0, 1, V + 2}, {"hard.txt", "x"}),
         Line(0, Code::WriteFile, {0, 1, V + 3}, {"link.txt", "x"}),
         Line(0, Code::CopyFile, {V + 4}, {"notes.txt", "link.txt"}),
         Line(0, Code::ReadFile, {S + 1, 0, V + 5}, {"link.txt"}), Line(0, Code::DbCsv, {1, 0, 0}, {"link.txt"})});
    const int expected[] = {1, 1, 0, 0, 0};
    for (int i = 0; i < 5; ++i) EXPECT_EQ(Get(V + 1 + i), expected[i]) << i;
    EXPECT_EQ(support::ReadText(outside / "secret.txt"), "secret");
    EXPECT_EQ(support::ReadText(folder / "hard.txt"), "secretx");
}

TEST_F(Files, OnlyDocumentsInTheGameFolderAreOpenedExternally) {
    support::WriteText(folder / "xdg-open", "#!/bin/sh\necho \"${1##*/}\" >> \"$0.txt\"\n");
    std::filesystem::permissions(folder / "xdg-open", std::filesystem::perms::owner_all);
    for (const char* name : {"setup.exe", "Notes.txt"}) support::WriteText(folder / name, "");
    std::filesystem::create_symlink("setup.exe", folder / "link.txt");
    const std::string originalPath(platform::EnvironmentValue("PATH"));
    setenv("PATH", folder.path.c_str(), 1);
    for (const char* name : {"setup.exe", "link.txt", "../Notes.txt", "notes.TXT"})
        Run({Line(0, Code::OpenOutside, {}, {name})});
    setenv("PATH", originalPath.c_str(), 1);
    const auto opened = [&] { return support::ReadText(folder / "xdg-open.txt"); };
    EXPECT_TRUE(support::Eventually([&] { return opened().find("Notes") != std::string::npos; }));
    EXPECT_EQ(opened(), "Notes.txt\n");
}

TEST_F(Files, ScriptsCannotAccessTheKeyFile) {
    support::WriteText(folder / "Data.key", "secret");
    ASSERT_TRUE(library::ReadKeyFile(folder / "Data.key"));
    for (const auto& command : {Line(0, Code::ReadFile, {S + 1, 0, V + 1}, {"Data.key"}),
                                Line(0, Code::ReadFile, {S + 1, 2, V + 1}, {"data.KEY"}),
                                Line(0, Code::CopyFile, {V + 1}, {"Data.key", "copy.txt"}),
                                Line(0, Code::CopyFile, {V + 1}, {"other.txt", "Data.key"}),
                                Line(0, Code::WriteFile, {0, 1, V + 1}, {"Data.key", "x"}),
                                Line(0, Code::DeleteFile, {V + 1}, {"Data.key"})}) {
        Put(V + 1, 5);
        Run({command});
        EXPECT_EQ(Get(V + 1), 0) << testing::PrintToString(command.texts);
    }
    EXPECT_EQ(GetText(S + 1), "");
    EXPECT_EQ(support::ReadText(folder / "Data.key"), "secret");
}

TEST_F(Files, PackedFilesBehaveLikeLooseFiles) {
    support::WriteText(folder / "Data/Picture/a.png", "12345");
    const auto checkFile = [&] {
        Run({Line(0, Code::ListFiles, {S + 1, 0, V + 1}, {"Data/picture/*.PNG"}),
             Line(0, Code::ListFiles, {S + 2, 1}, {"Data/"}),
             Line(0, Code::FileInfo, {V + 2, 0}, {"data/Picture/A.png"}),
             Line(0, Code::FileInfo, {V + 3, 1}, {"Data/Picture/a.png"}),
             Line(0, Code::FileInfo, {V + 4, 2}, {"Data/Picture/a.png"})});
        EXPECT_EQ(GetText(S + 1) + GetText(S + 2), "a.pngPicture");
        EXPECT_EQ(Get(V + 1) * 100 + Get(V + 2) * 10 + Get(V + 3), 115);
        EXPECT_TRUE(Get(V + 4) >= 0 && Get(V + 4) < 600) << Get(V + 4);  // seconds
        for (int part = 0; part < 6; ++part)
            Run({Line(0, Code::FileInfo, {V + 5 + part, 3 + part}, {"Data/Picture/a.png"})});
        const std::tm when = {.tm_sec = Get(V + 10),
                              .tm_min = Get(V + 9),
                              .tm_hour = Get(V + 8),
                              .tm_mday = Get(V + 7),
                              .tm_mon = Get(V + 6) - 1,
                              .tm_year = Get(V + 5) - 1900,
                              .tm_isdst = -1};
        std::tm time = when;
        EXPECT_NEAR(double(std::mktime(&time)), double(std::time(nullptr)), 600);
        EXPECT_TRUE(reports.empty());
    };
    checkFile();
    ASSERT_TRUE(library::PackArchive::Write(folder / "Data", folder / "Data.varn"));
    std::filesystem::remove_all(folder / "Data");
    library::SetArchiveSettings({.on = true});
    checkFile();
    Run({Line(0, Code::WriteFile, {0, 0, V + 1}, {"Data/Picture/a.png", "new"}),
         Line(0, Code::WriteFile, {0, 1, V + 2}, {"Data/Picture/a.png", "new"})});
    EXPECT_EQ(Get(V + 1) + Get(V + 2), 0);
    EXPECT_EQ(reports.size(), 2u);
    EXPECT_FALSE(std::filesystem::exists(folder / "Data"));
    library::SetArchiveSettings({});
}

// Tests the main interpreter and its queue of reserved events.
TEST_F(Commands, AutomaticAndReservedEventsTakeTurns) {
    data.commonEvents.resize(5);
    for (int id = 1; id <= 2; ++id) {
        data.commonEvents[size_t(id)].start = {StartCondition::Automatic, {{V + 50, Compare::Equal, 1}}};
        SetCommonEvent(id, {Line(0, Code::SetText, {S, 1}, {std::to_string(id)}), Line(0, Code::Wait, {1})});
    }
    SetCommonEvent(3, {Line(0, Code::SetText, {S, 1}, {"r\\cself[0]"})});
    interpreter.main = true;
    RunFrames(2);
    EXPECT_EQ(GetText(S), "");
    Put(V + 50, 1);
    Interpreter other;
    other.Start(game, List({Line(0, Code::Reserve, {3, 0, 8})}), 1, 1);
    other.RunFrame(game);
    RunFrames(4);
    EXPECT_EQ(GetText(S), "r81212");

    Put(V + 50, 0);
    SetCommonEvent(3, {Line(0, Code::Set, {V + 1, 1, 1}), Line(0, Code::Reserve, {3})});  // reserves itself
    other.Start(game, List({Line(0, Code::Reserve, {3})}), 1, 1);
    other.RunFrame(game);
    RunFrames(4);
    EXPECT_EQ(Get(V + 1), 4);  // once a frame
    interpreter.Clear(game);
    game.now.scripts->reserved.clear();
    RunFrames(1);
    EXPECT_EQ(Get(V + 1), 4);
}

TEST_F(Commands, ParallelCommonEventsFollowTheirCondition) {
    data.commonEvents[1].start = {StartCondition::ParallelWhile, {{V + 1, Compare::Equal, 1}}};
    SetCommonEvent(1, {Line(0, Code::Set, {V + 2, 1, 1})});
    ParallelCommonEvent parallel{1, {}};
    const auto frame = [&] { parallel.RefreshStart(game), parallel.RunFrame(game); };
    frame();
    EXPECT_EQ(Get(V + 2), 0);
    Put(V + 1, 1);
    frame(), frame(), frame();
    EXPECT_EQ(Get(V + 2), 3);  // once a frame
    Put(V + 1, 0);
    frame();
    EXPECT_EQ(Get(V + 2), 3);
}

}  // namespace
}  // namespace varn
