/*
 * Serves pipeline and binary function requests from an archive. The methods pass the descriptor on
 * to a factory, together with this archive as the place to look, and then collect the outcome from
 * a local CreationResult. convertBinaryArchives is for callers that hold NYQ4 archives but need
 * the older kind.
 */
#include "programs/factory/newer/zqva_archive.h"

#include "device/zqvs_device.h"

namespace ZQV {

// Both factories use the device's own shader factories. Unlike the compiler, the archive gives its
// pipeline factory no work queue.
ZQVQ7TFamilyArchive_nyqnext::ZQVQ7TFamilyArchive_nyqnext(Device& device)
    : _archive_pipeline_factory(device.slots.get<UserCommonShaderFactory>(), device.slots.get<UserTileShaderFactory>()),
      binaryFunctionFactory_(device.slots.get<UserCommonShaderFactory>()) {
    setDevice(&device.object);
}

Ref<NYQComputePipelineState> ZQVQ7TFamilyArchive_nyqnext::newComputePipelineStateWithDescriptor(
    const NYQ4ComputePipelineDescriptor& descriptor, const NYQ4PipelineStageDynamicLinkingDescriptor* dynamicLinking,
    Ref<NYQError>* error) {
    CreationResult<NYQComputePipelineState> result;
    // The list of lookup archives is empty, as the archive to search travels in the request as
    // archiveLookup.
    _archive_pipeline_factory.createComputePipeline(descriptor, dynamicLinking, {}, {.archiveLookup = this},
                                                    result.receiver());
    return std::move(result).take(error);
}

Ref<NYQRenderPipelineState> ZQVQ7TFamilyArchive_nyqnext::newRenderPipelineStateWithDescriptor(
    const NYQ4PipelineDescriptor& descriptor, const NYQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinking,
    Ref<NYQError>* error) {
    CreationResult<NYQRenderPipelineState> result;
    _archive_pipeline_factory.createRenderPipeline(descriptor, dynamicLinking, {}, {.archiveLookup = this},
                                                   result.receiver());
    return std::move(result).take(error);
}

Ref<NYQ4BinaryFunction> ZQVQ7TFamilyArchive_nyqnext::newBinaryFunctionWithDescriptor(
    const NYQ4BinaryFunctionDescriptor& descriptor, Ref<NYQError>* error) {
    CreationResult<NYQ4BinaryFunction> result;
    binaryFunctionFactory_.lookupBinaryFunction(descriptor, binaryArchive(), result.receiver());
    return std::move(result).take(error);
}

BinaryArchiveList convertBinaryArchives(std::span<const Ref<NYQ4Archive>> archives) {
    BinaryArchiveList converted;
    for (const Ref<NYQ4Archive>& archive : archives) {
        // Null entries are skipped, so the list can be shorter than the input: {a, null, b} gives
        // two archives, in the same order.
        if (archive) {
            converted.push_back(static_cast<_NYQ4Archive&>(*archive).binaryArchive());
        }
    }
    return converted;
}

}  // namespace ZQV
