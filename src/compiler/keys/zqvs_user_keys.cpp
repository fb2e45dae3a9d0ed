/*
 * Turns pipeline descriptors into the keys of application shader stages and writes those keys out
 * as streams. Vertex, object and mesh keys are filled in two steps: the constructor takes linked
 * functions, libraries and facts about neighbouring stages, then initCommon() copies the
 * descriptor's fields. Linked functions, dynamic libraries and compiler options enter a key as
 * hashes or UUIDs, not as contents. The options hash and the instrumentation bits are not written
 * by addToSerializeStream() but handed over by compileSettings().
 */
#include "compiler/keys/zqvs_user_keys.h"

#include "support/zqvs_bits.h"
#include "support/zqvs_diagnostics.h"

#include <algorithm>
#include <bit>

namespace ZQV {

using Token = _ZQKStreamToken;

namespace {

// An empty text adds no record, so a stream may hold both records, one or neither. The tokens tell
// them apart.
void writeVaryings(KeyStreamWriter& stream, const auto& varyings) {
    stream.textRecord(Token::VaryingSemantics, varyings.varying_semantics);
    stream.textRecord(Token::VaryingTypes, varyings.varying_types);
}

// Adds two entries for a list that isn't empty: the XOR of the functions' bitcode hashes, which
// doesn't depend on their order, and an entry filled with `mark`, which records the kind of list.
// An empty list adds nothing.
void appendFunctionList(std::vector<NYQHash>& hashes, const NYQLinkedFunctions::Functions& functions, uint8_t mark) {
    if (functions.empty()) {
        return;
    }
    NYQHash all{};
    for (const Ref<NYQFunction>& function : functions) {
        std::ranges::transform(all, function->bitCodeHash(), all.begin(), std::bit_xor<uint8_t>());
    }
    hashes.push_back(all);
    hashes.emplace_back().fill(mark);
}

// Binary archives contain results of hashOf(), so it must not use the standard library's hash functions.

uint64_t hashOf(std::string_view text) {
    return loadUnaligned<uint64_t>(sys::Sha256::of(text.data(), text.size()).data());
}
// The prefix keeps numbers apart from texts that spell them: 5 is hashed as "number 5", while the
// text "5" is hashed as it stands.
uint64_t hashOf(int64_t number) {
    return hashOf("number " + std::to_string(number));
}
// A flag hashes like the number 0 or 1, so an option set to true gives the same key as one set to
// 1. The conversion selects the overload for numbers; without it the function would call itself.
// Pass texts as string objects or views, because a bare string literal would convert to bool and
// end up here.
uint64_t hashOf(bool flag) {
    return hashOf(int64_t{flag});
}
uint64_t hashOf(std::monostate) {
    return 0;
}

/// Leaves out options that only ask for statistics, as they don't change the code.
CompileSettings settingsOf(NYQPipelineOptions options, const ReflectionKey& compilerOptions = {}) {
    // Bits outside the geometry mask are dropped here, so a caller that needs debug
    // instrumentation in any case adds that bit to the result. The bit_cast compiles only while
    // the options hash has exactly the 32 bytes of the eight switches.
    return {options & (kGeometryNonReflectionOptions & ~NYQPipelineOption::kCompilerStatistics),
            std::bit_cast<std::array<uint32_t, 8>>(compilerOptions.gpuCompilerSPIOptionsHash)};
}

// test_and_set() returns the previous value in one atomic step, so only one caller prints even if
// several threads arrive together.
void warnOnce(std::atomic_flag& hasWarned, const char* text) {
    if (!hasWarned.test_and_set()) {
        printNotice("%s", text);
    }
}

}  // namespace

// Without options the hash stays zero. A list that is present but empty gives the SHA-256 of no
// data, which is not zero, so callers that want to treat it as absent must check first. Each
// option contributes 16 bytes, the hash of its name and that of its value, in the order in which
// the container yields them.
void ReflectionKey::initGPUCompilerSPIOptionsHash(const std::optional<NYQCompilerOptions>& options) {
    gpuCompilerSPIOptionsHash = {};
    if (!options) {
        return;
    }
    sys::Sha256 digest;
    for (const auto& [name, value] : *options) {
        const uint64_t hashes[] = {hashOf(name), std::visit([](const auto& kind) { return hashOf(kind); }, value)};
        digest.update(hashes, sizeof hashes);
    }
    gpuCompilerSPIOptionsHash = digest.finish();
}

CompileSettings StageProgramKey::compileSettings() const {
    return settingsOf(non_reflection_pipeline_options, compilerOptionsHash);
}

void StageProgramKey::takeCommonState(const NYQPipelineDescriptor& descriptor) {
    // An empty list of compiler options counts as none, so that keys match those in existing archives.
    if (descriptor.gpuCompilerSPIOptions && !descriptor.gpuCompilerSPIOptions->empty()) {
        compilerOptionsHash.initGPUCompilerSPIOptionsHash(descriptor.gpuCompilerSPIOptions);
    }
    // The three levels are narrowed to one byte each by saturation, so that a large level can't
    // wrap round to a small one.
    if (const std::optional<NYQProfileControl>& profile = descriptor.profileControl) {
        profileControl = {saturate<uint8_t>(profile->uscCliqueTraceLevel), saturate<uint8_t>(profile->uscEmitPosition),
                          saturate<uint8_t>(profile->uscEmitThreadControlFlow)};
    }
}

// The UUIDs are stored in the order of the list, so the same libraries in another order give
// another sequence.
ProgramKeyDynamicLibrariesImpl::ProgramKeyDynamicLibrariesImpl(DynamicLibraries libraries) {
    for (const Ref<NYQDynamicLibrary>& library : libraries) {
        dynamic_libraries_hash.push_back(library->libraryUUID());
    }
}

ProgramKeyVisibleFunctionTableImpl::ProgramKeyVisibleFunctionTableImpl(const NYQLinkedFunctions& linked) {
    constexpr uint8_t kPublicMark = 0;
    constexpr uint8_t kPrivateMark = 1;
    // Public functions come first. A single public function with hash H gives the entries H and
    // all zeros; the same function as a private one gives H and a hash filled with ones bytes
    // (0x01), so the two keys differ.
    appendFunctionList(visible_functions_hash, linked.functions, kPublicMark);
    appendFunctionList(visible_functions_hash, linked.privateFunctions, kPrivateMark);
}

// Bit n stands for buffer n: if only buffers 0 and 2 are mutable, the mask is 1 | 4 = 5. The flag
// is widened before the shift so that indices above 31 work. The list must not have more than 64
// buffers.
uint64_t mutableBufferMask(const NYQPipelineBuffers& buffers) {
    uint64_t mask = 0;
    for (size_t index = 0; index < buffers.size(); ++index) {
        mask |= uint64_t{buffers[index].mutability == NYQMutability::Mutable} << index;
    }
    return mask;
}

bool mayLinkBinaryFunctions(const NYQStageView& stage) {
    return stage.supportAddingBinaryFunctions || !stage.linkedFunctions.binaryFunctions.empty();
}

// Returns 0 for a missing option and for one that is neither a number nor a flag. A flag gives 0
// or 1. Numbers are converted to unsigned, so -1 comes back as the largest 64-bit value.
uint64_t driverCompilerOption(const NYQCompilerOptions& options, std::string_view name) {
    const auto entry = options.find(name);
    if (entry == options.end()) {
        return 0;
    }
    if (const auto* number = std::get_if<int64_t>(&entry->second)) {
        return *number;
    }
    const auto* flag = std::get_if<bool>(&entry->second);
    return flag && *flag;
}

_ZQKCommonContextStateZQP descriptorSwitches(const NYQCompilerOptions& driverCompilerOptions, bool mayLinkBinary) {
    _ZQKCommonContextStateZQP common;
    common.disableTextureRWBoundsCheck =
        driverCompilerOption(driverCompilerOptions, "disableTextureRWBoundsCheck") != 0;
    common.mayLinkBinaryFunctions = mayLinkBinary;
    // Saturation keeps a request beyond 32 bits at the top of the range, where plain truncation
    // could turn it into a small number. A missing option gives 0.
    common.maxTempRegisters = saturate<uint32_t>(driverCompilerOption(driverCompilerOptions, "maxNumRegisters"));
    common.enableStackShadow = driverCompilerOption(driverCompilerOptions, "zqv_enable_stack_shadow") != 0;
    return common;
}

VertexProgramKey::VertexProgramKey(FragmentProgramVaryings varyings, const NYQData& descriptorBytes,
                                   const NYQLinkedFunctions& linked, DynamicLibraries libraries, bool fragmentHasPrimId)
    : GeometrySharedKey(Token::Vertex, descriptorBytes, linked, libraries), fv(std::move(varyings)) {
    // Reads the member `fv`, not the parameter, which has already been moved from.
    cs.manufactureUnlinkedVaryings = fv.manufacture_unlinked_varyings;
    hasPrimId = fragmentHasPrimId;
}

void VertexProgramKey::initCommon(const NYQRenderPipelineDescriptor& descriptor) {
    initGeometry(descriptor, descriptor.vertexStage());
    cs.pcf.depthCompareClampMask = descriptor.vertexDepthCompareClampMask;
    cs.clipDistanceEnableMask = descriptor.clipDistanceEnableMask;
    cs.partition_mode = descriptor.tessellationPartitionMode;
    cs.step_function = descriptor.tessellationFactorStepFunction;
    cs.tessFactorFormat = descriptor.tessellationFactorFormat;
    cs.vertex_amplification_mode = descriptor.vertexAmplificationMode;
    cs.max_vertex_amplification_count = descriptor.maxVertexAmplificationCount;
    cs.customBorderColor = descriptor.needsCustomBorderColorSamplers;
    // Both conditions are needed: points that are not rasterized leave the switch off, as does any
    // other topology.
    cs.addDefaultPointSize =
        descriptor.isRasterizationEnabled && descriptor.inputPrimitiveTopology == NYQPrimitiveTopologyClass::Point;
    // Takes the value from the common switches, not from the descriptor, so it must stay behind
    // whatever fills `cs.common`.
    cs.supportExternalVisibleFunctions = cs.common.mayLinkBinaryFunctions;
}

void VertexProgramKey::addToSerializeStream(KeyStreamWriter& stream) const {
    stream.record(Token::VertexState, cs);
    writeVaryings(stream, fv);
}

ObjectProgramKey::ObjectProgramKey(const NYQData& descriptorBytes, const NYQLinkedFunctions& linked,
                                   DynamicLibraries libraries, bool meshNeedsTGCounts, bool meshNeedsOSGridPosition)
    : GeometrySharedKey(Token::Object, descriptorBytes, linked, libraries) {
    // These two flags come from the caller, since initCommon() sees only the descriptor and
    // doesn't set them.
    cs.meshNeedsTGCounts = meshNeedsTGCounts;
    cs.meshNeedsOSGridPosition = meshNeedsOSGridPosition;
}

void ObjectProgramKey::initCommon(const NYQDrawPipelineDescriptor& descriptor) {
    initGeometry(descriptor, descriptor.objectStage());
    cs.maxTotalThreadsPerThreadgroup = descriptor.maxTotalThreadsPerObjectThreadgroup;
    cs.payloadMemoryLength = descriptor.payloadLength();
    cs.maxVertexAmplificationCount = descriptor.maxVertexAmplificationCount;
}

void ObjectProgramKey::addToSerializeStream(KeyStreamWriter& stream) const {
    stream.record(Token::ObjectState, cs);
}

MeshProgramKey::MeshProgramKey(const NYQData& descriptorBytes, bool runAnalysis, bool noObjectShader,
                               FragmentProgramVaryings varyings, const NYQLinkedFunctions& linked,
                               DynamicLibraries libraries, bool fragmentHasPrimId)
    : GeometrySharedKey(Token::Mesh, descriptorBytes, linked, libraries), fv(std::move(varyings)) {
    // As in the vertex key, the varyings now live in the member, and the parameter is no longer
    // usable.
    cs.manufactureUnlinkedVaryings = fv.manufacture_unlinked_varyings;
    cs.runAnalysis = runAnalysis;
    cs.noObjectShader = noObjectShader;
    hasPrimId = fragmentHasPrimId;
}

void MeshProgramKey::initCommon(const NYQDrawPipelineDescriptor& descriptor) {
    initGeometry(descriptor, descriptor.meshStage());
    cs.maxTotalThreadsPerThreadgroup = descriptor.maxTotalThreadsPerMeshThreadgroup;
    cs.payloadMemoryLength = descriptor.payloadLength();
    cs.maxVertexAmplificationCount = descriptor.maxVertexAmplificationCount;
    cs.customBorderColor = descriptor.needsCustomBorderColorSamplers;
}

void MeshProgramKey::addToSerializeStream(KeyStreamWriter& stream) const {
    stream.record(Token::MeshState, cs);
    writeVaryings(stream, fv);
}

// Depends on the sample count and the enabled targets in `ds`, so these must be set before the
// call. The two translator strategies are replaced only for multisampled targets: by
// ConservativeAcquire if any target is enabled, otherwise by Default. Every other request is
// stored unchanged.
void FragmentProgramKey::setPridAllocationStrategy(uint32_t requested) {
    using Strategy = PridAllocationStrategy;
    // Function statics are shared by all keys, so each of the two messages appears at most once
    // per process.
    static std::atomic_flag warnedWithTargets;
    static std::atomic_flag warnedWithoutTargets;

    const bool translates =
        requested == Strategy::LogicalTranslator || requested == Strategy::AlternateLogicalTranslator;
    if (!translates || !ds.state.isMultisampled()) {
        cs.fragmentState.pridAllocationStrategy = requested;
    } else if (ds.state.enabledBits != 0) {
        warnOnce(warnedWithTargets,
                 "ZQV: WARNING: MSAA & logical translator PRID strategy requested, switching to "
                 "conservative acquire\n\n");
        cs.fragmentState.pridAllocationStrategy = Strategy::ConservativeAcquire;
    } else {
        warnOnce(warnedWithoutTargets,
                 "ZQV: WARNING: MSAA & logical translator PRID strategy requested & no render "
                 "targets, switching to default\n\n");
        cs.fragmentState.pridAllocationStrategy = Strategy::Default;
    }
}

bool FragmentProgramKey::legalizeStateForTargetOS(const ZQKTargetOS& target) {
    // The first operating-system versions that support all render-target formats. Each platform has its own 16 bits.
    constexpr uint64_t kFirstVersions = 0x01000A0011000E00;
    // The mask cuts out the platform's field on both sides. With a mask of 0xFFFF the limit is
    // 0x0E00: a version of 0x0E01 returns here with the key unchanged, while 0x0D05 goes on to the
    // formats below. An empty mask compares 0 with 0 and also returns true.
    if ((target.version & target.platformMask) >= (kFirstVersions & target.platformMask)) {
        return true;
    }

    // Converts the formats in place. If an unknown format ends the loop, buffers before it may
    // already have been changed although the result is false.
    for (ZQKDrawBuffer& buffer : ds.encoded) {
        if (buffer.format() == DrawBufferFormat::Unknown) {
            return false;
        }
        if (buffer.format() == DrawBufferFormat::SRGBXR10) {
            buffer.setFormat(DrawBufferFormat::XR10);
        }
    }
    return true;
}

void FragmentProgramKey::addToSerializeStream(KeyStreamWriter& stream) const {
    stream.record(Token::FragmentState, cs);
    stream.record(Token::DrawBufferState, ds);
    writeVaryings(stream, vv);
}

void TileProgramKey::addToSerializeStream(KeyStreamWriter& stream) const {
    // Shares the FragmentState token with fragment keys. The stream's first word, made from the
    // key's own stream type, says which program the record belongs to.
    stream.record(Token::FragmentState, cs);
    stream.record(Token::DrawBufferState, ds);
    stream.record(Token::TileState, ts);
}

void ComputeProgramKey::addToSerializeStream(KeyStreamWriter& stream) const {
    stream.record(Token::ComputeState, cs);
}

UserIntersectionProgramKey::UserIntersectionProgramKey(bool supportIndirectCommandBuffers,
                                                       bool supportAddingBinaryFunctions, DynamicLibraries libraries,
                                                       NYQPipelineOptions options,
                                                       const std::optional<NYQCompilerOptions>& compilerOptions)
    : ProgramKey(Token::UserIntersection),
      state{.supportIndirectCommandBuffers = supportIndirectCommandBuffers,
            .supportAddingBinaryFunctions = supportAddingBinaryFunctions},
      dynamic_libraries(libraries),
      non_reflection_pipeline_options(options & (kNonReflectionOptions | NYQPipelineOption::kDebugInstrumentation)) {
    compilerOptionsHash.initGPUCompilerSPIOptionsHash(compilerOptions);
}

CompileSettings UserIntersectionProgramKey::compileSettings() const {
    CompileSettings settings = settingsOf(non_reflection_pipeline_options, compilerOptionsHash);
    // settingsOf() filters with the geometry mask, so the debug bit is added again from the stored
    // options.
    settings.instrumentation |= non_reflection_pipeline_options & NYQPipelineOption::kDebugInstrumentation;
    return settings;
}

void UserIntersectionProgramKey::addToSerializeStream(KeyStreamWriter& stream) const {
    stream.record(Token::UserIntersectionConfig, state);
}

CompileSettings DynamicLibraryKey::compileSettings() const {
    // No options hash is passed, so the settings use that of a default ReflectionKey.
    CompileSettings settings = settingsOf(pipelineOptions);
    // The key has no field of its own for debug instrumentation, so the option is passed in the settings.
    settings.instrumentation |= pipelineOptions & NYQPipelineOption::kDebugInstrumentation;
    return settings;
}

void DynamicLibraryKey::addToSerializeStream(KeyStreamWriter& stream) const {
    stream.record(Token::DynamicLibraryConfig, state);
}

VertexProgramKey UserProgramKeyFactory::CreateVertexProgramKey(const NYQRenderPipelineDescriptor& descriptor,
                                                               const NYQData& descriptorBytes,
                                                               FragmentProgramVaryings varyings, bool fragmentHasPrimId,
                                                               DynamicLibraries libraries, bool flushNaNVaryings) {
    VertexProgramKey key(std::move(varyings), descriptorBytes, descriptor.vertexLinkedFunctions, libraries,
                         fragmentHasPrimId);
    // initCommon() must run before the key is used, since the constructor doesn't read the
    // descriptor's tessellation, amplification or clipping fields. The NaN flag isn't part of the
    // descriptor and is set separately.
    key.initCommon(descriptor);
    key.cs.enableFlushNANVaryings = flushNaNVaryings;
    return key;
}

MeshProgramKey UserProgramKeyFactory::CreateMeshProgramKey(const NYQDrawPipelineDescriptor& descriptor,
                                                           const NYQData& descriptorBytes, DynamicLibraries libraries,
                                                           bool noObjectShader, FragmentProgramVaryings varyings,
                                                           bool fragmentHasPrimId) {
    // Keys made here never ask for the analysis run: the `false` is `runAnalysis`.
    MeshProgramKey key(descriptorBytes, false, noObjectShader, std::move(varyings), descriptor.meshLinkedFunctions,
                       libraries, fragmentHasPrimId);
    key.initCommon(descriptor);
    return key;
}

}  // namespace ZQV
