/*
 * Pins down how program keys are written, identified and compared. Expected streams are given as
 * literal words and expected digest input as hex bytes, so a change to a field's place, order or
 * default shows up here. Two helpers carry most of this: feeds compares identifiers by hashing the
 * expected bytes, and shareAVariant checks that equality and hash fit together. Further tests
 * cover what keys decide or derive, such as precompilation, function names, fallbacks for older
 * systems and the packed vertex format.
 */
#include "compiler/keys/zqvs_driver_keys.h"
#include "compiler/keys/zqvs_user_keys.h"
#include "compiler/keys/zqvs_vertex_format.h"
#include "hardware/zqvs_target_arch.h"
#include "platform/nyxel/pipeline_script.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/compiled_function.h"
#include "tests/support/hex_bytes.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using Words = std::vector<uint32_t>;

using test::fromHex;

// An identifier is a hash and cannot be read back, so the expected bytes are hashed and the
// digests compared. A failure therefore tells that something differs, but not where. The null
// argument leaves out the pipeline script.
bool feeds(const ProgramKey& key, const std::string& hex) {
    const std::vector<uint8_t> bytes = fromHex(hex);
    return functionIdentifier(key, nullptr) == sys::Sha256::of(bytes.data(), bytes.size());
}

TEST(KeyStream, DriverKeys) {
    EXPECT_EQ(BareProgramKey(_ZQKStreamToken::ClearVisibilityVertex).serialize(), (Words{0x11C, 0x60}));
    EXPECT_EQ(BlitSparseProgramKey(5).serialize(), (Words{0x111, 0x349, 5, 0x60}));
    EXPECT_EQ(BlitVertexFastClearProgramKey(FastClearWord::forTexelSize(4)).serialize(),
              (Words{0x15F, 0x34A, 34, 0x60}));
    EXPECT_EQ(controlFlowPredicateKey(3).serialize(), (Words{0x12A, 0x356, 5, 0x60}));
    EXPECT_EQ(BackgroundObjectProgramKey::enumerateUberKeys()[2].serialize(),
              (Words{0x10D, 0x544, 0, 0x100, 0, 0x1142, 0, 0, 0, 0, 0, 0, 0, 0, 0x400800, 0, 0, 0x60}));

    const Words endOfTile = EndOfTileProgramKey::enumerateUberKeys()[3].serialize();
    // The size is asserted first, because the picks below reach up to index 21 and would read past
    // a shorter stream.
    ASSERT_EQ(endOfTile.size(), 24u);
    EXPECT_THAT((Words{endOfTile[1], endOfTile[2], endOfTile[21]}), ElementsAre(0x1745, 0x2000001, 0x02000000));
}

TEST(KeyStream, VertexKeyFromItsDescriptor) {
    NYQRenderPipelineDescriptor descriptor;
    // 70000 does not fit into 16 bits, and the stream keeps its low half: 70000 - 65536 = 0x1170,
    // which shifted left by 10 is the 0x45C000 inside the expected word 0x0845C200.
    descriptor.driverCompilerOptions = {{"maxNumRegisters", int64_t{70000}}, {"zqv_enable_stack_shadow", true}};
    descriptor.vertexBuffers[2].mutability = NYQMutability::Mutable;
    descriptor.vertexBuffers[3].mutability = NYQMutability::Immutable;
    descriptor.vertexDepthCompareClampMask = 9;
    descriptor.clipDistanceEnableMask = 0x81;
    descriptor.tessellationPartitionMode = 2;
    descriptor.tessellationFactorStepFunction = 1;
    descriptor.maxVertexAmplificationCount = 18;
    descriptor.inputPrimitiveTopology = NYQPrimitiveTopologyClass::Point;
    descriptor.supportAddingVertexBinaryFunctions = true;

    // The name is packed four characters to a word with the first in the lowest byte, so "abcde"
    // becomes 0x64636261 and 0x65. The bit for mutable buffer 2 is the word 4, and the clip
    // distance mask 0x81 is the low byte of 0x0A148681.
    const auto key = UserProgramKeyFactory::CreateVertexProgramKey(descriptor, {}, {"abcde", "", true}, true, {}, true);
    EXPECT_EQ(key.serialize(),
              (Words{0x103, 0x93C, 4, 0, 9, 0x0845C200, 0x0A148681, 0, 0, 0xD4B, 0x64636261, 0x65, 0, 0x60}));
    // The digest does not take the words of the stream. It gets a two-byte tag before each value,
    // little-endian, and the name as plain characters at the end.
    EXPECT_TRUE(feeds(key,
                      "1400 0100000000000000 1800 0200000000000000 1E00 0400000000000000 1A00 0200000000000000 "
                      "0800 0100000000000000 2200 0100000000000000 6162636465"));
}

