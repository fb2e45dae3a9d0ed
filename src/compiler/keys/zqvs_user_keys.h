// The keys of an application's functions.
#pragma once

#include <nyxel/pipeline_descriptor.h>

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "compiler/keys/zqvs_program_key.h"
#include "hardware/isa/zqvs_profile_control.h"
#include "hardware/shader/zqvs_key_records.h"

namespace ZQV {

using DynamicLibraries = std::span<const Ref<NYQDynamicLibrary>>;

/// The pipeline options by which programs are told apart. Those that only ask for reflection don't count.
inline constexpr NYQPipelineOptions kNonReflectionOptions =
    NYQPipelineOption::kCompilerStatistics | NYQPipelineOption::kResourcePatching | NYQPipelineOption::kResourceUsage;
inline constexpr NYQPipelineOptions kGeometryNonReflectionOptions =
    kNonReflectionOptions | NYQPipelineOption::kPostVertexDump | NYQPipelineOption::kPostMeshDump;

/// A hash of a descriptor's compiler options, by which a function's reflection data is cached.
struct ReflectionKey {
    void initGPUCompilerSPIOptionsHash(const std::optional<NYQCompilerOptions>& options);
    auto operator<=>(const ReflectionKey&) const = default;

    NYQHash gpuCompilerSPIOptionsHash{};
};

/// The outputs of a vertex or mesh function, for the key of its fragment function.
struct VertexProgramVaryings {
    std::string varying_semantics;
    std::string varying_types;
};

/// The inputs of a fragment function, for the key of the stage before it.
struct FragmentProgramVaryings {
    std::string varying_semantics;
    std::string varying_types;
    bool manufacture_unlinked_varyings = false;
};

struct ProgramKeyDynamicLibrariesImpl {
    explicit ProgramKeyDynamicLibrariesImpl(DynamicLibraries libraries);

    std::vector<NYQHash> dynamic_libraries_hash;
};

struct ProgramKeyVisibleFunctionTableImpl {
    explicit ProgramKeyVisibleFunctionTableImpl(const NYQLinkedFunctions& linked);

    /// Two elements for the public linked functions, if any, then two for the private ones, if any: the XOR of the
    /// functions' hashes, and a constant that tells public from private.
    std::vector<NYQHash> visible_functions_hash;
};

/// Bit i is set when buffer i is declared mutable.
uint64_t mutableBufferMask(const NYQPipelineBuffers& buffers);
bool mayLinkBinaryFunctions(const NYQStageView& stage);
/// An entry of the driver compiler options as a number, or 0 if it is missing.
uint64_t driverCompilerOption(const NYQCompilerOptions& options, std::string_view name);
/// The compile switches that a pipeline descriptor sets. Switches of the device and of the pipeline options stay 0.
_ZQKCommonContextStateZQP descriptorSwitches(const NYQCompilerOptions& driverCompilerOptions, bool mayLinkBinary);

/// The common part of the keys of all pipeline stages.
class StageProgramKey : public ProgramKey {
public:
    /// Programs with linked code are never shared, so such a key equals no other.
    bool hasLinkedCode() const {
        return !dynamic_libraries.dynamic_libraries_hash.empty() || !visible_functions.visible_functions_hash.empty();
    }
    bool getSupportIndirectCommandBuffers() const final { return supportIndirectCommandBuffers; }

    CompileSettings compileSettings() const final;
    /// Whether each sampler takes three words in the program's arguments, to include its border colour.
    virtual bool hasCustomBorderColors() const = 0;

    /// Copies the descriptor's settings that affect all stages. Call this before looking for the key in a cache.
    void takeCommonState(const NYQPipelineDescriptor& descriptor);

    bool supportIndirectCommandBuffers = false;
    ReflectionKey compilerOptionsHash;
    std::optional<ProfileSetting> profileControl;
    ProgramKeyDynamicLibrariesImpl dynamic_libraries;
    ProgramKeyVisibleFunctionTableImpl visible_functions;
    NYQPipelineOptions non_reflection_pipeline_options = 0;

protected:
    StageProgramKey(_ZQKStreamToken stage, const NYQLinkedFunctions& linked, DynamicLibraries libraries)
        : ProgramKey(stage), dynamic_libraries(libraries), visible_functions(linked) {}

