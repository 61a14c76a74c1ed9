// Holds a part of the game whose type is defined in a higher layer. The value is created on first access and destroyed
// with its owner.
#pragma once
#include <memory>

namespace varn {

template <class T>
class Part {
public:
    Part() = default;
    Part(Part&&) = default;  // move-only, since each part exists only once
    Part& operator=(Part&&) = default;

    T& operator*() { return Made(); }
    const T& operator*() const { return Made(); }
    T* operator->() { return &Made(); }
    const T* operator->() const { return &Made(); }

private:
    mutable std::shared_ptr<T> value;  // unlike unique_ptr, can destroy an incomplete type

    T& Made() const {
        if (!value) Make();
        return *value;
    }
    [[gnu::cold, gnu::noinline]] void Make() const { value = std::make_shared<T>(); }
};

}  // namespace varn
