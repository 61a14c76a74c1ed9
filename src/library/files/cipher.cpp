#include "library/files/cipher.h"

#include <sodium.h>

#include <cstring>
#include <map>
#include <mutex>
#include <string>
#include <utility>

namespace library {
namespace {

// Key derivation parameters. They are part of the file format: changing them changes the derived keys.
constexpr unsigned long long Passes = 2;
constexpr size_t Memory = 64 << 20;

// Cache of derived keys.
std::mutex mutex;
std::map<std::pair<std::string, Salt>, Cipher> derivedCiphers [[gnu::init_priority(101)]];

void InitSodium() { [[maybe_unused]] static const int started = sodium_init(); }

unsigned char* Raw(std::byte* bytes) { return reinterpret_cast<unsigned char*>(bytes); }
const unsigned char* Raw(const std::byte* bytes) { return reinterpret_cast<const unsigned char*>(bytes); }

using Nonce = std::array<unsigned char, crypto_aead_xchacha20poly1305_ietf_NPUBBYTES>;
Nonce NonceOf(uint64_t number) {
    Nonce nonce{};
    std::memcpy(nonce.data(), &number, sizeof number);
    return nonce;
}

}  // namespace

static_assert(Cipher::Overhead == crypto_aead_xchacha20poly1305_ietf_ABYTES);
static_assert(sizeof(Salt) == crypto_pwhash_SALTBYTES);

Salt MakeSalt() {
    InitSodium();
    Salt salt;
    randombytes_buf(salt.data(), salt.size());
    return salt;
}

std::optional<Cipher> Cipher::Make(std::string_view passphrase, const Salt& salt) {
    const std::lock_guard lock(mutex);
    const std::pair cacheKey(std::string(passphrase), salt);
    if (const auto cached = derivedCiphers.find(cacheKey); cached != derivedCiphers.end()) return cached->second;
    InitSodium();
    Cipher cipher;
    std::array<std::byte, sizeof(key) + sizeof(fingerprint)> hash;
    if (crypto_pwhash(Raw(hash.data()), hash.size(), passphrase.data(), passphrase.size(), Raw(salt.data()), Passes,
                      Memory, crypto_pwhash_ALG_ARGON2ID13) != 0)
        return std::nullopt;
    std::memcpy(cipher.key.data(), hash.data(), sizeof key);
    std::memcpy(cipher.fingerprint.data(), hash.data() + sizeof key, sizeof fingerprint);
    derivedCiphers.emplace(cacheKey, cipher);
    return cipher;
}

void Cipher::Encrypt(std::vector<std::byte>& block, uint64_t nonce, std::span<const std::byte> associatedData) const {
    const size_t size = block.size();
    block.resize(size + Overhead);
    crypto_aead_xchacha20poly1305_ietf_encrypt(Raw(block.data()), nullptr, Raw(block.data()), size,
                                               Raw(associatedData.data()), associatedData.size(), nullptr,
                                               NonceOf(nonce).data(), Raw(key.data()));
}

bool Cipher::Decrypt(std::vector<std::byte>& block, uint64_t nonce, std::span<const std::byte> associatedData) const {
    const bool isAuthentic =
        crypto_aead_xchacha20poly1305_ietf_decrypt(Raw(block.data()), nullptr, nullptr, Raw(block.data()), block.size(),
                                                   Raw(associatedData.data()), associatedData.size(),
                                                   NonceOf(nonce).data(), Raw(key.data())) == 0;
    block.resize(isAuthentic ? block.size() - Overhead : 0);
    return isAuthentic;
}

}  // namespace library