TEST(KeyStream, MeshAndObjectKeysFromTheirDescriptor) {
    NYQMeshRenderPipelineDescriptor descriptor;
    descriptor.payloadMemoryLength = 64;
    descriptor.maxTotalThreadsPerMeshThreadgroup = 32;
    descriptor.maxTotalThreadsPerObjectThreadgroup = 16;
    descriptor.needsCustomBorderColorSamplers = true;
    descriptor.supportIndirectCommandBuffers = true;

    const auto mesh = UserProgramKeyFactory::CreateMeshProgramKey(descriptor, {}, {}, true, {"", "t"}, false);
    EXPECT_EQ(mesh.serialize(), (Words{0x10A, 0xB3E, 0, 0, 0, 0, 0x121, 32, 64, 0, 0, 0xD4C, 't', 0x60}));
    // The limits of 32 threads and 64 payload bytes, plain words in the stream, are the
    // little-endian 20000000 and 40000000 here.
    EXPECT_TRUE(feeds(mesh, "1400 01 1C00 01000000 0600 20000000 0800 40000000 0180 01000000 74"));

    // Built by hand and filled by initCommon, which takes the thread limit of 16 from the object
    // stage's field of the same descriptor.
    ObjectProgramKey object({}, {}, {}, true, false);
    object.initCommon(descriptor);
    EXPECT_EQ(object.serialize(), (Words{0x109, 0xB3D, 0, 0, 0, 0, 0xA, 16, 64, 0, 0, 0x60}));
    EXPECT_TRUE(feeds(object, "1400 01 0600 10000000 0800 40000000"));
    object.cs.meshNeedsOSGridPosition = 1;
    // The one flag set above adds two records to the digest, tagged 0080 and 0180; those before
    // them stay as they were.
    EXPECT_TRUE(feeds(object, "1400 01 0600 10000000 0800 40000000 0080 01000000 0180 01000000"));
}

TEST(KeyStream, FragmentAndTileRecords) {
    const Words tile = TileProgramKey().serialize();
    ASSERT_EQ(tile.size(), 38u);
    EXPECT_THAT((Words{tile[1], tile[18], tile[21], tile[33]}), ElementsAre(0x153F, 0x76543210, 0x2142, 0x2543));

    FragmentProgramKey key;
    key.cs.fragmentState.logicOpState = logicOperationCode(4);
    key.cs.fragmentState.alphaTestFunc = alphaTestCode(7);
    key.setPridAllocationStrategy(PridAllocationStrategy::AlternateLogicalTranslator);
    key.cs.blendState[1] = {1, 5, 6, 2, 1, blendOperationCode(0), blendOperationCode(4)};
    key.cs.lbrtOverride = 1;
    key.cs.usesMeshShader = 1;
    key.ds.encoded[0] = {
        .pbeSourceFormat = toUnderlying(DrawBufferFormat::F32), .outputPartitionOffset = 0x81, .packed = 1};
    const Words words = key.serialize();
    ASSERT_EQ(words.size(), 34u);
    // The last word is encoded[0]: 0x2000000 for packed, 0x81 shifted left by 12 for the partition
    // offset, and 0x11 for the format.
    EXPECT_THAT((Words{words[2], words[9], words[19], words[22]}),
                ElementsAre(0x708400, 0x0261118B, 0x10100, 0x2081011));
}

