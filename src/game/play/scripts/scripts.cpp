#include "game/play/scripts/scripts.h"

#include "game/data/error_report.h"
#include "game/play/scripts/parallel.h"
#include "game/play/scripts/script.h"
#include "game/play/scripts/variables.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/text_input/text_input.h"

namespace varn {
namespace {

std::shared_ptr<const Script> CompileWithScratch(Game& game, const CommandList& commands, int commonEvent,
                                                 std::vector<ScriptError>* errors = nullptr) {
    auto script = Compile(game, commands, commonEvent, errors);
    auto& scratch = game.now.scripts->scratch;
    scratch.resize(std::max(scratch.size(), script->scratchSlots));
    return script;
}

// Command lists are recompiled often, so the same errors are reported only once.
std::shared_ptr<const Script> CompileAndReport(Game& game, const CommandList& commands, ScriptLocation location) {
    std::vector<ScriptError> errors;
    const bool isCommonEvent = location.commonEvent >= 0;
    auto script = CompileWithScratch(game, commands, location.commonEvent, &errors);
    if (!game.run.start.testPlay) return script;
    constexpr size_t shown = 10;
    std::string lines;
    for (const ScriptError& error : std::span(errors).first(std::min(shown, errors.size()))) {
        location.line = error.line;
        if (!lines.empty()) lines += '\n';
        lines += DescribeLocation(location) + ": " + error.what;
    }
    // A map event has several command lists, so they are identified by their errors.
    const std::string key =
        isCommonEvent ? std::to_string(location.commonEvent) : std::to_string(location.map) + " " + lines;
    std::string& reported = game.run.reportedErrors[key];
    if (std::exchange(reported, lines) != lines && !lines.empty())
        ShowErrorBox(Localize("[Script: Error for Test Play only]"), lines);
    return script;
}

}  // namespace

Scripts::~Scripts() {
    for (const int field : textFields) library::DeleteTextInput(field);
}

void RestartScripts(Game& game) {
    game.now.scripts->main.Clear(game);
    game.now.scripts->reserved.clear();  // these events may no longer exist
    CollectParallelEvents(game);
}

void CallArguments::Store(Game& game) const {
    const Variables variables(game);
    VariableId number = CommonSelfId(commonEvent, 0), text = CommonSelfId(commonEvent, FirstCommonText);
    for (const int value : numbers) variables.Put(number++, value);
    for (const std::string& value : texts) variables.Put(text++, value);
}

std::shared_ptr<const Script> FindScript(Game& game, const CommandList& commands, const ScriptLocation& location) {
    const int commonEvent = location.commonEvent;
    if (commonEvent >= 0) {
        const auto& events = game.data.commonEvents;
        if (size_t(commonEvent) < events.size() && events[size_t(commonEvent)].commands == commands)
            return (*game.now.scripts->commonScripts)[size_t(commonEvent)];
        return CompileWithScratch(game, commands, commonEvent);  // an outdated command list that is still running
    }
    auto& pages = game.now.scripts->pages;
    const auto found = pages.find(commands.get());
    if (found != pages.end() && found->second->layoutVersion == game.state.variables.layoutVersion)
        return found->second;
    if (pages.size() >= game.now.scripts->pageLimit) {
        std::erase_if(pages, [](const auto& page) { return page.second->commands.use_count() == 1; });
        game.now.scripts->pageLimit = std::max<size_t>(64, pages.size() * 2);
    }
    return pages[commands.get()] = CompileAndReport(game, commands, location);
}

void CompileCommonEvents(Game& game) {
    const CommonEventList& events = game.data.commonEvents;
    game.state.variables.Fit(game.data, game.now.system);
    game.state.variables.layoutVersion = ++game.now.scripts->lastLayoutVersion;
    CommonScripts compiled;
    game.now.scripts->automatic.clear();
    for (int id = 0; id < int(events.size()); ++id) {
        compiled.push_back(CompileAndReport(game, events[size_t(id)].commands, {-1, -1, id, 0}));
        if (events[size_t(id)].start.GetCommonEventTrigger() == StartCondition::Automatic)
            game.now.scripts->automatic.push_back(id);
    }
    game.now.scripts->commonScripts = std::make_shared<const CommonScripts>(std::move(compiled));
}

}  // namespace varn
