// Turns the raw counter service's stream of shader samples into the records that a profiling client reads. A "kick" is
// work that the GPU starts for an encoder. Its identifier is that of the encoder.
#pragma once

#include "support/zqvs_bits.h"

#include <optional>
#include <span>

namespace ZQV {

/// The head of a raw sample. Counter values follow it.
struct RawSampleHeader {
    uint64_t timestamp;
    uint64_t gpuCycles;
    uint64_t type;  ///< Below kBoundaryTypeCount: even for the start of a kick, odd for its end.
    uint32_t kickId;
    uint32_t reserved;

    static constexpr uint64_t kBoundaryTypeCount = 6;
};
static_assert(sizeof(RawSampleHeader) == 32);

/// The head of a client's record. The raw sample's counter values follow it.
struct SampleRecordHeader {
    static constexpr BitField<0, 2> kFormat{};
    static constexpr BitField<4, 2> kClientBits{};    ///< Left to the client.
    static constexpr BitField<6, 8> kPayloadWords{};  ///< Longer payloads are cut to their length modulo 256.
    static constexpr BitField<14, 34> kFill{};
    static constexpr BitField<48, 16> kMagic{};
    static constexpr uint32_t kMagicValue = 0xFEED;
    static constexpr uint32_t kUnknownKick = 0xFFFFFFFF;

    uint64_t word;
    uint64_t timestamp;
    uint32_t gpuCycles;
    uint32_t kickId;
    uint64_t reserved;
};
static_assert(sizeof(SampleRecordHeader) == 32 && offsetof(SampleRecordHeader, kickId) == 20);

inline constexpr size_t kMaxRawSampleBytes = 4608;

/// Returns the length of the record, or 0 for a raw sample that is too short or too long.
size_t generateLegacyFormatSample(uint32_t kickId, std::span<const std::byte> raw,
                                  std::span<std::byte, kMaxRawSampleBytes> record);

/// Writes records into the client's buffer, which is a ring.
class SampleRecordWriter {
public:
    /// Ignores kick identifiers from `kickCount` up, which have not been assigned since the buffer was mapped.
    SampleRecordWriter(std::span<std::byte> client, uint64_t marker, uint32_t kickCount);

    /// Takes one chunk of the stream. A sample is the run of words between two markers.
    void consume(std::span<const uint64_t> words);
    /// Call this after the last sample. If the samples show a kick's end, but no kick's beginning, that kick began
    /// before the first sample. This function then writes the kick's identifier into the records before that end.
    void finish();

private:
    struct KickEnd {
        uint32_t kickId;
        size_t writeOffset;
    };

    void takeSample(std::span<const std::byte> raw);
    void append(std::span<const std::byte> record);

    std::span<std::byte> client_;
    uint64_t marker_;
    uint32_t kickCount_;
    size_t writeOffset_ = 0;
    uint32_t currentKick_ = SampleRecordHeader::kUnknownKick;
    std::optional<KickEnd> lastKickEnd_;
    std::array<std::byte, kMaxRawSampleBytes> scratch_{};
};

}  // namespace ZQV
