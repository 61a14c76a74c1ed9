#include "game/play/scripts/text_budget.h"

#include <algorithm>
#include <variant>

#include "game/data/limits.h"
#include "game/play/scripts/scripts.h"
#include "game/presentation/pictures.h"
#include "game/state/game.h"
#include "game/state/report.h"

namespace varn {
namespace {

size_t BytesOf(const auto& texts) {
    size_t bytes = 0;
    for (const std::string& text : texts) bytes += text.size();
    return bytes;
}

size_t BytesOf(const Database& database) {
    size_t bytes = 0;
    for (const auto& table : database.tables)
        for (const Entry& entry : table->entries) bytes += BytesOf(entry.texts);
    return bytes;
}

size_t BytesOf(const SavedGame& state) {
    size_t bytes = BytesOf(state.variables.texts) + BytesOf(state.changeable);
    for (const auto& texts : state.variables.commonTexts) bytes += BytesOf(texts);
    for (const PictureRecord& picture : state.pictures->pictures) bytes += TextBytesOf(picture);
    return bytes;
}

size_t CountAllBytes(const Game& game) {
    size_t bytes = BytesOf(game.state) + BytesOf(game.now.user) + BytesOf(game.now.system);
    for (const CallArguments& arguments : game.now.scripts->reserved) bytes += BytesOf(arguments.texts);
    for (const auto& [path, saved] : game.now.saves)
        if (saved) bytes += BytesOf(*saved);
    return bytes;
}

}  // namespace

size_t TextBytesOf(const PictureRecord& picture) {
    size_t bytes = picture.fileName.size() + (picture.text ? picture.text->Text().size() : 0);
    for (const auto& delayed : picture.delayed)
        if (const auto* show = std::get_if<PictureShow>(&delayed.command)) bytes += show->source.size();
    return bytes;
}

bool RecountAndReserve(Game& game, size_t bytes) {
    size_t& budget = game.now.scripts->textBudget;
    budget = limits::AllTexts - std::min(CountAllBytes(game), limits::AllTexts);
    if (bytes <= budget) return ReserveTextBytes(game, bytes);
    Report(game, "The total size of all strings would exceed %d MB. The following command's string was not stored.",
           limits::AllTexts >> 20);
    return false;
}

}  // namespace varn
