// What a newer descriptor says must all stand in the classic one from which the pipeline is built. Each test sets every
// member, and fails when there is one that it does not know.
#include "programs/factory/newer/zqva_descriptor_conversion.h"
#include "programs/pipelines/zqva_binary_function.h"
#include "tests/programs/pipeline_fixture.h"
#include "tests/support/member_coverage.h"

#include <nyxel/pixel_format.h>

#include <gmock/gmock.h>

#include <cinttypes>
#include <source_location>

namespace ZQV {
namespace {

using testing::ElementsAre;
using testing::Pair;
using StaticLinking = NYQ4StaticLinkingDescriptor;
using DynamicLinking = NYQ4PipelineStageDynamicLinkingDescriptor;
using Where = std::source_location;

// Takes a copy, so that clearing the padding does not touch the caller's object. Padding bytes
// have no defined value and could make two equal structs look different.
template <class T>
std::string bytesOf(T value) {
#if __has_builtin(__builtin_clear_padding)
    __builtin_clear_padding(&value);
#endif
    // The length is passed along with the pointer, so zero bytes inside the value do not end the
    // string.
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

// Compares trivially copyable types by their bytes, which also works for structs that have no
// `operator==`. Strings, containers and other types that own something are compared with `==`,
// because their bytes hold pointers rather than contents.
template <class T>
bool areSame(const T& left, const T& right) {
    if constexpr (std::is_trivially_copyable_v<T>) {
        return bytesOf(left) == bytesOf(right);
    } else {
        return left == right;
    }
}

// Takes the members by reference, so that the coverage sees them in place inside `object`. A
// member that is not passed is named in the failure text, which is how a newly added member gets
// noticed.
template <class Struct>
void expectAllMembersAmong(const Struct& object, const auto&... members) {
    test::MemberCoverage<Struct> coverage(object);
    (coverage.note(members), ...);
    EXPECT_EQ(coverage.missing(), "") << "is not set";
}

/// The members that a newer descriptor has for one stage.
struct NewerStage {
    // These are references into descriptors owned by the test, so `setStage` writes straight
    // through them. They let one function fill stages whose members have different names in each
    // kind of pipeline.
    NYQ4FunctionDescriptorRef& function;
    StaticLinking& staticLinking;
    bool& supportBinaryLinking;
    // This one lies in a separate linking descriptor that is handed to the conversion beside the
    // pipeline descriptor, so it is not noted in the coverage of the pipeline.
    DynamicLinking& dynamicLinking;
};

// Holds the steps shared by the conversion tests. A test fills a `Whole` through the set
// functions, which store each value in the newer descriptor and queue a check for the classic one.
// `expectWhole` then converts once and runs the queued checks on the result. Nothing is compared
// before that call, so a test that leaves it out would pass without testing the conversion.
class DescriptorConversion : public PipelineTest {
protected:
    /// A newer descriptor whose members are set one by one, and what each must become.
    template <class Newer, class Classic>
    struct Whole : Newer {
        /// `Expected` is the value itself if it is left out.
        template <class Member, class Holder, class Expected = Member>
        void set(Member& member, const std::type_identity_t<Member>& value, Expected Holder::* classicMember,
                 const std::optional<std::type_identity_t<Expected>>& expected = {}, Where where = Where::current()) {
            // `member` has to be a member of this very object, since it is noted by reference. The
            // value's type is not deduced, so callers can pass literals and braced lists such as
            // {32, 2, 1}.
            coverage.note(member);
            // If the value equalled the default, a conversion that dropped the member would still
            // give the expected result. `where` defaults to the place of the call, so the message
            // points at the line that called `set`.
            EXPECT_FALSE(areSame(member, value)) << "line " << where.line() << " sets the default";
            member = value;
            // A value that converts implicitly is its own expectation unless the caller gives
            // another. For other types, such as a state enum that becomes a bool, the caller must
            // pass `expected`, because it is dereferenced without a check.
            if constexpr (std::is_convertible_v<Member, Expected>) {
                expect(classicMember, expected ? *expected : static_cast<Expected>(value), where);
            } else {
                expect(classicMember, *expected, where);
            }
        }
        template <class Holder, class Expected>
        void expect(Expected Holder::* classicMember, const std::type_identity_t<Expected>& expected,
                    Where where = Where::current()) {
            // The lambda copies the member pointer, the expected value and the location, because
            // it runs later in `expectWhole`, when the arguments of this call are gone.
            checks.push_back([=](const Classic& classic) {
                EXPECT_TRUE(areSame(classic.*classicMember, expected)) << "line " << where.line();
            });
        }

        // The `Newer` base is constructed before the members, so it already has its default values
        // when the coverage is built from it.
        test::MemberCoverage<Newer> coverage{*this};
        std::vector<std::function<void(const Classic&)>> checks{};
    };

    // Describes the library's one function, "shade", specialized under the given name. That name
    // is what the checks later use to tell apart functions that all come from the same source.
    NYQ4FunctionDescriptorRef callee(const std::string& name) const {
        const auto inner = std::make_shared<NYQ4LibraryFunctionDescriptor>(library_, "shade");
        expectAllMembersAmong(*inner, inner->library, inner->name);
        auto descriptor = std::make_shared<NYQ4SpecializedFunctionDescriptor>();
        descriptor->functionDescriptor = inner;
        descriptor->specializedName = name;
        descriptor->constantValues["level"] = {1};
        expectAllMembersAmong(*descriptor, descriptor->functionDescriptor, descriptor->specializedName,
                              descriptor->constantValues);
        return descriptor;
    }

    // Fills one stage of the newer descriptor and queues the check of its classic counterpart.
    // Function names are built from the stage name, so a function that ends up in the wrong stage
    // or the wrong list is noticed.
    void setStage(auto& whole, const std::string& name, const NewerStage& newer, auto stageOfClassic) {
        whole.coverage.note(newer.function);
        whole.coverage.note(newer.staticLinking);
        whole.coverage.note(newer.supportBinaryLinking);
        newer.function = callee(name);
        newer.supportBinaryLinking = true;

        StaticLinking& linked = newer.staticLinking;
        linked.functionDescriptors = {callee(name + " public")};
        linked.privateFunctionDescriptors = {callee(name + " private")};
        // The group reuses the private functions, so the check below expects the " private" name
        // in it.
        linked.groups["group"] = linked.privateFunctionDescriptors;
        expectAllMembersAmong(linked, linked.functionDescriptors, linked.privateFunctionDescriptors, linked.groups);

        DynamicLinking& dynamic = newer.dynamicLinking;
        // The depth depends on the length of the stage name, so that stages of one pipeline
        // differ: fragment gets 10, object 8 and mesh 6. Stages mixed up by the conversion would
        // show a wrong depth.
        dynamic.maxCallStackDepth = 2 + name.size();
        dynamic.binaryLinkedFunctions = {
            compiler_->newBinaryFunctionWithDescriptor({.functionDescriptor = callee(name + " binary")}, {}, &error)};
        const Ref<NYQDynamicLibrary> preloaded = device->newDynamicLibrary(*library_, &error);
        dynamic.preloadedLibraries = {preloaded};
        expectAllMembersAmong(dynamic, dynamic.maxCallStackDepth, dynamic.binaryLinkedFunctions,
                              dynamic.preloadedLibraries);

        // Copies the name, the stage accessor and the preloaded library. `newer` is left out of
        // the lambda, since it may be a temporary that is gone when the check runs.
        whole.checks.push_back([=](const auto& classic) {
            SCOPED_TRACE(name);
            const NYQStageView stage = (classic.*stageOfClassic)();
            // Builds a matcher for a list with exactly one function, so a lost function and a
            // duplicated one both fail.
            const auto named = [&](const char* suffix) {
                return ElementsAre(
                    testing::ResultOf([](const auto& function) { return function->name(); }, name + suffix));
            };
            // Stops this check if the stage has no function, because the next line dereferences
            // it.
            ASSERT_TRUE(stage.function);
            EXPECT_EQ(stage.function->name(), name);
            EXPECT_THAT(stage.linkedFunctions.functions, named(" public"));
            EXPECT_THAT(stage.linkedFunctions.privateFunctions, named(" private"));
            EXPECT_THAT(stage.linkedFunctions.binaryFunctions, named(" binary"));
            EXPECT_THAT(stage.linkedFunctions.groups, ElementsAre(Pair("group", named(" private"))));
            EXPECT_THAT(stage.preloadedLibraries, ElementsAre(preloaded));
            EXPECT_EQ(stage.maxCallStackDepth, 2 + name.size());
            EXPECT_TRUE(stage.supportAddingBinaryFunctions);
        });
    }

    void setCommon(auto& whole) {
        whole.set(whole.label, "labelled", &NYQPipelineDescriptor::label);
        whole.coverage.note(whole.options);  // They are converted by themselves.
    }
    // Adds the members that compute, render and mesh pipelines share. The tile test calls
    // `setCommon` directly instead.
    void setIndirect(auto& whole) {
        using Classic = NYQPipelineDescriptor;
        setCommon(whole);
        // The newer descriptor has a state where the classic one has a bool, hence the separate
        // expected value.
        whole.set(whole.supportIndirectCommandBuffers, NYQ4State::Enabled, &Classic::supportIndirectCommandBuffers,
                  true);
        whole.set(whole.resourceIndex, 7, &Classic::resourceIndex);
        whole.set(whole.forceResourceIndex, true, &Classic::forceResourceIndex);
    }
    // Serves the compute and tile tests. The two values agree with each other: 32 x 2 x 1 is 64
    // threads.
    void setSingle(auto& whole) {
        using Classic = NYQSingleStagePipelineDescriptor;
        whole.set(whole.maxTotalThreadsPerThreadgroup, 64, &Classic::maxTotalThreadsPerThreadgroup);
        whole.set(whole.requiredThreadsPerThreadgroup, {32, 2, 1}, &Classic::requiredThreadsPerThreadgroup);
    }
    // Sets what render and mesh pipelines share, including their fragment stage. The callers add
    // their own geometry stages and then call `expectWhole`.
    void setDraw(auto& whole, DynamicLinking& fragmentLinking) {
        using Classic = NYQDrawPipelineDescriptor;
        setIndirect(whole);
        setStage(whole, "fragment",
                 {whole.fragmentFunctionDescriptor, whole.fragmentStaticLinkingDescriptor,
                  whole.supportFragmentBinaryLinking, fragmentLinking},
                 &Classic::fragmentStage);
        // Slots 3 to 5 are used rather than the first ones, so that attachments moved to other
        // slots are noticed.
        NYQPipelineColorAttachments colors;
        // The four blend factors and the two operations all differ, so swapping source with
        // destination or color with alpha changes the result.
        colors[3] = {NYQPixelFormat::RGBA8,       NYQBlendingState::Enabled,        NYQBlendFactor::SourceColor,
                     NYQBlendFactor::SourceAlpha, NYQBlendFactor::DestinationColor, NYQBlendFactor::DestinationAlpha,
                     NYQBlendOperation::Min,      NYQBlendOperation::Max,           NYQColorWriteMask::kGreen};
        colors[4] = {.pixelFormat = NYQPixelFormat::R32F, .writeMask = NYQColorWriteMask::kBlue};
        // The unspecialized blending state and write mask have to come through as such and not
        // turn into a definite setting.
        colors[5] = {.pixelFormat = NYQPixelFormat::RGBA8,
                     .blendingState = NYQBlendingState::Unspecialized,
                     .writeMask = NYQColorWriteMask::kUnspecialized};
        whole.set(whole.colorAttachments, colors, &Classic::colorAttachments);
        whole.set(whole.colorAttachmentMappingState, NYQColorAttachmentMappingState::Inherited,
                  &Classic::colorAttachmentMappingState);
        // The two sample counts differ, so taking one for the other fails.
        whole.set(whole.rasterSampleCount, 4, &Classic::rasterSampleCount);
        whole.set(whole.colorSampleCount, 2, &Classic::colorSampleCount);
        whole.set(whole.alphaToCoverageState, NYQ4State::Enabled, &Classic::isAlphaToCoverageEnabled, true);
        whole.set(whole.alphaToOneState, NYQ4State::Enabled, &Classic::isAlphaToOneEnabled, true);
        // Here `false` is the value that differs from the default, as `set` demands.
        whole.set(whole.isRasterizationEnabled, false, &Classic::isRasterizationEnabled);
        whole.set(whole.maxVertexAmplificationCount, 2, &Classic::maxVertexAmplificationCount);
    }

    // Runs the conversion and then the queued checks. The coverage comes first, so a forgotten
    // member is reported even when the members that were set convert correctly.
    void expectWhole(const auto& whole, const auto& linking) {
        EXPECT_EQ(whole.coverage.missing(), "") << "is not set";
        const auto archive = device->newBinaryArchiveWithDescriptor({}, &error);
        // The archives are given to the conversion itself and not to the newer descriptor, yet
        // they must appear in the classic one.
        Nyxel4To3ConversionUtility conversion(*device, {archive}, nullptr);
        const auto classic = conversion.convert(whole, linking);
        EXPECT_FALSE(conversion.error());
        EXPECT_THAT(classic.binaryArchives, ElementsAre(archive));
        // `classic` stays alive through the loop, which matters because the checks look at its
        // stages through views.
        for (const auto& check : whole.checks) {
            check(classic);
        }
    }

private:
    // Both members are built from the base fixture's `device`, which exists by then because a base
    // is constructed before the members. "shade" must match the name used in `callee`.
    const Ref<NYQLibrary> library_ =
        device->newLibraryWithSource(R"({install_name: "all", functions: [{name: "shade", type: Visible}]})", nullptr);
    const Ref<NYQ4Compiler> compiler_ = device->newCompilerWithDescriptor({}, nullptr);
};

TEST_F(DescriptorConversion, KeepsAllOfAComputePipeline) {
    using Classic = NYQComputePipelineDescriptor;
    Whole<NYQ4ComputePipelineDescriptor, Classic> whole;
    // A compute pipeline has one stage, so its dynamic linking is a single descriptor. The other
    // pipelines use a descriptor with one part per stage.
    DynamicLinking linking;
    setIndirect(whole);
    setSingle(whole);
    setStage(whole, "compute",
             {whole.computeFunctionDescriptor, whole.staticLinkingDescriptor, whole.supportBinaryLinking, linking},
             &Classic::computeStage);
    whole.set(whole.threadGroupSizeIsMultipleOfThreadExecutionWidth, true,
              &Classic::threadGroupSizeIsMultipleOfThreadExecutionWidth);
    expectWhole(whole, linking);
}

TEST_F(DescriptorConversion, KeepsAllOfATilePipeline) {
    using Classic = NYQTileRenderPipelineDescriptor;
    Whole<NYQ4TileRenderPipelineDescriptor, Classic> whole;
    NYQ4RenderPipelineDynamicLinkingDescriptor linking;
    setCommon(whole);
    setSingle(whole);
    setStage(whole, "tile",
             {whole.tileFunctionDescriptor, whole.staticLinkingDescriptor, whole.supportBinaryLinking,
              linking.tileLinkingDescriptor},
             &Classic::tileStage);
    // Only the second attachment gets a format, so the conversion has to keep its position.
    whole.set(whole.colorAttachments, {{{}, {NYQPixelFormat::RGBA8}}}, &Classic::colorAttachments);
    whole.set(whole.rasterSampleCount, 4, &Classic::rasterSampleCount);
    whole.set(whole.threadgroupSizeMatchesTileSize, true, &Classic::threadgroupSizeMatchesTileSize);
    expectWhole(whole, linking);
}

TEST_F(DescriptorConversion, KeepsAllOfARenderPipeline) {
    using Classic = NYQRenderPipelineDescriptor;
    Whole<NYQ4RenderPipelineDescriptor, Classic> whole;
    NYQ4RenderPipelineDynamicLinkingDescriptor linking;
    setDraw(whole, linking.fragmentLinkingDescriptor);
    setStage(whole, "vertex",
             {whole.vertexFunctionDescriptor, whole.vertexStaticLinkingDescriptor, whole.supportVertexBinaryLinking,
              linking.vertexLinkingDescriptor},
             &Classic::vertexStage);
    NYQVertexDescriptor fetch;
    // The attribute and the layout stand at indices other than zero, so entries that are shifted
    // or packed together are noticed.
    fetch.attributes[1] = {NYQAttributeFormat{30}, 4, 2};
    fetch.layouts[2] = {16, NYQStepFunction::PerInstance, 3};
    whole.set(whole.vertexDescriptor, fetch, &Classic::vertexDescriptor);
    whole.set(whole.inputPrimitiveTopology, NYQPrimitiveTopologyClass::Line, &Classic::inputPrimitiveTopology);
    expectWhole(whole, linking);
}

TEST_F(DescriptorConversion, KeepsAllOfAMeshPipeline) {
    using Classic = NYQMeshRenderPipelineDescriptor;
    Whole<NYQ4MeshRenderPipelineDescriptor, Classic> whole;
    NYQ4RenderPipelineDynamicLinkingDescriptor linking;
    setDraw(whole, linking.fragmentLinkingDescriptor);
    setStage(whole, "object",
             {whole.objectFunctionDescriptor, whole.objectStaticLinkingDescriptor, whole.supportObjectBinaryLinking,
              linking.objectLinkingDescriptor},
             &Classic::objectStage);
    setStage(whole, "mesh",
             {whole.meshFunctionDescriptor, whole.meshStaticLinkingDescriptor, whole.supportMeshBinaryLinking,
              linking.meshLinkingDescriptor},
             &Classic::meshStage);
    // The object and mesh limits differ, 64 and 128, so they cannot be swapped unnoticed. The
    // required sizes below multiply to the same numbers: 32 x 2 x 1 and 32 x 4 x 1.
    whole.set(whole.maxTotalThreadsPerObjectThreadgroup, 64, &Classic::maxTotalThreadsPerObjectThreadgroup);
    whole.set(whole.maxTotalThreadsPerMeshThreadgroup, 128, &Classic::maxTotalThreadsPerMeshThreadgroup);
    whole.set(whole.requiredThreadsPerObjectThreadgroup, {32, 2, 1}, &Classic::requiredThreadsPerObjectThreadgroup);
    whole.set(whole.requiredThreadsPerMeshThreadgroup, {32, 4, 1}, &Classic::requiredThreadsPerMeshThreadgroup);
    whole.set(whole.objectThreadgroupSizeIsMultipleOfThreadExecutionWidth, true,
              &Classic::objectThreadgroupSizeIsMultipleOfThreadExecutionWidth);
    whole.set(whole.meshThreadgroupSizeIsMultipleOfThreadExecutionWidth, true,
              &Classic::meshThreadgroupSizeIsMultipleOfThreadExecutionWidth);
    whole.set(whole.payloadMemoryLength, 128, &Classic::payloadMemoryLength);
    whole.set(whole.maxTotalThreadgroupsPerMeshGrid, 96, &Classic::maxTotalThreadgroupsPerMeshGrid);
    // One newer member fills two classic ones: a total of 96 must also appear as a grid of 96 x 1
    // x 1. This second check has no newer member of its own to note, so it uses `expect` instead
    // of `set`.
    whole.expect(&Classic::maxThreadgroupsPerMeshGrid, {96, 1, 1});
    expectWhole(whole, linking);
}

/// The option bits, and what has none.
template <class Classic = NYQRenderPipelineDescriptor>
std::string classicFormOf(const NYQ4PipelineOptions& options) {
    // The text starts with the option bits in hexadecimal, so "0" alone means that the conversion
    // left nothing behind in the places looked at here. Anything stored in the descriptor is added
    // after it.
    Classic classic;
    std::string text = sys::format("%" PRIX64, convertPipelineOptions(options, classic));
    // Only the names of these options are written, not their values.
    for (const auto& [name, value] : classic.gpuCompilerSPIOptions.value_or(NYQCompilerOptions())) {
        text += " " + name;
    }
    for (const auto& [name, value] : classic.driverCompilerOptions) {
        text += " " + name + "=" + std::to_string(std::get<int64_t>(value));
    }
    if constexpr (std::is_same_v<Classic, NYQRenderPipelineDescriptor>) {
        // An index of 0 adds no text, so it reads the same as no index.
        text += classic.postVertexDumpBufferIndex ? " into " + std::to_string(classic.postVertexDumpBufferIndex) : "";
    }
    return text + (classic.pluginData ? " with data" : "");
}

TEST_F(DescriptorConversion, KeepsEveryOption) {
    NYQ4PipelineOptions options;
    test::MemberCoverage coverage(options);
    // Changes one option, converts, and puts the old value back, so each result shows the effect
    // of that option on top of whatever `options` already holds.
    const auto with = [&]<class Member>(Member& member, const std::type_identity_t<Member>& value) {
        coverage.note(member);
        const Member before = std::exchange(member, value);
        const std::string form = classicFormOf(options);
        member = before;
        return form;
    };
    EXPECT_EQ(classicFormOf(options), "0");
    // Of 7, binary 111, only the two low bits arrive.
    EXPECT_EQ(with(options.shaderReflection, 7), "3");
    EXPECT_EQ(with(options.shaderValidation, NYQShaderValidation::Enabled), "1000000 disable-shader-validation");
    EXPECT_EQ(with(options.shaderValidation, NYQShaderValidation::Disabled), "0");
    EXPECT_EQ(with(options.enablePerformanceStatistics, true), "40000");
    EXPECT_EQ(with(options.enablePostVertexDump, true), "80000");
    // This bit lies above the low 32, so the options must be kept and printed with 64 bits.
    EXPECT_EQ(with(options.enablePostMeshDump, true), "200000000 enable-post-mesh-dump-instrumentation");
    EXPECT_EQ(with(options.enableAccelerationStructureViewerInstrumentation, true),
              "0 enable-acceleration-structure-viewer-intersect-instrumentation");
    EXPECT_EQ(with(options.enableResourceUsageInstrumentation, true), "80000000");
    EXPECT_EQ(with(options.enableResourcePatchingInstrumentation, true), "40000000");
    EXPECT_EQ(with(options.pluginData, makeData({1})), "0 with data");
    EXPECT_EQ(with(options.maxNumRegisters, 48), "0 maxNumRegisters=48");
    options.maxNumRegisters = 48;
    // The register limit is still set here, but a tile pipeline's descriptor does not receive it.
    EXPECT_EQ(classicFormOf<NYQTileRenderPipelineDescriptor>(options), "0");
    // The assignment also clears the register limit, which would otherwise appear in the text. The
    // 80000 in the result comes from the dump being on, and the option under test adds the index.
    options = {.enablePostVertexDump = true};
    EXPECT_EQ(with(options.postVertexDumpBufferIndex, 3), "80000 into 3");

    options = {};
    // A configuration that is present but has no check switched on is not the same as an absent
    // one, which gives "0".
    EXPECT_EQ(with(options.shaderValidationConfig, {{}}), "0 disable-shader-validation");
    // From here the configuration stays in `options`, and `checks` refers to it there. Assigning
    // `options` anew would make the pointers in the loop useless.
    NYQShaderValidationConfiguration& checks = options.shaderValidationConfig.emplace();
    test::MemberCoverage checkCoverage(checks);
    for (const auto& [check, name] : {std::pair(&checks.enableBoundsChecking, "enable-bounds-checking"),
                                      {&checks.enableThreadgroupMemoryChecks, "enable-threadgroup-memory-checks"},
                                      {&checks.enableTextureChecks, "enable-texture-checks"},
                                      {&checks.enableResourceUsageValidation, "enable-resource-usage-validation"},
                                      {&checks.enableStackOverflow, "enable-stack-overflow"}}) {
        checkCoverage.note(*check);
        // With one check on, its own name replaces "disable-shader-validation", and no option bit
        // is set.
        EXPECT_EQ(with(*check, true), std::string("0 ") + name);
    }
    EXPECT_EQ(coverage.missing() + checkCoverage.missing(), "") << "is not set";
}

}  // namespace
}  // namespace ZQV