TEST(KeyDigest, WritesWhatDiffersFromTheDefaults) {
    ComputeProgramKey compute;
    // An untouched compute key adds nothing, so its identifier is the hash of no bytes at all.
    EXPECT_TRUE(feeds(compute, ""));
    compute.cs.mutableBuffers = 5;
    compute.cs.maxTotalThreadsPerThreadgroup = 256;
    EXPECT_TRUE(feeds(compute, "0C00 0500000000000000 0600 00010000"));
    // Not every untouched key is silent: tile and vertex keys each write one record even so.
    EXPECT_TRUE(feeds(TileProgramKey(), "0C00 01"));
    EXPECT_TRUE(feeds(VertexProgramKey(), "1A00 0000000000000000"));

    FragmentProgramKey fragment;
    fragment.cs.blendState[3].enable = 1;
    fragment.cs.colorMaskState.greenEnableBits = 8;
    fragment.ds.state = {.enabledBits = 8, .sampleCountPOT = 2};
    fragment.ds.encoded[3].pbeSourceFormat = toUnderlying(DrawBufferFormat::Unorm8);
    // The encoded states go in as one record of 32 bytes, four for each of eight buffers. The 24
    // zero digits are the 12 bytes of buffers 0 to 2, then comes 03 for the format of buffer 3,
    // and 38 digits fill the remaining 19 bytes.
    EXPECT_TRUE(feeds(fragment,
                      "1600 03000000 1600 01000000 1600 0008000000000000 2600 00000000 2A00 00000000 "
                      "1200 00000000 1600" +
                          std::string(24, '0') + "03" + std::string(38, '0') + " 1600 08 0C00 04 0E00 01"));
    FragmentProgramKey behindMesh;
    behindMesh.cs.usesMeshShader = 1;
    EXPECT_TRUE(feeds(behindMesh, "2600 00000000 2A00 00000000 1200 00000000 0E00 01 0080 01000000"));

    sys::Sha256 digest;
    // Counting begins once the digest exists, so only addToDigest itself is measured. It must work
    // without the heap.
    const test::AllocationCounter allocations;
    fragment.addToDigest(digest);
    EXPECT_EQ(allocations.count(), 0u);
}

// Equality has to be symmetric, and equal keys must hash alike, or a hash table would miss an
// existing variant. Unequal keys may still collide, so that is not checked.
template <class Key>
bool shareAVariant(const Key& left, const Key& right) {
    EXPECT_EQ(left == right, right == left);
    EXPECT_TRUE(left != right || ProgramKeyHash()(left) == ProgramKeyHash()(right));
    return left == right;
}

TEST(KeyEquality, OverlooksOnlyWhatCannotChangeTheProgram) {
    EXPECT_FALSE(shareAVariant(VertexProgramKey({"a", "x"}), VertexProgramKey({"a", "y"})));
    EXPECT_FALSE(
        shareAVariant(MeshProgramKey({}, false, false, {"a", "x"}), MeshProgramKey({}, false, false, {"a", "y"})));
    EXPECT_FALSE(shareAVariant(ComputeProgramKey(makeData({1})), ComputeProgramKey(makeData({2}))));
    // 3 and 11 differ only in bit 3, which must not lead to a second variant.
    EXPECT_TRUE(shareAVariant(TileDispatchVertexProgramKey(3), TileDispatchVertexProgramKey(11)));

    FragmentProgramKey first;
    // Buffers 0 and 2 are enabled and buffer 1 is not. A difference in encoded[1] is thus
    // overlooked by the fragment and blit compute keys, though not by the blit fragment key, while
    // one in encoded[2] separates the fragment keys.
    first.ds.state.enabledBits = 0b101;
    FragmentProgramKey second = first;
    second.ds.encoded[1].packed = 1;
    EXPECT_TRUE(shareAVariant(first, second));
    EXPECT_TRUE(shareAVariant(BlitComputeProgramKey(first.ds), BlitComputeProgramKey(second.ds)));
    EXPECT_FALSE(shareAVariant(BlitFragmentProgramKey(first.ds), BlitFragmentProgramKey(second.ds)));
    second.ds.encoded[2].packed = 1;
    EXPECT_FALSE(shareAVariant(first, second));

    second = first;
    second.non_reflection_pipeline_options = NYQPipelineOption::kResourceUsage;
    EXPECT_FALSE(shareAVariant(first, second));
    second = first;
    second.dynamic_libraries.dynamic_libraries_hash.emplace_back();
    EXPECT_FALSE(shareAVariant(first, second));
    // Equality is not reflexive here: a key that holds a dynamic library's hash differs even from
    // itself, so a lookup by equality cannot find it again.
    EXPECT_FALSE(shareAVariant(second, second));
}

TEST(LinkedFunctionHashes, IgnoreOrderButTellPublicFromPrivate) {
    const Ref<NYQFunction> a = test::newFunction(R"({name: "a"})"), b = test::newFunction(R"({name: "b"})");
    const auto hashes = [](const NYQLinkedFunctions& linked) {
        return ProgramKeyVisibleFunctionTableImpl(linked).visible_functions_hash;
    };
    EXPECT_EQ(hashes({.functions = {a, b}}), hashes({.functions = {b, a}}));
    EXPECT_NE(hashes({.functions = {a, b}}), hashes({.functions = {a}}));
    // The same function gives another hash when it is linked as private, so the hash covers the
    // list it came from.
    EXPECT_NE(hashes({.functions = {a}}), hashes({.privateFunctions = {a}}));
}

