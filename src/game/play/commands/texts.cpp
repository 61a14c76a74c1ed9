#include <algorithm>
#include <charconv>

#include "game/data/text.h"
#include "game/data/tokens.h"
#include "game/play/commands/values.h"
#include "game/play/scripts/command_run.h"
#include "game/play/scripts/script_text.h"

namespace varn {
namespace {

// Splits a string into characters. Each UTF-8 sequence and each formatting code is one character.
class TextCharacters {
public:
    explicit TextCharacters(std::string_view text) : text(text) {
        starts.reserve(text.size() + 1);
        for (size_t at = 0; at < text.size(); at += Size(at)) starts.push_back(at);
        starts.push_back(text.size());
    }
    bool Valid() const { return valid; }
    int Count() const { return int(starts.size()) - 1; }
    size_t ByteOffset(int64_t character) const { return starts[size_t(std::clamp<int64_t>(character, 0, Count()))]; }
    std::string_view Part(int64_t from, int64_t count) const {  // a negative count means the rest
        const size_t begin = ByteOffset(from);
        const size_t end = count < 0 ? text.size() : ByteOffset(std::max<int64_t>(from, 0) + count);
        return text.substr(begin, end - begin);
    }
    int IndexAt(size_t byte) const { return int(std::ranges::lower_bound(starts, byte) - starts.begin()); }

private:
    std::string_view text;
    std::vector<size_t> starts;
    bool valid = true;

    size_t Size(size_t at) {
        if (text[at] == TokenMark) return TokenSize(text, at);
        size_t next = at;
        if (library::ReadCharCode(text, next) == library::ReplacementCharacter && text.substr(at, 3) != "\xEF\xBF\xBD")
            valid = false;
        return std::max<size_t>(next - at, 1);
    }
};

// Returns the byte offset of `needle`, searching from the character boundary `from`. Never matches inside a formatting
// code.
size_t Find(std::string_view text, std::string_view needle, size_t from = 0) {
    for (size_t at; (at = text.find(needle, from)) != text.npos;) {
        // The next code may be megabytes away, so look only for codes before the match.
        const std::string_view before = text.substr(0, at);
        for (size_t token; (token = before.find(TokenMark, from)) != before.npos;)
            from = token + TokenSize(text, token);
        if (from <= at) return at;
    }
    return text.npos;
}

std::string Replaced(std::string_view text, std::string_view needle, std::string_view replacement) {
    std::string result;
    for (size_t at; (at = Find(text, needle)) != text.npos; text.remove_prefix(at + needle.size()))
        result.append(text.substr(0, at)).append(replacement);
    return result.append(text);
}

// Splits a string at each separator. An empty separator splits at line breaks.
std::vector<std::string_view> Parts(std::string_view text, std::string_view separator) {
    if (separator.empty()) return Lines(text);
    std::vector<std::string_view> parts;
    for (size_t at; (at = Find(text, separator)) != text.npos; text.remove_prefix(at + separator.size()))
        parts.push_back(text.substr(0, at));
    parts.push_back(text);
    return parts;
}
std::string_view PartAt(const std::vector<std::string_view>& parts, int index) {
    return index >= 0 && size_t(index) < parts.size() ? parts[size_t(index)] : std::string_view();
}

std::string Repeated(std::string_view text, int64_t times) {
    std::string result;
    if (text.empty() || times <= 0) return result;
    times = std::min<int64_t>(times, int64_t(limits::ScriptText / text.size()) + 1);
    result.reserve(text.size() * size_t(times));
    for (; times > 0; --times) result += text;
    TruncateText(result);
    return result;
}

// Returns `length` characters of padding, made by repeating `fill`.
std::string Padding(std::string_view fill, int64_t length) {
    if (fill.empty() || length <= 0) return {};
    const int count = TextCharacters(fill).Count();
    const std::string text = Repeated(fill, length / count + 1);
    return std::string(TextCharacters(text).Part(0, length));
}

std::string Trimmed(std::string_view text) {
    constexpr std::string_view blanks[] = {" ", "\t", "\r", "\n", "\xE3\x80\x80"};  // the last is the full-width space
    size_t tokensEnd = 0;
    for (size_t at; (at = text.find(TokenMark, tokensEnd)) != text.npos;) tokensEnd = at + TokenSize(text, at);
    const auto trim = [&](auto ends, auto remove) {
        for (bool again = true; again;) {
            again = false;
            for (const std::string_view blank : blanks)
                if (ends(blank)) remove(blank.size()), again = true;
        }
    };
    trim([&](auto blank) { return text.size() > tokensEnd && text.ends_with(blank); },
         [&](size_t size) { text.remove_suffix(size); });
    trim([&](auto blank) { return text.starts_with(blank); }, [&](size_t size) { text.remove_prefix(size); });
    return std::string(text);
}

std::string ChangeCase(std::string text, char first, char last) {  // flips the case of letters `first` to `last`
    for (size_t at = 0; at < text.size(); ++at)
        if (text[at] == TokenMark)
            at += TokenSize(text, at) - 1;
        else if (text[at] >= first && text[at] <= last)
            text[at] ^= ' ';
    return text;
}

std::string ZeroPadded(int64_t number, int64_t digits) {
    std::string text = std::to_string(std::abs(number));
    const int64_t missing = std::min<int64_t>(digits - int64_t(text.size()), limits::ScriptText);
    if (missing > 0) text.insert(0, size_t(missing), '0');
    return number < 0 ? "-" + text : text;
}

std::string WithThousandsSeparators(int64_t number) {
    std::string text = std::to_string(std::abs(number));
    for (int at = int(text.size()) - 3; at > 0; at -= 3) text.insert(size_t(at), 1, ',');
    return number < 0 ? "-" + text : text;
}

std::string PercentEncoded(std::string_view text) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string result;
    for (const char letter : text) {
        const uint8_t byte = uint8_t(letter);
        const bool plain = (byte >= '0' && byte <= '9') || ((byte | 32) >= 'a' && (byte | 32) <= 'z');
        if (plain || std::string_view("-_.~").find(letter) != std::string_view::npos)
            result += letter;
        else
            result += {'%', digits[byte >> 4], digits[byte & 15]};
    }
    return result;
}

std::string SortedLines(std::string_view text) {
    auto lines = Lines(text);
    std::ranges::sort(lines);
    std::string result;
    for (const std::string_view line : lines) result.append(result.empty() ? "" : "\n").append(line);
    return result;
}

int HexadecimalNumber(std::string_view text) {
    text = text.substr(std::min(text.find_first_not_of(" \t"), text.size()));
    if (text.starts_with("0x") || text.starts_with("0X")) text.remove_prefix(2);
    uint32_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, 16);
    return error == std::errc::result_out_of_range ? std::numeric_limits<int>::max()
                                                   : int(std::min<uint32_t>(number, std::numeric_limits<int>::max()));
}

}  // namespace

