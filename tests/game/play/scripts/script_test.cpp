#include <gmock/gmock.h>
#include <unistd.h>

#include <limits>

#include "game/play/scripts/script.h"
#include "game/play/scripts/scripts.h"
#include "library/core/clock.h"
#include "library/window/window.h"
#include "platform/window.h"
#include "tests/game/play/scripts/script_world.h"

namespace varn {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr int MaxInt = std::numeric_limits<int>::max(), MinInt = std::numeric_limits<int>::min();

class Scripts : public ScriptWorld {};

TEST_F(Scripts, ArithmeticHandlesOverflowAndEdgeCases) {
    const struct {
        int old, assign, value, flags, result;
    } cases[] = {
        {MaxInt, 1, 1, 0, MaxInt}, {MaxInt, 1, 1, 32, MinInt}, {MinInt, 4, -1, 0, MaxInt},
        {-7, 4, 2, 0, -3},         {-7, 5, 3, 0, -1},          {5, 4, 0, 0, 0},
        {5, 5, 0, 0, 0},           {-5, 3, MaxInt, 0, MinInt}, {3, 15, 4, 0, 81},
        {-2, 15, 31, 0, MinInt},   {-3, 15, 40, 0, MaxInt},    {3, 15, 21, 32, 1870418611},
        {1, 11, 31, 0, MaxInt},    {-8, 12, 1, 0, -4},         {200, 14, 15, 0, 30},
        {0, 17, 5, 0, 900},        {-5, 17, 0, 0, 1800},       {300, 18, 100, 0, 50},
        {600, 19, 100, 0, 50},     {3, 20, 4, 0, 5},           {2, 21, 100, 0, 141},
        {9, 21, 0, 0, 3},          {6, 2, MinInt, 0, MaxInt},  {4, 16, -3, 0, 7},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.old << " op " << c.assign << " " << c.value);
        Put(V + 1, c.old);
        Put(V + 2, c.old);
        Put(V + 3, c.value);
        Run({Line(0, Code::Set, {V + 1, V + 3, c.assign, 0, 0, c.flags}),            // as the assignment operator
             Line(0, Code::Set, {V + 2, V + 2, 0, c.assign, V + 3, c.flags | 8}),    // `a` is a literal
             Line(0, Code::Set, {V + 4, V + 2, 0, c.assign, V + 3, c.flags | 2})});  // `a` is read indirectly
        EXPECT_EQ(Get(V + 1), c.result);
    }
}

// The same calculation must give the same result as compiled steps and as a command that looks up its operands.
TEST_F(Scripts, CompiledAndGeneralCalculationsAgree) {
    for (int calculate = 0; calculate <= 21; ++calculate) {
        if (calculate == 13) continue;  // random
        SCOPED_TRACE(calculate);
        game.run.start.testPlay = false;
        Put(V + 1, 1234);
        Put(V + 2, -7);
        Put(V + 9, V + 1);
        Run({Line(0, Code::Set, {V + 3, V + 1, 0, calculate, V + 2}),
             Line(0, Code::Set, {V + 4, V + 9, 0, calculate, V + 2, 2}), Line(0, Code::Set, {V + 5, V + 1}),
             Line(0, Code::Set, {V + 5, V + 2, calculate})});
        EXPECT_EQ(Get(V + 3), Get(V + 4));
        EXPECT_EQ(Get(V + 5), calculate ? Get(V + 3) : -7);
    }
}

TEST_F(Scripts, DistinguishNumbersFromVariableIds) {
    Run({Line(0, Code::Set, {V + 1, 999999}), Line(0, Code::Set, {V + 2, -1000000}),
         Line(0, Code::Set, {V + 3, 1000000}), Line(0, Code::Set, {V + 4, 1000000, 0, 0, 0, 8})});
    EXPECT_EQ(Get(V + 1), 999999);
    EXPECT_EQ(Get(V + 2), -1000000);
    EXPECT_EQ(Get(V + 3), 0);
    EXPECT_EQ(Get(V + 4), 1000000);

    game.state.variables.random.state = 5;
    const int first = Get(4000003);
    EXPECT_GE(first, 0);
    EXPECT_LE(first, 3);
    game.state.variables.random.state = 5;
    EXPECT_EQ(Get(4000003), first);
    EXPECT_EQ(Get(system_id::RuntimeVersion), 306);
}

