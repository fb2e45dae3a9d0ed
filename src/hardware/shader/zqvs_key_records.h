// The pipeline state that the compiler needs for an application's functions, as payloads of program key records.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "hardware/raster/zqvs_draw_buffer_state.h"

namespace ZQV {

/// The compile switches that all of an application's programs have.
struct _ZQKCommonContextStateZQP {
    // The fields fill exactly 32 bits. A wider or additional switch would enlarge this struct and
    // shift what follows it in the context states that embed it.
    uint32_t genCompilerStatistics : 1 = 0;
    uint32_t genTelemetryStatistics : 1 = 0;
    uint32_t disableTextureRWBoundsCheck : 1 = 0;
    uint32_t debugInstrumentationEnabled : 1 = 0;
    uint32_t bufferBoundsCheckMode : 3 = 0;
    uint32_t disableDMAPromotion : 1 = 0;
    uint32_t forceSoftwareEmulatedRaytracing : 1 = 0;
    uint32_t mayLinkBinaryFunctions : 1 = 0;
    // Takes bits 10 to 25, so a value above 65535 would lose its high bits.
    uint32_t maxTempRegisters : 16 = 0;
    uint32_t debugInfoEnabled : 1 = 0;
    uint32_t enableStackShadow : 1 = 0;
    uint32_t disableGIN1087SWWA : 1 = 0;
    uint32_t disableGIN1122SWWA : 1 = 0;
    uint32_t disableSoftFaultOptimization : 1 = 0;
    uint32_t forwardProgressMode : 1 = 0;

    bool operator==(const _ZQKCommonContextStateZQP&) const = default;
};

// One word that the vertex, object, mesh and fragment states place directly before `common`.
struct _ZQKPCFStateZQP {
    uint32_t depthCompareClampMask = 0;

    bool operator==(const _ZQKPCFStateZQP&) const = default;
};

struct _ZQKVertexContextStateZQP {
    uint64_t mutableBuffers = 0;
    _ZQKPCFStateZQP pcf;
    _ZQKCommonContextStateZQP common;
    // This group shares one 64-bit unit because `reservedForDAS` takes bits 28 to 39. With 32-bit
    // units that field could not cross bit 32, and it and the fields after it would move.
    uint64_t clipDistanceEnableMask : 8 = 0;
    uint64_t partition_mode : 2 = 0;
    uint64_t step_function : 2 = 0;
    uint64_t vertex_amplification_mode : 2 = 0;
    uint64_t max_vertex_amplification_count : 4 = 0;
    uint64_t manufactureUnlinkedVaryings : 1 = 0;
    uint64_t customBorderColor : 1 = 0;
    uint64_t addDefaultPointSize : 1 = 0;
    uint64_t flatVaryingAnalysis : 1 = 0;
    uint64_t tessFactorFormat : 1 = 0;
    uint64_t positionInvariance : 1 = 0;
    uint64_t enableFMAFold : 1 = 0;
    uint64_t supportExternalVisibleFunctions : 1 = 0;
    uint64_t debugTraceBufferEnabled : 1 = 0;
    uint64_t enableFlushNANVaryings : 1 = 0;
    uint64_t reservedForDAS : 12 = 0;
    uint64_t doraEnabled : 1 = 0;
    uint64_t disableTemporalSplits : 1 = 0;
    uint64_t disableRIARTU : 1 = 0;
    uint64_t disableRIARTT : 1 = 0;
    uint64_t unused : 20 = 0;

    // The comparison includes the unused and reserved fields, so they must stay zero for states
    // with equal settings to compare equal.
    bool operator==(const _ZQKVertexContextStateZQP&) const = default;
};

struct _ZQKObjectContextStateZQP {
    uint64_t mutableBuffers = 0;
    _ZQKPCFStateZQP pcf;
    _ZQKCommonContextStateZQP common;
    // The flags have other positions here than in the mesh state: `doraEnabled` is bit 10 here and
    // bit 12 there. Set them by name; don't copy the whole word from one state to the other.
    uint32_t customBorderColor : 1 = 0;
    uint32_t meshNeedsTGCounts : 1 = 0;
    uint32_t meshNeedsOSGridPosition : 1 = 0;
    uint32_t maxVertexAmplificationCount : 4 = 0;
    uint32_t disableTemporalSplits : 1 = 0;
    uint32_t disableRIARTU : 1 = 0;
    uint32_t disableRIARTT : 1 = 0;
    uint32_t doraEnabled : 1 = 0;
    uint32_t unused : 21 = 0;
    uint32_t maxTotalThreadsPerThreadgroup = 0;
    uint32_t payloadMemoryLength = 0;
    // The 64-bit first member rounds the size up to 32 bytes anyway. Naming the last four bytes
    // gives them a defined zero instead of indeterminate padding.
    uint32_t _unused = 0;

