// Pictures: numbered images, movies, window frames, shapes and texts that scripts put on the screen or the map, move,
// change and erase. A picture is a plain value, and copies of it share its image.
//
// Places are pixels of the game's base size, on the screen or, when the picture is tied to it, on the map. Angles are
// tenths of a degree, clockwise, and zooms percent. Corners are in the order top left, top right, bottom left, bottom
// right.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "core/geometry.h"
#include "interpreter/event_interpreter.h"
#include "presentation/boxed.h"
#include "presentation/picture_effects.h"
#include "presentation/picture_images.h"

namespace varn {

struct Game;

enum class PictureKind : uint8_t {
    Image,   // or a movie
    Quad,    // an image between four free corners
    Window,  // a frame made of the 3 x 3 cells of an image
    Shape,   // "<SQUARE>" and the like
    Text
};

// What a command asks of a picture; what is empty stays as it is.
struct PictureMove {
    std::array<DoRir::Point, 4> places;  // the anchor's place, or the corners
    bool corners = false;
    bool relative = false;              // the places are added to the present ones
    std::optional<int> pattern;         // from 1
    std::optional<int> opacity;         // 0 to 255
    std::optional<int> blend;           // 0 normal, 1 add, 2 subtract, 3 multiply, 4 invert
    std::optional<DoRir::Point> zoom;   // percent
    std::optional<int> angle;           // tenths of a degree
    std::optional<ColorPercent> color;  // 0 to 200 percent each
    int frames = 0;                     // of the change
    int delay = 0;                      // frames until the command acts
};
struct PictureShow {
    PictureKind kind = PictureKind::Image;  // Shape and Window are the same here: the source tells them apart
    std::string source;                     // a file below the data folder, a name in "<>", or the prepared text
    int columns = 1, rows = 1;              // cells of the image; width and height of a window or shape
    int anchor = 0;  // 0 top left, 1 centre, 2 bottom left, 3 top right, 4 bottom right, 5 top centre, 6 bottom centre
    bool mapLinked = false;    // the place is one of the map
    bool tiledWindow = false;  // a window's edges and middle are repeated, not stretched
    PictureMove look;          // its corners belong to the kind Quad
};
struct PictureErase {
    int frames = 0;
    int delay = 0;
    std::optional<ColorPercent> color;  // that it fades to
};

// A filter over the picture's image, as saves have it.
struct PictureFilterEntry {
    enum Kind { TurnHue, SetHue, Blur, Invert, Level = 5 };
    int kind = TurnHue;
    std::array<int, 4> values{};
};

struct PictureRecord {
    int number = -1;
    PictureKind kind = PictureKind::Image;
    bool notShown = true;  // never shown, or gone
    bool erased = false;   // leaves the list when no command waits for it
    bool erasing = false;  // fades out
    bool mapLinked = false, tiledWindow = false;
    bool sharp = false;               // nearest pixels when zoomed
    int maskMode = 0;                 // with the screen mask: 0 not masked, 1 masked
    int moveLeft = 0, moveTotal = 0;  // frames of the change that runs, or of the fading out; -1: none
    int columns = 1, rows = 1;        // as in PictureShow

    Tween<double> x, y;
    Tween<double> zoomX = {100, 100}, zoomY = {100, 100};
    Tween<int> angle, opacity, blend, pattern = {1, 1};
    Tween<int> anchor;
    std::array<Tween<int>, 3> color;      // brightness that is added, -255 to 255
    int width = 0, height = 0;            // of a cell, of one of a window's nine pieces, or of the text
    int startWidth = 0, startHeight = 0;  // where the change began
    std::array<Tween<double>, 4> cornerX, cornerY;

    std::shared_ptr<const PictureImage> image;  // as it is drawn, filters included
    Boxed<PictureEffects> effects;

    std::string fileName;
    DoRir::Rect cut;  // of each cell; empty: all
    std::vector<PictureFilterEntry> filters;

    struct {
        int time = -1;        // ms
        int playing = -1;     // 0 stopped, 1 plays
        int volume = 100;     // percent of the music's
        int speed = 100;      // percent
        bool resume = false;  // the next update brings the movie to this state
    } movie;

    // Where it was drawn last.
    DoRir::RectF drawnBox = {-100, -100, -100, -100};
    std::array<DoRir::PointF, 4> drawnCorners;
    DoRir::Point loopShift;  // on a map that goes round

    struct Delayed {
        int delay = 0;  // frames
        std::variant<PictureShow, PictureMove, PictureErase> command;
    };
    std::vector<Delayed> delayed;  // not saved
    ScriptLocation shownBy, movedBy;

    void Show(Game& game, const PictureShow& show);
    void Move(Game& game, const PictureMove& move);
    void Erase(const PictureErase& erase);
    void EraseNow();
    void ApplyEffect(Game& game, int effect, std::array<int, 4> values);  // the last one is a number of frames
    void Update(Game& game);                                              // one frame
    void Draw(Game& game);
    int GetProperty(Game& game, int property) const;  // the list is in docs/event-commands.md
    bool IsMoving() const { return moveLeft > 0; }
};

}  // namespace varn
