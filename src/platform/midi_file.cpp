#include "platform/midi_file.h"

#include <algorithm>
#include <cstring>

namespace platform {
namespace {

// Reads beyond the end give zeros and leave the mark.
struct Bytes {
    std::span<const std::byte> rest;
    bool ended = false;

    uint8_t Byte() {
        if (rest.empty()) return ended = true, 0;
        const auto value = uint8_t(rest[0]);
        rest = rest.subspan(1);
        return value;
    }
    uint32_t Number(int bytes) {
        uint32_t value = 0;
        while (bytes--) value = value << 8 | Byte();
        return value;
    }
    uint32_t VariableNumber() {
        uint32_t value = 0;
        for (int i = 0; i < 4; ++i) {
            const uint8_t byte = Byte();
            value = value << 7 | (byte & 0x7F);
            if (!(byte & 0x80)) break;
        }
        return value;
    }
    Bytes Take(size_t count) {
        count = std::min(count, rest.size());
        Bytes part{rest.first(count)};
        rest = rest.subspan(count);
        return part;
    }
};

struct Event {
    uint64_t tick;
    uint8_t status, a, b;
    uint32_t tempo;  // microseconds for a quarter note; 0: not a change of tempo
};

uint64_t ReadTrack(Bytes track, std::vector<Event>& events) {
    uint64_t tick = 0;
    for (uint8_t status = 0; !track.rest.empty();) {
        tick += track.VariableNumber();
        uint8_t first = track.Byte();
        if (first == 0xFF) {
            const uint8_t kind = track.Byte();
            Bytes content = track.Take(track.VariableNumber());
            if (kind == 0x2F) break;
            if (kind == 0x51 && content.rest.size() == 3) events.push_back({tick, 0, 0, 0, content.Number(3)});
        } else if (first >= 0xF0) {
            track.Take(track.VariableNumber());
        } else {
            if (first & 0x80) status = first, first = track.Byte();
            if (!status) break;  // data without a message
            const bool short_ = (status & 0xE0) == 0xC0;
            const uint8_t second = short_ ? 0 : track.Byte();
            if (track.ended) break;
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
    Bytes bytes{file.subspan(4)};
    Bytes head = bytes.Take(bytes.Number(4));
    head.Number(4);  // kind and number of tracks
    const uint32_t division = head.Number(2);

    std::vector<Event> events;
    uint64_t end = 0;
    while (bytes.rest.size() >= 8) {
        const bool isTrack = bytes.Number(4) == 0x4D54726B;  // "MTrk"
        const Bytes chunk = bytes.Take(bytes.Number(4));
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