    bool operator==(const _ZQKObjectContextStateZQP&) const = default;
};

struct _ZQKMeshContextStateZQP {
    uint64_t mutableBuffers = 0;
    _ZQKPCFStateZQP pcf;
    _ZQKCommonContextStateZQP common;
    uint32_t maxVertexAmplificationCount : 4 = 0;
    uint32_t manufactureUnlinkedVaryings : 1 = 0;
    uint32_t customBorderColor : 1 = 0;
    uint32_t addDefaultPointSize : 1 = 0;
    uint32_t runAnalysis : 1 = 0;
    uint32_t noObjectShader : 1 = 0;
    uint32_t disableTemporalSplits : 1 = 0;
    uint32_t disableRIARTU : 1 = 0;
    uint32_t disableRIARTT : 1 = 0;
    uint32_t doraEnabled : 1 = 0;
    uint32_t unused : 19 = 0;
    uint32_t maxTotalThreadsPerThreadgroup = 0;
    uint32_t payloadMemoryLength = 0;
    uint32_t _unused = 0;

    bool operator==(const _ZQKMeshContextStateZQP&) const = default;
};

struct _ZQKComputeContextStateZQP {
    uint64_t mutableBuffers = 0;
    // Stands where the vertex, object and mesh states have `pcf`, so `common` is at offset 12 in
    // all four.
    uint32_t maxTotalThreadsPerThreadgroup = 0;
    _ZQKCommonContextStateZQP common;
    uint32_t wgSizeMultipleOfSIMDWidth : 1 = 0;
    uint32_t customBorderColor : 1 = 0;
    uint32_t supportComputeSplitDispatch : 1 = 0;
    // Two bits hold the results of roundingModeCode(), which run from 0 to 2.
    uint32_t textureWriteFPRoundingMode : 2 = 0;
    uint32_t supportExternalVisibleFunctions : 1 = 0;
    uint32_t enableConservativeLMFencing : 1 = 0;
    uint32_t enableRTZFloatCastWA : 1 = 0;
    uint32_t debugTraceBufferEnabled : 1 = 0;
    uint32_t enableImgBlkPBECompression : 1 = 0;
    uint32_t doraEnabled : 1 = 0;
    uint32_t disableTemporalSplits : 1 = 0;
    uint32_t disableRIARTU : 1 = 0;
    uint32_t disableRIARTT : 1 = 0;
    uint32_t disableLicm : 1 = 0;
    uint32_t unused : 17 = 0;
    uint32_t _unused = 0;

    bool operator==(const _ZQKComputeContextStateZQP&) const = default;
};

/// How the compiler should allocate primitive IDs. LogicalTranslator and AlternateLogicalTranslator don't support MSAA.
struct PridAllocationStrategy {
    // Unscoped, so that an enumerator converts to the integer bit-field without a cast, while the
    // enclosing struct still qualifies the names. The largest value, 7, just fits the three bits
    // of `pridAllocationStrategy`.
    enum : uint32_t {
        Default = 0,
        ConservativeAcquire = 1,
        LogicalTranslator = 2,
        AlternateLogicalTranslator = 7,
    };
};

struct _ZQKFragmentState {
    uint32_t alphaToCoverage : 1 = 0;
    uint32_t alphaToOne : 1 = 0;
    uint32_t sampleCoverage : 1 = 0;
    uint32_t sampleCoverageInvert : 1 = 0;
    uint32_t depthStencilWriteDisabled : 1 = 0;
    uint32_t logicOp : 1 = 0;
    // Codes go up to 16, which needs five bits; four would turn 16 into 0, the result for an
    // operation without a code.
    uint32_t logicOpState : 5 = 0;  ///< See logicOperationCode().
    uint32_t alphaTest : 1 = 0;
    uint32_t alphaTestFunc : 4 = 0;  ///< See alphaTestCode().
    uint32_t smoothPoints : 1 = 0;
    uint32_t pointSpriteEnabled : 1 = 0;
    uint32_t outputPointSize : 1 = 0;
    uint32_t shaderDebugEnable : 1 = 0;
    uint32_t pridAllocationStrategy : 3 = PridAllocationStrategy::Default;
    uint32_t unused : 9 = 0;

