// Checks that the documented commands, route steps, variables, text codes and examples match the program.
#include <charconv>
#include <set>
#include <sstream>

#include "game/data/tokens.h"
#include "game/play/map/route.h"
#include "game/play/scripts/command_table.h"
#include "game/play/scripts/script.h"
#include "game/play/scripts/system_variables.h"
#include "game/play/scripts/text_codes.h"
#include "tests/game/play/scripts/script_world.h"

namespace varn {
namespace {

// Returns the table rows that start with a number, between two headings, without their last (description) column.
std::string Rows(const std::string& file, std::string_view from, std::string_view to) {
    const std::string text = support::ReadText(std::string(DOCS "/") + file);
    const size_t begin = text.find(from), end = text.find(to, begin);
    std::istringstream lines(text.substr(begin, end - begin));
    std::string rows;
    for (std::string line; std::getline(lines, line);)
        if (line.size() > 4 && line.starts_with("| ") && isdigit(line[2]))
            rows += line.substr(0, line.rfind(" |", line.size() - 3)) + " |\n";
    return rows;
}

TEST(Documentation, ListsEveryCommandWithItsArguments) {
    std::ostringstream commands;
    for (const CommandInfo* info : CommandsByCode())
        if (info)
            commands << "| " << int(info->code) << " | `" << info->name << "` | " << info->ints << " | " << info->texts
                     << " | " << info->waits << " |\n";
    EXPECT_EQ(Rows("event-commands.md", "\n## Commands\n", "\n## Command details"), commands.str());
}

TEST(Documentation, ListsEveryRouteStep) {
    std::ostringstream steps;
    for (const RouteStep& step : RouteSteps())
        steps << "| " << int(step.code) << " | `" << step.name << "` | " << step.numbers << " |\n";
    EXPECT_EQ(Rows("event-commands.md", "\n### Route steps", "\n### Route flags"), steps.str());
}

std::string Describe(const auto& table) {
    std::ostringstream rows;
    for (const auto& entry : table)
        rows << "| " << entry.id % 100000 << " | " << entry.name << " | " << (entry.write ? "" : "r ") << "|\n";
    return rows.str();
}

TEST(Documentation, ListsEverySystemVariableAndString) {
    EXPECT_EQ(Rows("variables.md", "\n## System variables", "\n## System strings"), Describe(SystemVariables()));
    EXPECT_EQ(Rows("variables.md", "\n## System strings", "\n## Characters"), Describe(SystemTexts()));
}

// Parses a line of an example: indent, code, comma-separated numbers, quoted strings and an explanation.
EventCommand ReadExample(std::string_view line) {
    const auto skipSpace = [&] { line.remove_prefix(std::min(line.find_first_not_of(' '), line.size())); };
    const auto readNumber = [&] {
        int number = 0;
        const auto [end, error] = std::from_chars(line.data(), line.data() + line.size(), number);
        line.remove_prefix(size_t(end - line.data()));
        skipSpace();
        return number;
    };
    EventCommand command{.indent = uint8_t(readNumber())};
    command.args.push_back(readNumber());
    while (!line.empty() && (isdigit(line[0]) || line[0] == '-')) {
        command.args.push_back(readNumber());
        if (!line.starts_with(',')) break;
        line.remove_prefix(1);
        skipSpace();
    }
    while (line.starts_with('"')) {
        const size_t end = line.find('"', 1);
        command.texts.emplace_back(line.substr(1, end - 1));
        line.remove_prefix(end + 1);
        skipSpace();
    }
    return command;
}

// Returns the command list of each example.
std::vector<std::vector<EventCommand>> Examples() {
    std::istringstream lines(support::ReadText(DOCS "/event-commands.md"));
    std::vector<std::vector<EventCommand>> examples;
    bool inside = false;
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with("```")) {
            inside = !inside;
            if (inside) examples.emplace_back();
        } else if (inside) {
            examples.back().push_back(ReadExample(line));
        }
    }
    return examples;
}

bool Fit(const Parameters& parameters, size_t given) { return parameters.repeated || given <= parameters.count; }

class DocumentationExamples : public ScriptWorld {};

TEST_F(DocumentationExamples, AreValidCommandLists) {
    const auto examples = Examples();
    EXPECT_GE(examples.size(), 6u);
    for (const auto& example : examples) {
        for (const EventCommand& command : example) {
            const CommandInfo* info = FindCommand(command.Code());
            ASSERT_TRUE(info) << command.args[0];
            EXPECT_TRUE(Fit(info->intParameters, command.args.size() - 1)) << info->name;
            EXPECT_TRUE(Fit(info->textParameters, command.texts.size())) << info->name;
        }
        std::vector<ScriptError> errors;
        Compile(game, List(example), -1, &errors);
        EXPECT_TRUE(errors.empty());
    }
}

// The lamp example is the hardest to verify by reading, so it is also run.
TEST_F(DocumentationExamples, TheLampExampleLightsFiveLamps) {
    for (const auto& example : Examples())
        if (example[0].Code() == Code::Loop) Run(example, 100);
    for (int event = 0; event < 7; ++event) EXPECT_EQ(Get(1000000 + event * 10), event && event < 6);
    EXPECT_TRUE(reports.empty());
}

TEST_F(DocumentationExamples, ListEveryTextCode) {
    std::istringstream lines(support::ReadText(DOCS "/text-codes.md"));
    std::set<int> tokens;
    int values = 0;
    for (std::string line; std::getline(lines, line);) {
        if (!line.starts_with("| `")) continue;
        const std::string code = line.substr(3, line.find('`', 3) - 3);
        SCOPED_TRACE(code);
        const std::string expanded = ExpandEscapeCodes(game, code);
        ASSERT_NE(expanded, code);
        if (expanded[0] == TokenMark)
            tokens.insert(expanded[2]);
        else
            ++values;
    }
    std::set<int> known;
    for (int token = int(Token::Backslash); token <= int(Token::ShadowOff); ++token)
        if (token != 8 && token != 10 && token != 13 && token != 28) known.insert(token);  // unused token numbers
    EXPECT_EQ(tokens, known);
    EXPECT_EQ(values, 11);
}

}  // namespace
}  // namespace varn
