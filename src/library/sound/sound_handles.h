// What stands behind the handles of sounds.
#pragma once
#include <variant>

#include "library/core/handles.h"
#include "library/core/loads.h"
#include "library/sound/decoders/midi.h"
#include "library/sound/decoders/sample_queue.h"
#include "library/sound/memory_sound.h"
#include "library/sound/sound.h"
#include "library/sound/stream.h"

namespace library {

struct Sound {
    static constexpr HandleType Type = HandleType::Sound;
    static constexpr int MaximumVoices = 10;

    bool stays = false;
    std::shared_ptr<const Pcm> pcm;       // a short sound
    std::shared_ptr<SoundStream> stream;  // or all else
    // What the stream plays, if it is no plain file.
    SongDecoder* song = nullptr;
    SampleQueue* queue = nullptr;
    std::optional<int64_t> partsLength;

    LoopArea loop;
    int volume = 0;     // hundredths of a decibel
    int pan = 0;        // the same, taken from the left; below 0 from the right
    int frequency = 0;  // Hz; 0: its own

    // One of the voices that a sound has. Each
    //   plays    while it is heard;
    //   rests    before its first start and when it was stopped: its place stays, and what a stream has decoded;
    //   is held  while the window is not active: it rests, but counts as playing and goes on by itself;
    //   is over  when it has come to the end.
    class Playing {
    public:
        bool IsPlaying() const;  // or held
        int64_t Position(const Sound& sound) const;
        void Start(const Sound& sound, int64_t from, bool loops);
        void Stop(const Sound& sound);
        bool GoOn(const Sound& sound, bool loops);  // with what is decoded; false: it has to start anew
        void Move(const Sound& sound, int64_t to);  // what plays goes on from there, by the sound's loop of now
        void TakeLoop(const Sound& sound);          // a new one, without a break if it can
        void Forget(const Sound& sound);            // stops, and drops what is decoded
        void Hold(const Sound& sound);
        void Release(const Sound& sound);
        const std::shared_ptr<Voice>& GetVoice() const { return voice; }  // null: it rests at its place

    private:
        std::shared_ptr<Voice> voice;  // of the last start
        int64_t place = 0;             // without a voice: the frame at which it will start
        bool held = false;
        bool loops = false;
    };
    std::vector<Playing> voices = std::vector<Playing>(1);  // they take turns; music has one
    size_t current = 0;

    int Rate() const { return pcm ? pcm->rate : stream->Rate(); }
    int64_t Frames() const { return pcm ? pcm->Frames() : stream->Frames(); }
    bool HasPlaces() const { return !queue && !partsLength; }
    ~Sound();
};

bool IsSoundStarted();

// A new handle for what `read` gives, now or in the background: a Result<Sound> or a Result<MemorySound>. Until then
// it holds `meanwhile`.
template <class Read, class Content = std::remove_cvref_t<decltype(*std::declval<std::invoke_result_t<Read>>())>>
Result<int> AddHandle(std::string name, Read read, Content meanwhile = {}) {
    if (!IsSoundStarted()) return Fault{"The sound system doesn't run"};
    const int handle = AllocateHandle(Content::Type);
    if (handle < 0) return WhyNoHandle(Content::Type);
    *LookupHandle<Content>(handle) = std::move(meanwhile);
    const auto keep = [handle](Result<Content> content) -> Result<void> {
        if (!content) return content.Why();
        *LookupHandle<Content>(handle) = std::move(*content);
        return {};
    };
    const auto loaded = Load({{handle}, std::move(name)}, std::move(read), keep);
    if (!loaded) return loaded.Why();
    return handle;
}

inline Fault NoDecoder() { return platform::WhyUnread("No decoder knows it as a sound, or it is damaged"); }

Result<int> AddSound(Sound&& content);  // new handle
Sound SoundOf(std::shared_ptr<const Pcm> pcm, const SoundLoad& load);

// The sound of a movie, in time with its picture, on any thread. Null: it is silent.
std::shared_ptr<SoundStream> OpenMovieSound(std::unique_ptr<StreamSource> movie);

void HoldSounds(bool hold);  // while the window is not active

struct MemorySound {
    static constexpr HandleType Type = HandleType::MemorySound;
    MemorySoundFormat format;
    std::variant<std::vector<int16_t>, std::vector<uint8_t>, std::vector<float>> samples;  // side by side
    size_t Size() const {
        return std::visit([](const auto& all) { return all.size(); }, samples);
    }
    int64_t Frames() const { return int64_t(Size()) / format.channels; }
};

Result<MemorySound> DecodeMemorySound(StreamSource& stream);
Result<Sound> Change(const MemorySound& source, SoundLoad load);  // a sound that plays, in another pitch and length

}  // namespace library
