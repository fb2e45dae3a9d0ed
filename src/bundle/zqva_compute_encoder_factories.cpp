// Creates the compute and machine-learning encoders of NYQCommandBuffer and NYQ4CommandBuffer.
#include "bundle/zqva_command_buffers.h"
#include "compute/encoder/zqva_sampled_compute_encoder.h"
#include "newer_compute/zqva_machine_learning_encoder.h"
#include "newer_compute/zqva_newer_compute_encoder.h"
#include "render/context/zqvs_render_context.h"

namespace ZQV {
namespace {

// Continues the parked encoder if one of class Encoder can be coalesced, and creates one
// otherwise. `arguments` go unchanged to reInitWithCommandBuffer() or to initWithCommandBuffer(),
// so Encoder must accept the same list in both. Callers check first that an encoder can begin; the
// result is still empty if a new encoder fails to initialise.
template <class Encoder, class... Arguments>
Ref<Encoder> continueOrCreateComputeEncoder(ZQVQ7TFamilyCommandBuffer& commandBuffer,
                                            const ComputeContextConfig& config, bool allowsCoalescing,
                                            const Arguments&... arguments) {
    commandBuffer.impl().computeEncoderCreated = true;
    // The GPU's parallel substreams are set up when a pass begins, so an encoder that needs them begins a new pass.
    if (const Ref<NYQCommandEncoder> parked = commandBuffer.tryCoalescingPreviousComputeCommandEncoder(
            typeid(Encoder), config.counterSampling, allowsCoalescing && config.substreamCount == 0)) {
        // The unchecked cast relies on the lookup above, which was given typeid(Encoder) so that
        // it finds an encoder of exactly this class.
        Ref encoder(static_cast<Encoder*>(parked.get()));
        encoder->reInitWithCommandBuffer(commandBuffer, config, arguments...);
        return encoder;
    }
    // Reached only when nothing was continued. The command buffer has to commit what it still
    // holds before the next encoder is initialised on it.
    commandBuffer.commitEncoder();
    return newEncoder<Encoder>(commandBuffer, config, arguments...);
}

}  // namespace

ComputeContextConfig ZQVQ7TCommandBuffer::computeConfigFor(const NYQComputePassDescriptor& descriptor) const {
    const bool forcesSerial = core().options.has(DeviceOption::concurrentDispatch);
    return {.dispatchType = forcesSerial ? NYQDispatchType::Serial : descriptor.dispatchType,
            .substreamCount = descriptor.substreamCount,
            .counterSampling = ComputeCounterSamplingContextGen1(descriptor.sampleBufferAttachments)};
}

Ref<ZQVQ7TFamilyComputeContext> ZQVQ7TCommandBuffer::computeCommandEncoderWithConfig(const ComputeContextConfig& config,
                                                                                     bool allowsCoalescing) {
    // Checked before anything else, so that a refused call leaves the parked encoder and
    // `computeEncoderCreated` alone.
    if (!checkCanBeginEncoder()) {
        return nullptr;
    }
    return continueOrCreateComputeEncoder<ZQVQ7TFamilyComputeContext>(*this, config, allowsCoalescing);
}

Ref<NYQComputeCommandEncoder> ZQVQ7TCommandBuffer::computeCommandEncoder() {
    return computeCommandEncoderWithDescriptor({});
}

Ref<NYQComputeCommandEncoder> ZQVQ7TCommandBuffer::computeCommandEncoderWithDispatchType(NYQDispatchType type,
                                                                                         uint32_t substreamCount) {
    // With a substreamCount of 2, for example, the lookup gets `false` for coalescing even if the
    // descriptor allows it, so a new pass begins.
    return computeCommandEncoderWithDescriptor({.dispatchType = type, .substreamCount = substreamCount});
}

Ref<NYQComputeCommandEncoder> ZQVQ7TCommandBuffer::computeCommandEncoderWithDescriptor(
    const NYQComputePassDescriptor& descriptor) {
    return computeCommandEncoderWithConfig(computeConfigFor(descriptor), descriptor.allowCommandEncoderCoalescing);
}

Ref<NYQComputeCommandEncoder> ZQVQ7TCommandBuffer::sampledComputeCommandEncoderWithProgramInfoBuffer(
    void* programInfoBuffer, uint32_t capacity) {
    return sampledComputeCommandEncoderWithDescriptor({}, programInfoBuffer, capacity);
}

Ref<NYQComputeCommandEncoder> ZQVQ7TCommandBuffer::sampledComputeCommandEncoderWithDispatchType(NYQDispatchType type,
                                                                                                void* programInfoBuffer,
                                                                                                uint32_t capacity) {
    return sampledComputeCommandEncoderWithDescriptor({.dispatchType = type}, programInfoBuffer, capacity);
}

Ref<NYQComputeCommandEncoder> ZQVQ7TCommandBuffer::sampledComputeCommandEncoderWithDescriptor(
    const NYQComputePassDescriptor& descriptor, void* programInfoBuffer, uint32_t capacity) {
    // Takes the place of checkCanBeginEncoder(), since this route doesn't go through
    // computeCommandEncoderWithConfig().
    if (!checkCanBeginSampledEncoder("Compute")) {
        return nullptr;
    }
    ComputeContextConfig config = computeConfigFor(descriptor);
    config.captureProgramAddressTable = capturesProgramAddressTable();
    config.cloneIntersectionFunctionTables = clonesIntersectionFunctionTablesPerDispatch();
    // Asks for the sampled class, so a parked plain encoder is not what the lookup seeks. A
    // continued encoder receives this call's buffer and capacity too, through
    // reInitWithCommandBuffer().
    return continueOrCreateComputeEncoder<ZQVQ7TFamilySampledComputeContext>(
        *this, config, descriptor.allowCommandEncoderCoalescing, ProgramInfoRing{programInfoBuffer, capacity});
}

Ref<NYQ4ComputeCommandEncoder> ZQVQ7TCommandBuffer_nyqnext::computeCommandEncoder() {
    return newOnlyEncoder<ZQVQ7TFamilyComputeContext_nyqnext>();
}

Ref<NYQ4ComputeCommandEncoder> ZQVQ7TCommandBuffer_nyqnext::sampledComputeCommandEncoder(void* programInfoBuffer,
                                                                                         uint32_t capacity) {
    // The buffer and capacity are only checked here and don't reach the encoder.
    checkNoProgramInfoBuffer(programInfoBuffer, capacity);
    return newOnlyEncoder<ZQVQ7TFamilySampledComputeContext_nyqnext>();
}

Ref<NYQ4MachineLearningCommandEncoder> ZQVQ7TCommandBuffer_nyqnext::machineLearningCommandEncoder() {
    return newOnlyEncoder<ZQVQ7TFamilyMLContext>();
}

void ZQVQ7TCommandBuffer_nyqnext::encodeSyncCompute(StageBarrier backFacing, StageBarrier frontFacing) {
    ZQVQ7TFamilyComputeContext_nyqnext::encodeSyncCompute(*this, backFacing, frontFacing);
}

// The default of `call` is evaluated where the function is called, so a failure in
// writeTimestampIntoHeap() is reported under that name. The render pass is checked first; a null
// heap is reported only if no pass is suspended.
bool ZQVQ7TCommandBuffer_nyqnext::checkCanUseHeap(const NYQ4CounterHeap* heap, const char* call) const {
    const auto* part = static_cast<const RenderContext*>(mergeableRender());
    // Without a mergeable render part there is nothing to split. A part whose role doesn't store
    // the pass has suspended it for a later part to resume.
    if (part && !part->role.passStores()) {
        sys::reportFailure("%s has no effect behind an encoder that suspends a render pass", call);
        return false;
    }
    return checkObject(heap, "heap", call);
}

void ZQVQ7TCommandBuffer_nyqnext::writeTimestampIntoHeap(const NYQ4CounterHeap* heap, uint64_t index) {
    // The order matters for a null heap: heap->count() is read only after checkCanUseHeap() has
    // accepted the heap.
    if (!checkCanUseHeap(heap) || !checkIndex(index, heap->count(), "timestamps in the heap")) {
        return;
    }
    if (const auto encoder = newOnlyEncoder<ZQVQ7TFamilyComputeContext_nyqnext>()) {
        encoder->setLabel("DriverCmdBufLevelTimestampCounter");
        encoder->encodeCommandBufferTimestamp(*heap, narrow<uint32_t>(index));
        // Ends the encoder at once, since an open one would make the next newOnlyEncoder() fail.
        encoder->endEncoding();
    }
}

}  // namespace ZQV
