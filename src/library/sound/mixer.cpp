#include "library/sound/mixer.h"

#include <algorithm>
#include <cmath>
#include <utility>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace library {
namespace {

constexpr uint64_t One = uint64_t(1) << 32;  // one frame in 32.32 fixed point
constexpr float SampleScale = -0x1p-30f;     // scales a weighted sample to the range -1 to 1
constexpr int RampFrames = 16, RampSteps = 16;
constexpr int StartDelay = 128;  // in frames; tolerates a device that requests samples this much early

// Resamples by linear interpolation with 15-bit weights and adds the result to `stereo`. The weights are negated
// because int16_t can hold -32768 but not 32768.
template <int Channels>
void AddFrames(const int16_t* frames, uint64_t at, uint64_t step, float left, float right, std::span<float> stereo) {
    float* out = stereo.data();
    float* const end = out + stereo.size();
#ifdef __SSE2__
    const auto weigh = [](__m128i fractions) {
        const __m128i second = _mm_srli_epi32(fractions, 17);
        const __m128i first = _mm_and_si128(_mm_sub_epi32(second, _mm_set1_epi32(32768)), _mm_set1_epi32(0xFFFF));
        return _mm_or_si128(first, _mm_slli_epi32(_mm_sub_epi32(_mm_setzero_si128(), second), 16));
    };
    const __m128 gain = _mm_setr_ps(left * SampleScale, right * SampleScale, left * SampleScale, right * SampleScale);
    const auto add = [&](float* to, __m128 samples) {
        _mm_storeu_ps(to, _mm_add_ps(_mm_loadu_ps(to), _mm_mul_ps(samples, gain)));
    };
    const auto fraction = [&](int i) { return int(uint32_t(at + uint64_t(i) * step)); };
    const auto frameAt = [&](int i) { return frames + ((at + uint64_t(i) * step) >> 32) * Channels; };
    __m128i fractions = _mm_setr_epi32(fraction(0), fraction(1), fraction(2), fraction(3));
    for (; end - out >= 8; out += 8, at += 4 * step) {
        const __m128i weights = weigh(fractions);
        fractions = _mm_add_epi32(fractions, _mm_set1_epi32(int(uint32_t(4 * step))));
        if constexpr (Channels == 2) {
            const auto interpolateTwo = [&](int i, __m128i both) {  // two frames, each sample paired with the next
                const __m128i first = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(frameAt(i)));
                const __m128i second = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(frameAt(i + 1)));
                const __m128i pairs = _mm_unpacklo_epi64(first, second);
                const __m128i sorted = _mm_shufflehi_epi16(_mm_shufflelo_epi16(pairs, 0xD8), 0xD8);
                return _mm_cvtepi32_ps(_mm_madd_epi16(sorted, both));
            };
            add(out, interpolateTwo(0, _mm_unpacklo_epi32(weights, weights)));
            add(out + 4, interpolateTwo(2, _mm_unpackhi_epi32(weights, weights)));
        } else {
            const auto pair = [&](int i) { return _mm_loadu_si32(frameAt(i)); };
            const __m128i pairs =
                _mm_unpacklo_epi64(_mm_unpacklo_epi32(pair(0), pair(1)), _mm_unpacklo_epi32(pair(2), pair(3)));
            const __m128 samples = _mm_cvtepi32_ps(_mm_madd_epi16(pairs, weights));
            add(out, _mm_unpacklo_ps(samples, samples));
            add(out + 4, _mm_unpackhi_ps(samples, samples));
        }
    }
#endif
    for (; out < end; out += 2, at += step) {
        const int16_t* frame = frames + (at >> 32) * Channels;
        const int second = int(uint32_t(at) >> 17), first = 32768 - second;
        const auto sample = [&](int channel) {
            return float(-(frame[channel] * first + frame[channel + Channels] * second));
        };
        out[0] += sample(0) * (left * SampleScale);
        out[1] += sample(Channels - 1) * (right * SampleScale);
    }
}

}  // namespace

// A contiguous run of frames, and the frame that follows it.
struct Voice::Piece {
    const int16_t* frames = nullptr;
    uint64_t count = 0;
    const int16_t* next = nullptr;
};