static void SetText(CommandRun& run) {
    const auto [to, assign] = run.Ints<2>();
    const std::string text = run.Text(0);
    if (to) AssignText(run.game, to, assign, text);
}

static void EditText(CommandRun& run) {
    enum What {
        Copy,
        Part,
        Line,
        Replace,
        BeforeFirst,
        AfterFirst,
        SplitPart,
        Trim,
        Upper,
        Lower,
        PadStart,
        PadEnd,
        Repeat,
        ZeroPad,
        SeparateThousands,
        Strip,
        SpellOut,
        EncodeBase64,
        DecodeBase64,
        PercentEncode,
        Insert,
        Remove,
        Sort,
        Expand
    };
    const auto [to, what, a, b] = run.Ints<4>();
    const std::string text = run.Text(0), s = run.Text(1), t = run.Text(2);
    const TextCharacters characters(text);
    if (!characters.Valid()) {
        Report(run.game,
               "[String manipulation] Processing failed. The character encoding used to read the file may be different "
               "(Internal processing is UTF-8).");
        return;
    }
    const size_t found = s.empty() ? text.npos : Find(text, s);
    std::string result;
    switch (what) {
        case Part: result = characters.Part(a, b); break;
        case Line: result = PartAt(Lines(text), a); break;
        case Replace: result = s.empty() ? text : Replaced(text, s, t); break;
        case BeforeFirst: result = text.substr(0, found); break;
        case AfterFirst: result = found == text.npos ? "" : text.substr(found + s.size()); break;
        case SplitPart: result = PartAt(Parts(text, s), a); break;
        case Trim: result = Trimmed(text); break;
        case Upper: result = ChangeCase(text, 'a', 'z'); break;
        case Lower: result = ChangeCase(text, 'A', 'Z'); break;
        case PadStart: result = Padding(s, int64_t{a} - characters.Count()) + text; break;
        case PadEnd: result = text + Padding(s, int64_t{a} - characters.Count()); break;
        case Repeat: result = Repeated(text, a); break;
        case ZeroPad: result = ZeroPadded(a, b); break;
        case SeparateThousands: result = WithThousandsSeparators(a); break;
        case Strip: result = StripTextTokens(text); break;
        case SpellOut: result = SpellOutTokens(text); break;
        case EncodeBase64: result = ToBase64(std::as_bytes(std::span(text))); break;
        case DecodeBase64:
            if (const auto bytes = FromBase64(text)) {
                result = *bytes;
                break;
            }
            Report(run.game, "The Base64 string could not be restored correctly.");
            return;
        case PercentEncode: result = PercentEncoded(SpellOutTokens(text)); break;
        case Insert: result = std::string(text).insert(characters.ByteOffset(a), s); break;
        case Remove:
            result = std::string(characters.Part(0, std::max(a, 0)))
                         .append(b < 0 ? "" : characters.Part(int64_t{std::max(a, 0)} + b, -1));
            break;
        case Sort: result = SortedLines(text); break;
        case Expand: result = ExpandText(run.game, run.Call(), text); break;
        default: result = text; break;
    }
    TruncateText(result);
    if (to) StoreText(run.game, to, result);
}

