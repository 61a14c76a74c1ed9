// Loads a picture's content: an image or movie, a window frame, a shape or text.
#include <algorithm>

#include "game/data/limits.h"
#include "game/data/text.h"
#include "game/presentation/picture.h"
#include "game/state/game.h"
#include "game/state/report.h"

namespace varn {

PictureShape FindShape(std::string_view name) {
    using enum PictureShape::Kind;
    PictureShape shape;
    if (name.starts_with("<SQUARE>")) shape.kind = Square;
    if (name.starts_with("<LINE>")) shape.kind = Line;
    if (name.starts_with("<CIRCLE>")) shape.kind = Circle;
    if (name.starts_with("<TRI-")) {
        shape.kind = Triangle;
        constexpr std::string_view directions[] = {"DOWN>", "LEFT>", "RIGHT>", "UP>"};
        for (int i = 0; i < 4; ++i)
            if (name.substr(5).starts_with(directions[i])) shape.parameter = i + 1;
    }
    if ((name.starts_with("<GRADX-") || name.starts_with("<GRADY-")) && name.size() == 15) {
        shape.kind = name[5] == 'X' ? GradientX : GradientY;
        shape.parameter = ReadNumber(std::string(name.substr(7, 3)) + std::string(name.substr(11, 3)));
    }
    shape.filled = shape.kind == Line || name.find("FRAME") == name.npos;
    return shape;
}

// Removes a prefix such as "<CUT/X10-50/Y0-20>" from the name and returns its rectangle.
static std::optional<library::Rect> TakeCrop(std::string& name) {
    if (!name.starts_with("<CUT/X")) return {};
    size_t at = 6;
    const auto next = [&](std::string_view end) {
        const size_t to = std::min(name.find(end, at), name.size());
        const int number = ReadNumber(std::string_view(name).substr(at, to - at));
        at = std::min(to + end.size(), name.size());
        return limits::Clamp(number, limits::Pixels);
    };
    library::Rect crop;
    crop.left = next("-");
    crop.right = std::max(next("/Y"), crop.left);
    crop.top = next("-");
    crop.bottom = std::max(next(">"), crop.top);
    name.erase(0, at);
    return crop;
}

// Sets the picture's content to an image, frame, shape or text. Returns false if there is nothing to show.
bool PictureRecord::LoadSource(Game& game, const PictureShow& show) {
    std::string name = show.source;
    columns = show.columns;
    rows = show.rows;
    crop.reset();
    if (show.kind == PictureKind::Text) {
        kind = PictureKind::Text;
        image = nullptr;
        fileName.clear();
        text.GetOrCreate().SetText(name);
    } else if (show.kind == PictureKind::Image || show.kind == PictureKind::Quad) {
        if ((columns < 1 || rows < 1) && game.run.start.testPlay)
            ReportLines(
                game,
                Localize("[Error for Test Play only] Picture %d has a division count or size of 0 or less! > %d x %d",
                         number, columns, rows),
                Localize("If a delay was used, the location below may be inaccurate"));
        columns = std::max(columns, 1);
        rows = std::max(rows, 1);
        if (int64_t{columns} * rows >= MaxCells) {
            ReportLines(game,
                        Localize("[ERROR] Picture %d has 10,000 or more divisions! > %d x %d", number, columns, rows),
                        Localize("This picture is not shown. Please use fewer than 10,000 divisions!"));
            return false;
        }
        crop = TakeCrop(name);
        // A quad keeps its corners as long as it shows the same image.
        const bool keepsCorners = kind == PictureKind::Quad && image && name == fileName;
        kind = keepsCorners ? PictureKind::Quad : show.kind;
        fileName = name;
    } else {
        fileName = name;
        shape = FindShape(name);
        kind = name.starts_with('<') ? PictureKind::Shape : PictureKind::Window;
        if (image && image->isMovie) image = nullptr;  // otherwise its sound would continue behind a shape
        if (kind == PictureKind::Shape && shape.kind == PictureShape::None) {
            ReportLines(game, Localize("[Show Picture] There is no such shape  >  ") + name,
                        Localize("Available shapes=>[<SQUARE><LINE><TRI-?\?>(?\?=UP/DOWN/LEFT/RIGHT) "
                                 "<CIRCLE><GRADX-999-000><GRADY-911-119>]"));
            return false;
        }
        if (shape.kind == PictureShape::Triangle && shape.parameter < 0)
            ReportLines(game, Localize("[Show Picture] In <TRI-??\?>, ??? must be DOWN, LEFT, RIGHT or UP"), name);
    }
    LoadImage(game);
    return image || !NeedsImage() || name.starts_with('<');
}

void PictureRecord::LoadImage(Game& game) {
    const auto before = image;
    switch (kind) {
        case PictureKind::Text: {
            TextState& state = text.GetOrCreate();
            state.speed = game.state.system.pictureTextSpeed;
            return MeasureText(game);
        }
        case PictureKind::Shape: return;
        case PictureKind::Window: image = game.now.screen.images->Load(game, fileName, {3, 3, {}}); break;
        default: image = game.now.screen.images->Load(game, fileName, {columns, rows, crop});
    }
    x.size = image ? image->cellSize.width : 0;
    y.size = image ? image->cellSize.height : 0;
    filtered = nullptr;
    RunFilters();
    if (image != before) movie.resume = true;
}

void PictureRecord::MeasureText(Game& game) {
    const library::Size size = text->MeasureText(game);
    x.size = size.width;
    y.size = size.height;
}

}  // namespace varn
