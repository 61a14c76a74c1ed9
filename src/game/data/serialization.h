// Records as bytes. A record names its fields once, in a function Fields(archive, record); the SaveWriter turns them
// into bytes, the SaveReader back. All numbers are little-endian, a text or list is its count and its content.
// The first short read makes every later read fail, so callers look at `Ok` once, at the end.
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

constexpr int FormatVersion = 138;  // of everything the program writes: saves and data files

template <class T>
concept Plain = std::is_arithmetic_v<T> || std::is_enum_v<T>;

// The numbers of a part that knows its length (`Sized`). Each takes 32 bits, whatever its type.
template <bool Reads>
class PartNumbers {
public:
    std::vector<int> list;

    template <class... T>
    void operator()(T&... values) {
        (Pass(const_cast<std::remove_const_t<T>&>(values)), ...);  // writing changes nothing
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
    // Fields that files older than `version` lack.
    template <class... T>
    void Since(int /*version*/, const T&... values) {
        (Put(values), ...);
    }
    // The numbers that `part` names, with their count in front. One may be added without a new version: files from
    // before lack this part then.
    bool Sized(const auto& part) {
        PartNumbers<false> numbers;
        part(numbers);
        Put(numbers.list);
        return true;
    }
    static constexpr bool Reading = false;
    static constexpr int version = FormatVersion;

    // The text of saves: i16 or i32 length with the closing 0, the bytes, the 0.
    void Text16(const std::string& text) { PutText<int16_t>(text); }
    void Text32(const std::string& text) { PutText<int32_t>(text); }
    // A list without its count, which stands elsewhere in the record.
    template <class T>
    void Run(const std::vector<T>& list, size_t /*count*/) {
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
        while (size && size < text.size() && (text[size] & 0xC0) == 0x80) --size;  // cut between characters only
        Put(Length(size + 1));
        Raw(text.data(), size);
        Put(uint8_t(0));
    }
    template <class T>
    void Put(const T& value) {
        if constexpr (Plain<T>)
            Raw(&value, sizeof value);
        else
            Fields(*this, const_cast<T&>(value));  // one Fields serves both directions; writing changes nothing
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

    int version;                                                     // of the file
    std::string (*decode)(std::string, int characterSet) = nullptr;  // for files whose texts are not in today's form
    int characterSet = 1;                                            // of texts that are not UTF-8: see BasicInfo

    template <class... T>
    void operator()(T&... values) {
        (Get(values), ...);
    }
    template <class... T>
    void Since(int first, T&... values) {
        if (version >= first) (Get(values), ...);
    }
    // False, and the part is passed over: it has not as many numbers as `part` names now.
    bool Sized(const auto& part) {
        PartNumbers<false> now;
        part(now);
        PartNumbers<true> numbers;
        Get(numbers.list);
        if (numbers.list.size() != now.list.size()) return false;
        part(numbers);
        return true;
    }
    static constexpr bool Reading = true;

    void Text16(std::string& text) { GetText<int16_t>(text); }
    void Text32(std::string& text) { GetText<int32_t>(text); }
    template <class T>
    void Run(std::vector<T>& list, size_t count) {
        if (count > Left() / sizeof(T)) return Fail();
        list.resize(count);
        Copy(list.data(), count * sizeof(T));
    }

private:
    template <class Length>
    void GetText(std::string& text) {
        Length size = 0;
        Get(size);
        if (size < 1 || size_t(size) > Left()) return Fail();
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
        if (size > Left()) return Fail();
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
            Run(list, count);
        else
            GetItems(list, count);
    }
    template <class T>
    void GetItems(std::vector<T>& list, size_t count) {
        list.reserve(std::min(count, Left() / 4));  // a false count can't ask for much memory
        for (; count > 0 && Ok(); --count) Get(list.emplace_back());
    }
    template <class T, size_t N>
    void Get(std::array<T, N>& list) {
        for (T& item : list) Get(item);
    }
    template <class T>
    void Get(std::optional<T>& value) {
        bool given = false;
        Get(given);
        value.reset();
        if (given) Get(value.emplace());
    }
    template <class T>
    void Get(std::shared_ptr<const T>& value) {
        T read;
        Get(read);
        value = std::make_shared<const T>(std::move(read));
    }
};

// Fields that files hold as another type than memory does: As<int16_t>(archive, x, y).
template <class Stored, class Archive, class... T>
void As(Archive& a, T&... values) {
    const auto one = [&a]<class Value>(Value& value) {
        Stored stored;
        if constexpr (std::is_floating_point_v<Value>)
            stored = Stored(
                std::clamp<double>(value, std::numeric_limits<Stored>::min(), std::numeric_limits<Stored>::max()));
        else
            stored = Stored(value);
        a(stored);
        if constexpr (Archive::Reading) value = Value(stored);
    };
    (one(values), ...);
}

// Numbers that are summed up later, and that a damaged file may have made any: they are cut to -most to most.
template <class Archive, class... T>
void Cut(Archive& a, int most, T&... numbers) {
    a(numbers...);
    if constexpr (Archive::Reading) ((numbers = std::clamp(numbers, -most, most)), ...);
}

}  // namespace varn
