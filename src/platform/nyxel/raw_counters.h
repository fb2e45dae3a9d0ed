// A stand-in for the service that samples GPU counters into ring buffers. Tests supply samples and make calls fail.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace nyxel {

/// Named settings of a counter source or a group of sources. Those that can only be on or off have the value 1 or 0.
using VQKOptions = std::map<std::string, uint64_t, std::less<>>;

enum class VQKStep { None, RequestTriggers, RequestCounters, Enable, StartSampling, ReadRingBuffer };

struct VQKRingBuffer {
    const std::byte* base;
    uint64_t size;
    uint64_t dataOffset;  ///< In bytes from `base`, to an 8-byte header that precedes the unread data.
    uint64_t dataSize;
};

struct VQKSource {
    static constexpr uint64_t kSampleMarker = 0x21454C504D415321;

    bool requestTriggers(std::map<std::string, VQKOptions> requested);
    bool requestCounters(std::vector<std::string> requested);
    bool enable();
    uint64_t sampleMarker() const { return kSampleMarker; }
    std::optional<VQKRingBuffer> ringBuffer(uint32_t index) const;

    void resetRawDataPostProcessor() { processedWords = 0; }
    struct Progress {
        size_t bytesWritten;
        bool hasMore;
    };
    /// Copies the next complete samples to `output`, with a sampleMarker() before and after each.
    Progress postProcessRawData(const VQKRingBuffer& ring, uint64_t readPosition, bool lastChunk,
                                std::span<uint64_t> output);

    /// Adds a sample, as the GPU would.
    void addSample(std::span<const uint64_t> words);

    std::string name;
    uint32_t ringBufferCount = 1;
    VQKStep refusedStep = VQKStep::None;
    VQKOptions options{};
    std::map<std::string, VQKOptions> triggers{};
    std::vector<std::string> counters{};
    bool enabled = false;
    std::vector<uint64_t> ringWords{0, kSampleMarker};
    size_t processedWords = 0;
};

struct VQKSourceGroup {
    bool startSampling();
    void stopSampling() { sampling = false; }

    std::vector<VQKSource> sources;
    VQKOptions features{};
    VQKOptions options{};
    bool sampling = false;
};

using VQKSourceGroups = std::vector<std::shared_ptr<VQKSourceGroup>>;

/// VQKServiceIsInUse() returns true from this call until VQKReleaseAllCounterSourceGroups().
VQKSourceGroups VQKCopyAllCounterSourceGroups();
void VQKReleaseAllCounterSourceGroups();

bool VQKServiceIsInUse();
/// Replaces the groups of counter sources. By default, one group has a firmware and a shader-core source.
void VQKSetCounterSourceGroups(VQKSourceGroups groups);

}  // namespace nyxel
