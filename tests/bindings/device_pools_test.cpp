// Programs know many objects only by an index in one of the device's pools. Each stage finds every pool.
#include "bindings/zqvs_device_pool_bindings.h"

#include "platform/nyxel/resource_list.h"
#include "tests/render/render_fixture.h"
#include "tests/support/full_heap.h"

namespace ZQV {
namespace {

using DevicePools = RenderTest;

// Both stages name the same slots in the same order, so one walk over the registers serves the
// vertex and the fragment program. The pools are grown before anything is encoded, and each
// address a program holds must equal that of its pool and lie in what the command can reach.
TEST_F(DevicePools, LieBehindTheirOwnBuffersInEachStage) {
    const struct {
        RenderSlot slot;
        Mempool& pool;
        // Which of the pool's parallel arrays the slot stands for. The texture heap is asked for
        // three; the others use only their first.
        size_t array = 0;
    } pools[] = {
        {kRenderSlotTextureReadDescriptors, core.textureHeap, 0},
        {kRenderSlotTextureWriteDescriptors, core.textureHeap, 1},
        {kRenderSlotTextureExtraWords, core.textureHeap, 2},
        {kRenderSlotSamplerHeap, core.samplerHeap},
        {kRenderSlotAccelerationStructures, core.accelerationStructureStateHeap},
        {kRenderSlotVisibleFunctionTables, core.visibleFunctionTables},
        {kRenderSlotIntersectionFunctionTables, core.intersectionFunctionTables},
        {kRenderSlotTensors, core.tensorHeap},
        {kRenderSlotIntersectionPipelineSets, core.intersectionPipelineSetTable},
    };
    std::string buffers = "buffers: [";
    std::vector<Mempool::RangeAllocation> largePools;
    for (const auto& pool : pools) {
        // The allocations are held until the test ends, so that the pools stay large while the
        // command is encoded and checked.
        largePools.push_back(test::growPool(pool.pool));
        buffers += std::to_string(pool.slot) + ", ";
    }
    // The indirection table is named last, so its address follows those of the nine slots: at two
    // words each, it begins at word 18.
    buffers += std::to_string(kRenderSlotIndirectionTable) + "]";
    const KernelCommand command =
        encode(pipeline(buffers.c_str(), buffers.c_str()), [](Encoder& encoder) { drawTriangle(encoder); }).at(0);
    const RenderStep draw = test::drawsOf(command).at(0);
    for (const GpuAddress program : {draw.state->vertexProgram(), draw.state->fragmentProgram()}) {
        const auto registers = registersAt(command, program);
        const auto expectPool = [&](GpuAddress found, Mempool& pool, size_t array = 0) {
            NYQResourceList objects;
            std::array<Mempool::ChunkInfo, kMaxPoolArrays> chunks;
            pool.addToResourceList(std::span(chunks).first(&pool == &core.textureHeap ? 3 : 1), objects);
            EXPECT_EQ(found, chunks[array].gpuAddress);
            EXPECT_TRUE(command.canReach(found));
        };
        uint32_t word = 0;
        for (const auto& [slot, pool, array] : pools) {
            SCOPED_TRACE(testing::Message() << "slot " << slot);
            expectPool(registers.pointer(word), pool, array);
            word += 2;
        }
        // A program that encodes indirect commands finds these two behind one more table.
        const auto tables = command.read<PassDeviceTables>(registers.pointer(word));
        expectPool(tables.pipelines, core.pipelineTable);
        expectPool(tables.indirectCommandBuffers, core.indirectCommandBufferTable);
    }
}

}  // namespace
}  // namespace ZQV
