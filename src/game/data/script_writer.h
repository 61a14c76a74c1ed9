// Builds event scripts from named commands, for programs that generate games. The commands and their arguments are
// documented in docs/event-commands.md.
#pragma once
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "game/data/records.h"

namespace varn {

inline EventCommand Line(int indent, Code code, std::vector<int> numbers = {}, std::vector<std::string> texts = {}) {
    numbers.insert(numbers.begin(), int(code));
    return {.args = std::move(numbers), .indent = uint8_t(indent), .texts = std::move(texts)};
}
inline CommandList List(std::vector<EventCommand> lines) {
    return std::make_shared<const std::vector<EventCommand>>(std::move(lines));
}

// Builds a script with one call per line. The lines after the start of a block form its first case, up to the next
// Case, Else or End.
class ScriptWriter {
public:
    ScriptWriter& Do(Code code, std::vector<int> numbers = {}, std::vector<std::string> texts = {}) {
        lines.push_back(Line(indent, code, std::move(numbers), std::move(texts)));
        return *this;
    }
    ScriptWriter& Say(std::string text) { return Do(Code::Message, {}, {std::move(text)}); }
    ScriptWriter& Move(int character, std::vector<MoveCommand> steps, uint8_t flags = MoveRoute::Wait) {
        Do(Code::Route, {character});
        lines.back().route = MoveRoute{.kind = MoveRoute::Custom, .flags = flags, .commands = std::move(steps)};
        return *this;
    }

    // Adds a command that opens a block, such as Loop or Switch. Close the block with End.
    ScriptWriter& Open(Code code, std::vector<int> numbers = {}, std::vector<std::string> texts = {}) {
        return Do(code, std::move(numbers), std::move(texts)).Indent();
    }
    ScriptWriter& If(const std::vector<Condition>& conditions) {
        std::vector<int> numbers = {1};  // a single case, taken if all conditions hold
        for (const Condition& condition : conditions)
            numbers.insert(numbers.end(), {condition.variable, int(condition.compare), condition.value});
        return Open(Code::If, std::move(numbers));
    }
    ScriptWriter& If(int left, Compare compare, int right) { return If({{left, compare, right}}); }
    ScriptWriter& Ask(std::vector<std::string> lines, int cancel = -1) {
        return Open(Code::Choices, {cancel}, std::move(lines));
    }
    ScriptWriter& Case(int number) { return Unindent().Do(Code::Case, {number}).Indent(); }
    ScriptWriter& Else() { return Unindent().Do(Code::Else).Indent(); }
    ScriptWriter& End() { return Unindent().Do(Code::End); }

    operator CommandList() const { return List(lines); }

private:
    ScriptWriter& Indent() { return ++indent, *this; }
    ScriptWriter& Unindent() { return --indent, *this; }

    std::vector<EventCommand> lines;
    int indent = 0;
};

}  // namespace varn