TEST_F(Scripts, ReportInvalidReferencesAndChangeNothing) {
    const struct {
        EventCommand command;
        const char* reported;
    } cases[] = {
        {Line(0, Code::Set, {V + 200, 1}), "201"},      // beyond the 100 variables
        {Line(0, Code::Set, {2100020, 1}), "21"},       // beyond the spare set
        {Line(0, Code::Set, {1500000, 1}), "1500000"},  // an obsolete kind of ID
        {Line(0, Code::Set, {V + 1, 1500000}), "1500000"},
        {Line(0, Code::Set, {12345, 1}), "12345"},      // a plain number is not a variable
        {Line(0, Code::Set, {15000005, 1, 1}), ""},     // a string variable
        {Line(0, Code::Set, {S + 1, 3, 0, 1, 4}), ""},  // a string can't be assigned a calculation
        {Line(0, Code::SetText, {V + 1}, {"text"}), "text"},
        {Line(0, Code::Call, {77}), "77"},
        {Line(0, Code::Jump, {}, {"nowhere"}), "nowhere"},
        {Line(0, Code(99999)), "99999"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.command.args[0] << " "
                                        << (c.command.args.size() > 1 ? c.command.args[1] : 0));
        reports.clear();
        Run({c.command, Line(0, Code::Set, {V + 50, 1, 1})});
        ASSERT_EQ(reports.size(), 1u);
        EXPECT_THAT(reports[0], HasSubstr(c.reported));
        EXPECT_EQ(Get(V + 1), 0);
    }
    EXPECT_EQ(Get(V + 50), int(std::size(cases)));  // every script continued
    EXPECT_EQ(Get(V + 200), 0);
    EXPECT_EQ(reports.size(), 1u);
}

// This includes operands that are looked up before a comparison or a loop.
TEST_F(Scripts, ReportTheLineOfAnError) {
    for (const auto& wrong : {Line(0, Code::If, {0, 1500000, 0, 1}), Line(0, Code::Loop, {1, 1500000})}) {
        SCOPED_TRACE(wrong.args[0]);
        reports.clear();
        Run({Line(0, Code::Set, {V + 1, 1}), Line(0, Code::Set, {V + 1, 2}), wrong, Line(0, Code::End)});
        ASSERT_FALSE(reports.empty());
        EXPECT_THAT(reports[0], HasSubstr("line 2"));
    }
}

TEST_F(Scripts, StoreOnlyPlainNumbersInStrings) {
    Run({Line(0, Code::Set, {S + 1, 42}), Line(0, Code::Set, {S + 2, 40, 0, 1, 2})});
    EXPECT_EQ(GetText(S + 1), "42");
    EXPECT_EQ(GetText(S + 2), "");
    EXPECT_EQ(reports.size(), 1u);
}

// Traces the control flow of a command list: each `Mark` appends its text to a string variable.
class Flow : public ScriptWorld {
protected:
    static EventCommand Mark(int indent, std::string letter) {
        return Line(indent, Code::SetText, {S, 1}, {std::move(letter)});
    }
    std::string Trace(std::vector<EventCommand> commands, int frames = 1) {
        Variables(game).Put(S, "");
        Run(std::move(commands), frames);
        return GetText(S);
    }

    // Runs `command` in an endless loop. The window is closed the third time that its messages are pumped.
    void RunInEndlessLoop(const EventCommand& command) {
        ASSERT_TRUE(library::StartWindow());
        static int pumps;
        pumps = 0;
        library::AddPumpStep([] {
            if (++pumps == 3) library::RequestQuit();
        });
        Put(V + 1, 0);
        Run({Line(0, Code::Loop), Line(1, Code::Set, {V + 1, 1, 1}), command, Line(0, Code::End)});
        EXPECT_EQ(pumps, 3);
        const int passes = Get(V + 1);
        EXPECT_LT(passes, 10000);
        RunFrames(1);
        EXPECT_LE(Get(V + 1), passes + 1) << "the loop has stopped";
        library::EndWindow();
        ASSERT_TRUE(library::StartWindow());  // clears the quit request
        library::EndWindow();
    }
};

