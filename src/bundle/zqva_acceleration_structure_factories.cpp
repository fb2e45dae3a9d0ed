// Creates acceleration structures and their encoders, computes structure sizes, and restores serialised structures.
#include "bundle/zqva_command_buffers.h"
#include "bundle/zqva_device.h"
#include "memory/zqva_acceleration_structure.h"
#include "raytracing/encoder/zqva_gpu_builder_encoder.h"
#include "raytracing/layout/zqvs_bvh_scratch.h"
#include "raytracing/zqvs_bvh_serialization.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

using Structure = ZQVQ7TFamilyRayTracingAccelerationStructure;

// Acceleration structures, the encoders that build them and the restoring of serialized ones all
// start here. Both encoder calls share one helper, which commits the command buffer's current
// encoder before it makes a builder. The four restore calls first parse the bytes into an optional
// SerializedBVH, and nothing is restored unless that succeeds. Two of them then allocate a
// structure of the parsed size, while the other two write into a structure that the caller
// supplies. Instance restores also take the primitive structures and an instance descriptor type,
// which is read from the descriptor.
NYQAccelerationStructureInstanceDescriptorType instanceTypeOf(const NYQAccelerationStructureDescriptor& descriptor) {
    NYQAccelerationStructureInstanceDescriptorType type{};
    descriptor.visit([&](const auto& own) {
        // The visitor sees each descriptor as its concrete type. The assignment is compiled only
        // for types that have this field, so for the others the result stays at the zero value it
        // was initialised with.
        if constexpr (requires { own.instanceDescriptorType; }) {
            type = own.instanceDescriptorType;
        }
    });
    return type;
}

// Returns null if the bytes did not parse. Callers rely on this: a structure that is not null
// proves that `stored` holds a value, so they test only the structure before they dereference
// `stored`.
Ref<NYQAccelerationStructure> newStructureFor(NYQDevice& device, const std::optional<SerializedBVH>& stored) {
    return stored ? Structure::create(device, stored->structureSize(), 0, NYQStorageMode::Shared) : nullptr;
}

// A null descriptor stands for the call that takes none.
Ref<NYQAccelerationStructureCommandEncoder> newBuilderEncoder(
    ZQVQ7TFamilyCommandBuffer& commandBuffer, const NYQAccelerationStructurePassDescriptor* descriptor) {
    // A refusal returns before usage is marked or the current encoder is committed, so that
    // encoder is not closed for a builder that never comes to exist.
    if (!commandBuffer.checkCanBeginEncoder()) {
        return nullptr;
    }
    commandBuffer.markUsage(Usage::AccelerationStructure);
    // Must come before the new encoder is created, because the previous encoder's work has to be
    // finished on this command buffer first.
    commandBuffer.commitEncoder();
    return newEncoder<ZQVQ7TFamilyRayTracingGPUBuilder>(commandBuffer, descriptor);
}

}  // namespace

Ref<NYQAccelerationStructureCommandEncoder> ZQVQ7TCommandBuffer::accelerationStructureCommandEncoder() {
    return newBuilderEncoder(*this, nullptr);
}

Ref<NYQAccelerationStructureCommandEncoder> ZQVQ7TCommandBuffer::accelerationStructureCommandEncoderWithDescriptor(
    const NYQAccelerationStructurePassDescriptor& descriptor) {
    return newBuilderEncoder(*this, &descriptor);
}

NYQAccelerationStructureSizes ZQVQ7TFamilyDevice::accelerationStructureSizesWithDescriptor(
    const NYQAccelerationStructureDescriptor& descriptor) const {
    return accelerationStructureSizes(descriptor);
}

NYQSizeAndAlign ZQVQ7TFamilyDevice::heapAccelerationStructureSizeAndAlignWithDescriptor(
    const NYQAccelerationStructureDescriptor& descriptor) const {
    // The heap query works from the same computed size that
    // accelerationStructureSizesWithDescriptor reports, so the two answers agree for one
    // descriptor.
    return heapAccelerationStructureSizeAndAlignWithSize(
        accelerationStructureSizes(descriptor).accelerationStructureSize);
}

Ref<NYQAccelerationStructure> ZQVQ7TFamilyDevice::newAccelerationStructureWithSize(uint64_t size,
                                                                                   uint32_t resourceIndex) {
    return Structure::create(*this, size, resourceIndex);
}

Ref<NYQAccelerationStructure> ZQVQ7TFamilyDevice::newAccelerationStructureWithSize(
    uint64_t size, const NYQAccelerationStructureAllocationDescriptor& descriptor) {
    // The descriptor's index counts only if forceResourceIndex is set. With resourceIndex 7 and
    // the flag clear, 0 is passed, as it is for restored structures.
    return Structure::create(*this, size, descriptor.forceResourceIndex ? descriptor.resourceIndex : 0,
                             descriptor.storageMode);
}

Ref<NYQAccelerationStructure> ZQVQ7TFamilyDevice::newAccelerationStructureWithBuffer(NYQBuffer&, uint64_t, uint32_t) {
    // There is no return statement after this, so the function depends on the macro not returning.
    ZQV_VERIFICATION_FAILED("%s not supported for RIA BVH", "newAccelerationStructureWithBuffer:offset:resourceIndex:");
}

bool ZQVQ7TFamilyDevice::isCompatibleWithAccelerationStructure(uint64_t identity) const {
    return isCompatibleBVH(identity);
}

Ref<NYQAccelerationStructure> ZQVQ7TFamilyDevice::deserializePrimitiveAccelerationStructureFromBytes(
    std::span<const std::byte> bytes, const NYQAccelerationStructureDescriptor&) {
    const auto stored = SerializedBVH::parse(bytes);
    Ref<NYQAccelerationStructure> structure = newStructureFor(*this, stored);
    // If restoring fails, the local reference is the only one returned to nobody, so the new
    // structure is dropped and the caller gets null, just as for bytes that don't parse.
    return structure && stored->restorePrimitives(*structure) ? structure : nullptr;
}

Ref<NYQAccelerationStructure> ZQVQ7TFamilyDevice::deserializeInstanceAccelerationStructureFromBytes(
    std::span<const std::byte> bytes, std::span<NYQAccelerationStructure* const> primitives,
    const NYQAccelerationStructureDescriptor& descriptor) {
    const auto stored = SerializedBVH::parse(bytes);
    Ref<NYQAccelerationStructure> structure = newStructureFor(*this, stored);
    return structure && stored->restoreInstances(*structure, primitives, instanceTypeOf(descriptor)) ? structure
                                                                                                     : nullptr;
}

bool ZQVQ7TFamilyDevice::deserializePrimitiveAccelerationStructure(NYQAccelerationStructure& structure,
                                                                   std::span<const std::byte> bytes,
                                                                   const NYQAccelerationStructureDescriptor&) {
    const auto stored = SerializedBVH::parse(bytes);
    // Nothing is allocated here. False means either that the bytes did not parse or that restoring
    // into the caller's structure failed.
    return stored && stored->restorePrimitives(structure);
}

bool ZQVQ7TFamilyDevice::deserializeInstanceAccelerationStructure(
    NYQAccelerationStructure& structure, std::span<const std::byte> bytes,
    std::span<NYQAccelerationStructure* const> primitives, const NYQAccelerationStructureDescriptor& descriptor) {
    const auto stored = SerializedBVH::parse(bytes);
    // The short circuit matters, as `stored` may be empty and must not be dereferenced then.
    return stored && stored->restoreInstances(structure, primitives, instanceTypeOf(descriptor));
}

}  // namespace ZQV
