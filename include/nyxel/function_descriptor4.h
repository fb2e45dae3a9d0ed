// How the NYQ4 interface refers to functions. Descriptors can be nested and shared, so they are immutable.
#pragma once

#include <nyxel/binary_function.h>

#include <memory>

namespace nyxel {

struct NYQ4FunctionDescriptor {
    virtual ~NYQ4FunctionDescriptor() = default;
    virtual bool isEqual(const NYQ4FunctionDescriptor& other) const { return this == &other; }
};
using NYQ4FunctionDescriptorRef = std::shared_ptr<const NYQ4FunctionDescriptor>;
using NYQ4FunctionDescriptors = std::vector<NYQ4FunctionDescriptorRef>;

inline bool areEqual(const NYQ4FunctionDescriptorRef& left, const NYQ4FunctionDescriptorRef& right) {
    return left == right || (left && right && left->isEqual(*right));
}

struct NYQ4LibraryFunctionDescriptor final : NYQ4FunctionDescriptor {
    NYQ4LibraryFunctionDescriptor(Ref<NYQLibrary> itsLibrary, std::string itsName)
        : library(std::move(itsLibrary)), name(std::move(itsName)) {}

    bool isEqual(const NYQ4FunctionDescriptor& any) const override;

    Ref<NYQLibrary> library;
    std::string name;
};

struct NYQ4SpecializedFunctionDescriptor final : NYQ4FunctionDescriptor {
    bool isEqual(const NYQ4FunctionDescriptor& any) const override;

    NYQ4FunctionDescriptorRef functionDescriptor{};  ///< Describes a library function or a stitched function.
    std::string specializedName{};
    NYQFunctionConstantValues constantValues{};
};

struct NYQ4StitchedFunctionDescriptor final : NYQ4FunctionDescriptor {
    bool isEqual(const NYQ4FunctionDescriptor& any) const override;

    NYQFunctionStitchingGraph functionGraph{};
    NYQ4FunctionDescriptors functionDescriptors{};
};

/// The functions that are compiled together with a stage.
struct NYQ4StaticLinkingDescriptor {
    NYQ4FunctionDescriptors functionDescriptors{};
    NYQ4FunctionDescriptors privateFunctionDescriptors{};
    /// Named groups of functions, for the compiler. A function in a group is ignored unless `functionDescriptors` or
    /// `privateFunctionDescriptors` contains it, too.
    std::map<std::string, NYQ4FunctionDescriptors> groups{};
};

/// The compiled code that a stage is linked against.
struct NYQ4PipelineStageDynamicLinkingDescriptor {
    uint64_t maxCallStackDepth = 1;
    std::vector<Ref<NYQ4BinaryFunction>> binaryLinkedFunctions{};
    std::vector<Ref<NYQDynamicLibrary>> preloadedLibraries{};
};

struct NYQ4RenderPipelineDynamicLinkingDescriptor {
    NYQ4PipelineStageDynamicLinkingDescriptor vertexLinkingDescriptor{};
    NYQ4PipelineStageDynamicLinkingDescriptor fragmentLinkingDescriptor{};
    NYQ4PipelineStageDynamicLinkingDescriptor tileLinkingDescriptor{};
    NYQ4PipelineStageDynamicLinkingDescriptor objectLinkingDescriptor{};
    NYQ4PipelineStageDynamicLinkingDescriptor meshLinkingDescriptor{};
};

}  // namespace nyxel
