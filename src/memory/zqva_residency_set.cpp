/*
 * Turns changes to a residency set's members into one update of a kernel resource group. For each
 * member, visitResources() reports its own memory and the driver resources it uses; the commit
 * passes the first on directly and counts users of the second. Only a count that rises from 0 or
 * falls to 0 reaches the group.
 */
#include "memory/zqva_residency_set.h"

#include <memory_resource>

namespace ZQV {
namespace {

/// A list that allocates nothing for its first `kInlineCount` elements.
template <class T, size_t kInlineCount = 256>
struct tempVec {
    // Claims the whole inline storage at once, as a monotonic arena doesn't reuse the smaller
    // blocks that a growing vector leaves behind. Further elements go to the heap.
    tempVec() { items.reserve(kInlineCount); }

    alignas(T) std::byte storage[sizeof(T[kInlineCount])];
    std::pmr::monotonic_buffer_resource arena{storage, sizeof storage};
    std::pmr::vector<T> items{&arena};
};

void visitResources(NYQAllocation& allocation, ResourceVisitor visitOwn, ResourceVisitor visitInternal) {
    using enum NYQAllocationType;
    const NYQAllocationType type = allocation.allocationType();
    bool hasInternalResources = type == RenderPipeline || type == ComputePipeline;
    if (TravikNyxelResource* resource = type == Resource || type == Heap ? allocation.backingResource() : nullptr) {
        const TravikResourceKind kind = resource->res().kind;
        // A memoryless texture has no memory to keep resident.
        if (kind != TravikResourceKind::Texture || resource->storageMode() != NYQStorageMode::Memoryless) {
            visitOwn(*resource);
        }
        hasInternalResources = kind == TravikResourceKind::IntersectionFunctionTable;
    }
    // InternalResourceOwner is a separate interface, so only a dynamic_cast can reach it from the
    // allocation. Objects that don't implement it are skipped.
    if (const auto* owner = hasInternalResources ? dynamic_cast<InternalResourceOwner*>(&allocation) : nullptr) {
        owner->enumResources(visitInternal);
    }
}

}  // namespace

Ref<ZQVQ7TFamilyResidencySet> ZQVQ7TFamilyResidencySet::create(TravikDevice& device,
                                                               const NYQResidencySetDescriptor& descriptor) {
    auto set = makeRef<ZQVQ7TFamilyResidencySet>();
    return set->initWithDevice(device, descriptor, TravikResourceArgs{}) ? set : nullptr;
}

bool ZQVQ7TFamilyResidencySet::_commitAddedAllocations(std::span<NYQAllocation* const> added,
                                                       std::span<NYQAllocation* const> removed) {
    tempVec<uint32_t> additions;
    tempVec<uint64_t> removals;
    tempVec<const TravikNyxelResource*> countedUp;
    tempVec<const TravikNyxelResource*> countedDown;

    const auto add = [&](TravikNyxelResource& resource) { additions.items.push_back(resource.res().info.resourceID); };
    const auto remove = [&](TravikNyxelResource& resource) { removals.items.push_back(resource.res().globalID); };
    const auto countUp = [&](const TravikNyxelResource* resource) { return ++_subResourceRefCounts[resource] == 1; };
    const auto countDown = [&](const TravikNyxelResource* resource) {
        // Erases an entry at 0, so the map holds only resources that still have a user.
        return --_subResourceRefCounts[resource] == 0 && _subResourceRefCounts.erase(resource);
    };

    // Additions are counted before removals. If one pipeline leaves while another that shares its
    // memory joins, the count goes from 1 to 2 and back to 1, and the group isn't touched.
    for (NYQAllocation* allocation : added) {
        visitResources(*allocation, add, [&](TravikNyxelResource& resource) {
            if (countUp(countedUp.items.emplace_back(&resource))) {
                add(resource);
            }
        });
    }
    for (NYQAllocation* allocation : removed) {
        visitResources(*allocation, remove, [&](TravikNyxelResource& resource) {
            // Without contains(), operator[] would create a count of 0, and the decrement would
            // wrap to 4294967295.
            if (_subResourceRefCounts.contains(&resource) && countDown(countedDown.items.emplace_back(&resource))) {
                remove(resource);
            }
        });
    }
    if (TravikResourceGroupUpdateResources(_groupRef, additions.items, removals.items) == 0) {
        return true;
    }
    // The commit failed. Undo its changes to the reference counts, since the next commit makes them again.
    std::ranges::for_each(countedDown.items, countUp);
    std::ranges::for_each(countedUp.items, countDown);
    return false;
}

}  // namespace ZQV
