// Holds a part of the game whose type is defined in a higher layer. The value is created on first access and destroyed
// with its owner.
#pragma once
#include <memory>

namespace varn {

template <class T>
class Lazy {
public:
    Lazy() = default;
    Lazy(Lazy&&) = default;  // move-only, since each part exists only once
    Lazy& operator=(Lazy&&) = default;

    T& operator*() { return Get(); }
    const T& operator*() const { return Get(); }
    T* operator->() { return &Get(); }
    const T* operator->() const { return &Get(); }

private:
    mutable std::shared_ptr<T> value;  // unlike unique_ptr, can destroy an incomplete type

    T& Get() const {
        if (!value) Create();
        return *value;
    }
    [[gnu::cold, gnu::noinline]] void Create() const { value = std::make_shared<T>(); }
};

}  // namespace varn
