// Music, ambient sounds and sound effects. One piece of music and one ambient sound play at a time, and the next one
// cross-fades with the last. Effects play in any number, as `SoundEffects` says.
//
// Every sound is an entry of the system database: its file, volume and tempo in percent, and where its loop begins. A
// sound that a script names by file gets one of the ten spare entries at the end of its list.
#pragma once
#include <algorithm>
#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "game/data/limits.h"
#include "game/data/paths.h"
#include "game/presentation/sound_effects.h"
#include "game/presentation/sound_files.h"
#include "game/state/system_state.h"
#include "game/state/tween.h"
#include "library/core/owned_handle.h"

namespace varn {

struct Game;

struct SoundFilePlay {
    int kind = 0;      // as in SoundManager::Kind
    std::string text;  // the file; more lines stand for volume, tempo and third. "INITIALIZE" ends and forgets all
    int frames = 0;    // in which what plays already takes its new volume
    int volume = 100, tempo = 100;  // percent
    int third = 0;                  // where the loop begins, ms, or the key of a MIDI file
    int startMs = 0;
};

class SoundManager {
public:
    enum Kind { Music, Ambience, Effect };

    // Entry -1 stops. `frames`: how long music fades, or how much later effects play or stop. `tag` names an effect,
    // and those that stop; -1: all.
    void PlayListed(Game& game, int kind, int entry, int frames = 0, int startMs = 0, int tag = -1);
    // Prepares a file: the entry for PlayListed, -1 when there is none. There is nothing to play when the file plays
    // already, which then takes the new volume and tempo, nor for an effect that can't be loaded.
    std::optional<int> PlayFile(Game& game, const SoundFilePlay& play);
    void PlaySystemSound(Game& game, int entry);  // of choices; -1 none

    // Volume and tempo of what plays, in percent; what is empty stays. Without both a new master volume is taken over.
    void Change(Game& game, int kind, std::optional<int> volume, std::optional<int> tempo, int frames);
    void TakeListedVolume(Game& game, int kind, int frames);  // again, whatever scripts have made of it

    void UpdateFades(Game& game);  // one frame

    // A script will play that file, or without one the entry: it is loaded beside the next frames.
    void Expect(const Game& game, int kind, int entry, std::string_view text);
    void ExpectNothing() { files.ExpectNothing(); }
    void LoadAhead(const Game& game);  // for every frame

    bool LoadListedSound(Game& game, int kind, int entry);  // ahead of its use; false: reported
    void ReleaseSound(Game& game, int kind, int entry);     // not what plays
    void UnloadIdleSounds();                                // all that don't play
    void Forget(const IsChanged& isChanged);                // what plays goes on until its next use
    void Reset();                                           // ends and forgets all
    void ResumeAfterLoad(Game& game);                       // plays what the loaded state says

    bool IsFading(int kind) const { return channels[size_t(kind)].fade.left >= 0; }  // music or ambient sound
    int GetPositionMs(int kind) const;                                               // 0 when none plays
    int GetLengthMs(int kind) const;
    int CountEffects(int tag) const { return effects.Count(tag); }  // that play or wait; -1: all
    std::vector<std::string> LoadedNames(int kind) const;

private:
    struct Sound {  // a loaded file
        library::OwnedHandle handle;
        int frequency = 0;  // its own, Hz
        bool isMidi = false;
        bool rests = false;     // a song, while it is silent
        bool outdated = false;  // its file has changed since
    };
    using SoundPtr = std::shared_ptr<Sound>;
    // Music or ambient sound. Volumes are percent.
    struct Channel {
        SoundPtr current, outgoing;
        Tween<double> volume;       // of what plays
        double outgoingVolume = 0;  // where its fading out began
        Progress fade = {-1, 0};

        double OutgoingNow() const { return Tween<double>{0, outgoingVolume}.At(fade); }
        void StartFade(int frames) {
            frames = std::clamp(frames, 0, limits::Frames) + 1;  // the first one shows where it begins
            fade = {frames, frames};
        }
    };

    SoundFiles files;
    std::array<std::map<SoundKey, SoundPtr>, 3> loaded;
    std::array<Channel, 2> channels;
    SoundEffects effects;
    std::array<int, 3> nextSpare{};  // 0 to 9
    bool midiTold = false;           // that it can't be heard
    bool listSeen = false;           // for decoders that its sounds need

    static ListedSound Find(const Game& game, int kind, int number);
    static SoundKey KeyOf(const ListedSound& listed) {
        return {listed.byFile ? -1 : listed.entry, listed.file, listed.third};
    }
    SoundPtr Load(Game& game, int kind, const ListedSound& listed);
    SoundPtr LoadFile(Game& game, int kind, const ListedSound& listed);  // null: reported
    void PlayMusic(Game& game, int kind, int number, int frames, int startMs);
    void PlayEffect(Game& game, int number, int delay, int tag);
    void Begin(const Game& game, const ListedSound& listed, Sound& sound, int startMs);
    void Jump(Sound& sound, int startMs, int third);
    void SetTempo(const Sound& sound, int percent);
    void SetVolume(const Game& game, Sound& sound, double percent);
    void Release(int kind, SoundPtr& sound);
    void UpdateMusic(Game& game, int kind);
    void TellOfSilentMidi();
};

}  // namespace varn
