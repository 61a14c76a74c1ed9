#include "game/presentation/pictures.h"

#include <algorithm>
#include <set>

#include "game/data/limits.h"
#include "game/data/paths.h"
#include "game/presentation/fonts.h"
#include "game/presentation/images.h"
#include "game/presentation/picture_images.h"
#include "game/presentation/screen_mask.h"
#include "game/presentation/sound.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/files/streams.h"
#include "library/graphics/drawing.h"
#include "library/graphics/masks.h"

namespace varn {

static auto LowerBound(std::vector<PictureRecord>& pictures, int64_t number) {
    return std::ranges::lower_bound(pictures, number, {}, [](const PictureRecord& p) { return int64_t{p.number}; });
}

PictureRecord* Pictures::Find(int number) {
    const auto found = LowerBound(pictures, number);
    return found != pictures.end() && found->number == number ? &*found : nullptr;
}

std::span<PictureRecord> Pictures::Range(int first, int last) {
    if (first > last) return {};
    return {LowerBound(pictures, first), LowerBound(pictures, int64_t{last} + 1)};
}

void Pictures::UpdateAll(Game& game) {
    for (PictureRecord& picture : pictures) picture.Update(game);
    game.now.dialogue.capturesKeys = false;
    std::erase_if(pictures, [](const PictureRecord& picture) { return picture.IsRemovable(); });
}

void Pictures::DrawLayer(Game& game, int layer) {
    constexpr int lowest = std::numeric_limits<int>::min(), highest = std::numeric_limits<int>::max();
    constexpr std::pair<int, int> numbers[] = {{lowest, -100000}, {-99999, -1}, {0, 99999}, {100000, highest}};
    const auto [first, last] = numbers[layer + 2];
    for (PictureRecord& picture : Range(first, last)) picture.Draw(game);
}

void Pictures::LoadImages(Game& game) {
    std::vector<std::string> files;  // loaded in parallel
    for (const PictureRecord& picture : pictures)
        if (picture.NeedsImage()) files.push_back(picture.fileName);
    game.images->files.QueuePreload(std::move(files));
    for (PictureRecord& picture : pictures) {
        picture.LoadImage(game);
        picture.notShown = picture.erased || (picture.NeedsImage() && !picture.image);
    }
}

// Returns the pictures in the range, creating any missing ones. If that exceeds the limit, reports it and returns none.
static std::span<PictureRecord> FindOrCreate(Game& game, int first, int last) {
    Pictures& list = *game.state.pictures;
    auto& pictures = list.pictures;
    const size_t before = pictures.size();
    const int64_t missing = int64_t{last} - first + 1 - int64_t(list.Range(first, last).size());
    if (missing > 0 && int64_t(before) + missing > int64_t{limits::Pictures}) {
        ReportLines(
            game,
            Localize("[Picture] At most %d pictures can be shown at once. The following pictures are not shown.",
                     limits::Pictures),
            library::FormatText("%d - %d", first, last));
        return {};
    }
    size_t next = size_t(LowerBound(pictures, first) - pictures.begin());
    for (int64_t number = first; number <= last; ++number) {
        if (next < before && pictures[next].number == number)
            ++next;
        else
            pictures.emplace_back().number = int(number);
    }
    std::ranges::inplace_merge(pictures, pictures.begin() + int64_t(before), {}, &PictureRecord::number);
    return list.Range(first, last);
}

void ShowPictures(Game& game, int first, int last, const PictureShow& show, const ScriptLocation& by) {
    if (std::abs(int64_t{last} - first) >= 10000)
        ReportLines(game, Localize("PictureControl error: Picture range is exceeded 10,000."),
                    library::FormatText("%d - %d", first, last));
    for (PictureRecord& picture : FindOrCreate(game, first, last)) {
        picture.Show(game, show);
        picture.shownBy = by;
    }
}

static void Copy(Game& game, int first, int last, int source, bool move, const ScriptLocation& by) {
    PictureRecord* original = game.state.pictures->Find(source);
    if (!original) return;
    PictureRecord copy = *original;
    copy.shownBy = by;
    if (move) {
        original->EraseNow();
        original->delayed.clear();  // delayed commands move with the picture
    }
    const int64_t end = int64_t{first} + std::abs(int64_t{last} - first);
    for (PictureRecord& picture : FindOrCreate(game, first, int(std::min<int64_t>(end, INT32_MAX)))) {
        copy.number = picture.number;
        picture = copy;
    }
}

void ApplyToPictures(Game& game, int first, int last, EffectCode effect, std::array<int, 4> values,
                     const ScriptLocation& by) {
    if (effect == EffectCode::Copy || effect == EffectCode::Move)
        return Copy(game, first, last, values[0], effect == EffectCode::Move, by);
    for (PictureRecord& picture : game.state.pictures->Range(first, last)) {
        if (effect == EffectCode::Masked || effect == EffectCode::NotMasked)
            picture.maskMode = effect == EffectCode::Masked;
        else
            picture.ApplyEffect(game, effect, values);
    }
}

std::string GetPictureText(Game& game, int number) {
    const PictureRecord* picture = game.state.pictures->Find(number);
    if (!picture || picture->IsRemovable()) return "<<NotFound>>";
    return picture->kind == PictureKind::Text ? picture->text->Text() : picture->fileName;
}

void InvalidateFiles(Game& game, const std::vector<std::string>& files) {
    if (files.empty()) return;
    const std::string& data = game.run.start.dataFolder;
    std::set<std::string> keys;
    for (const std::string& file : files) keys.insert(library::FileKey(GamePath() + file));
    for (const std::string& key : keys) game.now.saves.erase(key);
    const IsChanged isChanged = [&](std::string_view name) {
        const std::string path = data + std::string(name);
        // If a file was deleted, anything that uses it keeps the loaded copy.
        return keys.contains(library::FileKey(path)) && library::GetFileSize(path) >= 0;
    };
    game.images->files.EvictChanged(isChanged);
    EvictImages(game, isChanged);
    const std::string icons = library::FileKey(data + "BasicData") + '/';
    if (std::ranges::any_of(keys, [&](const std::string& key) { return key.starts_with(icons); })) EvictTextIcons(game);
    game.now.screen.mask->EvictChanged(isChanged);
    game.sound->EvictChanged(isChanged);
    if (std::string& wipe = game.now.screen.transition.wipeName; isChanged(wipe)) wipe.clear();
    if (!game.now.screen.images->EvictChanged(isChanged)) return;
    for (PictureRecord& picture : game.state.pictures->pictures)
        if (picture.image && isChanged(picture.fileName)) picture.LoadImage(game);
}

}  // namespace varn
