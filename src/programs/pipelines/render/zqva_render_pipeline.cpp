/*
 * Builds render, mesh and tile pipeline objects, derives new ones from them, and answers queries
 * from the `_impl` inside. A derivation first makes an empty object with
 * `initWithUnretainedParent`, then fills its `_impl` from the source's; the object is returned
 * only if that succeeds, so a half-filled one doesn't get out. Calls that take a stage mask turn
 * it into a single stage first, and give null or empty data when it isn't one. Derivations that
 * fail return null and go through one helper that fills in the error.
 */
#include "programs/pipelines/render/zqva_render_pipeline.h"

#include "device/zqvs_device.h"
#include "platform/compiler_service/function_reflection.h"
#include "platform/system/log.h"
#include "programs/pipelines/zqva_binary_function.h"

namespace ZQV {
namespace {

using RenderPipelineObject = Ref<ZQVQ7TFamilyRenderPipeline>;

// Returning `nullptr_t` lets a caller write `return refuseDerivation(...)` whatever kind of `Ref`
// it returns. The error code is 1 for each refusal, so only the message tells them apart.
std::nullptr_t refuseDerivation(Ref<NYQError>* error, const std::string& message) {
    setError(error, kBundleName, 1, message);
    return nullptr;
}

/// The stage with this bit. Null if the pipeline lacks it, or if `bits` isn't a single stage.
const LinkedStage* stageWithBit(const RenderPipeline& pipeline, NYQRenderStages bits) {
    const std::optional<RenderStage> stage = renderStageOf(bits);
    return stage && pipeline.variant(*stage) ? &pipeline.stage(*stage) : nullptr;
}

// `functionOrName` is `auto` so that one body serves lookups by function and by name. The default
// for `call` is evaluated where `handleOf` is called, so the log names the public method, such as
// `functionHandleWithName`, and not this helper. A wrapper put between them would change the
// logged name.
Ref<NYQFunctionHandle> handleOf(auto functionOrName, const RenderPipeline& pipeline, NYQRenderStages bits,
                                const char* call = __builtin_FUNCTION()) {
    const std::optional<RenderStage> asked = renderStageOf(bits);
    if (!asked) {
        sys::reportFailure("%s gives nothing: it takes a single stage", call);
        return nullptr;
    }
    const auto isFoundIn = [&](RenderStage stage) { return pipeline.stage(stage).finds(functionOrName); };
    // Programs may ask each stage in turn.
    if (!isFoundIn(*asked) && std::ranges::any_of(kRenderStages, isFoundIn)) {
        // A function that only some other stage has gives null here, with no message. One that no
        // stage has goes on to the asked stage's own `handleOf`, which also gets the name of the
        // call.
        return nullptr;
    }
    return pipeline.stage(*asked).handleOf(functionOrName, call);
}

}  // namespace

// `Object` selects the class to construct. This is a member so that it can reach the private
// constructor, which the tile class inherits.
template <class Object>
RenderPipelineObject ZQVQ7TFamilyRenderPipeline::allocate(NYQDevice& device, std::string_view label,
                                                          const Properties& properties) {
    return holdingDevice(RenderPipelineObject::adopt(new Object(device, label, properties)));
}

RenderPipelineObject ZQVQ7TFamilyRenderPipeline::initWithDevice(Device& device, std::string_view label,
                                                                const Properties& properties) {
    return allocate<ZQVQ7TFamilyRenderPipeline>(device.object, label, properties);
}

RenderPipelineObject ZQVQ7TFamilyTileRenderPipeline::initWithDeviceAndTileDesc(
    Device& device, const NYQTileRenderPipelineDescriptor& descriptor) {
    // Only the label and the tile size flag come from the descriptor; the other properties keep
    // their defaults. The stages are not filled in here.
    return allocate<ZQVQ7TFamilyTileRenderPipeline>(
        device.object, descriptor.label, {.threadgroupSizeMatchesTileSize = descriptor.threadgroupSizeMatchesTileSize});
}

RenderPipelineObject ZQVQ7TFamilyRenderPipeline::initWithUnretainedParent() const {
    // The class follows from the stages in `_impl`, not from the type of this object, so `_impl`
    // must be filled before anything is derived from it. The new object has no link back to this
    // one; a caller that needs one sets `_basePipeline` itself.
    return _impl.tile_variant() ? allocate<ZQVQ7TFamilyTileRenderPipeline>(*device(), label(), properties_)
                                : allocate<ZQVQ7TFamilyRenderPipeline>(*device(), label(), properties_);
}

Ref<NYQRenderPipelineState> ZQVQ7TFamilyRenderPipeline::newPipelineWithFunctions(
    std::initializer_list<AddedFunctions> additions, Ref<NYQError>* error) {
    // The first addition decides whether the call can succeed, so the order of the list matters
    // and the list must not be empty.
    const RenderStage required = additions.begin()->stage;
    std::string message;
    if (_impl.variant(required)) {
        RenderPipelineObject derived = initWithUnretainedParent();
        // Keeps the chain one step long. If B was derived from A, and C is now derived from B, C
        // refers to A and not to B, so `root()` needs no loop and B may be released while C lives.
        derived->_basePipeline = _basePipeline ? _basePipeline : RenderPipelineObject(this);
        // Functions are added on top of this pipeline's own `_impl`, not the root's, so additions
        // made in earlier derivations are the starting point for this one.
        if (derived->_impl.deriveWithFunctions(Device::of(*device()), _impl, additions, &message)) {
            return derived;
        }
    }
    // The message is still empty when the required stage is missing, because nothing was tried,
    // and also when the derivation failed without giving a reason. Both cases get this general
    // text.
    if (message.empty()) {
        message = required == RenderStage::Mesh ? "Failed to allocate a new mesh pipeline"
                                                : "Failed to allocate a new pipeline";
    }
    return refuseDerivation(error, message);
}

Ref<NYQRenderPipelineState> ZQVQ7TFamilyRenderPipeline::newRenderPipelineStateWithAdditionalBinaryFunctions(
    const NYQRenderPipelineFunctionsDescriptor& functions, Ref<NYQError>* error) {
    using enum RenderStage;
    const AddedFunctions vertex{Vertex, functions.vertexAdditionalBinaryFunctions,
                                functions.vertexAdditionalBinaryFunctionResourceIndices};
    const AddedFunctions fragment{Fragment, functions.fragmentAdditionalBinaryFunctions,
                                  functions.fragmentAdditionalBinaryFunctionResourceIndices};
    const AddedFunctions tile{Tile, functions.tileAdditionalBinaryFunctions,
                              functions.tileAdditionalBinaryFunctionResourceIndices};
    const AddedFunctions object{Object, functions.objectAdditionalBinaryFunctions,
                                functions.objectAdditionalBinaryFunctionResourceIndices};
    const AddedFunctions mesh{Mesh, functions.meshAdditionalBinaryFunctions,
                              functions.meshAdditionalBinaryFunctionResourceIndices};
    // Mesh is tested first, and leads its list, because a mesh pipeline has to have that stage
    // while object and fragment functions are ignored if their stage is missing. A pipeline with
    // neither a mesh nor a tile stage must have a vertex stage.
    if (_impl.mesh_variant()) {
        return newPipelineWithFunctions({mesh, object, fragment}, error);
    }
    return _impl.tile_variant() ? newPipelineWithFunctions({tile}, error)
                                : newPipelineWithFunctions({vertex, fragment}, error);
}

Ref<NYQRenderPipelineState> ZQVQ7TFamilyRenderPipeline::newRenderPipelineStateWithAdditionalBinaryFunctions(
    Functions vertexFunctions, Functions fragmentFunctions, Ref<NYQError>* error) {
    // No resource indices are passed in this form. Vertex comes first, so a pipeline without a
    // vertex stage gets an error even if `vertexFunctions` is empty.
    return newPipelineWithFunctions(
        {{RenderStage::Vertex, vertexFunctions}, {RenderStage::Fragment, fragmentFunctions}}, error);
}

Ref<NYQRenderPipelineState> ZQVQ7TFamilyRenderPipeline::newRenderPipelineStateWithBinaryFunctions(
    const NYQ4RenderPipelineBinaryFunctionsDescriptor& functions, Ref<NYQError>* error) {
    // Converts to the other descriptor so that the choice of stages is made in one place. The
    // index lists are left at their defaults, and `classic` keeps the converted lists until the
    // call below returns.
    NYQRenderPipelineFunctionsDescriptor classic;
    classic.vertexAdditionalBinaryFunctions = getBinaryFunctions(functions.vertexAdditionalBinaryFunctions);
    classic.fragmentAdditionalBinaryFunctions = getBinaryFunctions(functions.fragmentAdditionalBinaryFunctions);
    classic.tileAdditionalBinaryFunctions = getBinaryFunctions(functions.tileAdditionalBinaryFunctions);
    classic.meshAdditionalBinaryFunctions = getBinaryFunctions(functions.meshAdditionalBinaryFunctions);
    classic.objectAdditionalBinaryFunctions = getBinaryFunctions(functions.objectAdditionalBinaryFunctions);
    return newRenderPipelineStateWithAdditionalBinaryFunctions(classic, error);
}

Ref<NYQRenderPipelineState> ZQVQ7TFamilyRenderPipeline::newTileRenderPipelineStateWithAdditionalBinaryFunctions(
    Functions functions, Ref<NYQError>* error) {
    // Tile is the required stage here, so a pipeline without one is refused.
    return newPipelineWithFunctions({AddedFunctions{RenderStage::Tile, functions}}, error);
}

Ref<NYQRenderPipelineState> ZQVQ7TFamilyRenderPipeline::newRenderPipelineStateBySpecializationWithDescriptor(
    const NYQ4PipelineDescriptor& descriptor, NYQAllocation* pipeline, Ref<NYQError>* error) {
    // A null `pipeline` also fails this cast, and gets the same error as an object of another
    // class.
    auto* source = dynamic_cast<ZQVQ7TFamilyRenderPipeline*>(pipeline);
    if (!source) {
        return refuseDerivation(error, "Provided pipeline was not of the correct type");
    }
    // This test comes before the descriptor is looked at. A pipeline with nothing left to specify
    // is therefore returned as it is, even if the descriptor has the wrong type or an unsupported
    // sample count.
    const auto& state = source->_impl.specializableState;
    if (!state || !state->hasAnyUnspecialized()) {
        return RenderPipelineObject(source);
    }
    // The descriptors for render and mesh pipelines share this base, which holds the colour
    // attachments and both sample counts.
    const auto* colors = dynamic_cast<const NYQ4DrawPipelineDescriptor*>(&descriptor);
    if (!colors) {
        return refuseDerivation(error, "Provided descriptor was of incorrect type");
    }
    // A count of zero skips the device check. With a raster count of 4 and a colour count of 0,
    // only 4 is checked.
    for (const uint32_t count : {colors->rasterSampleCount, colors->colorSampleCount}) {
        if (count != 0 && !source->device()->supportsSampleCount(count)) {
            return refuseDerivation(error, "The device does not support the descriptor's sample count");
        }
    }
    // `_basePipeline` stays empty here, unlike when functions are added, so `root()` of a
    // specialized pipeline is that pipeline itself.
    RenderPipelineObject specialized = source->initWithUnretainedParent();
    if (!specialized->_impl.deriveBySpecialization(Device::of(*source->device()), source->_impl, *colors)) {
        return refuseDerivation(error, "Specialization failed");
    }
    return specialized;
}

std::unique_ptr<NYQ4PipelineDescriptor> ZQVQ7TFamilyRenderPipeline::newRenderPipelineDescriptorForSpecialization()
    const {
    // A tile pipeline's descriptor is returned with its default contents.
    if (_impl.tile_variant()) {
        return std::make_unique<NYQ4TileRenderPipelineDescriptor>();
    }
    std::unique_ptr<NYQ4DrawPipelineDescriptor> descriptor;
    if (_impl.mesh_variant()) {
        descriptor = std::make_unique<NYQ4MeshRenderPipelineDescriptor>();
    } else {
        descriptor = std::make_unique<NYQ4RenderPipelineDescriptor>();
    }
    // The known colour state is copied in only if something is still unspecified. Otherwise the
    // descriptor keeps its defaults, which does no harm, since specializing such a pipeline
    // returns it without reading the descriptor.
    if (_impl.specializableState && _impl.specializableState->hasAnyUnspecialized()) {
        _impl.specializableState->reconstructColorAttachments(descriptor->colorAttachments);
        descriptor->rasterSampleCount = _impl.specializableState->rasterSampleCount;
        descriptor->colorSampleCount = _impl.specializableState->storageSampleCount;
    }
    return descriptor;
}

/// By definition, this size leaves out the programs of the object and mesh stages.
uint64_t ZQVQ7TFamilyRenderPipeline::allocatedSize() const {
    uint32_t bytes = supportIndirectCommandBuffers() ? sizeof(RenderExecuteIndirectRecord) : 0;
    for (const RenderStage stage : {RenderStage::Vertex, RenderStage::Fragment, RenderStage::Tile}) {
        if (const ProgramVariant* variant = _impl.variant(stage)) {
            bytes += variant->allocatedBytes();
            // A stage adds the size of a state record only if it has a resource for one. For
            // example, a vertex program of 4096 bytes and a fragment program of 2048 give 6144
            // when neither has a record and the pipeline doesn't support indirect command buffers.
            bytes += variant->esl_state.state_record_resource() ? sizeof(VaryingStateRecord) : 0;
        }
    }
    return bytes;
}

uint32_t ZQVQ7TFamilyRenderPipeline::maxTotalThreadsPerThreadgroup() const {
    return _impl.tile_variant() ? _impl.tile_variant()->max_total_threads_per_threadgroup : 0;
}

uint32_t ZQVQ7TFamilyRenderPipeline::maxTotalThreadsPerObjectThreadgroup() const {
    return _impl.object_variant() ? _impl.object_variant()->max_threads : 0;
}

uint32_t ZQVQ7TFamilyRenderPipeline::maxTotalThreadsPerMeshThreadgroup() const {
    return _impl.mesh_variant() ? _impl.mesh_variant()->max_threads : 0;
}

uint32_t ZQVQ7TFamilyRenderPipeline::imageblockSampleLength() const {
    // The fragment stage's value wins; the tile stage is asked only when there is no fragment
    // stage. Zero means that the pipeline has neither.
    if (const FragmentProgramVariant* fragment = _impl.fragment_variant()) {
        return fragment->imageblockSampleBytes;
    }
    return _impl.tile_variant() ? _impl.tile_variant()->imageblockSampleBytes : 0;
}

uint64_t ZQVQ7TFamilyRenderPipeline::imageblockMemoryLengthForDimensions(NYQSize dimensions) const {
    // Each side is limited to 65535 and the product is taken in 64 bits, so it can't wrap around.
    const uint64_t pixels = uint64_t{saturate<uint16_t>(dimensions.width)} * saturate<uint16_t>(dimensions.height);
    // The result is limited to the largest 32-bit value, although the return type is wider. For 32
    // by 32 pixels, 8 bytes a sample and 4 samples, it is 1024 * 8 * 4 = 32768.
    return saturate<uint32_t>(pixels * imageblockSampleLength() * _impl.sample_count);
}

Ref<NYQFunctionHandle> ZQVQ7TFamilyRenderPipeline::functionHandleWithFunction(const NYQFunction* function,
                                                                              NYQRenderStages stage) const {
    return handleOf(function, _impl, stage);
}

Ref<NYQFunctionHandle> ZQVQ7TFamilyRenderPipeline::functionHandleWithBinaryFunction(const NYQ4BinaryFunction* function,
                                                                                    NYQRenderStages stage) const {
    return handleOf(ZQVQ7TFamilyBinaryFunction::functionOf(function), _impl, stage);
}

Ref<NYQFunctionHandle> ZQVQ7TFamilyRenderPipeline::functionHandleWithName(std::string_view name,
                                                                          NYQRenderStages stage) const {
    return handleOf(name, _impl, stage);
}

Ref<NYQVisibleFunctionTable> ZQVQ7TFamilyRenderPipeline::newVisibleFunctionTableWithDescriptor(
    const NYQVisibleFunctionTableDescriptor& descriptor, NYQRenderStages stage) {
    // Zero isn't a single stage, so it has to be handled before `renderStageOf`. It gives a table
    // for the compute stage. Intersection tables have no such case.
    if (stage == 0) {
        return _impl.function_tables->newVisibleTable(*this, descriptor, FunctionTableStage::Compute);
    }
    const std::optional<RenderStage> which = renderStageOf(stage);
    return which ? _impl.function_tables->newVisibleTable(*this, descriptor, functionTableStageOf(*which)) : nullptr;
}

Ref<NYQIntersectionFunctionTable> ZQVQ7TFamilyRenderPipeline::newIntersectionFunctionTableWithDescriptor(
    const NYQIntersectionFunctionTableDescriptor& descriptor, NYQRenderStages stage) {
    const std::optional<RenderStage> which = renderStageOf(stage);
    if (!which) {
        return nullptr;
    }
    // The table gets the intersection pipeline sets of the stage that was asked for, so a table
    // made for one stage isn't built from another stage's sets.
    return _impl.function_tables->newIntersectionTable(
        *this, descriptor, _impl.stage(*which).intersection_pipeline_sets, functionTableStageOf(*which));
}

uint64_t ZQVQ7TFamilyRenderPipeline::uniqueIdentifier() const {
    // Without support for indirect command buffers, the identifier is the host address of `_impl`.
    // That is unique only among pipelines that are alive at the same time, so it mustn't be kept
    // as a key after the pipeline is gone.
    return supportIndirectCommandBuffers() ? _impl.pipeline_state_gpu_address() : reinterpret_cast<uintptr_t>(&_impl);
}

uint32_t ZQVQ7TFamilyRenderPipeline::telemetryId(RenderStage stage) const {
    // Keeps the low 32 bits of the program's identifier. Zero stands for a missing stage.
    return _impl.variant(stage) ? static_cast<uint32_t>(_impl.variant(stage)->unique_id) : 0;
}

NYQData ZQVQ7TFamilyRenderPipeline::newShaderDebugInfo(NYQRenderStages stage) const {
    const LinkedStage* linked = stageWithBit(_impl, stage);
    // `stageWithBit` gives a stage only if it has a variant, so `stageVariant()` can be
    // dereferenced without another test.
    return linked ? binaryOf(*linked->stageVariant()).binary : nullptr;
}

NYQData ZQVQ7TFamilyRenderPipeline::reflectionData(NYQRenderStages stage) const {
    const std::optional<RenderStage> which = renderStageOf(stage);
    return which ? reflectionData_[*which] : nullptr;
}

Ref<NYQFunctionReflection> ZQVQ7TFamilyRenderPipeline::functionReflectionWithFunctionDescriptor(
    const NYQFunctionDescriptor& descriptor, NYQRenderStages stage) const {
    // One function's reflection is looked up in the data of its whole stage. That data is empty if
    // the mask isn't a single stage or if none was set.
    return newFunctionReflectionWithFunctionDescriptor(descriptor, reflectionData(stage));
}

}  // namespace ZQV
