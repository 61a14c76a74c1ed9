#include "presentation/picture_images.h"

#include <algorithm>
#include <cmath>

#include "core/log.h"
#include "data/paths.h"
#include "data/text.h"
#include "files/streams.h"
#include "graphics/graphs.h"
#include "movie/movie.h"
#include "platform/files.h"
#include "presentation/screen_effects.h"
#include "state/game.h"
#include "state/report.h"

namespace varn {

using library::Rect;
using library::Size;

PictureImage::PictureImage(library::OwnedHandle whole, const ImageLayout& wanted)
    : graph(std::move(whole)), layout(wanted) {
    size = library::GetGraphSize(graph).value_or(Size{});
    if (size.width < layout.columns || size.height < layout.rows) layout.columns = layout.rows = 1;
    const Size full = {size.width / layout.columns, size.height / layout.rows};
    Rect part = {0, 0, full.width, full.height};
    if (!layout.cut.IsEmpty()) {
        const int left = std::clamp(layout.cut.left, 0, std::max(full.width - 1, 0));
        const int top = std::clamp(layout.cut.top, 0, std::max(full.height - 1, 0));
        part = {left, top, std::clamp(left + layout.cut.Width(), left + 1, full.width),
                std::clamp(top + layout.cut.Height(), top + 1, full.height)};
    }
    cell = {part.Width(), part.Height()};
    cells.reserve(size_t(layout.columns) * size_t(layout.rows));
    for (int row = 0; row < layout.rows; ++row)
        for (int column = 0; column < layout.columns; ++column)
            cells.emplace_back(
                library::MakePart(
                    graph, library::AreaAt({column * full.width + part.left, row * full.height + part.top}, cell))
                    .Or(-1));
}

std::shared_ptr<const PictureImage> PictureImage::MakeEmptyCopy() const {
    return std::make_shared<PictureImage>(library::MakeGraph(size).Or(-1), layout);
}

bool IsSameFile(std::string_view a, std::string_view b) {
    const auto spelling = [](std::string_view name) { return platform::FoldName(ReplaceAll(name, "\\", "/")); };
    return spelling(a) == spelling(b);
}

static library::OwnedHandle LoadFile(Game& game, const std::string& name) {
    const std::string path = game.run.start.dataFolder + name;
    library::OwnedHandle graph = library::LoadGraph(path).Or(-1);
    if (graph >= 0 || name.empty()) return graph;
    const bool missing = library::GetFileSizeByPath(path) < 0;
    ReportLines(game, Say("【ピクチャ表示】ファイル読み込みエラー"),
                missing ? Say("%s が見つかりません", path)
                        : Say("%s を読み込みましたが画像データにできませんでした。メモリ不足の疑いがあります。", path));
    return graph;
}

static library::OwnedHandle ShowCapture(const library::OwnedHandle& capture) {
    const auto size = library::GetGraphSize(capture);
    return size ? library::MakePart(capture, library::AreaAt({}, *size)).Or(-1) : -1;
}

std::shared_ptr<const PictureImage> PictureImages::Load(Game& game, const std::string& name,
                                                        const ImageLayout& layout) {
    const bool isCapture = name == Screen || name == Map;
    if (name.starts_with('<') && !isCapture) return nullptr;
    if (isCapture) CaptureScreen(game, name == Map);
    const auto fileTime = [&]() -> int64_t {
        const auto file = isCapture ? std::nullopt : library::FindEntry(game.run.start.dataFolder + name);
        return file ? file->modified : 0;
    };

    const auto& [columns, rows, cut] = layout;
    const Key key = {name, {columns, rows, cut.left, cut.top, cut.right, cut.bottom}};
    if (const auto found = entries.find(key); found != entries.end()) {
        Entry& entry = found->second;
        if (entry.InUse() || (entry.kept && entry.modified == fileTime())) {
            entry.lastUse = ++uses;
            return entry.image.lock();
        }
        entries.erase(found);
    }

    library::OwnedHandle graph = !isCapture    ? LoadFile(game, name)
                                 : name == Map ? ShowCapture(game.now.screen.mapCapture)
                                               : ShowCapture(game.now.screen.capture);
    if (graph < 0) return nullptr;
    auto image = std::make_shared<PictureImage>(std::move(graph), layout);
    if (image->layout.columns != columns || image->layout.rows != rows)
        Report(game, "分割数が画像サイズより大きすぎます！ 横%d分割 縦%d分割  サイズX=%d Y=%d", columns, rows,
               image->size.width, image->size.height);
    if (std::ranges::any_of(image->cells, [](const library::OwnedHandle& cell) { return cell < 0; }))
        Report(game,
               "総スプライト数が32000を超えました！　これ以上は正常に表示されません。表示中のピクチャや、"
               "ピクチャの分割数を減らしてください");
    image->isMovie = !isCapture && IsMovieFileName(name);
    image->loops = name.find("_loop.") != name.npos || name.find("_LOOP.") != name.npos;
    DropOldest();
    entries[key] = {image, isCapture || image->isMovie ? nullptr : image, fileTime(), ++uses};
    return image;
}

// Images that no picture shows take a share of the memory, no more.
void PictureImages::DropOldest() {
    constexpr int64_t most = 32 << 20;  // pixels
    std::erase_if(entries, [](const auto& item) { return item.second.image.expired(); });
    std::vector<std::pair<int64_t, const Key*>> idle;
    for (const auto& [key, entry] : entries)
        if (!entry.InUse()) idle.emplace_back(-entry.lastUse, &key);
    std::ranges::sort(idle);
    int64_t pixels = 0;
    for (const auto& [lastUse, key] : idle) {
        const auto entry = entries.find(*key);
        pixels += int64_t{entry->second.kept->size.width} * entry->second.kept->size.height;
        if (pixels > most) entries.erase(entry);
    }
}

bool PictureImages::Shows(std::string_view name) const {
    return std::ranges::any_of(entries,
                               [name](const auto& item) { return item.first.name == name && item.second.InUse(); });
}

void PictureImages::Forget(std::string_view name) {
    std::erase_if(entries, [name](const auto& item) { return IsSameFile(item.first.name, name); });
}

std::vector<std::string> PictureImages::Names() const {
    std::vector<std::string> names;
    for (const auto& [key, entry] : entries) names.push_back(key.name);
    return names;
}

}  // namespace varn
