/*
 * Selects the library functions through which a fragment program reads and writes its render
 * targets, and passes their addresses to the linker. `linkSpecialization` completes the colour
 * state with defaults, derives the draw buffer state, and loads one function for each target and
 * kind of access in use. It also records which components they touch and where the targets lie.
 * `linkOptions` hands the results to the fragment stage, so for a program that derives this state
 * late, `linkSpecialization` must have run first.
 */
#include "programs/pipelines/render/zqvs_framebuffer_functions.h"

#include "programs/driver/zqvs_stateless_libraries.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"

namespace ZQV {
namespace {

// Each target has two bits, with target 0 lowest. With fields of 0x24, target 1 gives 1 and target
// 2 gives 2.
uint32_t twoBitsOf(uint32_t fields, unsigned target) {
    return fields >> 2 * target & 3;
}

/// Whether the formats, offsets and total size of the render targets are all known before the pass.
bool isLayoutKnown(const _ZQKDrawBufferState& drawBuffers) {
    // One target with an unknown format or offset is enough to make the whole layout unknown. The
    // total size is tested by itself because it belongs to the shared state and not to a target.
    return !drawBuffers.anyFunction(&_ZQKDrawBufferState::isRtFormatUnknown) &&
           !drawBuffers.anyFunction(&_ZQKDrawBufferState::isRtPartitionOffsetUnknown) &&
           drawBuffers.state.outputPartitionSize != _ZQKDrawBufferStateInternal::kUnknownPartitionSize;
}

void describeReadValue(_ZQKFramebufferFunctionState& function, const FramebufferFunctionDescription& program,
                       unsigned target) {
    function.read = 1;
    function.isFloat = testBit(program.fbReadFloatMask, target);
    function.is32Bit = testBit(program.fbReadWideMask, target);
    // The count is stored less one so that 1 to 4 components fit in two bits: 3 stands for four
    // components.
    function.componentsMinusOne = twoBitsOf(program.fbReadComponents, target);
}

void describeWrittenValues(_ZQKFramebufferFunctionState& function, const FramebufferFunctionDescription& program,
                           unsigned target) {
    function.discard = testBit(program.fbDiscardMask, target);
    function.undef = testBit(program.fbUndefMask, target);
    function.isFloat = testBit(program.fbWriteFloatMask, target);
    function.is32Bit = testBit(program.fbWriteWideMask, target);
    function.componentsMinusOne = twoBitsOf(program.fbWriteComponents, target);
    function.hasSecondValue = testBit(program.fbWriteSecondTypeMask, target);
    // The type bits of a second value count only if there is one, so leftover bits in those masks
    // can't make two keys differ.
    function.secondIsFloat = function.hasSecondValue && testBit(program.fbWriteSecondFloatMask, target);
    function.secondIs32Bit = function.hasSecondValue && testBit(program.fbWriteSecondWideMask, target);
    function.secondComponentsMinusOne = twoBitsOf(program.fbWriteSecondComponents, target);
}

}  // namespace

void SpecializableRenderPipelineLinkerState::place(size_t slot, std::shared_ptr<DynamicLibrary> library,
                                                   std::string_view function) {
    // `library` is moved from here, so the address has to be looked up through the slot. The
    // library and its address share an index, and the slot's `Use` stands for the library that the
    // address points into.
    libraries[slot] = DynamicLibrary::Use(std::move(library));
    functionAddresses[slot] = libraries[slot]->linkInfo().addressForSymbol(function, libraries[slot]->codeAddress());
}

std::vector<DynamicLoader::ModuleInfo> SpecializableRenderPipelineLinkerState::getReferencedDylibs() const {
    std::vector<DynamicLoader::ModuleInfo> modules;
    for (const DynamicLibrary::Use& library : libraries) {
        // Several slots can refer to one library, and unused slots are empty. Slots holding A,
        // nothing, B and A give the modules of A and B, in that order.
        if (library && !std::ranges::count(modules, &library->linkInfo(), &DynamicLoader::ModuleInfo::linkInfo)) {
            modules.push_back(library->moduleInfo());
        }
    }
    return modules;
}

StatelessPSODynamicLibraryKey makeFramebufferFunctionKey(const FramebufferFunctionDescription& program,
                                                         const SpecializableRenderPipelineState& state,
                                                         const _ZQKDrawBufferState& drawBuffers, uint8_t target,
                                                         FramebufferAccess access) {
    // The function gets its render target's offset at run time, so one key serves all pixel layouts.
    _ZQKStatelessPSODynamicLibraryStateVAV key;
    key.drawBuffer = drawBuffers.encoded[target];
    key.drawBuffer.outputPartitionOffset = ZQKDrawBuffer::kUnknownOffset;
    key.drawBufferState = drawBuffers.state;
    // Which targets are enabled would make keys differ for no reason, so the bits are cleared. The
    // one fact that matters, whether this target is enabled, goes into `nullTarget` below.
    key.drawBufferState.enabledBits = 0;
    key.drawBufferState.forceSoftwareEmulatedRaytracing = 0;
    key.drawBufferState.outputPartitionSize = _ZQKDrawBufferStateInternal::kUnknownPartitionSize;
    key.blendState = state.blend[target].word();

    _ZQKFramebufferFunctionState& function = key.function;
    function.colorMask = state.writeMask(target);
    function.gl = program.fbGlFlag;
    function.fastMath = program.fbFastMathFlag;
    function.nullTarget = !drawBuffers.isRtEnabled(target);
    function.rtzMode = twoBitsOf(program.fbRtzModes, target);
    function.fixedSampleCount = program.fbFixedSampleCountFlag;
    // Logic operations and the second value concern writes only. A read key leaves them at their
    // defaults, so changing the logic operation doesn't call for another read function.
    if (access == FramebufferAccess::Read) {
        describeReadValue(function, program, target);
    } else {
        describeWrittenValues(function, program, target);
        // The flag tells a logic operation whose value is 0 apart from having none, since both
        // store 0 as the operation.
        function.logicOp = state.logicOperation.has_value();
        function.logicOpState = state.logicOperation.value_or(0);
    }
    return StatelessPSODynamicLibraryKey(key);
}

/// Sets `logical_input_mrt_mask` and `logical_output_mrt_mask` from the functions that access the render targets.
void RenderPipeline::loadNonDestructiveStatelessPSO(Device& device, const SpecializableRenderPipelineState& state,
                                                    const _ZQKDrawBufferState& drawBuffers) {
    using enum FramebufferAccess;
    const FragmentProgramVariant& fragment = *fragment_variant();
    const FramebufferFunctionDescription& program = fragment.framebufferFunctions;
    // The loop adds bits to both masks, so they must start from zero, or an earlier link's targets
    // would remain.
    logical_input_mrt_mask = logical_output_mrt_mask = 0;
    for (uint8_t target = 0; target < kMaxDrawBuffers; ++target) {
        for (const FramebufferAccess access : {Read, Write}) {
            const uint32_t usedTargets = access == Read ? program.fbReadTargetMask : program.fbWriteTargetMask;
            // A function can't be chosen without the target's format. The target then keeps zero
            // in both masks, and `linkSpecialization` finds the layout unknown and leaves the
            // masks to be derived later.
            if (!testBit(usedTargets, target) || drawBuffers.isRtFormatUnknown(target)) {
                continue;
            }
            const auto key = makeFramebufferFunctionKey(program, state, drawBuffers, target, access);
            const StatelessPSODynamicLibrary function = getStatelessPSODynamicLibrary(device, key);
            // The function is looked up in either case because the masks need its components. Its
            // address is stored only for programs that derive their state late, as `linkOptions`
            // passes on addresses for those alone.
            if (fragment.derive_isp_late) {
                specializableLinkerState->place(SpecializableRenderPipelineLinkerState::slotOf(target, access),
                                                DynamicLibrary::of(*function.library), key.functionName());
            }
            // Each target has four bits, one for each component. Components 0x7 on target 2 are
            // shifted by 8 and give 0x700.
            logical_input_mrt_mask |= (function.inputComponents & 0xF) << 4 * target;
            logical_output_mrt_mask |= (function.outputComponents & 0xF) << 4 * target;
        }
    }
}

void RenderPipeline::linkSpecialization(Device& device, bool storeDefaults) {
    // Works on a copy. Unless `storeDefaults` is set, the pipeline's own state keeps its
    // unspecified parts, so it can still be specialized later. The state must be present.
    SpecializableRenderPipelineState state = specializableState.value();
    state.unspecializedToDefault();
    if (storeDefaults) {
        specializableState = state;
    }
    if (!specializableLinkerState) {
        specializableLinkerState.emplace();
    }
    FramebufferCompilerConfig config;
    config.initialize(state);
    config.buildDrawBufferState();
    const _ZQKDrawBufferState& drawBuffers = config.drawBufferState;

    // Must come before the control bits are computed, as they take the two masks that this call
    // sets.
    loadNonDestructiveStatelessPSO(device, state, drawBuffers);
    if (isLayoutKnown(drawBuffers)) {
        isp_state.setProgram(
            fragment_variant()->pass.controlBits(drawBuffers, logical_input_mrt_mask, logical_output_mrt_mask));
    } else {
        // The control bits can't be computed yet, so `isp_state` is left as it was and the work is
        // put off until the layout is known.
        must_derive_mrt_masks_late = true;
    }
    if (state.mode != RenderTargetMode::LateBound) {
        for (uint8_t target = 0; target < kMaxDrawBuffers; ++target) {
            // A target that is off gets offset 0 and not its encoded value. In `LateBound` mode
            // the offsets aren't touched at all.
            stateful_or_specialized_draw_buffer_offsets[target] =
                drawBuffers.isRtEnabled(target) ? drawBuffers.encoded[target].outputPartitionOffset : 0;
        }
    }
}

StageLinkOptions RenderPipeline::linkOptions(RenderStage which, StageLinkOptions options) const {
    // Only the fragment stage uses framebuffer functions. Other stages get their options back
    // unchanged.
    if (which != RenderStage::Fragment) {
        return options;
    }
    const FragmentProgramVariant& fragment = *fragment_variant();
    auto& builtin = options.mainBuiltinPsoState.emplace();
    builtin.fragmentState = {fragment.sample_count, fragment.color_sample_count};
    // The linker state is read only in this case, and must exist by now. The addresses and the
    // offsets go together, because the functions take their target's offset at run time.
    if (fragment.derive_isp_late) {
        builtin.functionAddresses = specializableLinkerState->functionAddresses;
        std::ranges::copy(stateful_or_specialized_draw_buffer_offsets, builtin.drawBufferOffsets.begin());
        // Replaces any extra modules that the caller passed in. Each library that holds one of the
        // functions is listed once.
        options.extraModules = specializableLinkerState->getReferencedDylibs();
    }
    return options;
}

}  // namespace ZQV