TEST_F(Flow, LoopsRunTheGivenNumberOfTimes) {
    const auto loop = [](int count) {
        return std::vector{Line(0, Code::Loop, {count, V + 1}), Mark(1, "\\v[1]"), Line(0, Code::End), Mark(0, ".")};
    };
    EXPECT_EQ(Trace(loop(0)), ".");
    EXPECT_EQ(Trace(loop(3)), "012.");
    Put(V + 2, 2);
    EXPECT_EQ(Trace(loop(V + 2)), "01.");
    // The counter may be a variable that only a command, not a compiled step, can write.
    EXPECT_EQ(Trace({Line(0, Code::Loop, {3, 15000001}), Mark(1, "x"), Line(0, Code::End),
                     Line(0, Code::Loop, {2, 1000017}), Mark(1, "\\self[7]"), Line(0, Code::End)}),
              "xxx00");
}

TEST_F(Flow, BreakAndContinueApplyToTheGivenLevel) {
    const auto nested = [](EventCommand leave) {
        return std::vector{Line(0, Code::Loop, {2}), Mark(1, "a"), Line(1, Code::Loop, {2}), Mark(2, "b"),
                           std::move(leave),         Mark(2, "c"), Line(1, Code::End),       Mark(1, "d"),
                           Line(0, Code::End),       Mark(0, ".")};
    };
    EXPECT_EQ(Trace(nested(Line(2, Code::Note))), "abcbcdabcbcd.");
    EXPECT_EQ(Trace(nested(Line(2, Code::Break))), "abdabd.");
    EXPECT_EQ(Trace(nested(Line(2, Code::Break, {2}))), "ab.");
    EXPECT_EQ(Trace(nested(Line(2, Code::Continue))), "abbdabbd.");
    EXPECT_EQ(Trace(nested(Line(2, Code::Continue, {2}))), "abab.");
}

TEST_F(Flow, BranchesRunTheMatchingCase) {
    const auto with = [](EventCommand opener) {
        return std::vector{std::move(opener),        Mark(1, "0"), Line(0, Code::Case, {1}), Mark(1, "1"),
                           Line(0, Code::Case, {2}), Mark(1, "2"), Line(0, Code::Else),      Mark(1, "e"),
                           Line(0, Code::End),       Mark(0, ".")};
    };
    Put(V + 1, 5);
    const struct {
        EventCommand opener;
        const char* trace;
    } cases[] = {
        {Line(0, Code::If, {0, V + 1, 0, 5}), "0."},
        {Line(0, Code::If, {0, V + 1, 2, 5}), "e."},
        {Line(0, Code::If, {0, V + 1, 2, 5, V + 1, 5, 5}), "1."},               // the first match wins
        {Line(0, Code::If, {0, V + 1, 6, 8, V + 1, 7, 5, V + 1, 6, 4}), "2."},  // bits
        {Line(0, Code::If, {0, V + 1, 1, 5, V + 1, 1, 5}), "e."},
        {Line(0, Code::If, {1, V + 1, 0, 5, V + 1, 4, 4}), "0."},  // all
        {Line(0, Code::If, {1, V + 1, 0, 5, V + 1, 4, 6}), "e."},
        {Line(0, Code::If, {2, V + 1, 0, 4, V + 1, 0, 5}), "0."},  // any
        {Line(0, Code::If, {2, V + 1, 0, 4, V + 1, 0, 6}), "e."},
        {Line(0, Code::If, {0, 1000000, 0, 1, 4000000, 0, 0}), "1."},  // IDs that need a lookup
        {Line(0, Code::IfText, {0, 0}, {"\\v[1]", "5"}), "0."},
        {Line(0, Code::IfText, {0, 2, 4}, {"abc", "x", "abc", "ab"}), "1."},
        {Line(0, Code::IfText, {1, 5, 6}, {"abc", "bc", "a", "b"}), "0."},
        {Line(0, Code::IfText, {2, 1, 3}, {"a", "a", "abc", "c"}), "e."},
        {Line(0, Code::Switch, {V + 1, 3, 4, 5}), "2."},
        {Line(0, Code::Switch, {V + 1, 5, 5}), "0."},
        {Line(0, Code::Switch, {V + 1, 7}), "e."},
        {Line(0, Code::Switch, {V + 1, 1, 1, 1, 5}), "."},  // the matching case has no block
        {Line(0, Code::SwitchText, {}, {"b", "a", "b", "b"}), "1."},
        {Line(0, Code::SwitchText, {}, {"x", "a"}), "e."},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.opener.args) + testing::PrintToString(c.opener.texts));
        EXPECT_EQ(Trace(with(c.opener)), c.trace);
    }
}

