// The newer interface's render encoder, which takes buffers by GPU address and doesn't keep them resident.
#pragma once

#include <nyxel/attribute_format.h>
#include <nyxel/command_buffer4.h>
#include <nyxel/counters.h>
#include <nyxel/render_commands.h>

namespace nyxel {

class NYQ4ArgumentTable;

class NYQ4RenderCommandEncoder : public NYQRenderCommands<NYQ4CommandEncoder> {
public:
    /// A draw uses the bindings that the table has when the draw is encoded.
    virtual void setArgumentTable(NYQ4ArgumentTable* table, NYQRenderStages stages) = 0;

    using NYQRenderCommands::drawPrimitives;
    virtual void drawPrimitives(NYQPrimitiveType type, uint64_t indirectBuffer) = 0;
    virtual void drawIndexedPrimitives(NYQPrimitiveType type, uint64_t indexCount, NYQIndexType indexType,
                                       uint64_t indexBuffer, uint64_t indexBufferLength, uint64_t instanceCount = 1,
                                       int64_t baseVertex = 0, uint64_t baseInstance = 0) = 0;
    virtual void drawIndexedPrimitives(NYQPrimitiveType type, NYQIndexType indexType, uint64_t indexBuffer,
                                       uint64_t indexBufferLength, uint64_t indirectBuffer) = 0;
    virtual void drawMeshThreadgroupsWithIndirectBuffer(uint64_t indirectBuffer, NYQSize threadsPerObjectThreadgroup,
                                                        NYQSize threadsPerMeshThreadgroup) = 0;
    using NYQRenderCommands::executeCommandsInBuffer;
    /// `indirectRangeBuffer` is the address of an NYQIndirectCommandBufferExecutionRange.
    virtual void executeCommandsInBuffer(NYQIndirectCommandBuffer& commands, uint64_t indirectRangeBuffer) = 0;

    /// A call before the first draw or tile dispatch stores the time at which the pass's work in `afterStage` begins. A
    /// later call stores the time at which that work ends.
    virtual void writeTimestampWithGranularity(NYQ4TimestampGranularity granularity, NYQRenderStages afterStage,
                                               NYQ4CounterHeap& heap, uint64_t index) = 0;

    // Not for applications, but for tools and the Nyxel framework.

    virtual bool isMergeable() const = 0;
};

}  // namespace nyxel
