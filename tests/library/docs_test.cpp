// Checks that the code in docs/library.md works: each snippet must appear in one of the examples or in this file.
#include <cmath>
#include <filesystem>
#include <sstream>
#include <utility>

#include "library/core/background.h"
#include "library/core/log.h"
#include "library/files/streams.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/filters.h"
#include "library/graphics/frames.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/input/input.h"
#include "library/library.h"
#include "library/movie/movie.h"
#include "library/sound/sound.h"
#include "platform/window.h"
#include "tests/support/support.h"

using namespace library;

namespace {

void Jump() {}
void Aim(Point) {}

void Play() {
    const int hero = LoadTexture("hero.png").ValueOr(-1);
    EXPECT_TRUE(GetTextureSize(hero));
    DrawRotated(hero, {.at = {160, 120}, .angle = 0.5, .scale = {2, 2}});
    DrawTexture(hero, {20, 20}, {.blend = Blend::Add, .opacity = 128});
    (void)FilterTexture(BackScreen, Gauss{.pixelWidth = 16, .strength = 400});

    const int large = MakeFont({.size = 40, .smoothing = Smoothing::Finest, .outline = 2}).ValueOr(DefaultFont);
    const int middle = (GetScreenSize().width - GetTextWidth("Lantern Bay", large)) / 2;
    DrawText("Lantern Bay", {middle, 20}, {.font = large, .color = {255, 220, 120}, .outline = {60, 30, 0}});
    EXPECT_TRUE(GetFontState(large));

    const int pad = GetPadButtons(1 + WithKeyboard);  // the first gamepad, or the arrow keys and Z, X, C
    if (pad & PadButton1 || IsKeyDown(Key::Space)) Jump();
    if (GetMouseButtons() & 1) Aim(GetMousePosition());
    static KeyTable keys;
    const KeyTable before = std::exchange(keys, ReadKeyboardTable());
    if (keys[Key::Enter] && !before[Key::Enter]) Jump();

    const int music = LoadSound("theme.ogg", {.storage = SoundOptions::Compressed}).ValueOr(-1);
    SetSoundVolume(music, 160);
    PlaySound(music, PlayType::Looping);

    const int movie = LoadTexture("opening.mp4").ValueOr(-1);
    PlayMovie(movie);
    while (NextFrame() && GetMovieState(movie).value_or(MovieState()).isPlaying) DrawTexture(movie, {0, 0});
}

// Returns the non-blank lines of `text` without their indentation, each preceded and followed by "\n".
std::string NormalizeLines(const std::string& text) {
    std::istringstream stream(text);
    std::string lines = "\n";
    for (std::string line; std::getline(stream, line);)
        if (const size_t begin = line.find_first_not_of(' '); begin != line.npos) lines += line.substr(begin) + '\n';
    return lines;
}

const std::string Root = ROOT "/";

}  // namespace

TEST(LibraryGuide, SnippetsRun) {
    const std::string before = std::filesystem::current_path();
    platform::UseHiddenDisplay();
    ASSERT_TRUE(SetFolder(Root + "examples/data") && StartLibrary());
    SetErrorOutput(false);  // the music and movie files don't exist
    Play();
    SetErrorOutput(true);
    EndLibrary();
    SetFolder(before);
    platform::UseHiddenDisplay(false);
}

TEST(LibraryGuide, SnippetsMatchTheSourcesAndHeadersExist) {
    std::string code = NormalizeLines(support::ReadText(Root + "tests/library/docs_test.cpp"));
    for (const auto& file : std::filesystem::directory_iterator(Root + "examples"))
        if (file.path().extension() == ".cpp") code += NormalizeLines(support::ReadText(file.path()));

    const std::string page = support::ReadText(Root + "docs/library.md"), begin = "\n```cpp\n";
    int snippetCount = 0;
    for (size_t at = page.find(begin); at != page.npos; at = page.find(begin, at), ++snippetCount) {
        at += begin.size();
        const std::string block = page.substr(at, page.find("\n```", at) - at);
        EXPECT_NE(code.find(NormalizeLines(block)), code.npos) << block;
    }
    EXPECT_GT(snippetCount, 10);

    std::istringstream text(page);
    for (std::string words, name; std::getline(text, words, '`') && std::getline(text, name, '`');) {
        if (!name.ends_with(".h") || name.find(' ') != name.npos) continue;
        const bool exists =
            std::filesystem::exists(Root + "src/library/" + name) || std::filesystem::exists(Root + "src/" + name);
        EXPECT_TRUE(exists) << name;
    }
}