TEST_F(Flow, CaseZeroMayHaveAnExplicitMarker) {
    EXPECT_EQ(Trace({Line(0, Code::Switch, {4, 4, 5}), Line(0, Code::Case, {0}), Mark(1, "0"), Line(0, Code::Case, {1}),
                     Mark(1, "1"), Line(0, Code::End), Mark(0, ".")}),
              "0.");
    // The marker may also come after a note or another case.
    for (const EventCommand& opener : {Line(0, Code::Switch, {4, 4, 5}), Line(0, Code::If, {0, 4, 0, 4})})
        for (const EventCommand& first : {Line(0, Code::Note), Line(0, Code::Case, {1})})
            EXPECT_EQ(Trace({opener, first, Line(0, Code::Case, {0}), Mark(1, "0"), Line(0, Code::End)}), "0");
    // As with any other number, the first of two cases 0 runs, with or without its marker.
    for (const EventCommand& first : {Line(0, Code::Case, {0}), Line(1, Code::Note)})
        EXPECT_EQ(Trace({Line(0, Code::If, {0, 4, 0, 4}), first, Mark(1, "a"), Line(0, Code::Case, {0}), Mark(1, "b"),
                         Line(0, Code::End)}),
                  "a");
}

TEST_F(Flow, UnclosedBlocksCloseAtTheEndOfTheList) {
    EXPECT_EQ(Trace({Line(0, Code::Loop, {2}), Mark(1, "a"), Line(1, Code::If, {0, 1, 0, 2}), Mark(2, "b")}), "aa");
    ASSERT_EQ(reports.size(), 1u);  // one report lists all errors in the list
    EXPECT_THAT(reports[0], HasSubstr("line 0 ]: Loop has no matching End"));
    EXPECT_THAT(reports[0], HasSubstr("line 2 ]: If has no matching End"));
    EXPECT_EQ(Trace({Line(0, Code::Case, {1}), Mark(0, "a"), Line(60, Code::Loop, {3}), Mark(0, "b"),
                     Line(0, Code::Break), Mark(0, "c")}),
              "abc");
    EXPECT_EQ(reports.size(), 2u);
}

TEST_F(Flow, ErrorsAreReportedOnceUntilTheListChanges) {
    bool wasSlow = false;
    SetErrorPresenter([&](const ErrorReport& report) {
        if (IsAboutSlowFrame(report)) {
            wasSlow = true;
            return;
        }
        reports.push_back(report.text);
        if (reports.size() == 2) usleep(600000);  // the author reads the report
    });
    SetCommonEvent(1, {Line(0, Code::Loop), Line(1, Code::Wait, {1})});
    EXPECT_EQ(reports.size(), 1u);
    Run({Line(0, Code::WatchVariable, {1, V + 1}), Line(0, Code::WatchVariable, {0, V + 1})});  // recompiles every list
    EXPECT_EQ(reports.size(), 1u);
    data.commonEvents[1].commands = List({Line(0, Code::Case)});
    wasSlow = false;
    const int64_t begin = library::GetMillisecondTime();
    Run({Line(0, Code::WatchVariable, {1, V + 1}), Line(0, Code::Set, {V + 2, 1}),
         Line(0, Code::WatchVariable, {0, V + 1})});
    EXPECT_EQ(reports.size(), 2u);
    const int64_t scriptMs = library::GetMillisecondTime() - begin - 600;
    EXPECT_TRUE(!wasSlow || scriptMs >= 500) << "time spent showing a report must not count as script time";
}

