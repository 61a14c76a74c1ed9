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
    // The test puts a working handle in the first slot. The others hold -1 until Keep fills them.
    std::vector<int> all = std::vector<int>(5, -1);
    int Pick(RandomValues& random) const {
        // One draw in 50 gives an arbitrary integer, which may not be a handle at all.
        return random.Below(50) ? all[size_t(random.Below(int(all.size())))] : random.Int();
    }
    void Keep(int handle, RandomValues& random) {
        // Creation calls pass ValueOr(-1), so a failure ends here and leaves the pool as it was.
        if (handle < 0) return;
        // With five slots this gives 1 + (0 to 3), so slot 0 is never chosen.
        int& slot = all[size_t(1 + random.Below(int(all.size()) - 1))];
        // Keeps the number of live handles bounded, however many calls are made.
        DeleteHandle(slot);
        slot = handle;
    }
};

struct Resources {
    // The first two strings hold the contents of files, the last two hold paths.
    std::string waveFile, midiFile, wavePath, moviePath;
    // Separate pools make most calls receive a handle of the type they expect, so they get past
    // the handle check and reach the code behind it.
    Handles sounds, memorySounds, movies, fonts;
    RandomValues random{0};
};

// Returns a frame count that is usually small enough to process quickly, and occasionally extreme.
int64_t RandomFrameCount(RandomValues& random) {
    // The factor is converted to 64 bits before multiplying, so the product can't overflow:
    // INT_MIN * 2^30 is -2^61.
    return random.Below(9) ? random.Below(3000) : random.Int() * int64_t(random.Bool() ? 1 : 1 << 30);
}
SoundOptions RandomSoundOptions(RandomValues& random) {
    return {.storage = SoundOptions::Storage(random.Below(3)),
            .voices = random.Int(),
            .readsLoop = random.Bool(),
            .loop = random.Bool() ? LoopArea{} : LoopArea{RandomFrameCount(random), RandomFrameCount(random)}};
}
// In 19 of 20 draws the size is below 60 and the outline below 9, which keeps most glyphs cheap to
// make. Smoothing is mostly 0 to 4 but sometimes any byte value, so values without a named
// constant can occur too.
FontSettings RandomFont(RandomValues& random) {
    return {.face = random.Bool() ? "@IPAGothic" : "",
            .size = random.Below(20) ? random.Below(60) : random.Int(),
            .thickness = random.Int(),
            .smoothing = Smoothing(random.Below(9) ? random.Below(5) : random.Below(256)),
            .outline = random.Below(20) ? random.Below(9) : random.Int(),
            .italic = random.Bool(),
            .spacing = random.Int(),
            .charSet = FontCharSet(random.Below(256))};
}

