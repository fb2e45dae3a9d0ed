// The back end's reader of serialized program keys. It shares the record layouts with the driver, but not its writer.
#pragma once

#include "hardware/shader/zqvs_driver_key_records.h"
#include "hardware/shader/zqvs_key_stream.h"

#include <cstring>
#include <map>
#include <optional>
#include <span>

namespace nyxel::core {

using Token = ZQV::_ZQKStreamToken;

/// The settings in a key that affect the reply.
struct KeySettings {
    ZQV::_ZQKCommonContextStateZQP common{};
    bool customBorderColor = false;
    uint32_t maxThreads = 0;
    uint32_t payloadBytes = 0;
    // Four bits for each render target of a fragment function.
    uint32_t writtenComponents = 0;
    uint32_t combinedComponents = 0;  ///< Components that blending or a logic operation combines with the target's.
};

class Key {
public:
    /// Empty unless the stream has exactly the records of its kind of program. The key refers to the stream's memory.
    static std::optional<Key> read(std::span<const uint8_t> stream);

    Token program() const { return program_; }
    KeySettings settings() const;

    /// The record's contents, or the default state if the key has no such record.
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
