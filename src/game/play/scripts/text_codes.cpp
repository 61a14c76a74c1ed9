#include "game/play/scripts/text_codes.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <utility>
#include <vector>

#include "game/data/limits.h"
#include "game/data/text.h"
#include "game/data/tokens.h"
#include "game/play/scripts/variables.h"
#include "game/presentation/pictures.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/core/text.h"

namespace varn {
namespace {

struct TextCode {
    std::string_view text;  // as authors write it; "?" matches a digit from 1 to 9, and an argument follows a "["
    Text unclosed;          // the error to report if its "]" is missing

    TextValue value = TextValue::None;  // the value that replaces the code; None means a token
    int first = 0;                      // id of variable 0, or the kind of database

    TokenForm form = {};
    int low = 0, high = 0;  // range of the token's argument; a `high` of 0 means the screen width

    bool HasArgument() const { return value != TextValue::None || form.digits; }
};

// Builds the error message for a missing "]", which is different for each code.
consteval Text Unclosed(std::string_view code) {
    std::array<char, 100> text{};
    auto end = text.begin();
    for (const std::string_view part : {std::string_view("ERROR: Missing ] after "), code})
        end = std::ranges::copy(part, end).out;
    return Text(text.data());
}

consteval TextCode Substitution(std::string_view text, std::string_view name, TextValue value, int first = 0) {
    return {text, Unclosed(name), value, first};
}
consteval TextCode Number(Token token, std::string_view name, int low, int high) {
    const TokenForm& form = FormOf(token);
    return {form.code, Unclosed(name), TextValue::None, 0, form, low, high};
}
consteval TextCode Plain(Token token) { return {FormOf(token).code, {}, TextValue::None, 0, FormOf(token)}; }

constexpr TextCode Codes[] = {
    {"\\v[", "ERROR: Cannot find \\v[ of ]", TextValue::Number, VariableIds},
    Substitution("\\v?[", "\\v?", TextValue::Number, VariableIds),
    Substitution("\\s[", "\\s", TextValue::Text, TextIds),
    Substitution("\\self[", "\\self", TextValue::EventSelf),
    Substitution("\\cself[", "\\cself", TextValue::CommonSelf),
    Substitution("\\sys[", "\\sys", TextValue::Number, SystemVariableIds),
    Substitution("\\sysS[", "\\sysS", TextValue::Text, SystemTextIds),
    Substitution("\\udb[", "\\?db", TextValue::Cell, Database::User),
    Substitution("\\cdb[", "\\?db", TextValue::Cell, Database::Changeable),
    Substitution("\\sdb[", "\\?db", TextValue::Cell, Database::System),
    Substitution("\\pic[", "\\pic[", TextValue::PictureText),

    Plain(Token::Backslash),
    Number(Token::Color, "\\c", 0, 9999),
    Number(Token::FontSize, "\\f", 2, 999),
    Number(Token::LineHeight, "\\m", 1, 0),
    Plain(Token::OutlineOn),
    Plain(Token::OutlineOff),
    Number(Token::LetterSpacing, "\\-", -100, 100),
    Plain(Token::Ruby),
    Plain(Token::InstantOff),
    Number(Token::Speed, "\\sp", 0, 60000),
    Plain(Token::ShortWait),
    Plain(Token::KeyWait),
    Plain(Token::AutoClose),
    Number(Token::Face, "\\font", 0, 3),
    Number(Token::LineSpacing, "\\space", -1000, 1000),
    Plain(Token::Left),
    Plain(Token::Centre),
    Plain(Token::Right),
    Number(Token::Icon, "\\i", 0, 9999),
    Plain(Token::Image),
    Number(Token::MoveX, "\\mx", -MaxTextPosition, MaxTextPosition),
    Number(Token::MoveY, "\\my", -MaxTextPosition, MaxTextPosition),
    Plain(Token::SmoothOn),
    Plain(Token::SmoothOff),
    Number(Token::PositionX, "\\ax", -MaxTextPosition, MaxTextPosition),
    Number(Token::PositionY, "\\ay", -MaxTextPosition, MaxTextPosition),
    Number(Token::SharpIcon, "\\i", 0, 9999),
    Plain(Token::InstantOn),
    Number(Token::OutlineColor, "\\cE[", -1, 9999),
    Plain(Token::SharpImage),
    Number(Token::OutlineWidth, "\\wE[", 1, 5),
    Number(Token::ShadowColor, "\\cS[", -1, 9999),
    Number(Token::IconSize, "\\isize[", 0, 999),
    Number(Token::LineStart, "\\bx[", -MaxTextPosition, MaxTextPosition),
    Number(Token::FontSizeChange, "\\f+[", -MaxTextPosition, MaxTextPosition),
    Plain(Token::ShadowOn),
    Plain(Token::ShadowOff),
};
// Special cases outside the table: a backslash that starts no code is displayed, and carriage returns are removed.
constexpr TextCode LoneBackslash = {.text = "\\", .form = FormOf(Token::Backslash)};
constexpr TextCode CarriageReturn = {.text = "\r"};

bool StartsWith(std::string_view text, const TextCode& code) {
    if (text.size() < code.text.size()) return false;
    for (size_t i = 0; i < code.text.size(); ++i)
        if (code.text[i] == '?' ? text[i] < '1' || text[i] > '9' : text[i] != code.text[i]) return false;
    return true;
}

const TextCode* FindCode(std::string_view text) {
    const auto found = std::ranges::find_if(Codes, [text](const TextCode& code) { return StartsWith(text, code); });
    if (found != std::end(Codes)) {
        const bool unfinished = text.size() == found->text.size() && (found->text == "\\v[" || found->text == "\\pic[");
        return unfinished ? nullptr : found;
    }
    if (text[0] != '\\') return nullptr;
    // If some code starts with the same letter, as with "\a", the backslash is left unchanged.
    const bool startsAnyCode = text.size() > 1 && std::ranges::any_of(Codes, [text](const TextCode& code) {
                                   return code.text[0] == '\\' && code.text[1] == text[1];
                               });
    return startsAnyCode ? nullptr : &LoneBackslash;
}

// Returns the id to pass to AppendValue. `set` is the code's third character, which selects the spare set in "\v1[".
int VariableOf(const TextCode& code, int number, char set) {
    const int64_t id = int64_t{code.first} + number;
    return Saturate(code.text == "\\v?[" ? id + (set - '0') * IdsPerSet : id);
}

struct FoundCode {
    size_t position;
    const TextCode* code;
};

std::vector<FoundCode> FindEscapeCodes(std::string_view text, bool substitutionsOnly) {
    std::vector<FoundCode> found;
    for (size_t at = 0; (at = text.find_first_of("\\<\r\x01", at)) != text.npos;) {
        if (text[at] == TokenMark) {
            at += TokenSize(text, at);
            continue;
        }
        const TextCode* code = text[at] == '\r' ? &CarriageReturn : FindCode(text.substr(at));
        const bool inNames = code && code->value != TextValue::None && code->value != TextValue::PictureText;
        if (inNames || (code && !substitutionsOnly)) found.push_back({at, code});
        at += code ? code->text.size() : 1;
    }
    return found;
}

// A string that grows at the front, because codes are expanded from last to first.
class PrependBuffer {
public:
    std::string_view View() const { return std::string_view(buffer).substr(start); }
    void RemovePrefix(size_t count) { start += count; }
    void Prepend(std::string_view text) {
        if (text.size() > start) {
            const size_t growth = text.size() + View().size() + 64;
            buffer.insert(0, growth, '\0');
            start += growth;
        }
        start -= text.size();
        text.copy(buffer.data() + start, text.size());
    }

private:
    std::string buffer;
    size_t start = 0;
};

class Expander {
public:
    Expander(Game& game, const EscapeContext& context) : game(game), context(context) {}

