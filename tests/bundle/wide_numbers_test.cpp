// Mistakes in the size of a number: one that would be a good one if its upper bits were dropped, or that is one more
// than the hardware can tell.
#include "tests/bundle/mistakes.h"

namespace ZQV {
namespace {

using Reports = std::vector<std::string>;

// The smallest number that needs more than 32 bits. Its lower half is 0, so kWide + 3 would pass
// for 3 if it were cut down.
constexpr uint64_t kWide = uint64_t{1} << 32;

// The helpers build the expected reports. The name isn't always that of the call: setVertexBuffer
// is reported as setBuffer.
std::string wide(const std::string& call) {
    return call + " with a number of 4294967296 or more has no effect";
}

std::string tooManyBytes(const std::string& call, uint64_t bytes, uint64_t limit) {
    return call + " of " + std::to_string(bytes) + " bytes has no effect: the limit is " + std::to_string(limit);
}

// Has to stay above the table, whose initializer uses it: such objects are initialized in the
// order of their definition.
const std::string kUncountable = "of more than 4294967295 threads along an axis has no effect";

Ref<NYQRenderPipelineState> newMeshPipeline(const Application& app) {
    NYQMeshRenderPipelineDescriptor descriptor;
    descriptor.objectFunction = app.newFunction("type: Object");
    descriptor.meshFunction = app.newFunction("type: Mesh");
    descriptor.fragmentFunction = app.newFunction("type: Fragment");
    descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
    return app.device->newRenderPipelineStateWithMeshDescriptor(descriptor, nullptr);
}

// Makes room for a single command. Pipeline and buffers are inherited, so the commands can be
// given their sizes without either.
Ref<NYQIndirectCommandBuffer> newCommands(const Application& app, NYQIndirectCommandType types) {
    return app.device->newIndirectCommandBufferWithDescriptor(
        {.commandTypes = types, .inheritPipelineState = true, .inheritBuffers = true}, 1, 0);
}

// In each entry the reports stand in the order of the calls that cause them. A call without a
// report is one that has to be accepted, such as the last draws or the last dispatch.
const Mistake kWideNumbers[] = {
    {"OfDraws",
     [](Application& app) {
         const auto type = NYQPrimitiveType::Triangle;
         NYQBuffer& buffer = *app.buffer;
         const auto encoder = app.commandBuffer->renderCommandEncoderWithDescriptor(app.pass);
         encoder->setRenderPipelineState(app.pipeline.get());
         encoder->drawPrimitives(type, 0, kWide + 3, 1, 0);
         encoder->drawPrimitives(type, 0, 3, 1, kWide);
         encoder->drawIndexedPrimitives(type, kWide + 3, NYQIndexType::UInt16, buffer, 0);
         // The base vertex is signed, so it is tried beyond both ends of its range.
         encoder->drawIndexedPrimitives(type, 3, NYQIndexType::UInt16, buffer, 0, 1, int64_t{kWide});
         encoder->drawIndexedPrimitives(type, 3, NYQIndexType::UInt16, buffer, 0, 1, -int64_t{kWide});
         encoder->setVertexBuffer(&buffer, 0, kWide + 16, 0);
         // One step of 4 bytes beyond the limit of 2097148.
         encoder->setTessellationFactorBuffer(&buffer, 0, 2 * MiB);
         encoder->setObjectThreadgroupMemoryLength(kWide + 16, 0);
         // 0 and 9 are the nearest numbers outside the possible 1 to 8.
         encoder->setVertexAmplificationCount(0, nullptr);
         encoder->setVertexAmplificationCount(9, nullptr);
         encoder->setViewports({});
         // One more than the 16 that there are, as for the scissors.
         encoder->setViewports(std::vector<NYQViewport>(17, {0, 0, 64, 64}));
         encoder->setScissorRects(std::vector<NYQScissorRect>(17, {0, 0, 64, 64}));

         encoder->setRenderPipelineState(newMeshPipeline(app).get());
         encoder->drawMeshThreadgroups({kWide, 1, 1}, {32, 1, 1}, {32, 1, 1});
         // Neither factor is wide, but 2^27 groups of 32 threads make 2^32 threads along the axis,
         // one more than can be counted. The product has to be checked, not just the numbers.
         encoder->drawMeshThreadgroups({1 << 27, 1, 1}, {32, 1, 1}, {32, 1, 1});
         encoder->drawMeshThreads({1, kWide, 1}, {32, 1, 1}, {32, 1, 1});

         // The indexed draws below need the ordinary pipeline again in place of the mesh pipeline.
         encoder->setRenderPipelineState(app.pipeline.get());
         // The lowest and the highest base vertex that are accepted; neither draw has a report in
         // the list.
         encoder->drawIndexedPrimitives(type, 3, NYQIndexType::UInt16, buffer, 0, 1, INT32_MIN);
         encoder->drawIndexedPrimitives(type, 3, NYQIndexType::UInt16, buffer, 0, 1, UINT32_MAX);
         encoder->endEncoding();
         app.commandBuffer->commit();
     },
     {wide("drawPrimitives"), wide("drawPrimitives"), wide("drawIndexedPrimitives"), wide("drawIndexedPrimitives"),
      wide("drawIndexedPrimitives"), wide("setBuffer"),
      tooManyBytes("setTessellationFactorBuffer", 2 * MiB, 2 * MiB - 4),
      tooManyBytes("setObjectThreadgroupMemoryLength", kWide + 16, 64 * KiB),
      "A vertex amplification to 0 views has no effect: 1 to 8 are possible",
      "A vertex amplification to 9 views has no effect: 1 to 8 are possible",
      "setViewports without a viewport has no effect",
      "setViewports of 17 from index 0 has no effect: there are 16 viewports",
      "setScissorRects of 17 from index 0 has no effect: there are 16 scissors", "A mesh draw " + kUncountable,
      "A mesh draw " + kUncountable, "A mesh draw " + kUncountable},
     0,
     2},
    {"OfKernels",
     [](Application& app) {
         const auto kernel = app.newKernel("constants: [{kind: 43}, {kind: 43, slot: 1}]");
         // Asks for 2 substreams, so index 2 below is the first that doesn't exist.
         const auto encoder = app.commandBuffer->computeCommandEncoderWithDispatchType(NYQDispatchType::Concurrent, 2);
         encoder->setComputePipelineState(app.kernel.get());
         encoder->setThreadgroupMemoryLength(kWide + 16, 0);
         encoder->setStageInRegion({{0, 0, 0}, {kWide + 1, 1, 1}});
         // Each side is small, but 64 x 32 gives 2048 pixels, twice the limit.
         encoder->setImageblockWidth(64, 32);
         encoder->setSubstream(2);
         encoder->setThreadgroupDistributionModeWithClusterGroupIndex(256);

         encoder->setComputePipelineState(kernel.get());
         // Each length is within the limit of 64 KiB, so neither call is refused. Together they
         // make 32832 + 32768 = 65600 bytes, which only the dispatch can tell, and both the direct
         // and the indirect one have to.
         encoder->setThreadgroupMemoryLength(32 * KiB + 64, 0);
         encoder->setThreadgroupMemoryLength(32 * KiB, 1);
         encoder->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
         encoder->dispatchThreadsWithIndirectBuffer(app.buffer.get(), 0);
         // Brings the sum down to exactly 65536, which is allowed: the same encoder can dispatch
         // again once the length is corrected.
         encoder->setThreadgroupMemoryLength(32 * KiB, 0);
         encoder->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
         encoder->endEncoding();
         app.commandBuffer->commit();
     },
     {tooManyBytes("setThreadgroupMemoryLength", kWide + 16, 64 * KiB), wide("setStageInRegion"),
      "setImageblockWidth to 64 x 32 has no effect: an image block has up to 1024 pixels",
      "setSubstream at index 2 has no effect: there are 2 substreams",
      "setThreadgroupDistributionModeWithClusterGroupIndex at index 256 has no effect: there are 256 cluster groups",
      "A dispatch with 65600 bytes of threadgroup memory has no effect: there are 65536",
      "A dispatch with 65600 bytes of threadgroup memory has no effect: there are 65536"},
     1},
    {"OfIndirectCommands",
     [](Application& app) {
         const auto dispatches = newCommands(app, NYQIndirectCommandTypeConcurrentDispatch);
         const auto dispatch = dispatches->indirectComputeCommandAtIndex(0);
         // 2048 threads are twice what a threadgroup may have, although the number of groups is
         // fine.
         dispatch->concurrentDispatchThreadgroups({1, 1, 1}, {2048, 1, 1});
         // The product is 2^32 threads again, as in the mesh draw above.
         dispatch->concurrentDispatchThreadgroups({1 << 27, 1, 1}, {32, 1, 1});
         dispatch->concurrentDispatchThreads({kWide + 1, 1, 1}, {32, 1, 1});
         dispatch->setThreadgroupMemoryLength(64 * KiB + 16, 0);
         const auto draws = newCommands(app, NYQIndirectCommandTypeDrawMeshThreadgroups);
         const auto draw = draws->indirectRenderCommandAtIndex(0);
         draw->drawMeshThreadgroups({kWide + 1, 1, 1}, {32, 1, 1}, {32, 1, 1});
         // Only the last size, that of the mesh threadgroup, is too large here.
         draw->drawMeshThreadgroups({1, 1, 1}, {32, 1, 1}, {2048, 1, 1});
     },
     {"An indirect dispatch has no effect: a threadgroup has up to 1024 threads",
      "An indirect dispatch " + kUncountable, "An indirect dispatch " + kUncountable,
      tooManyBytes("setThreadgroupMemoryLength", 64 * KiB + 16, 64 * KiB), "An indirect mesh draw " + kUncountable,
      "An indirect mesh draw has no effect: a threadgroup has up to 1024 threads"}},
};

TEST(WideNumbers, OfObjectsAreRefusedOrToldAsTheLargest) {
    const Ref<NYQDevice> device = newTestDevice();
    const Ref<NYQBuffer> buffer = device->newBufferWithLength(4096);
    // Cut down to 32 bits these become 0, 1, 0 and 4294967295. The last two would also turn
    // negative as signed 64-bit numbers.
    for (const uint64_t number : {kWide, kWide + 1, uint64_t{1} << 63, UINT64_MAX}) {
        SCOPED_TRACE(number);
        EXPECT_EQ(device->sparseTileSizeWithTextureType(NYQTextureType::Type2D, NYQPixelFormat::RGBA8, number),
                  NYQSize{});
        // Not refused: the profile has to give back the full number, upper bits included.
        EXPECT_EQ(device->newProfileWithExecutionSize(number)->executionSize(), number);
        const NYQTextureDescriptor texels{.textureType = NYQTextureType::TextureBuffer, .width = 16};
        EXPECT_FALSE(buffer->newTextureWithDescriptor(texels, 0, number));

        const NYQMemberType pointers{.dataType = NYQDataType::Array,
                                     .arrayType = std::make_shared<NYQArrayType>(
                                         NYQArrayType{.element = {NYQDataType::Pointer}, .arrayLength = number})};
        // Made anew in each round and only after the calls above, so it counts nothing but the
        // report about the layout.
        const sys::Recorder log;
        // A layout is still returned, but its length must not follow the array's: it stays within
        // 8 bytes whatever the number, and the mistake is told of once.
        EXPECT_LE(device->newIndirectArgumentBufferLayoutWithStructType({{{0, 0, pointers}}})->encodedLength(), 8u);
        EXPECT_EQ(log.failures().size(), 1u);
    }
}

INSTANTIATE_TEST_SUITE_P(Numbers, Mistakes, testing::ValuesIn(kWideNumbers), nameOfMistake);

}  // namespace
}  // namespace ZQV
