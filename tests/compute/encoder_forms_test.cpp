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

}  // namespace
}  // namespace ZQV
