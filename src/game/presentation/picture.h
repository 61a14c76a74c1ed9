// Pictures: numbered images, movies, window frames, shapes and text that scripts show on the screen or the map, move,
// change and erase. A picture is a plain value, and its copies share its image.
//
// Positions are in base-size pixels, relative to the screen or, if the picture is linked to the map, to the map. Angles
// are in tenths of a degree, clockwise, and zoom is in percent. Corners are in the order top left, top right, bottom
// left, bottom right.
//
// picture.cpp implements changes to a picture, picture_source.cpp loads its content and picture_draw.cpp draws it.
// Movies, filters, properties for scripts and saving each have their own picture_*.cpp file.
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
    Image,   // an image or a movie
    Quad,    // an image mapped to four arbitrary corners
    Window,  // a nine-slice frame made from an image
    Shape,   // "<SQUARE>" etc.
    Text
};

using ColorChange = std::array<std::optional<int>, 3>;  // red, green, blue: 0 to 200 percent

// The changes that a command makes to a picture. Empty optionals leave a value unchanged.
struct PictureMove {
    std::array<library::Point, 4> positions;  // the position of the anchor, or of the four corners
    bool usesCorners = false;
    bool relative = false;                   // `positions` is added to the current position
    std::optional<int> pattern;              // cell number, starting at 1
    std::optional<int> opacity;              // 0 to 255
    std::optional<int> blend;                // 0 normal, 1 add, 2 subtract, 3 multiply, 4 invert
    std::array<std::optional<int>, 2> zoom;  // horizontal and vertical, in percent
    std::optional<int> angle;                // tenths of a degree
    ColorChange color;
    int frames = 0;  // duration of the change
    int delay = 0;   // frames until the command takes effect
};
struct PictureShow {
    PictureKind kind = PictureKind::Image;  // Shape and Window are equivalent here; `source` decides
    std::string source;                     // a file in the data folder, a name in "<>", or expanded text
    int columns = 1, rows = 1;              // the image's cell grid, or the size of a window or shape
    int anchor = 0;  // 0 top left, 1 centre, 2 bottom left, 3 top right, 4 bottom right, 5 top centre, 6 bottom centre
    bool mapLinked = false;    // the position is on the map
    bool tiledWindow = false;  // a window's edges and centre are tiled instead of stretched
    PictureMove changes;       // uses four corners only if `kind` is Quad
};
struct PictureErase {
    int frames = 0;
    int delay = 0;
    ColorChange color;  // the colour to fade to
};

// A filter applied to the picture's image, in the form stored in saves.
struct PictureFilterEntry {
    enum Kind { TurnHue, SetHue, Blur, Invert, Level = 5 };
    int kind = TurnHue;
    std::array<int, 4> values{};
};

// A shape that is drawn rather than loaded, defined by its name: "<SQUARE>", "<TRI-UP>FRAME", "<GRADX-999-000>".
struct PictureShape {
    enum Kind { None = -1, Square, Line, Circle, Triangle, GradientX, GradientY };
    enum Direction { Down = 1, Left, Right, Up };
    int kind = None;
    int parameter = -1;  // a triangle's Direction, or the six digits of a gradient's two colours
    bool filled = true;
};
PictureShape FindShape(std::string_view name);

// A picture's horizontal or vertical geometry.
struct PictureAxis {
    Tween<double> position;  // position of the anchor
    Tween<double> zoom = {100, 100};
    int size = 0;  // size of a cell, of one of a window's nine slices, or of the text
    std::array<Tween<double>, 4> corners;

    // Where the picture was last drawn.
    double drawnFrom = -100, drawnTo = -100;
    std::array<float, 4> drawnCorners{};
    int loopShift = 0;  // offset added on a looping map
};

struct PictureRecord {
    static constexpr int MaxCells = 10000;  // an image must have fewer cells than this

    int number = -1;
    PictureKind kind = PictureKind::Image;
    bool notShown = true;  // not shown yet, or already erased
    bool erased = false;   // removed from the list once it has no delayed commands
    bool erasing = false;  // is fading out
    bool mapLinked = false, tiledWindow = false;
    bool sharp = false;                        // uses nearest-neighbour scaling
    int maskMode = 0;                          // 1 means masked, when masking is per object
    int remainingFrames = 0, totalFrames = 0;  // progress of the change or fade-out; -1 means none