    bool operator==(const _ZQKFragmentState&) const = default;
};

/// Which channels are written. Each channel has a byte, in which bit i stands for colour attachment i.
struct alignas(8) _ZQKColorMaskState {
    // Example: if attachment 2 writes only red and alpha, bit 2 is set in the red and alpha bytes,
    // which adds 4 to each. With the zero defaults, no channel is enabled.
    uint8_t redEnableBits = 0;
    uint8_t greenEnableBits = 0;
    uint8_t blueEnableBits = 0;
    uint8_t alphaEnableBits = 0;
    uint8_t maskUnknown = 0;
    std::array<uint8_t, 3> unused{};

    bool operator==(const _ZQKColorMaskState&) const = default;
};

/// The blending of one colour attachment. See blendFactorCode() and blendOperationCode().
struct _ZQKBlendState {
    // Factor codes reach 19 and need five bits, and operation codes reach 5 and need three. The
    // defaults leave the codes at 0, which blendFactorCode() and blendOperationCode() return for
    // values they don't know.
    uint32_t enable : 1 = 0;
    uint32_t src : 5 = 0;
    uint32_t dst : 5 = 0;
    uint32_t srcA : 5 = 0;
    uint32_t dstA : 5 = 0;
    uint32_t equation : 3 = 0;
    uint32_t equationA : 3 = 0;
    uint32_t unknown : 1 = 0;
    uint32_t unused : 4 = 0;

    // The cast needs a struct of exactly 32 bits. As `unused` names the remaining bits, the word
    // has no indeterminate ones.
    uint32_t word() const { return std::bit_cast<uint32_t>(*this); }
    bool operator==(const _ZQKBlendState&) const = default;
};

/// Four bits for each colour attachment, from attachment 0 up: the index of the fragment output that it gets.
enum class _ZQKLogicalToPhysicalRemap : uint32_t { Identity = 0x76543210, Unknown = 0xFFFFFFFF };

/// Which state of the colour attachments a debug setting hides from the compiler, so that programs work with any state.
enum class _ZQKStatelessPSOOverride : uint32_t { None = 0, All = 1, AllButWriteMasks = 2 };

/// The state of fragment and tile functions.
struct _ZQKFragmentContextStateZQP {
    _ZQKFragmentState fragmentState;
    // Fills the gap that the 8-byte alignment of `colorMaskState` would otherwise leave as
    // padding.
    uint32_t _unused1 = 0;
    _ZQKColorMaskState colorMaskState;
    uint64_t mutableBuffers = 0;
    // Indexed by colour attachment. The offset checks below leave 32 bytes for this array between
    // offsets 24 and 56, so `kMaxDrawBuffers` must be 8.
    std::array<_ZQKBlendState, kMaxDrawBuffers> blendState{};
    _ZQKPCFStateZQP pcf;
    _ZQKCommonContextStateZQP common;
    // With Identity, attachment i gets output i. A value of 0x76543201 would give output 1 to
    // attachment 0 and output 0 to attachment 1.
    _ZQKLogicalToPhysicalRemap remap = _ZQKLogicalToPhysicalRemap::Identity;
    uint32_t fragmentOnly : 1 = 0;
    uint32_t openglMode : 1 = 0;
    uint32_t customBorderColor : 1 = 0;
    uint32_t enableHLSLDiscardSemantics : 1 = 0;
    uint32_t textureWriteFPRoundingMode : 2 = 0;
    uint32_t supportExternalVisibleFunctions : 1 = 0;
    uint32_t debugTraceBufferEnabled : 1 = 0;
    uint32_t usesMeshShader : 1 = 0;
    uint32_t enableImgBlkPBECompression : 1 = 0;
    uint32_t doraEnabled : 1 = 0;
    uint32_t disableTemporalSplits : 1 = 0;
    uint32_t disableRIARTU : 1 = 0;
    uint32_t disableRIARTT : 1 = 0;
    uint32_t statelessPSOOverride : 2 = 0;
    uint32_t lbrtOverride : 1 = 0;  ///< A _LateBoundRenderTargetOverride.
    uint32_t unused : 15 = 0;

