#include "bindings/zqvs_device_pool_bindings.h"

#include "platform/travik/memory/storage.h"
#include "submission/zqvs_resource_usage.h"

namespace ZQV {

void DevicePoolBindings::update(NYQResourceList& objects, Moved moved) {
    // Read first: a pool that grows meanwhile then shows as a change the next time.
    version_ = device_.version.load();
    highestSampler_ = device_.samplerHeap.highestIndex();

    const auto updateArrays = [&](Mempool& pool, DevicePool first, uint32_t count = 1) {
        const auto chunks = std::span(chunks_).subspan(toUnderlying(first), count);
        if (pool.addToResourceList(chunks, objects)) {
            for (uint32_t array = 0; array < count; ++array) {
                moved(DevicePool{toUnderlying(first) + array}, chunks[array]);
            }
        }
    };
    updateArrays(device_.textureHeap, DevicePool::TextureReadDescriptors, kMaxPoolArrays);
    updateArrays(device_.accelerationStructureStateHeap, DevicePool::AccelerationStructures);
    updateArrays(device_.intersectionPipelineSetTable, DevicePool::IntersectionPipelineSets);
    updateArrays(device_.tensorHeap, DevicePool::Tensors);
    updateArrays(*intersectionTables_, DevicePool::IntersectionFunctionTables);
    updateArrays(device_.visibleFunctionTables, DevicePool::VisibleFunctionTables);
    updateArrays(device_.pipelineTable, DevicePool::Pipelines);
    updateArrays(device_.indirectCommandBufferTable, DevicePool::IndirectCommandBuffers);
    updateArrays(device_.samplerHeap, DevicePool::Samplers);
}

void DevicePoolBindings::listIndirectHeaps(TravikNyxelCommandBufferStorage& storage) {
    const uint32_t version = device_.version.load();
    if (std::exchange(heapsVersion_, version) == version) {
        return;
    }
    for (Heap* heap : {&device_.heaps.indirectGeneric, &device_.heaps.indirectCode}) {
        heap->forEachChunk([&](TravikNyxelResource& chunk) {
            // The heap lets go of a chunk that is empty when it is purged, whoever has listed it.
            storage.objectList.add(&chunk);
            TravikResourceListAddResource(&storage.resourceList, &chunk, kUsageDriver);
        });
    }
}

void DevicePoolBindings::forgetPools() {
    version_ = kNoVersion;
    chunks_ = {};
}

void DevicePoolBindings::forget() {
    forgetPools();
    heapsVersion_ = kNoVersion;
}

void DevicePoolBindings::substituteIntersectionTables(Mempool& pool) {
    intersectionTables_ = &pool;
    version_ = kNoVersion;
}

}  // namespace ZQV
