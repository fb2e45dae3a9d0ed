// The acceleration-structure commands of the newer interface's compute encoder.
#include "newer_compute/zqva_newer_compute_encoder.h"

namespace ZQV {
namespace {

constexpr std::string_view kGenericSizesLabel = "driver-write-generic-bvh-structure-sizes-of-acceleration-structure";

}  // namespace

// The common path of these commands: checks that the encoder is open, makes the builder on first
// use, and runs `work` inside a labelled operation. `work` has run by the time this returns, so
// callers may capture their arguments by reference.
void ZQVQ7TFamilyComputeContext_nyqnext::build(std::string_view label,
                                               const NYQAccelerationStructureDescriptor* descriptor,
                                               sys::FunctionRef<void(RayTracingGPUBuilderGen1&)> work,
                                               const char* call) {
    // Comes first, so that a call on an ended encoder neither marks the stage nor makes a builder.
    if (!isEncoding(call)) {
        return;
    }
    stagesUsed_ |= kStageAccelerationStructure;
    // The builder stays with the context, and later commands of this encoder use it again. Its
    // memory comes from a pool that belongs to the device.
    if (!_bvh_builder) {
        _bvh_builder = _impl->device.blocks.builders.make<RayTracingGPUBuilderGen1>(*_impl);
        // This method has no result to report a failure with, so a null builder has to be caught
        // here, before the next line uses it.
        ZQV_VERIFY(_bvh_builder);
    }
    // Done before the operation begins, so that whatever this prepares stays outside the labelled
    // scope.
    _bvh_builder->makeRoomFor(descriptor);
    // Needs a name to last until the method returns. As a temporary it would end before work()
    // encodes anything.
    const UserCommandScope scope = beginOperation(NYQStageAccelerationStructure, label);
    work(*_bvh_builder);
}

void ZQVQ7TFamilyComputeContext_nyqnext::buildAccelerationStructure(
    NYQAccelerationStructure& structure, const NYQAccelerationStructureDescriptor& descriptor,
    NYQ4BufferRange scratchBuffer) {
    // The descriptor is needed twice: build() makes room for it, and the builder then encodes from
    // it.
    build(kBuildLabel, &descriptor, [&](RayTracingGPUBuilderGen1& builder) {
        builder.encodeBuildAndEncodeRiaBvh(structure, descriptor, scratchBuffer);
    });
}

// The scratch range has no name because the builder's refit does not take one. A null destination
// is passed on as it is.
void ZQVQ7TFamilyComputeContext_nyqnext::refitAccelerationStructure(
    NYQAccelerationStructure& source, const NYQAccelerationStructureDescriptor& descriptor,
    NYQAccelerationStructure* destination, NYQ4BufferRange, NYQAccelerationStructureRefitOptions options) {
    build(kRefitLabel, &descriptor,
          [&](RayTracingGPUBuilderGen1& builder) { builder.refit(source, descriptor, destination, options); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::copyAccelerationStructure(NYQAccelerationStructure& source,
                                                                   NYQAccelerationStructure* destination) {
    // Nothing is built from a descriptor here, so none is passed. The same holds for the commands
    // below.
    build(kCopyLabel, [&](RayTracingGPUBuilderGen1& builder) { builder.copy(source, destination); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::copyAndCompactAccelerationStructure(NYQAccelerationStructure& source,
                                                                             NYQAccelerationStructure& destination) {
    build(kCopyAndCompactLabel,
          [&](RayTracingGPUBuilderGen1& builder) { builder.copyAndCompact(source, destination); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::writeCompactedAccelerationStructureSize(NYQAccelerationStructure& structure,
                                                                                 NYQ4BufferRange buffer) {
    // The last argument sets the width of the result: the size takes 8 bytes in the buffer.
    build(kCompactedSizeLabel,
          [&](RayTracingGPUBuilderGen1& builder) { builder.writeCompactedSize(structure, buffer, sizeof(uint64_t)); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::serializePrimitiveAccelerationStructure(NYQAccelerationStructure& structure,
                                                                                 NYQ4BufferRange buffer) {
    // One builder method serves both kinds of structure. std::nullopt stands for a primitive
    // structure, which refers to no others; that is not the same as an empty list.
    build("driver-serialize-primitive-acceleration-structure",
          [&](RayTracingGPUBuilderGen1& builder) { builder.serialize(structure, std::nullopt, buffer); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::serializeInstanceAccelerationStructure(NYQAccelerationStructure& structure,
                                                                                NYQAccelerationStructures referenced,
                                                                                NYQ4BufferRange buffer) {
    // Passes the list of referenced structures even if it is empty, which still marks this as an
    // instance structure.
    build("driver-serialize-instance-acceleration-structure",
          [&](RayTracingGPUBuilderGen1& builder) { builder.serialize(structure, referenced, buffer); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::deserializePrimitiveAccelerationStructure(NYQAccelerationStructure& structure,
                                                                                   NYQ4BufferRange buffer) {
    // The arguments match those of serialize(), but the data flows the other way, from the buffer
    // into the structure. As there, std::nullopt means that no other structures are referred to.
    build("driver-deserialize-primitive-acceleration-structure",
          [&](RayTracingGPUBuilderGen1& builder) { builder.deserialize(structure, std::nullopt, buffer); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::deserializeInstanceAccelerationStructure(NYQAccelerationStructure& structure,
                                                                                  NYQAccelerationStructures referenced,
                                                                                  NYQ4BufferRange buffer) {
    // `referenced` supplies the structures that the instances are to refer to, in place of those
    // from the time of serialization.
    build("driver-deserialize-instance-acceleration-structure",
          [&](RayTracingGPUBuilderGen1& builder) { builder.deserialize(structure, referenced, buffer); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::writeSerializedAccelerationStructureSize(NYQAccelerationStructure& structure,
                                                                                  NYQ4BufferRange buffer) {
    build("driver-write-serialized-acceleration-structure-size",
          [&](RayTracingGPUBuilderGen1& builder) { builder.writeSerializedSize(structure, buffer); });
}

// Starts from serialized bytes rather than a structure, so the size can be had before the
// structure is created.
void ZQVQ7TFamilyComputeContext_nyqnext::writeDeserializedAccelerationStructureSize(NYQ4BufferRange serialized,
                                                                                    NYQ4BufferRange buffer) {
    build("driver-write-deserialized-acceleration-structure-size",
          [&](RayTracingGPUBuilderGen1& builder) { builder.writeDeserializedSize(serialized, buffer); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::writeAccelerationStructureSerializationData(
    NYQAccelerationStructure& structure, NYQ4BufferRange buffer) {
    // No mistake: in profiling tools, writing serialization data has the same label as writing generic BVH sizes.
    build(kGenericSizesLabel,
          [&](RayTracingGPUBuilderGen1& builder) { builder.writeSerializationData(structure, buffer); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::writeAccelerationStructureTraversalDepth(NYQAccelerationStructure& structure,
                                                                                  NYQ4BufferRange buffer) {
    build("driver-write-acceleration-structure-traversal-depth",
          [&](RayTracingGPUBuilderGen1& builder) { builder.writeTraversalDepth(structure, buffer); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::writeGenericBVHStructureSizesOfAccelerationStructure(
    NYQAccelerationStructure& structure, NYQ4BufferRange buffer) {
    // The caller names no version here, so the sizes are those of the latest one.
    // writeGenericBVHStructureOfAccelerationStructure() goes by the version in its descriptor
    // instead.
    build(kGenericSizesLabel, [&](RayTracingGPUBuilderGen1& builder) {
        builder.writeGenericSizes(structure, NYQGenericBVHLatestVersion, buffer);
    });
}

// This form is not supported: it encodes no command and leaves both arguments alone. On an open
// encoder it marks the stage and reports the call as unrecognized; on an ended one it just returns
// false.
bool ZQVQ7TFamilyComputeContext_nyqnext::writeGenericBVHStructureSizesOfAccelerationStructure(
    NYQAccelerationStructure*, NYQGenericBVHDescriptor*) {
    if (!isEncoding()) {
        return false;
    }
    stagesUsed_ |= kStageAccelerationStructure;
    sys::reportUnrecognizedSelector("ZQVQ7TFamilyComputeContext_nyqnext", __func__);
    return false;
}

bool ZQVQ7TFamilyComputeContext_nyqnext::writeGenericBVHStructureOfAccelerationStructure(
    NYQAccelerationStructure* structure, NYQGenericBVHDescriptor* into) {
    // Checked before build(), because the lambda dereferences both pointers. A null argument or an
    // unknown version gives false, with nothing encoded and no stage marked.
    if (!structure || !into || !isGenericBVHVersion(into->version)) {
        return false;
    }
    build("driver-write-generic-bvh-structure-of-acceleration-structure",
          [&](RayTracingGPUBuilderGen1& builder) { builder.writeGenericForm(*structure, *into); });
    // build() returns nothing, so the result depends on whether the context has a command buffer.
    return commandBuffer() != nullptr;
}

}  // namespace ZQV