constexpr Call<Resources> Calls[] = {
    {"LoadSound",
     [](Resources& r, RandomValues& random) {
         // This is a global setting that stays in force for later entries. TearDown resets it.
         UseOldVolumes(random.Bool());
         const SoundOptions options = RandomSoundOptions(random);
         const std::string& file = random.Bool() ? r.waveFile : r.midiFile;
         // The same options are used for all three ways of loading: from memory, from a path and
         // from a list of parts that mixes both.
         r.sounds.Keep(LoadSound(support::Bytes(file), options).ValueOr(-1), random);
         r.sounds.Keep(LoadSound(r.wavePath, options).ValueOr(-1), random);
         const SoundPart parts[] = {{.path = r.wavePath, .repeats = random.Int()},
                                    {.file = support::Bytes(r.waveFile), .repeats = random.Int()}};
         r.sounds.Keep(LoadSound(parts, options).ValueOr(-1), random);
     }},
    {"sound players",
     [](Resources& r, RandomValues& random) {
         // Only the creation is tested with extreme arguments, so the result is deleted at once.
         // The player made next has ordinary ones and goes into the pool.
         DeleteHandle(MakeSoundPlayer(random.Int(), random.Int()).ValueOr(-1));
         const int player = MakeSoundPlayer(8000, 1 + random.Below(2)).ValueOr(-1);
         const float samples[] = {random.Float(), random.Float(), random.Float()};
         // The comma operator runs its operands from left to right, so the new player gets its
         // samples first. The sound picked next may be of any kind, not only a player.
         QueueSamples(player, samples), QueueSamples(r.sounds.Pick(random), samples);
         CountQueuedFrames(player), CountQueuedFrames(r.sounds.Pick(random));
         r.sounds.Keep(player, random);
     }},
    {"DuplicateSound",
     [](Resources& r, RandomValues& random) {
         // The duplicate can replace its own original in the pool, so duplicates must keep working
         // after the original is deleted.
         r.sounds.Keep(DuplicateSound(r.sounds.Pick(random), random.Int()).ValueOr(-1), random);
     }},
    {"PlaySound",
     [](Resources& r, RandomValues& random) {
         PlaySound(r.sounds.Pick(random), random.Bool() ? PlayType::Once : PlayType::Looping, random.Bool());
     }},
    {"StopSound", [](Resources& r, RandomValues& random) { StopSound(r.sounds.Pick(random)); }},
    {"sound settings",
     [](Resources& r, RandomValues& random) {
         // Each setter picks its own sound, so one invalid handle doesn't spoil the whole entry.
         SetSoundVolume(r.sounds.Pick(random), random.Int()), SetSoundLevel(r.sounds.Pick(random), random.Int());
         SetSoundPan(r.sounds.Pick(random), random.Int()), SetSoundKey(r.sounds.Pick(random), random.Int());
         SetSoundFrequency(r.sounds.Pick(random), random.Int());
     }},
    {"sound positions",
     [](Resources& r, RandomValues& random) {
         SetSoundPosition(r.sounds.Pick(random), RandomFrameCount(random));
         SetSoundLoop(r.sounds.Pick(random), {RandomFrameCount(random), RandomFrameCount(random)});
     }},
    {"sound queries",
     [](Resources& r, RandomValues& random) {
         const int sound = r.sounds.Pick(random);
         // A handle without a state falls back to a default one, so the conversions below are also
         // tried on that.
         const SoundState state = GetSoundState(sound).value_or(SoundState{});
         IsSoundPlaying(sound), LacksSoundFont(sound), state.ToMs(RandomFrameCount(random)),
             state.ToFrames(RandomFrameCount(random));
     }},
    {"HoldSounds", [](Resources&, RandomValues& random) { HoldSounds(random.Bool()); }},

    {"MakeMemorySound",
     [](Resources& r, RandomValues& random) {
         const auto type = SampleType(random.Below(3));
         // Tries an extreme format and length, then deletes the result. The sound made next is at
         // most 2999 long and mostly has an ordinary format, so the pool fills with sounds that
         // the edits can process quickly.
         DeleteHandle(MakeMemorySound({random.Int(), random.Int(), type}, random.Int()).ValueOr(-1));
         const MemorySoundFormat format = {random.Below(9) ? 8000 : random.Int(), 1 + random.Below(2), type};
         r.memorySounds.Keep(MakeMemorySound(format, random.Below(3000)).ValueOr(-1), random);
     }},
    {"memory sound edits",
     [](Resources& r, RandomValues& random) {
         // The two picks are independent, so a sound can be both source and target, here and in
         // the next two calls.
         CopyMemorySound(r.memorySounds.Pick(random), r.memorySounds.Pick(random));
         ResampleMemorySound(r.memorySounds.Pick(random), r.memorySounds.Pick(random));
         TimeStretchMemorySound(r.memorySounds.Pick(random), r.memorySounds.Pick(random));
         // The five values not listed are zero.
         float samples[7] = {random.Float(), random.Float()};
         WriteMemorySound(r.memorySounds.Pick(random), RandomFrameCount(random), samples);
         ReadMemorySound(r.memorySounds.Pick(random), RandomFrameCount(random), samples);
     }},
    {"MakeSound",
     [](Resources& r, RandomValues& random) {
         SoundOptions options = RandomSoundOptions(random);
         // The length is 0 to 2.9 in eight of nine draws, which keeps most results short. The
         // pitch has no such limit.
         options.pitch = random.Real(), options.length = random.Below(9) ? random.Below(30) / 10. : random.Real();
         r.sounds.Keep(MakeSound(r.memorySounds.Pick(random), options).ValueOr(-1), random);
     }},

    {"load a movie",
     [](Resources& r, RandomValues& random) { r.movies.Keep(LoadTexture(r.moviePath).ValueOr(-1), random); }},
    {"PlayMovie",
     [](Resources& r, RandomValues& random) {
         PlayMovie(r.movies.Pick(random), random.Bool()), PlayMovie(random.Int());
     }},
    {"PauseMovie", [](Resources& r, RandomValues& random) { PauseMovie(r.movies.Pick(random)); }},
    {"SeekMovie",
     [](Resources& r, RandomValues& random) {
         SeekMovie(r.movies.Pick(random), random.Bool() ? random.Below(1000) : random.Int());
     }},
    {"SetMovieVolume", [](Resources& r, RandomValues& random) { SetMovieVolume(r.movies.Pick(random), random.Int()); }},
    {"SetMovieSpeed", [](Resources& r, RandomValues& random) { SetMovieSpeed(r.movies.Pick(random), random.Real()); }},
    {"GetMovieState",
     [](Resources& r, RandomValues& random) { GetMovieState(r.movies.Pick(random)), UpdateMovieFrame(random.Int()); }},
    {"SetMovieFrameCallback",
     [](Resources& r, RandomValues& random) {
         // Seeks from inside the movie's own frame callback, so the position changes while a frame
         // is being handled. The callback stays set after this entry returns, so it must not refer
         // to anything local.
         SetMovieFrameCallback(r.movies.Pick(random),
                               [](int texture, int64_t frame) { SeekMovie(texture, int(frame) * 90); });
     }},
    {"draw a movie",
     [](Resources& r, RandomValues& random) {
         DrawTexture(r.movies.Pick(random), random.PositionF(), random.Ink()), PresentFrame();
     }},
    {"pause or resume all movies",
     [](Resources&, RandomValues& random) { random.Bool() ? PauseMoviesOnDeactivate() : ResumeMoviesAfterActivate(); }},

    {"MakeFont",
     [](Resources& r, RandomValues& random) { r.fonts.Keep(MakeFont(RandomFont(random)).ValueOr(-1), random); }},
    {"the default font",
     [](Resources&, RandomValues& random) {
         // The defaults stay in force, so later entries that name no font are affected too.
         SetDefaultFont(RandomFont(random));
         if (random.Bool()) SetDefaultFontSize(random.Int()), SetDefaultFontThickness(random.Int());
         // The commas make one statement of the three calls, so all of them depend on the
         // condition.
         if (random.Bool())
             SetDefaultFontSmoothing(Smoothing(random.Below(256))), SetDefaultFontOutline(random.Int()),
                 SetDefaultFontSpacing(random.Int());
         // Names no font, so that the defaults set above are put to use.
         DrawText("Ag", random.PositionF(), {}, random.Ink());
     }},
    {"ClearGlyphs", [](Resources&, RandomValues&) { ClearGlyphs(); }},
    {"AddFontImage",
     [](Resources& r, RandomValues& random) {
         (void)AddFontImage(r.fonts.Pick(random), random.Bool() ? "A" : "一", r.movies.Pick(random),
                            {random.Int(), random.Int()}, random.Int());
     }},
    {"bitmap fonts",
     [](Resources& r, RandomValues& random) {
         // Makes a round trip: the font data made here is loaded again as a new font. The picked
         // font may be invalid, so the result has to be checked before it is used.
         const auto bitmapFont = MakeBitmapFont(r.fonts.Pick(random), "Ag一");
         if (bitmapFont)
             r.fonts.Keep(LoadFont(*bitmapFont, random.Bool() ? random.Below(9) : random.Int()).ValueOr(-1), random);
     }},
    {"draw and measure text",
     [](Resources& r, RandomValues& random) {
         // Picked once, so that all the calls below work on the same font.
         const int font = r.fonts.Pick(random);
         DrawText("Ag\n一", random.PositionF(), {.font = font, .vertical = random.Bool()}, random.Ink());
         DrawText("Ag", random.PositionF(), {.font = font, .scale = random.PositionF(), .vertical = random.Bool()},
                  random.Ink());
         DrawText("Ag", random.PositionF(),
                  {.font = font, .scale = random.PositionF(), .centre = random.PositionF(), .angle = random.Real()},
                  random.Ink());
         // Set after the draws, so it first affects the measurement below. It stays with the font,
         // and slot 0 is never replaced, so its font carries the last spacing through the rest of
         // the run.
         SetFontSpacing(font, random.Int());
         GetTextSize("Ag一", font, random.Bool()), GetFontState(font), IsFontTextureCached(font);
     }},
};

