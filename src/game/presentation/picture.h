// Pictures: numbered images, movies, window frames, shapes and texts that scripts put on the screen or the map, move,
// change and erase. A picture is a plain value, and copies of it share its image.
//
// Places are pixels of the game's base size, on the screen or, when the picture is tied to it, on the map. Angles are
// tenths of a degree, clockwise, and zooms percent. Corners are in the order top left, top right, bottom left, bottom
// right.
//
// picture.cpp has how a picture changes, picture_source.cpp what it shows, picture_draw.cpp how it is drawn; movies,
// filters, answers to scripts and saves have files of their own beside them.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "game/presentation/boxed.h"
#include "game/presentation/picture_effects.h"
#include "game/presentation/picture_images.h"
#include "game/presentation/text_state.h"
#include "game/state/script_location.h"
#include "library/core/geometry.h"
#include "library/core/ink.h"
#include "library/movie/movie.h"

namespace varn {

struct Game;
struct Map;

enum class PictureKind : uint8_t {
    Image,   // or a movie
    Quad,    // an image between four free corners
    Window,  // a frame made of the 3 x 3 cells of an image
    Shape,   // "<SQUARE>" and the like
    Text
};

using ColorChange = std::array<std::optional<int>, 3>;  // red, green, blue: 0 to 200 percent

// What a command asks of a picture; what is empty stays as it is.
struct PictureMove {
    std::array<library::Point, 4> places;  // the anchor's place, or the corners
    bool corners = false;
    bool relative = false;                   // the places are added to the present ones
    std::optional<int> pattern;              // from 1
    std::optional<int> opacity;              // 0 to 255
    std::optional<int> blend;                // 0 normal, 1 add, 2 subtract, 3 multiply, 4 invert
    std::array<std::optional<int>, 2> zoom;  // percent, sideways and up and down
    std::optional<int> angle;                // tenths of a degree
    ColorChange color;
    int frames = 0;  // of the change
    int delay = 0;   // frames until the command acts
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
    ColorChange color;  // that it fades to
};

// A filter over the picture's image, as saves have it.
struct PictureFilterEntry {
    enum Kind { TurnHue, SetHue, Blur, Invert, Level = 5 };
    int kind = TurnHue;
    std::array<int, 4> values{};
};

// A shape that is drawn, not loaded. Its name tells all: "<SQUARE>", "<TRI-UP>FRAME", "<GRADX-999-000>".
struct PictureShape {
    enum Kind { None = -1, Square, Line, Circle, Triangle, GradientX, GradientY };
    enum Direction { Down = 1, Left, Right, Up };
    int kind = None;
    int parameter = -1;  // where a triangle points; of a gradient the digits of both colours
    bool filled = true;
};
PictureShape FindShape(std::string_view name);

// One of a picture's two directions: sideways, or up and down.
struct PictureAxis {
    Tween<double> place;  // of the anchor
    Tween<double> zoom = {100, 100};
    int size = 0;  // of a cell, of one of a window's nine pieces, or of the text
    std::array<Tween<double>, 4> corners;

    // Where it was drawn last.
    double from = -100, to = -100;
    std::array<float, 4> drawnCorners{};
    int loopShift = 0;  // on a map that goes round
};

struct PictureRecord {
    static constexpr int MostCells = 10000;  // an image has fewer

    int number = -1;
    PictureKind kind = PictureKind::Image;
    bool notShown = true;  // never shown, or gone
    bool erased = false;   // leaves the list when no command waits for it
    bool erasing = false;  // fades out
    bool mapLinked = false, tiledWindow = false;
    bool sharp = false;               // nearest pixels when zoomed
    int maskMode = 0;                 // 1 masked while masking is decided for each picture
    int moveLeft = 0, moveTotal = 0;  // frames of the change that runs, or of the fading out; -1: none

    PictureAxis x, y;
    Tween<int> angle, opacity;
    std::array<Tween<int>, 3> color;  // brightness that is added, -255 to 255
    int pattern = 1, blend = 0;
    int anchor = 0, startAnchor = 0;
    int columns = 1, rows = 1;  // as in PictureShow

