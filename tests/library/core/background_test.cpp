// Tests background loading, using a dummy resource (`Lamp`) that takes a moment to read.
#include "library/core/background.h"

#include <chrono>
#include <latch>
#include <map>
#include <random>
#include <thread>

#include "library/core/handles.h"
#include "library/core/loads.h"
#include "library/core/log.h"
#include "tests/support/screen.h"
#include "tests/support/support.h"

using namespace library;

namespace {

struct Lamp {
    static constexpr HandleType Type = HandleType::Light;
    int brightness = 0;
};

struct Loads : testing::Test {
    void SetUp() override { StartHandles<Lamp>(1000, "Light"); }
    void TearDown() override {
        EndLoads();
        EXPECT_EQ(CountLoads(), 0);
        EndHandles(Lamp::Type);
    }
};

// Loads a brightness into the target's lamps. A negative brightness makes the load fail.
Result<void> LoadInto(LoadTarget target, int brightness) {
    const auto read = [brightness]() -> Result<int> {
        std::this_thread::sleep_for(std::chrono::microseconds(brightness * 37 % 500));
        if (brightness < 0) return Error{"no lamp"};
        return brightness;
    };
    return Load(target, read, [lamps = target.handles](const Result<int>& read) -> Result<void> {
        if (!read) return read.GetError();
        for (const int lamp : lamps)
            if (Lamp* record = LookupHandle<Lamp>(lamp)) record->brightness = *read;
        return {};
    });
}
Result<int> LoadLamp(int brightness) {
    const int lamp = AllocateHandle(Lamp::Type);
    const auto loaded = LoadInto({{lamp}, "lamp " + std::to_string(brightness)}, brightness);
    if (!loaded) return loaded.GetError();
    return lamp;
}

int Brightness(int lamp) {
    const Lamp* record = LookupHandle<Lamp>(lamp);
    return record ? record->brightness : -1;
}

}  // namespace

TEST_F(Loads, AreSynchronousByDefault) {
    const auto lamp = LoadLamp(5);
    ASSERT_TRUE(lamp);
    EXPECT_EQ(GetLoadState(*lamp), LoadState::Ready);
    const auto failed = LoadLamp(-1);
    ASSERT_FALSE(failed);
    EXPECT_EQ(failed.GetError().text, "no lamp");
    int left = 0;
    ForEachHandle<Lamp>([&](int, Lamp&) { ++left; });
    EXPECT_EQ(left, 1);
}

TEST_F(Loads, FinishInTheBackground) {
    support::TemporaryFolder folder;
    SetLogFilePath(folder / "Log.txt");
    SetLogFileOutput(true);
    std::vector<int> lamps;
    {
        const InBackground here;
        for (int i = 0; i < 100; ++i) lamps.push_back(LoadLamp(i % 10 == 3 ? -i : i).ValueOr(-1));
    }
    EXPECT_EQ(CountLoads(), 100);
    EXPECT_EQ(GetLoadState(lamps[50]), LoadState::Loading);
    while (CountLoads()) FinishLoads();
    for (int i = 0; i < 100; ++i) {
        const bool fails = i % 10 == 3;
        EXPECT_EQ(GetLoadState(lamps[size_t(i)]), fails ? LoadState::Failed : LoadState::Ready);
        EXPECT_EQ(GetLoadError(lamps[size_t(i)]), fails ? "no lamp" : "");
        EXPECT_EQ(Brightness(lamps[size_t(i)]), fails ? -1 : i);
    }
    SetLogFileOutput(false);
    EXPECT_NE(support::ReadText(folder / "Log.txt").find("lamp -13: no lamp\n"), std::string::npos);
}

TEST_F(Loads, AreWaitedForOnFirstUse) {
    const InBackground here;
    std::vector<int> lamps;
    for (int i = 0; i < 50; ++i) lamps.push_back(LoadLamp(i).ValueOr(-1));
    for (int i = 49; i >= 0; --i) EXPECT_EQ(Brightness(lamps[size_t(i)]), i);
    EXPECT_EQ(Brightness(*LoadLamp(-1)), -1);
    EXPECT_EQ(CountLoads(), 0);
}

