// Calls the sound, movie and font functions with random arguments. No call may overflow, access memory out of bounds or
// hang.
#include "library/font/font.h"
#include "library/movie/movie.h"
#include "library/sound/memory_sound.h"
#include "library/sound/sound_handles.h"
#include "tests/library/graphics/graphics_test.h"
#include "tests/library/random_calls.h"
#include "tests/support/media.h"
#include "tests/support/support.h"

using namespace library;

namespace {

// A pool of handles of one type. Each new handle replaces a random one, but never the first.
struct Handles {
    std::vector<int> all = std::vector<int>(5, -1);
    int Any(Numbers& any) const { return any.Below(50) ? all[size_t(any.Below(int(all.size())))] : any.Int(); }
    void Keep(int handle, Numbers& any) {
        if (handle < 0) return;
        int& slot = all[size_t(1 + any.Below(int(all.size()) - 1))];
        DeleteHandle(slot);
        slot = handle;
    }
};

struct World {
    std::string tune, song, tunePath, moviePath;
    Handles sounds, memorySounds, movies, fonts;
    Numbers any{0};
};

// Returns a frame count that is usually small enough to process quickly, and occasionally extreme.
int64_t AnyFrames(Numbers& any) {
    return any.Below(9) ? any.Below(3000) : any.Int() * int64_t(any.Bool() ? 1 : 1 << 30);
}
SoundOptions AnyLoad(Numbers& any) {
    return {.storage = SoundOptions::Storage(any.Below(3)),
            .voices = any.Int(),
            .readsLoop = any.Bool(),
            .loop = any.Bool() ? LoopArea{} : LoopArea{AnyFrames(any), AnyFrames(any)}};
}
FontSettings AnyFont(Numbers& any) {
    return {.face = any.Bool() ? "@IPAGothic" : "",
            .size = any.Below(20) ? any.Below(60) : any.Int(),
            .thickness = any.Int(),
            .smoothing = Smoothing(any.Below(9) ? any.Below(5) : any.Below(256)),
            .outline = any.Below(20) ? any.Below(9) : any.Int(),
            .italic = any.Bool(),
            .spacing = any.Int(),
            .charSet = FontCharSet(any.Below(256))};
}

constexpr Call<World> Calls[] = {
    {"LoadSound",
     [](World& w, Numbers& any) {
         UseOldVolumes(any.Bool());
         const SoundOptions options = AnyLoad(any);
         const std::string& file = any.Bool() ? w.tune : w.song;
         w.sounds.Keep(LoadSound(support::Bytes(file), options).ValueOr(-1), any);
         w.sounds.Keep(LoadSound(w.tunePath, options).ValueOr(-1), any);
         const SoundPart parts[] = {{.path = w.tunePath, .repeats = any.Int()},
                                    {.file = support::Bytes(w.tune), .repeats = any.Int()}};
         w.sounds.Keep(LoadSound(parts, options).ValueOr(-1), any);
     }},
    {"sound players",
     [](World& w, Numbers& any) {
         DeleteHandle(MakeSoundPlayer(any.Int(), any.Int()).ValueOr(-1));
         const int player = MakeSoundPlayer(8000, 1 + any.Below(2)).ValueOr(-1);
         const float samples[] = {any.Float(), any.Float(), any.Float()};
         QueueSamples(player, samples), QueueSamples(w.sounds.Any(any), samples);
         CountQueuedFrames(player), CountQueuedFrames(w.sounds.Any(any));
         w.sounds.Keep(player, any);
     }},
    {"DuplicateSound",
     [](World& w, Numbers& any) { w.sounds.Keep(DuplicateSound(w.sounds.Any(any), any.Int()).ValueOr(-1), any); }},
    {"PlaySound",
     [](World& w, Numbers& any) {
         PlaySound(w.sounds.Any(any), any.Bool() ? PlayType::Once : PlayType::Looping, any.Bool());
     }},
    {"StopSound", [](World& w, Numbers& any) { StopSound(w.sounds.Any(any)); }},
    {"sound settings",
     [](World& w, Numbers& any) {
         SetSoundVolume(w.sounds.Any(any), any.Int()), SetSoundLevel(w.sounds.Any(any), any.Int());
         SetSoundPan(w.sounds.Any(any), any.Int()), SetSoundKey(w.sounds.Any(any), any.Int());
         SetSoundFrequency(w.sounds.Any(any), any.Int());
     }},
    {"sound positions",
     [](World& w, Numbers& any) {
         SetSoundPosition(w.sounds.Any(any), AnyFrames(any));
         SetSoundLoop(w.sounds.Any(any), {AnyFrames(any), AnyFrames(any)});
     }},
    {"sound queries",
     [](World& w, Numbers& any) {
         const int sound = w.sounds.Any(any);
         const SoundState state = GetSoundState(sound).value_or(SoundState{});
         IsSoundPlaying(sound), LacksSoundFont(sound), state.ToMs(AnyFrames(any)), state.ToFrames(AnyFrames(any));
     }},
    {"HoldSounds", [](World&, Numbers& any) { HoldSounds(any.Bool()); }},

    {"MakeMemorySound",
     [](World& w, Numbers& any) {
         const auto type = SampleType(any.Below(3));
         DeleteHandle(MakeMemorySound({any.Int(), any.Int(), type}, any.Int()).ValueOr(-1));
         const MemorySoundFormat format = {any.Below(9) ? 8000 : any.Int(), 1 + any.Below(2), type};
         w.memorySounds.Keep(MakeMemorySound(format, any.Below(3000)).ValueOr(-1), any);
     }},
    {"memory sound edits",
     [](World& w, Numbers& any) {
         CopyMemorySound(w.memorySounds.Any(any), w.memorySounds.Any(any));
         ResampleMemorySound(w.memorySounds.Any(any), w.memorySounds.Any(any));
         TimeStretchMemorySound(w.memorySounds.Any(any), w.memorySounds.Any(any));
         float samples[7] = {any.Float(), any.Float()};
         WriteMemorySound(w.memorySounds.Any(any), AnyFrames(any), samples);
         ReadMemorySound(w.memorySounds.Any(any), AnyFrames(any), samples);
     }},
    {"MakeSound",
     [](World& w, Numbers& any) {
         SoundOptions options = AnyLoad(any);
         options.pitch = any.Real(), options.length = any.Below(9) ? any.Below(30) / 10. : any.Real();
         w.sounds.Keep(MakeSound(w.memorySounds.Any(any), options).ValueOr(-1), any);
     }},

    {"load a movie", [](World& w, Numbers& any) { w.movies.Keep(LoadTexture(w.moviePath).ValueOr(-1), any); }},
    {"PlayMovie", [](World& w, Numbers& any) { PlayMovie(w.movies.Any(any), any.Bool()), PlayMovie(any.Int()); }},
    {"PauseMovie", [](World& w, Numbers& any) { PauseMovie(w.movies.Any(any)); }},
    {"SeekMovie",
     [](World& w, Numbers& any) { SeekMovie(w.movies.Any(any), any.Bool() ? any.Below(1000) : any.Int()); }},
    {"SetMovieVolume", [](World& w, Numbers& any) { SetMovieVolume(w.movies.Any(any), any.Int()); }},
    {"SetMovieSpeed", [](World& w, Numbers& any) { SetMovieSpeed(w.movies.Any(any), any.Real()); }},
    {"GetMovieState", [](World& w, Numbers& any) { GetMovieState(w.movies.Any(any)), UpdateMovieFrame(any.Int()); }},
    {"SetMovieFrameCallback",
     [](World& w, Numbers& any) {
         SetMovieFrameCallback(w.movies.Any(any),
                               [](int texture, int64_t frame) { SeekMovie(texture, int(frame) * 90); });
     }},
    {"draw a movie",
     [](World& w, Numbers& any) { DrawTexture(w.movies.Any(any), any.PlaceF(), any.Ink()), PresentFrame(); }},
    {"pause or resume all movies",
     [](World&, Numbers& any) { any.Bool() ? PauseMoviesOnDeactivate() : ResumeMoviesAfterActivate(); }},

    {"MakeFont", [](World& w, Numbers& any) { w.fonts.Keep(MakeFont(AnyFont(any)).ValueOr(-1), any); }},
    {"the default font",
     [](World&, Numbers& any) {
         SetDefaultFont(AnyFont(any));
         if (any.Bool()) SetDefaultFontSize(any.Int()), SetDefaultFontThickness(any.Int());
         if (any.Bool())
             SetDefaultFontSmoothing(Smoothing(any.Below(256))), SetDefaultFontOutline(any.Int()),
                 SetDefaultFontSpacing(any.Int());
         DrawText("Ag", any.PlaceF(), {}, any.Ink());
     }},
    {"ClearGlyphs", [](World&, Numbers&) { ClearGlyphs(); }},
    {"AddFontImage",
     [](World& w, Numbers& any) {
         (void)AddFontImage(w.fonts.Any(any), any.Bool() ? "A" : "一", w.movies.Any(any), {any.Int(), any.Int()},
                            any.Int());
     }},
    {"bitmap fonts",
     [](World& w, Numbers& any) {
         const auto letters = MakeBitmapFont(w.fonts.Any(any), "Ag一");
         if (letters) w.fonts.Keep(LoadFont(*letters, any.Bool() ? any.Below(9) : any.Int()).ValueOr(-1), any);
     }},
    {"draw and measure text",
     [](World& w, Numbers& any) {
         const int font = w.fonts.Any(any);
         DrawText("Ag\n一", any.PlaceF(), {.font = font, .vertical = any.Bool()}, any.Ink());
         DrawText("Ag", any.PlaceF(), {.font = font, .scale = any.PlaceF(), .vertical = any.Bool()}, any.Ink());
         DrawText("Ag", any.PlaceF(),
                  {.font = font, .scale = any.PlaceF(), .centre = any.PlaceF(), .angle = any.Real()}, any.Ink());
         SetFontSpacing(font, any.Int());
         GetTextSize("Ag一", font, any.Bool()), GetFontState(font), IsFontTextureCached(font);
     }},
};

class RandomMediaCalls : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        ASSERT_TRUE(OpenGraphics(GetParam()));
        StartFonts(), StartSound(), StartMovies();
    }
    void TearDown() override {
        EndMovies();
        EndSound();
        UseOldVolumes(false);
        EndFonts();
        CloseGraphics();
    }
};
INSTANTIATE_TEST_SUITE_P(, RandomMediaCalls, testing::Values(Renderer::Software, Renderer::OpenGL3), NameOfWay);

}  // namespace

