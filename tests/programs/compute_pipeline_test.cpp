/*
 * Checks how compute pipelines are created, refused, accounted for and reported, by compiling
 * kernels described in short text snippets and reading back the results. The fixture's `kernel`
 * turns a snippet into a descriptor and `create` builds the pipeline, while `error` and
 * `reflection` are shared members that `outcome` and the expectations read. Because these members
 * are shared, they have to be read before the next creation. Several tests also compare the heaps
 * and the pipeline table in `core` before and after, to show that a refused or released pipeline
 * leaves nothing behind.
 */
#include "platform/nyxel/compile_statistics.h"
#include "platform/travik/control.h"
#include "platform/travik/trace.h"
#include "programs/driver/zqvs_divide_table.h"
#include "programs/pipelines/zqvs_indirect_needs.h"
#include "tests/programs/pipeline_fixture.h"
#include "tests/support/process.h"
#include "tests/support/signpost_switch.h"
#include "tests/support/test_image.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using ComputePipelines = PipelineTest;
using testing::ElementsAre;

TEST(ComputeKey, CarriesDescriptorAndDevice) {
    test::runInChildProcess([] {
        // The variable is set before the device exists, so that it already holds while the device
        // is being created. An environment belongs to one process, so the change ends with the
        // child.
        const test::ScopedEnvironment variable("NYQ_COMPAT_NO_OOB_FAULT", "0");
        const auto device = newTestDevice();
        NYQComputePipelineDescriptor descriptor;
        descriptor.computeFunction = test::newFunction(R"({name: "kernel"})", device.get());
        // Mutable buffers 0 and 2 account for the 5 in the expected key, which is binary 101.
        // Immutable buffer 1 adds no bit there.
        descriptor.buffers[0].mutability = descriptor.buffers[2].mutability = NYQMutability::Mutable;
        descriptor.buffers[1].mutability = NYQMutability::Immutable;
        descriptor.maxTotalThreadsPerThreadgroup = 256;
        // 70'000 is 0x11170, more than 16 bits can hold. The expected key word 0x4045C200 contains
        // 0x45C000, which is 0x1170 shifted left by ten, so the top bit of the number does not
        // reach the key.
        descriptor.driverCompilerOptions["maxNumRegisters"] = int64_t{70'000};
        descriptor.textureWriteRoundingMode = NYQTextureWriteRoundingMode::ToNearestEven;
        descriptor.supportAddingBinaryFunctions = true;
        descriptor.threadGroupSizeIsMultipleOfThreadExecutionWidth = true;
        // The probe has to exist before the pipeline is created, or there would be no request for
        // `back()` to return.
        const CompilerProbe probe;
        EXPECT_EQ(device->newComputePipelineStateWithDescriptor(descriptor, nullptr)->maxTotalThreadsPerThreadgroup(),
                  256u);
        EXPECT_THAT(probe.requests().back().key, ElementsAre(0x106, 0x94E, 5, 0, 256, 0x4045C200, 0x30, 0, 0, 0x60));
    });
}

TEST_F(ComputePipelines, Refusals) {
    // The first two rows sit on both sides of the stack limit: 261732 bytes pass and one more is
    // refused. With `allows_large_stack`, 4187712 bytes pass, which is 16 times 261732.
    const struct {
        const char* fields;
        bool indirect;
        const char* outcome;
    } cases[] = {
        {"program: {spill_bytes: 261732}", false, "none"},
        {"program: {spill_bytes: 261733}", false, "3 Compute function exceeds available stack space"},
        {"program: {spill_bytes: 4187712}, linker: {allows_large_stack: true}", false, "none"},
        {"buffers: [2], program: {loads: [{kind: 5, buffer: 2, offset: 16384, count: 1}]}", false, "none"},
        {"load_shader: {trailer: 1}", false, "3 Internal error during function compilation"},
        {"textures: [{slot: 0}]", true, "3 Compute function cannot be used with indirect command buffers"},
        {"type: Vertex", false, "2 computeFunction has the wrong function type"},
    };
    for (const auto& c : cases) {
        NYQComputePipelineDescriptor descriptor = kernel(c.fields);
        descriptor.supportIndirectCommandBuffers = c.indirect;
        const bool refused = !create(descriptor);
        // An error must be present exactly when there is no pipeline. Accepted rows follow refused
        // ones, so this also fails if an error is left over from the row before.
        EXPECT_EQ(refused, static_cast<bool>(error));
        EXPECT_EQ(outcome(), c.outcome) << c.fields;
    }
    device->newComputePipelineStateWithDescriptor({}, [&](Pipeline, Ref<NYQError> refusal) { error = refusal; });
    // This form reports through a callback, so `error` may be read only after the pending work has
    // finished.
    sys::waitUntilIdle();
    EXPECT_EQ(outcome(), "2 computeFunction must not be nil");
}

// Without the trace buffer option the reflection lists no constant samplers, although the kernel
// has one. With the option it lists that sampler, identified by the heap index that the pipeline's
// variant uses.
TEST_F(ComputePipelines, AToolLearnsOfConstantSamplersFromTheReflection) {
    const auto descriptor = kernel("constant_samplers: [{}], bindless_constant_samplers: true");
    create(descriptor, Option::kBindingInfo);
    EXPECT_TRUE(reflection->constantSamplers.empty());

    const Pipeline pipeline = create(descriptor, Option::kBindingInfo | Option::kDebugTraceBuffer);
    ASSERT_EQ(reflection->constantSamplers.size(), 1u);
    EXPECT_EQ(reflection->constantSamplers[0].uniqueIdentifier,
              implOf(pipeline).variant().constant_sampler_heap_indices.at(0));
}

TEST_F(ComputePipelines, ADamagedReplyIsACompilationErrorAndLeavesTheHeapsAlone) {
    const std::vector<uint8_t> image = test::completeTestImage();
    const size_t idleBlocks = core.heaps.liveBlockCount();
    std::vector<uint8_t> foreign = image;
    foreign[0] ^= 1;
    // The three replies have a changed first byte, only the first 40 bytes, and all but the last
    // byte. `foreign` gives the list its element type; the braced iterator pairs could not do so
    // by themselves.
    for (const auto& damaged : {foreign, {image.begin(), image.begin() + 40}, {image.begin(), image.end() - 1}}) {
        probe.replaceImage(makeData(damaged));
        EXPECT_FALSE(create(kernel()));
        EXPECT_EQ(outcome(), "3 Internal error during function compilation");
    }
    EXPECT_EQ(core.heaps.liveBlockCount(), idleBlocks);
}

// Buffer slot 37 is what makes this kernel ask for the divide table.
TEST_F(ComputePipelines, AKernelThatDividesGetsTheDivideTable) {
    EXPECT_TRUE(create(kernel("buffers: [37]")));
    EXPECT_TRUE(fastIntegerDivideBuffer(core));
}

TEST_F(ComputePipelines, WithoutMemoryThereIsNoPipelineUntilThereIsSome) {
    for (const char* fields : {"buffers: [37]", "constant_samplers: [{}], bindless_constant_samplers: true"}) {
        SCOPED_TRACE(fields);
        // A new device for each kind of kernel keeps the table or sampler heap from being there
        // already, in which case the failing allocation might never be tried.
        const Ref<NYQDevice> fresh = newTestDevice();
        const auto make = [&](const Ref<NYQFunction>& function) {
            NYQComputePipelineDescriptor descriptor;
            descriptor.computeFunction = function;
            error = nullptr;
            return fresh->newComputePipelineStateWithDescriptor(descriptor, &error);
        };
        // The heaps then have memory for the program itself.
        ASSERT_TRUE(make(test::newFunction("{name: \"first\", constant_data: [1]}", fresh.get())));
        // The function is made before the faults are armed, so that the failure comes from
        // building the pipeline and not from making its function.
        const auto needy = test::newFunction("{name: \"needy\", " + std::string(fields) + "}", fresh.get());
        sys::FaultTrigger& pieces = travikControl().fault(TravikFailure::SubAllocation);
        sys::FaultTrigger& resources = travikControl().fault(TravikFailure::Resource);
        pieces.failAlways();
        resources.failAlways();
        EXPECT_FALSE(make(needy));
        EXPECT_EQ(outcome(), "3 Resource allocation failure");
        pieces.disarm();
        resources.disarm();
        // The same function is used again, so a remembered failure would show up here.
        EXPECT_TRUE(make(needy)) << outcome();
    }
}

TEST_F(ComputePipelines, ARefusedCallDepthLeavesOtherPipelinesAlone) {
    NYQComputePipelineDescriptor descriptor =
        kernel("program: {base_spill_bytes: 64, spill_bytes: 320, base_ipr_bytes: 16, ipr_bytes: 48}");
    descriptor.supportIndirectCommandBuffers = true;
    descriptor.maxCallStackDepth = 4;
    const Pipeline first = create(descriptor);
    const ProgramView& view = implOf(first).variant().view();
    // At depth 4 the needs are well above the 320 and 48 bytes that the program declares for
    // itself.
    EXPECT_EQ(view.needs.spill_and_tls_bytes, 1088u);
    EXPECT_EQ(view.needs.ipr_buffer_bytes, 208u);

    // The refused pipelines ask for the slot that `first` holds, so a creation that wrote to the
    // table before checking the stack would overwrite a live entry.
    descriptor.resourceIndex = first->resourceIndex();
    // At 320 bytes a level, a depth of 1 << 24 needs 5 GiB, so a total kept in 32 bits would wrap
    // around. The refusal must hold there too.
    for (const uint64_t depth : {1024u, 1u << 24}) {
        descriptor.maxCallStackDepth = depth;
        EXPECT_FALSE(create(descriptor));
        EXPECT_EQ(outcome(), "2 Compute pipeline exceeds available stack space");
    }
    // The addresses are compared, not the contents: `first` must still have the very same view.
    EXPECT_EQ(&implOf(first).variant().view(), &view);
    EXPECT_EQ(core.pipelineTable.read<uint64_t>(static_cast<uint32_t>(first->resourceIndex())),
              first->uniqueIdentifier());
}

TEST_F(ComputePipelines, IndirectSupportAddsARecordASlotAndDeviceNeeds) {
    const size_t blocks = core.heaps.liveBlockCount();
    uint64_t index = 0;
    {
        NYQComputePipelineDescriptor descriptor = kernel(
            "program: {invariant_spill_bytes: 40, invariant_ipr_bytes: 20, launch_flags: 1, lm_spill_bytes: 4, "
            "sgpr_lm_bytes: 2}, threadgroup: {memory_words: 6}, arch: {compute: {imageblock_bytes_per_thread: 6}}");
        descriptor.supportIndirectCommandBuffers = true;
        const Pipeline pipeline = create(descriptor);
        index = pipeline->resourceIndex();
        EXPECT_NE(index, 0u);
        // The additional 112 bytes are the size of the record read below as 28 words of 4 bytes.
        EXPECT_EQ(pipeline->allocatedSize(), implOf(pipeline).variant().allocatedBytes() + 112);
        // Three threads at 6 bytes need 18 bytes, which are reported as 32.
        EXPECT_EQ(pipeline->imageblockMemoryLengthForDimensions({3, 1, 1}), 32u);

        std::array<uint32_t, 28> words{};
        core.heaps.indirectCode.forEachChunk([&](TravikNyxelResource& chunk) {
            // The subtraction is unsigned, so for a chunk that lies above the record it wraps to a
            // huge offset and the bounds test below rejects it. If no chunk matches, `words` stays
            // zero and the expectations fail.
            const uint64_t offset =
                pipeline->uniqueIdentifier() - HeapSet::kApertureOffset - chunk.res().hardwareAddress;
            if (offset < chunk.res().allocatedSize) {
                words =
                    loadUnaligned<decltype(words)>(static_cast<const std::byte*>(chunk.res().virtualAddress) + offset);
            }
        });
        EXPECT_THAT(std::span(words).subspan(3, 4), ElementsAre(0x80030, 0x54, 0, 0x40000000));
        EXPECT_THAT(std::span(words).subspan(17, 4), ElementsAre(32, 2, 4, 192));
        EXPECT_GT(IndirectPipelineNeeds::of(core).with(
                      [](auto& needs) { return needs.compute.config.minPoolInfo.poolPages; }),
                  0);
    }
    // The pipeline was released at the end of the block above, so its heap blocks must be back and
    // its table slot must be the first one handed out again.
    EXPECT_EQ(core.heaps.liveBlockCount(), blocks);
    EXPECT_EQ(Mempool::RangeAllocation(core.pipelineTable).first(), index);
}

TEST_F(ComputePipelines, StatisticsAndReflection) {
    const NYQComputePipelineDescriptor descriptor =
        kernel("buffers: [0, 2], remarks: \"fine\", program: {spill_bytes: 64, promoted_buffers: [2]}");
    // Recording is on only around the first creation, and the records are fetched before it is
    // switched off.
    _NYQSetCompilePerformanceStatisticsEnabled(true);
    const Pipeline pipeline = create(descriptor, Option::kCompilerStatistics | Option::kDebugInstrumentation);
    const auto recorded = _NYQCompilePipelinePerformanceStatistics(NYQCompileTimeStatisticsKeyPipelinesCompute);
    _NYQSetCompilePerformanceStatisticsEnabled(false);

    ASSERT_EQ(recorded.size(), 1u);
    EXPECT_EQ(*recorded[0]->find<std::string>(NYQCompileTimeStatisticsKeyFunctionName), "kernel");
    // Only the presence of the two times is checked, since their values differ from run to run.
    EXPECT_TRUE(recorded[0]->find<uint64_t>(NYQCompileTimeStatisticsKeyPipelineTotal));
    EXPECT_TRUE(recorded[0]->find<uint64_t>(NYQCompileTimeStatisticsKeyServiceReport));
    EXPECT_EQ(reflection->flags, NYQComputePipelineReflection::kSpills);
    EXPECT_TRUE(pipeline->debugInstrumentationData());
    EXPECT_TRUE(pipeline->functionReflectionWithFunctionDescriptor({.name = "kernel"}));

    const NYQStatistics& figures = *reflection->performanceStatistics;
    EXPECT_EQ(*figures.find<std::string>("Remarks"), "fine");
    // The list runs by buffer index: 0 is used but not promoted, 1 is not used, and 2 is promoted.
    EXPECT_THAT(*figures.find<std::vector<std::string>>("ComputeBufferPrefetch"),
                ElementsAre("not promoted", "unused", "promoted"));
    EXPECT_EQ(*figures.find<Ref<NYQStatistics>>(NYQPipelinePerformanceKeyCompileTimeStatistics), recorded[0]);

    // With recording off, the same options still give performance statistics, but without the
    // compile-time part.
    create(descriptor, Option::kCompilerStatistics | Option::kDebugInstrumentation);
    EXPECT_FALSE(reflection->performanceStatistics->entries().contains(NYQPipelinePerformanceKeyCompileTimeStatistics));
}

TEST_F(ComputePipelines, ToolsHearOfACompileAndOfALabel) {
    std::vector<uint32_t> codes;
    travikControl().onTraceEvent = [&](const TravikTraceEvent& event) { codes.push_back(event.code); };
    // The trace word is set only around the creation, so the two codes must be the whole trace of
    // one compile, in this order.
    globalGPUCommPage.traceWord = 1;
    const SignpostRecorder signposts;
    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.label = "blur";
    const Pipeline pipeline = create(descriptor);
    globalGPUCommPage.traceWord = 0;

    EXPECT_THAT(codes, ElementsAre(0x100, 0x101));
    EXPECT_TRUE(core.telemetry.usage().has(Usage::ComputeCompile));
    ASSERT_EQ(signposts.signposts("ComputePipelineLabel").size(), 1u);
    // The space after the name ends the label, so a longer label starting with "blur" would not
    // match.
    EXPECT_TRUE(signposts.signposts("ComputePipelineLabel")[0].message.starts_with("Label=blur "));
    // The library and intersection function entries are expected even though this kernel links
    // neither.
    EXPECT_THAT(pipeline->pipelineBinaries(),
                ElementsAre(testing::Key("compute"), testing::Key("compute-dynamic-libraries"),
                            testing::Key("compute-intersection-functions")));
}

}  // namespace
}  // namespace ZQV