TEST_F(Flow, JumpsFindLabels) {
    EXPECT_EQ(Trace({Line(0, Code::Jump, {}, {"on"}), Mark(0, "a"), Line(0, Code::Label, {}, {"on"}), Mark(0, "b"),
                     Line(0, Code::Label, {}, {"on"})}),
              "b");
    EXPECT_EQ(Trace({Mark(0, "n"), Line(0, Code::Jump, {}, {"\\s[0]"}), Mark(0, "a"), Line(0, Code::Label, {}, {"n"}),
                     Mark(0, "b")}),
              "nb");
    // After a jump into a loop that hasn't started, the loop exits at its End.
    EXPECT_EQ(Trace({Line(0, Code::Jump, {}, {"in"}), Line(0, Code::Loop, {5}), Line(1, Code::Label, {}, {"in"}),
                     Mark(1, "a"), Line(0, Code::End)}),
              "a");
    Trace({Line(0, Code::Loop, {0}), Line(1, Code::Label, {}, {"in"}), Line(1, Code::Set, {V + 1, 1, 1}),
           Line(0, Code::End), Line(0, Code::If, {0, V + 1, 0, 0}), Line(1, Code::Jump, {}, {"in"}),
           Line(0, Code::End)});
    EXPECT_EQ(Get(V + 1), 1) << "the same applies to a loop with a count of 0";
}

TEST_F(Flow, CallsPassNumbersAndStringsAndReturnAResult) {
    SetCommonEvent(
        1, {Mark(0, "\\cself[0]\\cself[5]"), Line(0, Code::Return, {1600001}, {"\\cself[5]!"}), Mark(0, "never")});
    EXPECT_EQ(
        Trace({Line(0, Code::Call, {1, V + 1, 7, 8}, {"", "x"}), Line(0, Code::Call, {1, S + 1, 9}), Mark(0, ".")}),
        "7x9x.");
    EXPECT_EQ(Get(V + 1), 8);
    EXPECT_EQ(GetText(S + 1), "x!");
    // Call by name, storing the result in one of the caller's self variables.
    data.commonEvents[1].name = "shop";
    EXPECT_EQ(Trace({Line(0, Code::Call, {0, 1100003, 1, 2}, {"shop"})}), "1x");
    EXPECT_EQ(Get(1100003), 0);  // no event is running now
    EXPECT_EQ(game.state.variables.FindSelf(1, 3, 3), 2);
}

TEST_F(Flow, AnEventMayCallItselfWithSwappedArguments) {
    SetCommonEvent(1, {Mark(0, "\\cself[0]\\cself[1] "), Line(0, Code::If, {0, 1600000, 2, 1600001}),
                       Line(1, Code::Call, {1, 0, 1600001, 1600000}), Line(0, Code::End)});
    EXPECT_EQ(Trace({Line(0, Code::Call, {1, 0, 3, 8})}), "38 83 ");
}

TEST_F(Flow, SelfVariablesWithoutAMapEventAreReported) {
    SetCommonEvent(1, {Mark(0, "\\self[3]"), Mark(0, "<C>\\self[3]")});
    interpreter.Start(game, data.commonEvents[1].commands, 1, -1, 1);
    RunFrames(1);
    EXPECT_THAT(GetText(S), testing::MatchesRegex("0.*0"));
    EXPECT_EQ(reports.size(), 2u);
}

TEST_F(Flow, StopEndsAllCallers) {
    SetCommonEvent(1, {Mark(0, "b"), Line(0, Code::Stop)});
    EXPECT_EQ(Trace({Mark(0, "a"), Line(0, Code::Call, {1}), Mark(0, "c")}), "ab");
    EXPECT_FALSE(interpreter.Running());
}

TEST_F(Flow, CallDepthIsLimitedToFiveHundred) {
    SetCommonEvent(1, {Line(0, Code::Set, {V + 1, 1, 1}), Line(0, Code::Call, {1}), Line(0, Code::Set, {V + 2, 1, 1})});
    Run({Line(0, Code::Call, {1}), Line(0, Code::Set, {V + 3, 1})});
    EXPECT_EQ(Get(V + 1), 499);  // the list itself is the first level
    EXPECT_EQ(Get(V + 2), 499);
    EXPECT_EQ(Get(V + 3), 1);
    EXPECT_EQ(reports.size(), 1u);
}

TEST_F(Flow, WaitsAreInSixtiethsOfASecond) {
    for (const auto& [step, frames] : {std::pair(1, 10), {2, 5}}) {
        game.run.start.frameStep = step;
        EXPECT_EQ(Trace({Mark(0, "a"), Line(0, Code::Wait, {10}), Mark(0, "b"), Line(0, Code::Wait, {0}), Mark(0, "c")},
                        frames),
                  "a");
        RunFrames(1);
        EXPECT_EQ(GetText(S), "abc");
    }
}

