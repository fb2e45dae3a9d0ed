// The keys of the driver's own programs. Most consist of the kind of program and one configuration word.
#pragma once

#include <algorithm>
#include <array>
#include <string>

#include "compiler/keys/zqvs_program_key.h"
#include "hardware/shader/zqvs_driver_key_records.h"
#include "hardware/texture/zqvs_fast_clear.h"

namespace ZQV {

enum class DriverShaderCompilationMode { OnDemand, Precompiled };

/// The key of a program that exists in one form only, and is precompiled in the driver-shader file.
class BareProgramKey final : public ProgramKey {
public:
    explicit BareProgramKey(_ZQKStreamToken program) : ProgramKey(program) {}

    bool isPrecompiledToPipelineCache() const override { return true; }
    auto comparedState() const { return std::tuple(streamType()); }
};

struct WordKeyRow {
    _ZQKStreamToken record;
    DriverShaderCompilationMode mode;
    uint32_t comparedBits = ~0u;
    uint32_t onDemandBits = 0;  ///< Programs with one of these bits in their configuration are not precompiled.
    bool supportIndirectCommandBuffers = false;
};

/// The configuration word of the acceleration-structure builder's kernels.
struct BVHKernelWord {
    static constexpr uint32_t kKernelCount = 183;
    static constexpr uint32_t kIndexMask = (1u << 30) - 1;
    static constexpr uint32_t kVerify = 1u << 30;
    static constexpr uint32_t kAlternative = 1u << 31;
    // The indices of the first and the last kernel with a second form, which `kAlternative` selects.
    static constexpr uint32_t kFirstAlternative = 102;
    static constexpr uint32_t kLastAlternative = 120;
};

/// The configuration word of the fast-clear programs.
struct FastClearWord {
    static constexpr uint32_t kEnabled = 1u << 1;
    static constexpr uint32_t kMetadataOnly = 1u << 2;  ///< Only clears compression headers, for any texel size.
    static constexpr uint32_t kTexelSizeShift = 3;
    static constexpr uint32_t kTexelSizeMask = 0xFF;
    static constexpr uint32_t kCommon = kEnabled | kMetadataOnly;
    /// Copies the compression headers of sparse tiles that have moved.
    static constexpr uint32_t kHeaderCopy = kEnabled | 1u << 11;
    static constexpr std::array kUsualTexelSizes = BlitDispatchParametersGen2_2::validTexelSize;

    static constexpr uint32_t forTexelSize(uint32_t bytes) { return bytes << kTexelSizeShift | kEnabled; }
};

inline constexpr uint32_t kUberBlitKindCount = 7;
inline constexpr uint32_t kTensorBlitKindCount = 17;

consteval WordKeyRow wordKeyRow(_ZQKStreamToken program) {
    using enum _ZQKStreamToken;
    using enum DriverShaderCompilationMode;
    constexpr std::pair<_ZQKStreamToken, WordKeyRow> kRows[] = {
        {BlitVertex, {BlitVertexConfig, OnDemand}},
        {BlitSparse, {BlitSparseConfig, Precompiled}},
        {BlitFastClear, {FastClearConfig, Precompiled}},
        {BlitVertexFastClear, {FastClearConfig, Precompiled}},
        {BVHBuilder, {BVHBuilderConfig, Precompiled, ~0u, BVHKernelWord::kVerify}},
        {TileDispatchVertex, {TileDispatchVertexConfig, Precompiled, 0x7}},
        {PassthroughObject, {PassthroughObjectConfig, Precompiled, 0x3, 0, true}},
        {TessellationObject, {TessellationObjectConfig, Precompiled, 0x1, 0, true}},
        {ComputeControlFlowPredicate, {ControlFlowPredicateConfig, OnDemand, 0x1F}},
        {DriverIntersection, {DriverIntersectionConfig, Precompiled}},
        {DriverIFBEmulation, {IFBEmulationConfig, Precompiled}},
        {UberBlit, {UberBlitConfig, Precompiled}},
        {TensorBlit, {TensorBlitConfig, OnDemand}},
    };
    return std::ranges::find(kRows, program, &std::pair<_ZQKStreamToken, WordKeyRow>::first)->second;
}

template <_ZQKStreamToken Program>
class WordProgramKey final : public ProgramKey {
public:
    explicit WordProgramKey(uint32_t word = 0) : ProgramKey(Program), config(word) {}

    bool isPrecompiledToPipelineCache() const override {
        return kRow.mode == DriverShaderCompilationMode::Precompiled && (config & kRow.onDemandBits) == 0;
    }
    bool getSupportIndirectCommandBuffers() const override { return kRow.supportIndirectCommandBuffers; }
    auto comparedState() const { return std::tuple(config & kRow.comparedBits); }

    uint32_t config;

private:
    static constexpr WordKeyRow kRow = wordKeyRow(Program);

