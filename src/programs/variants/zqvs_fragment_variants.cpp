/*
 * Derives the state of fragment and tile programs from the compiler's reply: state words, pass
 * masks, control bits and thread limits. FragmentStageState does the part that both share, and
 * gives the varying table to the variant's `esl_state`, which the linked base class must have set
 * up by then. FragmentProgramVariant then reads its inputs and its pass state, and derives its
 * remaining members from these. If the key leaves render target formats, color masks or blending
 * unknown, the control bits stay 0 until the pipeline is known. TileProgramVariant only adds its
 * thread limits.
 */
#include "programs/variants/zqvs_fragment_variants.h"

#include "compiler/reply/zqvs_compiler_reply.h"
#include "device/zqvs_device.h"
#include "hardware/raster/zqvs_ppp_records.h"
#include "hardware/zqvs_reply_metadata.h"
#include "programs/variants/zqvs_compute_variant.h"

namespace ZQV {
namespace {

using metadata::orEmpty;

// Copies the masks as they are. The designators must follow the order in which the fields are
// declared, or the initializer won't compile.
FramebufferFunctionDescription framebufferFunctionsOf(const metadata::FragmentLinkInfo& link) {
    return {
        .fbReadTargetMask = link.fb_read_target_mask(),
        .fbWriteTargetMask = link.fb_write_target_mask(),
        .fbReadFloatMask = link.fb_read_float_mask(),
        .fbReadWideMask = link.fb_read_wide_mask(),
        .fbReadComponents = link.fb_read_components(),
        .fbWriteFloatMask = link.fb_write_float_mask(),
        .fbWriteWideMask = link.fb_write_wide_mask(),
        .fbWriteComponents = link.fb_write_components(),
        .fbWriteSecondTypeMask = link.fb_write_second_type_mask(),
        .fbWriteSecondFloatMask = link.fb_write_second_float_mask(),
        .fbWriteSecondWideMask = link.fb_write_second_wide_mask(),
        .fbWriteSecondComponents = link.fb_write_second_components(),
        .fbUndefMask = link.fb_undef_mask(),
        .fbDiscardMask = link.fb_discard_mask(),
        .fbRtzModes = link.fb_rtz_modes(),
        .fbGlFlag = link.fb_gl_flag() != 0,
        .fbFastMathFlag = link.fb_fast_math_flag() != 0,
        .fbFixedSampleCountFlag = link.fb_fixed_sample_count_flag() != 0,
    };
}

// Tries every even width up to 32 with the tallest even height that the limit allows, and returns
// the largest area found. Fewer than 4 threads give 0, since even a 2x2 tile doesn't fit.
uint32_t largestTile(uint32_t maxThreads) {
    constexpr uint32_t kMaxSide = 32;
    uint32_t largest = 0;
    for (uint32_t width = 2; width <= kMaxSide; width += 2) {
        // For 500 threads, a width of 16 allows 31 rows, rounded down to 30, so 480 pixels. A
        // width of 22 allows 22 rows, and its 484 pixels are the best result.
        largest = std::max(largest, width * alignDown(std::min(maxThreads / width, kMaxSide), 2));
    }
    return largest;
}

// The base class takes its options before the constructor's body runs, so the key's setting must
// be put into them here.
VariantOptions withKey(VariantOptions options, const FragmentProgramKey& key) {
    options.supportIndirectCommandBuffers = key.getSupportIndirectCommandBuffers();
    return options;
}

}  // namespace

// A program without image block information gets an empty mask, which callers can pass on without
// a check.
PassMask explicitLIBMask(const ZQKDeserializedReply& reply, unsigned lowBits) {
    const metadata::ExplicitLIBInfo* block = orEmpty(reply.archRoot().fragment()).explicit_lib();
    return block ? getShaderPassInfoExplicitLIB(lowBits, *block, orEmpty(reply.programRoot().fragment())) : PassMask{};
}

PassMask getShaderPassInfo(const _ZQKDrawBufferState& drawBuffers, const ZQKDeserializedReply& reply,
                           unsigned lowBits) {
    const metadata::FragmentPassInfo* pass = reply.linkerRoot().fragment_pass();
    // Both tables are needed to tell what the program writes. If either is missing, the mask is
    // empty.
    if (!pass || !reply.programRoot().fragment()) {
        return {};
    }
    // Both calls must get the same `lowBits`, so that the render target bits and the slot bits
    // agree on where the mask is split.
    return passControlMask(lowBits, drawBuffers, pass->shared_components(), pass->pass_components(),
                           explicitLIBMask(reply, lowBits));
}

FragmentStageState::FragmentStageState(ProgramVariantESLState& state, HeapSet& heaps, const ZQKDeserializedReply& reply,
                                       const _ZQKDrawBufferState& drawBuffers) {
    const metadata::FragmentShaderInfo& shader = orEmpty(reply.programRoot().fragment());
    const metadata::FragmentArchInfo& arch = orEmpty(reply.archRoot().fragment());
    const metadata::TileArchInfo* tile = reply.archRoot().tile();

    auto table = std::make_unique<ProgramVaryingTable>(heaps, reply, state.supportIndirectCommandBuffers());
    // The counts are read here because the move below leaves `table` null.
    fragmentStateWords = FragmentStateWords::make(state.invariantSizes(), reply.programInfo().launch_flags(),
                                                  table->firstCount(), table->secondCount());
    state.setVaryingTable(std::move(table));

    // Low bits are set aside for image block slots only if the program has such slots. Otherwise
    // the render targets get the whole mask.
    const PassMask mask = getShaderPassInfo(drawBuffers, reply, arch.explicit_lib() ? kExplicitLIBBits : 0);
    // The feedback flag counts only if the reply also has a pass table.
    const bool feedback =
        reply.linkerRoot().fragment_pass() && orEmpty(reply.linkerRoot().fragment_link()).pass_feedback();
    const PassType type = passTypeOf(shader.pass_kind(), feedback, mask.mixed);
    const bool translucent = type == PassType::Translucent || type == PassType::TranslucentFeedback;
    passControlMask = mask.bits;
    // A tile program's flag applies to any pass type, but a fragment program's flag is dropped for
    // the two translucent types.
    passFlag = orEmpty(tile).pass_flag() || (!translucent && shader.pass_flag());

    firstPassCoefficients = shader.coefficient_registers();
    secondPassCoefficients = orEmpty(reply.loadShaderRoot().second_fragment()).coefficient_registers();
    // Kept apart from the register count above, which can't tell a missing second program from one
    // that reports no registers.
    hasSecondIterations = reply.loadShaderRoot().second_fragment() != nullptr;

    // The presence of a tile table decides which of the two sizes applies.
    imageblockSampleBytes = tile ? tile->imageblock_sample_bytes() : arch.imageblock_sample_bytes();
}

// Sample counts are kept in the key as powers of two: exponents of 2 for `sampleCountPOT` and 0
// for `colorSampleCountPOT` give 4 samples and 1 color sample.
FragmentProgramVariant::FragmentProgramVariant(Device& device, const ZQKDeserializedReply& reply,
                                               const FragmentProgramKey& key, VariantOptions options)
    : LinkedProgramVariant(kFragmentRow, device, reply, withKey(std::move(options), key),
                           {.sampleCount = 1u << key.ds.state.sampleCountPOT}),
      FragmentStageState(esl_state, device.heaps, reply, key.ds),
      sample_count(narrow<uint8_t>(1u << key.ds.state.sampleCountPOT)),
      color_sample_count(narrow<uint8_t>(1u << key.ds.state.colorSampleCountPOT)) {
    const metadata::FragmentLinkInfo& link = orEmpty(reply.linkerRoot().fragment_link());
    readInputs(reply);
    // Must come before the members below that test `pass.passKind`. It also needs
    // `hasSecondIterations`, which the FragmentStageState base has set by now.
    readPassState(reply, key);

    coefficientRegisters = firstPassCoefficients;
    // The additional registers count only if the program really has a spill buffer. With 6
    // registers and 2 for spilling, the result is 8 with a buffer and 6 without.
    if (total_spill_buffer_bytes != 0) {
        coefficientRegisters +=
            static_cast<uint32_t>(orEmpty(reply.loadShaderRoot().second_fragment()).spill_coefficient_registers());
    }

    hasDepthFeedback = pass.passKind == kFeedbackPass || pass.passKind == kDepthOutputPass;
    usesDepthRanges = link.uses_depth_ranges();
    usesMetadata = link.uses_metadata();
    usesSecondMetadata = orEmpty(reply.archRoot().fragment()).uses_second_metadata();
    needsMultisampleBuffer = link.needs_multisample_buffer();
    setsFragmentFlag = reply.programInfo().sets_fragment_flag();
    // The first and third flags come from the link table, the second and fourth from the pass
    // kind.
    reflectionFlags = {link.first_reflection_flag(), pass.passKind != kPlainPass, link.second_reflection_flag(),
                       pass.passKind == kDepthOutputPass};
    usageWords = {link.first_usage_word(), link.second_usage_word(), link.third_usage_word()};
    framebufferFunctions = framebufferFunctionsOf(link);
}

void FragmentProgramVariant::readInputs(const ZQKDeserializedReply& reply) {
    using Word = FragmentInputWord;
    const metadata::FragmentLinkInfo& link = orEmpty(reply.linkerRoot().fragment_link());
    // The types are read only along with the semantics. Both are copied into strings, so they
    // don't depend on the reply's lifetime.
    if (link.varying_semantics()) {
        varyings = {std::string(metadata::text(link.varying_semantics())),
                    std::string(metadata::text(link.varying_types())), link.has_unlinked_varyings()};
    }

    // Starts the word afresh, and the loop only adds bits. The depth bit can come from here or
    // from an input in the loop.
    fragment_input_word = Word::kDepth(link.reads_depth());
    for (const auto* input : metadata::items(orEmpty(reply.programRoot().fragment()).iterations())) {
        const auto kind = static_cast<IterationKind>(input->kind());
        const bool barycentric = kind == IterationKind::Barycentric;
        readsPrimitiveId |= kind == IterationKind::PrimitiveId;
        // A single barycentric input from source 1 sets bits 16 and 23, which gives 0x810000. Any
        // other source sets neither barycentric bit. Without inputs, bit 16 stays clear.
        fragment_input_word |= Word::kHasInputs(1) | Word::kDepth(kind == IterationKind::Depth) |
                               Word::kFirstBarycentric(barycentric && input->source() == 0) |
                               Word::kSecondBarycentric(barycentric && input->source() == 1);
    }
}

void FragmentProgramVariant::readPassState(const ZQKDeserializedReply& reply, const FragmentProgramKey& key) {
    const metadata::FragmentPassInfo& info = orEmpty(reply.linkerRoot().fragment_pass());
    const metadata::FragmentArchInfo& arch = orEmpty(reply.archRoot().fragment());
    pass = {
        .passKind = orEmpty(reply.programRoot().fragment()).pass_kind(),
        .passFeedbackFlag = orEmpty(reply.linkerRoot().fragment_link()).pass_feedback(),
        .has_explicit_lib_info = arch.explicit_lib() != nullptr,
        .two_pass_fb_opa = hasSecondIterations,
        .sample_mask_select = arch.sample_mask_select(),
        .triMergeDisableFlag = info.disables_triangle_merge(),
        .libMask = explicitLIBMask(reply, kExplicitLIBBits),
    };
    pass_depth_qualifier = info.depth_qualifier();
    // The compiler's qualifier takes effect only if the program outputs depth.
    // `pass_depth_qualifier` keeps the reported value in either case.
    depth_qualifier = pass.passKind == kDepthOutputPass ? pass_depth_qualifier : ISPFaceWord::kDepthUnchanged;

    partition_offset_unknown = key.ds.anyFunction(&_ZQKDrawBufferState::isRtPartitionOffsetUnknown);
    // One unknown format, color mask or blend state is enough to put off the control bits. An
    // unknown partition offset isn't, so it has its own flag.
    derive_isp_late = key.ds.anyFunction(&_ZQKDrawBufferState::isRtFormatUnknown) ||
                      key.cs.colorMaskState.maskUnknown != 0 ||
                      std::ranges::any_of(key.cs.blendState, [](const auto& blend) { return blend.unknown != 0; });
    // `pass` is complete at this point, so the control bits can still be made from it later. They
    // and both logical masks keep their initial 0.
    if (derive_isp_late) {
        return;
    }
    logical_input_mrt_mask = static_cast<uint32_t>(info.shared_components());
    logical_output_mrt_mask = static_cast<uint32_t>(info.pass_components());
    isp_control_bits = pass.controlBits(key.ds, logical_input_mrt_mask, logical_output_mrt_mask);
}

TileProgramVariant::TileProgramVariant(Device& device, const ZQKDeserializedReply& reply, const VariantOptions& options,
                                       uint32_t requestedMaxThreads)
    : LinkedProgramVariant(kTileRow, device, reply, options), FragmentStageState(esl_state, device.heaps, reply) {
    const metadata::TileArchInfo* tile = reply.archRoot().tile();
    // A tile table's limit is used even if it is 0, which means no limit. The requested limit
    // applies only if there is no table.
    compiler_max_total_threads = tile ? tile->max_threads_per_threadgroup() : requestedMaxThreads;
    // largestTile() can't express "no limit", as it returns 0 for 0. It therefore gets the result
    // of threadLimitOf() and not the compiler's number.
    max_total_threads_per_threadgroup = largestTile(threadLimitOf(compiler_max_total_threads));
    telemetry_flag = orEmpty(tile).telemetry_flag();
}

}  // namespace ZQV
