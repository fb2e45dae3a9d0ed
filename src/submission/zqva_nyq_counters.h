// Objects that hold timestamps, and the samples that a pass descriptor asks for.
#pragma once

#include "hardware/commands/zqvs_kernel_command.h"
#include "memory/zqva_buffer.h"

#include <nyxel/counters.h>
#include <nyxel/error.h>

namespace ZQV {

/// The size of a timestamp. Assumed: it counts nanoseconds.
inline constexpr uint64_t kCounterSampleBytes = 8;

class ZQVNYQCounterSampleBuffer final : public NYQCounterSampleBuffer {
public:
    static Ref<ZQVNYQCounterSampleBuffer> create(TravikDevice& device,
                                                 const NYQCounterSampleBufferDescriptor& descriptor,
                                                 Ref<NYQError>* error);
    static Ref<ZQVNYQCounterSampleBuffer> create(TravikDevice& device, uint64_t length, std::string_view label,
                                                 NYQResourceOptions options, Ref<NYQError>* error);

    uint64_t sampleCount() const override { return buffer_->length() / kCounterSampleBytes; }
    uint64_t sampleSize() const override { return kCounterSampleBytes; }
    NYQData resolveCounterRange(NYQRange range) const override;

    ZQVBuffer* buffer() const { return buffer_.get(); }

private:
    Ref<ZQVBuffer> buffer_;
};

class ZQVTimestampCounterHeap final : public NYQ4CounterHeap {
public:
    static Ref<ZQVTimestampCounterHeap> create(TravikDevice& device, const NYQ4CounterHeapDescriptor& descriptor,
                                               Ref<NYQError>* error);

    std::string label() const override { return buffer_->label(); }
    void setLabel(std::string_view label) override { buffer_->setLabel(label); }

    uint64_t count() const override { return buffer_->length() / kCounterSampleBytes; }
    NYQ4CounterHeapType type() const override { return NYQ4CounterHeapType::Timestamp; }
    NYQData resolveCounterRange(NYQRange range) const override;
    void invalidateCounterRange(NYQRange range) override;
    void fillWithByte(uint8_t byte) override;

    ZQVBuffer* buffer() const { return buffer_.get(); }

private:
    Ref<ZQVBuffer> buffer_;
};

struct CounterSamplingContextGen1 {
    static constexpr uint32_t kNoSample = CounterSampleRec::kNone;

    /// Reports and refuses a sample buffer that is not this driver's.
    bool setCounterSampleBuffer(const NYQCounterSampleBuffer* sampleBuffer);
    /// Returns false for kNoSample. An index that is too large is reported, and becomes kNoSample.
    static bool validateSampleIndex(const NYQCounterSampleBuffer& sampleBuffer, uint32_t& index);
    /// Returns the sample indices for the pass's next command. Sets `start` to kNoSample, since only the first command
    /// takes the sample at the start of the pass.
    CounterSampleRec take(uint32_t& start, uint32_t end) const;

    Ref<ZQVBuffer> storage;
};

/// The samples of a compute or blit pass.
struct EncoderCounterSamplingContext : CounterSamplingContextGen1 {
    EncoderCounterSamplingContext() = default;
    explicit EncoderCounterSamplingContext(const NYQPassSampleBufferAttachments& attachments) { attach(attachments); }

    /// Later attachments override earlier ones.
    void attach(const NYQPassSampleBufferAttachments& attachments);
    /// Returns false if there is no buffer, if it is not this driver's, or if neither index is valid.
    bool setLocation(const NYQCounterSampleBuffer* sampleBuffer, uint64_t start, uint64_t end);

    /// Whether a single pass can take these samples and those of `next`. A pass takes at most one sample at its start,
    /// and one at its end.
    bool canBeContinuedBy(const EncoderCounterSamplingContext& next) const {
        return next.startIndex == kNoSample && endIndex == kNoSample &&
               (!storage || !next.storage || storage == next.storage);
    }
    /// Whether take() returns any sample.
    bool hasSamples() const { return storage && (startIndex & endIndex) != kNoSample; }
    CounterSampleRec take() { return CounterSamplingContextGen1::take(startIndex, endIndex); }
    void continueWith(const EncoderCounterSamplingContext& next) {
        storage = next.storage ? next.storage : storage;
        endIndex = next.endIndex;
    }

    uint32_t startIndex = kNoSample;
    uint32_t endIndex = kNoSample;
};
using ComputeCounterSamplingContextGen1 = EncoderCounterSamplingContext;
using BlitCounterSamplingContextGen1 = EncoderCounterSamplingContext;

struct RenderCounterSamplingContextGen1 : CounterSamplingContextGen1 {
    RenderCounterSamplingContextGen1() = default;
    explicit RenderCounterSamplingContextGen1(const NYQRenderPassSampleBufferAttachments& attachments);
    /// `indices` are for the start and end of the tiling phase, and then of the fragment phase. Returns false if none
    /// is valid, or if `sampleBuffer` is null or not this driver's.
    bool setLocation(const NYQCounterSampleBuffer* sampleBuffer, const std::array<uint64_t, 4>& indices);

    CounterSampleRec takeVertex() { return take(vertexStartIndex, vertexEndIndex); }
    CounterSampleRec takeFragment() { return take(fragmentStartIndex, fragmentEndIndex); }
    bool samplesFragmentPhase() const { return storage && (fragmentStartIndex & fragmentEndIndex) != kNoSample; }
    void forgetStart() { vertexStartIndex = fragmentStartIndex = kNoSample; }
    /// Whether this pass's samples include those of `next`, which continues it.
    bool covers(const RenderCounterSamplingContextGen1& next) const {
        return !next.storage ||
               (next.storage == storage && (next.vertexStartIndex & next.fragmentStartIndex) == kNoSample &&
                next.vertexEndIndex == vertexEndIndex && next.fragmentEndIndex == fragmentEndIndex);
    }
    /// If both passes have the same sample buffer, replaces the samples at the end of this pass by those of `next`. A
    /// pass without a sample buffer takes over all samples of `next`.
    void continueWith(const RenderCounterSamplingContextGen1& next) {
        if (!storage) {
            *this = next;
        } else if (next.storage == storage) {
            vertexEndIndex = next.vertexEndIndex;
            fragmentEndIndex = next.fragmentEndIndex;
        }
    }

    uint32_t vertexStartIndex = kNoSample;
    uint32_t vertexEndIndex = kNoSample;
    uint32_t fragmentStartIndex = kNoSample;
    uint32_t fragmentEndIndex = kNoSample;
};

}  // namespace ZQV
