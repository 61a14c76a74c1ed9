// Music, ambient sounds and sound effects. One piece of music and one ambient sound play at a time, each cross-fading
// with its predecessor. Any number of effects can play at once; see `SoundEffects`.
//
// Every sound is an entry in the system database, which holds its file, its volume and tempo in percent, and its loop
// start. A sound that a script plays by file name is assigned one of the ten spare entries at the end of its list.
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

struct PlayFileOptions {
    int kind = 0;  // a SoundManager::Kind
    // The file name. Further lines override `volume`, `tempo` and `loopStartOrKey`. "INITIALIZE" stops and unloads all
    // sounds.
    std::string text;
    int frames = 0;                 // duration of the fade to the new volume if the file is already playing
    int volume = 100, tempo = 100;  // percent
    int loopStartOrKey = 0;         // loop start in ms, or the key shift of a MIDI file
    int startMs = 0;
};

class SoundManager {
public:
    enum Kind { Music, Ambience, Effect };

    // Plays a database entry, or stops playback if `entry` is -1. `frames` is the fade time for music and the delay for
    // effects. `tag` labels a new effect or selects the effects to stop; -1 stops all.
    void PlayListed(Game& game, int kind, int entry, int frames = 0, int startMs = 0, int tag = -1);
    // Assigns a spare entry to a file and returns it for PlayListed, or -1 if that fails. Returns an empty optional if
    // there is nothing to play: for "INITIALIZE", for an effect that can't be loaded, or if the file is already
    // playing, in which case it gets the new volume and tempo.
    std::optional<int> PlayFile(Game& game, const PlayFileOptions& options);
    void PlaySystemSound(Game& game, int entry);  // plays a sound effect for choices; -1 means none

    // Changes the volume and tempo, in percent, of the current music or ambient sound. An empty value is unchanged. If
    // both are empty, only applies the current master volume.
    void Change(Game& game, int kind, std::optional<int> volume, std::optional<int> tempo, int frames);
    void RestoreListedVolume(Game& game, int kind, int frames);  // as in the database

    void UpdateFades(Game& game);  // advances by one frame

    // Queues the file in `text` or, if that is empty, the entry's file for preloading in the background.
    void QueuePreload(const Game& game, int kind, int entry, std::string_view text);
    void ClearPreloadQueue() { files.ClearPreloadQueue(); }
    void Preload(const Game& game);  // advances preloading; call once per frame

    bool LoadListedSound(Game& game, int kind, int entry);  // loads in advance; reports a failure and returns false
    void ReleaseSound(Game& game, int kind, int entry);     // unloads the sound without interrupting playback
    void UnloadIdleSounds();                                // unloads all sounds that aren't playing
    void EvictChanged(const IsChanged& isChanged);          // a playing sound is reloaded when it is next started
    void Reset();                                           // stops and unloads all sounds
    void ResumeAfterLoad(Game& game);                       // starts the sounds recorded in the loaded save

    bool IsFading(int kind) const { return channels[size_t(kind)].fade.remaining >= 0; }  // for music or ambient sound
    int GetPositionMs(int kind) const;  // returns 0 if nothing is playing
    int GetLengthMs(int kind) const;
    int CountEffects(int tag) const { return effects.Count(tag); }  // playing or delayed; -1 counts all tags
    std::vector<std::string> LoadedNames(int kind) const;

private:
    struct Sound {  // a loaded file
        library::OwnedHandle handle;
        int frequency = 0;  // original sample rate, in Hz
        bool isMidi = false;
        bool paused = false;    // a MIDI song that is paused because it is silent
        bool outdated = false;  // its file has changed since it was loaded
    };
    using SoundPtr = std::shared_ptr<Sound>;
    // The music or the ambient sound. Volumes are in percent.
    struct Channel {
        SoundPtr current, outgoing;
        Tween<double> volume;       // volume of `current`
        double outgoingVolume = 0;  // volume of `outgoing` at the start of the fade
        Progress fade = {-1, 0};

        double OutgoingNow() const { return Tween<double>{0, outgoingVolume}.At(fade); }
        void StartFade(int frames) {
            frames = std::clamp(frames, 0, limits::Frames) + 1;  // the first frame uses the starting volume
            fade = {frames, frames};
        }
    };

    SoundFiles files;
    std::array<std::map<SoundKey, SoundPtr>, 3> loaded;
    std::array<Channel, 2> channels;
    SoundEffects effects;
    std::array<int, 3> nextSpare{};  // 0 to 9
    bool midiReported = false;       // the missing SoundFont has been reported
    bool listScanned = false;        // the database has been scanned for the decoders that its sounds need

    static ListedSound Find(const Game& game, int kind, int entry);
    static SoundKey KeyOf(const ListedSound& listed) {
        return {listed.byFile ? -1 : listed.entry, listed.file, listed.loopStartOrKey};
    }
    SoundPtr Load(Game& game, int kind, const ListedSound& listed);
    SoundPtr LoadFile(Game& game, int kind, const ListedSound& listed);  // reports a failure and returns null
    void PlayOnChannel(Game& game, int kind, int entry, int frames, int startMs);
    void PlayEffect(Game& game, int entry, int delay, int tag);
    void Begin(const Game& game, const ListedSound& listed, Sound& sound, int startMs);
    void PlayFrom(Sound& sound, int startMs, int loopStartOrKey);
    void SetTempo(const Sound& sound, int percent);
    void SetVolume(const Game& game, Sound& sound, double percent);
    void Release(int kind, SoundPtr& sound);
    void UpdateChannel(Game& game, int kind);
    void ReportSilentMidi();
};

}  // namespace varn
