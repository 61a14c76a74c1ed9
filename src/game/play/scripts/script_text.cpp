#include "game/play/scripts/script_text.h"

#include "game/data/tokens.h"
#include "game/play/scripts/text_codes.h"
#include "game/state/game.h"
#include "library/core/text.h"

namespace varn {

void TruncateText(std::string& text) {
    if (text.size() <= limits::ScriptText) return;
    size_t size = limits::ScriptText;
    while (size && (text[size] & 0xC0) == 0x80) --size;
    text.resize(size);
}

ScriptText ParseText(std::string_view source) {
    ScriptText text;
    std::string_view rest = source;
    for (size_t at; (at = rest.find_first_of("\\<\r\x01")) != rest.npos;) {
        const auto code = FindVariableCode(rest.substr(at));
        if (!code) return {.kind = ScriptText::General, .rest = std::string(source)};
        text.pieces.push_back({std::string(rest.substr(0, at)), code->value, code->id});
        rest.remove_prefix(at + code->size);
    }
    text.rest = rest;
    if (text.pieces.empty()) return text;
    const ScriptText::Piece& first = text.pieces[0];
    const bool alone = text.pieces.size() == 1 && first.before.empty() && rest.empty();
    text.kind = alone && first.value == TextValue::Text && DecodeVariableId(first.id).kind == VariableAddress::Text
                    ? ScriptText::Variable
                    : ScriptText::Pieces;
    if (text.kind == ScriptText::Variable) text.variable = size_t(first.id - TextIds);
    return text;
}

bool IsUtf8(std::string_view text) {
    for (size_t at = 0; at < text.size();) {
        const size_t start = at;
        if (library::ReadCharCode(text, at) == library::ReplacementCharacter && text.substr(start, 3) != "\xEF\xBF\xBD")
            return false;
    }
    return true;
}

static EscapeContext ContextOf(const Interpreter::Call& call) {
    return {.event = call.eventId, .commonEvent = call.script->commonEvent, .map = call.mapId};
}

std::string_view BuildText(Game& game, const Interpreter::Call& call, const ScriptText& text, std::string& buffer) {
    const EscapeContext context = ContextOf(call);
    switch (text.kind) {
        case ScriptText::Constant: return text.rest;
        case ScriptText::Variable: {
            const auto& texts = game.state.variables.texts;
            return text.variable < texts.size() ? std::string_view(texts[text.variable]) : std::string_view();
        }
        case ScriptText::Pieces:
            buffer.clear();
            for (const ScriptText::Piece& piece : text.pieces) {
                buffer += piece.before;
                AppendValue(game, context, piece.value, piece.id, buffer);
            }
            buffer += text.rest;
            return buffer;
        case ScriptText::General: break;
    }
    buffer = ExpandEscapeCodes(game, text.rest, context);
    return buffer;
}

std::string ExpandText(Game& game, const Interpreter::Call& call, std::string_view text, bool substitutionsOnly) {
    EscapeContext context = ContextOf(call);
    context.substitutionsOnly = substitutionsOnly;
    const std::string expanded = ExpandEscapeCodes(game, text, context);
    return substitutionsOnly ? RestoreEscapeCodes(expanded) : expanded;
}

std::string ExpandMessage(Game& game, const Interpreter::Call& call, std::string_view text) {
    EscapeContext context = ContextOf(call);
    context.message = true;
    return ExpandEscapeCodes(game, text, context);
}

}  // namespace varn