TEST_P(RandomMediaCalls, SurviveExtremeArguments) {
    const support::TemporaryFolder folder;
    using namespace std::string_literals;
    World world = {.tune = support::MakeWave(8000, 2, support::MakeMusic(8000, 2, 0.3)),
                   .song =
                       "MThd\0\0\0\6\0\0\0\1\0\x60MTrk\0\0\0\f"s
                       "\x00\x90\x3C\x40\x60\x80\x3C\x40\x00\xFF\x2F\x00"s,
                   .tunePath = folder / "tune.wav",
                   .moviePath = folder / "movie.ogv"};
    support::WriteText(world.tunePath, world.tune);
    support::RunFfmpeg(
        "-f lavfi -i testsrc=s=32x16:r=25:d=1 -f lavfi -i sine=r=48000:d=1 -c:v libtheora -c:a libvorbis " +
        world.moviePath);
    world.sounds.all[0] = LoadSound(world.tunePath, {.voices = 3}).ValueOr(-1);
    world.memorySounds.all[0] = LoadMemorySound(world.tunePath).ValueOr(-1);
    world.movies.all[0] = LoadTexture(world.moviePath).ValueOr(-1);
    world.fonts.all[0] = MakeFont({.size = 20}).ValueOr(-1);
    for (const Handles* handles : {&world.sounds, &world.memorySounds, &world.movies, &world.fonts})
        ASSERT_GE(handles->all[0], 0);
    CallAtRandom<World>(Calls, world, 1500);
}
