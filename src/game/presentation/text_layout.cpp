#include "game/presentation/text_layout.h"

#include <algorithm>
#include <optional>
#include <span>
#include <utility>

#include "game/data/error_report.h"
#include "game/messages/messages.h"
#include "game/presentation/fonts.h"
#include "game/presentation/images.h"
#include "game/state/game.h"
#include "library/core/text.h"
#include "library/font/font.h"
#include "library/font/layout.h"
#include "library/graphics/screens.h"

namespace varn {
namespace {

constexpr int RubyColor = 13;

// The line being laid out. Characters of all sizes are aligned to its bottom, and icons to the bottom of the characters
// that follow them. Until those characters are added, the icons move whenever the line height or font size changes.
class Line {
public:
    // The scales are in layout units per two base-size pixels: `scale` for glyphs, `lineScale` for offsets in a line.
    Line(std::vector<TextPiece>& pieces, int scale, int lineScale)
        : pieces(pieces), scale(scale), lineScale(lineScale) {}

    int Height() const { return height; }  // in base-size pixels, like the font size
    int FontSize() const { return fontSize; }
    int GlyphTop() const { return (height - fontSize) * lineScale / 2; }  // offset below the pen
    int GlyphBottom() const { return GlyphTop() + scale * fontSize / 2; }

    void Set(int newHeight) { Change(height, newHeight); }
    void Raise(int needed) { Set(std::max(height, needed)); }
    void SetFontSize(int size) { Change(fontSize, size); }

    void AddIcon(TextPiece icon) {
        pieces.push_back(std::move(icon));
        ++waitingIcons;
    }
    void LeaveIcons() { waitingIcons = 0; }  // fixes the waiting icons at their current positions

private:
    std::vector<TextPiece>& pieces;
    const int scale, lineScale;
    int height = 0, fontSize = 0;
    size_t waitingIcons = 0;  // number of icons at the end of `pieces` that can still move

    void Change(int& measure, int to) {
        const int before = GlyphBottom();
        measure = to;
        for (TextPiece& icon : std::span(pieces).last(waitingIcons)) icon.y += GlyphBottom() - before;
    }
};

class LayoutMaker {
public:
    LayoutMaker(Game& game, std::string_view text, bool choices, TextLayout& out)
        : game(game),
          text(text),
          choices(choices),
          out(out),
          rules(game.data.rules),
          scale(2 * game.run.start.screenScale / game.fonts->Enlarged()),
          lineScale(rules.oldLines ? 2 / game.fonts->Enlarged() : scale),
          line(out.pieces, scale, lineScale) {
        look.font.thickness = out.settings.thickness;
        look.font.smooth = game.fonts->smooth;
        look.shadow = out.settings.shadow;
        look.outlineColor = look.shadowColor = GetTextColor(game, -1);
        SetColor(0);
        SetFontSize(out.settings.fontSize);
    }

    void Run() {
        while (position < text.size()) {
            if (text[position] == TokenMark)
                Apply(ReadToken(text, position));
            else
                Read();
        }
        if (choices) out.lines.resize(size_t(std::ranges::count(text, '\n')) + 1);
        for (const TextLine& measured : out.lines) {
            out.widest = std::max(out.widest, measured.end);
            out.size.width = std::max(out.size.width, measured.width);
            out.size.height = std::max(out.size.height, measured.top + measured.height);
        }
    }

private:
    // Reads one character, including its variation selector if it has one.
    static std::string_view TakeCharacter(std::string_view from, size_t& at) {
        const size_t start = at;
        library::ReadCharacter(from, at);
        at = std::max(at, start + 1);
        return from.substr(start, at - start);
    }
    static int Units(std::string_view character) { return std::min(int(character.size()), 2); }

    void AddStep(int needed, Token token = {}, int value = 0) {
        out.steps.push_back({needed, int(out.characters.size()), token, value});
    }

    void Read() {
        const std::string_view character = TakeCharacter(text, position);
        units += Units(character);
        if (character == "\n")
            BreakLine();
        else if (character != "\r")
            AddGlyph(character);
        AddStep(units);
    }

