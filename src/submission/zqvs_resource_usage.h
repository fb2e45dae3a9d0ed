// How a command uses a resource, as the kernel's resource lists and the resource-group tracker are told; and what
// the encoders' base needs to know of the resources that consist of several.
#pragma once

#include "platform/travik/resources/resource.h"
#include "support/zqvs_base.h"

namespace nyxel {
class NYQResourceList;
class TravikResourceList;
}  // namespace nyxel

namespace ZQV {

/// A set of eZQVAllocationListResourceFlags.
using ResourceUsage = uint32_t;

/// Where the kernel's meaning of a bit is unknown, it is named for its use.
enum eZQVAllocationListResourceFlags : ResourceUsage {
    /// Any use, and writing, by compute or by the vertex, object and mesh stages.
    kUsageRead = 0x1,
    kUsageWrite = 0x2,
    kUsageReadWrite = kUsageRead | kUsageWrite,
    /// Any use, and writing, by the fragment and tile stages.
    kUsageFragmentRead = 0x4,
    kUsageFragmentWrite = 0x8,
    kUsageFragmentReadWrite = kUsageFragmentRead | kUsageFragmentWrite,
    kUsageFirmware = 0x10,
    kUsageFirmwareWrite = 0x20,
    kUsageIndirect = 0x40,
    /// Code and tables that the driver owns.
    kUsageDriver = 0x80,
    kUsageCounters = 0x100,
    kUsageIndirectCommands = 0x200,
    kUsagePipelineState = 0x400,
    kUsagePipelineStateWrite = 0x800,

    kUsageIndirectArguments = kUsageIndirect | kUsageRead,
    kUsageCounterSamples = kUsageCounters | kUsageFirmware | kUsageFragmentRead | kUsageRead,
    kUsageCounterResolve = kUsageCounters | kUsageReadWrite,
    kUsageShaderWrites = kUsageWrite | kUsageFragmentWrite,
};

/// A texture's record points here with its `driverData`, unless everything would be zero.
struct TextureResidency {
    /// The pages and the page queue of the texture's sparse heap, if it has one. They are null once the heap has gone.
    std::span<TravikNyxelResource* const> auxiliaryResources;
    bool isCompressed = false;
    uint8_t compressionKind = 0;
    /// That heap, which the texture does not keep alive.
    const WeakRef<NYQHeap>* sparseHeap = nullptr;

    static const TextureResidency* of(const TravikNyxelResource& resource) {
        const _TravikNyxelResource& record = resource.res();
        return record.kind == TravikResourceKind::Texture ? static_cast<const TextureResidency*>(record.driverData)
                                                          : nullptr;
    }
};

/// An intersection function table's record points here with its `driverData`.
class FunctionTableResidency {
public:
    /// Lists the memory that the table's functions need. `objects` may be null.
    virtual void bindResources(NYQResourceList* objects, TravikResourceList* kernelList, ResourceUsage usage) const = 0;
    /// The block of its buffer slots.
    virtual const TravikNyxelResource& companionResource() const = 0;

    static const FunctionTableResidency* of(const TravikNyxelResource& resource) {
        const _TravikNyxelResource& record = resource.res();
        return record.kind == TravikResourceKind::IntersectionFunctionTable
                   ? static_cast<const FunctionTableResidency*>(record.driverData)
                   : nullptr;
    }

protected:
    ~FunctionTableResidency() = default;
};

}  // namespace ZQV
