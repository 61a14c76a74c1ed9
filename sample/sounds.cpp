#include "sounds.h"

#include <vorbis/vorbisenc.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <cstdint>
#include <numbers>
#include <span>
#include <string_view>
#include <vector>

#include "canvas.h"
#include "exit_on_failure.h"
#include "platform/files.h"

namespace sample {

constexpr double Tau = 2 * std::numbers::pi;

// One channel of audio. Samples past the end wrap around to the start, so that music loops seamlessly.
struct AudioBuffer {
    int rate;
    std::vector<float> samples;

    AudioBuffer(int rate, double seconds) : rate(rate), samples(size_t(std::lround(rate * seconds))) {}
    void Add(int64_t position, double value) { samples[size_t(position) % samples.size()] += float(value); }
};

struct Instrument {
    std::array<double, 4> partials;  // amplitude of each harmonic
    double attack, decay;            // seconds
};
constexpr Instrument MusicBox = {{1, 0.28, 0.05, 0.09}, 0.004, 0.9}, Harp = {{1, 0.45, 0.18, 0.06}, 0.006, 0.55},
                     Bass = {{1, 0.3, 0.05, 0}, 0.03, 1.1}, Pad = {{1, 0.12, 0.16, 0.02}, 0.9, 1.6};

double Frequency(double key) { return 440 * std::exp2((key - 69) / 12); }  // `key` is a MIDI note; 69 is A4

void Play(AudioBuffer& buffer, const Instrument& instrument, double start, double key, double volume) {
    const int64_t first = std::lround(start * buffer.rate);
    const auto length = int64_t((instrument.attack + 5 * instrument.decay) * buffer.rate);
    for (size_t partial = 0; partial < instrument.partials.size(); ++partial) {
        const double loudness = volume * instrument.partials[partial], frequency = Frequency(key) * double(partial + 1);
        if (loudness == 0 || frequency * 2 > buffer.rate) continue;
        const double fade = instrument.decay / (1 + 0.5 * double(partial));  // higher harmonics decay faster
        const std::complex<double> step =
            std::polar(std::exp(-1 / (fade * buffer.rate)), Tau * frequency / buffer.rate);
        std::complex<double> phasor = loudness;
        for (int64_t i = 0; i < length; ++i, phasor *= step)
            buffer.Add(first + i, phasor.imag() * std::min(1.0, double(i) / (instrument.attack * buffer.rate)));
    }
}

// Adds reverb: each channel receives several delayed echoes of the other.
void AddReverb(AudioBuffer& left, AudioBuffer& right) {
    const AudioBuffer dryLeft = left, dryRight = right;
    const struct {
        double seconds, volume;
    } echoes[] = {{0.061, 0.22}, {0.113, 0.18}, {0.187, 0.15}, {0.271, 0.11}, {0.397, 0.08}, {0.523, 0.05}};
    for (const auto& echo : echoes) {
        const int64_t delay = std::lround(echo.seconds * left.rate);
        for (size_t i = 0; i < left.samples.size(); ++i) {
            left.Add(int64_t(i) + delay, dryRight.samples[i] * echo.volume);
            right.Add(int64_t(i) + delay * 11 / 10, dryLeft.samples[i] * echo.volume);
        }
    }
}

void SetPeak(std::initializer_list<AudioBuffer*> buffers, float peak) {
    float loudest = 0;
    for (const AudioBuffer* buffer : buffers)
        for (const float sample : buffer->samples) loudest = std::max(loudest, std::abs(sample));
    for (AudioBuffer* buffer : buffers)
        for (float& sample : buffer->samples) sample *= peak / loudest;
}

void SaveWave(const std::string& path, AudioBuffer buffer, float peak) {
    SetPeak({&buffer}, peak);
    std::string file;
    const auto put = [&](int size, uint32_t value) {
        file.append(reinterpret_cast<const char*>(&value), size_t(size));
    };
    const auto bytes = uint32_t(buffer.samples.size() * 2);
    file += "RIFF";
    put(4, 36 + bytes);
    file += "WAVEfmt ";
    put(4, 16);
    put(2, 1);  // PCM, mono
    put(2, 1);
    put(4, uint32_t(buffer.rate));
    put(4, uint32_t(buffer.rate) * 2);
    put(2, 2);
    put(2, 16);
    file += "data";
    put(4, bytes);
    for (const float sample : buffer.samples) put(2, uint32_t(std::lround(sample * 32767)));
    ExitOnFailure(bool(platform::WriteFile(path, std::as_bytes(std::span(file)))), path);
}

void SaveOgg(const std::string& path, const AudioBuffer& left, const AudioBuffer& right, float quality) {
    std::string file;
    vorbis_info info;
    vorbis_info_init(&info);
    vorbis_encode_init_vbr(&info, 2, left.rate, quality);
    vorbis_comment comments;
    vorbis_comment_init(&comments);
    vorbis_comment_add_tag(&comments, "LOOPSTART", "0");
    vorbis_comment_add_tag(&comments, "LOOPLENGTH", std::to_string(left.samples.size()).c_str());
    vorbis_dsp_state state;
    vorbis_block block;
    vorbis_analysis_init(&state, &info);
    vorbis_block_init(&state, &block);
    ogg_stream_state stream;
    ogg_stream_init(&stream, 1);  // a fixed serial number, so the output is reproducible

    ogg_page page;
    const auto addPages = [&](auto nextPage) {
        while (nextPage(&stream, &page)) {
            file.append(reinterpret_cast<const char*>(page.header), size_t(page.header_len));
            file.append(reinterpret_cast<const char*>(page.body), size_t(page.body_len));
        }
    };
    ogg_packet headers[3];
    vorbis_analysis_headerout(&state, &comments, &headers[0], &headers[1], &headers[2]);
    for (ogg_packet& header : headers) ogg_stream_packetin(&stream, &header);
    addPages(ogg_stream_flush);

    for (size_t at = 0; at <= left.samples.size();) {
        const size_t size = std::min<size_t>(4096, left.samples.size() - at);
        float** input = vorbis_analysis_buffer(&state, int(size) + 1);
        std::copy_n(&left.samples[0] + at, size, input[0]);
        std::copy_n(&right.samples[0] + at, size, input[1]);
        vorbis_analysis_wrote(&state, int(size));  // 0 ends the stream
        ogg_packet packet;
        while (vorbis_analysis_blockout(&state, &block) == 1) {
            vorbis_analysis(&block, nullptr);
            vorbis_bitrate_addblock(&block);
            while (vorbis_bitrate_flushpacket(&state, &packet)) ogg_stream_packetin(&stream, &packet);
        }
        addPages(ogg_stream_pageout);
        if (size == 0) break;
        at += size;
    }
    addPages(ogg_stream_flush);
    ogg_stream_clear(&stream);
    vorbis_block_clear(&block);
    vorbis_dsp_clear(&state);
    vorbis_comment_clear(&comments);
    vorbis_info_clear(&info);
    ExitOnFailure(bool(platform::WriteFile(path, std::as_bytes(std::span(file)))), path);
}

// Writes sixteen slow bars in D major: a music box melody, harp arpeggios and a bass line.
void WriteTownMusic(const std::string& path) {
    struct Bar {
        std::array<int, 3> chord;  // MIDI notes
        std::string_view melody;   // eight quavers as scale degrees, where 1 is D; '-' sustains, '.' is a rest
    };
    constexpr std::array<int, 3> D = {50, 57, 66}, A = {49, 57, 64}, Bm = {47, 54, 62}, G = {43, 50, 59},
                                 FSharp = {42, 49, 57}, Em = {40, 47, 55};
    constexpr Bar song[] = {
        {D, "5---3-5-"},  {A, "9-8-7-5-"},      {Bm, "8---6-8-"}, {G, "6-8-9---"},
        {D, "a---8-9-"},  {FSharp, "a-9-7---"}, {G, "8-7-6-4-"},  {A, "5-----.."},
        {Bm, "..8-a-9-"}, {FSharp, "..7-9-a-"}, {G, "b---a-8-"},  {D, "a-----.."},
        {Em, "..9-8-6-"}, {A, "..7-8-9-"},      {G, "8---6---"},  {A, "9---7-.."},
    };
    constexpr double quaver = 0.375;
    AudioBuffer left(44100, std::size(song) * 8 * quaver), right = left;
    const auto play = [&](const Instrument& instrument, double start, double key, double volume, double pan) {
        Play(left, instrument, start, key, volume * (1 - pan));
        Play(right, instrument, start, key + 0.03, volume * pan);  // slightly detuned, for a wider stereo image
    };
    double bar = 0;
    for (const auto& [chord, melody] : song) {
        const auto& [root, fifth, third] = chord;
        play(Bass, bar, root - (root > 45 ? 12 : 0), 0.5, 0.5);
        play(Bass, bar + 4 * quaver, fifth - 12, 0.28, 0.5);
        for (const int key : {fifth, third, root + 12}) play(Pad, bar, key, 0.05, 0.5);
        const int pattern[] = {root + 12, fifth + 12, third + 12, fifth + 12,
                               root + 24, third + 12, fifth + 12, third + 12};
        for (int i = 0; i < 8; ++i)
            play(Harp, bar + i * quaver + 0.012 * Noise(i, int(bar), 81), pattern[i], i % 4 ? 0.1 : 0.15,
                 0.3 + 0.05 * i);
        for (int i = 0; i < 8; ++i) {
            static constexpr std::string_view steps = "123456789abcd";
            static constexpr int keys[] = {62, 64, 66, 67, 69, 71, 73, 74, 76, 78, 79, 81, 83};
            const size_t step = steps.find(melody[size_t(i)]);
            if (step != steps.npos) play(MusicBox, bar + i * quaver, keys[step], 0.3, 0.55);
        }
        bar += 8 * quaver;
    }
    AddReverb(left, right);
    SetPeak({&left, &right}, 0.8f);
    SaveOgg(path, left, right, 0.3f);
}

// Adds noise through a low-pass filter with a varying cutoff. The filter runs twice, so that the result loops smoothly.
template <class Cutoff>
void AddNoise(AudioBuffer& buffer, double volume, int seed, Cutoff cutoff) {
    double low = 0, lower = 0;
    for (int round = 0; round < 2; ++round)
        for (size_t i = 0; i < buffer.samples.size(); ++i) {
            const double position = double(i) / double(buffer.samples.size()), coefficient = cutoff(position);
            low += coefficient * (Noise(int(i), seed, 91) * 2 - 1 - low);
            lower += coefficient * (low - lower);
            if (round) buffer.Add(int64_t(i), lower * volume);
        }
}

void WriteSounds(const std::string& folder) {
    WriteTownMusic(folder + "Town.ogg");

    AudioBuffer pier(22050, 16);
    const struct {
        double start;
        std::array<int, 3> pad;
        std::array<int, 3> bells;
    } waves[] = {{0, {43, 50, 59}, {74, 78, 83}},
                 {4, {42, 49, 57}, {73, 76, 81}},
                 {8, {40, 47, 55}, {71, 74, 79}},
                 {12, {45, 52, 57}, {76, 73, 69}}};
    for (const auto& wave : waves) {
        for (const int key : wave.pad) Play(pier, Pad, wave.start, key, 0.3);
        for (int i = 0; i < 3; ++i) Play(pier, MusicBox, wave.start + 0.5 + i * 1.0, wave.bells[size_t(i)], 0.14);
    }
    SaveWave(folder + "Pier.wav", pier, 0.6f);

    AudioBuffer sea(22050, 8);  // two waves that roll in and recede
    const auto swell = [](double position) {
        return 0.5 - 0.5 * std::cos(Tau * position * 2 + 0.7 * std::sin(Tau * position * 2));
    };
    AddNoise(sea, 1, 1, [&](double position) { return 0.03 + 0.22 * std::pow(swell(position), 2); });
    SaveWave(folder + "Sea.wav", sea, 0.45f);

    AudioBuffer confirm(22050, 0.35), move(22050, 0.08), cancel(22050, 0.3), door(22050, 0.6), chest(22050, 0.6),
        cat(22050, 0.55);
    constexpr Instrument bell = {{1, 0.3, 0.1, 0.05}, 0.002, 0.07}, tick = {{1, 0.2, 0, 0}, 0.001, 0.015};
    Play(confirm, bell, 0, 81, 1);
    Play(confirm, bell, 0.06, 86, 1);
    SaveWave(folder + "Confirm.wav", confirm, 0.5f);
    Play(move, tick, 0, 83, 1);
    SaveWave(folder + "Move.wav", move, 0.35f);
    Play(cancel, bell, 0, 74, 1);
    Play(cancel, bell, 0.06, 69, 1);
    SaveWave(folder + "Cancel.wav", cancel, 0.45f);

    // A latch, a creaking hinge and a thud.
    const auto burst = [](double position, double at, double length) {
        return position < at || position > at + length ? 0.0 : 1 - (position - at) / length;
    };
    AddNoise(door, 1.2, 2, [&](double position) {
        return 0.002 + 0.5 * burst(position, 0.02, 0.06) + 0.12 * burst(position, 0.72, 0.2);
    });
    double phase = 0;
    for (size_t i = 0; i < door.samples.size(); ++i) {
        const double position = double(i) / double(door.samples.size());
        phase += (190 + 90 * position + 25 * std::sin(Tau * 7 * position)) / door.rate;
        if (position > 0.15 && position < 0.7)
            door.Add(int64_t(i),
                     0.07 * (std::fmod(phase, 1.0) < 0.12) * std::sin(std::numbers::pi * (position - 0.15) / 0.55));
    }
    SaveWave(folder + "Door.wav", door, 0.6f);

    for (int i = 0; i < 5; ++i) Play(chest, bell, i * 0.065, std::array{74, 78, 81, 86, 90}[size_t(i)], 0.8);
    SaveWave(folder + "Chest.wav", chest, 0.5f);

    // "Meow": the pitch rises and falls, while a formant sweep imitates the mouth opening and closing.
    phase = 0;
    for (size_t i = 0; i < cat.samples.size(); ++i) {
        const double position = double(i) / double(cat.samples.size());
        const double mouth = 700 + 1100 * std::sin(std::numbers::pi * std::pow(position, 0.8));
        const double pitch = 430 + 260 * std::sin(std::numbers::pi * std::pow(position, 0.6)) - 120 * position;
        phase += pitch / cat.rate;
        double voice = 0;
        for (int partial = 1; partial < 9; ++partial) {
            const double distance = (partial * pitch - mouth) / 500;
            voice += std::sin(Tau * phase * partial) * (0.08 / partial + std::exp(-distance * distance));
        }
        cat.Add(int64_t(i), voice * std::min({1.0, position * 12, (1 - position) * 4}));
    }
    SaveWave(folder + "Cat.wav", cat, 0.4f);
}

}  // namespace sample
