#include "platform/midi_file.h"

#include <algorithm>
#include <cstring>

#include "platform/byte_reader.h"

namespace platform {
namespace {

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
    uint8_t status, a, b;
    uint32_t tempo;  // microseconds for a quarter note; 0: not a change of tempo
};

uint64_t ReadTrack(ByteReader track, std::vector<Event>& events) {
    uint64_t tick = 0;
    for (uint8_t status = 0; track.Left();) {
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
            if (!status) break;  // data without a message
            const bool short_ = (status & 0xE0) == 0xC0;
            const uint8_t second = short_ ? 0 : track.Read<uint8_t>();
            if (!track.Ok()) break;
            events.push_back({tick, status, uint8_t(first & 0x7F), uint8_t(second & 0x7F), 0});
        }
    }
    return tick;
}

}  // namespace

std::optional<MidiSong> ReadMidiFile(std::span<const std::byte> file) {
    // Some files stand inside a RIFF file.
    if (file.size() > 20 && std::memcmp(file.data(), "RIFF", 4) == 0) file = file.subspan(20);
    if (file.size() < 14 || std::memcmp(file.data(), "MThd", 4) != 0) return std::nullopt;
    ByteReader bytes(file.subspan(4));
    const auto number = [&bytes] { return bytes.ReadBigEndian<uint32_t>(); };
    ByteReader head(bytes.Take(number()));
    head.Skip(4);  // kind and number of tracks
    const uint32_t division = head.ReadBigEndian<uint16_t>();

    std::vector<Event> events;
    uint64_t end = 0;
    while (bytes.Left() >= 8) {
        const bool isTrack = number() == 0x4D54726B;  // "MTrk"
        const size_t size = number();
        const ByteReader chunk(bytes.Take(std::min(size, bytes.Left())));
        if (isTrack) end = std::max(end, ReadTrack(chunk, events));
    }
    std::ranges::stable_sort(events, {}, &Event::tick);

    // Ticks stand for parts of a quarter note, whose length the tempo gives, or for parts of a film's frame.
    const bool film = division & 0x8000;
    const double perTick =
        film ? 1.0 / (double(256 - (division >> 8)) * std::max(division & 0xFF, 1u)) : 1e-6 / std::max(division, 1u);
    double tickLength = film ? perTick : 500000 * perTick;
    MidiSong song;
    uint64_t tick = 0;
    const auto advance = [&](uint64_t to) { song.seconds += double(to - tick) * tickLength, tick = to; };
    for (const Event& event : events) {
        advance(event.tick);
        if (event.tempo && !film) tickLength = event.tempo * perTick;
        if (event.status) song.messages.push_back({song.seconds, event.status, event.a, event.b});
    }
    advance(std::max(end, tick));
    return song;
}

}  // namespace platform
