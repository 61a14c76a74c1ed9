#include "game/presentation/sound.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "game/data/error_report.h"
#include "game/data/limits.h"
#include "game/data/text.h"
#include "game/data/tokens.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/files/streams.h"
#include "library/sound/sound.h"
#include "platform/media_decoder.h"

namespace varn {

static int TypeOf(int kind) { return sys::Music + kind; }
static int FirstSpare(const Game& game, int kind) {
    return game.now.system[TypeOf(kind)].Count() - sys::SpareSoundEntries;
}
static ListedSound& Playing(Game& game, int kind) {
    return kind == SoundManager::Music ? game.state.system.music : game.state.system.ambience;
}
static bool IsEnabled(const Game& game, int kind) {  // returns whether the player's settings enable this kind
    return game.run.start.soundMask & (kind == SoundManager::Effect ? 1 : 2);
}
// Returns a volume in percent. An ambient sound is never completely silent.
static int ApplyMasterVolume(const Game& game, int kind, int volume) {
    return std::max(Saturate(int64_t{volume} * game.state.system.masterVolume[size_t(kind)] / 100),
                    kind == SoundManager::Ambience ? 1 : 0);
}
static bool ContainsAny(std::string_view file, std::initializer_list<std::string_view> extensions) {
    return std::ranges::any_of(extensions,
                               [file](std::string_view extension) { return file.find(extension) != file.npos; });
}

ListedSound SoundManager::Find(const Game& game, int kind, int entry) {
    if (entry < 0) return {.volume = 100, .tempo = 100};
    const auto value = [&](int field, int fallback) {
        const int stored = NumberOr(game.now.system, {TypeOf(kind), entry, field}, 0);
        return stored ? stored : fallback;
    };
    const bool spare = entry >= FirstSpare(game, kind);
    return {.entry = entry,
            .byFile = spare,
            .file = RestoreEscapeCodes(TextOr(game.now.system, {TypeOf(kind), entry, sys::SoundFile})),
            // In the database's own entries 0 means 100, but a script that plays a file at volume 0 means silence.
            .volume = spare ? NumberOr(game.now.system, {TypeOf(kind), entry, sys::SoundVolume}, 100)
                            : value(sys::SoundVolume, 100),
            .tempo = value(sys::SoundTempo, 100),
            .loopStartOrKey = kind == Effect ? 0 : value(sys::SoundLoopStartOrKey, 0)};
}

// Loading.

static bool IsMidi(std::string_view file) { return ContainsAny(file, {".mid", ".MID"}); }

// The common formats need none of the decoders that are slow to load.
static void PreloadDecodersFor(std::string_view file) {
    if (!file.empty() && !ContainsAny(file, {".ogg", ".OGG", ".wav", ".WAV"})) platform::PreloadDecoders();
}

void SoundManager::QueuePreload(const Game& game, int kind, int entry, std::string_view text) {
    if (kind < Music || kind > Effect || !IsEnabled(game, kind)) return;
    const std::string file = text.empty() ? Find(game, kind, entry).file : std::string(Lines(text)[0]);
    PreloadDecodersFor(file);
    // MIDI files are skipped because their instrument samples load automatically.
    if (!file.empty() && !IsMidi(file)) files.QueuePreload({file, kind == Effect});
}

void SoundManager::Preload(const Game& game) {
    if (!std::exchange(listScanned, true))
        for (const int kind : {Music, Ambience, Effect})
            for (int entry = 0; entry < FirstSpare(game, kind); ++entry)
                PreloadDecodersFor(TextOr(game.now.system, {TypeOf(kind), entry, sys::SoundFile}));
    files.Preload(game.run.start);
}

SoundManager::SoundPtr SoundManager::LoadFile(Game& game, int kind, const ListedSound& listed) {
    const auto report = [&game](const std::string& what, Text caption = "Sound File Read Error") {
        ReportLines(game, Localize(caption), what);
        return nullptr;
    };
    const std::string path = game.run.start.dataFolder + listed.file;
    const int type = TypeOf(kind);
    if (listed.file.empty())
        return report(
            Localize("System DB type %d-%d: The file name is empty. Please set a file name.", type, listed.entry));
    if (!library::FindEntry(DataPath(game.run.start.dataFolder, listed.file)))
        return report(listed.byFile ? Localize("Cannot locate sound file [%s]\n", path)
                                    : Localize("System DB type %d-%d: cannot find %s", type, listed.entry, path));
    const bool isMidi = IsMidi(listed.file);
    if (isMidi && kind != Music)
        return report(listed.file, kind == Ambience ? Text("Sound File Read Error  A MIDI file is set for a BGS")
                                                    : Text("Sound File Read Error  A MIDI file is set for an SE"));
    if (isMidi && !game.run.start.midiEnabled) return std::make_shared<Sound>(Sound{.isMidi = true});

    library::OwnedHandle handle = files.Load(game.run.start, {listed.file, kind == Effect});
    const auto state = library::GetSoundState(handle);
    if (!state)
        return report(ContainsAny(listed.file, {".png", ".PNG", ".jpg", ".JPG"})
                          ? Localize("Sound: The file [%s] may be an image file", path)
                          : Localize("Sound: The file [%s] is not recognized as a sound file\n", path));
    if (listed.loopStartOrKey && !isMidi)
        library::SetSoundLoop(handle, {state->ToFrames(listed.loopStartOrKey), state->loop.end});
    return std::make_shared<Sound>(Sound{std::move(handle), state->rate, isMidi});
}

SoundManager::SoundPtr SoundManager::Load(Game& game, int kind, const ListedSound& listed) {
    const SoundKey key = KeyOf(listed);
    auto& sounds = loaded[size_t(kind)];
    if (const auto found = sounds.find(key); found != sounds.end()) return found->second;
    constexpr size_t maxEffects = 100;
    if (kind == Effect && sounds.size() >= maxEffects) sounds.clear();  // playing effects have their own handles
    SoundPtr sound = LoadFile(game, kind, listed);
    if (sound) sounds[key] = sound;
    return sound;
}

bool SoundManager::LoadListedSound(Game& game, int kind, int entry) {
    return entry < 0 || !IsEnabled(game, kind) || Load(game, kind, Find(game, kind, entry));
}

void SoundManager::ReleaseSound(Game& game, int kind, int entry) {
    const ListedSound listed = Find(game, kind, entry);
    std::erase_if(loaded[size_t(kind)], [&](const auto& sound) {
        const SoundKey& key = sound.first;
        return sound.second.use_count() == 1 && (listed.byFile ? key.file == listed.file : key.entry == entry);
    });
}

void SoundManager::UnloadIdleSounds() {
    for (auto& sounds : loaded) std::erase_if(sounds, [](const auto& sound) { return sound.second.use_count() == 1; });
}

void SoundManager::EvictChanged(const IsChanged& isChanged) {
    files.EvictChanged(isChanged);
    for (auto& sounds : loaded)
        std::erase_if(sounds, [&isChanged](const auto& sound) {
            const auto& [key, file] = sound;
            file->outdated = isChanged(key.file);
            return file->outdated;
        });
}

void SoundManager::Reset() {
    effects = {};
    channels = {};
    loaded = {};
    files = {};
    nextSpare = {};
}

// Playing.

void SoundManager::SetVolume(const Game& game, Sound& sound, double percent) {
    const bool old = game.data.rules.oldVolumes;
    percent = std::clamp(percent, 0.0, 1000.0);
    if (!sound.isMidi) {
        library::SetSoundVolume(sound.handle, int(percent * (old ? 1 : 2.5)));
        return;
    }
    // A MIDI song is paused while it is silent.
    const bool silent = percent <= 0;
    if (silent && !sound.paused && !IsFading(Music)) {
        library::StopSound(sound.handle);
        sound.paused = true;
    } else if (!silent && sound.paused) {
        library::PlaySound(sound.handle, library::PlayType::Looping, false);
        sound.paused = false;
    }
    int volume = int(1.27 * (percent - 110));
    if (old)
        volume /= 2;
    else if (volume < -110)
        volume -= (volume + 110) / 2;
    // Map the range -127 to 0 to a level, using the same perceptual curve as MIDI volumes.
    const double part = std::clamp(volume + 127, 0, 127) / 127.0;
    library::SetSoundLevel(sound.handle, part > 0 ? 10000 + int(std::lround(4000 * std::log10(part))) : 0);
}

void SoundManager::SetTempo(const Sound& sound, int percent) {
    library::SetSoundFrequency(sound.handle, Saturate(int64_t{sound.frequency} * percent / 100));
}

// The volume and tempo must already be set, so that playback doesn't start too loud.
void SoundManager::PlayFrom(Sound& sound, int startMs, int loopStartOrKey) {
    const library::SoundState state = library::GetSoundState(sound.handle).value_or(library::SoundState{});
    int64_t start = state.ToFrames(startMs);
    if (sound.isMidi) {
        library::SetSoundKey(sound.handle, std::clamp(loopStartOrKey, -24, 24));
        start %= std::max<int64_t>(state.length, 1);
    }
    library::StopSound(sound.handle);
    if (startMs > 0) library::SetSoundPosition(sound.handle, start);
    library::PlaySound(sound.handle, library::PlayType::Looping, startMs <= 0);
}

void SoundManager::Begin(const Game& game, const ListedSound& listed, Sound& sound, int startMs) {
    SetVolume(game, sound, 0);
    SetTempo(sound, listed.tempo);
    PlayFrom(sound, startMs, listed.loopStartOrKey);
}

void SoundManager::Release(int kind, SoundPtr& sound) {
    const SoundPtr released = std::exchange(sound, nullptr);
    if (!released) return;
    std::erase_if(loaded[size_t(kind)], [&released](const auto& item) { return item.second == released; });
}

void SoundManager::PlayOnChannel(Game& game, int kind, int entry, int frames, int startMs) {
    ListedSound& playing = Playing(game, kind);
    Channel& channel = channels[size_t(kind)];
    if (entry == playing.entry && !(channel.current && channel.current->outdated)) {
        if (channel.current && startMs && kind == Music) PlayFrom(*channel.current, startMs, playing.loopStartOrKey);
        return;
    }
    const ListedSound listed = Find(game, kind, entry);
    playing = listed;
    if (!IsEnabled(game, kind)) return;

    SoundPtr next = entry >= 0 ? Load(game, kind, listed) : nullptr;
    if (channel.current) {
        if (channel.outgoing != next) Release(kind, channel.outgoing);  // only one sound fades out at a time
        channel.outgoingVolume = channel.volume.At(channel.fade);
        channel.outgoing = std::move(channel.current);
    } else {
        channel.outgoingVolume = channel.OutgoingNow();
        if (channel.outgoing == next) channel.outgoing = nullptr;  // it restarts
    }
    channel.current = std::move(next);
    channel.volume = {double(ApplyMasterVolume(game, kind, listed.volume)), 0};
    channel.StartFade(frames);
    if (channel.current)
        Begin(game, listed, *channel.current, startMs);
    else if (frames <= 0)
        Release(kind, channel.outgoing);
}

void SoundManager::PlayEffect(Game& game, int entry, int delay, int tag) {
    if (!IsEnabled(game, Effect)) return;
    if (entry < 0) {
        if (delay > 0)
            effects.Add(SoundEffects::Stop{delay, tag});
        else
            effects.StopNow(tag);
        return;
    }
    if (game.state.system.masterVolume[Effect] <= 0) return;
    const ListedSound listed = Find(game, Effect, entry);
    const SoundPtr sound = Load(game, Effect, listed);
    if (!sound) return;
    Sound instance = {library::DuplicateSound(sound->handle, 1).ValueOr(-1), sound->frequency};
    // A long effect is streamed, so it can't be duplicated.
    if (instance.handle < 0) instance.handle = files.Load(game.run.start, {.name = listed.file, .isEffect = true});
    if (instance.handle < 0) return;  // too many sounds are loaded
    SetVolume(game, instance, std::max(ApplyMasterVolume(game, Effect, listed.volume), 1));
    SetTempo(instance, listed.tempo);
    effects.Add({std::move(instance.handle), KeyOf(listed), std::max(delay, 0), tag});
}

void SoundManager::PlayListed(Game& game, int kind, int entry, int frames, int startMs, int tag) {
    if (kind == Effect)
        PlayEffect(game, entry, frames, tag);
    else
        PlayOnChannel(game, kind, std::max(entry, -1), frames, startMs);
}

std::optional<int> SoundManager::PlayFile(Game& game, const PlayFileOptions& options) {
    if (options.text == "INITIALIZE") {
        game.state.system.music = game.state.system.ambience = {};
        Reset();
        return {};
    }
    const auto lines = Lines(options.text);
    if (lines.empty() || lines[0].empty()) return -1;
    const auto value = [&lines](size_t line, int fallback) {
        return line < lines.size() && !lines[line].empty() ? ReadNumber(lines[line]) : fallback;
    };
    const int kind = options.kind, first = FirstSpare(game, kind);
    int& spare = nextSpare[size_t(kind)];
    const ListedSound listed = {.entry = first + spare,
                                .byFile = true,
                                .file = RestoreEscapeCodes(lines[0]),
                                .volume = value(1, options.volume),
                                .tempo = value(2, options.tempo),
                                .loopStartOrKey = kind == Effect ? 0 : value(3, options.loopStartOrKey)};
    if (first < 0) return -1;

    if (kind != Effect) {
        const ListedSound& playing = Playing(game, kind);
        const SoundPtr& current = channels[size_t(kind)].current;
        if (current && !current->outdated && playing.file == listed.file && (playing.byFile || current->isMidi)) {
            Change(game, kind, listed.volume, listed.tempo, options.frames);
            if (options.startMs) PlayFrom(*current, options.startMs, playing.loopStartOrKey);
            return {};
        }
    }
    if (IsEnabled(game, kind) && !Load(game, kind, listed)) return kind == Effect ? std::nullopt : std::optional(-1);

    Database& database = game.now.system;
    const int type = TypeOf(kind);
    Put(database, {type, listed.entry, sys::SoundFile}, listed.file);
    Put(database, {type, listed.entry, sys::SoundVolume}, listed.volume);
    Put(database, {type, listed.entry, sys::SoundTempo}, listed.tempo);
    if (kind != Effect) Put(database, {type, listed.entry, sys::SoundLoopStartOrKey}, listed.loopStartOrKey);
    Put(database, {type, first + (spare + 9) % 10, sys::SoundFile}, "");
    spare = (spare + 1) % 10;
    return listed.entry;
}

void SoundManager::PlaySystemSound(Game& game, int entry) {
    if (!Find(game, Effect, entry).file.empty()) PlayEffect(game, entry, 0, -1);
}

void SoundManager::Change(Game& game, int kind, std::optional<int> volume, std::optional<int> tempo, int frames) {
    if (kind == Effect) return;
    ListedSound& playing = Playing(game, kind);
    Channel& channel = channels[size_t(kind)];
    playing.volume = volume.value_or(playing.volume);
    playing.tempo = tempo.value_or(playing.tempo);
    if (!channel.current) return;
    if (tempo) SetTempo(*channel.current, *tempo);
    const double newVolume = ApplyMasterVolume(game, kind, playing.volume);
    if (!volume && !tempo && IsFading(kind)) {  // retarget the current fade
        channel.volume.target = newVolume;
        return;
    }
    channel.outgoingVolume = channel.OutgoingNow();
    channel.volume = {newVolume, channel.volume.At(channel.fade)};
    channel.StartFade(frames);
}

void SoundManager::RestoreListedVolume(Game& game, int kind, int frames) {
    const ListedSound& playing = Playing(game, kind);
    const int listed = Find(game, kind, playing.entry).volume;
    if (playing.entry >= 0 && playing.volume != listed) Change(game, kind, listed, {}, frames);
}

// Per-frame updates.

void SoundManager::UpdateChannel(Game& game, int kind) {
    Channel& channel = channels[size_t(kind)];
    Progress& fade = channel.fade;
    if (fade.remaining < 0) return;
    if (channel.outgoing) SetVolume(game, *channel.outgoing, channel.OutgoingNow());
    const double volume = channel.volume.At(fade);
    if (fade.remaining == 0) Release(kind, channel.outgoing);
    fade.remaining = fade.remaining > 0 ? std::max(fade.remaining - game.run.start.frameStep, 0) : -1;
    if (channel.current) SetVolume(game, *channel.current, volume);
}

void SoundManager::UpdateFades(Game& game) {
    UpdateChannel(game, Music);
    UpdateChannel(game, Ambience);
    effects.Update(game.run.start.frameStep);
    ReportSilentMidi();
}

void SoundManager::ReportSilentMidi() {
    const SoundPtr& music = channels[Music].current;
    if (midiReported || !music || !library::LacksSoundFont(music->handle)) return;
    midiReported = true;
    ShowErrorBox(
        Localize("No SoundFont was found, so MIDI music will not play.\r\nInstall the package \"%s\" to enable it.",
                 "timgm6mb-soundfont"));
}

void SoundManager::ResumeAfterLoad(Game& game) {
    constexpr int fadeFrames = 20;
    effects = {};
    for (const int kind : {Music, Ambience}) {
        Channel& channel = channels[size_t(kind)];
        Release(kind, channel.outgoing);
        Release(kind, channel.current);
        const ListedSound saved = std::exchange(Playing(game, kind), {});
        int entry = saved.entry;
        if (saved.byFile || entry >= FirstSpare(game, kind))
            entry = PlayFile(game, {.kind = kind,
                                    .text = saved.file,
                                    .volume = saved.volume,
                                    .tempo = saved.tempo,
                                    .loopStartOrKey = saved.loopStartOrKey})
                        .value_or(-1);
        PlayListed(game, kind, entry, fadeFrames);
        if (Playing(game, kind).file == saved.file)  // a script may have changed the volume or tempo
            Change(game, kind, saved.volume, saved.tempo, fadeFrames);
    }
}

// Queries.

int SoundManager::GetPositionMs(int kind) const {
    const SoundPtr& sound = channels[size_t(kind)].current;
    const auto state = library::GetSoundState(sound ? int(sound->handle) : -1);
    return state ? Saturate(state->ToMs(state->position)) : 0;
}

int SoundManager::GetLengthMs(int kind) const {
    const SoundPtr& sound = channels[size_t(kind)].current;
    const auto state = library::GetSoundState(sound ? int(sound->handle) : -1);
    return state ? Saturate(state->ToMs(state->length)) : 0;
}

std::vector<std::string> SoundManager::LoadedNames(int kind) const {
    std::vector<std::string> names;
    for (const auto& [key, sound] : loaded[size_t(kind)]) names.push_back(key.file);
    return names;
}

}  // namespace varn
