// The identity of a compiled program: its kind, and all state that changes its machine code. Caches compare keys, and
// compile requests contain them in serialised form.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <vector>

#include "hardware/shader/zqvs_key_stream.h"
#include "platform/system/digest.h"
#include "support/zqvs_base.h"

namespace ZQV {

struct ZQKTargetOS {
    uint64_t version = 0;
    uint64_t platformMask = 0;
};

class KeyStreamWriter {
public:
    /// Switches that only ask for statistics don't change the code, and can be left out.
    KeyStreamWriter(_ZQKStreamToken program, bool withStatisticsSwitches);

    template <typename Payload>
    void record(_ZQKStreamToken token, Payload payload) {
        static_assert(std::is_trivially_copyable_v<Payload>);
        if constexpr (requires { payload.common; }) {
            payload.common.genCompilerStatistics &= withStatisticsSwitches_;
            payload.common.genTelemetryStatistics &= withStatisticsSwitches_;
        }
        append(token, &payload, sizeof payload);
    }
    /// Adds nothing for an empty text.
    void textRecord(_ZQKStreamToken token, std::string_view text);
    std::vector<uint32_t> finish() &&;

private:
    void append(_ZQKStreamToken token, const void* payload, size_t bytes);

    std::vector<uint32_t> words_;
    const bool withStatisticsSwitches_;
};

/// Settings that change the machine code but are not in the key's stream.
struct CompileSettings {
    uint64_t instrumentation = 0;        ///< NYQPipelineOption bits.
    std::array<uint32_t, 8> switches{};  ///< A digest of the compiler options, or zeros without any.

    bool operator==(const CompileSettings&) const = default;
};

class ProgramKey {
public:
    _ZQKStreamToken streamType() const { return streamType_; }

    /// The key as compile requests contain it.
    std::vector<uint32_t> serialize() const { return serialize(true); }
    /// The part of the key that changes the machine code, for comparing programs in archives.
    std::vector<uint32_t> serializeForArchive() const;
    virtual CompileSettings compileSettings() const { return {}; }

    /// Adds the state that identifies the program in a binary archive. Only keys of application functions have such
    /// state.
    virtual void addToDigest(sys::Sha256&) const {}
    /// For tools that compile for older systems: replaces state that these don't support. Returns false if it can't.
    virtual bool legalizeStateForTargetOS(const ZQKTargetOS&) { return true; }
    /// Whether the driver-shader file holds the program.
    virtual bool isPrecompiledToPipelineCache() const { return false; }
    bool isPrecompiledToBinaryArchive() const { return false; }
    virtual bool getSupportIndirectCommandBuffers() const { return false; }

protected:
    explicit ProgramKey(_ZQKStreamToken streamType) : streamType_(streamType) {}
    ProgramKey(const ProgramKey&) = default;
    ProgramKey& operator=(const ProgramKey&) = default;
    ~ProgramKey() = default;

    virtual void addToSerializeStream(KeyStreamWriter&) const {}

private:
    std::vector<uint32_t> serialize(bool withStatisticsSwitches) const;

    _ZQKStreamToken streamType_;
};

/// A key whose comparedState() returns a tuple. Equality and the hash follow from it.
template <typename Key>
concept CacheableKey = std::derived_from<Key, ProgramKey> && requires(const Key& key) { key.comparedState(); };

/// False for a key that is not even equal to itself, because its program must not be shared.
template <CacheableKey Key>
bool canMatch(const Key& key) {
    if constexpr (requires { key.hasLinkedCode(); }) {
        return !key.hasLinkedCode();
    }
    return true;
}

template <CacheableKey Key>
bool operator==(const Key& left, const Key& right) {
    return canMatch(left) && canMatch(right) && left.comparedState() == right.comparedState();
}

struct ProgramKeyHash {
    template <CacheableKey Key>
    size_t operator()(const Key& key) const {
        size_t hash = 0;
        const auto mix = [&](const auto&... fields) { ((hash = hash * kMultiplier + hashField(fields)), ...); };
        std::apply(mix, key.comparedState());
        return hash;
    }

private:
    static constexpr size_t kMultiplier = 0x9E3779B97F4A7C15;

    template <typename Field>
    static size_t hashField(const Field& field) {
        if constexpr (requires { field.has_value(); }) {
            return field ? hashField(*field) : 0;
        } else if constexpr (std::is_scalar_v<Field>) {
            return static_cast<size_t>(field);
        } else if constexpr (std::is_trivially_copyable_v<Field>) {
            return hashBytes(&field, sizeof field);
        } else {
            return hashBytes(field.data(), field.size());
        }
    }
    static size_t hashBytes(const void* bytes, size_t size) {
        return std::hash<std::string_view>()({static_cast<const char*>(bytes), size});
    }
};

}  // namespace ZQV