    void AddGlyph(std::string_view character) {
        line.Raise(line.FontSize());
        if (!SelectFont(line.FontSize(), character)) return;
        const int width = Place(character, GlyphTop());
        const bool outlinedSpace = look.font.outline && character == " ";
        pen.x += width + (outlinedSpace ? 2 : 0) - Narrowing(character);
        hasGlyphs = true;
        Measure();
    }

    int GlyphTop() const { return pen.y + line.GlyphTop(); }
    int Narrowing(std::string_view character) const {
        const int everywhere = game.data.basic.settings[BasicInfo::LetterSpacing];
        return scale * letterSpacing / 2 + Units(character) * scale * everywhere / 4;
    }

    // Reports an error and returns false if the font's glyphs can't be cached on the GPU.
    bool SelectFont(int size, std::string_view character) {
        look.font.size = size * scale / 2;
        font = GetFont(game, look.font);
        if (!library::UsesGpu() || library::IsFontTextureCached(font)) return true;
        ShowErrorBox(Localize(
            "The following character could not be cached. Please reduce its size =>  Character [%s] Font size %d",
            character, size));
        return false;
    }

    // Places a character at the pen and returns its width. It is appended to the previous piece if the font would draw
    // it at the same position there.
    int Place(std::string_view character, int top) {
        const int width = library::GetTextWidth(character, font);
        TextPiece* last = out.pieces.empty() ? nullptr : &out.pieces.back();
        const bool joins = lastEnd == pen.x && last->y == top && last->LooksLike(look) &&
                           library::GetTextWidth(lastCharacter + std::string(character), font) == lastWidth + width;
        if (!joins) {
            last = &out.pieces.emplace_back(look);
            last->line = int(lineIndex);
            last->x = pen.x;
            last->y = top;
            last->begin = int(out.characters.size());
        }
        line.LeaveIcons();
        out.characters += character;
        last->end = int(out.characters.size());
        lastCharacter = character;
        lastWidth = width;
        lastEnd = pen.x + width;
        return width;
    }

    // Extends the current line to the pen.
    void Measure() {
        TextLine& measured = Measured();
        if (const int width = pen.x * 2 / scale; measured.width < width) {
            measured.width = width;
            measured.end = pen.x;
        }
        measured.top = pen.y * 2 / scale;
        measured.height = line.Height();
    }
    TextLine& Measured() {
        if (out.lines.size() <= lineIndex) out.lines.resize(lineIndex + 1);
        return out.lines[lineIndex];
    }

    void BreakLine() {
        const auto& settings = game.data.basic.settings;
        pen.x = lineStart;
        if (!rules.oldLines || hasGlyphs) {
            const int height = !choices && line.Height() == 0 && !rules.oldLines ? line.FontSize() : line.Height();
            pen.y += scale * height / 2;
        }
        if (lineIndex < out.lines.size() && out.lines[lineIndex].height) {
            const int tile = std::min(settings[BasicInfo::TileSize], 32);
            const int usual = settings[choices ? BasicInfo::ChoiceLineSpacing : BasicInfo::MessageLineSpacing];
            pen.y += lineSpacing ? scale * *lineSpacing / 2 * tile / 32 : usual * tile / 32 * scale / 2;
        }
        ++lineIndex;
        lastEnd = {};
        line.LeaveIcons();
        line.Set(choices ? 0 : line.FontSize());
        if (!choices) Measured().height = line.Height();
    }

    int LargestFont() const { return 128 / game.run.start.screenScale; }
    void SetFontSize(int size) {
        line.SetFontSize(std::clamp(size, game.run.start.screenScale >= 2 ? 2 : rules.minFontSize, LargestFont()));
    }
    void SetColor(int index) {
        const int last = game.now.system[sys::TextColors].Count() - 1;
        look.color = GetTextColor(game, std::min(index, last));
    }
    int Scaled(int distance) const { return distance / game.fonts->Enlarged(); }

