// The variants of an application's fragment and tile functions.
#pragma once

#include "compiler/keys/zqvs_user_keys.h"
#include "hardware/raster/zqvs_pass_info.h"
#include "programs/variants/zqvs_linked_variant.h"

namespace ZQV {

/// Which slots of its own image block the program writes. If `lowBits` isn't 0, the mask has only `lowBits` bits.
PassMask explicitLIBMask(const ZQKDeserializedReply& reply, unsigned lowBits);

/// Which render targets the program writes and, in the low `lowBits` bits, which slots of its own image block.
PassMask getShaderPassInfo(const _ZQKDrawBufferState& drawBuffers, const ZQKDeserializedReply& reply, unsigned lowBits);

/// What the variants of fragment and tile programs have in common. The constructor gives `state` its varying table.
struct FragmentStageState {
    FragmentStageState(ProgramVariantESLState& state, HeapSet& heaps, const ZQKDeserializedReply& reply,
                       const _ZQKDrawBufferState& drawBuffers = {});

    /// Without addresses, so that direct and indirect execution share them.
    FragmentStateWords fragmentStateWords;
    uint32_t passControlMask = 0;
    bool passFlag = false;

    uint32_t firstPassCoefficients = 0;
    uint32_t secondPassCoefficients = 0;
    bool hasSecondIterations = false;

    uint32_t imageblockSampleBytes = 0;
};

/// Describes the functions that a program must be linked to, so that it can read and write its render targets. Masks
/// have one bit for each target. Component counts (less one) and rounding modes have two bits for each.
struct FramebufferFunctionDescription {
    uint32_t fbReadTargetMask = 0;
    uint32_t fbWriteTargetMask = 0;
    uint32_t fbReadFloatMask = 0;
    uint32_t fbReadWideMask = 0;
    uint32_t fbReadComponents = 0;
    uint32_t fbWriteFloatMask = 0;
    uint32_t fbWriteWideMask = 0;
    uint32_t fbWriteComponents = 0;
    uint32_t fbWriteSecondTypeMask = 0;
    uint32_t fbWriteSecondFloatMask = 0;
    uint32_t fbWriteSecondWideMask = 0;
    uint32_t fbWriteSecondComponents = 0;
    uint32_t fbUndefMask = 0;
    uint32_t fbDiscardMask = 0;
    uint32_t fbRtzModes = 0;
    bool fbGlFlag = false;
    bool fbFastMathFlag = false;
    bool fbFixedSampleCountFlag = false;
};

/// The bits in the first word of a VertexOutputRecord that depend on the fragment program.
struct FragmentInputWord {
    static constexpr BitField<16> kHasInputs{};
    static constexpr BitField<21> kDepth{};
    static constexpr BitField<22> kFirstBarycentric{};
    static constexpr BitField<23> kSecondBarycentric{};
};

class FragmentProgramVariant final : public LinkedProgramVariant, public FragmentStageState {
public:
    /// `options.supportIndirectCommandBuffers` is ignored, since the key has this setting.
    FragmentProgramVariant(Device& device, const ZQKDeserializedReply& reply, const FragmentProgramKey& key,
                           VariantOptions options = {});

    std::shared_ptr<LinkedProgramVariant> newCopy() const override {
        return std::make_shared<FragmentProgramVariant>(*this);
    }

    PassControlMaskType passControlMaskType() const {
        return pass.has_explicit_lib_info ? PassControlMaskType::AboveExplicitLIB : PassControlMaskType::RenderTargets;
    }

    /// Whether the program's state depends on render targets that were not fully known when it was compiled.
    bool needsSpecialization() const { return derive_isp_late || partition_offset_unknown; }

    /// Whether `isp_control_bits` and the `logical_..._mrt_mask` members are 0 here, as they depend on the pipeline.
    bool derive_isp_late = false;
    bool partition_offset_unknown = false;
    FragmentPassProperties pass;
    uint64_t isp_control_bits = 0;  ///< FragmentControlBits.
    uint32_t logical_input_mrt_mask = 0;
    uint32_t logical_output_mrt_mask = 0;
    uint8_t depth_qualifier = 0;
    uint8_t pass_depth_qualifier = 0;

    FragmentProgramVaryings varyings;
    uint32_t fragment_input_word = 0;
    bool readsPrimitiveId = false;
    /// The number of registers, of 128 bytes each. Includes the additional ones of a program that spills.
    uint32_t coefficientRegisters = 0;
    uint8_t sample_count = 1;
    uint8_t color_sample_count = 1;

    bool hasDepthFeedback = false;
    bool usesDepthRanges = false;
    bool usesMetadata = false;
    bool usesSecondMetadata = false;
    bool needsMultisampleBuffer = false;
    bool setsFragmentFlag = false;
    std::array<bool, 4> reflectionFlags{};
    /// For telemetry: whether the program writes the sample mask, writes depth, and uses post-depth coverage.
    std::array<uint32_t, 3> usageWords{};

    FramebufferFunctionDescription framebufferFunctions;

private:
    void readInputs(const ZQKDeserializedReply& reply);
    void readPassState(const ZQKDeserializedReply& reply, const FragmentProgramKey& key);
};

class TileProgramVariant final : public LinkedProgramVariant, public FragmentStageState {
public:
    /// `requestedMaxThreads` is the limit in the compile key. It applies if the compiler doesn't report one.
    TileProgramVariant(Device& device, const ZQKDeserializedReply& reply, const VariantOptions& options = {},
                       uint32_t requestedMaxThreads = 0);

    std::shared_ptr<LinkedProgramVariant> newCopy() const override {
        return std::make_shared<TileProgramVariant>(*this);
    }

    uint32_t compiler_max_total_threads = 0;  ///< 0 for no limit.
    /// The number of pixels in the largest tile within the thread limit. A tile's sides are even, and at most 32.
    uint32_t max_total_threads_per_threadgroup = 0;
};

}  // namespace ZQV
