/*
 * Encodes acceleration-structure commands into a compute encoder that the object opens for itself
 * and hides behind its own interface. Each command first passes beginCommand or
 * beginImmediateCommand, which refuse it once encoding has ended, then declares its resources with
 * `use`, and last hands the work to `_impl`. initWithCommandBuffer has to succeed before this
 * works, and endEncoding closes it. `_commandBuffer` is the shared state that tells the phases
 * apart: it is set while commands are accepted and null before and after.
 */
#include "raytracing/encoder/zqva_gpu_builder_encoder.h"

#include "compute/encoder/zqva_compute_encoder.h"

namespace ZQV {

// Returns false if either the compute encoder or the builder can't be had. `_commandBuffer` is
// assigned only after both exist, so a failed object counts as not encoding, and destroy() doesn't
// try to end it.
bool ZQVQ7TFamilyRayTracingGPUBuilder::initWithCommandBuffer(TravikNyxelCommandBuffer& commandBuffer,
                                                             const NYQAccelerationStructurePassDescriptor* descriptor) {
    setDevice(commandBuffer.device());
    NYQComputePassDescriptor pass =
        descriptor ? descriptor->convertToComputePassDescriptor() : NYQComputePassDescriptor{};
    // Set after the conversion, so the device's maximum replaces whatever the caller's descriptor
    // gave.
    pass.substreamCount = narrow<uint32_t>(device()->maximumComputeSubstreams());
    _computeEncoder = commandBuffer.computeCommandEncoderWithDescriptor(pass);
    if (!_computeEncoder) {
        return false;
    }
    ComputeContext& context = static_cast<ZQVQ7TFamilyComputeContext&>(*_computeEncoder).context();
    _impl = context.device.blocks.builders.make<RayTracingGPUBuilderGen1>(context);
    if (!_impl) {
        // The compute encoder is already open here, and this object wouldn't end it later, since
        // destroy() skips endEncoding while `_commandBuffer` is null.
        _computeEncoder->endEncoding();
        return false;
    }
    context.isBuilderPass = true;
    _commandBuffer = &commandBuffer;
    commandBuffer.setCurrentCommandEncoder(this);  // Replaces `_computeEncoder`, which is internal.
    return true;
}

// A second call only reports, because the first one has dropped `_impl` and `_commandBuffer`,
// which the steps below dereference.
void ZQVQ7TFamilyRayTracingGPUBuilder::endEncoding() {
    if (!_commandBuffer) {
        return sys::reportFailure("endEncoding has already been called");
    }
    // The order matters: work the builder still holds has to be flushed while the compute encoder
    // is open, and `_commandBuffer` is needed for one last call before it is released.
    _impl->flush();
    _impl.reset();
    _computeEncoder->endEncoding();
    _commandBuffer->setCurrentCommandEncoder(nullptr);
    _commandBuffer.reset();
}

// Ends an encoder that is released while still encoding. `self` keeps the object alive through
// endEncoding, which touches members after calling out to the command buffer. As endEncoding
// clears `_commandBuffer`, the destroy() that follows when `self` lets go takes the first branch
// and reaches the base class.
void ZQVQ7TFamilyRayTracingGPUBuilder::destroy() {
    if (!_commandBuffer) {
        return _NYQAccelerationStructureCommandEncoder::destroy();
    }
    const Ref<ZQVQ7TFamilyRayTracingGPUBuilder> self(this);
    TravikReportReleasedEncoder();
    endEncoding();
}

void ZQVQ7TFamilyRayTracingGPUBuilder::setLabel(std::string_view label) {
    NYQDeviceObject::setLabel(label);
    _computeEncoder->setLabel(label);
}

// The descriptor lets the builder make room for the command; it is null for commands that neither
// build nor refit. `call` serves only the report.
bool ZQVQ7TFamilyRayTracingGPUBuilder::beginCommand(const Descriptor* descriptor, const char* call) {
    if (!_commandBuffer) {
        TravikReportLateCall(call);
        return false;
    }
    _impl->makeRoomFor(descriptor);
    return true;
}

// Flushes the builder before the command begins, so earlier commands aren't still held back when
// this one is encoded. `_impl` is null once encoding has ended; the check lets such a call reach
// beginCommand, which reports it. `call` is handed on explicitly, as the default would name this
// method instead of the command.
bool ZQVQ7TFamilyRayTracingGPUBuilder::beginImmediateCommand(const char* call) {
    if (_impl) {
        _impl->flush();
    }
    return beginCommand(nullptr, call);
}

void ZQVQ7TFamilyRayTracingGPUBuilder::useWithBuffer(const Structure& structure, ResourceUsage usage) {
    use(structure, usage);
    use(structure.buffer(), usage);
}

void ZQVQ7TFamilyRayTracingGPUBuilder::buildAccelerationStructure(Structure& structure, const Descriptor& descriptor,
                                                                  NYQBuffer& scratchBuffer,
                                                                  uint64_t scratchBufferOffset) {
    if (!beginCommand(&descriptor)) {
        return;
    }
    useWithBuffer(structure, kUsageReadWrite);
    use(scratchBuffer, kUsageReadWrite);
    _impl->encodeBuildAndEncodeRiaBvh(structure, descriptor, BufferPart::of(scratchBuffer, scratchBufferOffset));
}

void ZQVQ7TFamilyRayTracingGPUBuilder::refitAccelerationStructure(Structure& source, const Descriptor& descriptor,
                                                                  Structure* destination, NYQBuffer*, uint64_t,
                                                                  NYQAccelerationStructureRefitOptions options) {
    if (!beginCommand(&descriptor)) {
        return;
    }
    // Without a destination the refit is in place, and the source's buffer is declared twice,
    // first as read and then as read-write.
    use(source.buffer(), kUsageRead);
    use((destination ? *destination : source).buffer(), kUsageReadWrite);
    _impl->refit(source, descriptor, destination, options);
}

void ZQVQ7TFamilyRayTracingGPUBuilder::copyAccelerationStructure(Structure& source, Structure* destination) {
    if (!beginCommand()) {
        return;
    }
    use(source.buffer(), kUsageRead);
    use((destination ? *destination : source).buffer(), kUsageReadWrite);
    _impl->copy(source, destination);
}

void ZQVQ7TFamilyRayTracingGPUBuilder::copyAndCompactAccelerationStructure(Structure& source, Structure& destination) {
    if (!beginCommand()) {
        return;
    }
    use(source, kUsageRead);
    use(destination, kUsageReadWrite);
    _impl->copyAndCompact(source, destination);
}

void ZQVQ7TFamilyRayTracingGPUBuilder::writeCompactedAccelerationStructureSize(Structure& structure, NYQBuffer& buffer,
                                                                               uint64_t offset) {
    writeCompactedAccelerationStructureSize(structure, buffer, offset, NYQDataType::UInt);
}

void ZQVQ7TFamilyRayTracingGPUBuilder::writeCompactedAccelerationStructureSize(Structure& structure, NYQBuffer& buffer,
                                                                               uint64_t offset,
                                                                               NYQDataType sizeDataType) {
    if (!beginCommand()) {
        return;
    }
    use(structure.buffer(), kUsageRead);
    use(buffer, kUsageReadWrite);
    // ULong selects a size of 8 bytes and any other type 4, so the caller's buffer needs that much
    // room from `offset` on.
    _impl->writeCompactedSize(structure, BufferPart::of(buffer, offset),
                              sizeDataType == NYQDataType::ULong ? sizeof(uint64_t) : sizeof(uint32_t));
}

// Common path of both serialize commands. A `referenced` without a value marks a primitive
// structure; an instance structure passes its list of primitive structures.
void ZQVQ7TFamilyRayTracingGPUBuilder::serialize(Structure& structure, ReferencedStructures referenced,
                                                 NYQBuffer& buffer, uint64_t offset) {
    if (!beginImmediateCommand()) {
        return;
    }
    useWithBuffer(structure, kUsageRead);
    use(buffer, kUsageReadWrite);
    _impl->serialize(structure, referenced, BufferPart::of(buffer, offset));
}

// The mirror of serialize: here the structure and its buffer are written, and the serialised data
// is only read.
void ZQVQ7TFamilyRayTracingGPUBuilder::deserialize(Structure& structure, ReferencedStructures referenced,
                                                   NYQBuffer& buffer, uint64_t offset) {
    if (!beginImmediateCommand()) {
        return;
    }
    useWithBuffer(structure, kUsageReadWrite);
    use(buffer, kUsageRead);
    _impl->deserialize(structure, referenced, BufferPart::of(buffer, offset));
}

void ZQVQ7TFamilyRayTracingGPUBuilder::serializePrimitiveAccelerationStructure(Structure& structure, NYQBuffer& buffer,
                                                                               uint64_t offset) {
    serialize(structure, std::nullopt, buffer, offset);
}

void ZQVQ7TFamilyRayTracingGPUBuilder::serializeInstanceAccelerationStructure(Structure& structure,
                                                                              NYQAccelerationStructures primitives,
                                                                              NYQBuffer& buffer, uint64_t offset) {
    serialize(structure, primitives, buffer, offset);
}

void ZQVQ7TFamilyRayTracingGPUBuilder::deserializePrimitiveAccelerationStructure(Structure& structure,
                                                                                 NYQBuffer& buffer, uint64_t offset,
                                                                                 const Descriptor*) {
    deserialize(structure, std::nullopt, buffer, offset);
}

void ZQVQ7TFamilyRayTracingGPUBuilder::deserializeInstanceAccelerationStructure(Structure& structure,
                                                                                NYQAccelerationStructures primitives,
                                                                                NYQBuffer& buffer, uint64_t offset,
                                                                                const Descriptor*) {
    deserialize(structure, primitives, buffer, offset);
}

void ZQVQ7TFamilyRayTracingGPUBuilder::writeSerializedAccelerationStructureSize(Structure& structure,
                                                                                NYQBuffer& sizeBuffer,
                                                                                uint64_t sizeBufferOffset) {
    if (!beginImmediateCommand()) {
        return;
    }
    useWithBuffer(structure, kUsageRead);
    use(sizeBuffer, kUsageReadWrite);
    _impl->writeSerializedSize(structure, BufferPart::of(sizeBuffer, sizeBufferOffset));
}

// Needs no structure, as the size is worked out from the serialised data. Thus just the two
// buffers are declared.
void ZQVQ7TFamilyRayTracingGPUBuilder::writeDeserializedAccelerationStructureSize(NYQBuffer& serialized,
                                                                                  uint64_t serializedOffset,
                                                                                  NYQBuffer& sizeBuffer,
                                                                                  uint64_t sizeBufferOffset) {
    if (!beginImmediateCommand()) {
        return;
    }
    use(serialized, kUsageRead);
    use(sizeBuffer, kUsageReadWrite);
    _impl->writeDeserializedSize(BufferPart::of(serialized, serializedOffset),
                                 BufferPart::of(sizeBuffer, sizeBufferOffset));
}

void ZQVQ7TFamilyRayTracingGPUBuilder::writeAccelerationStructureSerializationData(Structure& structure,
                                                                                   NYQBuffer& buffer, uint64_t offset) {
    if (!beginImmediateCommand()) {
        return;
    }
    useWithBuffer(structure, kUsageRead);
    use(buffer, kUsageReadWrite);
    _impl->writeSerializationData(structure, BufferPart::of(buffer, offset));
}

void ZQVQ7TFamilyRayTracingGPUBuilder::writeAccelerationStructureTraversalDepth(Structure& structure, NYQBuffer& buffer,
                                                                                uint64_t offset) {
    if (!beginImmediateCommand()) {
        return;
    }
    use(structure, kUsageRead);
    use(buffer, kUsageReadWrite);
    _impl->writeTraversalDepth(structure, BufferPart::of(buffer, offset));
}

// The result arrives late. The GPU writes the sizes to a temporary buffer, and a handler copies
// them to `into->sizes` when the command buffer completes. A return of true means only that the
// command was encoded, so the caller must wait for completion before reading the sizes.
bool ZQVQ7TFamilyRayTracingGPUBuilder::writeGenericBVHStructureSizesOfAccelerationStructure(
    Structure* structure, NYQGenericBVHDescriptor* into) {
    if (!structure || !into || !isGenericBVHVersion(into->version)) {
        return false;
    }
    // Allocated before the command begins, so a failed allocation leaves the builder unflushed and
    // nothing encoded. Shared storage lets the CPU read the contents, and a buffer per call keeps
    // two requests in one command buffer apart.
    const Ref<NYQBuffer> sizes =
        device()->newBufferWithLength(sizeof(NYQGenericBVHSizes), NYQResourceStorageModeShared);
    if (!sizes) {
        return false;
    }
    if (!beginImmediateCommand()) {
        return false;
    }
    use(*structure, kUsageReadWrite);
    use(*sizes, kUsageReadWrite);
    _impl->writeGenericSizes(*structure, into->version, BufferPart::of(*sizes, 0));
    // The handler holds references to both the temporary buffer and the descriptor, since the
    // caller may have released `into` by the time the GPU finishes.
    _commandBuffer->addCompletedHandler([sizes, descriptor = Ref(into)](NYQCommandBuffer&) {
        descriptor->sizes = loadUnaligned<NYQGenericBVHSizes>(sizes->contents());
    });
    return true;
}

bool ZQVQ7TFamilyRayTracingGPUBuilder::writeGenericBVHStructureOfAccelerationStructure(Structure* structure,
                                                                                       NYQGenericBVHDescriptor* into) {
    if (!structure || !into || !isGenericBVHVersion(into->version)) {
        return false;
    }
    if (!beginImmediateCommand()) {
        return false;
    }
    use(*structure, kUsageReadWrite);
    // The header buffer is told apart by its address within `into`, not by its contents. Targets
    // the caller left unset are passed over, as they have no buffer to declare.
    for (const NYQBufferAndOffset* target : into->buffers()) {
        // Skip the header buffer, which becomes resident when it is bound.
        if (target != &into->headerBuffer && target->isSet()) {
            use(*target->buffer, kUsageReadWrite);
        }
    }
    _impl->writeGenericForm(*structure, *into);
    return true;
}

}  // namespace ZQV
