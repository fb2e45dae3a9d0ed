/*
 * Checks a command buffer in the form the kernel receives, and copies it. The check walks the
 * kernel commands bracket by bracket and command by command. Sizes are compared with the bytes at
 * hand before anything is read through them, and a size that breaks the tiling ends the walk,
 * while other faults in a command are reported and the walk goes on. All steps share the position
 * of the current command, which the reports name. The delayed check only asks whether listed
 * resources are still alive. The copy gathers the used bytes, the segments and the memory of each
 * resource they or the residency sets reach.
 */
#include "platform/travik/commands/submission.h"

#include "hardware/commands/zqvs_kernel_command.h"
#include "hardware/commands/zqvs_render_command.h"
#include "platform/travik/device.h"
#include "support/zqvs_bits.h"

#include <algorithm>
#include <set>

namespace nyxel {
namespace {

using namespace ZQV;
using Bytes = std::span<const uint8_t>;

/// The size that each command of this type must have, 0 if it can vary, or nothing for an unknown type.
std::optional<size_t> fixedSizeOf(KernelCommandType type) {
    // There is no default case, because the type is read from raw bytes and may match no
    // enumerator. Such a value falls out of the switch and counts as unknown.
    switch (type) {
        case KernelCommandType::SignalEvent:
        case KernelCommandType::WaitEvent:
        case KernelCommandType::SignalEventAgent:
        case KernelCommandType::WaitLateEvalEvent: return sizeof(EventCommand);
        case KernelCommandType::DropResourceGroup: return sizeof(DropResourceGroupCommand);
        case KernelCommandType::FinalizeDashboard: return sizeof(FinalizeDashboardCommand);
        case KernelCommandType::EndSparseMappings:
        case KernelCommandType::UpdateSparseMappings:
        case KernelCommandType::CopySparseMappings:
        case KernelCommandType::Segment: return 0;
    }
    return std::nullopt;
}

// check() relies on `offset_` being 0 when it starts, so a checker can run it only once. The
// storage is held by reference and must outlive the checker.
class SubmissionChecker {
public:
    explicit SubmissionChecker(const TravikNyxelCommandBufferStorage& storage) : storage_(storage) {}

    void check() {
        if (!require(!storage_.hasOpenBracket(), "brackets do not pair up: one is still open")) {
            return;
        }
        const Bytes commands = storage_.kernelCommands.contents();
        for (const TravikSegmentInfo& bracket : storage_.segments()) {
            // `offset_` is where the previous bracket's commands ended, so a gap or an overlap
            // shows up as a different offset. With brackets of 64 and 32 bytes, the second must
            // begin at 64. The range is checked before subspan(), which needs it to fit.
            if (!require(bracket.offset == offset_ && rangeFits(bracket.offset, bracket.size, commands.size()),
                         "brackets do not tile the kernel command buffer") ||
                !checkBracket(bracket, commands.subspan(bracket.offset, bracket.size))) {
                return;
            }
        }
        // Catches commands that follow the last bracket, or that have no bracket at all.
        require(offset_ == commands.size(), "brackets do not tile the kernel command buffer");
        checkPools();
    }

    void checkThatResourcesAreAlive(std::span<const TravikSegmentInfo> segments) {
        for (const TravikSegmentInfo& bracket : segments) {
            // No commands are walked here, so the reports name the start of the segment instead.
            offset_ = bracket.offset;
            for (const TravikResourceListEntry& entry : storage_.resourcesOf(bracket)) {
                requireAlive(entry, "a listed resource has gone before its command has run");
            }
        }
    }

private:
    // Hands the condition back, so that callers can chain checks and stop before a read that
    // depends on a failed one.
    bool require(bool holds, const char* complaint) const {
        if (!holds) {
            travikControl().reportViolation("%s (command at byte %zu)", complaint, offset_);
        }
        return holds;
    }

    bool isAlive(uint32_t resourceID) const { return storage_.device().addressSpace().isAlive(resourceID); }

    void requireAlive(const TravikResourceListEntry& entry, const char* complaint) const {
        if (!isAlive(entry.resourceID)) {
            travikControl().reportViolation("%s: %s (command at byte %zu)", complaint,
                                            storage_.device().addressSpace().nameOfDeparted(entry.resourceID).c_str(),
                                            offset_);
        }
    }

    bool checkBracket(const TravikSegmentInfo& bracket, Bytes rest) {
        while (!rest.empty()) {
            const auto header = rest.size() >= sizeof(KernelCommandHeader)
                                    ? loadUnaligned<KernelCommandHeader>(rest.data())
                                    : KernelCommandHeader{};
            // If fewer bytes than a header are left, no size can pass, as it would have to be at
            // least a header's and at most the rest. The lower bound also keeps the loop moving,
            // since a size of 0 would never shorten `rest`.
            if (!require(header.size >= sizeof header && header.size <= rest.size() && header.size % 4 == 0,
                         "size words do not tile the kernel command buffer")) {
                return false;
            }
            checkCommand(bracket, header.type, rest.first(header.size));
            rest = rest.subspan(header.size);
            // Moves on only after the command was checked, so that reports name its first byte.
            offset_ += header.size;
        }
        return true;
    }

