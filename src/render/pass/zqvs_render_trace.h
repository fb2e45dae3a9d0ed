// The codes of the trace events that a render encoder emits.
#pragma once

#include <cstdint>

namespace ZQV {

enum RenderTrace : uint32_t {
    kRenderTraceBegin = 0,
    kRenderTraceEnd = 1,
    kRenderTraceSplit = 2,
    kRenderTraceSpill = 3,
    kRenderTraceMemoryFlag = 4,
    // Emitted when a program is bound, with a mask of the buffers whose contents the program loads into registers. An
    // event with the next higher code reports the size of the program's stack in bytes.
    kRenderTraceVertexProgram = 130,
    kRenderTraceFragmentProgram = 194,
    kRenderTraceTileProgram = 450,
    kRenderTraceObjectProgram = 642,
    kRenderTraceMeshProgram = 706,

    kRenderTraceFragmentCoefficients = 196,
    kRenderTraceFastClear = 608,
};

}  // namespace ZQV