    // A formatting code takes no typing units, and takes effect when the next unit is typed.
    void Apply(const TokenUse& use) {
        const int value = use.value;
        AddStep(units + 1, use.token, value);
        switch (use.token) {
            case Token::Backslash: AddGlyph("\\"); break;
            case Token::Color: SetColor(value); break;
            case Token::FontSize:
            case Token::FontSizeChange:
                SetFontSize(use.token == Token::FontSize ? value : line.FontSize() + value);
                line.Raise(line.FontSize());
                break;
            case Token::LineHeight: line.Set(value); break;
            case Token::OutlineOn: look.font.outline = 1; break;
            case Token::OutlineOff: look.font.outline = 0; break;
            case Token::OutlineWidth: look.font.outline = std::clamp(value, 0, 9); break;
            case Token::OutlineColor: look.outlineColor = GetTextColor(game, value); break;
            case Token::LetterSpacing: letterSpacing = value; break;
            case Token::LineSpacing: lineSpacing = value; break;
            case Token::Face: look.font.face = std::clamp(value, 0, Fonts::Slots - 1); break;
            case Token::Left:
            case Token::Centre:
            case Token::Right: look.alignment = int(use.token) - int(Token::Left); break;
            case Token::SmoothOn: look.font.smooth = true; break;
            case Token::SmoothOff: look.font.smooth = false; break;
            case Token::ShadowOn: look.shadow = std::max(1, out.settings.shadow); break;
            case Token::ShadowOff: look.shadow = 0; break;
            case Token::ShadowColor: look.shadowColor = GetTextColor(game, value); break;
            case Token::MoveX: return MovePen(pen.x + Scaled(value), pen.y);
            case Token::MoveY: return MovePen(pen.x, pen.y + Scaled(value));
            case Token::PositionX: return MovePen(Scaled(value), pen.y);
            case Token::PositionY:
                line.LeaveIcons();
                if (!rules.placeKeepsLineHeight) line.Set(0);
                return MovePen(pen.x, Scaled(value));
            case Token::LineStart: lineStart = Scaled(value); break;
            case Token::IconSize: iconPercent = value; break;
            case Token::Speed: hasGlyphs = true; break;
            case Token::Icon:
            case Token::SharpIcon:
                AddImage(GetTextIcon(game, value), use.token == Token::SharpIcon);
                units += 3;
                break;
            case Token::Image:
            case Token::SharpImage: {
                const std::string_view name = TakeUntil(']');
                units += int(name.size()) + 1;
                AddImage(LoadTexture(game, RestoreEscapeCodes(name)), use.token == Token::SharpImage);
                break;
            }
            case Token::Ruby: AddRuby(); break;
            default: break;  // the other tokens only affect typing
        }
        out.steps.back().visible = int(out.characters.size());
    }

    void MovePen(int x, int y) {
        pen = {x, y};
        if (rules.oldLines) hasGlyphs = true;
        Measure();
    }

    std::string_view TakeUntil(char end) {
        const size_t start = position, found = std::min(text.find(end, position), text.size());
        position = std::min(found + 1, text.size());
        return text.substr(start, found - start);
    }

    // Like TakeUntil, but for text that a code displays, such as ruby. Formatting codes within it are ignored.
    std::string TakeCharactersUntil(char end) {
        std::string characters;
        while (position < text.size() && text[position] != end) {
            if (text[position] != TokenMark)
                characters += text[position++];
            else if (ReadToken(text, position).token == Token::Backslash)
                characters += '\\';
        }
        position = std::min(position + 1, text.size());
        return characters;
    }

    void AddImage(const TexturePtr& image, bool sharp) {
        if (!image) return;
        TextPiece piece = look;
        piece.image = image;
        piece.sharp = sharp;
        const int width = image->size.width * iconPercent / 100, height = image->size.height * iconPercent / 100;
        line.Raise(height);
        piece.line = int(lineIndex);
        piece.x = pen.x;
        if (game.fonts->pixelFont)
            piece.size = {width * lineScale / game.run.start.screenScale, height};
        else
            piece.size = {scale * width / 2, scale * height / 2};
        piece.y = pen.y + line.GlyphBottom() - piece.size.height;
        pen.x += game.fonts->pixelFont ? width : piece.size.width;
        pen.x -= scale * letterSpacing / 2;
        piece.begin = int(out.characters.size());
        out.characters += ' ';
        piece.end = int(out.characters.size());
        line.AddIcon(std::move(piece));
        lastEnd = {};
        hasGlyphs = true;
        Measure();
    }

