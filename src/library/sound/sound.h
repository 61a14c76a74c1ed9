// Sound: files become handles that play, loop, fade by volume and change their speed. Short sounds are decoded when
// they are loaded and play up to ten times at once; music stays compressed and is decoded while it plays, on a thread
// of its own. All of it is mixed here and goes to one output.
//
// Calls answer 0 or what they ask for, and -1 for a handle that is none or before the start. Positions and lengths
// count frames (one sample for each channel) or milliseconds.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

namespace library {

class StreamSource;

int StartSoundSystem();  // a failed start leaves the game silent
int EndSoundSystem();

void SetVolumeCurveFlag(bool old);  // volume curve of old game data

// What the following loads do.
int SetSoundLoadDataType(int type);  // 0 decoded at once, 2 compressed in memory, 3 read from the file as it plays
void SetSoundLoadIgnoreLoopTags(bool ignore);  // the loop area that a file or the text beside it names

// A number of voices: how often the sound can play at once, at most 10. The bytes are copied when they are still
// needed.
int LoadSoundHandleFromMemory(std::span<const std::byte> file, int voices);
int LoadSoundHandleFromFile(std::string_view path, int voices);
int LoadStreamedSoundFile(std::string_view path);  // one voice, read while it plays
// The sound of a movie, in time with its picture; -1 when it is silent. DeleteAllSoundHandles spares it.
int LoadMovieSound(std::unique_ptr<StreamSource> movie);
int DuplicateSoundHandle(int sound, int voices);  // a new handle over the same samples; not of music
int DeleteAllSoundHandles();                      // but those that are kept

// Type 1 plays once, 3 over and over; 0 plays once and returns when the sound, or the program, has ended, while the
// window lives on. With restart a playing sound takes its next voice from the beginning; without, it
// goes on where it was, and one that plays already is left alone.
int PlaySoundHandle(int sound, int type, bool restart);
int StopSoundHandle(int sound);
int IsSoundHandlePlaying(int sound);

int SetSoundHandleVolume(int volume, int sound);      // 0 to 255, as loud as it sounds to the ear
int SetSoundHandleVolumeLevel(int level, int sound);  // 0 to 10000, in hundredths of a decibel
int SetSoundHandleFrequency(int hz, int sound);       // -1: the file's own
int GetSoundHandleFrequency(int sound);
int SetSoundHandlePositionMs(int64_t ms, int sound);
int64_t GetSoundHandlePositionMs(int sound);
int64_t GetSoundHandleLengthMs(int sound);

// A sound with a loop start jumps back there from its loop end or its last frame, however it is played. -1 takes the
// point away.
int SetSoundHandleLoopStart(int64_t frame, int sound);
int SetSoundHandleLoopStartMs(int64_t ms, int sound);
int SetSoundHandleLoopEnd(int64_t frame, int sound);

int PauseSoundsOnDeactivate(bool pause);  // holds what plays, and lets it go on

}  // namespace library
