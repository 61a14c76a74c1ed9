#include <fluidsynth.h>

#include <algorithm>
#include <initializer_list>

#include "platform/media/parts.h"

namespace platform {
namespace {

template <auto Delete>
struct Deleter {
    void operator()(auto* object) const { Delete(object); }
};

class FluidSynth final : public Synth {
public:
    explicit FluidSynth(int rate) {
        for (int level : {FLUID_PANIC, FLUID_ERR, FLUID_WARN, FLUID_INFO, FLUID_DBG})
            fluid_set_log_function(level, nullptr, nullptr);
        settings.reset(new_fluid_settings());
        fluid_settings_setnum(settings.get(), "synth.sample-rate", rate);
        fluid_settings_setnum(settings.get(), "synth.gain", 0.5);
        synth.reset(new_fluid_synth(settings.get()));
    }

    bool LoadFont(const std::string& path) {
        return synth && fluid_is_soundfont(path.c_str()) &&
               fluid_synth_sfload(synth.get(), path.c_str(), 1) != FLUID_FAILED;
    }

    void Send(uint8_t status, uint8_t data1, uint8_t data2) override {
        fluid_synth_t* to = synth.get();
        const int channel = status & 0x0F;
        switch (status & 0xF0) {
            case 0x80: fluid_synth_noteoff(to, channel, data1); break;
            case 0x90: fluid_synth_noteon(to, channel, data1, data2); break;  // velocity 0 ends the note
            case 0xA0: fluid_synth_key_pressure(to, channel, data1, data2); break;
            case 0xB0: fluid_synth_cc(to, channel, data1, data2); break;
            case 0xC0: fluid_synth_program_change(to, channel, data1); break;
            case 0xD0: fluid_synth_channel_pressure(to, channel, data1); break;
            case 0xE0: fluid_synth_pitch_bend(to, channel, data1 | data2 << 7); break;
        }
    }
    void Reset() override { fluid_synth_system_reset(synth.get()); }
    void Render(std::span<float> stereo) override {
        fluid_synth_write_float(synth.get(), int(stereo.size() / 2), stereo.data(), 0, 2, stereo.data(), 1, 2);
    }

private:
    std::unique_ptr<fluid_settings_t, Deleter<delete_fluid_settings>> settings;
    std::unique_ptr<fluid_synth_t, Deleter<delete_fluid_synth>> synth;
};

}  // namespace

std::unique_ptr<Synth> MakeSynth(int rate, std::span<const std::string> fonts) {
    auto synth = std::make_unique<FluidSynth>(rate);
    const auto loads = [&synth](const std::string& font) { return synth->LoadFont(font); };
    return std::ranges::any_of(fonts, loads) ? std::move(synth) : nullptr;
}

}  // namespace platform
