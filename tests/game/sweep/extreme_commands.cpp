#include "extreme_commands.h"

#include <algorithm>
#include <limits>

#include "game/data/script_writer.h"
#include "game/data/tokens.h"
#include "game/play/scripts/command_table.h"
#include "game/play/scripts/system_variables.h"
#include "game/presentation/images.h"

namespace varn {
namespace {

constexpr int MaxInt = std::numeric_limits<int>::max(), MinInt = std::numeric_limits<int>::min();
constexpr int V = 2000001, S = 3000001;  // variables that receive results
constexpr int K = Keep;

// A command with typical arguments. Numbers that aren't listed have their default values.
struct TypicalCommand {
    Code code;
    std::vector<int> numbers;
    std::vector<std::string> texts;
    int targetArguments = 0;  // number of leading arguments that identify the command's target
    int operation = -1;       // index of the argument that selects the operation; -1 means none
    int lastOperation = 0;    // operations range from `firstOperation` to `lastOperation`
    int firstOperation = 0;
};
const TypicalCommand Table[] = {
    {Code::DebugText, {}, {"text"}},
    {Code::WatchVariable, {1, V}},
    {Code::WatchPicture, {1, 1}},
    {Code::Wait, {1}},
    {Code::WaitUntil, {}, {}, 0, 0, 10},
    {Code::Return, {1}},
    {Code::If, {0, V, 0, 5}},
    {Code::Switch, {1, 1}},
    {Code::Call, {1, V, 1}},
    {Code::CallPage, {0, 1}},
    {Code::CallFile, {0, V, 1}, {"Gift.common"}},
    {Code::Reserve, {1, 0, 1}},
    {Code::Set, {V, 1, 0, 0, 2}, {}, 1, 2, 22},
    {Code::Set, {V, 1, 0, 0, 2}, {}, 1, 3, 22},
    {Code::Fill, {V, 3, 1, 0, 1}},
    {Code::CopyRange, {V, 3, V + 5}},
    {Code::Query, {V, 0, 1, 1, 1}, {"a"}, 1, 1, 78},
    {Code::Query, {V, 0, 1, 1, 1}, {}, 1, 1, 110, 106},
    {Code::SetSelf, {1, 1, 1, 1}},
    {Code::SetText, {S}, {"text"}},
    {Code::EditText, {S, 0, 1, 1}, {"abc", "b", "c"}, 1, 1, 23},
    {Code::TextInfo, {V, 0, 1}, {"abc", "b"}, 1, 1, 9},
    {Code::PickText, {S, 1}, {"a", "b"}},
    {Code::SplitText, {S, 2, V}, {"a,b", ","}},
    {Code::JoinText, {S, S + 1, 2}, {","}},
    {Code::DbGet, {1, 0, 0, 0, V}},
    {Code::DbSet, {1, 0, 0, 0, 1}},
    {Code::DbSetText, {1, 0, 0, 0}, {"", "", "", "text"}},
    {Code::DbInfo, {1, 0, 0, 0, 0, V}, {}, 0, 4, 9},
    {Code::DbResize, {1, 0, 3}},
    {Code::DbInsert, {1, 0, 0, 1}},
    {Code::DbExtract, {1, 0, 0, 1}},
    {Code::DbCopy, {1, 0, 0, 1, 0, 1, 1}},
    {Code::DbReset, {1, 0, 0, 1}},
    {Code::DbCsv, {1, 1, 0, 0, 1}, {"table.csv"}, 0, 0, 1},
    {Code::Message, {1}, {"text"}},
    {Code::Choices, {-1, 7, 0, V}, {"a", "b"}},
    {Code::CloseWindow, {0}},
    {Code::InputText, {S, 8, 1}, {"a"}},
    {Code::Picture, {1, K, 0, 1, 1, 8, 8}, {"Pictures/Mira.png"}},
    {Code::Picture, {2, K, 1, 40, 40, 8, 8}, {"Window/Frame.png"}},
    {Code::Picture, {3, K, 1, 40, 40, 8, 8}, {"<GRADX-999-000>"}},
    {Code::Picture, {4, K, 1, 40, 40, 8, 8}, {"<CIRCLE>"}},
    {Code::Picture, {5, K, 1, 40, 40, 8, 8}, {"<TRI-UP>"}},
    {Code::Picture, {8, K, 0, 1, 1, 8, 8}, {"Film.mp4"}},
    {Code::PictureText, {6, K, 8, 8}, {"text"}},
    {Code::PictureQuad, {7, K, 1, 1, 0, 0, 9, 0, 0, 9, 9, 9}, {"Pictures/Glow.png"}},
    {Code::MovePicture, {1, 7, 8, 8}},
    {Code::MoveQuad, {1, 7, 0, 0, 9, 0, 0, 9, 9, 9}},
    {Code::PictureEffect, {1, 7, 0, 1, 1, 1, 4}, {}, 2, 2, 27},
    {Code::ErasePicture, {1}},
    {Code::DropDelays, {1}},
    {Code::Tone, {50, 150, 50, 2}},
    {Code::Flash, {50, 50, 50, 2}},
    {Code::Shake, {3, 1, 1, 2}},
    {Code::Filter, {1, 1, 1, 1, 2}, {}, 0, 0, 8},
    {Code::Transition, {-1, 2}},
    {Code::Zoom, {150, K, K, 2}},
    {Code::Mask, {1, 5, 5}, {"Pictures/Mira.png"}, 0, 0, 4},
    {Code::Display, {1}},
    {Code::Sound, {2, -2}, {"Sound/Cat.wav"}, 0, 0, 2},
    {Code::Sound, {0, -2}, {"Song.mid"}},
    {Code::Sound, {1, -2}, {"Song.mp3"}},
    {Code::StopSound, {}},
    {Code::SoundData, {0, 2, 0}, {}, 0, 0, 2},
    {Code::ChangeMusic, {0, 50, 100, 2}},
    {Code::ReadInput, {V}, {}, 1, 1, 23},
    {Code::WaitInput, {V}},
    {Code::SimulateInput, {0, 31, 5, 5, 1}, {}, 0, 0, 2},
    {Code::ForbidInput, {0, 0, 1}, {}, 0, 0, 3},
    {Code::Transfer, {-1, 9, 7}},
    {Code::Scroll, {0, 1, 1, 3}, {}, 0, 0, 3},
    {Code::ScrollLock, {0}},
    {Code::SetTiles, {1, 2, 2, 3, 2, 2}},
    {Code::TileFlags, {1, 1, 0}, {}, 0, 2, 3},
    {Code::TileSet, {1, 1}, {"Tiles/Town.png"}, 0, 0, 2},
    {Code::Backdrop, {0, -1, 4, 4, 4}, {"Backdrop/Sky.png"}, 1},
    {Code::Backdrop, {1, -1, 4, 4, 4}, {"Backdrop/Mist.png"}, 1},
    {Code::TileImage, {1, 1, 1}, {"Tiles/Town.png"}},
    {Code::LoadTiles, {1, 1, 1}, {"tiles.txt"}},
    {Code::Place, {-2, 9, 7}, {}, 1},
    {Code::EraseEvent, {1}},
    {Code::CharacterEffect, {-2, 0, 1, 1, 1, 3}, {}, 1, 1, 25},
    {Code::Graphic, {-2, 1}, {"Characters/Scarf.png"}},
    {Code::SetCharacter, {-2, 0, 1}, {}, 1, 1, 14},
    {Code::EventsMove, {1}},
    {Code::Party, {3, 1, 1}, {"Characters/Cat.png"}, 0, 0, 10},
    {Code::Clipboard, {0, S}},
    {Code::Save, {3, V}, {"Save/Odd"}},
    {Code::Load, {3, 0, V}, {"Save/Odd"}},
    {Code::ReadSave, {3, V, V + 1}, {"Save/Odd"}},
    {Code::WriteSave, {3, V, 1}, {"Save/Odd"}},
    {Code::ReadFile, {S, 0, V}, {"tiles.txt"}},
    {Code::WriteFile, {0, 0, V}, {"notes.txt", "text"}},
    {Code::ListFiles, {S, 0, V}, {"Save/*"}},
    {Code::CopyFile, {V}, {"notes.txt", "copy.txt"}},
    {Code::DeleteFile, {V}, {"copy.txt"}},
    {Code::Screenshot, {V, 0, 0, 9, 9}, {"shot.png"}},
    {Code::FileInfo, {V}, {"tiles.txt"}},
    {Code::Download, {0, S, 0}, {"http://\\s[99]/pack.zip", "Pack/"}, 0, 0, 2},
};

constexpr int LastRouteCommand = int(RouteCode::Height);

EventCommand MakeCommand(const TypicalCommand& typical) {
    const CommandInfo& info = *FindCommand(typical.code);
    std::vector<int> numbers = typical.numbers;
    for (size_t i = numbers.size(); i < info.intParameters.count; ++i)
        numbers.push_back(info.intParameters[i].fallback);
    return Line(0, typical.code, std::move(numbers), typical.texts);
}

EventCommand MakeRoute(int code, std::vector<int> numbers) {
    EventCommand command = Line(0, Code::Route, {-2});
    command.route.emplace().commands = {{.code = RouteCode(code), .args = std::move(numbers)}};
    return command;
}

}  // namespace

std::vector<ExtremeCommands> MakeExtremeCommands() {
    std::vector<ExtremeCommands> all;
    for (const TypicalCommand& typical : Table) {
        if (typical.code == Code::Load) continue;  // it would start a replay that keeps playing
        ExtremeCommands variants{std::string(FindCommand(typical.code)->name), {}};
        const EventCommand typicalCommand = MakeCommand(typical);
        const Parameters& parameters = FindCommand(typical.code)->intParameters;
        const auto add = [&](EventCommand command, int extreme, size_t from, size_t to) {
            for (size_t i = from; i < to; ++i)
                if (int(i) != typical.operation || to - from == 1)
                    command.args[i + 1] = extreme == MaxInt && parameters[i].kind == 'v' ? MaxIntVariable : extreme;
            variants.commands.push_back(std::move(command));
        };
        const size_t count = typicalCommand.args.size() - 1;
        for (const int extreme : {MaxInt, MinInt}) {
            for (size_t i = 0; i < count; ++i) add(typicalCommand, extreme, i, i + 1);
            for (int operation = typical.firstOperation; operation <= typical.lastOperation; ++operation) {
                EventCommand command = typicalCommand;
                if (typical.operation >= 0) command.args[size_t(typical.operation) + 1] = operation;
                add(command, extreme, size_t(typical.targetArguments), count);
            }
        }
        all.push_back(std::move(variants));
    }
    ExtremeCommands routes{"Route", {}};
    for (int code = 0; code <= LastRouteCommand; ++code)
        for (const int extreme : {MaxInt, MinInt})
            routes.commands.push_back(MakeRoute(
                code, {extreme == MaxInt ? MaxIntVariable : extreme, extreme == MaxInt ? MaxIntVariable : extreme}));
    all.push_back(std::move(routes));
    return all;
}

std::vector<EventCommand> EveryCommandWithFile(const std::string& name) {
    std::vector<EventCommand> all;
    for (const TypicalCommand& typical : Table) {
        const Parameters& parameters = FindCommand(typical.code)->textParameters;
        for (size_t i = 0; i < typical.texts.size(); ++i) {
            const bool isFile = typical.texts[i].find_first_of("./") != std::string::npos;
            if (parameters[i].kind != 'P' || !isFile) continue;
            EventCommand command = MakeCommand(typical);
            command.texts[i] = name;
            for (int operation = typical.firstOperation; operation <= typical.lastOperation; ++operation) {
                if (typical.operation >= 0) command.args[size_t(typical.operation) + 1] = operation;
                all.push_back(command);
            }
        }
    }
    all.push_back(Line(0, Code::Message, {1}, {"\\img[" + name + "]"}));
    return all;
}

std::vector<EventCommand> RandomScript(std::mt19937& random, int length) {
    const auto randomUpTo = [&](int max) { return std::uniform_int_distribution(0, max)(random); };
    const auto vary = [&](int typicalValue) {
        const int systemVariable = SystemVariableIds + randomUpTo(SystemVariables().back().id - SystemVariableIds);
        const int extremes[] = {MaxIntVariable, MaxInt,  MinInt,         K,      -1, 0, 1, V, S,
                                1100000000,     1600005, systemVariable, 4000100};
        const int kind = randomUpTo(9);
        return kind < 6 ? typicalValue : kind < 9 ? extremes[randomUpTo(int(std::size(extremes)) - 1)] : int(random());
    };
    const auto fragment = [&]() -> std::string {  // returns a random character, code or file name
        constexpr const char* others[] = {"]", ",", "\n", "a", "\u3042", "\\s[1]", "\\v[1]", "Pictures/Mira.png"};
        if (randomUpTo(1)) return others[randomUpTo(int(std::size(others)) - 1)];
        const TokenForm& form = TokenForms[randomUpTo(int(std::size(TokenForms)) - 1)];
        return std::string(form.code) + (form.digits ? std::to_string(vary(randomUpTo(99))) + "]" : "");
    };
    constexpr Code openers[] = {Code::Loop, Code::If, Code::Switch, Code::Choices},
                   markers[] = {Code::Case, Code::Else, Code::End, Code::End, Code::Break, Code::Continue};
    std::vector<EventCommand> script;
    int indent = 0;
    for (int i = 0; i < length; ++i) {
        const int kind = randomUpTo(19);
        EventCommand command;
        if (kind == 0) {
            command = MakeCommand({openers[randomUpTo(3)], {vary(3), vary(0), vary(0), vary(1)}, {"a", "b"}});
            command.indent = uint8_t(indent++);
            if (command.Code() == Code::Loop && randomUpTo(9)) {  // without a wait, it would use up the whole frame
                script.push_back(std::move(command));
                command = MakeCommand({Code::Wait, {1}});
                command.indent = uint8_t(indent);
            }
        } else if (kind == 1) {
            command = MakeCommand({markers[randomUpTo(5)], {vary(1)}});
            command.indent = uint8_t(indent ? --indent : 0);
            if (command.Code() != Code::End) ++indent;
        } else if (kind == 2) {
            command = MakeRoute(randomUpTo(LastRouteCommand), {vary(1), vary(1)});
            command.indent = uint8_t(indent);
        } else {
            const TypicalCommand& typical = Table[size_t(randomUpTo(int(std::size(Table)) - 1))];
            command = MakeCommand(typical);
            for (size_t n = 1; n < command.args.size(); ++n) command.args[n] = vary(command.args[n]);
            if (typical.operation >= 0 && randomUpTo(9))
                command.args[size_t(typical.operation) + 1] =
                    typical.firstOperation + randomUpTo(typical.lastOperation - typical.firstOperation);
            command.indent = uint8_t(indent);
        }
        for (std::string& text : command.texts)
            if (!randomUpTo(3))
                for (int times = randomUpTo(5); times >= 0; --times)
                    text.insert(size_t(randomUpTo(int(text.size()))), fragment());
        script.push_back(std::move(command));
    }
    return script;
}

}  // namespace varn
