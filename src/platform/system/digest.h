// SHA-256, without any allocation.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

namespace nyxel::sys {

class Sha256 {
public:
    using Digest = std::array<uint8_t, 32>;

    Sha256();
    void update(const void* bytes, size_t size);
    Digest finish();

    static Digest of(const void* bytes, size_t size);

private:
    alignas(8) std::byte state_[112];
};

/// Two lower-case digits a byte.
std::string toHex(std::span<const uint8_t> digest);

}  // namespace nyxel::sys
