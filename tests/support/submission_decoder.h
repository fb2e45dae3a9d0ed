// The base of all decoders: splits a submission into commands, each with access to the GPU memory that it may use.
// Malformed data throws DecodeError, which fails the test.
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

/// A command to the kernel-mode driver. It points into its submission, which must stay alive.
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

    // The functions below are only for segments, which are the commands that encoders make.

    ZQV::ZQVStreamHardwareCommandRec head() const { return as<ZQV::SegmentHead>().command; }
    template <class Record>
    Record record() const {
        return readAt<Record>(bytes_, sizeof(ZQV::SegmentHead));
    }
    std::string label() const { return head().label; }

    /// Indices of fences to wait for, to wait for before fragment work, to update, and to update after fragment work.
    std::array<std::vector<uint16_t>, 4> fences() const;
    std::array<std::vector<ZQV::TimestampRecord::Entry>, 4> timestamps() const;
    /// Zeroed if the segment has no such section.
    ZQV::ResourceGroupSection resourceGroupSection() const;
    std::vector<uint16_t> resourceGroups() const;
    std::vector<ZQV::ZQVResourceGroupWriteRange> writeRanges() const;

    std::span<const TravikResourceListEntry> resources() const { return bracket_->resources; }
    /// Empty if the command doesn't list the resource.
    std::optional<uint32_t> usageOf(uint32_t resourceID) const;
    std::optional<uint32_t> usageOf(const NYQResource& resource) const;
    /// Whether the command lists the resource, or a residency set contains it.
    bool isResident(uint32_t resourceID) const;

    /// Whether the address lies in a resource that the command lists, or that a residency set contains.
    bool canReach(uint64_t gpuAddress) const { return rangeAt(gpuAddress) != nullptr; }
    /// Returns the live memory up to the end of the allocation. Tests can write to it, as the GPU would.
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
    mutable std::map<uint64_t, const TravikMappedRange*> reached_;  ///< The cache of rangeAt(), keyed by end address.
};

std::vector<KernelCommand> commandsOf(const TravikSubmission& submission);
/// Returns only the commands that encoders have made.
std::vector<KernelCommand> segmentsOf(const TravikSubmission& submission);

/// Records every submission from now until the test ends.
class SubmissionRecorder {
public:
    SubmissionRecorder();

    const std::deque<TravikSubmission>& all() const { return *kept_; }
    const TravikSubmission& last() const;
    void clear() { kept_->clear(); }

private:
    std::shared_ptr<std::deque<TravikSubmission>> kept_ = std::make_shared<std::deque<TravikSubmission>>();
};

/// Until the test ends, calls `decode` for each submitted segment of this kind, unless the driver has cancelled it.
void checkEverySegment(ZQV::SegmentKind kind, std::function<void(const KernelCommand&)> decode);

}  // namespace nyxel::test
