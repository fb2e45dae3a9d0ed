// How commands use resources, for the kernel's lists and the resource-group tracker, and which further resources a
// texture or a function table needs.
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

/// The names tell what the driver uses each bit for. The kernel's meaning of some is unknown.
enum eZQVAllocationListResourceFlags : ResourceUsage {
    /// Use and writes by compute, or by the vertex, object and mesh stages.
    kUsageRead = 0x1,
    kUsageWrite = 0x2,
    kUsageReadWrite = kUsageRead | kUsageWrite,
    /// Use and writes by the fragment and tile stages.
    kUsageFragmentRead = 0x4,
    kUsageFragmentWrite = 0x8,
    kUsageFragmentReadWrite = kUsageFragmentRead | kUsageFragmentWrite,
    kUsageFirmware = 0x10,
    kUsageFirmwareWrite = 0x20,
    kUsageIndirect = 0x40,
    /// Code and tables of the driver.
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

/// The `driverData` of a texture's record. Null if everything would be zero.
struct TextureResidency {
    /// The pages and the page queue of the texture's sparse heap. Null if there is no heap or it has been destroyed.
    std::span<TravikNyxelResource* const> auxiliaryResources;
    bool isCompressed = false;
    uint8_t compressionKind = 0;
    /// The sparse heap. The texture does not keep it alive.
    const WeakRef<NYQHeap>* sparseHeap = nullptr;

    static const TextureResidency* of(const TravikNyxelResource& resource) {
        const _TravikNyxelResource& record = resource.res();
        return record.kind == TravikResourceKind::Texture ? static_cast<const TextureResidency*>(record.driverData)
                                                          : nullptr;
    }
};

/// The `driverData` of an intersection function table's record.
class FunctionTableResidency {
public:
    /// Lists the memory of the table's functions. `objects` may be null.
    virtual void bindResources(NYQResourceList* objects, TravikResourceList* kernelList, ResourceUsage usage) const = 0;
    /// The memory of the table's buffer slots.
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