// Returns an empty piece if the voice has finished or its stream has underrun.
Voice::Piece Voice::NextPiece() {
    static constexpr int16_t silence[2] = {};
    if (pcm) {
        int64_t at = position;
        if (at >= range.end && range.loops) position = at = range.start + (at - range.end) % (range.end - range.start);
        if (at >= range.end) return position = range.end, over = true, Piece{};
        const int16_t* samples = pcm->samples.data();
        const int16_t* next = range.loops                 ? samples + range.start * channels
                              : range.end < pcm->Frames() ? samples + range.end * channels
                                                          : silence;
        return {samples + at * channels, uint64_t(range.end - at), next};
    }
    const bool complete = stream->ring.Written() >= stream->end;  // must be read before the content
    const auto content = stream->ring.Content();
    const auto after = stream->ring.Content(content.size());
    const uint64_t count = content.size() / size_t(channels);
    if (content.empty()) return over = complete, Piece{};
    return {content.data(), count, after.empty() ? silence : after.data()};
}

void Voice::Skip(uint64_t frames) {
    fraction -= frames * One;
    if (pcm)
        position += int64_t(frames);
    else
        stream->ring.Consume(frames * size_t(channels));
}

Voice::Stereo Voice::NextFrame() {
    const Piece piece = NextPiece();
    if (!piece.count) return {};
    return {float(piece.frames[0]) / 32768 * gain.left, float(piece.frames[channels - 1]) / 32768 * gain.right};
}

// Ends `old` and continues in its place. Returns the difference in level between their next frames, which is zero
// unless the position jumps.
Voice::Stereo Voice::Replace(Voice& old) {
    if (pcm) {
        position = range.loops && position >= range.end ? range.start : old.position.load();
    } else if (stream->spliceAt) {
        stream->ring.Consume(std::min(old.stream->ring.Consumed() - *stream->spliceAt, stream->ring.Written()));
    }
    startTime = old.startTime;
    started = old.started;
    fraction = old.fraction;
    gain = old.gain;
    targetGain = old.targetGain;
    rampSteps = old.rampSteps;
    const Stereo from = old.NextFrame(), to = NextFrame();
    old.gain = old.targetGain = {};
    old.rampSteps = 0;
    old.stopped = true;
    old.isNeeded = false;  // `old` may be destroyed once it has ended
    return {from.left - to.left, from.right - to.right};
}

void Voice::AddPiece(const int16_t* frames, uint64_t step, std::span<float> stereo) {
    const auto addFrames = channels == 2 ? AddFrames<2> : AddFrames<1>;
    while (!stereo.empty()) {
        const size_t count = rampSteps ? std::min<size_t>(stereo.size(), RampFrames * 2) : stereo.size();
        if (rampSteps) {
            gain.left += (targetGain.left - gain.left) / float(rampSteps);
            gain.right += (targetGain.right - gain.right) / float(rampSteps);
            --rampSteps;
        }
        addFrames(frames, fraction, step, gain.left, gain.right, stereo.first(count));
        fraction += step * (count / 2);
        stereo = stereo.subspan(count);
    }
}

void Voice::Add(std::span<float> stereo) {
    const auto step = uint64_t(std::clamp(speed.load(), 1e-6, 1000.0) * double(One));
    const Stereo wanted = stopped || paused ? Stereo{} : Stereo{left, right};
    if (!started) gain = targetGain = wanted;
    if (targetGain != wanted) targetGain = wanted, rampSteps = RampSteps;
    started = true;
    while (true) {
        const Piece piece = NextPiece();
        if (stopped && (!rampSteps || !piece.count)) over = true;
        if (over || !piece.count) return;
        if (const uint64_t passed = std::min(fraction >> 32, piece.count)) {
            Skip(passed);
            continue;
        }
        if (stereo.empty() || (paused && !rampSteps)) return;
        // The last frame of a piece is not adjacent to its successor, so copy both into a buffer for interpolation.
        int16_t adjacentFrames[4];
        const int16_t* frames = piece.frames;
        if (piece.count == 1) {
            std::copy_n(piece.frames, channels, adjacentFrames);
            std::copy_n(piece.next, channels, adjacentFrames + channels);
            frames = adjacentFrames;
        }
        const uint64_t inside = std::max<uint64_t>(piece.count - 1, 1) * One - fraction;
        const size_t maxFrames =
            paused ? std::min(stereo.size() / 2, size_t(rampSteps * RampFrames)) : stereo.size() / 2;
        const size_t count = size_t(std::min<uint64_t>((inside + step - 1) / step, maxFrames));
        AddPiece(frames, step, stereo.first(count * 2));
        stereo = stereo.subspan(count * 2);
    }
}