    void checkCommand(const TravikSegmentInfo& bracket, KernelCommandType type, Bytes command) const {
        const std::optional<size_t> fixedSize = fixedSizeOf(type);
        // Both sides of the comparison are booleans: a segment must lie in an encoder's bracket,
        // and any other command must lie outside one.
        if (!require(fixedSize.has_value(), "unknown command type") ||
            !require((type == KernelCommandType::Segment) == bracket.isEncoderSegment,
                     "a command lies in the wrong kind of bracket")) {
            return;
        }
        if (type == KernelCommandType::Segment) {
            checkSegment(bracket, command);
        } else if (type == KernelCommandType::UpdateSparseMappings || type == KernelCommandType::CopySparseMappings) {
            const auto mapping = command.size() >= sizeof(SparseMappingCommand)
                                     ? loadUnaligned<SparseMappingCommand>(command.data())
                                     : SparseMappingCommand{};
            require(mapping.size() == command.size(), "a mapping command does not match its entry count");
            // A source ID of 0 names no source and is not looked up. The destination has no such
            // exception.
            require((mapping.sourceResourceID == 0 || isAlive(mapping.sourceResourceID)) &&
                        isAlive(mapping.destinationResourceID),
                    "a mapping command names memory that is not alive");
        } else {
            // Of the types that get here, only EndSparseMappings has the fixed size 0, so it
            // passes with any length.
            require(*fixedSize == 0 || *fixedSize == command.size(), "a command has the wrong size for its type");
        }
    }

    void checkSegment(const TravikSegmentInfo& bracket, Bytes segment) const {
        // The segment must fill its whole bracket, so an encoder's bracket with two segments is
        // reported for each of them. The second condition makes it possible to load the head.
        if (!require(segment.size() == bracket.size && segment.size() >= sizeof(SegmentHead),
                     "a segment's size word does not match its bracket")) {
            return;
        }
        const ZQVStreamHardwareCommandRec head = loadUnaligned<SegmentHead>(segment.data()).command;
        require(std::ranges::count(head.label, '\0') != 0, "the label does not end in NUL");
        checkSidebandRecord<FenceRecord>(bracket, head.fences, "the fence record lies outside the sideband buffer",
                                         "the fence record does not match its counts");
        checkSidebandRecord<TimestampRecord>(bracket, head.timestamps,
                                             "the timestamp record lies outside the sideband buffer",
                                             "the timestamp record does not match its counts");
        checkResourceGroups(head, segment);

        // Merging both barriers lets one comparison cover four masks. The largest mask of 10 bits
        // is 1023, so a stray bit 10 in any of them gives at least 1024.
        StageBarrier barriers = head.backFacingBarrier;
        barriers |= head.frontFacingBarrier;
        require((barriers.source | barriers.destination) <= kAllStages, "a barrier mask does not fit 10 bits");

        for (const TravikResourceListEntry& entry : storage_.resourcesOf(bracket)) {
            requireAlive(entry, "a listed resource is not alive");
        }
        // The render record is read only if the segment is long enough to hold it behind the head.
        // Skipped segments are exempt, even from the length check.
        if (head.kind == SegmentKind::Render && !head.skip &&
            require(segment.size() >= sizeof(SegmentHead) + sizeof(ZQVRenderCommandRec),
                    "a render record is cut off")) {
            checkRenderRecord(bracket, loadUnaligned<ZQVRenderCommandRec>(segment.data() + sizeof(SegmentHead)));
        }
    }

    void checkRenderRecord(const TravikSegmentInfo& bracket, const ZQVRenderCommandRec& record) const {
        // For a fast clear, neither the programs nor the spill sizes are looked at.
        if (record.tiling.isFastClear) {
            return;
        }
        const std::span<const TravikResourceListEntry> listed = storage_.resourcesOf(bracket);
        // Most programs of a pass are in the same resource, so the search starts at the resource found last.
        size_t lastFound = 0;
        const auto requireListed = [&](const TileProgramWords& words) {
            const uint64_t address = words.program & TileProgramWords::kAddressDiv64.mask;
            const auto holdsIt = [&](const TravikResourceListEntry& entry) {
                return storage_.device().addressSpace().contains(entry.resourceID, address);
            };
            // A failed search leaves `lastFound` at listed.size(), which is no valid index. The
            // first condition then makes the next call search from the beginning, and also covers
            // an empty list.
            if (lastFound >= listed.size() || !holdsIt(listed[lastFound])) {
                lastFound = static_cast<size_t>(std::ranges::find_if(listed, holdsIt) - listed.begin());
            }
            require(lastFound < listed.size(), "a program that loads or stores tiles lies in no listed resource");
        };
        const ZQV3DCommandRec& render = record.render;
        requireListed(render.common.background.program);
        requireListed(render.common.endOfTile.program);
        requireListed(render.partialBackground.program);
        if (!record.tiling.isBlitPass) {  // Blit passes have no partial renders.
            requireListed(render.partialEndOfTile.program);
        }

        // This is 32768 bytes. A spill size of 65536 passes, while 36864, which is 9 pages, leaves
        // a remainder of 4096 and is reported.
        constexpr uint64_t kSpillUnit = 8 * 4096;
        for (const ZQVUMADescRec* spill : {&record.tiling.spill, &render.common.spill}) {
            require(spill->minimumPoolBytes % kSpillUnit == 0 && spill->idealPoolBytes % kSpillUnit == 0,
                    "a spill size is not a multiple of 8 pages");
        }
    }

