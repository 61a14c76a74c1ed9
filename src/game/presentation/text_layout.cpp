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

    void SetHeight(int newHeight) { Change(height, newHeight); }
    void EnsureHeight(int needed) { SetHeight(std::max(height, needed)); }
    void SetFontSize(int size) { Change(fontSize, size); }

    void AddIcon(TextPiece icon) {
        pieces.push_back(std::move(icon));
        ++movableIcons;
    }
    void CommitIcons() { movableIcons = 0; }  // fixes the movable icons at their current positions

private:
    std::vector<TextPiece>& pieces;
    const int scale, lineScale;
    int height = 0, fontSize = 0;
    size_t movableIcons = 0;  // number of icons at the end of `pieces` that can still move

    void Change(int& measure, int to) {
        const int before = GlyphBottom();
        measure = to;
        for (TextPiece& icon : std::span(pieces).last(movableIcons)) icon.y += GlyphBottom() - before;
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
          scale(2 * game.run.start.screenScale / game.fonts->PixelFontScale()),
          lineScale(rules.oldLineHeights ? 2 / game.fonts->PixelFontScale() : scale),
          line(out.pieces, scale, lineScale) {
        style.font.thickness = out.settings.thickness;
        style.font.smooth = game.fonts->smooth;
        style.shadow = out.settings.shadow;
        style.outlineColor = style.shadowColor = GetTextColor(game, -1);
        SetColor(0);
        SetFontSize(out.settings.fontSize);
    }

    void Run() {
        while (position < text.size()) {
            if (text[position] == TokenMark)
                Apply(ReadToken(text, position));
            else
                AddCharacter();
        }
        if (choices) out.lines.resize(size_t(std::ranges::count(text, '\n')) + 1);
        for (const TextLine& textLine : out.lines) {
            out.widest = std::max(out.widest, textLine.end);
            out.size.width = std::max(out.size.width, textLine.width);
            out.size.height = std::max(out.size.height, textLine.top + textLine.height);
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

    void AddCharacter() {
        const std::string_view character = TakeCharacter(text, position);
        units += Units(character);
        if (character == "\n")
            BreakLine();
        else if (character != "\r")
            AddGlyph(character);
        AddStep(units);
    }

    void AddGlyph(std::string_view character) {
        line.EnsureHeight(line.FontSize());
        if (!SelectFont(line.FontSize(), character)) return;
        const int width = Place(character, GlyphTop());
        const bool outlinedSpace = style.font.outline && character == " ";
        pen.x += width + (outlinedSpace ? 2 : 0) - SpacingReduction(character);
        hasContent = true;
        ExtendLine();
    }

    int GlyphTop() const { return pen.y + line.GlyphTop(); }
    int SpacingReduction(std::string_view character) const {
        const int globalSpacing = game.data.basic.settings[BasicInfo::LetterSpacing];
        return scale * letterSpacing / 2 + Units(character) * scale * globalSpacing / 4;
    }

    // Reports an error and returns false if the font's glyphs can't be cached on the GPU.
    bool SelectFont(int size, std::string_view character) {
        style.font.size = size * scale / 2;
        font = GetFont(game, style.font);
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
        const bool canAppend = lastEnd == pen.x && last->y == top && last->HasSameStyle(style) &&
                               library::GetTextWidth(lastCharacter + std::string(character), font) == lastWidth + width;
        if (!canAppend) {
            last = &out.pieces.emplace_back(style);
            last->line = int(lineIndex);
            last->x = pen.x;
            last->y = top;
            last->begin = int(out.characters.size());
        }
        line.CommitIcons();
        out.characters += character;
        last->end = int(out.characters.size());
        lastCharacter = character;
        lastWidth = width;
        lastEnd = pen.x + width;
        return width;
    }

    // Extends the current line to the pen.
    void ExtendLine() {
        TextLine& textLine = CurrentLine();
        if (const int width = pen.x * 2 / scale; textLine.width < width) {
            textLine.width = width;
            textLine.end = pen.x;
        }
        textLine.top = pen.y * 2 / scale;
        textLine.height = line.Height();
    }
    TextLine& CurrentLine() {
        if (out.lines.size() <= lineIndex) out.lines.resize(lineIndex + 1);
        return out.lines[lineIndex];
    }

    void BreakLine() {
        const auto& settings = game.data.basic.settings;
        pen.x = lineStart;
        if (!rules.oldLineHeights || hasContent) {
            const int height =
                !choices && line.Height() == 0 && !rules.oldLineHeights ? line.FontSize() : line.Height();
            pen.y += scale * height / 2;
        }
        if (lineIndex < out.lines.size() && out.lines[lineIndex].height) {
            const int tile = std::min(settings[BasicInfo::TileSize], 32);
            const int defaultSpacing = settings[choices ? BasicInfo::ChoiceLineSpacing : BasicInfo::MessageLineSpacing];
            pen.y += lineSpacing ? scale * *lineSpacing / 2 * tile / 32 : defaultSpacing * tile / 32 * scale / 2;
        }
        ++lineIndex;
        lastEnd = {};
        line.CommitIcons();
        line.SetHeight(choices ? 0 : line.FontSize());
        if (!choices) CurrentLine().height = line.Height();
    }

    int MaxFontSize() const { return 128 / game.run.start.screenScale; }
    void SetFontSize(int size) {
        line.SetFontSize(std::clamp(size, game.run.start.screenScale >= 2 ? 2 : rules.minFontSize, MaxFontSize()));
    }
    void SetColor(int index) {
        const int last = game.now.system[sys::TextColors].Count() - 1;
        style.color = GetTextColor(game, std::min(index, last));
    }
    int Scaled(int distance) const { return distance / game.fonts->PixelFontScale(); }

    // A formatting code takes no typing units, and takes effect when the next unit is typed.
    void Apply(const ParsedToken& parsed) {
        const int value = parsed.value;
        AddStep(units + 1, parsed.token, value);
        switch (parsed.token) {
            case Token::Backslash: AddGlyph("\\"); break;
            case Token::Color: SetColor(value); break;
            case Token::FontSize:
            case Token::FontSizeChange:
                SetFontSize(parsed.token == Token::FontSize ? value : line.FontSize() + value);
                line.EnsureHeight(line.FontSize());
                break;
            case Token::LineHeight: line.SetHeight(value); break;
            case Token::OutlineOn: style.font.outline = 1; break;
            case Token::OutlineOff: style.font.outline = 0; break;
            case Token::OutlineWidth: style.font.outline = std::clamp(value, 0, 9); break;
            case Token::OutlineColor: style.outlineColor = GetTextColor(game, value); break;
            case Token::LetterSpacing: letterSpacing = value; break;
            case Token::LineSpacing: lineSpacing = value; break;
            case Token::Face: style.font.face = std::clamp(value, 0, Fonts::Slots - 1); break;
            case Token::Left:
            case Token::Centre:
            case Token::Right: style.alignment = int(parsed.token) - int(Token::Left); break;
            case Token::SmoothOn: style.font.smooth = true; break;
            case Token::SmoothOff: style.font.smooth = false; break;
            case Token::ShadowOn: style.shadow = std::max(1, out.settings.shadow); break;
            case Token::ShadowOff: style.shadow = 0; break;
            case Token::ShadowColor: style.shadowColor = GetTextColor(game, value); break;
            case Token::MoveX: return MovePen(pen.x + Scaled(value), pen.y);
            case Token::MoveY: return MovePen(pen.x, pen.y + Scaled(value));
            case Token::PositionX: return MovePen(Scaled(value), pen.y);
            case Token::PositionY:
                line.CommitIcons();
                if (!rules.positionKeepsLineHeight) line.SetHeight(0);
                return MovePen(pen.x, Scaled(value));
            case Token::LineStart: lineStart = Scaled(value); break;
            case Token::IconSize: iconPercent = value; break;
            case Token::Speed: hasContent = true; break;
            case Token::Icon:
            case Token::SharpIcon:
                AddImage(GetTextIcon(game, value), parsed.token == Token::SharpIcon);
                units += 3;
                break;
            case Token::Image:
            case Token::SharpImage: {
                const std::string_view name = TakeUntil(']');
                units += int(name.size()) + 1;
                AddImage(LoadTexture(game, RestoreEscapeCodes(name)), parsed.token == Token::SharpImage);
                break;
            }
            case Token::Ruby: AddRuby(); break;
            default: break;  // the other tokens only affect typing
        }
        out.steps.back().visible = int(out.characters.size());
    }

    void MovePen(int x, int y) {
        pen = {x, y};
        if (rules.oldLineHeights) hasContent = true;
        ExtendLine();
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
        TextPiece piece = style;
        piece.image = image;
        piece.sharp = sharp;
        const int width = image->size.width * iconPercent / 100, height = image->size.height * iconPercent / 100;
        line.EnsureHeight(height);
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
        hasContent = true;
        ExtendLine();
    }

    // Lays out "base,ruby]", with the ruby in small characters above the base. From version 230 on, the base is typed
    // like other text and the ruby appears when it is complete. In older versions both appear at once.
    void AddRuby() {
        const bool typed = !rules.instantRuby;
        line.EnsureHeight(line.FontSize());
        ExtendLine();
        const int start = pen.x, unitsBefore = units, top = GlyphTop();
        const std::string base = TakeCharactersUntil(',');
        for (size_t at = 0; at < base.size();) {
            const std::string_view character = TakeCharacter(base, at);
            if (!SelectFont(line.FontSize(), character)) continue;
            pen.x += std::max(0, Place(character, top) - SpacingReduction(character));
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
        hasContent = true;
        ExtendLine();
    }

    void PlaceRuby(std::string_view ruby, int start, int top) {
        const TextPiece styleBefore = style;
        const library::Point penBefore = pen;
        if (!SelectFont(std::clamp(out.settings.rubySize, 0, MaxFontSize()), ruby)) return;
        SetColor(RubyColor);
        const int baseWidth = pen.x - start, width = library::GetTextWidth(ruby, font);
        top -= style.font.size;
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
        style = styleBefore;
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
    TextPiece style;  // copied to each new piece
    int font = -1;
    int letterSpacing = 0, lineStart = 0, iconPercent = 100;
    std::optional<int> lineSpacing;
    bool hasContent = false;  // set by glyphs, images and some codes; before that, old line breaks add no height

    std::string lastCharacter;
    int lastWidth = 0;
    std::optional<int> lastEnd;  // empty if nothing can be appended to the last piece
};

}  // namespace

bool TextPiece::HasSameStyle(const TextPiece& other) const {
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
    const auto channel = [&](sys::Column column) { return uint8_t(NumberOr(database, column.Of(index), 0)); };
    return {channel(sys::TextRed), channel(sys::TextGreen), channel(sys::TextBlue)};
}

}  // namespace varn
