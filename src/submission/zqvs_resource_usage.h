// How commands use resources, and which further resources a texture or a function table needs.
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

/// Each name tells what the driver uses the bit for. What some of the bits mean to the kernel is unknown.
enum eZQVAllocationListResourceFlags : ResourceUsage {
    /// kUsageRead and kUsageWrite are for compute, and for the vertex, object and mesh stages.
    kUsageRead = 0x1,
    kUsageWrite = 0x2,
    kUsageReadWrite = kUsageRead | kUsageWrite,
    /// kUsageFragmentRead and kUsageFragmentWrite are for the fragment and tile stages.
    kUsageFragmentRead = 0x4,
    kUsageFragmentWrite = 0x8,
    kUsageFragmentReadWrite = kUsageFragmentRead | kUsageFragmentWrite,
    kUsageFirmware = 0x10,
    kUsageFirmwareWrite = 0x20,
    kUsageIndirect = 0x40,
    /// Memory with the driver's own GPU programs and tables.
    kUsageDriver = 0x80,
    kUsageCounters = 0x100,
    kUsageIndirectCommands = 0x200,
    kUsagePipelineState = 0x400,
    kUsagePipelineStateWrite = 0x800,

    kUsageIndirectArguments = kUsageIndirect | kUsageRead,
    kUsageCounterSamples = kUsageCounters | kUsageFirmware | kUsageFragmentRead | kUsageRead,
    kUsageCounterResolve = kUsageCounters | kUsageReadWrite,
    kUsageShaderWrites = kUsageWrite | kUsageFragmentWrite,
    /// Puts a command in order with others that list the same resource so, whatever stages each of them has.
    kUsageOrdersAll = kUsageReadWrite | kUsageFragmentReadWrite,
};

/// What encoders need to know to make a texture resident. _TravikNyxelResource::driverData points to it.
struct TextureResidency {
    /// The sparse heap's buffers: its pages, and its queue of free pages. Null pointers once the heap is destroyed.
    std::span<TravikNyxelResource* const> auxiliaryResources;
    bool isCompressed = false;
    uint8_t compressionKind = 0;
    const WeakRef<NYQHeap>* sparseHeap = nullptr;

    static const TextureResidency* of(const TravikNyxelResource& resource) {
        const _TravikNyxelResource& record = resource.res();
        return record.kind == TravikResourceKind::Texture ? static_cast<const TextureResidency*>(record.driverData)
                                                          : nullptr;
    }
};

/// What an intersection function table needs resident. _TravikNyxelResource::driverData points to it.
class FunctionTableResidency {
public:
    /// Adds all memory that the table needs to `kernelList`. If `objects` is not null, adds companionResource() to it.
    virtual void bindResources(NYQResourceList* objects, TravikResourceList* kernelList, ResourceUsage usage) const = 0;
    /// The buffer with the addresses of the buffers that the application has set for the table's functions.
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
