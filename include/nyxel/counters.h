// GPU timestamps: 64-bit numbers of nanoseconds, on the GPU's clock that NYQDevice::sampleTimestamps() reads.
#pragma once

#include <nyxel/data.h>
#include <nyxel/resource.h>

namespace nyxel {

inline constexpr char NYQCommonCounterSetTimestamp[] = "timestamp";
inline constexpr char NYQCommonCounterSetTimestampDescription[] = "GPU timestamps";
inline constexpr char NYQCommonCounterTimestamp[] = "GPUTimestamp";
inline constexpr char NYQCommonCounterTimestampDescription[] = "The GPU's clock when the sample was taken";

inline constexpr char NYQCounterErrorDomain[] = "NYQCounterErrorDomain";
enum NYQCounterSampleBufferError : int64_t {
    NYQCounterSampleBufferErrorOutOfMemory = 0,
    NYQCounterSampleBufferErrorInvalid = 1,
    NYQCounterSampleBufferErrorInternal = 2,
};

struct NYQCounter {
    std::string name{};
    std::string description{};
};

struct NYQCounterSet {
    std::string name{};
    std::string description{};
    std::vector<NYQCounter> counters{};
};

struct NYQCounterSampleBufferDescriptor {
    NYQCounterSet counterSet{};
    std::string label{};
    NYQStorageMode storageMode = NYQStorageMode::Shared;
    uint64_t sampleCount = 0;
};

class NYQCounterSampleBuffer : public NYQDeviceObject {
public:
    virtual uint64_t sampleCount() const = 0;
    virtual uint64_t sampleSize() const = 0;
    /// A copy of the samples in `range`. Null if the range is empty or runs past the end, or if the buffer is private.
    virtual NYQData resolveCounterRange(NYQRange range) const = 0;
};

enum class NYQ4CounterHeapType : uint64_t { Invalid = 0, Timestamp = 1 };

enum class NYQ4TimestampGranularity : uint64_t {
    Relaxed = 0,  ///< Taken at the pass's start if requested before its first command, otherwise at its end.
    Precise = 1,  ///< Taken where it is requested, which splits the pass. Render encoders treat it as `Relaxed`.
};

struct NYQ4CounterHeapDescriptor {
    NYQ4CounterHeapType type = NYQ4CounterHeapType::Timestamp;
    uint64_t entryCount = 0;
};

class NYQ4CounterHeap : public NYQDeviceObject {
public:
    virtual uint64_t count() const = 0;
    virtual NYQ4CounterHeapType type() const = 0;
    /// A copy of the entries in `range`. Null if the range is empty or runs past the end.
    virtual NYQData resolveCounterRange(NYQRange range) const = 0;
    /// Zeroes the entries in `range`. Entries that the heap lacks are ignored.
    virtual void invalidateCounterRange(NYQRange range) = 0;

    // Not for applications, but for tools and the Nyxel framework.
    virtual void fillWithByte(uint8_t byte) = 0;
};

inline constexpr uint64_t NYQCounterDontSample = UINT64_MAX;

/// Where a compute, blit, resource-state or acceleration-structure pass stores its timestamps.
struct NYQPassSampleBufferAttachment {
    Ref<NYQCounterSampleBuffer> sampleBuffer{};
    uint64_t startOfEncoderSampleIndex = NYQCounterDontSample;
    uint64_t endOfEncoderSampleIndex = NYQCounterDontSample;
};
/// Only the last attachment with a sample buffer counts.
using NYQPassSampleBufferAttachments = std::array<NYQPassSampleBufferAttachment, 4>;

struct NYQRenderPassSampleBufferAttachment {
    Ref<NYQCounterSampleBuffer> sampleBuffer{};
    uint64_t startOfVertexSampleIndex = NYQCounterDontSample;
    uint64_t endOfVertexSampleIndex = NYQCounterDontSample;
    uint64_t startOfFragmentSampleIndex = NYQCounterDontSample;
    uint64_t endOfFragmentSampleIndex = NYQCounterDontSample;
};
/// Only the last attachment with a sample buffer counts.
using NYQRenderPassSampleBufferAttachments = std::array<NYQRenderPassSampleBufferAttachment, 4>;

}  // namespace nyxel
