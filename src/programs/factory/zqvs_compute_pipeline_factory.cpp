// Creates compute pipelines: derives a key from the descriptor, gets the key's variant, and links the pipeline.

#include "device/zqvs_device.h"
#include "programs/driver/zqvs_divide_table.h"
#include "programs/factory/zqva_common_shader_factory.h"
#include "programs/factory/zqvs_compile_statistics.h"
#include "programs/factory/zqvs_pipeline_creation.h"
#include "programs/pipelines/zqva_compute_pipeline.h"
#include "support/zqva_trace_event.h"

namespace ZQV {
namespace {

using Option = NYQPipelineOption;

constexpr char kInternalCreationError[] = "Internal error during compute pipeline creation";
constexpr char kPrefetchKey[] = "ComputeBufferPrefetch";

// Combines figures from two places: the stack size belongs to the pipeline, the rest to its
// variant. Entry i of the variant's flags goes to bit kFirstKernelUsageBit + i, so entries 0 and 2
// set the first and the third of the kernel usage bits. The order of those entries must match the
// order of the bits.
uint64_t reflectionFlagsOf(const ComputePipeline& pipeline) {
    using Reflection = NYQComputePipelineReflection;
    const ComputeProgramVariant& variant = pipeline.variant();
    uint64_t flags = (pipeline.stackBytes() != 0 ? Reflection::kSpills : 0) |
                     (variant.invariantSpillBytes != 0 ? Reflection::kConstantCalculationSpills : 0);
    for (unsigned i = 0; i < variant.reflectionFlags.size(); ++i) {
        flags |= variant.reflectionFlags[i] ? bit(Reflection::kFirstKernelUsageBit + i) : 0;
    }
    return flags;
}

// One creation of a compute pipeline. createVariants() asks for the variant that fits the key, and
// constructPipeline() links the variant that comes back into a pipeline object. Both use the
// program and libraries held by the base class, so the stage has to be prepared before them.
class ComputeCreation : public SingleStageCreation<NYQComputePipelineDescriptor> {
public:
    using SingleStageCreation::SingleStageCreation;

    Ref<NYQError> prepare() { return prepareStage(descriptor_.computeStage(), &Holder::_compute); }

    // Describes the stage and leaves it to the factory to find or build the variant. The script
    // and build callbacks capture `this`, so this object must stay alive for as long as they may
    // be called.
    void createVariants(UserShaderFactory::VariantHandler done) {
        StageRequest stage{
            .traits = kComputeStage,
            .program = *program_,
            .key = makeKey(),
            .descriptor = descriptor_,
            .stage = descriptor_.computeStage(),
            .pipelineScript = [this] { return newPipelineScript(descriptor_); },
            .buildVariant = [this](const auto& reply, auto options) { return buildVariant(reply, std::move(options)); },
            .libraries = libraries_,
            .frameworkData = computeData_,
        };
        factory_.resolveVariant(std::move(stage), request_, std::move(done));
    }

