// Every call for sounds, movies and fonts, with any numbers: nothing may overflow, leave its memory or take long.
#include "font/font.h"
#include "graphics/graphics_test.h"
#include "library/random_calls.h"
#include "movie/movie.h"
#include "sound/soft_sound.h"
#include "sound/sound.h"
#include "support/media.h"
#include "support/support.h"

using namespace library;

namespace {

// Some handles of a kind. New ones take the place of older ones; the first stays.
struct Handles {
    std::vector<int> all = std::vector<int>(5, -1);
    int Any(Numbers& any) const { return any.Below(50) ? all[size_t(any.Below(int(all.size())))] : any.Int(); }
    void Keep(int handle, Numbers& any) {
        if (handle < 0) return;
        int& place = all[size_t(1 + any.Below(int(all.size()) - 1))];
        DeleteHandle(place);
        place = handle;
    }
};

struct World {
    std::string tune, tunePath, moviePath;
    Handles sounds, softSounds, movies, fonts;
    Numbers any{0};
};

// A length that calls can be tried with in no time, or any.
int64_t AnyFrames(Numbers& any) {
    return any.Below(9) ? any.Below(3000) : any.Int() * int64_t(any.Bool() ? 1 : 1 << 30);
}
FontSettings AnyFont(Numbers& any) {
    constexpr int types[] = {0, 1, 2, 3, 0x12, 0x13, 0x22, 0x23, 0x32, 0x33};
    return {.size = any.Below(20) ? any.Below(60) : any.Int(),
            .thickness = any.Int(),
            .type = any.Below(9) ? types[any.Below(std::size(types))] : any.Int(),
            .edge = any.Below(20) ? any.Below(9) : any.Int(),
            .italic = any.Bool(),
            .space = any.Int()};
}

constexpr Call<World> Calls[] = {
    {"loads of sounds",
     [](World& w, Numbers& any) {
         SetSoundLoadDataType(any.Below(4)), SetSoundLoadDataType(any.Int());
         SetSoundLoadIgnoreLoopTags(any.Bool()), SetVolumeCurveFlag(any.Bool());
         w.sounds.Keep(LoadSoundHandleFromMemory(support::Bytes(w.tune), any.Int()), any);
         w.sounds.Keep(LoadSoundHandleFromFile(w.tunePath, any.Int()), any);
         w.sounds.Keep(LoadStreamedSoundFile(w.tunePath), any);
     }},
    {"DuplicateSoundHandle",
     [](World& w, Numbers& any) { w.sounds.Keep(DuplicateSoundHandle(w.sounds.Any(any), any.Int()), any); }},
    {"PlaySoundHandle",  // type 0 would wait for its end
     [](World& w, Numbers& any) { PlaySoundHandle(w.sounds.Any(any), any.Int() | 1, any.Bool()); }},
    {"StopSoundHandle", [](World& w, Numbers& any) { StopSoundHandle(w.sounds.Any(any)); }},
    {"volumes",
     [](World& w, Numbers& any) {
         SetSoundHandleVolume(any.Int(), w.sounds.Any(any)), SetSoundHandleVolumeLevel(any.Int(), w.sounds.Any(any));
     }},
    {"SetSoundHandleFrequency", [](World& w, Numbers& any) { SetSoundHandleFrequency(any.Int(), w.sounds.Any(any)); }},
    {"SetSoundHandlePositionMs",
     [](World& w, Numbers& any) { SetSoundHandlePositionMs(AnyFrames(any), w.sounds.Any(any)); }},
    {"loop points",
     [](World& w, Numbers& any) {
         SetSoundHandleLoopStart(AnyFrames(any), w.sounds.Any(any));
         SetSoundHandleLoopStartMs(AnyFrames(any), w.sounds.Any(any));
         SetSoundHandleLoopEnd(AnyFrames(any), w.sounds.Any(any));
     }},
    {"questions about sounds",
     [](World& w, Numbers& any) {
         const int sound = w.sounds.Any(any);
         IsSoundHandlePlaying(sound), GetSoundHandleFrequency(sound), GetSoundHandlePositionMs(sound);
         GetSoundHandleLengthMs(sound);
     }},
    {"PauseSoundsOnDeactivate", [](World&, Numbers& any) { PauseSoundsOnDeactivate(any.Bool()); }},

    {"CreateSoftSound",
     [](World& w, Numbers& any) {
         DeleteHandle(CreateSoftSound({any.Int(), any.Int()}, any.Int()));
         w.softSounds.Keep(CreateSoftSound({any.Below(9) ? 8000 : any.Int(), 1 + any.Below(2)}, any.Below(3000)), any);
     }},
    {"changes of soft sounds",
     [](World& w, Numbers& any) {
         CopySoftSound(w.softSounds.Any(any), w.softSounds.Any(any));
         ResampleSoftSound(w.softSounds.Any(any), w.softSounds.Any(any));
         TimeStretchSoftSound(w.softSounds.Any(any), w.softSounds.Any(any));
     }},
    {"MakeSoundFromSoftSound",
     [](World& w, Numbers& any) {
         const double pitch = any.Real(), length = any.Below(9) ? any.Below(30) / 10. : any.Real();
         w.sounds.Keep(MakeSoundFromSoftSound(w.softSounds.Any(any), any.Int(), pitch, length), any);
     }},

    {"a new movie", [](World& w, Numbers& any) { w.movies.Keep(LoadGraph(w.moviePath).Or(-1), any); }},
    {"PlayGraphMovie", [](World& w, Numbers& any) { PlayGraphMovie(w.movies.Any(any), any.Int()); }},
    {"PauseGraphMovie", [](World& w, Numbers& any) { PauseGraphMovie(w.movies.Any(any)); }},
    {"SeekGraphMovie",
     [](World& w, Numbers& any) { SeekGraphMovie(w.movies.Any(any), any.Bool() ? any.Below(1000) : any.Int()); }},
    {"SetGraphMovieVolume", [](World& w, Numbers& any) { SetGraphMovieVolume(any.Int(), w.movies.Any(any)); }},
    {"SetGraphMoviePlaySpeed", [](World& w, Numbers& any) { SetGraphMoviePlaySpeed(w.movies.Any(any), any.Real()); }},
    {"questions about movies",
     [](World& w, Numbers& any) {
         const int movie = w.movies.Any(any);
         GetGraphMovieTime(movie), GetGraphMoviePlayState(movie), GetGraphMovieFrameCount(movie);
         GetGraphMovieFramePeriodUs(movie), UpdateMovieFrame(any.Int());
     }},
    {"draws of movies",
     [](World& w, Numbers& any) { DrawGraph(w.movies.Any(any), any.PlaceF(), any.Ink()), PresentFrame(); }},
    {"pauses of all movies",
     [](World&, Numbers& any) { any.Bool() ? PauseMoviesOnDeactivate() : ResumeMoviesAfterActivate(); }},

    {"CreateFontToHandle", [](World& w, Numbers& any) { w.fonts.Keep(CreateFontToHandle(AnyFont(any)), any); }},
    {"the default font",
     [](World&, Numbers& any) {
         SetDefaultFont(AnyFont(any));
         if (any.Bool()) SetDefaultFontSize(any.Int()), SetDefaultFontThickness(any.Int());
         if (any.Bool()) SetDefaultFontType(any.Int()), SetDefaultFontSpace(any.Int());
         DrawText("Ag", any.PlaceF(), {}, any.Ink());
     }},
    {"RecreateAllFontHandles", [](World&, Numbers&) { RecreateAllFontHandles(); }},
    {"texts",
     [](World& w, Numbers& any) {
         const int font = w.fonts.Any(any);
         DrawText("Ag\n一", any.PlaceF(), {.font = font}, any.Ink());
         DrawText("Ag", any.PlaceF(), {.font = font, .scale = any.PlaceF()}, any.Ink());
         DrawText("Ag", any.PlaceF(),
                  {.font = font, .scale = any.PlaceF(), .centre = any.PlaceF(), .angle = any.Real()}, any.Ink());
         GetTextWidthWithFont("Ag一", font), GetFontHandleSize(font), IsFontTextureCached(font);
     }},
};

class RandomMediaCalls : public testing::TestWithParam<GraphicsApiType> {
protected:
    void SetUp() override {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        ASSERT_TRUE(OpenGraphics(GetParam()));
        ASSERT_EQ(InitFontSystem() | StartSoundSystem() | InitMovieSystem(), 0);
    }
    void TearDown() override {
        TerminateMovieSystem();
        EndSoundSystem();
        SetSoundLoadDataType(0);
        SetSoundLoadIgnoreLoopTags(false);
        SetVolumeCurveFlag(false);
        TerminateFontSystem();
        CloseGraphics();
    }
};
INSTANTIATE_TEST_SUITE_P(, RandomMediaCalls, testing::Values(GraphicsApiType::Software, GraphicsApiType::Direct3D11),
                         [](const auto& info) {
                             return info.param == GraphicsApiType::Software ? "Software" : "Device";
                         });

}  // namespace

TEST_P(RandomMediaCalls, BearAnyNumbers) {
    const support::TemporaryFolder folder;
    World world = {.tune = support::MakeWave(8000, 2, support::MakeMusic(8000, 2, 0.3)),
                   .tunePath = folder / "tune.wav",
                   .moviePath = folder / "movie.ogv"};
    support::WriteText(world.tunePath, world.tune);
    support::RunFfmpeg(
        "-f lavfi -i testsrc=s=32x16:r=25:d=1 -f lavfi -i sine=r=48000:d=1 -c:v libtheora -c:a libvorbis " +
        world.moviePath);
    world.sounds.all[0] = LoadSoundHandleFromFile(world.tunePath, 3);
    world.softSounds.all[0] = LoadSoftSound(world.tunePath);
    world.movies.all[0] = LoadGraph(world.moviePath).Or(-1);
    world.fonts.all[0] = CreateFontToHandle({.size = 20});
    for (const Handles* handles : {&world.sounds, &world.softSounds, &world.movies, &world.fonts})
        ASSERT_GE(handles->all[0], 0);
    CallAtRandom<World>(Calls, world, 1500);
}