TEST(DriverKeys, WhichArePrecompiled) {
    EndOfTileProgramKey store;
    EXPECT_TRUE(store.isPrecompiledToPipelineCache());
    store.config = {.words = {0x2000001}, .options = _ZQKEndOfTileState::kUber};
    EXPECT_TRUE(store.isPrecompiledToPipelineCache());
    // The uber option alone does not suffice: the options stay as they were, and the changed first
    // word takes the key out of the precompiled set.
    store.config.words[0] = 2;
    EXPECT_FALSE(store.isPrecompiledToPipelineCache());

    BackgroundObjectProgramKey load;
    load.config.uber = 1;
    load.ds.state = _ZQKDrawBufferStateInternal::fromWord(0x10400C00);
    EXPECT_TRUE(load.isPrecompiledToPipelineCache());
    load.ds.state.enabledBits = 1;
    EXPECT_FALSE(load.isPrecompiledToPipelineCache());

    EXPECT_TRUE(BVHBuilderProgramKey(102 | BVHKernelWord::kAlternative).isPrecompiledToPipelineCache());
    EXPECT_FALSE(BVHBuilderProgramKey(5 | BVHKernelWord::kVerify).isPrecompiledToPipelineCache());
}

TEST(DriverKeys, FramebufferFunctionNames) {
    StatelessPSODynamicLibraryKey key;
    key.state.drawBuffer = {
        .pbeSourceFormat = toUnderlying(DrawBufferFormat::Unorm8), .numWrittenComponents = 4, .knownOnLIB = 1};
    key.state.blendState = {1, 2, 1, 2, 1, 3, 3};
    key.state.function = {.colorMask = 15, .isFloat = 1, .componentsMinusOne = 3};
    EXPECT_EQ(key.serialize(), (Words{0x162, 0x963, 512, 0, 0x100083, 0, 0x03611045, 0x1A01F, 0, 0x60}));
    // The number in blend(...) is the blend state's word in decimal: 0x03611045 is 56692805. v4
    // follows from componentsMinusOne = 3.
    EXPECT_EQ(key.functionName(),
              "zqk.write_framebuffer.Unorm8.4.RGBA.vouchedNoLIBSpilling.blend(56692805)"
              ".color_mask(15).v4f16.rtz(0)");
}

TEST(FragmentKey, LegalizesFormatsForOlderSystems) {
    FragmentProgramKey key;
    key.ds.encoded[4] = {.pbeSourceFormat = toUnderlying(DrawBufferFormat::SRGBXR10), .packed = 1};
    EXPECT_TRUE(key.legalizeStateForTargetOS({}));
    EXPECT_TRUE(key.legalizeStateForTargetOS({0x0E00, 0xFFFF}));
    EXPECT_EQ(key.ds.encoded[4].word(), 0x2000016u);
    // The key is changed in place, so the calls have to go from newer to older systems. Here the
    // format 0x16 becomes 0x0F, while the packed bit 0x2000000 stays.
    EXPECT_TRUE(key.legalizeStateForTargetOS({0x0D00, 0xFFFF}));
    EXPECT_EQ(key.ds.encoded[4].word(), 0x200000Fu);
    key.ds.encoded[5].pbeSourceFormat = toUnderlying(DrawBufferFormat::Unknown);
    // An unknown format has no replacement, which the caller learns from the result.
    EXPECT_FALSE(key.legalizeStateForTargetOS({0x0D00, 0xFFFF}));
}

TEST(FragmentKey, MultisamplingRulesOutTheTranslatorAndSaysSoOnce) {
    // The message appears once only, so the test has a process of its own, where no earlier test
    // can have used it up.
    test::runInChildProcess([] {
        FragmentProgramKey key;
        key.ds.state.sampleCountPOT = 2;
        const auto request = [&] { key.setPridAllocationStrategy(PridAllocationStrategy::LogicalTranslator); };
        EXPECT_THAT(test::captureStandardError(request), testing::EndsWith("switching to default\n\n"));
        EXPECT_EQ(key.cs.fragmentState.pridAllocationStrategy, PridAllocationStrategy::Default);
        EXPECT_EQ(test::captureStandardError(request), "");
        // With an enabled buffer the fallback is another one, and its message is still printed
        // although the first has been given.
        key.ds.state.enabledBits = 1;
        EXPECT_THAT(test::captureStandardError(request), testing::EndsWith("conservative acquire\n\n"));
        EXPECT_EQ(key.cs.fragmentState.pridAllocationStrategy, PridAllocationStrategy::ConservativeAcquire);
    });
}

