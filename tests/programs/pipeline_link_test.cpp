/*
 * Links compute pipelines against visible and intersection functions, precompiled code and dynamic
 * libraries, and checks the handles, limits, error texts and memory that result. Text descriptions
 * become functions or libraries, go into a descriptor's lists and reach the device, as a rule
 * through create or extend. A failure comes back as a null pipeline, with its reason in the
 * inherited error that outcome() reads. A test that makes the compiler or an allocation fail has
 * to undo that before it expects success. A function must be compiled before a descriptor lists it
 * among its binary functions.
 */
#include "platform/system/recorder.h"
#include "platform/travik/control.h"
#include "platform/travik/trace.h"
#include "programs/driver/zqvs_emulation_table.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"
#include "tests/programs/pipeline_fixture.h"
#include "tests/support/process.h"
#include "tests/support/test_image.h"

#include <gmock/gmock.h>
#include <nyxel/compiler4.h>

namespace ZQV {
namespace {

constexpr char kIntersection[] = "type: Intersection";
// has_function_handle lets the device itself give out a handle; a function described by
// kIntersection gets one from a pipeline but not from the device.
constexpr char kCallableIntersection[] = "type: Intersection, intersection: {has_function_handle: true}";
constexpr char kVisible[] = "type: Visible";
// Lies outside the real values, as 0 is one of them: the first intersection function of a pipeline
// has it.
constexpr int64_t kNoHandle = -1;

class PipelineLink : public PipelineTest {
protected:
    // After a failed compilation the caller still gets the function, and the reason is in error.
    // Tests of failing links use this to put such a function into a descriptor.
    Ref<NYQFunction> binary(const std::string& name, const std::string& fields, uint64_t options = 0) {
        Ref<NYQFunction> compiled = function(name, fields);
        device->compileVisibleFunction(*compiled, {.options = options}, &error);
        return compiled;
    }

    Ref<NYQDynamicLibrary> library(const std::string& fields = {}, const std::string& installName = "library") {
        const std::string source =
            "{install_name: \"" + installName + "\", functions: [{name: \"clamp\", type: Visible, " + fields + "}]}";
        return device->newDynamicLibrary(*device->newLibraryWithSource(source, nullptr), &error);
    }

    Pipeline extend(const Pipeline& pipeline, const std::vector<Ref<NYQFunction>>& functions) {
        return pipeline->newComputePipelineStateWithAdditionalBinaryFunctions(functions, &error);
    }

    // What the number means depends on the function: for a plain intersection function it is the
    // place among those of the pipeline, for a visible one the GPU address of its code. The signed
    // 64-bit result leaves room for kNoHandle beside both.
    static int64_t handleValue(const Pipeline& pipeline, const Ref<NYQFunction>& function) {
        const sys::Recorder log;  // Of functions without a handle.
        const auto handle = pipeline->functionHandleWithFunction(function.get());
        return handle ? static_cast<int64_t>(ZQVQ7TFamilyFunctionHandle::of(*handle).value) : kNoHandle;
    }

