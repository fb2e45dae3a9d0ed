/*
 * Builds tile pipelines from a single program stage. TileCreation supplies the steps that are
 * particular to tiles: it prepares the stage, asks the factory for a variant that matches the key
 * from makeTileKey, and turns that variant into a pipeline object. The two factory methods at the
 * end pass this class to shared templates, one to create pipelines and one to add functions to an
 * archive. Failures travel as an error in the result, without a pipeline.
 */
#include "programs/factory/render/zqva_tile_shader_factory.h"

#include "device/zqvs_device.h"
#include "programs/factory/render/zqvs_fragment_keys.h"
#include "programs/factory/zqvs_compile_statistics.h"
#include "programs/factory/zqvs_pipeline_creation.h"
#include "programs/pipelines/render/zqva_render_pipeline.h"

namespace ZQV {
namespace {

using Option = NYQPipelineOption;

class TileCreation : public SingleStageCreation<NYQTileRenderPipelineDescriptor> {
public:
    using SingleStageCreation::SingleStageCreation;

    Ref<NYQError> prepare() { return prepareStage(descriptor_.tileStage(), &Holder::_tile); }

    // `program_` is dereferenced without a test, so the creation must have its program by now. The
    // callbacks hold a bare `this`, so this object has to live for as long as the factory can call
    // them.
    void createVariants(UserShaderFactory::VariantHandler done) {
        // The pipeline script is passed as a function, so it is built only if the factory asks for
        // it.
        StageRequest stage{
            .traits = kTileStage,
            .program = *program_,
            .key = std::make_shared<TileProgramKey>(makeTileKey(factory_, descriptor_, libraries_, request_.options)),
            .descriptor = descriptor_,
            .stage = descriptor_.tileStage(),
            .pipelineScript = [this] { return newPipelineScript(descriptor_); },
            .buildVariant = [this](const auto& reply, const auto& options) { return buildVariant(reply, options); },
            .libraries = libraries_,
        };
        factory_.resolveVariant(std::move(stage), request_, std::move(done));
    }

    RenderPipelineResult constructPipeline(const VariantResult& compiled) {
        // No variant means that compilation failed, and the compiler's message and error code are
        // passed on.
        if (!compiled.variant) {
            return failure(compiled.message, compiled.error);
        }
        const auto object = ZQVQ7TFamilyTileRenderPipeline::initWithDeviceAndTileDesc(device_, descriptor_);
        RenderPipeline& pipeline = object->_impl;
        // Saturated because the descriptor's depth can be wider than 32 bits: a depth of
        // 4294967296 becomes 4294967295, where truncation would give 0.
        pipeline.setTileVariant(compiled.as<TileProgramVariant>(), saturate<uint32_t>(descriptor_.maxCallStackDepth));
        if (std::string message;
            !pipeline.loadStage(device_, RenderStage::Tile, descriptor_.tileStage(), libraries_, &filter_, &message)) {
            return failure(message);
        }
        // Checked on the loaded stage and before finalize. On this and the earlier failures,
        // returning drops the Ref and with it the unfinished pipeline.
        if (pipeline.stage(RenderStage::Tile).exceedsStackLimit()) {
            return failure(kTileStage.stackMessage);
        }
        pipeline.finalize(device_, descriptor_);

        RenderPipelineResult result{.pipeline = object};
        if (compiled.statistics && request_.has(Option::kCompilePerformanceStatistics)) {
            recordSingleStageStatistics(compiled.statistics, request_.asynchronous, startTime_);
        }
        // With options of 0 there is no reflection, even if the request wants it. The object's own
        // reflection data is then not set either, as reflect() does both.
        if (request_.options != 0 && request_.wantsReflection) {
            result.reflection = reflect(*object, compiled);
        }
        // Needs both the data in the variant and the option in this request. The libraries are
        // listed only if reflection is wanted, and otherwise the list is empty.
        if (const NYQData& data = compiled.variant->debugInstrumentationData;
            data && request_.has(Option::kDebugInstrumentation)) {
            object->setDebugInstrumentationData(
                NYQRenderStageTile, makeRef<NYQDebugInstrumentationData>(
                                        data, request_.wantsReflection ? linkedLibraries() : DynamicLibraryList()));
        }
        return result;
    }

private:
    // Loading and stack failures have no compiler error code, so they use the default and rely on
    // the message. An empty message is replaced by a general one.
    static RenderPipelineResult failure(const std::string& message,
                                        NYQCompilerError error = NYQCompilerError::NoError) {
        return {.error = errorForCompilerError(
                    error, message.empty() ? "Internal error during tile pipeline creation" : message)};
    }

    BuiltVariant buildVariant(const ZQKDeserializedReply& reply, const VariantOptions& options) const {
        auto variant =
            std::make_unique<TileProgramVariant>(device_, reply, options, descriptor_.maxTotalThreadsPerThreadgroup);
        // Read before the call below, which moves `variant` away. Within one call, the order of
        // the two arguments would be unspecified.
        const UsageWords usage = usageOf({{Usage::SimdgroupMatrix, variant->telemetry_flag}});
        return factory_.acceptVariant(kTileStage, std::move(variant), false, usage);
    }

    DynamicLibraryList linkedLibraries() const { return filter_.newFilteredLinkedDynamicLibraries(libraries_); }

    Ref<NYQRenderPipelineReflection> reflect(ZQVQ7TFamilyRenderPipeline& object, const VariantResult& compiled) const {
        const NYQData data = program_->reflections.getReflectionData(compiled.reflectionKey);
        // Missing data isn't a failure: the pipeline is still returned, with a null reflection.
        if (!data) {
            return nullptr;
        }
        auto reflection = makeRef<NYQRenderPipelineReflection>();
        reflection->tile = {data, linkedLibraries()};
        reflection->tileFunctionType = descriptor_.tileFunction->functionType();
        describeSingleStage(*reflection, request_.options, *compiled.variant, "TileBufferPrefetch",
                            compiled.statistics);
        object.setReflectionData(RenderStage::Tile, data);
        return reflection;
    }

    // loadStage gets a pointer to this filter, and linkedLibraries() reads it, so call
    // linkedLibraries() only after the stage is loaded.
    DynamicLoader::DynamicLibraryFilter filter_;
};

}  // namespace

void UserTileShaderFactory::createTileRenderPipeline_impl(const NYQTileRenderPipelineDescriptor& descriptor,
                                                          PipelineRequest request, RenderPipelineHandler done) const {
    createPipeline<TileCreation>(*this, descriptor, std::move(request), std::move(done));
}

// Shares TileCreation with pipeline creation, so both take their keys from the same makeTileKey
// call. The options are part of that key.
Ref<NYQError> UserTileShaderFactory::addTileRenderPipelineFunctions(const NYQTileRenderPipelineDescriptor& descriptor,
                                                                    NYQPipelineOptions options,
                                                                    Ref<NYQBinaryArchive> archive) const {
    return addSingleStageFunction<TileCreation>(*this, descriptor, options, std::move(archive));
}

}  // namespace ZQV
