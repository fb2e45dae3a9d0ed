/*
 * Decides whether a pipeline can be made from a descriptor on a given device, and serialises how
 * compute and vertex stages fetch their inputs. Each validateDescriptor() overload states its
 * stages as StageRule entries, which validateStages() checks in order until one is refused. Render
 * and mesh pipelines share the checks of sample counts and of object, mesh and fragment stages.
 * The first refusal found is returned as text, and an empty result means that the descriptor is
 * valid.
 */
#include "platform/nyxel/pipeline_descriptor.h"

#include "platform/nyxel/pipeline_script.h"

#include <nyxel/device.h>

#include <algorithm>

namespace nyxel {
namespace {

using Type = NYQFunctionType;

// What one stage of a pipeline must fulfil. The rule does not own the array behind `types`, so it
// must not outlive the call of validateStages() for which it is written.
struct StageRule {
    NYQStageView stage;
    const char* functionName;
    bool required;
    std::initializer_list<Type> types;
};

// Resource indices are optional, but if there are some, each function needs one: three functions
// with two indices are refused, and so are indices without functions.
bool isWellFormed(const NYQLinkedFunctions::Functions& functions, const std::vector<uint64_t>& resourceIndices) {
    return std::ranges::none_of(functions, [](const auto& function) { return !function; }) &&
           (resourceIndices.empty() || resourceIndices.size() == functions.size());
}

bool isWellFormed(const NYQStageView& stage) {
    const NYQLinkedFunctions& linked = stage.linkedFunctions;
    return isWellFormed(linked.functions, linked.functionResourceIndices) &&
           isWellFormed(linked.privateFunctions, linked.privateFunctionResourceIndices) &&
           isWellFormed(linked.binaryFunctions, linked.binaryFunctionResourceIndices) &&
           std::ranges::none_of(stage.preloadedLibraries, [](const auto& library) { return !library; });
}

// Dereferences each object without a null check, so isWellFormed() must have accepted the stage
// before.
bool areAllOf(const NYQDevice& device, const auto& objects) {
    return std::ranges::all_of(objects, [&](const auto& object) { return object->device() == &device; });
}

bool isAllOf(const NYQDevice& device, const NYQStageView& stage) {
    const NYQLinkedFunctions& linked = stage.linkedFunctions;
    return (!stage.function || stage.function->device() == &device) && areAllOf(device, linked.functions) &&
           areAllOf(device, linked.privateFunctions) && areAllOf(device, linked.binaryFunctions) &&
           areAllOf(device, stage.preloadedLibraries);
}

// Also checks what an optional stage links against when the stage itself has no function.
NYQRefusal validateStages(const NYQDevice& device, std::initializer_list<StageRule> rules) {
    for (const auto& [stage, functionName, required, types] : rules) {
        if (!stage.function && required) {
            return std::string(functionName) + " must not be nil";
        }
        // An absent optional function has no type to compare. A stage may accept several types, as
        // the tile stage does with kernel and fragment functions.
        if (stage.function && std::ranges::count(types, stage.function->functionType()) == 0) {
            return std::string(functionName) + " has the wrong function type";
        }
        if (!isWellFormed(stage)) {
            return "a function, library or resource index that " + std::string(functionName) +
                   " links against is missing";
        }
        // This must follow isWellFormed(), because it asks each linked function and library for
        // its device and would dereference null pointers otherwise.
        if (!isAllOf(device, stage)) {
            return std::string(functionName) +
                   ", or a function or library that it links against, belongs to another device";
        }
    }
    return std::nullopt;
}

/// A sample count of 0 lets the driver choose.
NYQRefusal validateSampleCounts(const auto& descriptor, const NYQDevice& device) {
    for (const uint32_t count : {descriptor.rasterSampleCount, descriptor.colorSampleCount}) {
        if (count != 0 && !device.supportsSampleCount(count)) {
            return "the device does not support " + std::to_string(count) + " samples";
        }
    }
    return std::nullopt;
}

// An object function makes the mesh function mandatory even if `needsMesh` is false, so a render
// descriptor with an object function alone is refused over "meshFunction".
NYQRefusal validateMeshAndFragment(const NYQDrawPipelineDescriptor& descriptor, const NYQDevice& device,
                                   bool needsMesh) {
    if (NYQRefusal refusal = validateSampleCounts(descriptor, device)) {
        return refusal;
    }
    return validateStages(
        device, {
                    {descriptor.objectStage(), "objectFunction", false, {Type::Object}},
                    {descriptor.meshStage(), "meshFunction", needsMesh || descriptor.objectFunction, {Type::Mesh}},
                    {descriptor.fragmentStage(), "fragmentFunction", false, {Type::Fragment}},
                });
}

}  // namespace

NYQRefusal validateDescriptor(const NYQComputePipelineDescriptor& descriptor, const NYQDevice& device) {
    return validateStages(device, {{descriptor.computeStage(), "computeFunction", true, {Type::Kernel}}});
}

// The vertex function may be absent only if there is a mesh function. With neither, the refusal
// names "vertexFunction", which is why the mesh stage need not be mandatory in the second check.
NYQRefusal validateDescriptor(const NYQRenderPipelineDescriptor& descriptor, const NYQDevice& device) {
    const NYQRefusal refusal = validateStages(
        device, {{descriptor.vertexStage(), "vertexFunction", !descriptor.meshFunction, {Type::Vertex}}});
    return refusal ? refusal : validateMeshAndFragment(descriptor, device, false);
}

NYQRefusal validateDescriptor(const NYQMeshRenderPipelineDescriptor& descriptor, const NYQDevice& device) {
    return validateMeshAndFragment(descriptor, device, true);
}

NYQRefusal validateDescriptor(const NYQTileRenderPipelineDescriptor& descriptor, const NYQDevice& device) {
    if (NYQRefusal refusal = validateSampleCounts(descriptor, device)) {
        return refusal;
    }
    return validateStages(device, {{descriptor.tileStage(), "tileFunction", true, {Type::Kernel, Type::Fragment}}});
}

// newPipelineScript() gives a script even without a stage-input descriptor, so it is this test
// that makes the result null.
NYQData newSerializedComputeData(const NYQComputePipelineDescriptor& descriptor) {
    return descriptor.stageInputDescriptor ? newPipelineScript(descriptor) : nullptr;
}

NYQData newSerializedVertexData(const NYQRenderPipelineDescriptor& descriptor) {
    // Control-point indices count as a fetch of their own: an index type other than 0 gives data
    // even without a vertex descriptor.
    const bool fetches = descriptor.vertexDescriptor || descriptor.tessellationControlPointIndexType != 0;
    return fetches ? newPipelineScript(descriptor) : nullptr;
}

}  // namespace nyxel
