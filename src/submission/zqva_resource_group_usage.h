// Tells the kernel which of a command buffer's resource groups each pass uses, and which address ranges it writes.
#pragma once

#include "hardware/commands/zqvs_kernel_command.h"
#include "memory/zqvs_pooled_allocator.h"
#include "platform/nyxel/key_index.h"
#include "submission/zqvs_resource_usage.h"
#include "support/zqvs_bits.h"

#include <optional>

namespace ZQV {

enum class ResourceGroupBindingType : uint32_t {
    VertexBuffer = 0,
    FragmentBuffer = 1,
    TileBuffer = 2,
    VertexTexture = 3,
    FragmentTexture = 4,
    TileTexture = 5,
    ObjectBuffer = 6,
    MeshBuffer = 7,
    ObjectTexture = 8,
    MeshTexture = 9,
    Count,
    ComputeBuffer = VertexBuffer,
    ComputeTexture = VertexTexture,
};

struct ResourceGroupUsageList {
    TravikGroupSet words{};

    bool contains(uint16_t group) const { return testBit(words[group / 64], group % 64); }
    void insert(uint16_t group) { words[group / 64] |= bit(group % 64); }
    void erase(uint16_t group) { words[group / 64] &= ~bit(group % 64); }
    bool empty() const { return (words[0] | words[1] | words[2] | words[3]) == 0; }
    uint32_t size() const;
    /// The highest group number that is in both sets.
    std::optional<uint16_t> highestOf(const TravikGroupSet& others) const;
};

struct ResourceGroupReport {
    ResourceGroupUsageList groups;
    std::array<ZQVResourceGroupWriteRange, ResourceGroupSection::kMaxWriteRanges> ranges;
    uint32_t rangeCount = 0;
    bool ungroupedWrites = false;

    bool empty() const { return rangeCount == 0 && groups.empty(); }
    /// Returns false, and adds nothing, if the range overlaps or touches an earlier one. The report needn't be
    /// complete: it has room for only a few of the ranges that a pass writes.
    bool addRange(const ZQVResourceGroupWriteRange& range);
};

/// The memory that a pass uses: a whole resource, or one subresource of an attachment.
struct TrackedRange {
    const _TravikNyxelResource* record;
    GpuAddress address;  ///< A multiple of ZQVResourceGroupWriteRange::kUnit.
    uint32_t size;       ///< In units of ZQVResourceGroupWriteRange::kUnit.
    ResourceUsage usage;

    static TrackedRange of(const _TravikNyxelResource& record, GpuAddress address, uint64_t bytes,
                           ResourceUsage usage) {
        constexpr uint32_t kUnit = ZQVResourceGroupWriteRange::kUnit;
        return {&record, alignUp(address, kUnit), static_cast<uint32_t>(bytes / kUnit), usage};
    }
    static TrackedRange of(const _TravikNyxelResource& record, ResourceUsage usage) {
        return of(record, record.programAddress, record.length, usage);
    }
};

/// The largest resources that a pass has written. The kernel gets them if the command buffer has no resource groups.
class PassiveResourceGroupUsage {
public:
    void bindPassiveResource(const TrackedRange& range);
    void populatePassiveWriteRanges(ResourceGroupReport& report) const;
    void forEach(auto visit) const { std::for_each(slots_.begin() + first_, slots_.begin() + end_, visit); }
    void reset() { first_ = end_ = kRoot; }

private:
    static constexpr uint32_t kDisplaced = 0;
    static constexpr uint32_t kRoot = 1;
    static constexpr uint32_t kSlots = 16;

    struct Entry : TrackedRange {
        uint32_t resourceID;
    };

    /// A min-heap by size from index kRoot on. kDisplaced holds one more entry: the last that the full heap dropped.
    std::array<Entry, kSlots> slots_;
    uint32_t first_ = kRoot;
    uint32_t end_ = kRoot;
};

/// Shared by the encoders of a command buffer. Allocates nothing until a resource group is set.
class ResourceGroupUsage {
public:
    static constexpr uint32_t kSlotsPerBindingType = 128;

    explicit ResourceGroupUsage(PooledAllocator& bindingBlocks) : bindingBlocks_(bindingBlocks) {}