    template <class Record>
    void checkSidebandRecord(const TravikSegmentInfo& bracket, SidebandExtent extent, const char* outside,
                             const char* miscounted) const {
        const Bytes sideband = storage_.sideband.contents();
        // Extents count from the segment's own base in the sideband buffer: base 256 and offset 64
        // lead to byte 320. The base is widened first, so that the sum cannot wrap at 32 bits.
        const uint64_t offset = uint64_t{bracket.sidebandBase} + extent.offset;
        // An extent of size 0 means that there is no record. Otherwise the range must fit before
        // the record is loaded, and the size that follows from its counts must equal the extent's.
        if (extent.size != 0 && require(rangeFits(offset, extent.size, sideband.size()), outside)) {
            require(extent.size >= sizeof(Record) && loadUnaligned<Record>(&sideband[offset]).size() == extent.size,
                    miscounted);
        }
    }

    void checkResourceGroups(const ZQVStreamHardwareCommandRec& head, Bytes segment) const {
        // The section follows the head and the record. `resourceGroupBytes` counts only the
        // arrays, so the section's own size is added when the range is checked.
        const uint64_t offset = sizeof(SegmentHead) + head.recordSize;
        if (head.resourceGroupBytes == 0 ||
            !require(rangeFits(offset, sizeof(ResourceGroupSection) + head.resourceGroupBytes, segment.size()),
                     "the resource-group section lies outside its segment")) {
            return;
        }
        const auto section = loadUnaligned<ResourceGroupSection>(&segment[offset]);
        require(section.arrayBytes() == head.resourceGroupBytes &&
                    section.writeRangeCount <= ResourceGroupSection::kMaxWriteRanges,
                "the resource-group section does not match its counts");
    }

    void checkPools() const {
        for (const TravikNyxelCommandBufferResourceInfo& pool : storage_.resourceInfo) {
            // A position equal to the end is valid: the pool is then exactly full.
            if (pool.current < pool.start || pool.current > pool.end) {
                travikControl().reportViolation("the position of pool %td lies outside its buffer",
                                                &pool - storage_.resourceInfo.data());
            }
        }
    }

    const TravikNyxelCommandBufferStorage& storage_;
    size_t offset_ = 0;
};

}  // namespace

void TravikCheckSubmission(const TravikNyxelCommandBufferStorage& storage) {
    SubmissionChecker(storage).check();
}

void TravikCheckDelayedSubmission(const TravikNyxelCommandBufferStorage& storage,
                                  std::span<const TravikSegmentInfo> segments) {
    SubmissionChecker(storage).checkThatResourcesAreAlive(segments);
}

TravikSubmission TravikCopySubmission(const TravikNyxelCommandBufferStorage& storage) {
    TravikSubmission copy;
    // Only the bytes up to the current position are copied, as the rest of the pool is unused.
    copy.kernelCommands.assign(storage.kernelCommands.start, storage.kernelCommands.current);
    copy.sideband.assign(storage.sideband.start, storage.sideband.current);
    // This is a view of the storage's own buffer, so what a test writes arrives there. It must not
    // be used after that buffer is gone.
    copy.debugBuffer = {storage.debugBuffer.start, storage.debugBuffer.end};

    // A set, so that a resource reached in several ways adds its memory once. If residency sets
    // hold 3, 7 and 7, 9, and a segment lists 7 and 12, memory is gathered for 3, 7, 9 and 12.
    std::set<uint32_t> reachable;
    for (const Ref<TravikNyxelResidencySet>& set : storage.residencySets.sets()) {
        const std::vector<uint32_t> members = set->_groupRef.resourceIDs();
        reachable.insert(members.begin(), members.end());
    }
    // Must come before the loop below, which adds resources that are only listed by segments. In
    // the example this gives 3, 7 and 9.
    copy.residentResources.assign(reachable.begin(), reachable.end());

    for (const TravikSegmentInfo& segment : storage.segments()) {
        const auto resources = storage.resourcesOf(segment);
        copy.segments.push_back({segment, {resources.begin(), resources.end()}});
        for (const TravikResourceListEntry& entry : resources) {
            reachable.insert(entry.resourceID);
        }
    }
    for (const uint32_t resourceID : reachable) {
        storage.device().addressSpace().appendMappedRanges(resourceID, copy.memory);
    }
    return copy;
}

}  // namespace nyxel