void Mixer::Start(const std::shared_ptr<Voice>& voice, int64_t now) {
    if (voice->replaced) voice->replaced->isNeeded = true;
    started.push_back(voice);
    voice->startTime = now;
    voice->next = incoming;
    while (!incoming.compare_exchange_weak(voice->next, voice.get())) {
    }
    std::erase_if(started, [](const auto& old) { return old->ended && !old->isNeeded; });
}

// Tracks the device's clock. Devices request samples early or late, and some request several blocks at once, so the
// earliest request within the last second is the best estimate. `deviceStart` approaches it slowly, which preserves the
// intervals between sounds, but jumps to it when the device loses or regains synchronisation.
void Mixer::TrackDeviceClock(double estimate, int64_t frames) {
    constexpr int64_t Span = Rate / 2;
    constexpr double Jump = Rate / 50.0;
    if (mixed / Span != (mixed + frames) / Span)
        earliest[0] = std::exchange(earliest[1], std::numeric_limits<double>::infinity());
    earliest[1] = std::min(earliest[1], estimate);
    const double gap = std::min(earliest[0], earliest[1]) - deviceStart, step = double(frames) / 500;
    deviceStart += std::abs(gap) > Jump ? gap : std::clamp(gap, -step, step);
}

void Mixer::Mix(std::span<float> stereo, int64_t now) {
    std::ranges::fill(stereo, 0.0f);
    const auto frames = int64_t(stereo.size() / 2);
    const auto toFrames = [](int64_t microseconds) { return double(microseconds) * Rate / 1e6; };
    TrackDeviceClock(toFrames(now) - double(mixed), frames);

    const Voice* const oldFirst = playing;
    for (Voice* voice = incoming.exchange(nullptr); voice;) {
        Voice* next = voice->next;
        voice->next = playing;
        playing = voice;
        voice = next;
    }
    for (Voice* voice = playing; voice != oldFirst; voice = voice->next) {  // in the order in which they were started
        if (!voice->replaced) continue;
        const Voice::Stereo jump = voice->Replace(*voice->replaced);
        offset = {offset.left + jump.left, offset.right + jump.right};
    }
    for (Voice** link = &playing; *link;) {
        Voice& voice = **link;
        double start = toFrames(voice.startTime) - deviceStart + double(frames - mixed) + StartDelay;
        if (start > Rate / 4.0) start = 0;  // the clock has jumped
        if (voice.started || start < double(frames)) {
            const auto delay = voice.started ? 0 : size_t(std::max(start, 0.0));
            voice.Add(stereo.subspan(delay * 2));
        }
        if (voice.over) {
            *link = voice.next;
            voice.ended = true;  // the voice may be destroyed after this
        } else {
            link = &voice.next;
        }
    }
    mixed += frames;
    AddOffset(stereo);
    Limit(stereo);
}

void Mixer::AddOffset(std::span<float> stereo) {
    constexpr float Decay = 127.0f / 128;  // per frame
    constexpr float Inaudible = 1e-6f;
    for (size_t i = 0; i < stereo.size() && offset != Voice::Stereo{}; i += 2) {
        stereo[i] += offset.left;
        stereo[i + 1] += offset.right;
        offset = {offset.left * Decay, offset.right * Decay};
        if (std::abs(offset.left) + std::abs(offset.right) < Inaudible) offset = {};
    }
}

// Reduces the gain just enough to keep each frame within full scale, then restores it over half a second.
void Mixer::Limit(std::span<float> stereo) {
    float peak = 0;
    for (const float sample : stereo) peak = std::max(peak, std::abs(sample));
    if (peak <= 1 && limiterFrames < 0) return;
    constexpr int Release = Rate / 2;
    for (size_t i = 0; i < stereo.size(); i += 2) {
        float& left = stereo[i];
        float& right = stereo[i + 1];
        float gain = limiterFrames < 0 ? 1 : limiterGain + (1 - limiterGain) * float(limiterFrames) / Release;
        if (const float loudest = std::max(std::abs(left), std::abs(right)); loudest * gain > 1) {
            gain = limiterGain = 1 / loudest;
            limiterFrames = 0;
        }
        left *= gain;
        right *= gain;
        if (limiterFrames >= 0 && ++limiterFrames == Release) limiterFrames = -1;
    }
}

}  // namespace library
