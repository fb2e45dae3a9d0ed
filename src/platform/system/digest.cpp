#include "platform/system/digest.h"

// The newer EVP interface allocates a context for each digest, and program keys are digested on hot paths.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/sha.h>

#include <new>

namespace nyxel::sys {
namespace {

template <size_t Length>
struct Algorithm;

template <>
struct Algorithm<SHA_DIGEST_LENGTH> {
    using Context = SHA_CTX;
    static constexpr auto init = SHA1_Init;
    static constexpr auto update = SHA1_Update;
    static constexpr auto finish = SHA1_Final;
};

template <>
struct Algorithm<SHA256_DIGEST_LENGTH> {
    using Context = SHA256_CTX;
    static constexpr auto init = SHA256_Init;
    static constexpr auto update = SHA256_Update;
    static constexpr auto finish = SHA256_Final;
};

template <size_t Length>
auto* contextIn(std::byte* state) {
    return std::launder(reinterpret_cast<typename Algorithm<Length>::Context*>(state));
}

}  // namespace

template <size_t Length>
Hasher<Length>::Hasher() {
    using Context = typename Algorithm<Length>::Context;
    static_assert(sizeof(Context) <= sizeof state_);
    Algorithm<Length>::init(new (state_) Context);
}

template <size_t Length>
void Hasher<Length>::update(const void* bytes, size_t size) {
    Algorithm<Length>::update(contextIn<Length>(state_), bytes, size);
}

template <size_t Length>
auto Hasher<Length>::finish() -> Digest {
    Digest digest;
    Algorithm<Length>::finish(digest.data(), contextIn<Length>(state_));
    return digest;
}

template <size_t Length>
auto Hasher<Length>::of(const void* bytes, size_t size) -> Digest {
    Hasher hasher;
    hasher.update(bytes, size);
    return hasher.finish();
}

template class Hasher<SHA_DIGEST_LENGTH>;
template class Hasher<SHA256_DIGEST_LENGTH>;

std::string toHex(std::span<const uint8_t> digest) {
    constexpr char kDigits[] = "0123456789abcdef";
    std::string text;
    for (const uint8_t byte : digest) {
        text += {kDigits[byte >> 4], kDigits[byte & 15]};
    }
    return text;
}

}  // namespace nyxel::sys
