// The classic interface's compute encoder. Null clears a slot. Calls with an invalid index are reported and ignored.
#pragma once

#include <nyxel/command_encoder.h>
#include <nyxel/compare_function.h>
#include <nyxel/compute_pass.h>
#include <nyxel/program_address_table.h>

namespace nyxel {

/// How the GPU distributes a dispatch's threadgroups over its clusters. What `First` and `Second` do is unknown.
enum class NYQThreadgroupDistributionMode : uint32_t { Default = 0, First = 1, Second = 2 };

/// What both interfaces' compute encoders share. Dispatches with threadgroups that the pipeline cannot run are dropped.
template <class Encoder>
class NYQComputeCommands : public Encoder {
public:
    virtual void setComputePipelineState(const NYQComputePipelineState* pipeline) = 0;
    virtual void setThreadgroupMemoryLength(uint64_t length, uint32_t index) = 0;
    virtual void setImageblockWidth(uint32_t width, uint32_t height) = 0;

    virtual void dispatchThreadgroups(NYQSize threadgroupsPerGrid, NYQSize threadsPerThreadgroup) = 0;
    virtual void dispatchThreads(NYQSize threadsPerGrid, NYQSize threadsPerThreadgroup) = 0;
    virtual void executeCommandsInBuffer(const NYQIndirectCommandBuffer* commands, NYQRange range) = 0;

    // Not for applications, but for tools and the Nyxel framework.

    /// Binds an address to buffer slot 68 + `index`. Index 0 is the slot that only tools use, and index -68 is the
    /// application's first slot.
    virtual void setToolsDispatchBufferSPI(uint64_t gpuAddress, int32_t index) = 0;
    virtual void filterCounterRangeWithFirstBatch(uint32_t firstBatch, uint32_t lastBatch, uint32_t filterIndex) = 0;
    /// The encoder gives each GPU command a number, the batch ID. Gets the lowest and the highest ID of the latest
    /// dispatch. Returns false if there was no dispatch since the last call.
    virtual bool commandBatchIdRangeMin(uint32_t* min, uint32_t* max) = 0;
    uint32_t commandBatchIdOffset() const { return 0; }
    /// Empty unless this is an encoder for profiling, from a command buffer with `captureProgramAddressTable`.
    virtual Ref<_NYQProgramAddressTable> endEncodingAndRetrieveProgramAddressTable() = 0;
};

class NYQComputeCommandEncoder : public NYQComputeCommands<NYQCommandEncoder> {
public:
    virtual NYQDispatchType dispatchType() const = 0;

    // Arguments. Spans fill consecutive slots from `firstIndex` on. `setBytes` takes up to 32,752 bytes.

