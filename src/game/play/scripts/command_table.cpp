#include "game/play/scripts/command_table.h"

namespace varn {

static const auto ByCode = [] {
    constexpr size_t codes = 300;  // greater than every command code
    std::array<const CommandInfo*, codes> table{};
    for (const auto& rows : {CompiledCommands, CharacterCommands, DatabaseCommands, FileCommands, FlowCommands,
                             GameCommands, InputCommands, MapCommands, MessageCommands, NetworkCommands, NumberCommands,
                             PictureCommands, QueryCommands, SaveCommands, ScreenCommands, SoundCommands, TextCommands})
        for (const CommandInfo& command : rows) table[size_t(command.code)] = &command;
    return table;
}();

std::span<const CommandInfo* const> CommandsByCode() { return ByCode; }

const CommandInfo* FindCommand(Code code) { return size_t(code) < ByCode.size() ? ByCode[size_t(code)] : nullptr; }

}  // namespace varn