    void addToSerializeStream(KeyStreamWriter& stream) const override { stream.record(kRow.record, config); }
};

using BlitVertexProgramKey = WordProgramKey<_ZQKStreamToken::BlitVertex>;
using BlitSparseProgramKey = WordProgramKey<_ZQKStreamToken::BlitSparse>;
using BlitFastClearProgramKey = WordProgramKey<_ZQKStreamToken::BlitFastClear>;
using BlitVertexFastClearProgramKey = WordProgramKey<_ZQKStreamToken::BlitVertexFastClear>;
using BVHBuilderProgramKey = WordProgramKey<_ZQKStreamToken::BVHBuilder>;
using TileDispatchVertexProgramKey = WordProgramKey<_ZQKStreamToken::TileDispatchVertex>;
using PassthroughObjectProgramKey = WordProgramKey<_ZQKStreamToken::PassthroughObject>;
using TessellationObjectProgramKey = WordProgramKey<_ZQKStreamToken::TessellationObject>;
using ComputeControlFlowPredicateProgramKey = WordProgramKey<_ZQKStreamToken::ComputeControlFlowPredicate>;
using DriverIntersectionProgramKey = WordProgramKey<_ZQKStreamToken::DriverIntersection>;
using DriverIFBEmulationProgramKey = WordProgramKey<_ZQKStreamToken::DriverIFBEmulation>;
using UberBlitProgramKey = WordProgramKey<_ZQKStreamToken::UberBlit>;
using TensorBlitProgramKey = WordProgramKey<_ZQKStreamToken::TensorBlit>;

ComputeControlFlowPredicateProgramKey controlFlowPredicateKey(uint64_t compareFunction);

class BlitFragmentProgramKey final : public ProgramKey {
public:
    explicit BlitFragmentProgramKey(const _ZQKDrawBufferState& targets = {}, uint32_t word = 0)
        : ProgramKey(_ZQKStreamToken::BlitFragment), ds(targets), config(word) {}

    auto comparedState() const { return std::tie(ds.encoded, ds.state, config); }

    _ZQKDrawBufferState ds;
    uint32_t config;

private:
    void addToSerializeStream(KeyStreamWriter& stream) const override;
};

class BlitComputeProgramKey final : public ProgramKey {
public:
    explicit BlitComputeProgramKey(const _ZQKDrawBufferState& targets = {}, uint32_t word = 0)
        : ProgramKey(_ZQKStreamToken::BlitCompute), ds(targets), config(word) {}

    auto comparedState() const { return std::tuple(ds.enabledTargetsOnly(), config); }

    _ZQKDrawBufferState ds;
    uint32_t config;

private:
    void addToSerializeStream(KeyStreamWriter& stream) const override;
};

/// The key of the program that loads or clears a tile. Its *uber* forms read the settings from arguments, so they can
/// serve any pass while the specialised program is being compiled.
class BackgroundObjectProgramKey final : public ProgramKey {
public:
    BackgroundObjectProgramKey() : ProgramKey(_ZQKStreamToken::BackgroundObject) {}

    static std::array<BackgroundObjectProgramKey, 3> enumerateUberKeys();
    BackgroundObjectProgramKey uberKey() const;
    bool isUber() const { return *this == uberKey(); }

    bool isPrecompiledToPipelineCache() const override;
    std::tuple<const std::array<ZQKDrawBuffer, kMaxDrawBuffers>&, const _ZQKDrawBufferStateInternal&,
               const _ZQKBackgroundObjectState&>
    comparedState() const {
        return {ds.encoded, ds.state, config};
    }

    _ZQKDrawBufferState ds;
    _ZQKBackgroundObjectState config;

private:
    void addToSerializeStream(KeyStreamWriter& stream) const override;
};

/// The key of the program that stores a finished tile.
class EndOfTileProgramKey final : public ProgramKey {
public:
    EndOfTileProgramKey() : ProgramKey(_ZQKStreamToken::EndOfTile) {}

    static std::array<EndOfTileProgramKey, 4> enumerateUberKeys();
    EndOfTileProgramKey uberKey() const;
    bool isUber() const;
    bool allowsUber() const { return (config.options & _ZQKEndOfTileState::kNeverUberBits) == 0; }

    /// Whether a partial render, which stores only colour attachments, needs a program of its own.
    bool needsSecondVariant() const { return storeMask > kColorAttachmentBits || resolveMask || undecidedMask; }
    EndOfTileProgramKey secondKey() const;

    bool isPrecompiledToPipelineCache() const override;
    auto comparedState() const { return std::tie(config.words, config.options, storeMask, resolveMask, undecidedMask); }

    _ZQKEndOfTileState config;
    // The compiler doesn't get these masks. The driver uses them to decide which end-of-tile programs a pass needs.
    uint16_t storeMask = 0;  ///< Colour attachments and, from bit 8 on, their resolve targets.
    uint16_t resolveMask = 0;
    uint16_t undecidedMask = 0;  ///< Attachments whose store action was unknown when the pass began.

private:
    static constexpr uint16_t kColorAttachmentBits = 0xFF;

    void addToSerializeStream(KeyStreamWriter& stream) const override;
};

class StatelessPSODynamicLibraryKey final : public ProgramKey {
public:
    explicit StatelessPSODynamicLibraryKey(const _ZQKStatelessPSODynamicLibraryStateVAV& functionState = {})
        : ProgramKey(_ZQKStreamToken::StatelessPSODynamicLibrary), state(functionState) {}

    /// The name of the only function that this key's dynamic library exports.
    std::string functionName() const;
    auto comparedState() const {
        return std::tuple(state.library.common, state.drawBuffer, state.drawBufferState, state.blendState,
                          state.function.word());
    }

    _ZQKStatelessPSODynamicLibraryStateVAV state;

private:
    void addToSerializeStream(KeyStreamWriter& stream) const override;
};

}  // namespace ZQV
