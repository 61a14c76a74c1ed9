// Commands for saved games.
#include "game/play/saves.h"
#include "game/data/paths.h"
#include "game/play/commands/files.h"
#include "game/play/commands/values.h"
#include "game/play/game_files.h"
#include "game/play/scripts/command_run.h"
#include "platform/files.h"

namespace varn {
namespace {

// Returns the name that a save command specifies. Reports an error and returns "" if the name is not allowed.
std::string SaveName(const CommandRun& run, int slot) {
    std::string name = run.Text(0);
    if (name.empty()) return "Save/SaveData";
    // File lookup falls back to the name without its trailing spaces and dots. If that is the file found, use its name,
    // so that the save is cached and written under one name only. Slots other than 0 always end in ".sav".
    if (const size_t length = platform::TrimPathEnd(name).size(); slot == 0 && length < name.size()) {
        AwaitGameFile(run.game, name);
        const auto file = GameFolder().Find(name);
        if (file && !file->isFolder && !file->name.ends_with(name.back())) name.resize(length);
    }
    return MayUseFile(run.game, name, true) ? name : std::string();
}

}  // namespace

static void Save(CommandRun& run) {
    const auto [slot, ok] = run.Ints<2>();
    const std::string name = SaveName(run, slot);
    run.Store(ok, !name.empty() && WriteSaveFile(run.game, slot, name));
}

// Takes effect after this frame's scripts. A successful load ends all scripts, so the script continues only on failure.
static void Load(CommandRun& run) {
    const auto [slot, replay, ok] = run.Ints<3>();
    const std::string name = SaveName(run, slot);
    if (!name.empty()) run.game.now.loadRequests.push_back({slot, name, replay != 0});
    run.Wait(WaitFor::FailedLoad, ok);
}

// Variables of the running script have no meaning in a save: they read as 0 or "", and nothing is written.
static void ReadSave(CommandRun& run) {
    const auto [slot, variable, to] = run.Ints<3>();
    const std::string name = SaveName(run, slot);
    if (!to || name.empty()) return;
    Game& game = run.game;
    SavedGame* save = IsOwnVariable(variable) ? nullptr : FindSave(game, slot, name);
    const Variables saved = save ? Variables(game, *save) : Variables(game);
    if (!saved.HoldsText(variable))
        StoreText(game, to, std::to_string(save ? saved.Number(variable) : 0));
    else if (slot < 0)
        StoreText(game, to, Localize("ERROR: Attempted to read a negative save number"));
    else
        StoreText(game, to, save ? saved.Text(variable) : std::string());
}

static void WriteSave(CommandRun& run) {
    const auto [slot, variable, value] = run.Ints<3>();
    const std::string name = SaveName(run, slot), text = run.Text(1);
    if (name.empty() || IsOwnVariable(variable)) return;
    ChangeSave(run.game, slot, name, [&](SavedGame& save) {
        const Variables variables(run.game, save);
        if (variables.HoldsText(variable))
            variables.Put(variable, text);
        else
            variables.Put(variable, value);
    });
}

constinit const CommandInfo SaveRows[] = {
    {Code::Save, "Save", "v slot=0, d ok=0", "P name", '-', Save},
    {Code::Load, "Load", "v slot=0, n replay=0, d ok=0", "P name", 'F', Load},
    {Code::ReadSave, "ReadSave", "v slot, n variable, d to", "P name", '-', ReadSave},
    {Code::WriteSave, "WriteSave", "v slot, n variable, v value", "P name, T text", '-', WriteSave},
};
constinit const std::span<const CommandInfo> SaveCommands = SaveRows;

}  // namespace varn
