// The names of the functions that read or write a render target. The driver finds the functions by these names, but
// forms the names with code of its own, so that a mistake in the driver's code or in this file is noticed.
#include "platform/compiler_service/core/driver_programs.h"
#include "platform/system/log.h"

#include <sstream>

namespace nyxel::core {
namespace {

std::string wordAt(const char* words, uint32_t number) {
    std::istringstream stream(words);
    std::string word;
    for (uint32_t index = 0; index <= number; ++index) {
        if (!(stream >> word)) {
            return "";
        }
    }
    return word;
}

constexpr char kFormats[] =
    "Invalid SRGBUnorm8 Snorm8 Unorm8 Sint8 Uint8 Snorm16 Unorm16 Sint16 Uint16 Sint32 Uint32 F16 F16SignedClamped "
    "F16UnsignedClamped XR10 XRF16 F32 Uint1010102 Unorm1010102 F9e5 F111110 SRGBXR10";

std::string valueType(uint32_t isFloat, uint32_t is32Bit, uint32_t lastComponent) {
    return wordAt(". .v2 .v3 .v4", lastComponent) + wordAt("i16 i32 f16 f32", 2 * isFloat + is32Bit);
}

std::string nameOf(const ZQV::_ZQKStatelessPSODynamicLibraryStateVAV& state) {
    const ZQV::ZQKDrawBuffer& rt = state.drawBuffer;
    const ZQV::_ZQKDrawBufferStateInternal& pass = state.drawBufferState;
    const ZQV::_ZQKFramebufferFunctionState& fn = state.function;
    const bool maySpill = !rt.knownOnLIB && (pass.LIBSpilling || !pass.LIBSpillingKnown);

    const std::pair<uint32_t, std::string> parts[] = {
        {true, sys::format("zqk.%s_framebuffer.", fn.read ? "read" : "write")},
        {true, wordAt(kFormats, rt.pbeSourceFormat) + sys::format(".%u.", rt.numWrittenComponents)},
        {true, wordAt("RGBA BGRA RABG RAGB GABR GBRA A000", rt.preEmitSwizzle)},
        {rt.gammaCorrection, ".gammaCorrection"},
        {rt.packed, ".packed"},
        {!maySpill, ".vouchedNoLIBSpilling"},
        {maySpill, sys::format(".LIBSpilling.%u", 1u << pass.colorSampleCountPOT)},
        {state.blendState.enable, sys::format(".blend(%u)", state.blendState.word())},
        {fn.logicOp, sys::format(".logic_op(%u)", fn.logicOpState)},
        {true, sys::format(".color_mask(%u)", fn.colorMask)},
        {true, valueType(fn.isFloat, fn.is32Bit, fn.componentsMinusOne)},
        {!fn.read && fn.hasSecondValue, valueType(fn.secondIsFloat, fn.secondIs32Bit, fn.secondComponentsMinusOne)},
        {fn.discard, ".discard"},
        {fn.undef, ".undef"},
        {fn.gl, ".gl"},
        {fn.fastMath, ".fast_math"},
        {fn.nullTarget, ".null"},
        {true, sys::format(".rtz(%u)", fn.rtzMode)},
        {pass.useSlabs, ".slabs"},
        {fn.fixedSampleCount, sys::format(".fixed_sample_count(%u)", 1u << pass.sampleCountPOT)},
    };
    std::string name;
    for (const auto& [applies, text] : parts) {
        name += applies ? text : "";
    }
    return name;
}

}  // namespace

std::string framebufferFunctionSource(const ZQV::_ZQKStatelessPSODynamicLibraryStateVAV& state) {
    const ZQV::_ZQKFramebufferFunctionState& function = state.function;
    const uint32_t present = function.nullTarget ? 0 : ((1u << state.drawBuffer.numWrittenComponents) - 1) & 0xF;
    const bool readsTarget = function.read || function.logicOp || state.blendState.enable;
    const uint32_t written = function.read ? 0 : present & function.colorMask;
    return sys::format(
        R"json({name: "%s", type: Visible, builtin_state: {framebuffer_components: [{read: %u, written: %u}]}})json",
        nameOf(state).c_str(), readsTarget ? present : 0, written);
}

}  // namespace nyxel::core
