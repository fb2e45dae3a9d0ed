/*
 * Splits a submission into kernel commands and decodes the lists that belong to a segment.
 * Variable-length data is found by adding up the sizes of what precedes it, with bounds checked at
 * each read. GPU addresses are resolved against the submission's mapped ranges, limited to
 * resources that the command may use. Observers on the driver control either record submissions or
 * decode their segments as they arrive.
 */
#include "tests/support/submission_decoder.h"

#include "platform/system/log.h"

namespace nyxel::test {

using namespace ZQV;

void failDecoding(const char* pattern, ...) {
    va_list arguments;
    va_start(arguments, pattern);
    // The message is formatted before the throw, so that va_end still runs.
    const std::string message = sys::formatList(pattern, arguments);
    va_end(arguments);
    throw DecodeError(message);
}

// Reads four lists that lie back to back after their counts. With counts 2, 0, 1, 0 and 2-byte
// entries, list 2 starts 4 bytes after list 0. An extent of size 0 gives four empty lists.
template <class Entry>
std::array<std::vector<Entry>, 4> KernelCommand::sidebandLists(SidebandExtent extent) const {
    std::array<std::vector<Entry>, 4> lists;
    if (extent.size == 0) {
        return lists;
    }
    uint64_t offset = uint64_t{bracket_->info.sidebandBase} + extent.offset;
    const auto counts = readAt<SidebandListCounts>(submission_->sideband, offset);
    offset += sizeof counts;
    for (size_t list = 0; list < lists.size(); ++list) {
        lists[list] = readArrayAt<Entry>(submission_->sideband, offset, counts.counts[list]);
        offset += counts.counts[list] * sizeof(Entry);
    }
    return lists;
}

std::array<std::vector<uint16_t>, 4> KernelCommand::fences() const {
    return sidebandLists<uint16_t>(head().fences);
}

std::array<std::vector<TimestampRecord::Entry>, 4> KernelCommand::timestamps() const {
    return sidebandLists<TimestampRecord::Entry>(head().timestamps);
}

ResourceGroupSection KernelCommand::resourceGroupSection() const {
    return head().resourceGroupBytes != 0 ? readAt<ResourceGroupSection>(bytes_, resourceGroupOffset())
                                          : ResourceGroupSection{};
}

// Without a section, the zeroed count makes this read nothing.
std::vector<uint16_t> KernelCommand::resourceGroups() const {
    const ResourceGroupSection section = resourceGroupSection();
    return readArrayAt<uint16_t>(bytes_, resourceGroupOffset() + sizeof section, section.groupCount);
}

// The ranges follow the group indices, so their offset depends on the group count: 3 groups put
// them 6 bytes after the section header.
std::vector<ZQVResourceGroupWriteRange> KernelCommand::writeRanges() const {
    const ResourceGroupSection section = resourceGroupSection();
    return readArrayAt<ZQVResourceGroupWriteRange>(
        bytes_, resourceGroupOffset() + sizeof section + section.groupCount * sizeof(uint16_t),
        section.writeRangeCount);
}

std::optional<uint32_t> KernelCommand::usageOf(uint32_t resourceID) const {
    const auto entry = std::ranges::find(bracket_->resources, resourceID, &TravikResourceListEntry::resourceID);
    return entry != bracket_->resources.end() ? std::optional(entry->usage) : std::nullopt;
}

std::optional<uint32_t> KernelCommand::usageOf(const NYQResource& resource) const {
    return usageOf(resource.res().info.resourceID);
}

// The binary search needs residentResources to be sorted. A listed resource counts even if its
// usage is 0.
bool KernelCommand::isResident(uint32_t resourceID) const {
    return usageOf(resourceID) || std::ranges::binary_search(submission_->residentResources, resourceID);
}

const TravikMappedRange* KernelCommand::rangeAt(uint64_t gpuAddress) const {
    // Keys are end addresses, so upper_bound finds the first cached range that ends after the
    // address. A range at 0x1000 of size 0x1000 has key 0x2000 and is found for 0x1800, but not
    // for 0x2000. The address may still lie in a gap before the range, hence the second test.
    if (const auto known = reached_.upper_bound(gpuAddress);
        known != reached_.end() && known->second->contains(gpuAddress)) {
        return known->second;
    }
    for (const TravikMappedRange& range : submission_->memory) {
        if (range.contains(gpuAddress) && isResident(range.resourceID)) {
            return reached_[range.gpuAddress + range.size] = &range;
        }
    }
    return nullptr;
}

std::span<uint8_t> KernelCommand::memoryFrom(uint64_t gpuAddress) const {
    const TravikMappedRange* range = rangeAt(gpuAddress);
    if (!range) {
        failDecoding("0x%lx lies in no resource that the command lists", gpuAddress);
    }
    const TravikMappedRange rest = range->from(gpuAddress);
    return {rest.bytes, rest.size};
}

std::span<uint8_t> KernelCommand::memory(uint64_t gpuAddress, uint64_t size) const {
    const std::span<uint8_t> rest = memoryFrom(gpuAddress);
    // Comparing with the bytes that remain avoids adding the size to the address, which could
    // overflow.
    if (size > rest.size()) {
        failDecoding("%lu bytes at 0x%lx run past the end of their resource", size, gpuAddress);
    }
    return rest.first(size);
}

std::vector<KernelCommand> commandsOf(const TravikSubmission& submission) {
    std::vector<KernelCommand> commands;
    for (const TravikSubmission::Segment& bracket : submission.segments) {
        auto rest = std::span(submission.kernelCommands).subspan(bracket.info.offset, bracket.info.size);
        while (!rest.empty()) {
            const uint32_t size = readAt<KernelCommandHeader>(rest, 0).size;
            // A size of 0 would keep the loop from advancing.
            if (size == 0 || size > rest.size()) {
                failDecoding("a command of %u bytes does not fit its bracket", size);
            }
            commands.emplace_back(submission, bracket, rest.first(size));
            rest = rest.subspan(size);
        }
    }
    return commands;
}

std::vector<KernelCommand> segmentsOf(const TravikSubmission& submission) {
    std::vector<KernelCommand> commands = commandsOf(submission);
    std::erase_if(commands, std::not_fn(&KernelCommand::isSegment));
    return commands;
}

SubmissionRecorder::SubmissionRecorder() {
    // The observer holds only a weak pointer, so it does nothing once the recorder is gone.
    travikControl().submissionObservers.push_back([weak = std::weak_ptr(kept_)](const TravikSubmission& submission) {
        if (const auto kept = weak.lock()) {
            // Appending to a deque leaves references to earlier elements valid, so commands made
            // from a recorded submission survive later ones, until clear().
            kept->push_back(submission);
        }
    });
}

const TravikSubmission& SubmissionRecorder::last() const {
    if (kept_->empty()) {
        failDecoding("nothing was submitted");
    }
    return kept_->back();
}

// The first error ends the decoding of that submission, and later submissions are still checked.
void checkEverySegment(SegmentKind kind, std::function<void(const KernelCommand&)> decode) {
    travikControl().submissionObservers.push_back([=](const TravikSubmission& submission) {
        try {
            for (const KernelCommand& segment : segmentsOf(submission)) {
                if (segment.head().kind == kind && !segment.head().skip) {
                    decode(segment);
                }
            }
        } catch (const DecodeError& error) {
            // The message goes through "%s" because it may itself contain percent signs.
            travikControl().reportViolation("%s", error.what());
        }
    });
}

}  // namespace nyxel::test
