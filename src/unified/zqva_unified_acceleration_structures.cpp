// The encoder's acceleration-structure commands, all of which go to its builder.
#include "unified/zqva_unified_encoder.h"

namespace ZQV {
namespace {

// Two commands below open their operation with this label, so a change affects both.
constexpr std::string_view kGenericSizesLabel = "driver-write-generic-bvh-structure-sizes-of-acceleration-structure";

}  // namespace

// The common first step of the commands that use the builder. It marks the stage as used, makes
// sure that the builder exists, lets it reserve room and only then opens the labelled operation.
// The commands dereference _bvh_builder without a check, so they must call this first.
UserCommandScope ZQVQ7TFamilyComputeContext_nyqnext::beginBuilderOperation(
    std::string_view label, const NYQAccelerationStructureDescriptor* descriptor) {
    stagesUsed_ |= kStageAccelerationStructure;
    // Created on first use and then kept, so that an encoder without acceleration-structure work
    // never pays for a builder.
    if (!_bvh_builder) {
        _bvh_builder = _impl->device.blocks.builders.make<RayTracingGPUBuilderGen1>(*_impl);
        ZQV_VERIFY(_bvh_builder);
    }
    // Called before the operation is opened. The descriptor is null for commands that do not build
    // or refit.
    _bvh_builder->makeRoomFor(descriptor);
    return beginOperation(NYQStageAccelerationStructure, label);
}

void ZQVQ7TFamilyComputeContext_nyqnext::buildAccelerationStructure(
    NYQAccelerationStructure& structure, const NYQAccelerationStructureDescriptor& descriptor,
    NYQ4BufferRange scratchBuffer) {
    // The scope needs a name, here and in the commands below. An unnamed result would be destroyed
    // at the end of this statement, before the builder has encoded anything.
    const UserCommandScope scope = beginBuilderOperation(kBuildLabel, &descriptor);
    // Only the address of the scratch range is passed on. Its length is not compared with what the
    // build needs, so the caller must have sized it.
    _bvh_builder->encodeBuildAndEncodeRiaBvh(structure, descriptor, scratchBuffer.bufferAddress, 0);
}

// The scratch range has no name because it is not used: the builder gets no scratch memory from
// the caller for a refit. A null destination is handed on as it is.
void ZQVQ7TFamilyComputeContext_nyqnext::refitAccelerationStructure(
    NYQAccelerationStructure& source, const NYQAccelerationStructureDescriptor& descriptor,
    NYQAccelerationStructure* destination, NYQ4BufferRange, NYQAccelerationStructureRefitOptions options) {
    const UserCommandScope scope = beginBuilderOperation(kRefitLabel, &descriptor);
    _bvh_builder->refit(source, descriptor, destination, options);
}

void ZQVQ7TFamilyComputeContext_nyqnext::copyAccelerationStructure(NYQAccelerationStructure& source,
                                                                   NYQAccelerationStructure* destination) {
    const UserCommandScope scope = beginBuilderOperation(kCopyLabel);
    _bvh_builder->copy(source, destination);
}

void ZQVQ7TFamilyComputeContext_nyqnext::copyAndCompactAccelerationStructure(NYQAccelerationStructure& source,
                                                                             NYQAccelerationStructure& destination) {
    const UserCommandScope scope = beginBuilderOperation(kCopyAndCompactLabel);
    _bvh_builder->copyAndCompact(source, destination);
}

void ZQVQ7TFamilyComputeContext_nyqnext::writeCompactedAccelerationStructureSize(NYQAccelerationStructure& structure,
                                                                                 NYQ4BufferRange buffer) {
    const UserCommandScope scope = beginBuilderOperation(kCompactedSizeLabel);
    // The builder gets a range of exactly eight bytes in place of the caller's length, so the
    // buffer must have room for a 64-bit size.
    _bvh_builder->writeCompactedSize(structure, {buffer.bufferAddress, 0, sizeof(uint64_t)});
}

void ZQVQ7TFamilyComputeContext_nyqnext::serializePrimitiveAccelerationStructure(NYQAccelerationStructure& structure,
                                                                                 NYQ4BufferRange buffer) {
    const UserCommandScope scope = beginBuilderOperation("driver-serialize-primitive-acceleration-structure");
    // The missing list of references is what marks a primitive structure. The instance variant
    // goes through the same builder method with a list. Unlike most commands here, serializing
    // passes the whole range, length included.
    _bvh_builder->serialize(structure, std::nullopt, buffer);
}

void ZQVQ7TFamilyComputeContext_nyqnext::serializeInstanceAccelerationStructure(NYQAccelerationStructure& structure,
                                                                                NYQAccelerationStructures referenced,
                                                                                NYQ4BufferRange buffer) {
    const UserCommandScope scope = beginBuilderOperation("driver-serialize-instance-acceleration-structure");
    _bvh_builder->serialize(structure, referenced, buffer);
}

void ZQVQ7TFamilyComputeContext_nyqnext::deserializePrimitiveAccelerationStructure(NYQAccelerationStructure& structure,
                                                                                   NYQ4BufferRange buffer) {
    const UserCommandScope scope = beginBuilderOperation("driver-deserialize-primitive-acceleration-structure");
    // Only the start of the serialized data is passed on, so its length is not checked at this
    // point.
    _bvh_builder->deserialize(structure, std::nullopt, buffer.bufferAddress);
}

void ZQVQ7TFamilyComputeContext_nyqnext::deserializeInstanceAccelerationStructure(NYQAccelerationStructure& structure,
                                                                                  NYQAccelerationStructures referenced,
                                                                                  NYQ4BufferRange buffer) {
    const UserCommandScope scope = beginBuilderOperation("driver-deserialize-instance-acceleration-structure");
    // The caller supplies the structures that the instances refer to, as it does when serializing.
    _bvh_builder->deserialize(structure, referenced, buffer.bufferAddress);
}

void ZQVQ7TFamilyComputeContext_nyqnext::writeSerializedAccelerationStructureSize(NYQAccelerationStructure& structure,
                                                                                  NYQ4BufferRange buffer) {
    const UserCommandScope scope = beginBuilderOperation("driver-write-serialized-acceleration-structure-size");
    _bvh_builder->writeSerializedSize(structure, buffer.bufferAddress);
}

void ZQVQ7TFamilyComputeContext_nyqnext::writeDeserializedAccelerationStructureSize(NYQ4BufferRange serialized,
                                                                                    NYQ4BufferRange buffer) {
    const UserCommandScope scope = beginBuilderOperation("driver-write-deserialized-acceleration-structure-size");
    // Needs no structure, only the serialized data. The first address is the input and the second
    // receives the size, so swapping them would compile but overwrite the data.
    _bvh_builder->writeDeserializedSize(serialized.bufferAddress, buffer.bufferAddress);
}

void ZQVQ7TFamilyComputeContext_nyqnext::writeAccelerationStructureSerializationData(
    NYQAccelerationStructure& structure, NYQ4BufferRange buffer) {
    const UserCommandScope scope = beginBuilderOperation(kGenericSizesLabel);
    _bvh_builder->writeSerializationData(structure, buffer.bufferAddress);
}

void ZQVQ7TFamilyComputeContext_nyqnext::writeAccelerationStructureTraversalDepth(NYQAccelerationStructure& structure,
                                                                                  NYQ4BufferRange buffer) {
    const UserCommandScope scope = beginBuilderOperation("driver-write-acceleration-structure-traversal-depth");
    _bvh_builder->writeTraversalDepth(structure, buffer.bufferAddress);
}

void ZQVQ7TFamilyComputeContext_nyqnext::writeGenericBVHStructureSizesOfAccelerationStructure(
    NYQAccelerationStructure& structure, NYQ4BufferRange buffer) {
    const UserCommandScope scope = beginBuilderOperation(kGenericSizesLabel);
    // The sizes are for the latest version of the generic form. The caller has no say in it, while
    // writeGenericBVHStructureOfAccelerationStructure takes the version from its descriptor.
    _bvh_builder->writeGenericSizes(structure, NYQGenericBVHLatestVersion, buffer.bufferAddress);
}

// This overload encodes nothing. It marks the stage, reports the call as unrecognized and returns
// false, without creating a builder or touching the descriptor.
bool ZQVQ7TFamilyComputeContext_nyqnext::writeGenericBVHStructureSizesOfAccelerationStructure(
    NYQAccelerationStructure*, NYQGenericBVHDescriptor*) {
    stagesUsed_ |= kStageAccelerationStructure;
    sys::reportUnrecognizedSelector("ZQVQ7TFamilyComputeContext_nyqnext", __func__);
    return false;
}

bool ZQVQ7TFamilyComputeContext_nyqnext::writeGenericBVHStructureOfAccelerationStructure(
    NYQAccelerationStructure* structure, NYQGenericBVHDescriptor* into) {
    // Checked before anything changes: on false, no stage is marked, no builder is created and no
    // operation is opened. It also makes the dereferences below valid.
    if (!structure || !into || !isGenericBVHVersion(into->version)) {
        return false;
    }
    const UserCommandScope scope =
        beginBuilderOperation("driver-write-generic-bvh-structure-of-acceleration-structure");
    _bvh_builder->writeGenericForm(*structure, *into);
    // True means that the command was encoded, not that the GPU has already written the structure.
    return true;
}

}  // namespace ZQV
