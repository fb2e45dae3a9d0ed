// Two queues, one of each interface, hand a buffer to each other through an event, and the CPU waits for the second.
#include <nyxel/buffer.h>
#include <nyxel/command_queue.h>
#include <nyxel/command_queue4.h>
#include <nyxel/device.h>
#include <nyxel/residency_set.h>
#include <nyxel/sync.h>

#include <cstdio>

using namespace nyxel;

bool synchronisation(NYQDevice& device) {
    const Ref<NYQBuffer> buffer = device.newBufferWithLength(1 << 20);
    std::printf("A buffer of %lu bytes lies at GPU address 0x%lx.\n", buffer->length(), buffer->gpuAddress());

    const Ref<NYQResidencySet> residency = device.newResidencySetWithDescriptor({.label = "shared data"});
    residency->addAllocation(buffer.get());
    residency->commit();

    // The consumer comes first, so it has to wait.
    const Ref<NYQSharedEvent> event = device.newSharedEvent();
    const Ref<NYQ4CommandQueue> consumer = device.newNYQ4CommandQueue();
    consumer->addResidencySet(residency.get());
    consumer->waitForEvent(event.get(), 1);
    consumer->signalEvent(event.get(), 2);
    std::printf("The consumer waits, with the event at %lu.\n", event->signaledValue());

    const Ref<NYQCommandBuffer> producer = device.newCommandQueue()->commandBuffer();
    producer->useResidencySet(residency.get());
    producer->encodeSignalEvent(event.get(), 1);
    producer->commit();

    const bool consumed = event->waitUntilSignaledValue(2, /*timeoutMS=*/1000);
    std::printf("Both queues have run, and the event is at %lu.\n", event->signaledValue());
    return consumed;
}
