// The fixed-function state of a render encoder, and the arguments of its draws.
#pragma once

#include <cstdint>

#include <nyxel/macros_aside.inc>

namespace nyxel {

// Gives encoders and pipelines a shared vocabulary of plain values: enums, a stage mask and
// structs, with no functions. The enums number their members from 0 in order, so inserting or
// moving one changes the values that callers pass. The indirect argument structs have only 4-byte
// fields and so no padding, which makes the order of the fields their memory layout.
enum class NYQPrimitiveType : uint32_t {
    Point,
    Line,
    LineStrip,
    Triangle,
    TriangleStrip,

    // Not for applications, but for the Nyxel framework.
    LineLoop,
    TriangleFan,
    Quad,
    QuadStrip,
};

enum class NYQCullMode : uint32_t { None, Front, Back };
enum class NYQWinding : uint32_t { Clockwise, CounterClockwise };
enum class NYQDepthClipMode : uint32_t { Clip, Clamp };
enum class NYQTriangleFillMode : uint32_t { Fill, Lines, Points };
enum class NYQVisibilityResultMode : uint32_t { Disabled, Boolean, Counting };
enum class NYQProvokingVertexMode : uint32_t { First, Second, Last };
enum class NYQVertexAmplificationMode : uint32_t { ViewCount, ViewMask };

using NYQRenderStages = uint64_t;
// Each stage has its own bit, so stages combine with `|`: vertex and fragment give 1 | 2 = 3. A
// new stage needs an unused power of two.
inline constexpr NYQRenderStages NYQRenderStageVertex = 1;
inline constexpr NYQRenderStages NYQRenderStageFragment = 2;
inline constexpr NYQRenderStages NYQRenderStageTile = 4;
inline constexpr NYQRenderStages NYQRenderStageObject = 8;
inline constexpr NYQRenderStages NYQRenderStageMesh = 16;

struct NYQViewport {
    double originX = 0;
    double originY = 0;
    double width = 0;
    double height = 0;
    double znear = 0;
    double zfar = 1;
};

struct NYQScissorRect {
    uint64_t x = 0;
    uint64_t y = 0;
    uint64_t width = 0;
    uint64_t height = 0;
};

struct NYQVertexAmplificationViewMapping {
    uint32_t viewportArrayIndexOffset = 0;
    uint32_t renderTargetArrayIndexOffset = 0;
};

struct NYQDrawPrimitivesIndirectArguments {
    uint32_t vertexCount = 0;
    uint32_t instanceCount = 0;
    uint32_t vertexStart = 0;
    uint32_t baseInstance = 0;
};

// Five fields make 20 bytes, against 16 for a draw without indices. `baseInstance` is at offset 16
// here, but at 12 there.
struct NYQDrawIndexedPrimitivesIndirectArguments {
    uint32_t indexCount = 0;
    uint32_t instanceCount = 0;
    uint32_t indexStart = 0;
    // Signed, as it may be negative: index 10 with -4 fetches vertex 6.
    int32_t baseVertex = 0;
    uint32_t baseInstance = 0;
};

struct NYQDrawPatchIndirectArguments {
    uint32_t patchCount = 0;
    uint32_t instanceCount = 0;
    uint32_t patchStart = 0;
    uint32_t baseInstance = 0;
};

}  // namespace nyxel

#include <nyxel/macros_back.inc>
