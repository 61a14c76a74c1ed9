// Authenticated encryption with a key derived from an author's passphrase. Without the passphrase, the data can't be
// read, and any modification is detected.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace library {

using Salt = std::array<std::byte, 16>;  // random, so the same passphrase gives each archive a different key
Salt MakeSalt();

class Cipher {
public:
    static constexpr size_t Overhead = 16;  // bytes that encryption adds to a block
    using Fingerprint = std::array<std::byte, 14>;

    // Derives a key from a passphrase. This is deliberately slow and uses 64 MiB of memory, to resist brute-force
    // attacks. The result is cached. Returns nothing if there isn't enough memory.
    static std::optional<Cipher> Make(std::string_view passphrase, const Salt& salt);
    // Returns a value that identifies the key without revealing it.
    const Fingerprint& GetFingerprint() const { return fingerprint; }

    // Encrypts a block in place. `nonce` must be unique among the blocks that use this key. `associatedData` is
    // authenticated but not encrypted. Pass the same values to Decrypt.
    void Encrypt(std::vector<std::byte>& block, uint64_t nonce, std::span<const std::byte> associatedData = {}) const;
    // Decrypts a block in place. If authentication fails, empties the block and returns false.
    bool Decrypt(std::vector<std::byte>& block, uint64_t nonce, std::span<const std::byte> associatedData = {}) const;

private:
    std::array<std::byte, 32> key;
    Fingerprint fingerprint;
};

}  // namespace library
