#include "game/presentation/window_images.h"

#include <algorithm>

#include "game/data/error_report.h"
#include "game/data/limits.h"
#include "game/messages/messages.h"
#include "game/presentation/images.h"
#include "game/state/game.h"

namespace varn {

void LoadWindowImages(Game& game) {
    const Database& database = game.now.system;
    const auto image = [&](int entry) { return LoadTexture(game, TextOr(database, {sys::WindowImages, entry, 0})); };
    const auto cursor = [&](int entry) {
        const int frames = NumberOr(database, {sys::WindowImages, entry, 1}, 1);
        return WindowImages::Cursor{image(entry), std::clamp(frames, 1, limits::Pixels)};
    };
    *game.windowImages = {cursor(0), image(1), cursor(2)};
    const auto& [choice, frames] = game.windowImages->choice;
    if (choice && choice->size.height < 3 * frames)
        ShowErrorBox(Say("システムデータベース タイプ10「ウィンドウ画像」、データ2の"),
                     Say("選択肢カーソル指定の「縦分割数」が[画像サイズ/3]を超えています！"),
                     Say("「縦分割数」を減らしてください。一部環境でゲームが強制終了する可能性があります。"));
}

}  // namespace varn