class RandomMediaCalls : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override {
        // SDL reads this when it opens audio, so it must be set before StartSound. The dummy
        // driver needs no audio device.
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        ASSERT_TRUE(OpenGraphics(GetParam()));
        StartFonts(), StartSound(), StartMovies();
    }
    void TearDown() override {
        // The reverse order of SetUp: movies end first, while sound and graphics are still
        // running.
        EndMovies();
        EndSound();
        // Restores the global setting that the LoadSound entry changes, so that later tests in
        // this process don't inherit it.
        UseOldVolumes(false);
        EndFonts();
        CloseGraphics();
    }
};
INSTANTIATE_TEST_SUITE_P(, RandomMediaCalls, testing::Values(Renderer::Software, Renderer::OpenGL3), RendererName);

}  // namespace

TEST_P(RandomMediaCalls, SurviveExtremeArguments) {
    // Declared before the resources so that it is destroyed after them. The files must exist
    // during the whole run, because entries keep loading them by path.
    const support::TemporaryFolder folder;
    using namespace std::string_literals;
    // The MIDI data contains zero bytes, so its literals need the s suffix. As a plain C string it
    // would end after "MThd".
    Resources resources = {.waveFile = support::MakeWave(8000, 2, support::MakeMusic(8000, 2, 0.3)),
                           .midiFile =
                               "MThd\0\0\0\6\0\0\0\1\0\x60MTrk\0\0\0\f"s
                               "\x00\x90\x3C\x40\x60\x80\x3C\x40\x00\xFF\x2F\x00"s,
                           .wavePath = folder / "tune.wav",
                           .moviePath = folder / "movie.ogv"};
    // Writes the same bytes that are kept in memory, so both ways of loading get the same sound.
    support::WriteText(resources.wavePath, resources.waveFile);
    // Makes a movie of one second and 32x16 pixels, small enough to be loaded many times, with a
    // sound track so that the volume and speed calls have audio to work on.
    support::RunFfmpeg(
        "-f lavfi -i testsrc=s=32x16:r=25:d=1 -f lavfi -i sine=r=48000:d=1 -c:v libtheora -c:a libvorbis " +
        resources.moviePath);
    resources.sounds.all[0] = LoadSound(resources.wavePath, {.voices = 3}).ValueOr(-1);
    resources.memorySounds.all[0] = LoadMemorySound(resources.wavePath).ValueOr(-1);
    resources.movies.all[0] = LoadTexture(resources.moviePath).ValueOr(-1);
    resources.fonts.all[0] = MakeFont({.size = 20}).ValueOr(-1);
    // Stops unless each pool has a working handle in slot 0. Without one, the calls could all fail
    // early and the test would pass without reaching much code.
    for (const Handles* handles : {&resources.sounds, &resources.memorySounds, &resources.movies, &resources.fonts})
        ASSERT_GE(handles->all[0], 0);
    MakeRandomCalls<Resources>(Calls, resources, 1500);
}
