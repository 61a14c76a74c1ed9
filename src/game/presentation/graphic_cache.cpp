#include "presentation/graphic_cache.h"

#include "core/text.h"
#include "data/error_report.h"
#include "data/paths.h"
#include "files/streams.h"
#include "game.h"
#include "graphics/graphs.h"
#include "messages/messages.h"
#include "movie/movie.h"

namespace varn {

static GraphicPtr ReadGraphic(const std::string& path, std::string_view name) {
    const auto file = DoRir::LoadWholeFile(path);
    if (!file) {
        ShowErrorBox(TranslateMsg("■LoadGraphic error:以下のファイルが見つかりません"),
                     DoRir::FormatText(TranslateMsg("■エラー:「%s」が見つかりません\n"), path),
                     TranslateMsg("ファイル読み込みエラー　※このままプレイを続行すると強制終了の恐れがあります"));
        return {};
    }
    OwnedHandle handle = DoRir::CreateGraphFromMemoryFile(*file);
    if (handle < 0) {
        if (IsMovieFileName(name))
            ShowErrorBox(TranslateMsg("■LoadGraphic error:動画ファイルは読み込めません"), name);
        else
            ShowErrorBox(
                DoRir::FormatText(TranslateMsg("【ERROR】 ファイル[ %s ]が正常に読み込めませんでした。"), name), {},
                GetErrorLocationText());
        return {};
    }
    // A movie moves wherever an image may stand, over and over and without its sound.
    DoRir::SetGraphMovieVolume(0, handle);
    DoRir::PlayGraphMovie(handle, 3);
    DoRir::Size size;
    DoRir::GetGraphDimensions(handle, size);
    return std::make_shared<const Graphic>(std::move(handle), size);
}

GraphicPtr LoadGraphic(Game& game, std::string_view name) {
    if (name.empty()) return {};
    if (const auto known = game.graphics.find(name); known != game.graphics.end()) return known->second;
    return game.graphics[std::string(name)] = ReadGraphic(game.start.dataFolder + std::string(name), name);
}

void ReleaseGraphicCache(Game& game) { game.graphics.clear(); }

}  // namespace varn
