#include "library/sound/decoders/midi.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <mutex>
#include <thread>
#include <utility>

#include "library/core/limits.h"
#include "library/sound/decoders/decoder.h"
#include "platform/audio_output.h"
#include "platform/byte_reader.h"
#include "platform/report.h"
#include "platform/synth.h"

namespace library {
namespace {

using platform::ByteReader;

constexpr int Rate = platform::AudioOutput::Rate;
constexpr int Drums = 9;  // the percussion channel, where notes select instruments

uint32_t ReadVariableNumber(ByteReader& bytes) {
    uint32_t value = 0;
    for (int i = 0; i < 4; ++i) {
        const auto byte = bytes.Read<uint8_t>();
        value = value << 7 | (byte & 0x7F);
        if (!(byte & 0x80)) break;
    }
    return value;
}

struct Event {
    uint64_t tick;
    uint8_t status, data1, data2;
    uint32_t tempo;  // microseconds per quarter note; 0 if this is not a tempo change
};

uint64_t ReadTrack(ByteReader track, std::vector<Event>& events) {
    uint64_t tick = 0;
    for (uint8_t status = 0; track.Remaining();) {
        tick += ReadVariableNumber(track);
        auto first = track.Read<uint8_t>();
        if (first == 0xFF) {
            const auto kind = track.Read<uint8_t>();
            const auto content = track.Take(ReadVariableNumber(track));
            if (kind == 0x2F) break;
            if (kind == 0x51 && content.size() == 3)
                events.push_back({tick, 0, 0, 0, uint32_t(content[0] << 16 | content[1] << 8 | content[2])});
        } else if (first >= 0xF0) {
            track.Skip(ReadVariableNumber(track));
        } else {
            if (first & 0x80) status = first, first = track.Read<uint8_t>();
            if (!status) break;  // a data byte without a running status
            const bool hasOneDataByte = (status & 0xE0) == 0xC0;
            const uint8_t second = hasOneDataByte ? 0 : track.Read<uint8_t>();
            if (!track.Ok()) break;
            events.push_back({tick, status, uint8_t(first & 0x7F), uint8_t(second & 0x7F), 0});
        }
    }
    return tick;
}

constexpr size_t HeaderSize = 14, RiffHeaderSize = 20;  // some MIDI files are wrapped in a RIFF container

std::span<const std::byte> SkipRiff(std::span<const std::byte> file) {
    const bool isRiff = file.size() > RiffHeaderSize && std::memcmp(file.data(), "RIFF", 4) == 0;
    return isRiff ? file.subspan(RiffHeaderSize) : file;
}
bool IsMidi(std::span<const std::byte> file) {
    return file.size() >= HeaderSize && std::memcmp(file.data(), "MThd", 4) == 0;
}

}  // namespace

std::optional<MidiSong> ReadMidiFile(std::span<const std::byte> file) {
    file = SkipRiff(file);
    if (!IsMidi(file)) return std::nullopt;
    ByteReader bytes(file.subspan(4));
    const auto number = [&bytes] { return bytes.ReadBigEndian<uint32_t>(); };
    ByteReader header(bytes.Take(number()));
    header.Skip(4);  // format and number of tracks
    const uint32_t division = header.ReadBigEndian<uint16_t>();

    std::vector<Event> events;
    uint64_t end = 0;
    while (bytes.Remaining() >= 8) {
        const bool isTrack = number() == 0x4D54726B;  // "MTrk"
        const size_t size = number();
        const ByteReader chunk(bytes.Take(std::min(size, bytes.Remaining())));
        if (isTrack) end = std::max(end, ReadTrack(chunk, events));
    }
    std::ranges::stable_sort(events, {}, &Event::tick);

    // A tick is a fraction of either a quarter note, whose length depends on the tempo, or an SMPTE frame.
    const bool smpte = division & 0x8000;
    const double perTick =
        smpte ? 1.0 / (double(256 - (division >> 8)) * std::max(division & 0xFF, 1u)) : 1e-6 / std::max(division, 1u);
    double tickLength = smpte ? perTick : 500000 * perTick;
    MidiSong song;
    uint64_t tick = 0;
    const auto advance = [&](uint64_t to) { song.seconds += double(to - tick) * tickLength, tick = to; };
    for (const Event& event : events) {
        advance(event.tick);
        if (event.tempo && !smpte) tickLength = event.tempo * perTick;
        if (event.status) song.messages.push_back({song.seconds, event.status, event.data1, event.data2});
    }
    advance(std::max(end, tick));
    return song;
}

// The synthesiser shared by all songs. It is loaded on a background thread.
class SharedSynth {
public:
    explicit SharedSynth(std::vector<std::string> wanted)
        : fonts(std::move(wanted)), loader([this] {
              synth = platform::Synth::Open(Rate, fonts.empty() ? platform::FindSoundFonts() : fonts);
              if (!synth)
                  platform::ReportLine("MIDI music will not play: the synthesiser or a SoundFont can't be loaded");
              isReady = true;
          }) {}

