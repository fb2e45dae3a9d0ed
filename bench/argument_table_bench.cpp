/*
 * Times a render pass in which the address at index 0 of an argument table is set before each
 * draw. Each iteration records and commits one pass through an NYQ4 command buffer, but the timer
 * runs only during the loop that sets addresses and draws. The registrations differ in whether the
 * fragment stage has the vertex stage's table or its own, and in whether the address alternates or
 * stays the same.
 */
#include "bench/render_scene.h"
#include "bench/yardstick.h"
#include "platform/system/work_queue.h"

#include <nyxel/argument_table.h>
#include <nyxel/command_queue4.h>
#include <nyxel/render_encoder4.h>

namespace bench {
namespace {

using namespace nyxel;

enum class Tables { Shared, PerStage };

/// Before each draw, sets the buffer address that the vertex program reads to one of `addresses` values.
void setAddressAndDraw(benchmark::State& state, Tables tables, uint64_t addresses) {
    const RenderScene scene("buffers: [1]");
    const auto allocator = scene.device->newCommandAllocator();
    const auto commandBuffer = scene.device->newCommandBuffer();
    const auto queue = scene.device->newNYQ4CommandQueue();
    const NYQ4ArgumentTableDescriptor descriptor{.maxBufferBindCount = 8, .maxTextureBindCount = 8};
    const auto table = scene.device->newArgumentTableWithDescriptor(descriptor);
    // With Tables::Shared, both stages hold the same table, so each new address concerns the
    // fragment stage as well. With PerStage, the loop changes the vertex table only.
    const auto fragmentTable =
        tables == Tables::Shared ? table : scene.device->newArgumentTableWithDescriptor(descriptor);

    for (auto _ : state) {
        state.PauseTiming();
        allocator->reset();
        commandBuffer->beginCommandBufferWithAllocator(allocator.get());
        const auto encoder = commandBuffer->renderCommandEncoderWithDescriptor(scene.pass);
        encoder->setRenderPipelineState(scene.pipeline.get());
        encoder->setArgumentTable(table.get(), NYQRenderStageVertex);
        encoder->setArgumentTable(fragmentTable.get(), NYQRenderStageFragment);
        state.ResumeTiming();

        for (uint64_t index = 0; index < RenderScene::kDrawsPerPass; ++index) {
            // Evaluated from left to right: with 2 addresses the offsets are 0, 256, 0, 256, and
            // with 1 address index % 1 is 0, so each draw sets the same address again.
            table->setAddress(scene.buffers[0]->gpuAddress() + index % addresses * 256, 0);
            encoder->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
        }

        state.PauseTiming();
        encoder->endEncoding();
        commandBuffer->endCommandBuffer();
        NYQ4CommandBuffer* const committed[] = {commandBuffer.get()};
        queue->commit(committed);
        sys::waitUntilIdle();  // The GPU must not be using the allocator when the next pass resets it.
        state.ResumeTiming();
    }
    reportCostInMemcpyBytes(state, RenderScene::kDrawsPerPass);
}
BENCHMARK_CAPTURE(setAddressAndDraw, shared, Tables::Shared, 2)->Name("render/table_address_and_draw/shared");
BENCHMARK_CAPTURE(setAddressAndDraw, perStage, Tables::PerStage, 2)->Name("render/table_address_and_draw/per_stage");
BENCHMARK_CAPTURE(setAddressAndDraw, same, Tables::Shared, 1)->Name("render/table_address_and_draw/same_again");

}  // namespace
}  // namespace bench
