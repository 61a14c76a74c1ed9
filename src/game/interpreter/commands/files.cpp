#include "interpreter/commands/files.h"

#include <algorithm>

#include "data/paths.h"
#include "interpreter/command_run.h"
#include "interpreter/commands/commands.h"

namespace varn::commands {

bool MayUseFile(Game& game, std::string_view name, bool write) {
    if (name.empty()) {
        ReportInTestPlay(game, Say("[文字列操作] テスト専用エラー:書き込み先が空欄です。ファイル出力しませんでした。"));
        return false;
    }
    if (!IsSafeRelativePath(name)) {
        const std::string reason = Say("エラー：ゲームフォルダ外部にはファイル出力/読込はできません([./]も使えません)");
        if (game.start.testPlay)
            Report(game, Say("[文字列操作] ﾃｽﾄ専用ｴﾗｰ:絶対ｱﾄﾞﾚｽ指定か上位ﾌｫﾙﾀﾞ指定(..)が行われています。"), reason);
        else
            Report(game, reason);
        return false;
    }
    if (!write || MayScriptsWrite(name)) return true;
    std::string lower(name);
    std::ranges::transform(lower, lower.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
    const bool data = lower.ends_with(".dat") || lower.ends_with(".project");
    Report(game,
           Say(data ? "【文字列操作】Basicdataと名の付くフォルダ内に.datや.projectファイルを出力することはできません。"
                    : "【文字列操作】危険な拡張子のファイルを出力することはできません。"));
    return false;
}

std::string GameFile(const Game&, std::string_view name) { return GetExeFolderUtf8() + std::string(name); }

}  // namespace varn::commands
