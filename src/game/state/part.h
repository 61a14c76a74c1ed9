// A part of the game whose type only a higher floor knows: made when it is first asked for, gone with what holds it.
#pragma once
#include <memory>

namespace varn {

template <class T>
class Part {
public:
    Part() = default;
    Part(Part&&) = default;  // there is one of each: nothing is copied
    Part& operator=(Part&&) = default;

    T& operator*() { return Made(); }
    const T& operator*() const { return Made(); }
    T* operator->() { return &Made(); }
    const T* operator->() const { return &Made(); }

private:
    mutable std::shared_ptr<T> value;  // which knows how to end what is unknown here

    T& Made() const {
        if (!value) Make();
        return *value;
    }
    [[gnu::cold, gnu::noinline]] void Make() const { value = std::make_shared<T>(); }
};

}  // namespace varn
