/*
 * Creates timestamp storage that the CPU can read back, and turns a pass's requested sample
 * positions into records for kernel commands. Creation checks sizes before it allocates, so later
 * code can derive the sample count from the buffer length alone. On the pass side, attaching a
 * sample buffer narrows and checks the indices and then stores the buffer in a context. Encoding
 * later takes records from that context, and taking one uses up the start index. A position that
 * is absent or out of range becomes kNoSample, and the remaining positions still work.
 */
#include "submission/zqva_nyq_counters.h"

#include "support/zqvs_diagnostics.h"
#include "support/zqvs_math.h"

#include <cinttypes>

namespace ZQV {
namespace {

constexpr uint32_t kMaxCounterBytes = 32768;
// 32768 bytes at 8 bytes a sample allow 4096 samples.
constexpr uint64_t kMaxSamples = kMaxCounterBytes / kCounterSampleBytes;

// Returning nullptr_t lets a create function report the error and return its null Ref in one
// statement.
std::nullptr_t refuseSampleBuffer(Ref<NYQError>* error, std::string description,
                                  NYQCounterSampleBufferError code = NYQCounterSampleBufferErrorInvalid) {
    setError(error, NYQCounterErrorDomain, code, std::move(description));
    return nullptr;
}

std::nullptr_t refuseHeap(Ref<NYQError>* error, std::string description) {
    setError(error, "NYQTimestampCounterHeapDomain", 1, std::move(description));
    return nullptr;
}

uint8_t* sampleAt(const ZQVBuffer& buffer, uint64_t index) {
    return static_cast<uint8_t*>(buffer.contents()) + index * kCounterSampleBytes;
}

// Offsets and lengths count samples, not bytes. In a 64-byte buffer, which holds 8 samples,
// location 6 with length 2 copies 16 bytes from byte 48. Length 3 does not fit and gives null
// instead of a shortened result.
NYQData resolveSamples(const ZQVBuffer& buffer, NYQRange range) {
    // contents() is null for private storage.
    if (range.length == 0 || !buffer.contents() ||
        !rangeFits(range.location, range.length, buffer.length() / kCounterSampleBytes)) {
        return nullptr;
    }
    return makeData(sampleAt(buffer, range.location), range.length * kCounterSampleBytes);
}

// The reference lets attachSampleBuffer write the checked index straight into the context's field.
struct SamplePosition {
    uint32_t& index;
    uint64_t requested;
};

bool attachSampleBuffer(CounterSamplingContextGen1& context, const NYQCounterSampleBuffer* sampleBuffer,
                        std::initializer_list<SamplePosition> positions) {
    // A null buffer returns before any index is written, so an empty attachment leaves the samples
    // of an earlier one in place.
    if (!sampleBuffer) {
        return false;
    }
    bool anyValid = false;
    for (const auto& [index, requested] : positions) {
        // Saturating also keeps a huge index from wrapping into a valid one: 4294967299 would be
        // cut to 3, but becomes 4294967295 here.
        index = saturate<uint32_t>(requested);  // This turns NYQCounterDontSample into kNoSample.
        // The |= runs the check for every position. A short-circuiting || would stop at the first
        // valid index and leave the later ones unchecked.
        anyValid |= CounterSamplingContextGen1::validateSampleIndex(*sampleBuffer, index);
    }
    return anyValid && context.setCounterSampleBuffer(sampleBuffer);
}

}  // namespace

Ref<ZQVNYQCounterSampleBuffer> ZQVNYQCounterSampleBuffer::create(TravikDevice& device,
                                                                 const NYQCounterSampleBufferDescriptor& descriptor,
                                                                 Ref<NYQError>* error) {
    const NYQCounterSet& set = descriptor.counterSet;
    // This check must stay ahead of the access to counters[0] below.
    if (set.counters.size() != 1) {
        return refuseSampleBuffer(error, "Invalid counter set size. Expecting 1 counter");
    }
    if (set.name != NYQCommonCounterSetTimestamp) {
        return refuseSampleBuffer(error, sys::format("Invalid counter set name. Expecting: %s. Found: %s",
                                                     NYQCommonCounterSetTimestamp, set.name.c_str()));
    }
    if (set.counters[0].name != NYQCommonCounterTimestamp) {
        return refuseSampleBuffer(error, sys::format("Invalid counter name. Expecting: %s. Found: %s",
                                                     NYQCommonCounterTimestamp, set.counters[0].name.c_str()));
    }
    // An overflowing product becomes UINT64_MAX, which the other create() refuses as too long.
    // Unchecked, 2^61 + 1 samples would wrap to 8 bytes and pass as a buffer for one sample.
    const uint64_t length = (CheckedSize(descriptor.sampleCount) * kCounterSampleBytes).value().value_or(UINT64_MAX);
    return create(device, length, descriptor.label, NYQResourceOptionsFor(descriptor.storageMode), error);
}

Ref<ZQVNYQCounterSampleBuffer> ZQVNYQCounterSampleBuffer::create(TravikDevice& device, uint64_t length,
                                                                 std::string_view label, NYQResourceOptions options,
                                                                 Ref<NYQError>* error) {
    if (length == 0 || length > kMaxCounterBytes) {
        return refuseSampleBuffer(
            error, sys::format("Invalid sample buffer length: %" PRIu64 " B. Expected range: %zu -> %u", length,
                               kCounterSampleBytes, kMaxCounterBytes));
    }
    // A length of 12 is within the range but would hold one and a half samples. Together with the
    // range check, this guarantees at least one whole sample.
    if (!isAligned(length, kCounterSampleBytes)) {
        return refuseSampleBuffer(
            error, sys::format("Invalid sample buffer length: %" PRIu64 " B. Length must be aligned to %zu B", length,
                               kCounterSampleBytes));
    }
    auto sampleBuffer = makeRef<ZQVNYQCounterSampleBuffer>();
    sampleBuffer->buffer_ = ZQVBuffer::newCounterSampleBuffer(device, length, options);
    if (!sampleBuffer->buffer_) {
        return refuseSampleBuffer(error, "Cannot allocate sample buffer", NYQCounterSampleBufferErrorOutOfMemory);
    }
    sampleBuffer->setDevice(sampleBuffer->buffer_->device());
    sampleBuffer->setLabel(label);
    return sampleBuffer;
}

NYQData ZQVNYQCounterSampleBuffer::resolveCounterRange(NYQRange range) const {
    return resolveSamples(*buffer_, range);
}

Ref<ZQVTimestampCounterHeap> ZQVTimestampCounterHeap::create(TravikDevice& device,
                                                             const NYQ4CounterHeapDescriptor& descriptor,
                                                             Ref<NYQError>* error) {
    const uint64_t count = descriptor.entryCount;
    // Bounding the count first keeps the multiplication by the sample size below from overflowing.
    if (count == 0 || count > kMaxSamples) {
        printNotice("ZQV: NYQCounterHeap: Invalid heap size requested.\n");
        return refuseHeap(error, count == 0 ? "Heap size cannot be 0"
                                            : sys::format("Requested Heap size is too large (requested %" PRIu64
                                                          " max is %" PRIu64 ")",
                                                          count, kMaxSamples));
    }
    auto heap = makeRef<ZQVTimestampCounterHeap>();
    // Shared storage gives the CPU access to the contents, which invalidateCounterRange() and
    // fillWithByte() write without a null check.
    heap->buffer_ =
        ZQVBuffer::newCounterSampleBuffer(device, count * kCounterSampleBytes, NYQResourceStorageModeShared);
    if (!heap->buffer_) {
        return refuseHeap(
            error, "Cannot create heap; there are too many heaps already allocated in this process or on the system.");
    }
    heap->setDevice(heap->buffer_->device());
    return heap;
}

NYQData ZQVTimestampCounterHeap::resolveCounterRange(NYQRange range) const {
    return resolveSamples(*buffer_, range);
}

void ZQVTimestampCounterHeap::invalidateCounterRange(NYQRange range) {
    // Unlike resolving, this clips a range that runs past the end. With 8 samples, location 6 and
    // length 5 clear the last two, 16 bytes. The comparison also keeps count() - range.location
    // from going below zero.
    if (range.location < count()) {
        std::memset(sampleAt(*buffer_, range.location), 0,
                    std::min(range.length, count() - range.location) * kCounterSampleBytes);
    }
}

void ZQVTimestampCounterHeap::fillWithByte(uint8_t byte) {
    std::memset(buffer_->contents(), byte, buffer_->length());
}

bool CounterSamplingContextGen1::setCounterSampleBuffer(const NYQCounterSampleBuffer* sampleBuffer) {
    // The cast gives null for a null pointer as well as for a foreign type. Both failures return
    // before `storage` is assigned, so a buffer set earlier stays.
    const auto* own = dynamic_cast<const ZQVNYQCounterSampleBuffer*>(sampleBuffer);
    if (!own) {
        ZQV_ERROR("Error, counter sample buffer is not of type ZQVNYQCounterSampleBuffer");
        return false;
    }
    if (!own->buffer()) {
        ZQV_ERROR("Error, invalid counter sample storage");
        return false;
    }
    storage = own->buffer();
    return true;
}

bool CounterSamplingContextGen1::validateSampleIndex(const NYQCounterSampleBuffer& sampleBuffer, uint32_t& index) {
    // The count itself is already out of range: with 8 samples, 7 passes and 8 is refused.
    // kNoSample is exempt, so leaving out a sample reports no error.
    if (index != kNoSample && index >= sampleBuffer.sampleCount()) {
        ZQV_ERROR("Invalid sample index: %u > %u", index, narrow<uint32_t>(sampleBuffer.sampleCount()));
        index = kNoSample;
    }
    return index != kNoSample;
}

CounterSampleRec CounterSamplingContextGen1::take(uint32_t& start, uint32_t end) const {
    // The start is used up even if no record results. `end` is passed by value and stays, so later
    // commands of the pass get it again.
    const uint32_t first = std::exchange(start, kNoSample);
    // kNoSample has all bits set, so the AND equals it only if both indices are kNoSample. A start
    // of 3 without an end gives 3, and the record is made with just the start.
    return storage && (first & end) != kNoSample ? CounterSampleRec{storage->resourceID(), first, end}
                                                 : CounterSampleRec::none();
}

void EncoderCounterSamplingContext::attach(const NYQPassSampleBufferAttachments& attachments) {
    for (const auto& [sampleBuffer, start, end] : attachments) {
        setLocation(sampleBuffer.get(), start, end);
    }
}

bool EncoderCounterSamplingContext::setLocation(const NYQCounterSampleBuffer* sampleBuffer, uint64_t start,
                                                uint64_t end) {
    return attachSampleBuffer(*this, sampleBuffer, {{startIndex, start}, {endIndex, end}});
}

RenderCounterSamplingContextGen1::RenderCounterSamplingContextGen1(
    const NYQRenderPassSampleBufferAttachments& attachments) {
    // The result is ignored, so an attachment that is refused does not make construction fail.
    for (const auto& [sampleBuffer, vertexStart, vertexEnd, fragmentStart, fragmentEnd] : attachments) {
        setLocation(sampleBuffer.get(), {vertexStart, vertexEnd, fragmentStart, fragmentEnd});
    }
}

bool RenderCounterSamplingContextGen1::setLocation(const NYQCounterSampleBuffer* sampleBuffer,
                                                   const std::array<uint64_t, 4>& indices) {
    // One valid index out of four is enough to store the buffer. If only the first and last are
    // given, as 0 and 3, takeVertex() returns a record with start 0 and no end, and takeFragment()
    // one with end 3 and no start.
    return attachSampleBuffer(*this, sampleBuffer,
                              {{vertexStartIndex, indices[0]},
                               {vertexEndIndex, indices[1]},
                               {fragmentStartIndex, indices[2]},
                               {fragmentEndIndex, indices[3]}});
}

}  // namespace ZQV
