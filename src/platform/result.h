// The return type of functions that can fail. Holds either a value or a human-readable error message.
//
//     const auto image = ReadImage(path);
//     if (!image) return image.GetError();  // propagates the error
//     const int volume = ReadVolume(path).ValueOr(100);
#pragma once
#include <concepts>
#include <optional>
#include <string>
#include <utility>
#include <variant>

namespace platform {

struct Error {
    std::string text;  // human-readable
};

template <class T = void>
class [[nodiscard]] Result {
public:
    template <std::convertible_to<T> Value = T>
    requires(!std::same_as<std::remove_cvref_t<Value>, Error> && !std::same_as<std::remove_cvref_t<Value>, Result>)
        Result(Value&& value)
        : content(std::in_place_index<0>, std::forward<Value>(value)) {}
    Result(Error error) : content(std::in_place_index<1>, std::move(error)) {}

    explicit operator bool() const { return content.index() == 0; }
    T& operator*() & { return *std::get_if<0>(&content); }
    const T& operator*() const& { return *std::get_if<0>(&content); }
    T&& operator*() && { return std::move(*std::get_if<0>(&content)); }
    T* operator->() { return std::get_if<0>(&content); }
    const T* operator->() const { return std::get_if<0>(&content); }
    T ValueOr(T fallback) && { return *this ? *std::move(*this) : std::move(fallback); }
    const Error& GetError() const { return *std::get_if<1>(&content); }

private:
    std::variant<T, Error> content;
};

template <>
class [[nodiscard]] Result<void> {
public:
    Result() = default;
    Result(Error error) : error(std::move(error)) {}
    explicit operator bool() const { return !error; }
    const Error& GetError() const { return *error; }

private:
    std::optional<Error> error;
};

}  // namespace platform
