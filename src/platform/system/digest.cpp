#include "platform/system/digest.h"

// Use the deprecated functions: the newer EVP interface allocates a context for each digest, which would slow down hot
// paths that digest the cache keys of GPU programs.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/sha.h>

#include <new>

namespace nyxel::sys {
namespace {

SHA256_CTX* contextIn(std::byte* state) {
    return std::launder(reinterpret_cast<SHA256_CTX*>(state));
}

}  // namespace

Sha256::Sha256() {
    static_assert(sizeof(SHA256_CTX) <= sizeof state_);
    SHA256_Init(new (state_) SHA256_CTX);
}

void Sha256::update(const void* bytes, size_t size) {
    SHA256_Update(contextIn(state_), bytes, size);
}

auto Sha256::finish() -> Digest {
    Digest digest;
    SHA256_Final(digest.data(), contextIn(state_));
    return digest;
}

auto Sha256::of(const void* bytes, size_t size) -> Digest {
    Sha256 digest;
    digest.update(bytes, size);
    return digest.finish();
}

std::string toHex(std::span<const uint8_t> digest) {
    constexpr char kDigits[] = "0123456789abcdef";
    std::string text;
    for (const uint8_t byte : digest) {
        text += {kDigits[byte >> 4], kDigits[byte & 15]};
    }
    return text;
}

}  // namespace nyxel::sys
