// How the library's modules load: now or in the background, as the program wishes (background.h), by the same code.
//
//     const int thing = AllocateHandle(Thing::Type);
//     const auto loaded = Load({thing}, [path] { return ReadThing(path); },
//                              [thing](Result<Parts> parts) { return Assemble(thing, parts); });
//
// The first part runs on any thread: it holds all that it needs as values, and touches neither handles nor devices. The
// second one gets what the first gives, on the game's thread, when the handles are no longer loading; some may have
// been deleted meanwhile.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "library/core/result.h"

namespace library {

struct LoadTarget {
    std::vector<int> handles;
    std::string name = {};  // of what is loaded, for the log
    bool isNew = true;      // deleted when the load fails; else they stay as they were
};

namespace detail {

bool AreLoadsInBackground();
Result<void> MayLoad(const LoadTarget& target);
void BeginLoad(LoadTarget target, std::function<void()> read, std::function<Result<void>()> finish);
Result<void> EndLoad(const LoadTarget& target, Result<void> result);
void AwaitLoad(int handle);
void DropLoad(int handle);  // it is about to be deleted

}  // namespace detail

// What fails is in the log; what fails now is the result, too.
template <class Read, class Finish>
Result<void> Load(LoadTarget target, Read read, Finish finish) {
    using Content = std::invoke_result_t<Read>;
    if (auto free = detail::MayLoad(target); !free) return free;
    if (!detail::AreLoadsInBackground()) return detail::EndLoad(target, finish(read()));
    const auto content = std::make_shared<std::optional<Content>>();
    detail::BeginLoad(
        std::move(target), [content, read = std::move(read)] { content->emplace(read()); },
        [content, finish = std::move(finish)] { return finish(*std::move(*content)); });
    return {};
}

void FinishLoads();  // those whose first part is done, for a moment; PumpMessages calls it
void EndLoads();     // gives up all that still load, and ends the threads

// A second part has given so many bytes to the graphics card, which takes them beside the program: after two large
// pictures the other loads wait for the next frame.
void CountSentBytes(int64_t bytes);

}  // namespace library