    // Takes the pipeline from link() through finalize() to the optional extras. A refusal by
    // link() returns early, so a pipeline that could not be linked is not finalized and gets no
    // reflection.
    ComputePipelineResult constructPipeline(const VariantResult& compiled) {
        if (!compiled.variant) {
            return failure(compiled.error, compiled.message);
        }
        auto object = holdingDevice(
            makeRef<ZQVQ7TFamilyComputePipeline>(device_, descriptor_, compiled.as<ComputeProgramVariant>()));
        ComputePipeline& pipeline = object->_impl;
        // The compile itself succeeded here, so the compiler error is NoError and the message
        // carries the reason. If link() gives an empty message, failure() puts in the internal
        // creation error.
        if (const auto refusal = link(pipeline)) {
            return failure(NYQCompilerError::NoError, *refusal);
        }
        finalize(pipeline);
        if (!descriptor_.label.empty() && signpostEnabled(kShaderTimelineLog)) {
            object->emitLabelSignpost();
        }

        ComputePipelineResult result{.pipeline = object};
        if (request_.options != 0) {
            // The variant's figures go in before the dictionary is handed to the framework's
            // statistics. reflect() later passes on the same dictionary, so the figures show up
            // there too.
            if (compiled.statistics && request_.has(Option::kCompilePerformanceStatistics)) {
                addVariantFigures(*compiled.statistics, *compiled.variant);
                recordSingleStageStatistics(compiled.statistics, request_.asynchronous, startTime_);
            }
            // The reflection stays null if it isn't wanted or if the program has no data for it.
            // Neither case makes the creation fail.
            result.reflection = request_.wantsReflection ? reflect(*object, compiled) : nullptr;
            attachDebugInstrumentation(*object);
        }
        return result;
    }

private:
    static ComputePipelineResult failure(NYQCompilerError error, const std::string& message) {
        return {.error = errorForCompilerError(error, message.empty() ? kInternalCreationError : message)};
    }

    // Collects what determines the generated code: the descriptor, the linked libraries, the
    // request's options and some options of the device. A new setting that changes the code must
    // be put in the key as well, or pipelines that differ in it would share one variant.
    std::shared_ptr<ComputeProgramKey> makeKey() const {
        const NYQCompilerOptions& compilerOptions = descriptor_.driverCompilerOptions;
        auto key = std::make_shared<ComputeProgramKey>(computeData_, descriptor_.linkedFunctions, libraries_);
        key->supportIndirectCommandBuffers = descriptor_.supportIndirectCommandBuffers;
        factory_.fillStageKey(*key, descriptor_, descriptor_.computeStage(), compilerOptions, request_.options);

        // A reference into the key, so the assignments below change the key itself.
        _ZQKComputeContextStateZQP& state = key->cs;
        state.maxTotalThreadsPerThreadgroup = descriptor_.maxTotalThreadsPerThreadgroup;
        state.customBorderColor = descriptor_.needsCustomBorderColorSamplers;
        state.supportComputeSplitDispatch = device_.options.has(DeviceOption::computeSplitDispatch);
        state.enableConservativeLMFencing = device_.options.has(DeviceOption::simdBarrier);
        state.enableRTZFloatCastWA = device_.options.has(DeviceOption::rtzFloatCastWA);
        state.debugTraceBufferEnabled = request_.has(Option::kDebugTraceBuffer);
        state.disableLicm = driverCompilerOption(compilerOptions, "zqv_disable_licm") != 0;
        return key;
    }

    // Makes the variant from the compiler's reply. Code that divides through the table needs the
    // device's divide buffer, so that is created on demand here, and a failure to do so is
    // reported as lack of memory and not as a compile error.
    BuiltVariant buildVariant(const ZQKDeserializedReply& reply, VariantOptions options) const {
        options.label = descriptor_.label;
        auto variant = std::make_unique<ComputeProgramVariant>(device_, reply, options);
        variant->readImageblockProperties(reply);
        if (variant->usesFastIntegerDivide() && !createFastIntegerDivideBufferIfNeeded(device_)) {
            return BuiltVariant::withoutMemory();
        }
        // Has to be read before the next statement, which moves `variant` away.
        const UsageWords usage = usageOf(
            {{Usage::SimdgroupMatrix, variant->telemetry_flag}, {Usage::RenderImageWrite, variant->writesTextures()}});
        return factory_.acceptVariant(kComputeStage, std::move(variant), options.supportIndirectCommandBuffers, usage);
    }

