#include <algorithm>

#include "interpreter/command_run.h"
#include "interpreter/commands/commands.h"
#include "interpreter/commands/files.h"
#include "interpreter/places.h"
#include "interpreter/script_text.h"

namespace varn::commands {

Next DebugText(CommandRun& run) {
    if (run.game.start.testPlay)
        WriteDebugLine(run.game, run.Text(0) + " " + DescribeLocation(run.interpreter.Location()));
    return Next::GoOn;
}

static void Watch(std::vector<int>& watched, bool on, int number) {
    std::erase(watched, number);
    if (on) watched.push_back(number);
}

Next WatchVariable(CommandRun& run) {
    const auto [on, variable] = run.Ints<2>();
    if (!run.game.start.testPlay) return Next::GoOn;
    Watch(run.game.scripts.watchedVariables, on, variable);
    CompileCommonEvents(run.game);  // steps don't tell of what they write: watched places need commands
    WriteDebugLine(run.game, Say(on ? "# 開始 変数監視=> %d" : "# 停止 変数監視=> %d", variable));
    return Next::GoOn;
}

Next WatchPicture(CommandRun& run) {
    const auto [on, picture] = run.Ints<2>();
    if (!run.game.start.testPlay) return Next::GoOn;
    Watch(run.game.scripts.watchedPictures, on, picture);
    WriteDebugLine(run.game, Say(on ? "# 開始 ﾋﾟｸﾁｬ番号監視 %d" : "# 終了 ﾋﾟｸﾁｬ番号監視 %d", picture));
    return Next::GoOn;
}

Next Wait(CommandRun& run) { return run.WaitFrames(run.Int(0)); }

// Only for names that are worked out now, and for labels that are not there.
Next Jump(CommandRun& run) {
    const std::string name = run.Text(0);
    const auto& labels = run.Call().script->labels;
    if (const auto label = labels.find(name); label != labels.end())
        run.Call().position = int(label->second);
    else
        ReportInTestPlay(run.game, Say("【スクリプト　テストプレイ専用エラー】"), name);
    return Next::GoOn;
}

Next Return(CommandRun& run) {
    const int number = run.Int(0);
    run.interpreter.EndCall(run.game, number, run.Text(0));
    return Next::GoOn;
}

Next Stop(CommandRun& run) {
    run.interpreter.calls.clear();
    run.interpreter.loops.clear();
    return Next::GoOn;
}

// The numbers and texts that a call of a common event hands over.
struct CallArguments {
    std::vector<int> numbers;
    std::vector<std::string> texts;

    explicit CallArguments(const CommandRun& run) {
        for (size_t i = 2; i < std::min<size_t>(run.IntCount(), 7); ++i) numbers.push_back(run.Int(i));
        for (size_t i = 1; i < std::min<size_t>(run.TextCount(), 6); ++i) texts.push_back(run.Text(i));
    }
    void Give(Game& game, int commonEvent) const {
        Game_VariableStore& store = game.state.variables;
        std::ranges::copy(numbers, store.numbers.begin() + ptrdiff_t(store.CommonStart(commonEvent)));
        std::ranges::copy(texts, store.commonTexts[size_t(commonEvent)].begin());
    }
};

// The common event that the command names or numbers; -1 when there is none, which test play reports.
static int FindCalledEvent(const CommandRun& run) {
    int event = run.Int(0);
    if (const std::string name = run.Text(0); !name.empty()) event = FindCommonEvent(*run.game.data, name);
    if (event >= 0 && event < run.game.state.variables.CommonEvents()) return event;
    ReportInTestPlay(run.game, Say("【テストプレイ専用エラー】"),
                     Say("存在しないコモンEv%dを呼び出そうとしました", event));
    return -1;
}

Next Call(CommandRun& run) {
    const int event = FindCalledEvent(run);
    const CallArguments arguments(run);
    if (event < 0) return Next::GoOn;
    if (run.interpreter.CallCommonEvent(run.game, event, run.Int(1))) arguments.Give(run.game, event);
    return Next::GoOn;
}

Next Reserve(CommandRun& run) {
    const int event = FindCalledEvent(run);
    CallArguments arguments(run);
    if (event < 0) return Next::GoOn;
    run.game.scripts.reserved.push_back({event, std::move(arguments.numbers), std::move(arguments.texts)});
    return Next::GoOn;
}

Next CallFile(CommandRun& run) {
    if (!run.interpreter.main) {
        Report(run.game, Say("【エラー】並列イベント中では.commonファイルの読み込みはできません。"));
        return Next::GoOn;
    }
    if (run.interpreter.calls.size() >= Game_EventInterpreter::MaxLevels) {
        Report(run.game, Say("コモン挿入：500階層以上呼び出そうとしています！処理を見直してください。"));
        return Next::GoOn;
    }
    const std::string file = run.Text(0);
    const CallArguments arguments(run);
    const int event = LoadCommonEventFile(*run.game.data, GameFile(run.game, file));
    if (event < 0) return Next::GoOn;  // has been reported
    if (event >= run.game.state.variables.CommonEvents()) CompileCommonEvents(run.game);
    run.interpreter.CallCommonEvent(run.game, event, run.Int(1));
    arguments.Give(run.game, event);
    return Next::GoOn;
}

}  // namespace varn::commands
