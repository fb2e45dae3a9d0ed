// The compiler back end's reader of serialized program keys. It shares the record layouts with the driver, but no code
// with the driver's writer, so that a mistake in the reader or the writer is noticed.
#pragma once

#include "hardware/shader/zqvs_driver_key_records.h"
#include "hardware/shader/zqvs_key_stream.h"

#include <cstring>
#include <map>
#include <optional>
#include <span>

namespace nyxel::core {

using Token = ZQV::_ZQKStreamToken;

/// The settings in a program's key that change its compiled image.
struct KeySettings {
    ZQV::_ZQKCommonContextStateZQP common{};
    bool customBorderColor = false;
    uint32_t maxThreads = 0;
    uint32_t payloadBytes = 0;
    uint32_t writtenComponents = 0;   ///< Bit 4 * T + C stands for component C of render target T.
    uint32_t combinedComponents = 0;  ///< Components for which blending or a logic operation reads the render target.
};

class Key {
public:
    /// Returns nothing if the stream is malformed. The key refers to the stream's memory.
    static std::optional<Key> read(std::span<const uint8_t> stream);

    Token program() const { return program_; }
    KeySettings settings() const;

    /// Returns a default-constructed Payload if the key has no record with this token.
    template <class Payload>
    Payload record(Token token) const {
        Payload payload{};
        if (const auto entry = payloads_.find(token); entry != payloads_.end()) {
            std::memcpy(static_cast<void*>(&payload), entry->second.data(), sizeof payload);
        }
        return payload;
    }

private:
    Token program_{};
    std::map<Token, std::span<const uint8_t>> payloads_;
};

}  // namespace nyxel::core