    auto sharedState() const {
        return std::tie(supportIndirectCommandBuffers, non_reflection_pipeline_options,
                        compilerOptionsHash.gpuCompilerSPIOptionsHash, profileControl);
    }
    static std::vector<uint8_t> copyOf(const NYQData& data) { return data ? *data : std::vector<uint8_t>(); }
};

/// The common part of the keys of all stages before rasterization.
template <typename State>
class GeometrySharedKey : public StageProgramKey {
public:
    bool hasCustomBorderColors() const final { return cs.customBorderColor; }

    State cs;
    std::vector<uint8_t> geometry_buffer_desc;  ///< How a vertex function fetches its inputs, serialized.
    bool hasPrimId = false;

protected:
    GeometrySharedKey(_ZQKStreamToken stage, const NYQData& descriptorBytes, const NYQLinkedFunctions& linked,
                      DynamicLibraries libraries)
        : StageProgramKey(stage, linked, libraries), geometry_buffer_desc(copyOf(descriptorBytes)) {}

    auto geometryState() const { return std::tuple_cat(sharedState(), std::tie(cs, geometry_buffer_desc, hasPrimId)); }

    void initGeometry(const NYQPipelineDescriptor& descriptor, const NYQStageView& stage) {
        cs.common = descriptorSwitches(descriptor.driverCompilerOptions, mayLinkBinaryFunctions(stage));
        cs.mutableBuffers = mutableBufferMask(stage.buffers);
        supportIndirectCommandBuffers = descriptor.supportIndirectCommandBuffers;
    }
};

class VertexProgramKey final : public GeometrySharedKey<_ZQKVertexContextStateZQP> {
public:
    explicit VertexProgramKey(FragmentProgramVaryings varyings = {}, const NYQData& descriptorBytes = {},
                              const NYQLinkedFunctions& linked = {}, DynamicLibraries libraries = {},
                              bool fragmentHasPrimId = false);

    void initCommon(const NYQRenderPipelineDescriptor& descriptor);
    void addToDigest(sys::Sha256& digest) const override;
    auto comparedState() const {
        return std::tuple_cat(geometryState(), std::tie(fv.varying_semantics, fv.varying_types));
    }

    FragmentProgramVaryings fv;

private:
    void addToSerializeStream(KeyStreamWriter& stream) const override;
};

class ObjectProgramKey final : public GeometrySharedKey<_ZQKObjectContextStateZQP> {
public:
    explicit ObjectProgramKey(const NYQData& descriptorBytes = {}, const NYQLinkedFunctions& linked = {},
                              DynamicLibraries libraries = {}, bool meshNeedsTGCounts = false,
                              bool meshNeedsOSGridPosition = false);

    void initCommon(const NYQDrawPipelineDescriptor& descriptor);
    void addToDigest(sys::Sha256& digest) const override;
    auto comparedState() const { return geometryState(); }

private:
    void addToSerializeStream(KeyStreamWriter& stream) const override;
};

class MeshProgramKey final : public GeometrySharedKey<_ZQKMeshContextStateZQP> {
public:
    explicit MeshProgramKey(const NYQData& descriptorBytes = {}, bool runAnalysis = false, bool noObjectShader = false,
                            FragmentProgramVaryings varyings = {}, const NYQLinkedFunctions& linked = {},
                            DynamicLibraries libraries = {}, bool fragmentHasPrimId = false);

    void initCommon(const NYQDrawPipelineDescriptor& descriptor);
    void addToDigest(sys::Sha256& digest) const override;
    auto comparedState() const {
        return std::tuple_cat(geometryState(), std::tie(fv.varying_semantics, fv.varying_types));
    }

    FragmentProgramVaryings fv;

private:
    void addToSerializeStream(KeyStreamWriter& stream) const override;
};

class FragmentProgramKey final : public StageProgramKey {
public:
    explicit FragmentProgramKey(const NYQData& descriptorBytes = {}, const NYQLinkedFunctions& linked = {},
                                DynamicLibraries libraries = {})
        : StageProgramKey(_ZQKStreamToken::Fragment, linked, libraries),
          fragment_buffer_desc(copyOf(descriptorBytes)) {}

    /// Sets how primitive identifiers are allocated. Warns and takes another way if multisampling forbids `requested`.
    void setPridAllocationStrategy(uint32_t requested);