    virtual void setBytes(const void* bytes, uint64_t length, uint32_t index) = 0;
    virtual void setBytes(const void* bytes, uint64_t length, uint32_t attributeStride, uint32_t index) = 0;
    virtual void setBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) = 0;
    virtual void setBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t attributeStride, uint32_t index) = 0;
    virtual void setBufferOffset(uint64_t offset, uint32_t index) = 0;
    virtual void setBufferOffset(uint64_t offset, uint32_t attributeStride, uint32_t index) = 0;
    virtual void setBuffers(std::span<NYQBuffer* const> buffers, std::span<const uint64_t> offsets,
                            uint32_t firstIndex) = 0;
    virtual void setBuffers(std::span<NYQBuffer* const> buffers, std::span<const uint64_t> offsets,
                            std::span<const uint64_t> attributeStrides, uint32_t firstIndex) = 0;
    virtual void setAccelerationStructure(const NYQAccelerationStructure* structure, uint32_t bufferIndex) = 0;
    virtual void setVisibleFunctionTable(const NYQVisibleFunctionTable* table, uint32_t bufferIndex) = 0;
    virtual void setVisibleFunctionTables(std::span<NYQVisibleFunctionTable* const> tables, uint32_t firstIndex) = 0;
    virtual void setIntersectionFunctionTable(const NYQIntersectionFunctionTable* table, uint32_t bufferIndex) = 0;
    virtual void setIntersectionFunctionTables(std::span<NYQIntersectionFunctionTable* const> tables,
                                               uint32_t firstIndex) = 0;

    virtual void setTexture(const NYQTexture* texture, uint32_t index) = 0;
    virtual void setTextures(std::span<NYQTexture* const> textures, uint32_t firstIndex) = 0;
    virtual void setSamplerState(const NYQSamplerState* sampler, uint32_t index) = 0;
    virtual void setSamplerState(const NYQSamplerState* sampler, float lodMinClamp, float lodMaxClamp,
                                 uint32_t index) = 0;
    virtual void setSamplerStates(std::span<NYQSamplerState* const> samplers, uint32_t firstIndex) = 0;
    virtual void setSamplerStates(std::span<NYQSamplerState* const> samplers, std::span<const float> lodMinClamps,
                                  std::span<const float> lodMaxClamps, uint32_t firstIndex) = 0;

    virtual void setStageInRegion(const NYQRegion& region) = 0;
    /// `buffer` holds six 32-bit words: the origin and the size of the region.
    virtual void setStageInRegionWithIndirectBuffer(const NYQBuffer* buffer, uint64_t offset) = 0;

    /// `buffer` holds an NYQDispatchThreadgroupsIndirectArguments.
    virtual void dispatchThreadgroupsWithIndirectBuffer(const NYQBuffer* buffer, uint64_t offset,
                                                        NYQSize threadsPerThreadgroup) = 0;
    /// `buffer` holds an NYQDispatchThreadsIndirectArguments.
    virtual void dispatchThreadsWithIndirectBuffer(const NYQBuffer* buffer, uint64_t offset) = 0;
    using NYQComputeCommands::executeCommandsInBuffer;
    /// `rangeBuffer` holds an NYQIndirectCommandBufferExecutionRange.
    virtual void executeCommandsInBuffer(const NYQIndirectCommandBuffer* commands, const NYQBuffer* rangeBuffer,
                                         uint64_t offset) = 0;

    // Resources that kernels use without a binding.

    virtual void useResource(const NYQResource* resource, NYQResourceUsage usage) = 0;
    virtual void useResources(std::span<const NYQResource* const> resources, NYQResourceUsage usage) = 0;
    virtual void useHeap(const NYQHeap* heap) = 0;
    virtual void useHeaps(std::span<const NYQHeap* const> heaps) = 0;
    virtual void useResidencySet(NYQResidencySet* set) = 0;
    virtual void useResidencySets(std::span<NYQResidencySet* const> sets) = 0;

    virtual void memoryBarrierWithScope(NYQBarrierScope scope) = 0;
    virtual void memoryBarrierWithResources(std::span<const NYQResource* const> resources) = 0;
    virtual void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages) = 0;
    virtual void updateFence(const NYQFence* fence) = 0;
    virtual void waitForFence(const NYQFence* fence) = 0;
    /// Not supported: this GPU takes samples only where a pass begins and ends.
    virtual void sampleCountersInBuffer(const NYQCounterSampleBuffer* buffer, uint64_t sampleIndex, bool barrier) = 0;

    virtual void insertDebugSignpost(std::string_view text) = 0;
    virtual void pushDebugGroup(std::string_view name) = 0;
    virtual void popDebugGroup() = 0;

    // Control flow on the GPU, which compares the 32-bit word in `buffer` with `referenceValue`. Functions that end a
    // block return false if no such block is open, or if an error has made the driver drop the pass.

    virtual void encodeStartIf(const NYQBuffer* buffer, uint64_t offset, NYQCompareFunction comparison,
                               uint32_t referenceValue) = 0;
    virtual void encodeStartElse() = 0;
    virtual bool encodeEndIf() = 0;
    virtual void encodeStartWhile(const NYQBuffer* buffer, uint64_t offset, NYQCompareFunction comparison,
                                  uint32_t referenceValue) = 0;
    virtual bool encodeEndWhile() = 0;
    virtual void encodeStartDoWhile() = 0;
    virtual bool encodeEndDoWhile(const NYQBuffer* buffer, uint64_t offset, NYQCompareFunction comparison,
                                  uint32_t referenceValue) = 0;

    // Not for applications, but for tools and the Nyxel framework.

    virtual void setThreadgroupDistributionMode(NYQThreadgroupDistributionMode mode) = 0;
    virtual void setThreadgroupDistributionModeWithClusterGroupIndex(uint32_t clusterGroupIndex) = 0;
    void setFunctionTable(const NYQVisibleFunctionTable* table, uint32_t index) {
        setVisibleFunctionTable(table, index);
    }
    void setFunctionTables(std::span<NYQVisibleFunctionTable* const> tables, uint32_t firstIndex) {
        setVisibleFunctionTables(tables, firstIndex);
    }
    void setImageBlockWidth(uint32_t width, uint32_t height) { setImageblockWidth(width, height); }
    virtual void enableNullBufferBinds(bool enable) = 0;
    /// Ignored: this GPU has no parallel execution mode.
    void setParallelExecution(bool) {}
    bool parallelExecution() const { return false; }
    /// Null if the bound kernel has no debug information.
    virtual NYQData newKernelDebugInfo() const = 0;
    virtual bool setNYQCounterSampleLocationWithBuffer(const NYQCounterSampleBuffer* buffer, uint32_t startIndex,
                                                       uint32_t endIndex) = 0;

    /// Splits the pass: what follows is submitted to the GPU as a command of its own.
    virtual void insertSplit() = 0;
    virtual void insertCompressedTextureReinterpretationFlush() = 0;
    virtual void dispatchWaitFlush() = 0;
    virtual void dispatchFlushInvalidate() = 0;
    virtual void dispatchFlushOnly() = 0;
    virtual void dispatchInvalidateOnly() = 0;
    virtual void dispatchFenceOnly() = 0;

    // Substreams: two sequences of dispatches that the GPU runs in parallel. Each can wait for the other's progress.

    virtual void setSubstream(uint32_t substream) = 0;
    virtual void signalProgress(uint32_t value) = 0;
    virtual void waitForProgress(uint32_t value) = 0;

    // Virtual substreams 0, 1, 2...: sequences of dispatches that may overlap. endVirtualSubstream() ends them all.

    virtual void beginVirtualSubstream() = 0;
    virtual uint32_t nextVirtualSubstream() = 0;
    virtual void waitForVirtualSubstream(uint32_t index) = 0;
    virtual void endVirtualSubstream() = 0;
};

}  // namespace nyxel
