// The return type of functions that can fail. Holds either a value or a human-readable error message.
//
//     const auto image = ReadPicture(path);
//     if (!image) return image.Why();  // propagates the error
//     const int volume = ReadVolume(path).Or(100);
#pragma once
#include <concepts>
#include <optional>
#include <string>
#include <utility>
#include <variant>

namespace platform {

struct Fault {
    std::string text;  // human-readable
};

template <class T = void>
class [[nodiscard]] Result {
public:
    template <std::convertible_to<T> Value = T>
    requires(!std::same_as<std::remove_cvref_t<Value>, Fault> && !std::same_as<std::remove_cvref_t<Value>, Result>)
        Result(Value&& value)
        : content(std::in_place_index<0>, std::forward<Value>(value)) {}
    Result(Fault fault) : content(std::in_place_index<1>, std::move(fault)) {}

    explicit operator bool() const { return content.index() == 0; }
    T& operator*() & { return *std::get_if<0>(&content); }
    const T& operator*() const& { return *std::get_if<0>(&content); }
    T&& operator*() && { return std::move(*std::get_if<0>(&content)); }
    T* operator->() { return std::get_if<0>(&content); }
    const T* operator->() const { return std::get_if<0>(&content); }
    T Or(T otherwise) && { return *this ? *std::move(*this) : std::move(otherwise); }
    const Fault& Why() const { return *std::get_if<1>(&content); }

private:
    std::variant<T, Fault> content;
};

template <>
class [[nodiscard]] Result<void> {
public:
    Result() = default;
    Result(Fault fault) : fault(std::move(fault)) {}
    explicit operator bool() const { return !fault; }
    const Fault& Why() const { return *fault; }

private:
    std::optional<Fault> fault;
};

}  // namespace platform
