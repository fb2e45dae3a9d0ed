/*
 * Implements the application's compute pipeline on top of a ComputePipeline, which does the
 * linking and holds the state. A pipeline is made either from a compiled variant or from an
 * existing pipeline plus added functions. The second way copies the source through the private
 * constructor, links the additions and finishes the copy, so the source is never changed.
 */
#include "programs/pipelines/zqva_compute_pipeline.h"

#include "device/zqvs_device.h"
#include "platform/compiler_service/function_reflection.h"
#include "support/zqva_trace_event.h"

namespace ZQV {

// A call depth too large for 32 bits becomes the largest 32-bit value instead of wrapping to a
// small one.
ZQVQ7TFamilyComputePipeline::ZQVQ7TFamilyComputePipeline(Device& device, const NYQComputePipelineDescriptor& descriptor,
                                                         std::shared_ptr<const ComputeProgramVariant> variant)
    : _impl(std::move(variant), saturate<uint32_t>(descriptor.maxCallStackDepth),
            descriptor.supportIndirectCommandBuffers) {
    setDevice(&device.object);
    setLabel(descriptor.label);
}

// Builds a new implementation around the same variant and lets it share the source's state. The
// reflection, its data and the debug data are not copied.
ZQVQ7TFamilyComputePipeline::ZQVQ7TFamilyComputePipeline(const ZQVQ7TFamilyComputePipeline& source)
    : _impl(std::static_pointer_cast<const ComputeProgramVariant>(source._impl.sharedVariant()),
            source._impl.loader_runtime_state.max_call_stack_depth, source.supportIndirectCommandBuffers()) {
    setDevice(source.device());
    setLabel(source.label());
    _impl.shareStateOf(source._impl);
}

uint64_t ZQVQ7TFamilyComputePipeline::allocatedSize() const {
    return _impl.variant().allocatedBytes() +
           (supportIndirectCommandBuffers() ? sizeof(ComputeExecuteIndirectRecord) : 0);
}

// Sizes are limited to 16 bits without wrapping: a width of 70000 is treated as 65535, not as
// 4464.
uint64_t ZQVQ7TFamilyComputePipeline::imageblockMemoryLengthForDimensions(NYQSize dimensions) const {
    return _impl.imageblockBytes(saturate<uint16_t>(dimensions.width), saturate<uint16_t>(dimensions.height));
}

// Uses the GPU address only if indirect command buffers are supported. Otherwise the address of
// _impl in this process serves, which is unique only while the object lives.
uint64_t ZQVQ7TFamilyComputePipeline::uniqueIdentifier() const {
    return supportIndirectCommandBuffers() ? _impl.pipeline_state_gpu_address : reinterpret_cast<uintptr_t>(&_impl);
}

Ref<NYQFunctionReflection> ZQVQ7TFamilyComputePipeline::functionReflectionWithFunctionDescriptor(
    const NYQFunctionDescriptor& descriptor) const {
    return newFunctionReflectionWithFunctionDescriptor(descriptor, _reflectionData);
}

Ref<NYQComputePipelineState> ZQVQ7TFamilyComputePipeline::newComputePipelineStateWithAdditionalBinaryFunctions(
    std::span<const Ref<NYQFunction>> functions, std::span<const uint64_t> resourceIndices, Ref<NYQError>* error) {
    Device& core = Device::of(*device());
    std::string message = refusalOfUncompiled(functions);
    if (message.empty()) {
        auto derived = holdingDevice(Ref<ZQVQ7TFamilyComputePipeline>::adopt(new ZQVQ7TFamilyComputePipeline(*this)));
        ComputePipeline& pipeline = derived->_impl;
        const bool linked = pipeline.addFunctions(core, _impl, functions, resourceIndices,
                                                  {.useIndirectHeaps = supportIndirectCommandBuffers()});
        // The checks run in order and stop at the first failure. If linking failed, both refusals
        // are skipped and the last condition is false, so control reaches the error below with the
        // message still empty.
        if (const auto unfit = linked ? pipeline.refusalOfAdded(_impl) : std::nullopt) {
            message = *unfit;
        } else if (const auto refusal = linked ? pipeline.limitThreads() : std::nullopt) {
            message = *refusal;
        } else if (linked && !pipeline.exceedsStackLimit() && pipeline.reserveResourceIndex(core, 0)) {
            // Reached only when every check has passed and the resource index is reserved. The
            // record is made after finalize.
            pipeline.finalize(core);
            if (supportIndirectCommandBuffers()) {
                pipeline.createExecuteIndirectState(core);
            }
            return derived;
        }
    }
    // Shared by all failures. Link, stack and index failures leave no message of their own and get
    // the general one.
    setError(error, kBundleName, 1, message.empty() ? "Failed to allocate a new pipeline" : message);
    return nullptr;
}

void ZQVQ7TFamilyComputePipeline::emitLabelSignpost() const {
    const ComputeProgramVariant& variant = _impl.variant();
    sys::emitSignpost(kShaderTimelineLog, "ComputePipelineLabel",
                      "Label=%{public,signpost.description:attribute}s \t\t\t\t\t\t\t\t  "
                      "ID=%{public,signpost.description:attribute}u \t\t\t\t\t\t\t\t  "
                      "UniqueID=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t\t  "
                      "RequestHash=%{public,signpost.description:attribute}s",
                      label().c_str(), variant.function_id, static_cast<unsigned long long>(variant.unique_id),
                      variant.request_hash.c_str());
}

}  // namespace ZQV