TEST_F(Flow, AnEndlessLoopIsSuspendedAndOtherScriptsStillRun) {
    Run({Line(0, Code::Loop), Line(1, Code::Set, {V + 1, 1, 1}), Line(0, Code::End)});
    EXPECT_EQ(reports.size(), 1u);
    EXPECT_NEAR(Get(V + 1), 2500000, 100000);
    Interpreter other;
    other.Start(game, List({Line(0, Code::Loop, {1000}), Line(1, Code::Set, {V + 2, 1, 1}), Line(0, Code::End)}), 1, 4);
    other.RunFrame(game);
    EXPECT_EQ(Get(V + 2), 1000);
    for (int i = 0; i < 6; ++i) RunFrames(1);
    EXPECT_EQ(reports.size(), 3u);  // reported three times, then only logged
    EXPECT_TRUE(interpreter.Running());
}

// Messages must be pumped between slow commands: waiting for the usual check every 65536 steps would take minutes.
TEST_F(Flow, AnEndlessLoopOfSlowCommandsKeepsTheWindowResponsive) {
    platform::UseHiddenDisplay();
    library::SetMainWindowTitle("script test");
    Variables(game).Put(S + 2, std::string(8 << 20, 'a'));
    const EventCommand slow[] = {Line(1, Code::EditText, {S + 1, 12, 999999}, {"abc"}),
                                 Line(1, Code::SetText, {S + 1}, {"\\s[2]"})};
    for (const EventCommand& command : slow) {
        SCOPED_TRACE(command.args[0]);
        RunInEndlessLoop(command);
    }
    platform::UseHiddenDisplay(false);
}

TEST_F(Flow, AnEndlessLoopOfComputedJumpsIsSuspended) {
    Variables(game).Put(S + 1, "again");
    interpreter.Start(game,
                      List({Line(0, Code::Label, {}, {"again"}), Line(0, Code::Set, {V + 1, 1, 1}),
                            Line(0, Code::Jump, {}, {"\\s[1]"})}),
                      1, 3);
    game.now.commandsRun = 5000000;
    interpreter.RunFrame(game);
    EXPECT_TRUE(interpreter.Running());
    EXPECT_NEAR(Get(V + 1), 50000, 5000);
}

// Changing the variable layout recompiles the command lists, and a running script must continue where it was.
TEST_F(Flow, ANewLayoutDoesNotDisturbARunningScript) {
    SetCommonEvent(1, {Line(0, Code::Loop, {3, 1600001}), Mark(1, "\\cself[1]"), Line(1, Code::Wait, {1}),
                       Line(0, Code::End), Mark(0, "c")});
    Trace({Line(0, Code::Loop, {2}), Mark(1, "a"), Line(1, Code::Call, {1}), Line(0, Code::End), Mark(0, "b")}, 2);
    EXPECT_EQ(GetText(S), "a01");
    game.now.system.Edit(sys::Variables).entries.resize(150);
    data.commonEvents.resize(10);
    CompileCommonEvents(game);
    RunFrames(20);
    EXPECT_EQ(GetText(S), "a012ca012cb");
    EXPECT_FALSE(interpreter.Running());
}

TEST_F(Flow, WatchedVariablesKeepTheirValues) {
    EXPECT_EQ(Trace({Line(0, Code::WatchVariable, {1, V + 1}), Line(0, Code::Loop, {3, V + 1}),
                     Line(1, Code::Set, {V + 2, V + 1, 1}), Line(0, Code::End),
                     Line(0, Code::WatchVariable, {0, V + 1}), Mark(0, "\\v[1] \\v[2]")}),
              "2 3");
}

TEST_F(Flow, WatchedStringsAreLoggedAsWritten) {
    game.run.start.testPlay = true;
    Run({Line(0, Code::WatchVariable, {1, S + 1}), Line(0, Code::SetText, {S + 1}, {"Pic\\Night.png"})});
    EXPECT_TRUE(game.run.debugText.ends_with("=Pic\\Night.png\n")) << game.run.debugText;
}

}  // namespace
}  // namespace varn
