#include "play/scripts/script_text.h"

#include <charconv>

#include "core/text.h"
#include "data/tokens.h"
#include "play/scripts/text_codes.h"
#include "play/scripts/variables.h"
#include "state/game.h"

namespace varn {
namespace {

void AppendNumber(std::string& text, int number) {
    char digits[12];
    text.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
}

void AppendValue(Game& game, const Interpreter::Call& call, const ScriptText::Piece& piece, std::string& text) {
    const Variables variables(game);
    switch (piece.value) {
        case ScriptText::Number: return AppendNumber(text, variables.Number(piece.id));
        case ScriptText::Text: text += variables.Text(piece.id); return;
        case ScriptText::EventSelf:
            return AppendNumber(text, variables.OfMap(call.mapId).Number(EventSelfId(call.eventId, piece.id)));
        case ScriptText::CommonSelf: {
            const VariableId id = CommonSelfIds + call.commonEventId * 100 + piece.id;
            if (IsCommonText(piece.id))
                text += variables.Text(id);
            else
                AppendNumber(text, variables.Number(id));
        }
    }
}

}  // namespace

void CutLongText(std::string& text) {
    if (text.size() <= limits::ScriptText) return;
    size_t size = limits::ScriptText;
    while (size && (text[size] & 0xC0) == 0x80) --size;
    text.resize(size);
}

ScriptText CutText(std::string_view source) {
    struct Code {
        std::string_view head;
        ScriptText::Value value;
        int first;  // id of number 0
    };
    static constexpr Code codes[] = {
        {"\\v[", ScriptText::Number, VariableIds},
        {"\\s[", ScriptText::Text, TextIds},
        {"\\self[", ScriptText::EventSelf, 0},
        {"\\cself[", ScriptText::CommonSelf, 0},
        {"\\sys[", ScriptText::Number, SystemVariableIds},
        {"\\sysS[", ScriptText::Text, SystemTextIds},
    };
    const auto general = [source] { return ScriptText{.kind = ScriptText::General, .rest = std::string(source)}; };

    ScriptText text;
    std::string_view rest = source;
    for (size_t at; (at = rest.find_first_of("\\<\r\x01")) != rest.npos;) {
        if (rest[at] != '\\') return general();
        const std::string_view code = rest.substr(at);
        ScriptText::Piece piece{std::string(rest.substr(0, at))};
        size_t digits = 0;
        if (code.size() > 4 && code.starts_with("\\v") && code[2] >= '1' && code[2] <= '9' && code[3] == '[') {
            piece.id = VariableIds + (code[2] - '0') * 100000;  // a spare set
            digits = 4;
        } else {
            const auto known = std::ranges::find_if(codes, [&](const Code& c) { return code.starts_with(c.head); });
            if (known == std::end(codes)) return general();
            piece.value = known->value;
            piece.id = known->first;
            digits = known->head.size();
        }
        const size_t close = code.find(']');
        if (close == code.npos || close == digits || close > digits + 5) return general();
        int number = 0;
        const auto [end, error] = std::from_chars(code.data() + digits, code.data() + close, number);
        if (error != std::errc() || end != code.data() + close || number < 0) return general();
        piece.id += number;
        text.pieces.push_back(std::move(piece));
        rest = code.substr(close + 1);
    }
    text.rest = rest;
    if (text.pieces.empty()) return text;
    const ScriptText::Piece& first = text.pieces[0];
    const bool alone = text.pieces.size() == 1 && first.before.empty() && rest.empty();
    text.kind = alone && FindPlace(first.id).kind == Place::Text && first.value == ScriptText::Text
                    ? ScriptText::Variable
                    : ScriptText::Pieces;
    text.variable = first.id - TextIds;
    return text;
}

bool IsUtf8(std::string_view text) {
    for (size_t at = 0; at < text.size();) {
        const size_t start = at;
        if (library::ReadCharCode(text, at) == 0xFFFD && text.substr(start, 3) != "\xEF\xBF\xBD") return false;
    }
    return true;
}

std::string_view BuildText(Game& game, const Interpreter::Call& call, const ScriptText& text, std::string& buffer) {
    switch (text.kind) {
        case ScriptText::Constant: return text.rest;
        case ScriptText::Variable: return ReadInPlace(game.state.variables, text);
        case ScriptText::Pieces:
            buffer.clear();
            for (const ScriptText::Piece& piece : text.pieces) {
                buffer += piece.before;
                AppendValue(game, call, piece, buffer);
            }
            buffer += text.rest;
            return buffer;
        case ScriptText::General: break;
    }
    buffer = ExpandText(game, call, text.rest);
    return buffer;
}

std::string ExpandText(Game& game, const Interpreter::Call& call, std::string_view text, bool name) {
    const std::string expanded = ExpandEscapeCodes(
        game, text,
        {.event = call.eventId, .commonEvent = call.commonEventId, .map = call.mapId, .valueCodesOnly = name});
    return name ? RestoreEscapeCodes(expanded) : expanded;
}

std::string ExpandMessage(Game& game, const Interpreter::Call& call, std::string_view text) {
    return ExpandEscapeCodes(
        game, text, {.event = call.eventId, .commonEvent = call.commonEventId, .map = call.mapId, .message = true});
}

void PutText(std::string& to, TextPlacement placement, std::string_view text) {
    switch (placement) {
        case TextPlacement::Replace: to.assign(text); break;
        case TextPlacement::Append: to.append(text); break;
        case TextPlacement::InFront: to.insert(0, text); break;
    }
    if (to.size() > limits::ScriptText) CutLongText(to);
}

}  // namespace varn
