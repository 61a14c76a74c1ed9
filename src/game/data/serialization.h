// Binary serialisation. A struct lists its fields once, in a function Fields(archive, value), which SaveWriter uses to
// write them and SaveReader to read them. Numbers are little-endian. A string or list is stored as its length followed
// by its contents. After a read fails, all later reads fail too, so you only need to check `Ok` once, at the end.
#pragma once
#include <algorithm>
#include <array>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include "platform/byte_reader.h"

namespace varn {

constexpr int FormatVersion = 138;  // applies to all saves and data files that the program writes

template <class T>
concept Plain = std::is_arithmetic_v<T> || std::is_enum_v<T>;

// The numbers in a length-prefixed section (see `Section`). Each is stored in 32 bits, regardless of its type.
template <bool Reads>
class SectionNumbers {
public:
    std::vector<int> list;

    template <class... T>
    void operator()(T&... values) {
        (Pass(const_cast<std::remove_const_t<T>&>(values)), ...);  // writing doesn't modify the values
    }
    static constexpr bool Reading = Reads;

private:
    size_t next = 0;

    template <class T>
    void Pass(T& value) {
        if constexpr (!Plain<T>) {
            Fields(*this, value);
        } else {
            static_assert(!std::is_floating_point_v<T> && sizeof value <= sizeof(int));
            if constexpr (Reads)
                value = T(list[next++]);
            else
                list.push_back(int(value));
        }
    }
};

class SaveWriter {
public:
    std::vector<uint8_t> bytes;

    template <class... T>
    void operator()(const T&... values) {
        (Put(values), ...);
    }
    // Writes fields that are absent from files older than `version`.
    template <class... T>
    void Since(int /*version*/, const T&... values) {
        (Put(values), ...);
    }
    // Writes the numbers that `section` lists, preceded by their count. You can add a number without changing the
    // format version, but the whole section is then skipped when an older file is read.
    bool Section(const auto& section) {
        SectionNumbers<false> numbers;
        section(numbers);
        Put(numbers.list);
        return true;
    }
    static constexpr bool Reading = false;
    static constexpr int version = FormatVersion;

    // These write a string as saves store it: a 16-bit or 32-bit length, the bytes and a 0, which the length includes.
    void Text16(const std::string& text) { PutText<int16_t>(text); }
    void Text32(const std::string& text) { PutText<int32_t>(text); }
    // Writes a list without its count, which is stored elsewhere in the struct.
    template <class T>
    void UncountedList(const std::vector<T>& list, size_t /*count*/) {
        Raw(list.data(), list.size() * sizeof(T));
    }
    void Raw(const void* data, size_t size) {
        const size_t end = bytes.size();
        bytes.resize(end + size);
        if (size) std::memcpy(bytes.data() + end, data, size);
    }

private:
    template <class Length>
    void PutText(const std::string& text) {
        size_t size = std::min<size_t>(text.size(), std::numeric_limits<Length>::max() - 1);
        while (size && size < text.size() && (text[size] & 0xC0) == 0x80) --size;  // never split a character
        Put(Length(size + 1));
        Raw(text.data(), size);
        Put(uint8_t(0));
    }
    template <class T>
    void Put(const T& value) {
        if constexpr (Plain<T>)
            Raw(&value, sizeof value);
        else
            Fields(*this, const_cast<T&>(value));  // the same Fields also reads; writing doesn't modify the value
    }
    void Put(const std::string& text) {
        Put(uint32_t(text.size()));
        Raw(text.data(), text.size());
    }
    template <class T>
    void Put(const std::vector<T>& list) {
        Put(uint32_t(list.size()));
        if constexpr (Plain<T>)
            Raw(list.data(), list.size() * sizeof(T));
        else
            for (const T& item : list) Put(item);
    }
    template <class T, size_t N>
    void Put(const std::array<T, N>& list) {
        for (const T& item : list) Put(item);
    }
    template <class T>
    void Put(const std::optional<T>& value) {
        Put(value.has_value());
        if (value) Put(*value);
    }
    template <class T>
    void Put(const std::shared_ptr<const T>& value) {
        Put(value ? *value : T());
    }
};

class SaveReader : public platform::ByteReader {
public:
    explicit SaveReader(std::span<const uint8_t> bytes, int version = FormatVersion)
        : ByteReader(bytes), version(version) {}