TEST_F(Loads, WithSeveralHandlesFinishTogether) {
    const InBackground here;
    std::vector<int> lamps(3);
    for (int& lamp : lamps) lamp = AllocateHandle(Lamp::Type);
    ASSERT_TRUE(LoadInto({lamps}, 9));
    EXPECT_EQ(CountLoads(), 1);
    DeleteHandle(lamps[1]);
    EXPECT_EQ(Brightness(lamps[2]), 9);
    EXPECT_EQ(GetLoadState(lamps[0]), LoadState::Ready);
    EXPECT_EQ(GetLoadState(lamps[1]), LoadState::Failed);
}

TEST_F(Loads, InProgressCanBeCancelledButNotRestarted) {
    const auto started = std::make_shared<std::latch>(1), mayFinish = std::make_shared<std::latch>(1);
    const InBackground here;
    const int lamp = AllocateHandle(Lamp::Type);
    bool finished = false;
    std::weak_ptr<int> content;
    const auto read = [=, &content] {
        const auto loaded = std::make_shared<int>(1);
        content = loaded;
        started->count_down();
        mayFinish->wait();
        return loaded;
    };
    ASSERT_TRUE(Load({{lamp}}, read, [&](const auto&) -> Result<void> { return finished = true, Result<void>(); }));
    started->wait();
    EXPECT_FALSE(LoadInto({.handles = {lamp}, .isNew = false}, 7));
    int notified = 0;
    SetHandleDeleteNotify(lamp, &notified);
    EXPECT_TRUE(DeleteHandle(lamp));  // the worker thread is still reading
    EXPECT_EQ(notified, -1);
    EXPECT_EQ(CountLoads(), 0);
    mayFinish->count_down();
    // The content is released, since it no longer has a handle.
    EXPECT_TRUE(support::Eventually([&] { return FinishLoads(), content.expired(); }));
    EXPECT_FALSE(finished);
}

TEST_F(Loads, KeepTheOldContentOnFailure) {
    const int lamp = *LoadLamp(4);
    const InBackground here;
    ASSERT_TRUE(LoadInto({.handles = {lamp}, .isNew = false}, -1));
    EXPECT_EQ(PeekHandle<Lamp>(lamp)->brightness, 4);
    EXPECT_EQ(GetLoadState(lamp), LoadState::Loading);
    EXPECT_EQ(Brightness(lamp), 4);
}

// Whatever the order of operations, each lamp ends up with the brightness that synchronous loading would give it.
TEST_F(Loads, GiveTheSameResultsAsSynchronousLoads) {
    std::mt19937 random(7);
    for (int round = 0; round < 20; ++round) {
        std::map<int, int> expected;  // brightness by handle; -1 if the load fails
        const InBackground here;
        for (int step = 0; step < 200; ++step) {
            const int brightness = int(random() % 100) - 5;
            auto entry = expected.begin();
            if (!expected.empty()) std::advance(entry, random() % expected.size());
            switch (expected.empty() ? 0 : random() % 6) {
                case 0:
                case 1: expected[LoadLamp(brightness).ValueOr(-1)] = std::max(brightness, -1); break;
                case 2: EXPECT_EQ(Brightness(entry->first), entry->second); break;
                case 3:
                    if (LoadInto({.handles = {entry->first}, .isNew = false}, brightness) && brightness >= 0)
                        entry->second = brightness;
                    break;
                case 4:
                    DeleteHandle(entry->first);
                    expected.erase(entry);
                    break;
                default: FinishLoads();
            }
        }
        if (round % 2) {  // shut down with loads still pending
            EndLoads();
            DeleteHandlesOfType(Lamp::Type);
            continue;
        }
        for (const auto& [lamp, brightness] : expected) EXPECT_EQ(Brightness(lamp), brightness);
        DeleteHandlesOfType(Lamp::Type);
    }
}
