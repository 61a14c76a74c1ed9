#include "map/character_sprite.h"

#include "core/log.h"
#include "data/error_report.h"
#include "game.h"
#include "graphics/drawing.h"
#include "graphics/masks.h"
#include "map/map_view.h"
#include "messages/messages.h"

namespace varn {

using DoRir::Point;
using DoRir::Rect;
using DoRir::Size;
using Basic = BasicInfoData;

void CharacterSheet::Load(Game& game, std::string_view file) {
    name = file;
    image = LoadGraphic(game, file);
    layout = Walks;
    constexpr std::pair<const char*, Layout> ends[] = {
        {"T.png", StandsOnce},    {"T.PNG", StandsOnce}, {"TX.png", StandsMoving},
        {"TX.PNG", StandsMoving}, {"$.png", Whole},      {"$.PNG", Whole},
    };
    for (const auto& [end, kind] : ends)
        if (file.find(end) != file.npos) layout = kind;
    const auto& settings = game.data->basic.settings;
    const int patterns = settings[Basic::Patterns];
    half = layout == StandsOnce ? patterns + 1 : layout == StandsMoving ? 2 * patterns : patterns;
    columns = layout == Whole ? 1 : settings[Basic::Facings] == 8 ? 2 * half : half;
    rows = layout == Whole ? 1 : 4;
    if (image) frame = {image->size.width / columns, image->size.height / rows};
}

Point CharacterSheet::FindFrame(const Game_Character& character, bool moves) const {
    if (layout == Whole) return {};
    constexpr int rowOf[10] = {0, 0, 0, 1, 1, 0, 2, 2, 3, 3};  // by direction
    int column = character.pattern, row = rowOf[character.direction];
    if (layout == StandsOnce) column = moves ? column + 1 : 0;
    if (layout == StandsMoving && moves) column += half / 2;
    if (Directions[character.direction].IsDiagonal() && columns > half) column += half;
    if (const int fixed = character.fixedFrame; fixed > 0 && fixed <= columns * rows) {
        column = (fixed - 1) % columns;
        row = (fixed - 1) / columns;
    }
    return {column * frame.width, row * frame.height};
}

void CharacterSprite::LoadImages(Game& game, Game_Character& character) {
    if (sheet.name != character.graphic) {
        sheet.Load(game, character.graphic);
        if (character.tile < 0) character.frameSize = sheet.frame;
    }
    const bool drawn = game.data->basic.settings[Basic::UnderChips] == 1 && !character.graphic.empty();
    if (const int wanted = drawn ? character.underChip : 0xFF; underChipNumber != wanted) {
        underChipNumber = wanted;
        underChip.Load(game, wanted == 0xFF ? "" : GetDBString(game.data->sysDB, sys::UnderChips, wanted, 0));
    }
    overlays.resize(character.overlays.size());
    for (size_t i = 0; i < overlays.size(); ++i) {
        if (overlays[i].name == character.overlays[i]) continue;
        overlays[i].Load(game, character.overlays[i]);
        if (!overlays[i].image || !sheet.image || overlays[i].image->size == sheet.image->size) continue;
        const auto [width, height] = overlays[i].image->size;
        ShowErrorBox(DoRir::FormatText(
                         TranslateMsg("重ねキャラチップのサイズがベースと異なります！ > 横%d 縦%d (ベース %d x %d)"),
                         width, height, sheet.image->size.width, sheet.image->size.height),
                     overlays[i].name, GetErrorLocationText());
        character.SetOverlayGraphics("", int(i) + 1);
        overlays[i] = {};
        return;  // the list may be shorter now; the others follow in the next frame
    }
}

namespace {

// How much brighter or darker its effects make each colour: red, green, blue.
std::array<int, 3> TintOf(const Game_Character& character) {
    const auto& [tint, pulse] = std::tie(character.tint, character.pulse);
    const double tinted = double(tint.left) / std::max(1, tint.frames);
    const int away = pulse.mode == 0 ? std::abs(pulse.phase - pulse.length) : pulse.length - pulse.phase;
    const double pulsing = double(away) / std::max(1, pulse.length);
    std::array<int, 3> change;
    for (int i = 0, shift = 16; i < 3; ++i, shift -= 8) {
        const auto channel = [shift](int color) { return (color >> shift & 0xFF) - 100; };
        change[size_t(i)] = int((pulse.length ? pulsing * channel(pulse.color) : 0) * 2.55 +
                                (tint.left ? tinted * channel(tint.color) : 0) * 2.55);
    }
    return change;
}

// Draws twice where colours get brighter: the second time adds what is missing.
template <class Draw>
void DrawTinted(const std::array<int, 3>& change, Draw draw) {
    if (change == std::array<int, 3>{}) return draw();
    const auto before = DoRir::SaveDrawSettings();
    std::array<int, 3> dark, bright;
    for (size_t i = 0; i < 3; ++i) {
        dark[i] = before.bright[i] * std::clamp(255 + change[i], 0, 255) / 255;
        bright[i] = before.bright[i] * std::clamp(change[i], 0, 255) / 255;
    }
    DoRir::ChangeDrawBrightness(dark[0], dark[1], dark[2]);
    draw();
    if (std::ranges::any_of(bright, [](int value) { return value > 0; })) {
        DoRir::ChangeBlendMode(2, before.blend.mode == 0 ? 255 : before.blend.parameter);
        DoRir::ChangeDrawBrightness(bright[0], bright[1], bright[2]);
        draw();
    }
    DoRir::RestoreDrawSettings(before);
}

}  // namespace

void CharacterSprite::Draw(Game& game, Game_Character& character, const ViewScale& scale) {
    LoadImages(game, character);
    const Game_CurrentMap& map = game.state.map;
    const int tileSize = game.start.tileSize;
    const bool moves = character.IsMoving(game) || character.recentMoves & 3;

    // The image of the character itself comes first, then those over it.
    struct Layer {
        const Graphic* image;
        Point from;
        Size size;
    };
    std::array<Layer, 6> layers;
    size_t count = 0;
    if (character.tile >= 0) {
        const GraphicPtr tiles = LoadGraphic(game, map.tileImages[0]);
        constexpr int columns = 8;
        const Point from = {character.tile % columns * tileSize, character.tile / columns * tileSize};
        character.frameSize = {tileSize, tileSize};
        if (tiles && from.y < tiles->size.height) layers[count++] = {tiles.get(), from, {tileSize, tileSize}};
    } else if (sheet.image) {
        layers[count++] = {sheet.image.get(), sheet.FindFrame(character, moves), sheet.frame};
    }
    for (const CharacterSheet& overlay : overlays)
        if (overlay.image) layers[count++] = {overlay.image.get(), overlay.FindFrame(character, moves), overlay.frame};

    const auto& shift = character.opacityShift;
    const int opacity = std::min<int>(character.opacity, game.start.softMode ? 254 : 255) + shift.target -
                        int(int64_t{shift.target - shift.start} * shift.left / std::max(1, shift.frames));
    if (opacity <= 0 || count == 0) return;

    Point feet = character.DrawPlace(game);
    feet.x += map.x.shakePixels;
    feet.y += map.y.shakePixels + game.state.system.characterShiftY;
    const Rect area = VisibleArea(game);
    const auto [width, height] = layers[0].size;
    if (feet.x + width / 2 < area.left - tileSize || feet.x - width / 2 > area.right + tileSize ||
        feet.y < area.top - 4 * tileSize || feet.y - height > area.bottom + tileSize)
        return;

    const bool sinks = character.height < 1 && !character.IsJumping() && map.IsBushAt(character.x, character.y);
    constexpr int modes[] = {1, 2, 3, 11};
    const int mode = modes[std::clamp<int>(character.blend, 0, 3)], strength = std::min(opacity, 255);
    const bool opaque = mode == 1 && strength == 255;
    if (game.transient.masksObjects && character.masked <= 1) DoRir::SetMaskScreenEnabled(character.masked == 1);

    DoRir::ChangeBlendMode(opaque ? 0 : mode, strength);
    if (underChip.image) {  // smaller and higher, the further he is above it
        const int ground = character.DrawOrderY(game) + map.y.shakePixels + game.state.system.characterShiftY;
        const int half = underChip.frame.width / 2, lift = std::max(0, character.height);
        const int higher = std::min(half / 2, lift / 8), narrower = std::min(4 * half / 5, lift / 4);
        scale.Draw(
            *underChip.image, underChip.FindFrame(character, moves), underChip.frame,
            {feet.x - half + narrower, ground - underChip.frame.height + higher, feet.x + half - narrower, ground});
    }
    const std::array<int, 3> tint = TintOf(character);
    for (const auto& [image, from, size] : std::span(layers).first(count)) {
        const int left = feet.x - size.width / 2, top = feet.y - size.height;
        const int sunk = sinks ? std::min(tileSize / 2, size.height) : 0, split = size.height - sunk;
        const auto draw = [&](int first, int last) {
            scale.Draw(*image, {from.x, from.y + first}, {size.width, last - first},
                       {left, top + first, left + size.width, top + last});
        };
        if (sunk) {
            DoRir::ChangeBlendMode(mode, strength / 3);
            DrawTinted(tint, [&] { draw(split, size.height); });
            DoRir::ChangeBlendMode(opaque ? 0 : mode, strength);
        }
        DrawTinted(tint, [&] { draw(0, split); });
    }
}

}  // namespace varn
