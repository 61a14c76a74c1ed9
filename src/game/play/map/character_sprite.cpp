#include "game/play/map/character_sprite.h"

#include "game/data/error_report.h"
#include "game/messages/messages.h"
#include "game/play/map/character.h"
#include "game/play/map/map_view.h"
#include "game/presentation/images.h"
#include "game/state/game.h"
#include "library/core/log.h"
#include "library/graphics/drawing.h"
#include "library/graphics/masks.h"

namespace varn {

using library::Point;
using library::Rect;
using library::Size;

CharacterSheet::Layout CharacterSheet::LayoutOf(std::string_view file) {
    Layout layout = WalkOnly;
    constexpr std::pair<const char*, Layout> suffixes[] = {
        {"T.png", StaticIdle},    {"T.PNG", StaticIdle},  {"TX.png", AnimatedIdle},
        {"TX.PNG", AnimatedIdle}, {"$.png", SingleImage}, {"$.PNG", SingleImage},
    };
    for (const auto& [suffix, kind] : suffixes)
        if (file.find(suffix) != file.npos) layout = kind;
    return layout;
}

void CharacterSheet::Load(Game& game, std::string_view file, Layout newLayout) {
    name = file;
    image = LoadTexture(game, file);
    layout = newLayout;
    const auto& settings = game.data.basic.settings;
    const int patterns = settings[BasicInfo::Patterns];
    columnsPerHalf = layout == StaticIdle ? patterns + 1 : layout == AnimatedIdle ? 2 * patterns : patterns;
    columns = layout == SingleImage ? 1 : settings[BasicInfo::Facings] == 8 ? 2 * columnsPerHalf : columnsPerHalf;
    rows = layout == SingleImage ? 1 : 4;
    if (image) frame = {image->size.width / columns, image->size.height / rows};
}

Point CharacterSheet::FindFrame(const Character& character, bool moves) const {
    if (layout == SingleImage) return {};
    constexpr int rowOf[10] = {0, 0, 0, 1, 1, 0, 2, 2, 3, 3};  // by direction
    int column = character.pattern, row = rowOf[character.direction];
    if (layout == StaticIdle) column = moves ? column + 1 : 0;
    if (layout == AnimatedIdle && moves) column += columnsPerHalf / 2;
    const Direction& facing = Directions[character.direction];
    if (facing.IsDiagonal() && columns > columnsPerHalf) column += columnsPerHalf;
    if (facing.IsDiagonal() && columns == columnsPerHalf)
        row = rowOf[DirectionOf(0, facing.dy)];  // the sheet has no diagonals
    return {column * frame.width, row * frame.height};
}

Size FindFrameSize(Game& game, const Character& character) {
    if (character.tile >= 0) return {game.run.start.tileSize, game.run.start.tileSize};
    CharacterSheet sheet;
    sheet.Load(game, character.graphic, CharacterSheet::LayoutOf(character.graphic));
    return sheet.frame;
}

void CharacterSprite::LoadImages(Game& game, Character& character) {
    constexpr int none = 0xFF;
    if (sheet.name != character.graphic) {
        sheet.Load(game, character.graphic, CharacterSheet::LayoutOf(character.graphic));
        shadowNumber = Unknown;
    }
    if (const int wanted = character.HasGraphic() ? character.shadow : none; shadowNumber != wanted) {
        shadowNumber = wanted;
        const bool drawn = game.data.basic.settings[BasicInfo::Shadows] == 1 && shadowNumber != none &&
                           game.now.system[sys::Shadows].Count() > 0;
        shadow.Load(game, drawn ? GetText(game.now.system, sys::ShadowImage.Of(shadowNumber)) : "",
                    CharacterSheet::WalkOnly);
    }
    overlays.resize(character.overlays.size());
    for (size_t i = 0; i < overlays.size(); ++i) {
        if (overlays[i].name == character.overlays[i] && overlays[i].layout == sheet.layout) continue;
        overlays[i].Load(game, character.overlays[i], sheet.layout);
        if (!overlays[i].image || !sheet.image || overlays[i].image->size == sheet.image->size) continue;
        const auto [width, height] = overlays[i].image->size;
        ShowErrorBox(
            Localize("The overlaid character image is not the same size as the base image! > %d x %d (base: %d x %d)",
                     width, height, sheet.image->size.width, sheet.image->size.height),
            overlays[i].name, GetErrorLocationText());
        character.SetOverlayGraphics("", int(i) + 1);
        overlays[i] = {};
        return;  // the list may have shrunk; the remaining overlays are loaded in the next frame
    }
}

namespace {

int CharacterOffsetY(const Game& game) {  // returns the downward offset at which all characters are drawn
    return game.state.map.y.shakePixels + std::clamp(game.state.system.characterShiftY, -BeyondAnyMap, BeyondAnyMap);
}

// Returns how much the character's effects brighten or darken the red, green and blue channels.
std::array<int, 3> TintOf(const Character& character) {
    const auto& [tint, pulse] = std::tie(character.tint, character.pulse);
    const double tintStrength = double(tint.left) / std::max(1, tint.frames);
    const int pulseLevel = pulse.mode == 0 ? std::abs(pulse.phase - pulse.length) : pulse.length - pulse.phase;
    const double pulseStrength = double(pulseLevel) / std::max(1, pulse.length);
    std::array<int, 3> change;
    for (int i = 0, shift = 16; i < 3; ++i, shift -= 8) {
        const auto channel = [shift](int color) { return (color >> shift & 0xFF) - 100; };
        change[size_t(i)] = int((pulse.length ? pulseStrength * channel(pulse.color) : 0) * 2.55 +
                                (tint.left ? tintStrength * channel(tint.color) : 0) * 2.55);
    }
    return change;
}

// A tint can only darken, so any brightening is added by a second, additive draw.
template <class Draw>
void DrawTinted(const std::array<int, 3>& change, library::Ink ink, Draw draw) {
    library::Ink brighter = ink;
    brighter.blend = library::Blend::Add;
    for (size_t i = 0; i < 3; ++i) {
        brighter.tint[i] = ink.tint[i] * std::clamp(change[i], 0, 255) / 255;
        ink.tint[i] = ink.tint[i] * std::clamp(255 + change[i], 0, 255) / 255;
    }
    draw(ink);
    if (brighter.tint != std::array<library::Byte, 3>{}) draw(brighter);
}

}  // namespace

// Collects the character's own image, followed by its overlays.
void CharacterSprite::FindLayers(Game& game, const Character& character, bool moves) {
    layers.clear();
    const auto add = [&](const CharacterSheet& from) {
        const int fixed = character.fixedFrame;
        if (!from.image) return;
        const Point frame = from.HasFrame(fixed) ? from.Frame(fixed) : from.FindFrame(character, moves);
        layers.push_back({from.image, frame, from.frame});
    };
    if (character.tile < 0) {
        add(sheet);
    } else if (const TexturePtr tiles = LoadTexture(game, game.state.map.tileImages[0])) {
        constexpr int columns = 8;
        const int size = game.run.start.tileSize, row = character.tile / columns;
        if (row <= (tiles->size.height - 1) / size)
            layers.push_back({tiles, {character.tile % columns * size, row * size}, {size, size}});
    }
    for (const CharacterSheet& overlay : overlays) add(overlay);
}

// The higher the character is above the ground, the smaller its shadow and the further up it is drawn.
void CharacterSprite::DrawShadow(const Character& character, const ViewScale& scale, Point ground, bool moves,
                                 library::Ink ink) const {
    if (!shadow.image) return;
    const int half = shadow.frame.width / 2, lift = std::max(0, character.height);
    const int insetY = std::min({half / 2, lift / 8, (shadow.frame.height - 1) / 2}),
              insetX = std::min(4 * half / 5, lift / 4);
    const bool singleImage = character.tile >= 0 || sheet.layout == CharacterSheet::SingleImage;
    scale.Draw(*shadow.image, singleImage ? Point{} : shadow.FindFrame(character, moves), shadow.frame,
               {ground.x - half + insetX, ground.y - shadow.frame.height + insetY, ground.x + half - insetX,
                ground.y - insetY},
               ink);
}

Size CharacterSprite::FindSize(const Game& game, const Character& character) const {
    const int tileSize = game.run.start.tileSize;
    if (character.tile >= 0) return {tileSize, tileSize};
    if (sheet.image) return sheet.frame;
    for (const CharacterSheet& overlay : overlays)
        if (overlay.image) return overlay.frame;
    return {};
}

bool CharacterSprite::Place(Game& game, Character& character, const Rect& area) {
    LoadImages(game, character);
    const Size size = FindSize(game, character);
    if (size == Size{}) return false;

    const Map& map = game.state.map;
    const int tileSize = game.run.start.tileSize;
    const auto [x, y] = character.DrawPosition(game);
    feet = {x + map.x.shakePixels, y + CharacterOffsetY(game)};
    const bool isAirborne = character.height > 0 || character.IsJumping();  // the shadow may be visible on its own
    const int ground = isAirborne ? character.DrawOrderY(game) + CharacterOffsetY(game) : feet.y;
    // Test all four sides without branching: which test fails is unpredictable, so four branches would be slower.
    return (feet.x + size.width / 2 >= area.left - tileSize) & (feet.x - size.width / 2 <= area.right + tileSize) &
           (ground >= area.top - 4 * tileSize) & (std::min(feet.y, ground) - size.height <= area.bottom + tileSize);
}

void CharacterSprite::Draw(Game& game, const Character& character, const ViewScale& scale, library::Ink ink) {
    const int opacity = int(std::clamp<int64_t>(int64_t{character.opacity} + character.opacityShift.Now(), 0, 255));
    if (opacity == 0) return;
    const bool moves = character.IsMoving(game) || character.recentMoves & 3;
    FindLayers(game, character, moves);
    if (layers.empty()) return;
    constexpr library::Blend blends[] = {library::Blend::Mix, library::Blend::Add, library::Blend::Subtract,
                                         library::Blend::Fade};
    ink.blend = blends[std::clamp<int>(character.blend, 0, 3)];
    ink.opacity = opacity;
    if (character.masked <= 1) ink.masked = game.now.screen.masksObjects && character.masked;
    const bool inBush =
        character.height < 1 && !character.IsJumping() && game.state.map.IsBushAt(character.x, character.y);
    library::Ink translucent = ink;
    translucent.opacity = opacity / 3;
    DrawShadow(character, scale, {feet.x, character.DrawOrderY(game) + CharacterOffsetY(game)}, moves,
               inBush ? translucent : ink);

    const int tileSize = game.run.start.tileSize;
    const std::array<int, 3> tint = TintOf(character);
    for (const auto& [image, from, size] : layers) {
        const int left = feet.x - size.width / 2, top = feet.y - size.height;
        const int split = size.height - (inBush ? std::min(tileSize / 2, size.height) : 0);
        const auto draw = [&](int first, int last, library::Ink ink) {
            DrawTinted(tint, ink, [&](library::Ink ink) {
                scale.Draw(*image, {from.x, from.y + first}, {size.width, last - first},
                           {left, top + first, left + size.width, top + last}, ink);
            });
        };
        if (inBush) draw(split, size.height, translucent);  // the feet are translucent in a bush
        draw(0, split, ink);
    }
}

}  // namespace varn
