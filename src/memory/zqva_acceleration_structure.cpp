/*
 * Creates acceleration-structure objects over buffers, for traversal by hardware or by shader
 * code. Both kinds take one entry of a device-wide table, write the buffer's address to it,
 * initialize the object with the entry's index and then move the entry into the object, which owns
 * it from then on. A failure at any of these steps that is checked returns null.
 */
#include "memory/zqva_acceleration_structure.h"

#include "memory/zqvs_device_memory.h"

namespace ZQV {

Ref<NYQAccelerationStructure> ZQVQ7TFamilyRayTracingAccelerationStructure::create(NYQDevice& device, uint64_t length,
                                                                                  uint32_t resourceIndex,
                                                                                  NYQStorageMode storageMode) {
    // The alignment matters because the table entry cannot hold the low bits of the address.
    const Ref<NYQBuffer> buffer =
        device.newBufferWithDescriptor({.length = length,
                                        .resourceOptions = NYQResourceOptionsFor(storageMode),
                                        .alignment = RayTracingAccelerationStructure::kAlignment});
    return buffer ? create(*buffer, length, resourceIndex) : nullptr;
}

Ref<NYQAccelerationStructure> ZQVQ7TFamilyRayTracingAccelerationStructure::create(NYQBuffer& buffer, uint64_t length,
                                                                                  uint32_t resourceIndex) {
    Mempool::RangeAllocation entry(DeviceMemory::of(*buffer.device()).accelerationStructureStateHeap, 1, resourceIndex);
    if (!entry) {
        return nullptr;
    }
    // The mask clears the low 14 bits, so the buffer must start at a multiple of 16384: 0x10004000
    // is kept, but 0x10004100 would become 0x10004000. Callers that bring their own buffer must
    // ensure this.
    entry.write(BVHStateHeapElem{buffer.gpuAddress() & BVHStateHeapElem::kAddressMask});
    auto structure = makeRef<ZQVQ7TFamilyRayTracingAccelerationStructure>();
    if (!structure->initWithBuffer(buffer, 0, entry.first())) {
        return nullptr;
    }
    // `contents` is null if the CPU cannot access the buffer; the span then gets length 0, while
    // the separate `length` still holds the real size for size().
    auto* contents = static_cast<std::byte*>(buffer.contents());
    structure->_impl = {buffer.gpuAddress(), {contents, contents ? length : 0}, length, std::move(entry)};
    return holdingDevice(std::move(structure));
}

Ref<NYQAccelerationStructure> ZQVQ7TFamilyRayTracingAccelerationStructureSW::create(NYQDevice& device, uint64_t length,
                                                                                    uint32_t resourceIndex,
                                                                                    NYQStorageMode storageMode) {
    const Ref<NYQBuffer> buffer = device.newBufferWithLength(length, NYQResourceOptionsFor(storageMode));
    return buffer ? create(*buffer, 0, resourceIndex) : nullptr;
}

Ref<NYQAccelerationStructure> ZQVQ7TFamilyRayTracingAccelerationStructureSW::create(NYQBuffer& buffer, uint64_t offset,
                                                                                    uint32_t resourceIndex) {
    return createOverRange(buffer, offset, buffer.length(), resourceIndex);
}

// Passes index 0, so the new object gets a table entry of its own instead of sharing that of
// `source`. Both report the same unique identifier, since both entries hold the same buffer
// address.
Ref<NYQAccelerationStructure> ZQVQ7TFamilyRayTracingAccelerationStructureSW::create(
    const NYQAccelerationStructure& source) {
    return createOverRange(source.buffer(), source.bufferOffset(), source.size(), 0);
}

Ref<NYQAccelerationStructure> ZQVQ7TFamilyRayTracingAccelerationStructureSW::createOverRange(NYQBuffer& buffer,
                                                                                             uint64_t offset,
                                                                                             uint64_t length,
                                                                                             uint32_t resourceIndex) {
    Mempool& table = DeviceMemory::of(*buffer.device()).accelerationStructureAddressTable;
    Mempool::RangeAllocation entry(table, 1, resourceIndex);
    if (!entry) {
        return nullptr;
    }
    // Stores the start of the buffer without `offset`, which only initWithBuffer() receives. For a
    // buffer at 0x10000 and an offset of 0x400, the entry holds 0x10000.
    entry.write(buffer.gpuAddress());
    auto structure = makeRef<ZQVQ7TFamilyRayTracingAccelerationStructureSW>();
    if (!structure->initWithBuffer(buffer, offset, entry.first())) {
        return nullptr;
    }
    // Moves `entry` only now, because initWithBuffer() above still needs its index.
    structure->_impl = {std::move(entry), length};
    return holdingDevice(std::move(structure));
}

// Reads the address back from the table, as _impl keeps no copy of it. The result is the buffer's
// address, so objects at different offsets of one buffer share it.
uint64_t ZQVQ7TFamilyRayTracingAccelerationStructureSW::accelerationStructureUniqueIdentifier() const {
    return _impl.entry.pool().read<GpuAddress>(_impl.entry.first());
}

}  // namespace ZQV
