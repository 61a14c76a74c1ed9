// An optional heap-allocated value that is copied with its owner. Keeps a struct small when it rarely has the value.
#pragma once
#include <memory>

namespace varn {

template <class T>
class Boxed {
public:
    Boxed() = default;
    Boxed(const Boxed& other) : value(other.value ? std::make_unique<T>(*other.value) : nullptr) {}
    Boxed(Boxed&&) noexcept = default;
    Boxed& operator=(Boxed other) noexcept {
        value = std::move(other.value);
        return *this;
    }

    explicit operator bool() const { return value != nullptr; }
    T& operator*() const { return *value; }
    T* operator->() const { return value.get(); }
    T& GetOrCreate() {  // returns the value, creating it if there is none
        if (!value) value = std::make_unique<T>();
        return *value;
    }
    void Drop() { value = nullptr; }

private:
    std::unique_ptr<T> value;
};

}  // namespace varn
