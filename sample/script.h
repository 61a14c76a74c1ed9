// Event scripts as the sample game's program writes them: one call for each line. docs/event-commands.md says what the
// commands do and what their numbers mean.
#pragma once
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "data/records.h"

namespace sample {

enum Command {
    Wait = 10,
    CaseOf = 30,
    ElseOf = 31,
    EndOf = 32,
    If = 20,
    Call = 40,
    Reserve = 42,
    Set = 50,
    Query = 53,
    DbGet = 70,
    DbSet = 71,
    Message = 80,
    Choices = 81,
    Picture = 90,
    PictureText = 91,
    ErasePicture = 95,
    PictureEffect = 96,
    Tone = 100,
    Transition = 104,
    Sound = 110,
    ReadInput = 120,
    WaitInput = 121,
    Transfer = 130,
    Backdrop = 136,
    Route = 140,
    Graphic = 144,
    Title = 160,
    Save = 170,
    Load = 171,
};
constexpr int Keep = -1000000;  // "not given"

// What the numbers of variables name.
constexpr int Own(int n) { return 1100000 + n; }  // self variable of this event
constexpr int Variable(int n) { return 2000000 + n; }
constexpr int Spare(int n) { return 2100000 + n; }  // of the first spare set
constexpr int SystemVariable(int n) { return 9000000 + n; }
constexpr int MessageOpen = SystemVariable(12), ScriptRunning = SystemVariable(13);

class Script {
public:
    Script& Do(Command command, std::vector<int> numbers = {}, std::vector<std::string> texts = {}) {
        numbers.insert(numbers.begin(), command);
        lines.push_back({std::move(numbers), uint8_t(indent), std::move(texts), {}});
        return *this;
    }
    Script& Say(std::string text) { return Do(Message, {}, {std::move(text)}); }
    Script& Move(int character, std::vector<varn::MoveCommand> steps, uint8_t flags = varn::MoveRoute::Wait) {
        Do(Route, {character});
        lines.back().route =
            varn::MoveRoute{.kind = varn::MoveRoute::Own, .flags = flags, .commands = std::move(steps)};
        return *this;
    }

    // Blocks: what follows is the first case, until Case, Else or End.
    Script& When(std::vector<varn::Condition> all) {
        std::vector<int> numbers = {1};  // one case, if all hold
        for (const auto& condition : all) {
            numbers.push_back(condition.variable);
            numbers.push_back(int(condition.compare));
            numbers.push_back(condition.value);
        }
        return Do(If, std::move(numbers)).In();
    }
    Script& When(int left, varn::Compare compare, int right) { return When({{left, compare, right}}); }
    Script& Ask(std::vector<std::string> lines, int cancel = -1) {
        return Do(Choices, {cancel}, std::move(lines)).In();
    }
    Script& Case(int number) { return Out().Do(CaseOf, {number}).In(); }
    Script& Else() { return Out().Do(ElseOf).In(); }
    Script& End() { return Out().Do(EndOf); }

    operator varn::CommandList() const { return std::make_shared<const std::vector<varn::EventCommand>>(lines); }

private:
    Script& In() { return ++indent, *this; }
    Script& Out() { return --indent, *this; }

    std::vector<varn::EventCommand> lines;
    int indent = 0;
};

}  // namespace sample
