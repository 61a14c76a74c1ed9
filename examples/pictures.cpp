// A small game: light as many lanterns as you can in 30 seconds. Move the hero with the arrow keys or a gamepad.
#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "library/core/background.h"
#include "library/core/clock.h"
#include "library/files/streams.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/frames.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/input/input.h"
#include "library/library.h"
#include "library/sound/sound.h"
#include "library/window/window.h"

using namespace library;

constexpr Size Screen = {320, 240}, Cell = {32, 40};
constexpr int GameTime = 30'000;  // milliseconds

struct Files {
    std::vector<int> hero, things;  // the cells of two sprite sheets, row by row
    int bell = -1;

    Files() {
        const InBackground here;
        hero = LoadSheet("hero.png", {.columns = 3, .rows = 4}).ValueOr({});
        things = LoadSheet("things.png", {.columns = 3, .rows = 4}).ValueOr({});
        bell = LoadSound("bell.wav").ValueOr(-1);
    }
};

struct Hero {
    Point at = {144, 100};
    int row = 0, walkFrames = 0;  // the sprite sheet's rows face down, left, right and up

    void Walk(int buttons) {
        const int dx = (buttons & PadRight ? 2 : 0) - (buttons & PadLeft ? 2 : 0);
        const int dy = (buttons & PadDown ? 2 : 0) - (buttons & PadUp ? 2 : 0);
        at.x = std::clamp(at.x + dx, 0, Screen.width - Cell.width);
        at.y = std::clamp(at.y + dy, 0, Screen.height - Cell.height);
        if (dx || dy) row = dx < 0 ? 1 : dx > 0 ? 2 : dy > 0 ? 0 : 3;
        walkFrames = dx || dy ? walkFrames + 1 : 0;
    }
    int SpriteIndex() const { return row * 3 + (walkFrames ? walkFrames / 8 % 2 * 2 : 1); }
    bool Reaches(Point lantern) const { return std::abs(at.x - lantern.x) < 20 && std::abs(at.y - lantern.y) < 20; }
};

static Point RandomPosition() {
    static std::mt19937 random(std::random_device{}());
    return {int(random() % (Screen.width - Cell.width)), int(random() % (Screen.height - Cell.height))};
}

static void Play(const Files& files) {
    size_t best = 0;
    std::ifstream("best.txt") >> best;
    Hero hero;
    Point unlit = RandomPosition();
    std::vector<Point> lit;
    for (const int64_t end = GetMillisecondTime() + GameTime; NextFrame();) {
        const int64_t remaining = std::max<int64_t>(end - GetMillisecondTime(), 0);
        if (remaining) hero.Walk(GetPadButtons(1 + WithKeyboard));
        if (remaining && hero.Reaches(unlit)) {
            PlaySound(files.bell);
            lit.push_back(std::exchange(unlit, RandomPosition()));
            if (lit.size() > best) std::ofstream("best.txt") << (best = lit.size());
        }
        DrawBox({0, 0, Screen.width, Screen.height}, {40, 70, 80});
        DrawTexture(files.things[6], unlit);
        for (const Point& lantern : lit) DrawTexture(files.things[7], lantern);
        DrawTexture(files.hero[size_t(hero.SpriteIndex())], hero.at);
        DrawText(FormatText("%d s   Lit: %d   Best: %d", (remaining + 999) / 1000, lit.size(), best), {8, 6});
    }
}

int main() {
    SetFolder(ProgramFolder() + "data");
    SetMainWindowTitle("Lanterns");
    SetWindowScaleRate(3, 3);
    if (!ChangeScreenMode(Screen) || !StartLibrary()) return 1;  // the reason is printed to standard error
    const Files files;
    for (const int all = CountLoads(); CountLoads() && NextFrame();)
        DrawBox({60, 116, 60 + 200 * (all - CountLoads()) / all, 124}, {255, 200, 80});
    if (!files.hero.empty() && !files.things.empty()) Play(files);
}