    std::string Expand(std::string text) {
        insertedTexts = false;
        text = ExpandOnce(text);
        return insertedTexts ? ExpandOnce(text) : text;  // strings from a database may contain codes themselves
    }

private:
    std::string ExpandOnce(std::string_view text) {
        const std::vector<FoundCode> codes = FindEscapeCodes(text, context.substitutionsOnly);
        if (codes.empty()) return std::string(text);
        PrependBuffer result;
        // Expand from last to first, because a code can appear in the argument of another.
        for (size_t i = codes.size(), end = text.size(); i-- > 0; end = codes[i].position) {
            result.Prepend(text.substr(codes[i].position, end - codes[i].position));
            Replace(*codes[i].code, result);
        }
        result.Prepend(text.substr(0, codes[0].position));
        return std::string(result.View());
    }

    // Expands the code at the start of `text`.
    void Replace(const TextCode& code, PrependBuffer& text) {
        if (!code.HasArgument()) {
            text.RemovePrefix(code.text.size());
            if (&code != &CarriageReturn) text.Prepend(MakeToken(code.form, 0));
            return;
        }
        const size_t open = code.text.size();
        size_t close = text.View().find(']');
        if (close == std::string_view::npos) {
            Report(game, code.unclosed);
            if (code.value == TextValue::Cell) return;
            close = 1;  // the rest of the code is kept as plain text
        }
        const std::string argument(text.View().substr(open, close < open ? std::string_view::npos : close - open));
        std::string result;
        if (code.value != TextValue::None) {
            result = GetValue(code, argument, text.View()[2]);
        } else {
            int number = ReadNumber(argument);
            if (!CheckNumber(code, number)) close = 1;
            result = MakeToken(code.form, number);
        }
        text.RemovePrefix(close + 1);
        text.Prepend(result);
    }

