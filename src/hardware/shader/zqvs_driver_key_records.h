// Structures that tell the compiler what the driver's own programs must do, such as clearing or storing a tile.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "hardware/shader/zqvs_key_records.h"

namespace ZQV {

/// What the background program does to each render target at the start of a tile.
struct _ZQKBackgroundObjectState {
    uint64_t reservedLow : 24 = 0;
    uint64_t clearMask : 8 = 0;
    uint64_t loadMask : 8 = 0;
    uint64_t uber : 1 = 0;  ///< Selects the uber program, which reads formats and masks from its arguments.
    uint64_t samplePattern : 3 = 0;
    uint64_t reservedHigh : 20 = 0;

    bool operator==(const _ZQKBackgroundObjectState&) const = default;
};

/// What the end-of-tile program stores. `words` are a ZQKDrawBuffer for each colour attachment, one for each resolve
/// target, and a last _ZQKDrawBufferStateInternal for all of them.
/// Assumed: this content of `words`.
struct _ZQKEndOfTileState {
    // Bits of _ZQKEndOfTileState::words. The uber program's key has only kUberHasTargets and kPacked, in its first
    // word.
    static constexpr uint32_t kFormatBits = 0xFF;
    static constexpr uint32_t kUberHasTargets = 1;
    static constexpr uint32_t kPacked = 1u << 25;
    // Bits of _ZQKEndOfTileState::options.
    static constexpr uint64_t kStoreMaskBits = 0xFFFFFFFF;
    static constexpr uint64_t kNeverUberBits = uint64_t{3} << 55;
    static constexpr uint64_t kUber = uint64_t{1} << 57;

    std::array<uint32_t, 17> words{};
    uint32_t _unused = 0;
    uint64_t options = 0;
};

/// Describes the function through which a fragment program reads or writes one colour attachment.
struct _ZQKFramebufferFunctionState {
    uint32_t valid : 1 = 1;
    uint32_t colorMask : 4 = 0;
    uint32_t discard : 1 = 0;
    uint32_t read : 1 = 0;  ///< 0 means a write function.
    uint32_t logicOp : 1 = 0;
    uint32_t logicOpState : 5 = 0;
    uint32_t isFloat : 1 = 0;
    uint32_t is32Bit : 1 = 0;
    uint32_t componentsMinusOne : 2 = 0;
    uint32_t hasSecondValue : 1 = 0;  ///< For dual-source blending.
    uint32_t secondIsFloat : 1 = 0;
    uint32_t secondIs32Bit : 1 = 0;
    uint32_t secondComponentsMinusOne : 2 = 0;
    uint32_t undef : 1 = 0;
    uint32_t gl : 1 = 0;
    uint32_t fastMath : 1 = 0;
    uint32_t nullTarget : 1 = 0;
    uint32_t rtzMode : 2 = 0;
    uint32_t fixedSampleCount : 1 = 0;
    uint32_t unused : 3 = 0;

    uint32_t word() const { return std::bit_cast<uint32_t>(*this); }
};

/// A library with the function that reads or writes one colour attachment, for pipelines that are specialized later.
struct _ZQKStatelessPSODynamicLibraryStateVAV {
    _ZQKDynamicLibraryState library{.common = {.mayLinkBinaryFunctions = 1}};
    ZQKDrawBuffer drawBuffer;
    _ZQKDrawBufferStateInternal drawBufferState;
    _ZQKBlendState blendState;
    _ZQKFramebufferFunctionState function;
};

static_assert(sizeof(_ZQKBackgroundObjectState) == 8);
static_assert(sizeof(_ZQKEndOfTileState) == 80 && offsetof(_ZQKEndOfTileState, options) == 72);
static_assert(sizeof(_ZQKStatelessPSODynamicLibraryStateVAV) == 24);

}  // namespace ZQV
