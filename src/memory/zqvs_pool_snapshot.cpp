/*
 * Gathers the places of the device's index pools and indirect-command heaps, and lists their
 * buffers in buffers_ alongside. The constructor loads the version first, then hands each pool its
 * slots in `pools`, and last adds the chunks of both indirect heaps.
 */
#include "memory/zqvs_pool_snapshot.h"

#include "memory/zqvs_device_memory.h"

namespace ZQV {

PoolSnapshot::PoolSnapshot(DeviceMemory& memory) : version(memory.version.load()) {
    const auto read = [this](Mempool& pool, DevicePool first, size_t count = 1) {
        pool.addToResourceList(std::span(pools).subspan(toUnderlying(first), count), buffers_);
    };
    // Covers kMaxPoolArrays slots in a row, so the texture entries of DevicePool must stay
    // together at the front.
    read(memory.textureHeap, DevicePool::TextureReadDescriptors, kMaxPoolArrays);
    read(memory.accelerationStructureStateHeap, DevicePool::AccelerationStructures);
    read(memory.intersectionPipelineSetTable, DevicePool::IntersectionPipelineSets);
    read(memory.tensorHeap, DevicePool::Tensors);
    read(memory.intersectionFunctionTables, DevicePool::IntersectionFunctionTables);
    read(memory.visibleFunctionTables, DevicePool::VisibleFunctionTables);
    read(memory.pipelineTable, DevicePool::Pipelines);
    read(memory.indirectCommandBufferTable, DevicePool::IndirectCommandBuffers);
    read(memory.samplerHeap, DevicePool::Samplers);

    for (Heap* heap : {&memory.heaps.indirectGeneric, &memory.heaps.indirectCode}) {
        heap->forEachChunk([this](TravikNyxelResource& chunk) {
            buffers_.add(&chunk);
            indirectChunks.push_back(chunk.res().info);
        });
    }
}

}  // namespace ZQV