    /// Links the pipeline. On failure, returns a message, which may be empty.
    std::optional<std::string> link(ComputePipeline& pipeline) const {
        std::string message;
        // The checks run in order, and the first that fails decides the message. An empty string
        // is a refusal too; only nullopt means that the pipeline was linked.
        if (!pipeline.link(device_, descriptor_.computeStage(), libraries_,
                           {.useIndirectHeaps = descriptor_.supportIndirectCommandBuffers, .error = &message})) {
            return message;
        }
        if (auto refusal = pipeline.limitThreads()) {
            return refusal;
        }
        if (pipeline.exceedsStackLimit()) {
            return "Compute pipeline exceeds available stack space";
        }
        // Saturating keeps an index that is too large from wrapping round to a small one: 2^32
        // becomes 4294967295, not 0.
        if (!pipeline.reserveResourceIndex(device_, saturate<uint32_t>(descriptor_.resourceIndex))) {
            return "";
        }
        return std::nullopt;
    }

    // Expects a pipeline that link() has accepted. The traversal limit goes into the loader's
    // state ahead of pipeline.finalize(), and the state for indirect execution is created after
    // it, for descriptors that support indirect command buffers.
    void finalize(ComputePipeline& pipeline) const {
        DynamicLoader::RuntimeState& state = pipeline.loader_runtime_state;
        limitTraversalDepth(state.ray_payload_size_align, descriptor_.maxAccelerationStructureTraversalDepth);
        pipeline.finalize(device_);
        if (descriptor_.supportIndirectCommandBuffers) {
            pipeline.createExecuteIndirectState(device_);
        }
        // This usage depends on the loader state of the pipeline, so it is merged for each
        // pipeline here. The usage in buildVariant() depends on the variant alone.
        UsageWords usage;
        usage.set(Usage::IntersectionFunctionBuffer, state.ray_ifb_payload_variants != 0);
        device_.telemetry.merge(usage);
    }

    // Looks the data up by the key that came with the variant, and returns null if there is none.
    // The pipeline object is given the same data that the reflection is built from.
    Ref<NYQComputePipelineReflection> reflect(ZQVQ7TFamilyComputePipeline& object,
                                              const VariantResult& compiled) const {
        const NYQData data = program_->reflections.getReflectionData(compiled.reflectionKey);
        if (!data) {
            return nullptr;
        }
        auto reflection = makeRef<NYQComputePipelineReflection>();
        reflection->compute = {data, libraries_};
        reflection->serializedStageInputDescriptor = computeData_;
        reflection->flags = reflectionFlagsOf(object._impl);
        describeSingleStage(*reflection, request_.options, *compiled.variant, kPrefetchKey, compiled.statistics);
        object.setReflectionData(data);
        return reflection;
    }

    void attachDebugInstrumentation(ZQVQ7TFamilyComputePipeline& object) const {
        const NYQData& data = object._impl.variant().debugInstrumentationData;
        // The libraries go along only if the caller also wants reflection; otherwise the list is
        // empty.
        if (data && request_.has(Option::kDebugInstrumentation)) {
            object.setDebugInstrumentationData(makeRef<NYQDebugInstrumentationData>(
                data, request_.wantsReflection ? libraries_ : DynamicLibraryList()));
        }
    }

    // Initialized after the base class, so `descriptor_` is ready by then. The key, the compile
    // request and the reflection all use this one serialized form.
    const NYQData computeData_ = newSerializedComputeData(descriptor_);
};

}  // namespace

void UserCommonShaderFactory::createComputePipeline_impl(const NYQComputePipelineDescriptor& descriptor,
                                                         PipelineRequest request,
                                                         std::function<void(ComputePipelineResult)> done) const {
    createPipeline<ComputeCreation>(*this, descriptor, std::move(request), std::move(done));
}

// Works with the same creation class as createComputePipeline_impl(), so a change to that class
// has to suit both.
Ref<NYQError> UserCommonShaderFactory::addComputePipelineFunctions(const NYQComputePipelineDescriptor& descriptor,
                                                                   NYQPipelineOptions options,
                                                                   Ref<NYQBinaryArchive> archive) const {
    return addSingleStageFunction<ComputeCreation>(*this, descriptor, options, std::move(archive));
}

}  // namespace ZQV
