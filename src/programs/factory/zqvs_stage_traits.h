// How the compile requests of the stages differ, as a table.
#pragma once

#include "device/profiling/zqvs_telemetry_keys.h"
#include "support/zqvs_base.h"

#include <nyxel/library.h>

namespace ZQV {

/// The codes of the trace events at the start of a compile. The event at its end has the same code plus 1.
enum class CompileTraceCode : uint32_t {
    Vertex = 0x80,
    Fragment = 0xC0,
    Compute = 0x100,
    Intersection = 0x120,
    Tile = 0x1C0,
    Library = 0x200,
    Object = 0x280,
    Mesh = 0x2C0,
};

struct StageTraits {
    CompileTraceCode traceCode;
    /// The function type under which archives keep the stage's functions. Tile functions are compiled as kernels.
    NYQFunctionType functionType;
    Usage compileUsage;
    const char* stackMessage;
    /// The error for a function that indirect command buffers cannot run. Null for a stage that they never run.
    const char* indirectMessage;
    /// Whether a compiler reply with load-shader metadata is an error: only fragment and tile functions have such data.
    bool refusesLoadShaderMetadata = true;
    /// Whether a compile request for this stage uses the pipeline library and the time-out of the pipeline descriptor.
    bool usesPipelineLibrary = true;
    bool tracedAsAsynchronous = false;
    bool isCompute = false;
};

inline constexpr StageTraits kVertexStage{
    .traceCode = CompileTraceCode::Vertex,
    .functionType = NYQFunctionType::Vertex,
    .compileUsage = Usage::VertexCompile,
    .stackMessage = "Vertex function exceeds available stack space",
    .indirectMessage = "Vertex shader cannot be used with indirect command buffers",
};

inline constexpr StageTraits kObjectStage{
    .traceCode = CompileTraceCode::Object,
    .functionType = NYQFunctionType::Object,
    .compileUsage = Usage::ObjectCompile,
    .stackMessage = "Object function exceeds available stack space",
    .indirectMessage = "Object shader cannot be used with indirect command buffers",
};

inline constexpr StageTraits kMeshStage{
    .traceCode = CompileTraceCode::Mesh,
    .functionType = NYQFunctionType::Mesh,
    .compileUsage = Usage::MeshCompile,
    .stackMessage = "Mesh function exceeds available stack space",
    .indirectMessage = "Mesh shader cannot be used with indirect command buffers",
};

inline constexpr StageTraits kFragmentStage{
    .traceCode = CompileTraceCode::Fragment,
    .functionType = NYQFunctionType::Fragment,
    .compileUsage = Usage::FragmentCompile,
    .stackMessage = "Fragment function exceeds available stack space",
    .indirectMessage = "Fragment shader cannot be used with indirect command buffers",
    .refusesLoadShaderMetadata = false,
    .tracedAsAsynchronous = true,
};

inline constexpr StageTraits kTileStage{
    .traceCode = CompileTraceCode::Tile,
    .functionType = NYQFunctionType::Kernel,
    .compileUsage = Usage::TileCompile,
    .stackMessage = "Tile function exceeds available stack space",
    .indirectMessage = nullptr,
    .refusesLoadShaderMetadata = false,
    .usesPipelineLibrary = false,
};

inline constexpr StageTraits kComputeStage{
    .traceCode = CompileTraceCode::Compute,
    .functionType = NYQFunctionType::Kernel,
    .compileUsage = Usage::ComputeCompile,
    .stackMessage = "Compute function exceeds available stack space",
    .indirectMessage = "Compute function cannot be used with indirect command buffers",
    .isCompute = true,
};

}  // namespace ZQV
