/*
 * Builds the keys under which fragment and tile functions are compiled, from the state that can
 * change the generated code. A fragment key combines the specialized render targets, the
 * fixed-function state and the debug overrides of this request. A tile key takes only formats and
 * sample counts from its attachments, and uses no overrides. In both, the render targets go
 * through a FramebufferCompilerConfig, which must be filled completely before its draw buffer
 * state is built and copied into the key.
 */
#include "programs/factory/render/zqvs_fragment_keys.h"

#include "device/zqvs_device.h"
#include "device/zqvs_process_settings.h"
#include "hardware/texture/zqvs_texture_format.h"
#include "platform/system/fork.h"
#include "programs/render_targets/zqvs_framebuffer_compiler_config.h"
#include "programs/render_targets/zqvs_specializable_state.h"

namespace ZQV {
namespace {

// Read once for each request and then passed around, so that the draw buffers, the blend state and
// the values recorded in the key agree with each other.
struct FragmentOverrides {
    _ZQKStatelessPSOOverride stateless;
    _LateBoundRenderTargetOverride lateBound;
    uint32_t pridStrategy;
};

// A type of its own, so that onlyOne has a distinct counter to hand out.
struct FragmentRequests {
    std::atomic<uint64_t> count = 0;
};

// The counter returns its value from before the increment, so the first counted request is number
// 0 and the next is 1. Relaxed order is enough, because the number only has to be unique and
// orders no other memory.
FragmentOverrides overridesForNextRequest(const DeviceSwitches& switches) {
    const OverrideWindows& windows = overrideWindows();
    // `windows` can limit debug settings to a range of request numbers. Without limits, skip the contended counter.
    const uint64_t request =
        windows.holdAll() ? 0 : sys::onlyOne<FragmentRequests>().count.fetch_add(1, std::memory_order_relaxed);
    return {
        _ZQKStatelessPSOOverride(
            windows.statelessPipelines.limit(request, toUnderlying(switches.statelessPipelineMode))),
        _LateBoundRenderTargetOverride(windows.lateBoundTargets.limit(request, switches.renderTargetVariants.enabled)),
        windows.renderTargetVariants.limit(request, toUnderlying(switches.renderTargetVariants.mode))};
}

_ZQKDrawBufferState drawBuffersOf(const PipelineRenderTargets& targets, const FragmentOverrides& overrides) {
    FramebufferCompilerConfig config;
    config.initialize(targets, overrides.stateless, overrides.lateBound);
    config.buildDrawBufferState();
    return config.drawBufferState;
}

/// Sets the attachment's bits in `masks`. `writeMask` has red in bit 0 and alpha in bit 3.
void addWriteMask(_ZQKColorMaskState& masks, unsigned attachment, uint32_t writeMask) {
    // The layout is transposed: each channel has a byte, and each attachment a bit in it. For
    // attachment 2 and a mask of 0b1001, the red and alpha bytes gain 1 << 2 = 4, while green and
    // blue gain 0. Attachments above 7 wouldn't fit in the byte.
    const auto bitOf = [&](unsigned channel) {
        return static_cast<uint8_t>(testBit(writeMask, channel) << attachment);
    };
    // Bits are only added, so calls for several attachments accumulate, and the masks must start
    // at zero.
    masks.redEnableBits |= bitOf(0);
    masks.greenEnableBits |= bitOf(1);
    masks.blueEnableBits |= bitOf(2);
    masks.alphaEnableBits |= bitOf(3);
}

void fillColorAttachments(_ZQKFragmentContextStateZQP& state, const SpecializableRenderPipelineState& targets,
                          _ZQKStatelessPSOOverride stateless) {
    constexpr _ZQKBlendState kUnknownBlending{.enable = 1, .unknown = 1};
    // `All` hides write masks and blending, and `AllButWriteMasks` hides only blending. In other
    // modes, each attachment's own open state decides.
    const bool hidesMasks = stateless == _ZQKStatelessPSOOverride::All;
    const bool hidesBlending = hidesMasks || stateless == _ZQKStatelessPSOOverride::AllButWriteMasks;
    for (unsigned i = 0; i < kMaxDrawBuffers; ++i) {
        // Unused attachments keep the key's initial state, so blend settings left on them don't
        // make keys differ.
        if (targets.formats[i] == NYQPixelFormat::Invalid) {
            continue;
        }
        const auto& blend = targets.blend[i];
        state.blendState[i] = hidesBlending || blend.isOpen() ? kUnknownBlending : blend.word();
        // An open mask is recorded as unknown and its channel bits stay clear, so pipelines that
        // differ only in that mask don't differ here. For attachment 1, maskUnknown gains 2.
        if (hidesMasks || targets.isWriteMaskOpen(i)) {
            state.colorMaskState.maskUnknown |= static_cast<uint8_t>(bit(i));
        } else {
            addWriteMask(state.colorMaskState, i, targets.writeMask(i));
        }
    }
    if (targets.mode == RenderTargetMode::LateBound) {
        state.remap = _ZQKLogicalToPhysicalRemap::Unknown;
    }
}

_ZQKFragmentState fixedFunctionStateOf(const NYQDrawPipelineDescriptor& descriptor,
                                       std::optional<uint32_t> logicOperation) {
    // Inversion counts only in OpenGL mode, and a flag set without that mode is ignored.
    const bool invertsCoverage = descriptor.openGLModeEnabled && descriptor.sampleCoverageInvert;
    // The coverage value that leaves all samples enabled: 0 if inverted, otherwise 1. With a full
    // sample mask, a coverage of 1.0 turns sampleCoverage off normally, but on if inverted, since
    // 1.0 differs from 0.0.
    const float fullCoverage = invertsCoverage ? 0.0f : 1.0f;
    // Values of disabled features are set to 0, so a leftover alpha test function doesn't split
    // keys. The logicOp flag tells an absent operation from one whose code is 0.
    return {
        .alphaToCoverage = descriptor.isAlphaToCoverageEnabled,
        .alphaToOne = descriptor.isAlphaToOneEnabled,
        .sampleCoverage = descriptor.sampleMask != UINT32_MAX || descriptor.sampleCoverage != fullCoverage,
        .sampleCoverageInvert = invertsCoverage,
        .logicOp = logicOperation.has_value(),
        .logicOpState = logicOperation.value_or(0),
        .alphaTest = descriptor.isAlphaTestEnabled,
        .alphaTestFunc = descriptor.isAlphaTestEnabled ? alphaTestCode(descriptor.alphaTestFunction) : 0,
        .smoothPoints = descriptor.isPointSmoothEnabled,
        .outputPointSize = descriptor.isPointSmoothEnabled,
    };
}

}  // namespace

FragmentProgramKey makeFragmentKey(const UserShaderFactory& factory, const NYQDrawPipelineDescriptor& descriptor,
                                   DynamicLibraries libraries, NYQPipelineOptions options) {
    // Taken once, as each call can advance the request counter.
    const FragmentOverrides overrides = overridesForNextRequest(factory.device.switches);
    FragmentProgramKey key(nullptr, descriptor.fragmentLinkedFunctions, libraries);
    key.supportIndirectCommandBuffers = descriptor.supportIndirectCommandBuffers;
    SpecializableRenderPipelineState targets;
    // Must come before the draw buffers, colour attachments and logic operation are read from
    // `targets`.
    targets.specialize(descriptor);
    key.ds = drawBuffersOf(targets, overrides);
    factory.fillStageKey(key, descriptor, descriptor.fragmentStage(), descriptor.driverCompilerOptions, options);

    _ZQKFragmentContextStateZQP& state = key.cs;
    fillColorAttachments(state, targets, overrides.stateless);
    state.fragmentState = fixedFunctionStateOf(descriptor, targets.logicOperation);
    key.setPridAllocationStrategy(overrides.pridStrategy);
    state.pcf.depthCompareClampMask = descriptor.fragmentDepthCompareClampMask;
    state.openglMode = descriptor.openGLModeEnabled;
    state.customBorderColor = descriptor.needsCustomBorderColorSamplers;
    state.enableHLSLDiscardSemantics = factory.device.options.has(DeviceOption::discard);
    state.debugTraceBufferEnabled = (options & NYQPipelineOption::kDebugTraceBuffer) != 0;
    state.usesMeshShader = static_cast<bool>(descriptor.meshFunction);
    // The overrides themselves are part of the key, so variants made under different debug
    // settings stay apart even where the rest of the state is equal.
    state.statelessPSOOverride = toUnderlying(overrides.stateless);
    state.lbrtOverride = toUnderlying(overrides.lateBound);
    return key;
}

// Doesn't advance the fragment request counter, so tile pipelines don't shift the numbers to which
// debug windows apply. The descriptor must have a tile function, as its type is read below.
TileProgramKey makeTileKey(const UserShaderFactory& factory, const NYQTileRenderPipelineDescriptor& descriptor,
                           DynamicLibraries libraries, NYQPipelineOptions options) {
    TileProgramKey key(descriptor.linkedFunctions, libraries);
    // The application's compiler options don't apply to tile functions.
    factory.fillStageKey(key, descriptor, descriptor.tileStage(), {}, options);
    key.ts = {.maxTotalThreadsPerThreadgroup = descriptor.maxTotalThreadsPerThreadgroup,
              .dispatchSizeMatchesTileSize = descriptor.threadgroupSizeMatchesTileSize};

    FramebufferCompilerConfig config;
    // Attachments keep their index, gaps included, and count as fully writable. If only 0 and 2
    // have formats, each channel byte becomes 1 | 4 = 5.
    for (unsigned i = 0; i < descriptor.colorAttachments.size(); ++i) {
        if (const NYQPixelFormat format = descriptor.colorAttachments[i].pixelFormat;
            format != NYQPixelFormat::Invalid) {
            config.setRenderTarget(i, formatForPixelFormat(format));
            addWriteMask(key.cs.colorMaskState, i, NYQColorWriteMask::kAll);
        }
    }
    // Attachments can store fewer samples than are rasterised. If the tile function is a kernel, it sees only the
    // stored samples.
    const uint32_t stored = descriptor.colorSampleCount ? descriptor.colorSampleCount : descriptor.rasterSampleCount;
    const bool isKernel = descriptor.tileFunction->functionType() == NYQFunctionType::Kernel;
    // With 4 raster samples and 2 colour samples, a kernel gets 2 for both counts, while another
    // function type gets 2 stored and 4 rasterised. A colour count of 0 means the raster count, so
    // both are then 4.
    config.storageSampleCount = narrow<uint8_t>(stored);
    config.rasterSampleCount = narrow<uint8_t>(isKernel ? stored : descriptor.rasterSampleCount);
    // Comes after the targets and both sample counts are set, as the state copied into the key is
    // built from them.
    config.buildDrawBufferState();
    key.ds = config.drawBufferState;
    return key;
}

}  // namespace ZQV
