#include "platform/nyxel/pipeline_descriptor.h"

#include "platform/nyxel/pipeline_script.h"

#include <algorithm>

namespace nyxel {
namespace {

using Type = NYQFunctionType;

struct StageRule {
    NYQStageView stage;
    const char* functionName;
    bool required;
    std::initializer_list<Type> types;
};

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

NYQRefusal validateStages(std::initializer_list<StageRule> rules) {
    for (const auto& [stage, functionName, required, types] : rules) {
        const std::string name = functionName;
        if (!stage.function && required) {
            return name + " must not be nil";
        }
        if (stage.function && std::ranges::count(types, stage.function->functionType()) == 0) {
            return name + " has the wrong function type";
        }
        if (!isWellFormed(stage)) {
            return "a function, library or resource index that " + name + " links against is missing";
        }
    }
    return std::nullopt;
}

NYQRefusal validateMeshAndFragment(const NYQDrawPipelineDescriptor& descriptor, bool needsMesh) {
    return validateStages({
        {descriptor.objectStage(), "objectFunction", false, {Type::Object}},
        {descriptor.meshStage(), "meshFunction", needsMesh || descriptor.objectFunction, {Type::Mesh}},
        {descriptor.fragmentStage(), "fragmentFunction", false, {Type::Fragment}},
    });
}

}  // namespace

NYQRefusal validateDescriptor(const NYQComputePipelineDescriptor& descriptor) {
    return validateStages({{descriptor.computeStage(), "computeFunction", true, {Type::Kernel}}});
}

NYQRefusal validateDescriptor(const NYQRenderPipelineDescriptor& descriptor) {
    const NYQRefusal refusal =
        validateStages({{descriptor.vertexStage(), "vertexFunction", !descriptor.meshFunction, {Type::Vertex}}});
    return refusal ? refusal : validateMeshAndFragment(descriptor, false);
}

NYQRefusal validateDescriptor(const NYQMeshRenderPipelineDescriptor& descriptor) {
    return validateMeshAndFragment(descriptor, true);
}

NYQRefusal validateDescriptor(const NYQTileRenderPipelineDescriptor& descriptor) {
    return validateStages({{descriptor.tileStage(), "tileFunction", true, {Type::Kernel, Type::Fragment}}});
}

NYQData newSerializedComputeData(const NYQComputePipelineDescriptor& descriptor) {
    return descriptor.stageInputDescriptor ? newPipelineScript(descriptor) : nullptr;
}

NYQData newSerializedVertexData(const NYQRenderPipelineDescriptor& descriptor) {
    const bool fetches = descriptor.vertexDescriptor || descriptor.tessellationControlPointIndexType != 0;
    return fetches ? newPipelineScript(descriptor) : nullptr;
}

}  // namespace nyxel
