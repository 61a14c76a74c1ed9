// Sound: what plays has a handle, loops, fades by its loudness, changes its speed and stands to the left or right.
// Short sounds are decoded when they are loaded and play up to ten times at once. Music stays compressed and is decoded
// while it plays, on a thread of its own; so is all that plays as one sound: several files in a row, a MIDI song, and
// samples that the program makes. All of it is mixed here and goes to one output.
//
// Positions and lengths count frames: one sample for each channel. A call on a sound that is gone does nothing.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "library/core/handles.h"
#include "library/core/result.h"

namespace library {

void StartSound();  // without an output the program is silent
void EndSound();

void UseOldVolumes(bool old);  // volume curve of old game data

// From its end, or the sound's last frame, a sound goes back to the start, however it is played; without a start only
// when it plays over and over. In frames; -1: not given.
struct LoopArea {
    int64_t start = -1, end = -1;
    bool operator==(const LoopArea&) const = default;
};

struct SoundLoad {
    enum Keep : uint8_t { Decoded, Compressed, OnDisk };
    Keep keep = Decoded;                       // long sounds and those with a loop stay compressed
    int voices = 1;                            // how often it can play at once, at most 10; only decoded ones
    bool readsLoop = true;                     // the loop that the file names,
    bool readsLoopText = true;                 // or the text beside it
    LoopArea loop = {};                        // wins over that
    double pitch = 1, length = 1;              // 2: an octave higher; twice as long. Such a sound is kept decoded
    bool stays = false;                        // DeleteAllSounds spares it
    std::vector<std::string> soundFonts = {};  // for a MIDI song, the best first; none: the system's
    std::string name = {};                     // for the log, of a file that comes as its bytes
};

// One song plays at a time: another one ends it.
Result<int> LoadSound(std::string_view path, const SoundLoad& load = {});
Result<int> LoadSound(std::span<const std::byte> file, const SoundLoad& load = {});  // the bytes are copied

// Several files as one sound, without a gap: an intro and then its loop is
//     const SoundPart parts[] = {{.path = "intro.ogg"}, {.path = "theme.ogg", .repeats = -1}};
// All have the same rate and channels. Played over and over, it begins with the first again. The length is that of all
// parts once. Places and loops can't be set in it.
struct SoundPart {
    std::string path = {};
    std::span<const std::byte> file = {};  // in place of a path
    int repeats = 0;                       // further times; -1: without end
};
Result<int> LoadSound(std::span<const SoundPart> parts, const SoundLoad& load = {});

Result<int> DuplicateSound(int sound, int voices);  // a new handle over the same samples; only of a decoded one
void DeleteAllSounds();                             // but those that stay; DeleteHandle deletes a single one

// A sound that plays what it is given, and silence while it has nothing.
Result<int> MakeSoundPlayer(int rate, int channels);
void QueueSamples(int player, std::span<const float> samples);  // side by side, full scale is 1; any amount
int64_t CountQueuedFrames(int player);                          // not heard yet

// Wait returns when the sound has ended or the program ends; the window, music and movies go on meanwhile. With restart
// a playing sound takes its next voice from the beginning; without, it goes on where it was, and one that plays already
// is left alone. A sound with a loop, which its file may name, lasts until the program ends.
enum class PlayType : uint8_t { Wait, Once, Looping = 3 };
void PlaySound(int sound, PlayType type = PlayType::Once, bool restart = true);
void StopSound(int sound);
bool IsSoundPlaying(int sound);

struct SoundState {
    int rate = 0, channels = 0, frequency = 0, level = 0, pan = 0;
    int64_t length = 0, position = 0;  // frames; those of a song at its written tempo
    LoopArea loop = {};
    bool isSong = false;  // MIDI
    int64_t ToMs(int64_t frames) const;
    int64_t ToFrames(int64_t ms) const;
};
std::optional<SoundState> GetSoundState(int sound);
bool LacksSoundFont(int sound);  // a song that is silent for want of one; known a moment after its load

void SetSoundVolume(int sound, int volume);       // 0 to 255, as loud as it sounds to the ear
void SetSoundLevel(int sound, int level);         // 0 to 10000, in hundredths of a decibel
void SetSoundPan(int sound, int pan);             // -10000 only left, 10000 only right
void SetSoundFrequency(int sound, int hz);        // -1: its own. A song takes it as its tempo and keeps its pitch
void SetSoundKey(int sound, int semitones);       // songs only
bool SetSoundPosition(int sound, int64_t frame);  // false beyond the end
bool SetSoundLoop(int sound, LoopArea loop);      // the same; -1 takes a point away

}  // namespace library
