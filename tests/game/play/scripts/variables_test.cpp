// Tests of `Variables`, the single entry point to everything that a variable ID can refer to.
#include "game/play/scripts/variables.h"

#include "game/play/scripts/scripts.h"
#include "tests/game/play/scripts/script_world.h"

using namespace varn;

namespace {

class VariableAccess : public ScriptWorld {
protected:
    VariableAccess() {
        auto& database = game.state.changeable;
        database.kind = Database::Changeable;
        database.tables = {
            DataTable{.fields = AssignFieldIndices({{"Number"}, {"Text", true}}), .entries = {{"", {0}, {""}}}}};
    }
};

}  // namespace

// Writes 7 and "a" to each ID, then reads it as a number and as a string.
TEST_F(VariableAccess, EachKindAcceptsOnlyItsOwnType) {
    constexpr const char* error = "<<ERROR>>";
    const struct {
        const char* what;
        VariableId id;
        bool holdsText;
        int number;
        const char* text;
        int reports;
    } cases[] = {
        {"a plain number", 25, false, 25, "25", 2},
        {"variable", V + 3, false, 7, error, 1},
        {"variable beyond its set", V + 100, false, 0, error, 2},
        {"string variable", S + 3, true, 0, "a", 2},
        {"self variable of an event", 1000034, false, 7, error, 1},
        {"self variable of the running event, with none running", 1100003, false, 0, "", 4},
        {"self variable of a common event", 15000104, false, 7, error, 1},
        {"self string of a common event", 15000105, true, 0, "a", 2},
        {"self variable of a missing common event", 15999904, false, 0, error, 2},
        {"self string of the running common event, with none running", 1600005, true, 0, "", 4},
        {"an old kind of self variable", 1500000, false, 0, "", 4},
        {"system variable", system_id::PictureTextSpeed, false, 7, error, 1},
        {"read-only system variable", system_id::TestPlay, false, 1, "1", 2},
        {"system string", system_id::MessagePrefix, true, 0, "a", 2},
        {"height of the hero", 9099984, false, 7, error, 1},
        {"image of the hero", 9099987, true, 0, "a", 0},
        {"field of a missing event", 9100004, false, 0, error, 3},
        {"number in a database", 1100000000, false, 7, error, 1},
        {"string in a database", 1100000001, true, 0, "a", 1},
        {"missing database cell", 1100000100, false, 0, error, 4},
        {"unassigned ID", 20000000, false, 0, "", 4},
    };
    const Variables variables(game);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const int before = game.now.reports.count;
        variables.Put(c.id, 7);
        variables.Put(c.id, "a");
        EXPECT_EQ(variables.HoldsText(c.id), c.holdsText);
        EXPECT_EQ(variables.Number(c.id), c.number);
        EXPECT_EQ(variables.Text(c.id), c.text);
        EXPECT_EQ(game.now.reports.count - before, c.reports);
    }
}

TEST_F(VariableAccess, WritingTheWrongTypeReportsWhichTypeWasWritten) {
    Variables(game).Put(1100000001, 7);
    Variables(game).Put(V + 3, "a");
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_NE(reports[0].find("store a number"), std::string::npos) << reports[0];
    EXPECT_NE(reports[1].find("store a string"), std::string::npos) << reports[1];
}

TEST_F(VariableAccess, OtherMapsAndSavesAreIndependent) {
    constexpr VariableId self = 1000034;
    game.state.map.id = 1;
    game.now.scripts->watchedVariables = {self};
    const Variables variables(game), onOtherMap = variables.OfMap(12);
    SavedGame saved;
    saved.variables.Fit(data, game.now.system);
    saved.map.id = 12;
    const Variables inSave(game, saved);
    variables.Put(self, 1);
    onOtherMap.Put(self, 2);
    inSave.Put(self, 3);
    inSave.Put(system_id::TitleAddition, "title");
    inSave.Put(system_id::ConfirmKeyCode, 130);
    EXPECT_EQ(variables.Number(self), 1);
    EXPECT_EQ(onOtherMap.Number(self), 2);
    EXPECT_EQ(inSave.Number(self), 3);
    EXPECT_EQ(inSave.OfMap(1).Number(self), 0);
    EXPECT_EQ(saved.variables.FindSelf(12, 3, 4), 3);
    EXPECT_EQ(variables.Text(system_id::TitleAddition), "");
    EXPECT_EQ(inSave.Number(system_id::ConfirmKeyCode), 130);
    EXPECT_EQ(variables.Number(system_id::ConfirmKeyCode), 144);
    EXPECT_TRUE(reports.empty());
}

// Test play reloads the common events. Those from ".common" files are dropped until they are called again.
TEST_F(VariableAccess, CommonEventVariablesStayWithTheirEventAfterAReload) {
    constexpr int fileEvent = 3;
    const CommonEventList before = data.commonEvents;
    for (const int reloadedCount : {fileEvent - 1, fileEvent, fileEvent + 1, fileEvent + 2}) {
        SCOPED_TRACE(reloadedCount);
        data.commonEvents = before;
        data.commonEvents.resize(fileEvent + 1);
        data.commonEventFiles = {{"A.COMMON", fileEvent}};
        game.state.variables = {};
        CompileCommonEvents(game);
        for (int event = 0; event <= fileEvent; ++event) {
            Put(CommonSelfIds + 100 * event, 7);
            Variables(game).Put(CommonSelfIds + 100 * event + FirstCommonText, "a");
        }
        data.commonEvents.resize(size_t(reloadedCount));
        data.commonEventFiles.clear();
        CompileCommonEvents(game);
        for (int event = 0; event < reloadedCount; ++event) {
            EXPECT_EQ(Get(CommonSelfIds + 100 * event), event < fileEvent ? 7 : 0) << event;
            EXPECT_EQ(GetText(CommonSelfIds + 100 * event + FirstCommonText), event < fileEvent ? "a" : "") << event;
        }
    }
}

TEST_F(VariableAccess, TheWaitCursorResetsToTheDefaultOnMinusOne) {
    const SystemState defaults(game.run.start, data.basic);
    for (const int variable : {system_id::WaitCursorX, system_id::WaitCursorY}) {
        Put(variable, 7);
        EXPECT_EQ(Get(variable), 7);
        Put(variable, -1);
    }
    EXPECT_EQ(game.state.system.waitCursorX, defaults.waitCursorX);
    EXPECT_EQ(game.state.system.waitCursorY, defaults.waitCursorY);
}