static void TextInfo(CommandRun& run) {
    enum What { Length, Bytes, LineCount, PositionOf, Count, Number, HexNumber, Code, Compare, PartCount };
    const auto [to, what, a] = run.Ints<3>();
    const std::string text = run.Text(0), s = run.Text(1);
    const TextCharacters characters(text);
    const auto find = [&] {
        const size_t at = Find(text, s, characters.ByteOffset(a));
        return at == text.npos ? -1 : characters.IndexAt(at);
    };
    const auto code = [&] {
        size_t at = characters.ByteOffset(a);
        return a < 0 ? 0 : int(library::ReadCharCode(text, at));
    };
    int result = 0;
    switch (what) {
        case Length: result = characters.Count(); break;
        case Bytes: result = int(text.size()); break;
        case LineCount: result = int(Lines(text).size()); break;
        case PositionOf: result = find(); break;
        case Count: result = s.empty() ? 0 : int(Parts(text, s).size()) - 1; break;
        case Number: result = ReadNumber(text); break;
        case HexNumber: result = HexadecimalNumber(text); break;
        case Code: result = code(); break;
        case Compare: result = text < s ? -1 : text > s; break;
        case PartCount: result = int(Parts(text, s).size()); break;
        default: break;
    }
    run.Store(to, result);
}

static void PickText(CommandRun& run) {
    const auto [to, index] = run.Ints<2>();
    const bool exists = index >= 0 && size_t(index) < run.TextCount();
    const std::string text = exists ? run.Text(size_t(index)) : std::string();
    if (to) StoreText(run.game, to, text);
}

static void SplitText(CommandRun& run) {
    const auto [first, maxParts, count] = run.Ints<3>();
    const std::string text = run.Text(0), separator = run.Text(1);
    const auto parts = Parts(text, separator);
    const int stored = std::clamp(maxParts, 0, int(parts.size()));
    ForRange(run.game, stored, [&](int i) { StoreText(run.game, VariableAt(first, i), parts[size_t(i)]); });
    run.Store(count, stored);
}

static void JoinText(CommandRun& run) {
    const auto [to, from, count] = run.Ints<3>();
    const std::string separator = run.Text(0);
    std::string result;
    ForRange(run.game, count, [&](int i) {
        if (result.size() > limits::ScriptText) return;
        if (i) result += separator;
        result += ReadAsText(run.game, VariableAt(from, i));
    });
    TruncateText(result);
    if (to) StoreText(run.game, to, result);
}

constinit const CommandInfo TextRows[] = {
    {Code::SetText, "SetText", "d to, n assign=0", "T text", '-', SetText},
    {Code::EditText, "EditText", "d to, n what, v a=0, v b=0", "T text, T s, T t", '-', EditText},
    {Code::TextInfo, "TextInfo", "d to, n what, v a=0", "T text, T s", '-', TextInfo},
    {Code::PickText, "PickText", "d to, v index", "then T text", '-', PickText},
    {Code::SplitText, "SplitText", "d first, v most, d count=0", "T text, T s", '-', SplitText},
    {Code::JoinText, "JoinText", "d to, n from, v count", "T s", '-', JoinText},
};
constinit const std::span<const CommandInfo> TextCommands = TextRows;

}  // namespace varn