    std::shared_ptr<const PictureImage> image;
    std::shared_ptr<const PictureImage> filtered;  // what is drawn in its place; null without filters
    PictureShape shape;
    Boxed<PictureEffects> effects;
    Boxed<TextState> text;

    std::string fileName;
    std::optional<library::Rect> cut;  // as in ImageLayout
    std::vector<PictureFilterEntry> filters;

    struct {
        int time = -1;        // ms
        int playing = -1;     // 0 stopped, 1 plays
        int volume = 100;     // percent of the music's
        int speed = 100;      // percent
        bool resume = false;  // the next update brings the movie to this state
    } movie;

    // How an image that stands still was drawn last: as long as nothing changes it, it is drawn so again.
    struct {
        int cell = -1;  // texture
        library::Rect area;
        library::Ink ink;
    } still;
    bool StandsStill() const {  // nor follows the map, the mask or the screen's tone
        return kind == PictureKind::Image && !effects && !IsMoving() && !mapLinked && maskMode != 1 && number >= 0;
    }

    struct Delayed {
        int delay = 0;  // frames
        std::variant<PictureShow, PictureMove, PictureErase> command;
    };
    std::vector<Delayed> delayed;  // not saved
    ScriptLocation shownBy, movedBy;

    void Show(Game& game, const PictureShow& show);
    void Move(Game& game, const PictureMove& move);
    void Erase(Game& game, const PictureErase& erase);
    void EraseNow();
    void ApplyEffect(Game& game, EffectCode effect, std::array<int, 4> values);  // the last one is a number of frames
    void Update(Game& game);                                                     // one frame
    void Draw(Game& game);
    void Place(Game& game);  // in place of Draw where nothing is seen: scripts ask where the picture lies
    int GetProperty(Game& game, PropertyCode property) const;
    std::optional<library::MovieState> GetMovieState() const;  // as if the next update had started it already
    bool IsMoving() const { return moveLeft > 0; }
    bool IsGone() const { return erased && delayed.empty(); }  // leaves the list at the end of the frame

    // After a save was read, or the image has changed.
    void LoadImage(Game& game);
    void RunFilters(size_t first = 0);  // from that one on

    // Whole movements stand still while a picture fades out.
    Progress Fade() const { return {moveLeft, moveTotal}; }
    Progress Motion() const { return erasing ? Progress() : Fade(); }
    int OpacityNow(int added = 0) const {  // by effects
        const auto sum = [added](int value) {
            return int(std::clamp<int64_t>(int64_t{value} + added, INT32_MIN, INT32_MAX));
        };
        return erasing ? Tween<int>{0, sum(opacity.target)}.At(Fade()) : sum(opacity.At(Fade()));
    }

    bool NeedsImage() const { return kind != PictureKind::Text && kind != PictureKind::Shape; }

private:
    void TieToMap(const Map& map, bool tied, PictureMove& look);
    void Appear(const PictureMove& look);
    bool LoadSource(Game& game, const PictureShow& show);
    void MeasureText(Game& game);
    void BeginChange(int frameStep, bool opacityToo);
    void SetLook(const PictureMove& look);
    void StartChange(Game& game, int frames);
    void TakeCorners();
    void Delay(Game& game, Delayed command);
    void UpdateDelayed(Game& game);
    void StartMovie(bool isAnother, bool hasCorners);
    void UpdateMovie(Game& game);
    void SteerMovie(Game& game, EffectCode effect, int value);
};

// One direction of a picture, without map and effects.
struct PictureSpan {
    Tween<double> place, zoom;
    double size;               // at zoom 100
    double share, startShare;  // that lies before the anchor

    PictureSpan(const PictureRecord& picture, bool vertical);
    double From(Progress time) const {
        return Tween<double>{place.target - share * size * zoom.target / 100,
                             place.start - startShare * size * zoom.start / 100}
            .At(time);
    }
    double Length(Progress time) const { return zoom.At(time) * size / 100; }
};

}  // namespace varn