    // Lays out "base,ruby]", with the ruby in small characters above the base. From version 230 on, the base is typed
    // like other text and the ruby appears when it is complete. In older versions both appear at once.
    void AddRuby() {
        const bool typed = !rules.instantRuby;
        line.Raise(line.FontSize());
        Measure();
        const int start = pen.x, unitsBefore = units, top = GlyphTop();
        const std::string base = TakeCharactersUntil(',');
        for (size_t at = 0; at < base.size();) {
            const std::string_view character = TakeCharacter(base, at);
            if (!SelectFont(line.FontSize(), character)) continue;
            pen.x += std::max(0, Place(character, top) - Narrowing(character));
            if (typed) AddStep(unitsBefore + int(at) - 2);
        }
        if (position == text.size()) return;
        const int baseBytes = int(base.size()) + 1;
        const std::string ruby = TakeCharactersUntil(']');
        PlaceRuby(ruby, start, top);
        if (typed) {
            units = unitsBefore + baseBytes - 3;
            AddStep(units + 1);
        } else {
            units = unitsBefore + 2 * baseBytes + int(ruby.size()) + 1;
            AddStep(unitsBefore + 1, Token::Ruby, int(position) - baseBytes);
        }
        hasGlyphs = true;
        Measure();
    }

    void PlaceRuby(std::string_view ruby, int start, int top) {
        const TextPiece lookBefore = look;
        const library::Point penBefore = pen;
        if (!SelectFont(std::clamp(out.settings.rubySize, 0, LargestFont()), ruby)) return;
        SetColor(RubyColor);
        const int baseWidth = pen.x - start, width = library::GetTextWidth(ruby, font);
        top -= look.font.size;
        if (width > baseWidth) {
            pen.x = (pen.x + start) / 2 - width / 2;
            Place(ruby, top);
        } else {
            std::vector<std::string_view> characters;
            for (size_t at = 0; at < ruby.size();) characters.push_back(TakeCharacter(ruby, at));
            const int count = int(characters.size());
            for (int i = 0; i < count; ++i) {
                const std::string_view character = characters[size_t(i)];
                pen.x =
                    start + baseWidth * i / count + (baseWidth / count - library::GetTextWidth(character, font)) / 2;
                Place(character, top);
            }
        }
        look = lookBefore;
        pen = penBefore;
        lastEnd = {};
    }

    Game& game;
    const std::string_view text;
    const bool choices;
    TextLayout& out;
    const DataRules& rules;
    const int scale;      // layout units per two base-size pixels
    const int lineScale;  // the same, for offsets within a line

    size_t position = 0;
    int units = 0;  // typing units of the text so far
    library::Point pen;
    size_t lineIndex = 0;
    Line line;
    TextPiece look;  // style of the next piece
    int font = -1;
    int letterSpacing = 0, lineStart = 0, iconPercent = 100;
    std::optional<int> lineSpacing;
    bool hasGlyphs = false;

    std::string lastCharacter;
    int lastWidth = 0;
    std::optional<int> lastEnd;  // empty if nothing can be appended to the last piece
};

}  // namespace

bool TextPiece::LooksLike(const TextPiece& other) const {
    return !image && alignment == other.alignment && font == other.font && color == other.color &&
           outlineColor == other.outlineColor && shadow == other.shadow && shadowColor == other.shadowColor;
}

TextLayout::Settings CurrentTextSettings(const Game& game) {
    const SystemState& system = game.state.system;
    return {system.messageFontSize, system.fontThickness, system.textShadow, system.rubySize, game.fonts->changes};
}

TextLayout MakeTextLayout(Game& game, std::string_view text, bool choices) {
    TextLayout layout;
    layout.settings = CurrentTextSettings(game);
    LayoutMaker(game, text, choices, layout).Run();
    return layout;
}

library::Color GetTextColor(const Game& game, int index) {
    const Database& database = game.now.system;
    if (index < 0 || index >= database[sys::TextColors].Count()) return {};
    const auto part = [&](sys::Column column) { return uint8_t(NumberOr(database, column.Of(index), 0)); };
    return {part(sys::TextRed), part(sys::TextGreen), part(sys::TextBlue)};
}

}  // namespace varn
