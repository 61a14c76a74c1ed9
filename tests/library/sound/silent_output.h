// A test fixture that runs the sound system with a dummy audio driver, which discards the output.
#pragma once
#include <gtest/gtest.h>

#include <cstdlib>

#include "library/sound/sound.h"

namespace library {

class SilentOutput : public testing::Test {
protected:
    void SetUp() override {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        StartSound();
    }
    void TearDown() override {
        EndSound();
        unsetenv("SDL_AUDIODRIVER");
    }
};

}  // namespace library
