/*
 * Rewrites NYQ4 pipeline descriptors as the older kind, and makes the functions they name on the
 * way. Each convert() fills in its own fields and sends its shader stages through convertStage(),
 * which sets the function, its linked functions and the linking limits. The stages share
 * firstError_, and errorSlot() withholds it once it is set, so the first recorded failure is the
 * one a caller sees. A descriptor comes back even after a failure, so error() has to be checked
 * afterwards. convertPipelineOptions() needs no converter and writes straight into an older
 * descriptor.
 */
#include "programs/factory/newer/zqva_descriptor_conversion.h"

#include "programs/factory/zqva_user_shader_factory.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"
#include "programs/pipelines/zqva_binary_function.h"

#include <nyxel/device.h>

namespace ZQV {
namespace {

using Conversion = Nyxel4To3ConversionUtility;

// Stores a switch by name with an empty value. The optional map is created only when a switch is
// wanted, so a descriptor without switches keeps it unset.
void addCompilerSwitch(NYQPipelineDescriptor& classic, const char* name, bool wanted) {
    if (auto& switches = classic.gpuCompilerSPIOptions; wanted) {
        (switches ? *switches : switches.emplace())[name] = std::monostate();
    }
}

// Names the wanted checks or, if there are none, adds the one switch that disables validation.
// With only enableTextureChecks set, the result is enable-texture-checks; with no check set, it is
// disable-shader-validation.
void addValidationSwitches(NYQPipelineDescriptor& classic, const NYQShaderValidationConfiguration& checks) {
    const std::pair<const char*, bool> switches[] = {
        {"enable-bounds-checking", checks.enableBoundsChecking},
        {"enable-threadgroup-memory-checks", checks.enableThreadgroupMemoryChecks},
        {"enable-texture-checks", checks.enableTextureChecks},
        {"enable-resource-usage-validation", checks.enableResourceUsageValidation},
        {"enable-stack-overflow", checks.enableStackOverflow},
    };
    bool any = false;
    for (const auto& [name, wanted] : switches) {
        addCompilerSwitch(classic, name, wanted);
        any |= wanted;
    }
    addCompilerSwitch(classic, "disable-shader-validation", !any);
}

// Unless blending is enabled, only the format, the blending state and the write mask are kept, and
// the other fields fall back to their defaults. So attachments that differ only in blend settings
// that are not in use convert to the same result.
NYQRenderPipelineColorAttachmentDescriptor classicAttachment(const NYQRenderPipelineColorAttachmentDescriptor& given) {
    if (given.blendingState == NYQBlendingState::Enabled) {
        return given;
    }
    return {.pixelFormat = given.pixelFormat, .blendingState = given.blendingState, .writeMask = given.writeMask};
}

// Gives the text for the error message in convertStage(). A specialised descriptor is named after
// the function that it specialises. For a plain descriptor named shade with a null library, the
// message reads "There is no function shade, as its library is null".
std::string nameOf(const NYQ4FunctionDescriptor& descriptor) {
    if (const auto* specialized = dynamic_cast<const NYQ4SpecializedFunctionDescriptor*>(&descriptor)) {
        return specialized->functionDescriptor ? nameOf(*specialized->functionDescriptor) : "";
    }
    if (const auto* stitched = dynamic_cast<const NYQ4StitchedFunctionDescriptor*>(&descriptor)) {
        return stitched->functionGraph.functionName;
    }
    const auto* plain = dynamic_cast<const NYQ4LibraryFunctionDescriptor*>(&descriptor);
    return plain ? plain->name + (plain->library ? "" : ", as its library is null") : "";
}

}  // namespace

// A null descriptor is allowed: the dynamic_casts then give null, sourceOf() returns an empty
// pair, and the result is null with no error set.
Ref<NYQFunction> Conversion::createFunction(const NYQ4FunctionDescriptor* descriptor) {
    if (const auto* specialized = dynamic_cast<const NYQ4SpecializedFunctionDescriptor*>(descriptor)) {
        return createSpecializedFunction(*specialized);
    }
    const auto [library, name] = sourceOf(descriptor);
    return library ? library->newFunctionWithName(name) : nullptr;
}

// This is more than a lookup: for a stitched function it builds the library, which can set
// firstError_. A specialised descriptor gives an empty pair, as a null one does, so specialising a
// specialised function yields null.
std::pair<Ref<NYQLibrary>, std::string> Conversion::sourceOf(const NYQ4FunctionDescriptor* descriptor) {
    if (const auto* plain = dynamic_cast<const NYQ4LibraryFunctionDescriptor*>(descriptor)) {
        return {plain->library, plain->name};
    }
    if (const auto* stitched = dynamic_cast<const NYQ4StitchedFunctionDescriptor*>(descriptor)) {
        return {createStitchedLibrary(*stitched), stitched->functionGraph.functionName};
    }
    return {};
}

Ref<NYQFunction> Conversion::createSpecializedFunction(const NYQ4SpecializedFunctionDescriptor& descriptor) {
    const auto [library, name] = sourceOf(descriptor.functionDescriptor.get());
    const NYQFunctionDescriptor classic{.name = name,
                                        .options = failOnMiss_ ? NYQFunctionDescriptor::kFailOnBinaryArchiveMiss : 0,
                                        .binaryArchives = archives_,
                                        .specializedName = descriptor.specializedName,
                                        .constantValues = descriptor.constantValues};
    return library ? library->newFunctionWithDescriptor(classic, destination_.get(), errorSlot()) : nullptr;
}

Ref<NYQLibrary> Conversion::createStitchedLibrary(const NYQ4StitchedFunctionDescriptor& descriptor) {
    NYQStitchedLibraryDescriptor classic{
        .functionGraphs = {descriptor.functionGraph},
        .binaryArchives = archives_,
        .options = failOnMiss_ ? NYQStitchedLibraryDescriptor::kFailOnBinaryArchiveMiss : 0};
    // The inputs may themselves be specialised or stitched, so this can recurse through
    // createFunction(). A null result is added too, which keeps the functions in step with their
    // descriptors.
    for (const NYQ4FunctionDescriptorRef& entry : descriptor.functionDescriptors) {
        classic.functions.push_back(createFunction(entry.get()));
    }
    // errorSlot() is called after the loop, so an error from one of the inputs is not overwritten
    // by an error from the library.
    return device_.newLibraryWithStitchedDescriptor(classic, destination_.get(), errorSlot());
}

NYQLinkedFunctions Conversion::createLinkedFunctions(const NYQ4StaticLinkingDescriptor& descriptor) {
    // Pairs each descriptor with the function made from it, so that the groups below can refer to
    // the same function objects instead of creating them again.
    std::vector<std::pair<NYQ4FunctionDescriptorRef, Ref<NYQFunction>>> made;
    const auto createAll = [&](const NYQ4FunctionDescriptors& entries, NYQLinkedFunctions::Functions& functions) {
        for (const NYQ4FunctionDescriptorRef& entry : entries) {
            made.emplace_back(entry, functions.emplace_back(createFunction(entry.get())));
        }
    };
    NYQLinkedFunctions linked;
    createAll(descriptor.functionDescriptors, linked.functions);
    createAll(descriptor.privateFunctionDescriptors, linked.privateFunctions);

    for (const auto& [name, members] : descriptor.groups) {
        NYQLinkedFunctions::Functions& group = linked.groups[name];
        for (const NYQ4FunctionDescriptorRef& member : members) {
            // A match by == is preferred to one that is merely equal. If the lists hold two equal
            // descriptors, a and then b, the group member b still gets the function of b. Only a
            // member without such a match takes the first entry that areEqual() accepts, and one
            // that matches nothing is left out of the group.
            auto found = std::ranges::find_if(made, [&](const auto& entry) { return entry.first == member; });
            if (found == made.end()) {
                found = std::ranges::find_if(made, [&](const auto& entry) { return areEqual(entry.first, member); });
            }
            if (found != made.end()) {
                group.push_back(found->second);
            }
        }
    }
    return linked;
}

// Fills in one stage through the references in ClassicStage, so that the same steps serve vertex,
// fragment, object, mesh, tile and compute functions, whose members have different names. A null
// function descriptor means that the stage is not used, and is not an error.
void Conversion::convertStage(ClassicStage classic, const NYQ4FunctionDescriptorRef& function,
                              const NYQ4StaticLinkingDescriptor& staticLinking, bool supportBinaryLinking,
                              const StageLinking& dynamicLinking) {
    classic.function = createFunction(function.get());
    // Report the missing function. Otherwise, an optional stage would be left out of the pipeline without an error.
    if (function && !classic.function && !firstError_) {
        // newFunctionWithName() takes no error argument, so a wrong name would otherwise go
        // unexplained. An error that is already recorded is kept.
        firstError_ = errorForRefusal("There is no function " + nameOf(*function));
    }
    classic.linkedFunctions = createLinkedFunctions(staticLinking);
    // This has to follow the assignment above, which replaces the whole structure and would drop
    // the binary functions.
    classic.linkedFunctions.binaryFunctions = getBinaryFunctions(dynamicLinking.binaryLinkedFunctions);
    classic.preloadedLibraries = dynamicLinking.preloadedLibraries;
    classic.maxCallStackDepth = dynamicLinking.maxCallStackDepth;
    classic.supportAddingBinaryFunctions = supportBinaryLinking;
}

void Conversion::convertCommon(NYQPipelineDescriptor& classic, const NYQ4PipelineDescriptor& descriptor) const {
    classic.label = descriptor.label;
    classic.binaryArchives = archives_;
}

void Conversion::convertIndirect(NYQPipelineDescriptor& classic,
                                 const NYQ4IndirectPipelineDescriptor& descriptor) const {
    convertCommon(classic, descriptor);
    classic.supportIndirectCommandBuffers = descriptor.supportIndirectCommandBuffers == NYQ4State::Enabled;
    classic.resourceIndex = descriptor.resourceIndex;
    classic.forceResourceIndex = descriptor.forceResourceIndex;
}

// Shared by compute and tile pipelines. The descriptor's type is a template parameter because both
// types have these members under the same names. The member for the function is named differently
// in each, so it is passed separately.
void Conversion::convertSingleStage(NYQSingleStagePipelineDescriptor& classic, Ref<NYQFunction>& classicFunction,
                                    const auto& descriptor, const NYQ4FunctionDescriptorRef& function,
                                    const StageLinking& linking) {
    classic.maxTotalThreadsPerThreadgroup = descriptor.maxTotalThreadsPerThreadgroup;
    classic.requiredThreadsPerThreadgroup = descriptor.requiredThreadsPerThreadgroup;
    convertStage({classicFunction, classic.linkedFunctions, classic.preloadedLibraries, classic.maxCallStackDepth,
                  classic.supportAddingBinaryFunctions},
                 function, descriptor.staticLinkingDescriptor, descriptor.supportBinaryLinking, linking);
}

// Holds what render and mesh pipelines share, including the fragment stage. It sets
// supportIndirectCommandBuffers through convertIndirect(), so a caller with another rule for that
// member must set it afterwards, as the render conversion does.
void Conversion::convertDrawState(NYQDrawPipelineDescriptor& classic, const NYQ4DrawPipelineDescriptor& descriptor,
                                  const RenderLinking& linking) {
    convertIndirect(classic, descriptor);
    classic.rasterSampleCount = descriptor.rasterSampleCount;
    classic.colorSampleCount = descriptor.colorSampleCount;
    classic.isAlphaToCoverageEnabled = descriptor.alphaToCoverageState == NYQ4State::Enabled;
    classic.isAlphaToOneEnabled = descriptor.alphaToOneState == NYQ4State::Enabled;
    classic.isRasterizationEnabled = descriptor.isRasterizationEnabled;
    classic.maxVertexAmplificationCount = descriptor.maxVertexAmplificationCount;
    // The output is not resized here, so classic.colorAttachments must have at least as many
    // entries as the input.
    std::ranges::transform(descriptor.colorAttachments, classic.colorAttachments.begin(), classicAttachment);
    classic.colorAttachmentMappingState = descriptor.colorAttachmentMappingState;
    // The depth and stencil formats are not read from the descriptor: all draw pipelines get the
    // same two constants.
    classic.depthAttachmentPixelFormat = kDepthFormatOfPass;
    classic.stencilAttachmentPixelFormat = kStencilFormatOfPass;
    convertStage({classic.fragmentFunction, classic.fragmentLinkedFunctions, classic.fragmentPreloadedLibraries,
                  classic.maxFragmentCallStackDepth, classic.supportAddingFragmentBinaryFunctions},
                 descriptor.fragmentFunctionDescriptor, descriptor.fragmentStaticLinkingDescriptor,
                 descriptor.supportFragmentBinaryLinking, linking.fragmentLinkingDescriptor);
}

NYQComputePipelineDescriptor Conversion::convert(const NYQ4ComputePipelineDescriptor& descriptor,
                                                 const StageLinking& linking) {
    NYQComputePipelineDescriptor classic;
    convertIndirect(classic, descriptor);
    classic.threadGroupSizeIsMultipleOfThreadExecutionWidth =
        descriptor.threadGroupSizeIsMultipleOfThreadExecutionWidth;
    convertSingleStage(classic, classic.computeFunction, descriptor, descriptor.computeFunctionDescriptor, linking);
    return classic;
}

NYQTileRenderPipelineDescriptor Conversion::convert(const NYQ4TileRenderPipelineDescriptor& descriptor,
                                                    const RenderLinking& linking) {
    NYQTileRenderPipelineDescriptor classic;
    // Tile pipelines take only the common part, so the members for indirect command buffers and
    // the resource index keep their defaults.
    convertCommon(classic, descriptor);
    classic.threadgroupSizeMatchesTileSize = descriptor.threadgroupSizeMatchesTileSize;
    classic.rasterSampleCount = descriptor.rasterSampleCount;
    classic.colorAttachments = descriptor.colorAttachments;
    convertSingleStage(classic, classic.tileFunction, descriptor, descriptor.tileFunctionDescriptor,
                       linking.tileLinkingDescriptor);
    return classic;
}

NYQRenderPipelineDescriptor Conversion::convert(const NYQ4RenderPipelineDescriptor& descriptor,
                                                const RenderLinking& linking) {
    NYQRenderPipelineDescriptor classic;
    classic.vertexDescriptor = descriptor.vertexDescriptor;
    classic.inputPrimitiveTopology = descriptor.inputPrimitiveTopology;
    // The vertex stage goes before convertDrawState(), so if both the vertex and the fragment
    // function are missing, error() reports the vertex function.
    convertStage({classic.vertexFunction, classic.vertexLinkedFunctions, classic.vertexPreloadedLibraries,
                  classic.maxVertexCallStackDepth, classic.supportAddingVertexBinaryFunctions},
                 descriptor.vertexFunctionDescriptor, descriptor.vertexStaticLinkingDescriptor,
                 descriptor.supportVertexBinaryLinking, linking.vertexLinkingDescriptor);
    convertDrawState(classic, descriptor, linking);
    // For render pipelines, any value with a nonzero low byte counts as Enabled, as existing applications may rely on
    // that. For mesh and compute pipelines, only Enabled itself counts.
    classic.supportIndirectCommandBuffers = static_cast<uint8_t>(descriptor.supportIndirectCommandBuffers) != 0;
    return classic;
}

NYQMeshRenderPipelineDescriptor Conversion::convert(const NYQ4MeshRenderPipelineDescriptor& descriptor,
                                                    const RenderLinking& linking) {
    NYQMeshRenderPipelineDescriptor classic;
    classic.payloadMemoryLength = descriptor.payloadMemoryLength;
    // A nonzero total is also given as a grid with one dimension: 512 becomes {512, 1, 1}. With 0,
    // the grid limit keeps its default instead of becoming a grid of zero width.
    if (descriptor.maxTotalThreadgroupsPerMeshGrid != 0) {
        classic.maxThreadgroupsPerMeshGrid = {descriptor.maxTotalThreadgroupsPerMeshGrid, 1, 1};
    }
    classic.maxTotalThreadgroupsPerMeshGrid = descriptor.maxTotalThreadgroupsPerMeshGrid;
    classic.maxTotalThreadsPerObjectThreadgroup = descriptor.maxTotalThreadsPerObjectThreadgroup;
    classic.maxTotalThreadsPerMeshThreadgroup = descriptor.maxTotalThreadsPerMeshThreadgroup;
    classic.requiredThreadsPerObjectThreadgroup = descriptor.requiredThreadsPerObjectThreadgroup;
    classic.requiredThreadsPerMeshThreadgroup = descriptor.requiredThreadsPerMeshThreadgroup;
    classic.objectThreadgroupSizeIsMultipleOfThreadExecutionWidth =
        descriptor.objectThreadgroupSizeIsMultipleOfThreadExecutionWidth;
    classic.meshThreadgroupSizeIsMultipleOfThreadExecutionWidth =
        descriptor.meshThreadgroupSizeIsMultipleOfThreadExecutionWidth;
    convertStage({classic.objectFunction, classic.objectLinkedFunctions, classic.objectPreloadedLibraries,
                  classic.maxObjectCallStackDepth, classic.supportAddingObjectBinaryFunctions},
                 descriptor.objectFunctionDescriptor, descriptor.objectStaticLinkingDescriptor,
                 descriptor.supportObjectBinaryLinking, linking.objectLinkingDescriptor);
    convertStage({classic.meshFunction, classic.meshLinkedFunctions, classic.meshPreloadedLibraries,
                  classic.maxMeshCallStackDepth, classic.supportAddingMeshBinaryFunctions},
                 descriptor.meshFunctionDescriptor, descriptor.meshStaticLinkingDescriptor,
                 descriptor.supportMeshBinaryLinking, linking.meshLinkingDescriptor);
    convertDrawState(classic, descriptor, linking);
    return classic;
}

template <class Descriptor>
NYQPipelineOptions convertPipelineOptions(const NYQ4PipelineOptions& options, Descriptor& classic) {
    using Option = NYQPipelineOption;
    const bool validates = options.shaderValidation == NYQShaderValidation::Enabled;
    addCompilerSwitch(classic, "enable-post-mesh-dump-instrumentation", options.enablePostMeshDump);
    addCompilerSwitch(classic, "enable-acceleration-structure-viewer-intersect-instrumentation",
                      options.enableAccelerationStructureViewerInstrumentation);
    // A configuration adds its switches even if validation is not enabled, but only the enabled
    // state sets kDebugInstrumentation below. Validation without a configuration uses a
    // default-constructed one.
    if (validates || options.shaderValidationConfig) {
        addValidationSwitches(classic, options.shaderValidationConfig.value_or(NYQShaderValidationConfiguration()));
    }
    // A value of 0 adds no entry, and tile pipelines do not get one for any value.
    if (options.maxNumRegisters != 0 && !std::is_same_v<Descriptor, NYQTileRenderPipelineDescriptor>) {
        classic.driverCompilerOptions["maxNumRegisters"] = int64_t{options.maxNumRegisters};
    }
    // Only render descriptors get the index, and it is 0 unless the dump is enabled, even if the
    // options hold another number. The if constexpr keeps the assignment out of the other
    // instantiations.
    if constexpr (std::is_same_v<Descriptor, NYQRenderPipelineDescriptor>) {
        classic.postVertexDumpBufferIndex = options.enablePostVertexDump ? options.postVertexDumpBufferIndex : 0;
    }
    classic.pluginData = options.pluginData;

    // Of the reflection bits, only these two pass through and others are dropped. The remaining
    // bits each come from a flag of their own.
    return (options.shaderReflection & (Option::kBindingInfo | Option::kBufferTypeInfo)) |
           (validates ? Option::kDebugInstrumentation : 0) |
           (options.enablePerformanceStatistics ? Option::kCompilerStatistics : 0) |
           (options.enablePostVertexDump ? Option::kPostVertexDump : 0) |
           (options.enablePostMeshDump ? Option::kPostMeshDump : 0) |
           (options.enableResourceUsageInstrumentation ? Option::kResourceUsage : 0) |
           (options.enableResourcePatchingInstrumentation ? Option::kResourcePatching : 0);
}

// The header only declares the template, so these instantiations are what other source files link
// against. Another descriptor type needs its own line here.
template NYQPipelineOptions convertPipelineOptions(const NYQ4PipelineOptions&, NYQComputePipelineDescriptor&);
template NYQPipelineOptions convertPipelineOptions(const NYQ4PipelineOptions&, NYQRenderPipelineDescriptor&);
template NYQPipelineOptions convertPipelineOptions(const NYQ4PipelineOptions&, NYQMeshRenderPipelineDescriptor&);
template NYQPipelineOptions convertPipelineOptions(const NYQ4PipelineOptions&, NYQTileRenderPipelineDescriptor&);

}  // namespace ZQV
