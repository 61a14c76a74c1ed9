// Music, ambient sounds and sound effects. One piece of music and one ambient sound play at a time, and the next one
// cross-fades with the last; any number of effects play at once.
//
// Every sound is an entry of the system database: its file, volume and tempo in percent, and where its loop begins. A
// sound that a script names by file gets one of the ten spare entries at the end of its list.
#pragma once
#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "presentation/owned_handle.h"

namespace varn {

struct Game;

struct SoundFilePlay {
    int kind = 0;      // as in SoundManager::Kind
    std::string text;  // the file; more lines stand for volume, tempo and third. "INITIALIZE" ends and forgets all
    int frames = 0;    // that music fades in
    int volume = 100, tempo = 100;  // percent
    int third = 0;                  // where the loop begins, ms, or the key of a MIDI file
    int startMs = 0;
};

class SoundManager {
public:
    enum Kind { Music, Ambience, Effect };
    static constexpr int NothingToPlay = -10;

    // Entry -1 stops. `frames`: how long music fades, or how much later an effect plays. `tag` names an effect for
    // StopSE.
    void PlayListed(Game& game, int kind, int entry, int frames = 0, int startMs = 0, int tag = -1);
    // Prepares a file: the entry for PlayListed, -1 when the text names none, NothingToPlay when the file plays already
    // and now has the new volume and tempo.
    int PlayFile(Game& game, const SoundFilePlay& play);
    void PlaySystemSE(Game& game, int entry);  // of choices; -1 none
    void StopSE(int tag);                      // -1 and 0: all

    // Volume and tempo of what plays, in percent; what is empty stays.
    void Change(Game& game, int kind, std::optional<int> volume, std::optional<int> tempo, int frames);

    void UpdateFades(Game& game);  // one frame

    bool LoadListedSound(Game& game, int kind, int entry);  // ahead of its use; false: reported
    void ReleaseSound(Game& game, int kind, int entry);     // not what plays
    void UnloadIdleSounds();                                // all that don't play
    void Reset(Game& game);                                 // ends and forgets all

    void ResumeAfterLoad(Game& game);  // plays what the loaded save says

    bool IsFading(int kind) const;      // music or ambient sound
    int GetPositionMs(int kind) const;  // of music or ambient sound; 0 when none plays
    int GetLengthMs(int kind) const;
    int CountEffects(int tag) const;  // that play; -1: all
    std::vector<std::string> LoadedNames(int kind) const;
};

}  // namespace varn
