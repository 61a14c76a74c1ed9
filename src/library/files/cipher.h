// Seals bytes with a key that is made of an author's text: who lacks the text can't read them, nor change them
// unnoticed.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace library {

using Salt = std::array<std::byte, 16>;  // chance: the same text gives each archive another key
Salt MakeSalt();

class Cipher {
public:
    static constexpr size_t Size = 16;  // a sealed block is so much longer
    using Mark = std::array<std::byte, 14>;

    // Takes a moment and 64 MiB of memory, so that nobody tries out many texts; the second time it is known. Nothing
    // when memory is short.
    static std::optional<Cipher> Make(std::string_view text, const Salt& salt);
    const Mark& GetMark() const { return mark; }  // tells this key from others, and nothing else

    // Each block under one key has another number, and is opened with it and the same open text beside it.
    void Encrypt(std::vector<std::byte>& block, uint64_t number, std::span<const std::byte> beside = {}) const;
    // False for a block that is not what was sealed: it is empty then.
    bool Decrypt(std::vector<std::byte>& block, uint64_t number, std::span<const std::byte> beside = {}) const;

private:
    std::array<std::byte, 32> key;
    Mark mark;
};

}  // namespace library