TEST(ReflectionKeys, TellNoOptionsFromEmptyOnesAndValuesApart) {
    const auto keyOf = [](const std::optional<NYQCompilerOptions>& options) {
        ReflectionKey key;
        key.initGPUCompilerSPIOptionsHash(options);
        return key.gpuCompilerSPIOptionsHash;
    };
    // No options give the zero hash, empty options the hash of no bytes. So the two cases cannot
    // be confused.
    EXPECT_EQ(keyOf(std::nullopt), NYQHash{});
    EXPECT_EQ(keyOf(NYQCompilerOptions{}), sys::Sha256().finish());
    EXPECT_NE(keyOf(NYQCompilerOptions{{"a", true}}), keyOf(NYQCompilerOptions{{"a", false}}));
}

TEST(TargetArch, FeatureProfiles) {
    EXPECT_EQ(ZQKTargetArchToFeatureProfile(0x10020), 11u);
    EXPECT_EQ(ZQKTargetArchToFeatureProfile(0x30016), 9u);
    EXPECT_EQ(ZQKTargetArchToFeatureProfile(0x10016), kNoFeatureProfile);
}

TEST(VertexFormat, PacksOnlyActiveBuffers) {
    // Only attribute 2 should come out. Attribute 0 has no format set, attribute 4 reads buffer 5,
    // which has no layout, and attribute 5 names buffer 40.
    NYQStageInputDescriptor vertices;
    vertices.attributes[0] = {.bufferIndex = 1};
    vertices.attributes[2] = {.format = NYQAttributeFormat::Half3, .offset = 12, .bufferIndex = 3};
    vertices.attributes[4] = {.format = NYQAttributeFormat::Half3, .bufferIndex = 5};
    vertices.attributes[5] = {.format = NYQAttributeFormat::Half3, .bufferIndex = 40};
    vertices.layouts[1].stride = 4;
    vertices.layouts[3] = {.stride = 16, .stepRate = 5};
    // In order: attribute 2, its format, buffer 3 and offset 12, then layout 3 with its stride of
    // 16. The step function and the rate of 5 follow in each expectation.
    const std::string packed = "02000000 07000000 03000000 0C00000000000000 03000000 1000000000000000 ";
    const auto formatOf = [](const auto& descriptor, std::string* text = nullptr) {
        return GetSerializedVertexFormat(*newPipelineScript(descriptor), text);
    };

    NYQRenderPipelineDescriptor render;
    std::string text;
    EXPECT_FALSE(formatOf(render, &text));
    EXPECT_EQ(text, "");
    render.vertexDescriptor.emplace();
    // A descriptor without active buffers is reported in the text, whereas a missing one above
    // fails silently.
    EXPECT_FALSE(formatOf(render, &text));
    EXPECT_EQ(text, "No active buffer found ");
    render.vertexDescriptor = vertices;
    render.tessellationControlPointIndexType = 2;
    EXPECT_EQ(formatOf(render), fromHex(packed + "01000000 0500000000000000"));
    render.vertexDescriptor->layouts[3].stepFunction = NYQStepFunction::PerPatchControlPoint;
    // The control point index type 2 is written only now that a layout steps per control point;
    // the same value left no trace in the format before.
    EXPECT_EQ(formatOf(render), fromHex(packed + "04000000 0500000000000000 0200"));

    NYQComputePipelineDescriptor compute;
    vertices.indexBufferIndex = 6;
    compute.stageInputDescriptor = vertices;
    EXPECT_EQ(formatOf(compute), fromHex(packed + "01000000 0500000000000000 0000 0600"));
    // The script of a pipeline is part of the identifier, even when the keys are the same.
    EXPECT_NE(functionIdentifier(ComputeProgramKey(), newPipelineScript(compute)),
              functionIdentifier(ComputeProgramKey(), nullptr));
}

}  // namespace
}  // namespace ZQV