    // The function must hold a compiled library, since it is dereferenced here; a function
    // compiled just for an archive may have none.
    static uint32_t useCount(const Ref<NYQFunction>& function) {
        return DynamicLibrary::of(*libraryOf(*function))->useCount();
    }
};

TEST_F(PipelineLink, AFunctionThatIsCompiledWhenItIsMadeCanBeLinked) {
    const auto functions = device->newLibraryWithSource(
        R"({functions: [{name: "v", type: Visible}, {name: "i", type: Intersection}]})", &error);
    const auto archive = device->newBinaryArchiveWithDescriptor({}, &error);
    for (NYQBinaryArchive* destination : {static_cast<NYQBinaryArchive*>(nullptr), archive.get()}) {
        NYQComputePipelineDescriptor descriptor = kernel("calls: [\"v\"]");
        // Restarts the count for each destination. Both passes expect 2 compilations, one for v
        // and one for i, so the second is not served by the code of the first.
        probe.clearRequests();
        for (const char* name : {"v", "i"}) {
            descriptor.linkedFunctions.binaryFunctions.push_back(functions->newFunctionWithDescriptor(
                {.name = name, .options = NYQFunctionDescriptor::kCompileToBinary}, destination, &error));
        }
        EXPECT_EQ(probe.compileCount(), 2u);
        EXPECT_TRUE(create(descriptor)) << outcome();
    }
}

// Handles count through functions, privateFunctions and binaryFunctions in that order and pass
// over visible functions: f is 0, g is 1, hidden takes 2 and compiled gets 3. A private function
// has a set but yields no handle, hence the gap.
TEST_F(PipelineLink, EveryListedIntersectionFunctionHasItsOwnSet) {
    const auto f = function("f", kIntersection), g = function("g", kIntersection),
               hidden = function("h", kIntersection);
    const auto visible = function("v", kVisible), compiled = binary("b", kIntersection);
    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.linkedFunctions.functions = {f, visible, g};
    descriptor.linkedFunctions.privateFunctions = {hidden};
    descriptor.linkedFunctions.binaryFunctions = {compiled};
    const Pipeline pipeline = create(descriptor);
    ASSERT_EQ(outcome(), "none");
    EXPECT_EQ((std::array{handleValue(pipeline, f), handleValue(pipeline, g), handleValue(pipeline, hidden),
                          handleValue(pipeline, compiled)}),
              (std::array<int64_t, 4>{0, 1, kNoHandle, 3}));
    EXPECT_EQ(pipeline->functionHandleWithName("v")->functionType(), NYQFunctionType::Visible);
    const NYQPipelineBinaries binaries = pipeline->pipelineBinaries();
    EXPECT_EQ(binaries.at("compute-intersection-functions").size(), 4u);
    for (const auto& [kind, programs] : binaries) {
        for (const _NYQPipelineStateBinary& program : programs) {
            EXPECT_TRUE(program.binary && !program.binary->empty()) << kind;
        }
    }

    descriptor.linkedFunctions = {};
    // The duplicate is not merged: f takes 0 and 1, which leaves 2 for g.
    descriptor.linkedFunctions.functions = {f, f, g};
    EXPECT_EQ(handleValue(create(descriptor), g), 2);
}

TEST_F(PipelineLink, AnIntersectionFunctionForAllPipelinesIsNotTheCodeOfTheFirst) {
    const auto f = function("f", kIntersection);
    const auto codeIn = [&](std::vector<Ref<NYQFunction>> NYQLinkedFunctions::* list) {
        NYQComputePipelineDescriptor descriptor = kernel();
        descriptor.linkedFunctions.*list = {f};
        return create(descriptor)->pipelineBinaries().at("compute-intersection-functions").at(0).uniqueIdentifier;
    };
    const uint64_t ofFirst = codeIn(&NYQLinkedFunctions::functions);
    // Has to come after the first pipeline, so that there is earlier code to confuse it with, and
    // before the second, which accepts f as a binary function only once it is compiled.
    device->compileVisibleFunction(*f, {}, &error);
    EXPECT_NE(codeIn(&NYQLinkedFunctions::binaryFunctions), ofFirst);
}

// The kernel and its intersection functions determine the configuration together. The payload must
// hold the 20 bytes of f at the 16-byte alignment of g, and 20 rounded up to a multiple of 16 is
// 32.
TEST_F(PipelineLink, IntersectionFunctionsSizeRayTracing) {
    NYQComputePipelineDescriptor descriptor =
        kernel("buffers: [62], program: {traces_rays: true}, linker: {ray_traversal_depth: 24}");
    descriptor.linkedFunctions.functions = {
        function("f", "type: Intersection, intersection: {user_payload_bytes: 20, user_payload_alignment: 4}"),
        function("g", "type: Intersection, intersection: {user_payload_bytes: 8, user_payload_alignment: 16}")};
    // Pairs of the descriptor's limit and the depth that results: 13 comes out as 16, 0 leaves the
    // kernel's 24, and UINT32_MAX gives 24 as well instead of raising it.
    for (const auto& [limit, depth] : {std::pair{13u, 16}, {0u, 24}, {UINT32_MAX, 24}}) {
        descriptor.maxAccelerationStructureTraversalDepth = limit;
        const Pipeline pipeline = create(descriptor);
        const ComputePipeline& linked = implOf(pipeline);
        const auto layout = *linked.scs_per_shader_config_table.cpuAddress<ScsLayoutGen1>();
        EXPECT_EQ(layout.per_ray_user_payload_size, 32);
        EXPECT_EQ(layout.traversal_depth, depth);
        EXPECT_EQ(linked.intersectionSpill.value().rtShaderPages, 22);
    }
}

TEST_F(PipelineLink, FunctionsWithoutCodeFailTheCreation) {
    const std::pair<Ref<NYQFunction>, std::string> failures[] = {
        {function("v", kVisible), "2 The binary function v has no compiled code: make it with kCompileToBinary"},
        {function("i", kIntersection), "2 The binary function i has no compiled code: make it with kCompileToBinary"},
        {binary("failed", "type: Intersection, error: {message: \"no\"}"),
         "2 Internal error during compute pipeline creation"}};
    for (const auto& [uncompiled, message] : failures) {
        NYQComputePipelineDescriptor descriptor = kernel();
        descriptor.linkedFunctions.binaryFunctions = {uncompiled};
        EXPECT_FALSE(create(descriptor));
        EXPECT_EQ(outcome(), message);
    }

    // Either the kernel or the linked function is left out of the compiler's reply. The error text
    // is the same for both, so the report on standard error has to tell them apart: it names the
    // kernel exactly when the kernel is missing.
    for (const bool kernelIsMissing : {false, true}) {
        NYQComputePipelineDescriptor descriptor = kernel(kernelIsMissing ? "missing_from_reply: true" : "");
        descriptor.linkedFunctions.functions = {
            function("f", kernelIsMissing ? kIntersection : "type: Intersection, missing_from_reply: true")};
        const std::string report = test::captureStandardError([&] { EXPECT_FALSE(create(descriptor)); });
        EXPECT_EQ(outcome(), "3 Internal error during function compilation.");
        EXPECT_EQ(report.find("with function name \"kernel\"") != std::string::npos, kernelIsMissing);
    }

    // Three bytes cannot be read as an image, so the compiler answers but the answer cannot be
    // loaded. The function must then have neither code nor debug data, although the option asks
    // for the latter.
    probe.replaceImage(makeData({1, 2, 3}));
    const auto unreadable = function("unreadable", kVisible);
    device->compileVisibleFunction(*unreadable, {.pipelineOptions = Option::kDebugInstrumentation}, &error);
    EXPECT_FALSE(unreadable->vendorPrivate() || unreadable->debugInstrumentationData());
    EXPECT_EQ(outcome(), "3 Internal error during function compilation");
    EXPECT_FALSE(library());
    EXPECT_EQ(outcome(), "3 Internal error during function compilation");
}

TEST_F(PipelineLink, FunctionsAndLibrariesAreCompiledOnceEachAndTraced) {
    std::vector<uint32_t> codes;
    travikControl().onTraceEvent = [&](const TravikTraceEvent& event) { codes.push_back(event.code); };
    globalGPUCommPage.traceWord = 1;
    const auto hit = binary("hit", kIntersection);
    // hit has its code by now, so this succeeds without another compilation: the one pair of
    // events expected next comes from binary().
    EXPECT_TRUE(device->compileVisibleFunction(*hit, {}, &error));
    EXPECT_THAT(std::exchange(codes, {}), testing::ElementsAre(0x120, 0x121));

    // An archive gets the code even of a function that has it already, and a visible function does not keep it.
    const auto archive = device->newBinaryArchiveWithDescriptor({}, nullptr);
    const auto visible = function("v", kVisible);
    EXPECT_TRUE(device->compileVisibleFunction(*hit, {}, *archive, &error));
    EXPECT_TRUE(device->compileVisibleFunction(*visible, {}, *archive, &error));
    // Compiling functions, even into an archive, does not count as compiling a library; the flag
    // appears once library() has run.
    EXPECT_FALSE(libraryOf(*visible) || core.telemetry.usage().has(Usage::DynamicLibraryCompile));
    EXPECT_TRUE(library());
    globalGPUCommPage.traceWord = 0;
    // One pair of events each for hit into the archive, v into the archive and the library, in
    // that order.
    EXPECT_THAT(codes, testing::ElementsAre(0x120, 0x121, 0x200, 0x201, 0x200, 0x201));
    EXPECT_TRUE(core.telemetry.usage().has(Usage::DynamicLibraryCompile));
    EXPECT_THAT(probe.requests().back().key, testing::Contains(0x200u));
}

TEST_F(PipelineLink, LibrariesForADescriptorOrFromACompilerSupplySymbolsToo) {
    const auto source = device->newLibraryWithSource(
        R"({install_name: "library", functions: [{name: "clamp", type: Visible}]})", nullptr);
    const auto compiler = device->newCompilerWithDescriptor({}, nullptr);
    // Found by its install name, for which there is no file.
    NYQComputePipelineDescriptor descriptor = kernel("calls: [\"clamp\"], libraries: [\"library\"]");
    descriptor.driverCompilerOptions = {{"disableTextureRWBoundsCheck", true}};
    const auto forDescriptor = device->newDynamicLibrary(*source, descriptor, &error);
    // Read before the next library is made, since back() is the latest request. The keys have to
    // differ, or code made with the driver option could be taken for code made without it.
    const auto keyWithOptions = probe.requests().back().key;
    const auto forAll = compiler->newDynamicLibrary(*source, &error);
    EXPECT_NE(probe.requests().back().key, keyWithOptions);
    for (const auto& made : {forDescriptor, forAll}) {
        ASSERT_TRUE(made) << outcome();
        descriptor.preloadedLibraries = {made};
        EXPECT_TRUE(create(descriptor)) << outcome();
    }
}

// The smallest limit wins: of 256 and 512 the pipeline gets 256. Both libraries define clamp,
// which is no conflict.
TEST_F(PipelineLink, LibrariesLimitTheThreadgroupAndSupplySymbols) {
    const auto limited = library("linker: {max_threads_per_threadgroup: 256}");
    const auto wider = library("linker: {max_threads_per_threadgroup: 512}");
    NYQComputePipelineDescriptor descriptor = kernel("calls: [\"clamp\"]");
    descriptor.preloadedLibraries = {limited, wider};
    EXPECT_EQ(create(descriptor)->maxTotalThreadsPerThreadgroup(), 256u);

    descriptor.maxTotalThreadsPerThreadgroup = 1024;
    EXPECT_FALSE(create(descriptor));
    EXPECT_EQ(outcome(),
              "2 maxTotalThreadsPerThreadgroup specified in the pipeline descriptor[1024] is larger than the "
              "values specified by the linked dynamic libraries[256]");

    // The demand for 1024 threads is still in the descriptor, so the expected text also shows that
    // undefined symbols are reported ahead of the thread limit.
    descriptor.computeFunction = function("kernel", "calls: [\"other\"]");
    EXPECT_FALSE(create(descriptor));
    EXPECT_EQ(outcome(), "2 Undefined symbols:\n  other, referenced from: kernel\n");
    // The first pipeline was a temporary, and the two failed creations must have let go of the
    // library as well.
    EXPECT_EQ(DynamicLibrary::of(*limited)->useCount(), 0u);
}

TEST_F(PipelineLink, ALibraryThatAFunctionNamesIsLoadedOrFailsTheCreation) {
    const std::string path = testing::TempDir() + "pipeline_link_" + std::to_string(getpid());
    const std::string names = "libraries: [\"" + path + "\"]";
    std::array<NYQComputePipelineDescriptor, 5> descriptors;
    descriptors.fill(kernel("calls: [\"clamp\"]"));
    descriptors[0] = kernel("calls: [\"clamp\"], " + names);
    descriptors[1].linkedFunctions.functions = {function("f", "type: Visible, " + names)};
    descriptors[2].linkedFunctions.privateFunctions = {function("f", "type: Visible, " + names)};
    // f is compiled while there is no file at the path, and the second round links that same code:
    // the path matters when the pipeline is made, not when the function is compiled.
    descriptors[3].linkedFunctions.binaryFunctions = {binary("f", "type: Visible, " + names)};
    // Loaded once for both.
    descriptors[4].linkedFunctions.functions = {function("f", "type: Visible, " + names),
                                                function("g", "type: Visible, " + names)};
    for (const auto& descriptor : descriptors) {
        // An error left over from the element before would satisfy the check below.
        error = nullptr;
        EXPECT_FALSE(create(descriptor));
        EXPECT_TRUE(error);
    }

    // The install name has to equal the path, as that is what the functions ask for. The
    // descriptors are the same as before, so the failures of the first round must not be
    // remembered.
    ASSERT_TRUE(library({}, path)->serializeToURL(path, nullptr));
    for (const auto& descriptor : descriptors) {
        EXPECT_TRUE(create(descriptor, Option::kBindingInfo)) << &descriptor - descriptors.data() << outcome();
        EXPECT_EQ(reflection->compute.dynamicLibraries.size(), 1u);
    }
    std::remove(path.c_str());
}

// Names and sizes of the groups go along with the request, including a group without functions,
// which arrives with the count 0.
TEST_F(PipelineLink, TheCompilerLearnsOfFunctionGroupsAndOfItsTimeLimit) {
    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.linkedFunctions.functions = {function("f", "type: Visible"), function("g", "type: Visible")};
    descriptor.linkedFunctions.groups = {{"both", descriptor.linkedFunctions.functions}, {"none", {}}};
    descriptor.compilerTimeoutInSeconds = 2.5;
    ASSERT_TRUE(create(descriptor)) << outcome();
    const CompilerRequestRecord request = probe.requests().back();
    EXPECT_THAT(request.functionGroups, testing::ElementsAre(std::pair("both", 2), std::pair("none", 0)));
    EXPECT_EQ(request.timeoutInSeconds, 2.5);
}

// A relocation writes its bytes at the symbol's offset: gain lies at 4, so 7 and 9 land in bytes 4
// and 5 of the eight and the zeros around them stay.
TEST_F(PipelineLink, RelocationsReachTheKernelsData) {
    const NYQComputePipelineDescriptor descriptor =
        kernel("constant_data: [0, 0, 0, 0, 0, 0, 0, 0], data_symbols: [{name: \"gain\", offset: 4}]");
    descriptor.computeFunction->setRelocations({NYQConstantRelocation{"gain", makeData({7, 9})}});
    const Pipeline pipeline = create(descriptor);
    EXPECT_THAT(std::span(implOf(pipeline).variant().imageSections().constants.data, 8),
                testing::ElementsAre(0, 0, 0, 0, 7, 9, 0, 0));
}

// A constructor in the kernel's own image has to be listed in the table of global constructors
// even if no function or library is linked.
TEST_F(PipelineLink, AKernelsOwnConstructorRunsThoughNothingElseIsLinked) {
    // Space for constructors is enough: the kernel then reads the table, be it empty.
    const Pipeline reader = create(kernel("linker: {constructor_bytes: 8}"));
    EXPECT_TRUE(implOf(reader).loader_runtime_state.global_constructors);

    test::TestImage image;
    const uint32_t offset = image.function("zqk.global_constructor", "", test::TestImage::Visibility::PrivateExternal);
    probe.replaceImage(makeData(image.build()));
    const Pipeline pipeline = create(kernel());
    ASSERT_EQ(outcome(), "none");
    const auto& constructors = implOf(pipeline).loader_runtime_state.global_constructors;
    ASSERT_TRUE(constructors);
    // The table holds absolute GPU addresses, so the offset that the image reported for the
    // constructor is added to the place of the kernel's code.
    EXPECT_EQ(constructors->cpuAddress<GpuAddress>()[1],
              implOf(pipeline).variant().imageSections().code.gpuAddress + offset);
}

// The relocation is set after the function was compiled, so it takes effect when the code is
// linked: gain lies at offset 2, and bytes 2 and 3 become 7 and 9.
TEST_F(PipelineLink, AnAddedFunctionBringsItsRelocations) {
    const auto added =
        binary("added", "type: Visible, constant_data: [0, 0, 0, 0], data_symbols: [{name: \"gain\", offset: 2}]");
    added->setRelocations({NYQConstantRelocation{"gain", makeData({7, 9})}});
    const Pipeline derived = extend(create(kernel()), {added});
    ASSERT_TRUE(derived);
    EXPECT_THAT(std::span(implOf(derived).dylib_resources.at(0)->moduleInfo().sections.constants.data, 4),
                testing::ElementsAre(0, 0, 7, 9));
}

// Extends a pipeline twice and follows the numbers of its intersection functions: linked 0 and
// shared 1 from the source, then linked again at 2 and added at 3. A lookup of linked gives its
// first place, 0.
TEST_F(PipelineLink, AddedFunctionsJoinThoseOfTheSource) {
    const auto linked = binary("linked", kIntersection), added = binary("added", kIntersection);
    const auto shared = binary("shared", kCallableIntersection, NYQFunctionDescriptor::kPipelineIndependent);
    const auto visible = binary("visible", "type: Visible, program: {spill_bytes: 128}");
    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.supportAddingBinaryFunctions = true;
    descriptor.linkedFunctions.binaryFunctions = {linked, shared};
    Pipeline source = create(descriptor);
    // The pipeline in between is a temporary, so derived has to hold by itself what it took over
    // from it.
    Pipeline derived = extend(extend(source, {visible}), {linked, added});
    ASSERT_TRUE(derived);

    EXPECT_EQ(handleValue(derived, linked), 0);
    EXPECT_EQ(handleValue(derived, added), 3);
    EXPECT_EQ(handleValue(derived, visible),
              DynamicLibrary::of(*libraryOf(*visible))->codeAddress() +
                  DynamicLibrary::of(*libraryOf(*visible))->linkInfo().addressForSymbol("visible", 0));
    EXPECT_EQ(handleValue(source, visible), kNoHandle);
    EXPECT_NE(implOf(derived).intersection_pipeline_sets[0], implOf(source).intersection_pipeline_sets[0]);
    EXPECT_EQ(implOf(derived).variant().view().needs.spill_and_tls_bytes, 128u);

    // One unsuitable function fails the whole call, even beside a good one. The error code is 1
    // here, where creation from a descriptor gives 2 with the same wording.
    EXPECT_FALSE(extend(derived, {visible, function("uncompiled", kVisible)}));
    EXPECT_EQ(outcome(), "1 The binary function uncompiled has no compiled code: make it with kCompileToBinary");
    EXPECT_FALSE(extend(derived, {binary("unresolved", "type: Visible, calls: [\"missing\"]")}));
    EXPECT_EQ(outcome(), "1 Failed to allocate a new pipeline");
    // A count of 1 shows that neither the temporary pipeline nor the two failed extensions kept a
    // use; the last one goes with derived.
    source = nullptr;
    EXPECT_EQ(useCount(visible), 1u);
    derived = nullptr;
    EXPECT_EQ(useCount(visible), 0u);
}

TEST_F(PipelineLink, ThreadsLinkOneVariantAndOneLibrary) {
    NYQComputePipelineDescriptor descriptor = kernel("calls: [\"clamp\"]");
    const auto clamp = function("clamp", kVisible);
    device->compileVisibleFunction(*clamp, {}, [&](Ref<NYQError> failure) { EXPECT_FALSE(failure); });
    // The compilation above reports to its callback, so clamp may have no code to link until the
    // work is done.
    sys::waitUntilIdle();
    descriptor.linkedFunctions.binaryFunctions = {
        clamp, binary("hit", kIntersection, NYQFunctionDescriptor::kPipelineIndependent)};
    descriptor.supportIndirectCommandBuffers = true;
    // The threads call the device directly because create() writes to the fixture's error and
    // reflection, which they would share.
    test::runOnThreads(
        8, [&](unsigned) { EXPECT_TRUE(device->newComputePipelineStateWithDescriptor(descriptor, nullptr)); });
    EXPECT_EQ(useCount(clamp), 0u);
}

TEST_F(PipelineLink, AFunctionThatAnotherThreadCompilesAgainKeepsItsHandle) {
    const auto callee = binary("callee", kVisible);
    NYQComputePipelineDescriptor descriptor = kernel("calls: [\"callee\"]");
    descriptor.linkedFunctions.binaryFunctions = {callee};
    // Even threads link callee while odd ones compile it again, 200 rounds each. A pipeline must
    // find the handle by the function object, whatever code that object holds by then.
    test::runOnThreads(4, [&](unsigned thread) {
        for (int i = 0; i < 200; ++i) {
            if (thread % 2 != 0) {
                device->compileVisibleFunction(*callee, {}, nullptr);
                continue;
            }
            const Pipeline pipeline = device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
            ASSERT_TRUE(pipeline);
            ASSERT_TRUE(pipeline->functionHandleWithFunction(callee.get()));
            ASSERT_TRUE(pipeline->newComputePipelineStateWithAdditionalBinaryFunctions({&callee, 1}, nullptr));
        }
    });
}

// A device handle works without a pipeline, so the function must qualify by itself: an
// intersection function with has_function_handle or an emulation group does, a plain one or a
// visible one does not.
TEST_F(PipelineLink, OnlyAnIntersectionFunctionWithAHandleGetsOneFromTheDevice) {
    const auto callable = binary("f", kCallableIntersection);
    EXPECT_EQ(device->functionHandleWithFunction(*callable)->functionType(), NYQFunctionType::Intersection);
    const sys::Recorder log;
    EXPECT_FALSE(device->functionHandleWithFunction(*binary("g", kIntersection)));
    EXPECT_FALSE(device->functionHandleWithFunction(*binary("v", kVisible)));

    const std::string emulated = "type: Intersection, emulation: {group: 2}";
    // The function object is a temporary and is released after this statement. The handle has to
    // keep the record in use, or i could be given the same index.
    const auto kept = device->functionHandleWithFunction(*binary("h", emulated));
    const auto next = device->functionHandleWithFunction(*binary("i", emulated));
    EXPECT_NE(kept->resourceIndex(), next->resourceIndex()) << "a handle names its function as long as it lives";
}

// A call to g needs an address that is known once a pipeline links g, so the device refuses and
// says so in the log. Both ways to qualify for a device handle are tried.
TEST_F(PipelineLink, OnlyAPipelinesHandleReachesAFunctionThatCallsOthers) {
    for (const std::string fields : {"intersection: {has_function_handle: true}", "emulation: {group: 2}"}) {
        const auto caller = binary("f", "type: Intersection, calls: [\"g\"], " + fields);
        ASSERT_EQ(outcome(), "none");
        const sys::Recorder log;
        EXPECT_FALSE(device->functionHandleWithFunction(*caller));
        EXPECT_THAT(log.failures(),
                    testing::ElementsAre("The device gives no handle: f refers to g, which only a pipeline can link"));
        NYQComputePipelineDescriptor descriptor = kernel();
        descriptor.linkedFunctions.binaryFunctions = {caller, binary("g", kVisible)};
        EXPECT_NE(handleValue(create(descriptor), caller), kNoHandle) << outcome();

        // A reference to the function's own data is no obstacle, since it needs nothing from
        // outside the image.
        const std::string own = "constant_data: [1], data_symbols: [{name: \"t\"}], address_references: [\"t\"], ";
        EXPECT_TRUE(device->functionHandleWithFunction(*binary("f", "type: Intersection, " + own + fields)));
    }
}

TEST_F(PipelineLink, WithoutMemoryForItsRecordAFunctionGetsNoHandle) {
    const std::string fields = "type: Intersection, emulation: {group: 2}";
    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.linkedFunctions.binaryFunctions = {binary("f", fields)};
    const auto other = binary("g", fields);
    // Made ahead of the faults, so that what fails below is the function's record and not the
    // table.
    getOrCreateIFBEmulationIFTable(core);
    sys::FaultTrigger& pieces = travikControl().fault(TravikFailure::SubAllocation);
    sys::FaultTrigger& resources = travikControl().fault(TravikFailure::Resource);
    pieces.failAlways();
    resources.failAlways();
    std::vector<Mempool::RangeAllocation> taken;
    // Takes pieces until an allocation comes back empty; that empty one is the last element. The
    // vector lives to the end of the test, so the pieces stay taken after the faults are lifted.
    while (taken.emplace_back(core.intersectionPipelineSetTable)) {
    }
    EXPECT_FALSE(device->functionHandleWithFunction(*other));
    EXPECT_FALSE(create(descriptor));
    // The pool is still used up, so the calls below succeed through new allocations.
    pieces.disarm();
    resources.disarm();
    EXPECT_NE(device->functionHandleWithFunction(*other)->resourceIndex(), 0u);
    // Here 0 would not do either, although it is a valid number for a plain intersection function.
    EXPECT_GT(handleValue(create(descriptor), descriptor.linkedFunctions.binaryFunctions[0]), 0) << outcome();
}

// The device gives no handle because the function refers to g through a table. A pipeline that
// contains g can fill the table, and must then pass its address to the function as an argument.
TEST_F(PipelineLink, AFunctionWithoutADeviceHandleStillReadsItsPipelinesOffsetTable) {
    const auto caller = binary("f",
                               "type: Intersection, buffers: [35], table_references: [\"g\"], "
                               "intersection: {has_function_handle: true}");
    const sys::Recorder log;
    EXPECT_FALSE(device->functionHandleWithFunction(*caller));
    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.linkedFunctions.binaryFunctions = {caller, binary("g", kVisible)};
    const Pipeline pipeline = create(descriptor);
    ASSERT_TRUE(pipeline) << outcome();
    IntersectionPipelineSet& set = *implOf(pipeline).intersection_pipeline_sets.at(0);
    const BufferView& program = set.eslData().program(0);
    // The arguments start behind the program at the next multiple of 8: a program of 20 bytes
    // would have them at 24.
    const uint8_t* const arguments = program.data + alignUp(program.size, sizeof(uint64_t));
    EXPECT_EQ(loadUnaligned<uint64_t>(arguments), set.pipelines()[0].runtimeState.got->gpuAddress());
}

TEST_F(PipelineLink, AnIntersectionFunctionRecoversFromAFailureAndReportsEach) {
    const auto archive = device->newBinaryArchiveWithDescriptor({}, nullptr);
    const NYQFunctionDescriptor searching{.options = NYQFunctionDescriptor::kFailOnBinaryArchiveMiss,
                                          .binaryArchives = {archive}};
    const auto hit = function("hit", kIntersection);
    EXPECT_FALSE(device->compileVisibleFunction(*hit, searching, &error));
    EXPECT_EQ(error->code(), 5);
    probe.fail(NYQCompilerError::Timeout, "slow");
    EXPECT_FALSE(device->compileVisibleFunction(*hit, {}, &error));
    probe.clearRules();
    EXPECT_TRUE(device->compileVisibleFunction(*hit, {}, &error));

    probe.fail(NYQCompilerError::CompilationError, "broken");
    // hit has code already, but the archive needs a compilation of its own, so the compiler is
    // asked and its error comes through.
    EXPECT_FALSE(device->compileVisibleFunction(*hit, {}, *archive, &error));
    EXPECT_EQ(outcome(), "3 broken");
    probe.clearRules();
    NYQComputePipelineDescriptor descriptor = kernel();
    // The failed compilation for the archive must leave the earlier code of hit usable.
    descriptor.linkedFunctions.binaryFunctions = {hit};
    EXPECT_TRUE(create(descriptor)) << outcome();
}

// Indirect pipelines must take their memory from the two indirect heaps. The ordinary pipeline is
// made first from the same functions, so code that was placed for it elsewhere must not be reused
// for the indirect one.
TEST_F(PipelineLink, WhatIndirectCommandsRunLiesInTheirHeaps) {
    constexpr char kEverySection[] = "constant_data: [1, 2], strings: \"x\", common_bytes: 8";
    const auto hit = function("hit", std::string(kIntersection) + ", " + kEverySection);
    NYQComputePipelineDescriptor descriptor = kernel(kEverySection);
    descriptor.linkedFunctions.functions = {hit};
    const Pipeline ordinary = create(descriptor);
    descriptor.supportIndirectCommandBuffers = true;
    const Pipeline indirect = create(descriptor);
    ASSERT_TRUE(ordinary && indirect);

    // Gathered after both pipelines are made, because making them can add chunks to the heaps.
    std::set<const NYQResource*> chunks;
    for (Heap* heap : {&core.heaps.indirectGeneric, &core.heaps.indirectCode}) {
        heap->forEachChunk([&](TravikNyxelResource& chunk) { chunks.insert(&chunk); });
    }
    const auto expectListed = [&](const LinkedProgramVariant& variant) {
        variant.esl_state.forEachResource(
            [&](const TravikNyxelResource* resource) { EXPECT_TRUE(!resource || chunks.contains(resource)); });
    };
    expectListed(implOf(indirect).variant());
    expectListed(*implOf(indirect).intersection_pipeline_sets.at(0)->pipelines()[0].variant);
}

TEST_F(PipelineLink, WhatBelongsToAnotherDeviceIsRefused) {
    const Ref<ZQVDeviceBase> other = newTestDevice();
    const auto foreign = [&](const std::string& type) {
        return test::newFunction("{name: \"f\", type: " + type + "}", other.get());
    };
    const auto shade = foreign("Visible"), hit = foreign("Intersection");
    // Compiled on their own device first, so that the refusals below are due to the device and not
    // to a lack of code.
    ASSERT_TRUE(other->compileVisibleFunction(*shade, {}, &error) && other->compileVisibleFunction(*hit, {}, &error));
    const auto library = other->newDynamicLibrary(
        *other->newLibraryWithSource(R"({install_name: "l", functions: [{name: "g", type: Visible}]})", nullptr),
        &error);

    // Each entry spoils one place of a valid descriptor. The loop starts from a new descriptor
    // each time, so the mistakes do not add up.
    const std::function<void(NYQComputePipelineDescriptor&)> mixUps[] = {
        [&](auto& descriptor) { descriptor.computeFunction = foreign("Kernel"); },
        [&](auto& descriptor) { descriptor.linkedFunctions.functions = {hit}; },
        [&](auto& descriptor) { descriptor.linkedFunctions.privateFunctions = {shade}; },
        [&](auto& descriptor) { descriptor.linkedFunctions.binaryFunctions = {shade}; },
        [&](auto& descriptor) { descriptor.preloadedLibraries = {library}; },
    };
    for (const auto& mixUp : mixUps) {
        NYQComputePipelineDescriptor descriptor = kernel();
        mixUp(descriptor);
        EXPECT_FALSE(create(descriptor));
        EXPECT_EQ(outcome(),
                  "2 computeFunction, or a function or library that it links against, belongs to another device");
    }
    NYQRenderPipelineDescriptor render;
    render.vertexFunction = foreign("Vertex");
    EXPECT_FALSE(device->newRenderPipelineStateWithDescriptor(render, &error));
    NYQTileRenderPipelineDescriptor tile;
    tile.tileFunction = foreign("Kernel");
    EXPECT_FALSE(device->newRenderPipelineStateWithTileDescriptor(tile, &error));

    const Pipeline pipeline = create(kernel());
    const sys::Recorder log;
    for (const auto& function : {shade, hit}) {
        EXPECT_FALSE(extend(pipeline, {function}));
        EXPECT_TRUE(error);
        EXPECT_FALSE(device->compileVisibleFunction(*function, {}, &error));
        EXPECT_FALSE(device->functionHandleWithFunction(*function));
    }
}

}  // namespace
}  // namespace ZQV
