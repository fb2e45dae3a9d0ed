/*
 * Derives, classifies, serialises and names the keys of the driver's own programs. For background
 * objects and ends of tiles, uberKey reduces a specific key to a general one that many keys share,
 * and enumerateUberKeys lists general keys without needing a specific one. The precompiled check
 * accepts uber keys and the default key. Serialising writes a key's parts as tagged records, while
 * functionName spells out the state of a framebuffer access as text.
 */
#include "compiler/keys/zqvs_driver_keys.h"

#include <numeric>

namespace ZQV {

using Token = _ZQKStreamToken;

ComputeControlFlowPredicateProgramKey controlFlowPredicateKey(uint64_t compareFunction) {
    constexpr uint8_t kPredicateCodes[] = {0, 4, 0, 5, 2, 1, 3};
    return ComputeControlFlowPredicateProgramKey(compilerCode(kPredicateCodes, compareFunction));
}

void BlitFragmentProgramKey::addToSerializeStream(KeyStreamWriter& stream) const {
    stream.record(Token::DrawBufferState, ds);
    stream.record(Token::BlitFragmentConfig, config);
}

void BlitComputeProgramKey::addToSerializeStream(KeyStreamWriter& stream) const {
    stream.record(Token::DrawBufferState, ds);
    stream.record(Token::BlitComputeConfig, config);
}

std::array<BackgroundObjectProgramKey, 3> BackgroundObjectProgramKey::enumerateUberKeys() {
    std::array<BackgroundObjectProgramKey, 3> keys;
    // The powers 0, 1 and 2 stand for 1, 2 and 4 samples. The count must be set before uberKey
    // runs, which carries it over into the new key.
    for (uint32_t log2Samples = 0; auto& key : keys) {
        key.ds.state.colorSampleCountPOT = log2Samples++;
        key = key.uberKey();
    }
    return keys;
}

BackgroundObjectProgramKey BackgroundObjectProgramKey::uberKey() const {
    // Starts from a default key, so whatever is not copied below is dropped, and keys that differ
    // only there share one uber key.
    BackgroundObjectProgramKey key;
    key.ds.state.colorSampleCountPOT = ds.state.colorSampleCountPOT;
    key.ds.state.useSlabs = ds.state.useSlabs;
    key.ds.state.LIBSpillingKnown = 1;
    key.config.uber = 1;
    return key;
}

bool BackgroundObjectProgramKey::isPrecompiledToPipelineCache() const {
    return isUber() || *this == BackgroundObjectProgramKey();
}

void BackgroundObjectProgramKey::addToSerializeStream(KeyStreamWriter& stream) const {
    stream.record(Token::BackgroundObjectConfig, config);
    stream.record(Token::DrawBufferState, ds);
}

std::array<EndOfTileProgramKey, 4> EndOfTileProgramKey::enumerateUberKeys() {
    constexpr uint32_t kTargets = _ZQKEndOfTileState::kUberHasTargets;
    constexpr uint32_t kPacked = _ZQKEndOfTileState::kPacked;
    std::array<EndOfTileProgramKey, 4> keys;
    auto key = keys.begin();
    // These are the combinations of the two flags that uberKey can set in the first word.
    for (uint32_t word : {0u, kTargets, kPacked, kPacked | kTargets}) {
        key++->config = {.words = {word}, .options = _ZQKEndOfTileState::kUber};
    }
    return keys;
}

EndOfTileProgramKey EndOfTileProgramKey::uberKey() const {
    using State = _ZQKEndOfTileState;
    // A bit set in any word counts for the whole key: if one word of several has kPacked, so does
    // the uber key.
    const uint32_t all = std::reduce(config.words.begin(), config.words.end(), 0u, std::bit_or());
    EndOfTileProgramKey key;
    key.config.words[0] = (all & State::kFormatBits ? State::kUberHasTargets : 0) | (all & State::kPacked);
    key.config.options = State::kUber;
    return key;
}

bool EndOfTileProgramKey::isUber() const {
    // An uber key is one that uberKey leaves unchanged. With targets, this needs kUberHasTargets
    // to overlap kFormatBits, or a second reduction would lose the flag.
    return *this == uberKey();
}

EndOfTileProgramKey EndOfTileProgramKey::secondKey() const {
    EndOfTileProgramKey key;
    key.config = config;
    key.storeMask = storeMask & kColorAttachmentBits;
    // The old mask bits are cleared first, as adding the new ones alone would keep attachments
    // that the line above removed. The colour bits must fit in kStoreMaskBits.
    key.config.options = (config.options & ~_ZQKEndOfTileState::kStoreMaskBits) | key.storeMask;
    return key;
}

bool EndOfTileProgramKey::isPrecompiledToPipelineCache() const {
    return isUber() || *this == EndOfTileProgramKey();
}

void EndOfTileProgramKey::addToSerializeStream(KeyStreamWriter& stream) const {
    stream.record(Token::EndOfTileConfig, config);
}

namespace {

// Indexed by the format's value, so the order is fixed: 3 is Unorm8 and 17 is F32.
constexpr const char* kFormatNames[] = {
    "Invalid", "SRGBUnorm8", "Snorm8",   "Unorm8",           "Sint8",
    "Uint8",   "Snorm16",    "Unorm16",  "Sint16",           "Uint16",
    "Sint32",  "Uint32",     "F16",      "F16SignedClamped", "F16UnsignedClamped",
    "XR10",    "XRF16",      "F32",      "Uint1010102",      "Unorm1010102",
    "F9e5",    "F111110",    "SRGBXR10",
};
constexpr const char* kPreEmitSwizzleNames[] = {"RGBA", "BGRA", "RABG", "RAGB", "GABR", "GBRA", "A000"};

std::string nameOrNothing(std::span<const char* const> names, uint32_t value) {
    // A value past the table gives empty text, which leaves two dots side by side in the function
    // name.
    return value < names.size() ? names[value] : "";
}

std::string typeSuffix(bool isFloat, bool is32Bit, uint32_t componentsMinusOne) {
    // Four 16-bit floats give .v4f16, a single 32-bit integer gives .i32.
    const std::string vector = componentsMinusOne ? "v" + std::to_string(componentsMinusOne + 1) : "";
    return "." + vector + (isFloat ? "f" : "i") + (is32Bit ? "32" : "16");
}

std::string withArgument(const char* name, uint32_t value) {
    return name + ("(" + std::to_string(value) + ")");
}

}  // namespace

// Pieces are appended in a fixed order, and most appear only when their state is set. A write of
// four 16-bit floats to Unorm8 with swizzle 0, colour mask 15, no spilling and all else zero gives
// zqk.write_framebuffer.Unorm8.4.RGBA.vouchedNoLIBSpilling.color_mask(15).v4f16.rtz(0).
std::string StatelessPSODynamicLibraryKey::functionName() const {
    const auto& [library, target, all, blend, function] = state;
    // Spilling that is not known counts as possible, unless the target itself is known to be on
    // the LIB.
    const bool neverSpills = (all.LIBSpillingKnown && !all.LIBSpilling) || target.knownOnLIB;

    std::string name = function.read ? "zqk.read_framebuffer." : "zqk.write_framebuffer.";
    name += nameOrNothing(kFormatNames, target.pbeSourceFormat);
    name += "." + std::to_string(target.numWrittenComponents) + ".";
    name += nameOrNothing(kPreEmitSwizzleNames, target.preEmitSwizzle);
    if (target.gammaCorrection) {
        name += ".gammaCorrection";
    }
    if (target.packed) {
        name += ".packed";
    }
    // The colour sample count enters the name only where spilling is possible, so a power of 2
    // gives .LIBSpilling.4. Otherwise, keys that differ only in that count share a name.
    name += neverSpills ? ".vouchedNoLIBSpilling" : ".LIBSpilling." + std::to_string(1 << all.colorSampleCountPOT);
    if (blend.enable) {
        name += withArgument(".blend", blend.word());
    }
    if (function.logicOp) {
        name += withArgument(".logic_op", function.logicOpState);
    }
    name += withArgument(".color_mask", function.colorMask);
    name += typeSuffix(function.isFloat, function.is32Bit, function.componentsMinusOne);
    // A second value is named for writes alone; a read ignores the flag.
    if (function.hasSecondValue && !function.read) {
        name += typeSuffix(function.secondIsFloat, function.secondIs32Bit, function.secondComponentsMinusOne);
    }
    if (function.discard) {
        name += ".discard";
    }
    if (function.undef) {
        name += ".undef";
    }
    if (function.gl) {
        name += ".gl";
    }
    if (function.fastMath) {
        name += ".fast_math";
    }
    if (function.nullTarget) {
        name += ".null";
    }
    name += withArgument(".rtz", function.rtzMode);
    if (all.useSlabs) {
        name += ".slabs";
    }
    if (function.fixedSampleCount) {
        // Takes sampleCountPOT, not the colour sample count used for spilling above.
        name += withArgument(".fixed_sample_count", 1 << all.sampleCountPOT);
    }
    return name;
}

void StatelessPSODynamicLibraryKey::addToSerializeStream(KeyStreamWriter& stream) const {
    stream.record(Token::StatelessPSOConfig, state);
}

}  // namespace ZQV