    // Clamps the number to the code's range. Returns false if the invalid code should stay visible to the author.
    bool CheckNumber(const TextCode& code, int& number) const {
        const int high = code.high ? code.high : std::max(1, game.run.start.screenWidth);
        const int given = std::exchange(number, std::clamp(number, code.low, high));
        if (code.form.token == Token::Speed && given <= 0) number = DefaultSpeed;
        if (code.form.token == Token::Color && given > high) {
            ReportLines(game, Localize("ERROR: \\c of [] can only be taken equal or under 9999"),
                        Localize("Specified color > %d", given));
            return false;
        }
        if (code.form.token == Token::Face && given != number)
            Report(game, "ERROR: The value of \\font[ ] is outside the range 0-3");
        if (code.form.token == Token::LetterSpacing && given != number && game.run.start.testPlay)
            ReportLines(game, Localize("ERROR: The value of \\- is outside the range -100 to 100"),
                        std::to_string(given));
        return true;
    }

    std::string GetValue(const TextCode& code, std::string_view argument, char set) {
        if (code.value == TextValue::Cell) return GetCell(Database::Kind(code.first), argument);
        const int number = ReadNumber(argument);
        if (code.value == TextValue::PictureText) return GetPictureText(game, number);
        std::string value;
        AppendValue(game, context, code.value, VariableOf(code, number, set), value);
        return value;
    }

    // Returns the name of a "type" or "type:entry", or the value of a "type:entry:field".
    std::string GetCell(Database::Kind kind, std::string_view argument) {
        const Database& database = *FindDatabase(game, kind);
        int numbers[3] = {}, count = 0;
        for (bool more = true; more && count < 3;) {
            const size_t colon = argument.find(':');
            numbers[count++] = ReadNumber(argument.substr(0, colon));
            more = colon != argument.npos;
            if (more) argument.remove_prefix(colon + 1);
        }
        const auto [type, entry, field] = numbers;
        if (count == 1) return GetTableName(database, type);
        if (count == 3 && !Exists(database, {type, entry, field})) {
            ReportMissingCell(game, database, {type, entry, field});
            return database[type].IsText(field) ? "<<ERROR>>" : "0";
        }
        if (count == 3 && !database[type].IsText(field))
            return std::to_string(GetNumber(database, {type, entry, field}));
        insertedTexts = true;
        return count == 2 ? GetEntryName(GetNameDatabases(game), database, type, entry)
                          : GetText(database, {type, entry, field});
    }

    Game& game;
    const EscapeContext& context;
    bool insertedTexts = false;
};

// A first line such as "@5" sets the face number and is removed from the message.
void TakeFaceLine(Game& game, std::string_view& text) {
    if (!text.starts_with('@')) return;
    const size_t end = text.find('\n');
    if (end == text.npos) {
        text = {};
        return;
    }
    int face = 0;
    if (end <= 10)
        face = ReadNumber(text.substr(1, end - 1));
    else
        Report(game, "The @ may be followed by characters other than digits");
    Variables(game).Put(system_id::FaceNumber, face);
    text.remove_prefix(end + 1);
}

void AppendNumber(std::string& text, int number) {
    char digits[12];
    text.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
}

}  // namespace

void AppendValue(Game& game, const EscapeContext& context, TextValue value, int id, std::string& text) {
    const Variables variables(game);
    switch (value) {
        case TextValue::Number: return AppendNumber(text, variables.Number(id));
        case TextValue::Text: text += variables.Text(id); return;
        case TextValue::EventSelf:
            return AppendNumber(text, variables.OfMap(context.map).Number(EventSelfId(context.event, id)));
        case TextValue::CommonSelf: {
            const VariableId self = CommonSelfId(context.commonEvent, id);
            if (IsCommonText(id))
                text += variables.Text(self);
            else
                AppendNumber(text, variables.Number(self));
            return;
        }
        default: return;
    }
}

std::optional<VariableCode> FindVariableCode(std::string_view text) {
    const TextCode* code = FindCode(text);
    if (!code || code->value < TextValue::Number || code->value > TextValue::CommonSelf) return {};
    constexpr size_t maxDigits = 5;
    const size_t open = code->text.size(), close = text.find(']', open);
    if (close == text.npos || close == open || close > open + maxDigits) return {};
    int number = 0;
    const auto [end, error] = std::from_chars(text.data() + open, text.data() + close, number);
    if (error != std::errc() || end != text.data() + close || number < 0) return {};
    return VariableCode{code->value, VariableOf(*code, number, text[2]), close + 1};
}

std::string ExpandEscapeCodes(Game& game, std::string_view text, const EscapeContext& context) {
    Expander expander(game, context);
    if (!context.message) return expander.Expand(std::string(text));
    TakeFaceLine(game, text);
    const SystemState& system = game.state.system;
    return expander.Expand(system.messagePrefix + std::string(text) + system.messageSuffix);
}

}  // namespace varn