    const std::vector<std::string> fonts;
    std::unique_ptr<platform::Synth> synth;  // valid once `isReady`; null if no SoundFont could be loaded
    std::atomic<bool> isReady = false;
    std::mutex mutex;                       // held while rendering a block
    const SongDecoder* lastUser = nullptr;  // the song that used it last

private:
    std::jthread loader;  // declared last so that it is joined first
};

static std::mutex synthMutex;                     // songs may be loaded in the background
static std::shared_ptr<SharedSynth> sharedSynth;  // reused while songs request the same SoundFonts
static std::shared_ptr<SharedSynth> ShareSynth(const std::vector<std::string>& fonts) {
    const std::lock_guard lock(synthMutex);
    if (!sharedSynth || sharedSynth->fonts != fonts) sharedSynth = std::make_shared<SharedSynth>(fonts);
    return sharedSynth;
}
void EndSharedSynth() {
    const std::lock_guard lock(synthMutex);
    sharedSynth = nullptr;
}

std::unique_ptr<SongDecoder> SongDecoder::Open(StreamSource& stream, const std::vector<std::string>& fonts) {
    std::vector<std::byte> file(RiffHeaderSize + HeaderSize);
    stream.Seek(0, 0);
    file.resize(stream.Read(file));
    if (!IsMidi(SkipRiff(file)) || stream.Size() > limits::WholeFile) return nullptr;
    file.resize(size_t(std::max<int64_t>(stream.Size(), 0)));
    stream.Seek(0, 0);
    file.resize(stream.Read(file));
    auto song = ReadMidiFile(file);
    if (!song || song->seconds <= 0) return nullptr;
    return std::make_unique<SongDecoder>(std::move(*song), ShareSynth(fonts));
}

SongDecoder::SongDecoder(MidiSong&& read, std::shared_ptr<SharedSynth> shared)
    : song(std::move(read)), synth(std::move(shared)) {
    rate = Rate;
    channels = 2;
    frames = std::clamp<int64_t>(int64_t(std::min(song.seconds, 1e9) * Rate), 1, limits::SoundFrames);
    readAheadSeconds = 0.03;
}

bool SongDecoder::IsMute() const { return synth->isReady && !synth->synth; }
bool SongDecoder::IsReady() { return synth->isReady; }

bool SongDecoder::SetSpeed(double to) {
    speed = to;
    return true;
}

void SongDecoder::Seek(int64_t frame) {
    seconds = double(frame) / Rate;
    needsRestore = true;
    block = {};
    blockAt = block.size();
}

size_t SongDecoder::Read(std::span<int16_t> samples) {
    size_t done = 0;
    while (done < samples.size() && (blockAt < block.size() || MakeBlock())) {
        const size_t count = std::min(samples.size() - done, block.size() - blockAt);
        std::copy_n(&block[blockAt], count, &samples[done]);
        blockAt += count;
        done += count;
    }
    return done / 2;
}

// Renders the next block. Returns false at the end of the song, once the last notes have decayed.
bool SongDecoder::MakeBlock() {
    constexpr double MaxTail = 5;  // seconds
    constexpr int16_t Silence = 2;
    const auto isQuiet = [](int16_t sample) { return std::abs(sample) <= Silence; };
    if (seconds >= song.seconds + MaxTail || (seconds >= song.seconds && std::ranges::all_of(block, isQuiet)))
        return false;
    std::lock_guard lock(synth->mutex);
    if (std::exchange(synth->lastUser, this) != this || needsRestore) RestoreState();
    if (appliedKey != key) ChangeKey();
    seconds += double(BlockFrames) / Rate * speed;
    for (; next < song.messages.size() && song.messages[next].seconds < seconds; ++next) Send(song.messages[next]);
    std::array<float, BlockFrames * 2> sound{};
    if (synth->synth) synth->synth->Render(sound);
    std::ranges::transform(sound, block.begin(), [](float sample) {
        return int16_t(std::lrint(std::clamp(sample * (32768 / Headroom), -32768.0f, 32767.0f)));
    });
    blockAt = 0;
    return true;
}

// Restores the synthesiser's state for the current position by replaying all earlier messages except notes.
void SongDecoder::RestoreState() {
    needsRestore = false;
    notes = {};
    if (synth->synth) synth->synth->Reset();
    for (next = 0; next < song.messages.size() && song.messages[next].seconds < seconds; ++next)
        if (song.messages[next].status >= 0xA0) Send(song.messages[next]);
}

// Retriggers the sounding notes in the new key.
void SongDecoder::ChangeKey() {
    const int oldKey = std::exchange(appliedKey, key);
    for (size_t channel = 0; channel < notes.size(); ++channel)
        for (int note = 0; note < 128 && channel != Drums; ++note)
            if (const uint8_t velocity = notes[channel][size_t(note)]; velocity && synth->synth) {
                synth->synth->Send(uint8_t(0x80 | channel), uint8_t(std::clamp(note + oldKey, 0, 127)), 0);
                synth->synth->Send(uint8_t(0x90 | channel), uint8_t(std::clamp(note + appliedKey, 0, 127)), velocity);
            }
}

void SongDecoder::Send(const MidiMessage& message) {
    auto [time, status, data1, data2] = message;
    if (const int channel = status & 0x0F; status < 0xA0) {
        notes[size_t(channel)][data1] = status >= 0x90 ? data2 : 0;
        if (channel != Drums) data1 = uint8_t(std::clamp(data1 + appliedKey, 0, 127));
    }
    if (synth->synth) synth->synth->Send(status, data1, data2);
}

}  // namespace library