    int version;                                                     // the file's format version
    std::string (*decode)(std::string, int characterSet) = nullptr;  // converts strings in older formats
    int characterSet = 1;                                            // for strings that aren't UTF-8; see BasicInfo

    template <class... T>
    void operator()(T&... values) {
        (Get(values), ...);
    }
    template <class... T>
    void Since(int first, T&... values) {
        if (version >= first) (Get(values), ...);
    }
    // Returns false and skips the section if its count differs from the number of values that `section` now lists.
    bool Section(const auto& section) {
        SectionNumbers<false> current;
        section(current);
        SectionNumbers<true> numbers;
        Get(numbers.list);
        if (numbers.list.size() != current.list.size()) return false;
        section(numbers);
        return true;
    }
    static constexpr bool Reading = true;

    void Text16(std::string& text) { GetText<int16_t>(text); }
    void Text32(std::string& text) { GetText<int32_t>(text); }
    template <class T>
    void UncountedList(std::vector<T>& list, size_t count) {
        if (count > Remaining() / sizeof(T)) return Fail();
        list.resize(count);
        Copy(list.data(), count * sizeof(T));
    }

private:
    template <class Length>
    void GetText(std::string& text) {
        Length size = 0;
        Get(size);
        if (size < 1 || size_t(size) > Remaining()) return Fail();
        text.resize(size_t(size));
        Copy(text.data(), text.size());
        text.resize(std::strlen(text.c_str()));
        if (decode) text = decode(std::move(text), characterSet);
    }
    template <class T>
    void Get(T& value) {
        if constexpr (Plain<T>)
            Copy(&value, sizeof value);
        else
            Fields(*this, value);
    }
    void Get(bool& value) {
        uint8_t byte = value;
        Get(byte);
        value = byte != 0;
    }
    void Get(std::string& text) {
        uint32_t size = 0;
        Get(size);
        if (size > Remaining()) return Fail();
        text.resize(size);
        Copy(text.data(), size);
        if (decode) text = decode(std::move(text), characterSet);
    }
    template <class T>
    void Get(std::vector<T>& list) {
        uint32_t count = 0;
        Get(count);
        list.clear();
        if constexpr (Plain<T>)
            UncountedList(list, count);
        else
            GetItems(list, count);
    }
    template <class T>
    void GetItems(std::vector<T>& list, size_t count) {
        list.reserve(std::min(count, Remaining() / 4));  // a corrupt count must not cause a huge allocation
        for (; count > 0 && Ok(); --count) Get(list.emplace_back());
    }
    template <class T, size_t N>
    void Get(std::array<T, N>& list) {
        for (T& item : list) Get(item);
    }
    template <class T>
    void Get(std::optional<T>& value) {
        bool hasValue = false;
        Get(hasValue);
        value.reset();
        if (hasValue) Get(value.emplace());
    }
    template <class T>
    void Get(std::shared_ptr<const T>& value) {
        T read;
        Get(read);
        value = std::make_shared<const T>(std::move(read));
    }
};

// Serialises fields that are stored as a different type than they have in memory: As<int16_t>(archive, x, y).
template <class Stored, class Archive, class... T>
void As(Archive& a, T&... values) {
    const auto convert = [&a]<class Value>(Value& value) {
        Stored stored;
        if constexpr (std::is_floating_point_v<Value>)
            stored = Stored(
                std::clamp<double>(value, std::numeric_limits<Stored>::min(), std::numeric_limits<Stored>::max()));
        else
            stored = Stored(value);
        a(stored);
        if constexpr (Archive::Reading) value = Value(stored);
    };
    (convert(values), ...);
}

// Serialises numbers and clamps them to the range -limit to limit on reading, so that a corrupt file can't cause an
// overflow when they are added up later.
template <class Archive, class... T>
void AsClamped(Archive& a, int limit, T&... numbers) {
    a(numbers...);
    if constexpr (Archive::Reading) ((numbers = std::clamp(numbers, -limit, limit)), ...);
}

}  // namespace varn
