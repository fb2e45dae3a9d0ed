// The base of the tests' decoders: a submission as the kernel received it, split into commands, each with a reader of
// the GPU memory that it may touch. Whatever is malformed throws DecodeError, which fails the running test.
#pragma once

#include "hardware/commands/zqvs_kernel_command.h"
#include "platform/travik/commands/submission.h"
#include "support/zqvs_bits.h"

#include <deque>
#include <map>
#include <stdexcept>

namespace nyxel::test {

class DecodeError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

[[noreturn, gnu::format(printf, 1, 2)]] void failDecoding(const char* pattern, ...);

template <class T>
T readAt(std::span<const uint8_t> bytes, uint64_t offset) {
    if (!ZQV::rangeFits(offset, sizeof(T), bytes.size())) {
        failDecoding("%zu bytes at %lu lie outside a record of %zu", sizeof(T), offset, bytes.size());
    }
    return ZQV::loadUnaligned<T>(bytes.data() + offset);
}

template <class T>
std::vector<T> readArrayAt(std::span<const uint8_t> bytes, uint64_t offset, uint64_t count) {
    std::vector<T> items;
    for (uint64_t index = 0; index < count; ++index) {
        items.push_back(readAt<T>(bytes, offset + index * sizeof(T)));
    }
    return items;
}

/// One kernel command. It points into its submission.
class KernelCommand {
public:
    KernelCommand(const TravikSubmission& submission, const TravikSubmission::Segment& bracket,
                  std::span<const uint8_t> bytes)
        : submission_(&submission), bracket_(&bracket), bytes_(bytes) {}

    ZQV::KernelCommandType type() const { return as<ZQV::KernelCommandHeader>().type; }
    bool isSegment() const { return type() == ZQV::KernelCommandType::Segment; }
    std::span<const uint8_t> bytes() const { return bytes_; }
    template <class Command>
    Command as() const {
        return readAt<Command>(bytes_, 0);
    }

    // Segments.

    ZQV::ZQVStreamHardwareCommandRec head() const { return as<ZQV::SegmentHead>().command; }
    template <class Record>
    Record record() const {
        return readAt<Record>(bytes_, sizeof(ZQV::SegmentHead));
    }
    std::string label() const { return head().label; }

    /// In the record's order: waits, second waits, updates, second updates.
    std::array<std::vector<uint16_t>, 4> fences() const;
    std::array<std::vector<ZQV::TimestampRecord::Entry>, 4> timestamps() const;
    /// All zero when the segment has no such section.
    ZQV::ResourceGroupSection resourceGroupSection() const;
    std::vector<uint16_t> resourceGroups() const;
    std::vector<ZQV::ZQVResourceGroupWriteRange> writeRanges() const;

    std::span<const TravikResourceListEntry> resources() const { return bracket_->resources; }
    /// Nothing when the command does not list the resource.
    std::optional<uint32_t> usageOf(uint32_t resourceID) const;
    std::optional<uint32_t> usageOf(const NYQResource& resource) const;
    /// Listed, or held by a residency set.
    bool isResident(uint32_t resourceID) const;

    // GPU memory. Only what the command lists, or a residency set holds, can be read.

    bool canReach(uint64_t gpuAddress) const { return rangeAt(gpuAddress) != nullptr; }
    /// To the end of the allocation. It is the live memory, so a test may also play the GPU and write to it.
    std::span<uint8_t> memoryFrom(uint64_t gpuAddress) const;
    std::span<uint8_t> memory(uint64_t gpuAddress, uint64_t size) const;
    template <class T>
    T read(uint64_t gpuAddress) const {
        return readAt<T>(memory(gpuAddress, sizeof(T)), 0);
    }

private:
    const TravikMappedRange* rangeAt(uint64_t gpuAddress) const;
    template <class Entry>
    std::array<std::vector<Entry>, 4> sidebandLists(ZQV::SidebandExtent extent) const;
    uint64_t resourceGroupOffset() const { return sizeof(ZQV::SegmentHead) + head().recordSize; }

    const TravikSubmission* submission_;
    const TravikSubmission::Segment* bracket_;
    std::span<const uint8_t> bytes_;
    mutable std::map<uint64_t, const TravikMappedRange*> reached_;  ///< By end address.
};

std::vector<KernelCommand> commandsOf(const TravikSubmission& submission);
/// The encoders' commands alone.
std::vector<KernelCommand> segmentsOf(const TravikSubmission& submission);

/// Keeps every submission from its construction until the test ends.
class SubmissionRecorder {
public:
    SubmissionRecorder();

    const std::deque<TravikSubmission>& all() const { return *kept_; }
    const TravikSubmission& last() const;
    void clear() { kept_->clear(); }

private:
    std::shared_ptr<std::deque<TravikSubmission>> kept_ = std::make_shared<std::deque<TravikSubmission>>();
};

/// Lets a decoder join the kernel's checks until the test ends: it sees each segment of that kind that is not skipped.
void checkEverySegment(ZQV::SegmentKind kind, std::function<void(const KernelCommand&)> decode);

}  // namespace nyxel::test
