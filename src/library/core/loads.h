// Loading for the library's modules. The same code loads either immediately or in the background, whichever the
// program has chosen (background.h).
//
//     const int thing = AllocateHandle(Thing::Type);
//     const auto loaded = Load({{thing}}, [path] { return ReadThing(path); },
//                              [thing](Result<Parts> parts) { return Assemble(thing, parts); });
//
// A load has two steps. `read` can run on any thread, so it must capture everything by value and must not use handles
// or devices. `finish` receives its result on the game thread. By then the handles are no longer marked as loading, and
// some of them may have been deleted.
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
    std::string name = {};  // identifies the resource in the log
    bool isNew = true;      // if the load fails, new handles are deleted and existing ones are left unchanged
};

namespace detail {

bool AreLoadsInBackground();
Result<void> CheckTarget(const LoadTarget& target);
void BeginLoad(LoadTarget target, std::function<void()> read, std::function<Result<void>()> finish);
Result<void> EndLoad(const LoadTarget& target, Result<void> result);
void AwaitLoad(int handle);
void CancelLoad(int handle);  // called just before a loading handle is deleted

}  // namespace detail

// Fails if a target handle is invalid or still loading. An error from `finish` is logged, and is also returned unless
// the load runs in the background.
template <class Read, class Finish>
Result<void> Load(LoadTarget target, Read read, Finish finish) {
    using Content = std::invoke_result_t<Read>;
    if (auto check = detail::CheckTarget(target); !check) return check;
    if (!detail::AreLoadsInBackground()) return detail::EndLoad(target, finish(read()));
    const auto content = std::make_shared<std::optional<Content>>();
    detail::BeginLoad(
        std::move(target), [content, read = std::move(read)] { content->emplace(read()); },
        [content, finish = std::move(finish)] { return finish(*std::move(*content)); });
    return {};
}

void FinishLoads();  // finishes loads that have been read, within a per-frame budget; called by PumpMessages
void EndLoads();     // cancels all pending loads and stops the worker threads

// Records that a `finish` step has uploaded this many bytes to the GPU, which processes them asynchronously. After
// about two large images, the remaining loads wait for the next frame.
void CountUploadedBytes(int64_t bytes);

}  // namespace library
