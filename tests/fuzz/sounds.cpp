// Sounds that the program reads itself, and MIDI files.
#include "platform/midi_file.h"
#include "sound/decoders/decoder.h"

extern "C" int LLVMFuzzerTestOneInput(const std::byte* data, size_t size) {
    platform::ReadMidiFile({data, size});
    for (const auto open : {DoRir::OpenWave, DoRir::OpenVorbis, DoRir::OpenOpus}) {
        const auto stream = DoRir::OpenMemoryStream({data, size});
        const auto decoder = open(*stream);
        if (!decoder) continue;
        std::vector<int16_t> samples(size_t(decoder->channels) * 5000);
        for (const int64_t place : {int64_t(0), decoder->frames / 2, decoder->frames}) {
            decoder->Seek(place);
            decoder->Read(samples);
        }
    }
    return 0;
}