    bool operator==(const _ZQKFragmentContextStateZQP&) const = default;
};

// Holds the threadgroup settings of a tile function, for which _ZQKFragmentContextStateZQP has no
// fields.
struct _ZQKTileState {
    uint32_t maxTotalThreadsPerThreadgroup = 0;
    uint32_t dispatchSizeMatchesTileSize : 1 = 0;
    uint32_t unused : 31 = 0;

    bool operator==(const _ZQKTileState&) const = default;
};

// Also the first member of _ZQKStatelessPSODynamicLibraryStateVAV, whose size check depends on
// these 8 bytes.
struct _ZQKDynamicLibraryState {
    _ZQKCommonContextStateZQP common;
    uint32_t _unused = 0;
};

// The reserved fields put the two switches at bits 19 and 23, so word() gives 0x880000 when both
// are set.
struct _ZQKUserIntersectionState {
    uint32_t reservedLow : 19 = 0;
    uint32_t supportIndirectCommandBuffers : 1 = 0;
    uint32_t reservedMiddle : 3 = 0;
    uint32_t supportAddingBinaryFunctions : 1 = 0;
    uint32_t reservedHigh : 8 = 0;

    uint32_t word() const { return std::bit_cast<uint32_t>(*this); }
};

// The compiler finds fields by position, so a changed size or offset must stop the build. Checking
// an offset near the end also catches a shift that the total size would hide.
static_assert(sizeof(_ZQKVertexContextStateZQP) == 24 && offsetof(_ZQKVertexContextStateZQP, common) == 12);
static_assert(sizeof(_ZQKObjectContextStateZQP) == 32 && offsetof(_ZQKObjectContextStateZQP, _unused) == 28);
static_assert(sizeof(_ZQKMeshContextStateZQP) == 32 && offsetof(_ZQKMeshContextStateZQP, _unused) == 28);
static_assert(sizeof(_ZQKComputeContextStateZQP) == 24 && offsetof(_ZQKComputeContextStateZQP, _unused) == 20);
static_assert(sizeof(_ZQKFragmentContextStateZQP) == 72 && offsetof(_ZQKFragmentContextStateZQP, remap) == 64);
static_assert(offsetof(_ZQKFragmentContextStateZQP, blendState) == 24);
static_assert(sizeof(_ZQKTileState) == 8 && sizeof(_ZQKDynamicLibraryState) == 8);
static_assert(sizeof(_ZQKUserIntersectionState) == 4);

// The compiler's codes for NYQ enumerators; 0 for those without a code, such as "unspecialized".

template <size_t Count>
constexpr uint32_t compilerCode(const uint8_t (&codes)[Count], uint64_t value) {
    // The bounds check comes before the lookup. A negative enumerator, cast to 64 unsigned bits,
    // becomes a huge value and also gives 0.
    return value < Count ? codes[value] : 0;
}

// The enumerator's value is the index, so the order of the entries matters: blend operation 0 has
// code 3, operation 3 has code 1, and operation 5 is past the end and gives 0.
inline constexpr uint8_t kBlendOperationCodes[] = {3, 4, 5, 1, 2};
inline constexpr uint8_t kLogicOperationCodes[] = {1, 15, 4, 12, 16, 10, 2, 14, 7, 8, 6, 9, 3, 5, 11, 13};
inline constexpr uint8_t kAlphaTestCodes[] = {1, 2, 6, 3, 4, 7, 5, 8};
inline constexpr uint8_t kRoundingModeCodes[] = {0, 1, 2};
inline constexpr uint32_t kBlendFactorCount = 19;

constexpr uint32_t blendFactorCode(auto factor) {
    // Factors keep their order and need no table. Adding 1 reserves 0 for unknown values: factor
    // 18 gives 19, and factor 19 gives 0.
    return static_cast<uint64_t>(factor) < kBlendFactorCount ? static_cast<uint32_t>(factor) + 1 : 0;
}
constexpr uint32_t blendOperationCode(auto operation) {
    return compilerCode(kBlendOperationCodes, static_cast<uint64_t>(operation));
}
constexpr uint32_t logicOperationCode(auto operation) {
    return compilerCode(kLogicOperationCodes, static_cast<uint64_t>(operation));
}
constexpr uint32_t alphaTestCode(auto function) {
    return compilerCode(kAlphaTestCodes, static_cast<uint64_t>(function));
}
constexpr uint32_t roundingModeCode(auto mode) {
    // Here 0 is also the code of mode 0, so the result does not tell that mode from an unknown
    // one.
    return compilerCode(kRoundingModeCodes, static_cast<uint64_t>(mode));
}

}  // namespace ZQV
