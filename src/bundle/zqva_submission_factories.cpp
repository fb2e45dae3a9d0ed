// Creates command queues, command buffers and allocators, events, deadline profiles and counters.
#include "bundle/zqva_command_buffers.h"
#include "bundle/zqva_device.h"
#include "submission/zqva_submission_objects.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

template <class Object, class... Arguments>
Ref<Object> create(Device& core, const Arguments&... arguments) {
    auto object = makeRef<Object>();
    return object->initWithDevice(core, arguments...) ? holdingDevice(std::move(object)) : nullptr;
}

}  // namespace

Ref<NYQCommandQueue> ZQVQ7TFamilyDevice::newCommandQueue() {
    return newCommandQueueWithDescriptor({});
}

Ref<NYQCommandQueue> ZQVQ7TFamilyDevice::newCommandQueueWithDescriptor(const NYQCommandQueueDescriptor& descriptor) {
    emitCommandQueueLifetime(core(), "CommandQueue is allocated!");
    auto queue = create<ZQVQ7TCommandQueue>(core(), descriptor);
    setupDeferred();
    return queue;
}

Ref<NYQ4CommandQueue> ZQVQ7TFamilyDevice::newNYQ4CommandQueue() {
    return newNYQ4CommandQueueWithDescriptor({}, nullptr);
}

Ref<NYQ4CommandQueue> ZQVQ7TFamilyDevice::newNYQ4CommandQueueWithDescriptor(
    const NYQ4CommandQueueDescriptor& descriptor, Ref<NYQError>*) {
    setupDeferred();
    return create<ZQVQ7TCommandQueue_nyqnext>(core(), descriptor);
}

Ref<NYQ4CommandBuffer> ZQVQ7TFamilyDevice::newCommandBuffer() {
    setupDeferred();
    return create<ZQVQ7TCommandBuffer_nyqnext>(core());
}

Ref<NYQ4CommandAllocator> ZQVQ7TFamilyDevice::newCommandAllocator() {
    return newCommandAllocatorWithDescriptor({}, nullptr);
}

Ref<NYQ4CommandAllocator> ZQVQ7TFamilyDevice::newCommandAllocatorWithDescriptor(
    const NYQ4CommandAllocatorDescriptor& descriptor, Ref<NYQError>*) {
    setupDeferred();
    return create<ZQVQ7TFamilyCommandAllocator_nyqnext>(core(), descriptor);
}

Ref<NYQ4CommandAllocator> ZQVQ7TFamilyDevice::newDevicePoolAliasedCommandAllocator() {
    auto allocator = makeRef<ZQVQ7TFamilyCommandAllocator_nyqnext>();
    return allocator->initWithDeviceAndAliasToDevicePools(core()) ? holdingDevice(std::move(allocator)) : nullptr;
}

Ref<NYQSharedEvent> ZQVQ7TFamilyDevice::newLateEvalEvent() {
    return holdingDevice(makeRef<ZQVQ7TFamilyLateEvalEvent>(deviceRef()));
}

Ref<NYQDeadlineProfile> ZQVQ7TFamilyDevice::newProfileWithExecutionSize(uint64_t executionSize) {
    return holdingDevice(ZQVQ7TFamilyDeadlineProfile::create(deviceRef(), executionSize));
}

std::vector<NYQCounterSet> ZQVQ7TFamilyDevice::counterSets() const {
    return {{.name = NYQCommonCounterSetTimestamp,
             .description = NYQCommonCounterSetTimestampDescription,
             .counters = {{NYQCommonCounterTimestamp, NYQCommonCounterTimestampDescription}}}};
}

Ref<NYQCounterSampleBuffer> ZQVQ7TFamilyDevice::newCounterSampleBufferWithDescriptor(
    const NYQCounterSampleBufferDescriptor& descriptor, Ref<NYQError>* error) {
    return holdingDevice(ZQVNYQCounterSampleBuffer::create(deviceRef(), descriptor, error));
}

Ref<NYQCounterSampleBuffer> ZQVQ7TFamilyDevice::newCounterSampleBufferWithLength(uint64_t length,
                                                                                 std::string_view label,
                                                                                 Ref<NYQError>* error) {
    return holdingDevice(
        ZQVNYQCounterSampleBuffer::create(deviceRef(), length, label, NYQResourceStorageModeShared, error));
}

Ref<NYQ4CounterHeap> ZQVQ7TFamilyDevice::newCounterHeapWithDescriptor(const NYQ4CounterHeapDescriptor& descriptor,
                                                                      Ref<NYQError>* error) {
    if (sizeOfCounterHeapEntry(descriptor.type) == 0) {
        if (error) {
            setError(error, "NYQCounterHeapDomain", 1, "Type must be NYQCounterHeapTypeTimestamp");
        }
        return nullptr;
    }
    return holdingDevice(ZQVTimestampCounterHeap::create(deviceRef(), descriptor, error));
}

uint64_t ZQVQ7TFamilyDevice::sizeOfCounterHeapEntry(NYQ4CounterHeapType type) const {
    if (type != NYQ4CounterHeapType::Timestamp) {
        printNotice("ZQV: NYQCounterHeap: Only timestamp counter heaps are currently supported.\n");
        return 0;
    }
    return sizeof(uint64_t);
}

Ref<NYQIOCommandQueue> ZQVQ7TFamilyDevice::newIOCommandQueueWithDescriptor(
    const NYQIOCommandQueueDescriptor& descriptor, Ref<NYQError>* error) {
    _telemetry.mark(Usage::FastResourceLoading);
    return TravikNyxelDevice::newIOCommandQueueWithDescriptor(descriptor, error);
}

}  // namespace ZQV