    /// Adds a group, so that writes to the group's resources are reported to the kernel. If `tagOne` is set, the report
    /// also names the group.
    void setResourceGroup(uint16_t group, bool tagOne);
    void dropResourceGroup(uint16_t group, bool tagOne);
    /// Adds a group, but writes to the group's resources are not reported to the kernel.
    void setUntaggedGroup(uint16_t group);
    void clearUsedGroup(uint16_t group) { used_.erase(group); }
    bool groupsActive() const { return groupsActive_; }
    /// Copies the groups for a sub-encoder, whose commands are later copied into `parent`'s command buffer.
    void takeGroupsOf(const ResourceGroupUsage& parent);

    void setResource(const TravikNyxelResource* resource, ResourceGroupBindingType type, uint32_t slot) {
        if (bindings_) [[unlikely]] {
            setSlotTags(resource, type, slot);
        }
    }

    /// Called when a draw or dispatch uses the resource in the slot.
    void bindResource(const _TravikNyxelResource& record, ResourceGroupBindingType type, uint32_t slot,
                      ResourceUsage usage) {
        if (groupsActive_) [[unlikely]] {
            bindActiveResource(TrackedRange::of(record, usage), tagsAt(type, slot));
        } else if (usage & kPassiveWrites) {
            bindPassiveResource(TrackedRange::of(record, usage));
        }
    }

    /// Call this when a command uses a resource without an argument slot.
    void setAndBindResource(const TravikNyxelResource& resource, ResourceUsage usage) {
        if ((groupsActive_ || (usage & kPassiveWrites)) && resource.res().kind != TravikResourceKind::None) {
            setAndBind(TrackedRange::of(resource.res(), usage));
        }
    }

    void setAndBindRenderTarget(const TravikNyxelResource& resource, GpuAddress address, uint64_t bytes) {
        setAndBind(TrackedRange::of(resource.res(), address, bytes, kUsageFragmentReadWrite));
    }

    void join(const ResourceGroupUsage& part);
    ResourceGroupReport getUsedResourceGroupsAndWriteRanges() const;
    /// Forgets the resources of the pass that ends, and keeps the groups.
    void reset();

    /// Frees `bindings_`. Called at commit.
    void releaseBindingBlock();

private:
    static constexpr ResourceUsage kPassiveWrites = kUsageShaderWrites | kUsageFirmwareWrite;
    static constexpr ResourceUsage kActiveWrites = kPassiveWrites | kUsagePipelineStateWrite;

    struct Tags {
        bool tagOne = false;
        bool otherTag = false;
    };

    struct ActiveEntry : TrackedRange {
        uint32_t resourceID;
        bool tagOne;
    };

    /// Each table has one bit for each argument slot.
    struct BindingBlock {
        using Table = std::array<uint64_t, toUnderlying(ResourceGroupBindingType::Count) * kSlotsPerBindingType / 64>;
        Table tagOne{};    ///< Slots whose resource is in a group that was set with setResourceGroup(group, true).
        Table otherTag{};  ///< Slots whose resource is in a group that was set with setResourceGroup(group, false).
    };

    void activateGroups();
    bool inGroupedMode() const { return groupsActive_ && !used_.empty(); }
    std::optional<uint16_t> groupOf(const _TravikNyxelResource& record) const;
    Tags tagsOf(const _TravikNyxelResource& record) const;
    Tags tagsAt(ResourceGroupBindingType type, uint32_t slot) const;
    void setSlotTags(const TravikNyxelResource* resource, ResourceGroupBindingType type, uint32_t slot);
    void setAndBind(const TrackedRange& range);
    void bindActiveResource(const TrackedRange& range, Tags tags);
    void addActiveEntry(const ActiveEntry& entry);
    void bindPassiveResource(const TrackedRange& range) {
        if (range.size != 0) {
            passive_.bindPassiveResource(range);
        }
    }
    void populateActiveWriteRanges(ResourceGroupReport& report) const;

    bool groupsActive_ = false;
    Pooled<BindingBlock> bindings_;  ///< Null until a resource group is set.
    PooledAllocator& bindingBlocks_;
    ResourceGroupUsageList used_, tagOne_, otherTag_;
    std::vector<ActiveEntry> active_;
    std::optional<KeyIndex> activeIndex_;  ///< Finds a resource's entry in `active_` by its identifier.
    PassiveResourceGroupUsage passive_;
};

}  // namespace ZQV
