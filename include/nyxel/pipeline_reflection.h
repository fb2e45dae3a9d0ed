// What the driver can report about a pipeline that it creates: the functions' interfaces, and data for debuggers.
#pragma once

#include <nyxel/library.h>
#include <nyxel/statistics.h>

#include <array>

namespace nyxel {

struct NYQStageReflection {
    NYQData data{};  ///< The stage's serialized reflection. Null if the pipeline lacks the stage.
    std::vector<Ref<NYQDynamicLibrary>> dynamicLibraries{};
};

/// A sampler that a function declares in its source.
struct NYQConstantSamplerReflection {
    std::array<uint64_t, 2> descriptorBitmask{};
    uint64_t uniqueIdentifier = 0;
};

class NYQPipelineReflection : public NYQObject {
public:
    NYQPipelineOptions options = 0;
    uint64_t flags = 0;
    /// Null unless `options` include NYQPipelineOption::kCompilerStatistics.
    Ref<NYQStatistics> performanceStatistics;
    /// Empty unless `options` include NYQPipelineOption::kDebugTraceBuffer.
    std::vector<NYQConstantSamplerReflection> constantSamplers;
};

class NYQComputePipelineReflection final : public NYQPipelineReflection {
public:
    static constexpr uint64_t kSpills = 1 << 0;
    /// The first of three bits in `flags` that the driver copies from the compiler without knowing their meaning.
    static constexpr unsigned kFirstKernelUsageBit = 1;
    static constexpr uint64_t kConstantCalculationSpills = 1 << 4;

    NYQStageReflection compute;
    NYQData serializedStageInputDescriptor;
};

class NYQRenderPipelineReflection final : public NYQPipelineReflection {
public:
    /// Bits of `flags`. `1 << 6` says that the fragment function affects the depth test, and `1 << 2` that it writes
    /// depth. Only the compiler knows the meaning of `1 << 0` and `1 << 1`.
    static constexpr std::array<uint64_t, 4> kFragmentUsages{1 << 0, 1 << 6, 1 << 1, 1 << 2};
    static constexpr uint64_t kGeometrySpills = 1 << 3;  ///< The vertex or the mesh function spills registers.
    static constexpr uint64_t kFragmentSpills = 1 << 4;
    static constexpr uint64_t kMayReadRenderTargets = 1 << 5;
    static constexpr uint64_t kWritesPointSize = 1 << 7;
    static constexpr uint64_t kGeometryConstantCalculationSpills = 1 << 9;
    static constexpr uint64_t kFragmentConstantCalculationSpills = 1 << 10;

    NYQStageReflection vertex, fragment, tile, object, mesh;
    NYQFunctionType tileFunctionType{};
    NYQData serializedVertexDescriptor;
};

/// What a debugger needs to follow an instrumented function.
class NYQDebugInstrumentationData final : public NYQObject {
public:
    NYQDebugInstrumentationData(NYQData itsData, std::vector<Ref<NYQDynamicLibrary>> itsLibraries)
        : data(std::move(itsData)), linkedDynamicLibraries(std::move(itsLibraries)) {}

    const NYQData data;
    const std::vector<Ref<NYQDynamicLibrary>> linkedDynamicLibraries;
};

class NYQFunctionReflection final : public NYQObject {
public:
    NYQFunctionReflection(std::string itsName, NYQData itsData) : name(std::move(itsName)), data(std::move(itsData)) {}

    const std::string name;
    const NYQData data;
};

}  // namespace nyxel