    PictureAxis x, y;
    Tween<int> angle, opacity;
    std::array<Tween<int>, 3> color;  // added brightness, -255 to 255
    int pattern = 1, blend = 0;
    int anchor = 0, startAnchor = 0;
    int columns = 1, rows = 1;  // as in PictureShow

    std::shared_ptr<const PictureImage> image;
    std::shared_ptr<const PictureImage> filtered;  // drawn instead of `image`; null if there are no filters
    PictureShape shape;
    Boxed<PictureEffects> effects;
    Boxed<TextState> text;

    std::string fileName;
    std::optional<library::Rect> crop;  // as in ImageLayout
    std::vector<PictureFilterEntry> filters;

    struct {
        int time = -1;        // ms
        int playing = -1;     // 0 stopped, 1 playing
        int volume = 100;     // percent of the music's master volume
        int speed = 100;      // percent
        bool resume = false;  // the next update applies this state to the movie
    } movie;

    // The last draw call of a static image, which is repeated until something changes the picture.
    struct {
        int cell = -1;  // texture
        library::Rect area;
        library::Ink ink;
    } lastDraw;
    // Returns whether this is a static image that doesn't depend on the map, the mask or the screen tone.
    bool IsStatic() const {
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
    void ApplyEffect(Game& game, EffectCode effect, std::array<int, 4> values);  // the last value is in frames
    void Update(Game& game);                                                     // advances by one frame
    void Draw(Game& game);
    void UpdateDrawnPosition(Game& game);  // replaces Draw in skipped frames, since scripts can query the position
    int GetProperty(Game& game, PropertyCode property) const;
    std::optional<library::MovieState> GetMovieState() const;  // includes state that the next update will apply
    bool IsMoving() const { return remainingFrames > 0; }
    bool IsRemovable() const { return erased && delayed.empty(); }  // if so, it is removed at the end of the frame

    // Call these after loading a save, or when the image has changed.
    void LoadImage(Game& game);
    void RunFilters(size_t first = 0);  // applies the filters from index `first` onwards

    // While a picture fades out, its position, zoom and angle stay at their target values.
    Progress Fade() const { return {remainingFrames, totalFrames}; }
    Progress Motion() const { return erasing ? Progress() : Fade(); }
    int OpacityNow(int added = 0) const {  // `added` is the contribution of effects
        const auto sum = [added](int value) {
            return int(std::clamp<int64_t>(int64_t{value} + added, INT32_MIN, INT32_MAX));
        };
        return erasing ? Tween<int>{0, sum(opacity.target)}.At(Fade()) : sum(opacity.At(Fade()));
    }

    bool NeedsImage() const { return kind != PictureKind::Text && kind != PictureKind::Shape; }

private:
    void LinkToMap(const Map& map, bool linked, PictureMove& changes);
    void StartFadeIn(const PictureMove& changes);
    bool LoadSource(Game& game, const PictureShow& show);
    void MeasureText(Game& game);
    void SetStartValues(int frameStep, bool opacityToo);
    void SetTargets(const PictureMove& changes);
    void StartChange(Game& game, int frames);
    void ConvertToCorners();
    void Delay(Game& game, Delayed command);
    void UpdateDelayed(Game& game);
    void StartMovie(bool imageChanged, bool hasCorners);
    void UpdateMovie(Game& game);
    void ControlMovie(Game& game, EffectCode effect, int value);
};

// A picture's extent along one axis, ignoring the map and effects.
struct PictureSpan {
    Tween<double> position, zoom;
    double size;                                 // at 100 percent zoom
    double anchorFraction, startAnchorFraction;  // fraction of the size that is before the anchor

    PictureSpan(const PictureRecord& picture, bool vertical);
    double From(Progress time) const {
        return Tween<double>{position.target - anchorFraction * size * zoom.target / 100,
                             position.start - startAnchorFraction * size * zoom.start / 100}
            .At(time);
    }
    double Length(Progress time) const { return zoom.At(time) * size / 100; }
};

}  // namespace varn