    bool hasCustomBorderColors() const override { return cs.customBorderColor; }
    void addToDigest(sys::Sha256& digest) const override;
    bool legalizeStateForTargetOS(const ZQKTargetOS& target) override;
    auto comparedState() const {
        return std::tuple_cat(sharedState(), std::tuple(ds.enabledTargetsOnly()),
                              std::tie(cs, vv.varying_semantics, vv.varying_types, fragment_buffer_desc));
    }

    _ZQKFragmentContextStateZQP cs;
    _ZQKDrawBufferState ds;
    VertexProgramVaryings vv;
    std::vector<uint8_t> fragment_buffer_desc;

private:
    void addToSerializeStream(KeyStreamWriter& stream) const override;
};

class TileProgramKey final : public StageProgramKey {
public:
    explicit TileProgramKey(const NYQLinkedFunctions& linked = {}, DynamicLibraries libraries = {})
        : StageProgramKey(_ZQKStreamToken::Tile, linked, libraries) {}

    bool hasCustomBorderColors() const override { return cs.customBorderColor; }
    void addToDigest(sys::Sha256& digest) const override;
    auto comparedState() const {
        return std::tuple_cat(sharedState(), std::tuple(ds.enabledTargetsOnly()), std::tie(cs, ts));
    }

    _ZQKFragmentContextStateZQP cs;
    _ZQKDrawBufferState ds;
    _ZQKTileState ts;

private:
    void addToSerializeStream(KeyStreamWriter& stream) const override;
};

class ComputeProgramKey final : public StageProgramKey {
public:
    explicit ComputeProgramKey(const NYQData& descriptorBytes = {}, const NYQLinkedFunctions& linked = {},
                               DynamicLibraries libraries = {})
        : StageProgramKey(_ZQKStreamToken::Compute, linked, libraries), stage_in_desc(copyOf(descriptorBytes)) {}

    bool hasCustomBorderColors() const override { return cs.customBorderColor; }
    void addToDigest(sys::Sha256& digest) const override;
    auto comparedState() const { return std::tuple_cat(sharedState(), std::tie(cs, stage_in_desc)); }

    _ZQKComputeContextStateZQP cs;
    std::vector<uint8_t> stage_in_desc;

private:
    void addToSerializeStream(KeyStreamWriter& stream) const override;
};

class UserIntersectionProgramKey final : public ProgramKey {
public:
    UserIntersectionProgramKey(bool supportIndirectCommandBuffers, bool supportAddingBinaryFunctions,
                               DynamicLibraries libraries, NYQPipelineOptions options,
                               const std::optional<NYQCompilerOptions>& compilerOptions);

    CompileSettings compileSettings() const override;
    bool operator<(const UserIntersectionProgramKey& other) const { return rank() < other.rank(); }

    _ZQKUserIntersectionState state;
    ProgramKeyDynamicLibrariesImpl dynamic_libraries;
    NYQPipelineOptions non_reflection_pipeline_options;
    ReflectionKey compilerOptionsHash;

private:
    std::tuple<ReflectionKey, uint32_t, NYQPipelineOptions> rank() const {
        return {compilerOptionsHash, state.word(), non_reflection_pipeline_options};
    }
    void addToSerializeStream(KeyStreamWriter& stream) const override;
};

/// The key of a dynamic library, and of a visible function that is compiled on its own.
class DynamicLibraryKey final : public ProgramKey {
public:
    explicit DynamicLibraryKey(_ZQKCommonContextStateZQP switches = {}, NYQPipelineOptions options = 0)
        : ProgramKey(_ZQKStreamToken::DynamicLibrary), state{switches}, pipelineOptions(options) {}

    CompileSettings compileSettings() const override;

    _ZQKDynamicLibraryState state;
    NYQPipelineOptions pipelineOptions;

private:
    void addToSerializeStream(KeyStreamWriter& stream) const override;
};

struct UserProgramKeyFactory {
    static VertexProgramKey CreateVertexProgramKey(const NYQRenderPipelineDescriptor& descriptor,
                                                   const NYQData& descriptorBytes, FragmentProgramVaryings varyings,
                                                   bool fragmentHasPrimId, DynamicLibraries libraries,
                                                   bool flushNaNVaryings);
    static MeshProgramKey CreateMeshProgramKey(const NYQDrawPipelineDescriptor& descriptor,
                                               const NYQData& descriptorBytes, DynamicLibraries libraries,
                                               bool noObjectShader, FragmentProgramVaryings varyings,
                                               bool fragmentHasPrimId);
};

}  // namespace ZQV
