/*
 * Compares encoders by what they leave in a committed command rather than by how they were asked
 * for. The first test turns two dispatches on one written buffer into a text outline, takes the
 * serial and the concurrent descriptor forms as references, and holds the other ways of making an
 * encoder to them. The second reads the trace record of each sampled encoder after its commit.
 */
#include "platform/nyxel/raw_counters.h"
#include "tests/support/compute_fixture.h"

namespace ZQV {
namespace {

using EncoderForms = ComputeTest;

/// Two dispatches that write one buffer show whether an encoder orders them.
TEST_F(EncoderForms, AllMakeTheEncoderOfTheLongestOne) {
    using enum NYQDispatchType;
    device->mapShaderSampleBufferWithBuffer({});  // For the sampled ones.
    auto* pipeline = kernel("written_buffers: [0]");
    NYQBuffer* buffer = newBuffer();
    const auto outline = [&](const Ref<NYQComputeCommandEncoder>& encoder) {
        encoder->setComputePipelineState(pipeline);
        encoder->setBuffer(buffer, 0, 0);
        encoder->dispatchThreadgroups(kOne, kSimdGroup);
        encoder->dispatchThreadgroups(kOne, kSimdGroup);
        encoder->endEncoding();
        return outlineOf(commit().at(0));
    };
    const std::string serial = outline(commandBuffer->computeCommandEncoderWithDescriptor({.dispatchType = Serial}));
    const std::string concurrent =
        outline(commandBuffer->computeCommandEncoderWithDescriptor({.dispatchType = Concurrent}));
    // If the dispatch type were ignored, the two references would be equal and the comparisons
    // below could not tell the types apart.
    EXPECT_NE(serial, concurrent);
    EXPECT_EQ(outline(commandBuffer->computeCommandEncoder()), serial);
    EXPECT_EQ(outline(commandBuffer->sampledComputeCommandEncoderWithProgramInfoBuffer(nullptr, 0)), serial);
    for (const NYQDispatchType type : {Serial, Concurrent}) {
        const std::string& expected = type == Serial ? serial : concurrent;
        EXPECT_EQ(outline(commandBuffer->computeCommandEncoderWithDispatchType(type)), expected);
        EXPECT_EQ(outline(commandBuffer->sampledComputeCommandEncoderWithDispatchType(type, nullptr, 0)), expected);
        EXPECT_EQ(
            outline(commandBuffer->sampledComputeCommandEncoderWithDescriptor({.dispatchType = type}, nullptr, 0)),
            expected);
    }
}

TEST_F(EncoderForms, ASampledOneHasTheNumberThatItsSamplesName) {
    VQKSetCounterSourceGroups({std::make_shared<VQKSourceGroup>(VQKSourceGroup{.sources = {{.name = "Firmware"}}})});
    std::array<std::byte, 4096> samples{};
    ASSERT_TRUE(device->mapShaderSampleBufferWithBuffer(samples));
    // Each round commits one encoder, so the expected ids 0 and 1 show that the numbering goes on
    // from one commit to the next instead of starting again.
    for (const uint32_t number : {0, 1}) {
        const auto encoder = commandBuffer->sampledComputeCommandEncoderWithProgramInfoBuffer(nullptr, 0);
        encoder->setComputePipelineState(kernel());
        encoder->dispatchThreadgroups(kOne, kSimdGroup);
        encoder->endEncoding();
        const CommandTraceRec trace = commit().at(0).record<ZQVComputeCommandRec>().trace;
        EXPECT_EQ(trace.encoderTraceId, number);
        EXPECT_TRUE(trace.sampled);
    }
    device->unmapShaderSampleBuffer();
}

}  // namespace
}  // namespace ZQV
