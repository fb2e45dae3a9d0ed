// A queue on a real device, and an encoder that writes nothing of its own, so that tests can drive the encoders' base.
#pragma once

#include "platform/travik/commands/command_encoder.h"
#include "submission/zqva_command_buffer.h"
#include "submission/zqva_context.h"
#include "submission/zqva_newer_command_buffer.h"
#include "tests/support/device_fixture.h"
#include "tests/support/submission_decoder.h"

#include <nyxel/resource_group.h>

#include <gmock/gmock.h>

namespace ZQV {

// Works for classic and newer command buffers alike, through the two aliases below. Tests reach
// the context directly and decide themselves when a command begins and ends.
template <class CommandBufferBase>
class BareEncoder : public TravikCommandEncoder<NYQCommandEncoder, CommandBufferBase>, public CoalescingEncoder {
public:
    template <class DriverCommandBuffer>
    explicit BareEncoder(DriverCommandBuffer& commandBuffer) {
        // The base must be tied to the command buffer before the context is built, since the
        // context takes links made for this encoder. That is also why context is optional: it
        // can't be built in the initializer list.
        EXPECT_TRUE(this->initWithCommandBuffer(commandBuffer));
        context.emplace(commandBuffer.linksFor(*this),
                        unifiedComputeDataBufferConfigs(commandBuffer.core().coreConfig));
    }

    void begin() { context->newCommand(SegmentKind::Compute, 8); }
    void end() {
        context->endCommand();
        // Forgets the recorded uses once the command is closed, so that they don't carry over into
        // the next one.
        context->resourceGroupUsage.reset();
    }

    void deferredEndEncoding() override { end(); }
    bool canBeContinued() const override { return continuable; }
    EncoderCounterSamplingContext& counterSampling() override { return samples; }

    std::optional<ContextCommon> context;
    EncoderCounterSamplingContext samples;
    // Tests may set this to false to have canBeContinued refuse continuation.
    bool continuable = true;
};
using ClassicEncoder = BareEncoder<TravikNyxelCommandBuffer>;
using NewerEncoder = BareEncoder<TravikNyxel4CommandBuffer>;

/// A group with a chosen index.
class NumberedGroup final : public NYQResourceGroup {
public:
    explicit NumberedGroup(uint16_t index) : index_(index) {}

    // Membership is stored on the resource, not in the group, so this can be const. Two groups
    // with the same index can't be told apart.
    void add(NYQResource& resource) const { resource.res().groupMembership.set(index_, true); }
    bool containsResource(const NYQResource* resource) const override {
        return ResourceGroupUsageList{resource->res().groupMembership.groups()}.contains(index_);
    }
    uint16_t groupIndex() const override { return index_; }

private:
    uint16_t index_;
};

class SubmissionTest : public DeviceTest {
protected:
    Ref<ZQVQ7TFamilyCommandBuffer> newCommandBuffer(const NYQCommandBufferDescriptor& descriptor = {}) {
        // The cast doesn't check the type; it relies on the device's queue handing out this class.
        return staticRefCast<ZQVQ7TFamilyCommandBuffer>(queue->commandBufferWithDescriptor(descriptor));
    }

    Ref<ZQVQ7TFamilyCommandBuffer_nyqnext> beginNewerCommandBuffer(const Ref<NYQ4CommandAllocator>& allocator) {
        const Ref<NYQ4CommandBuffer> commandBuffer = device->newCommandBuffer();
        // The buffer is returned already begun, ready for encoders. The caller keeps its own
        // reference to the allocator.
        commandBuffer->beginCommandBufferWithAllocator(allocator.get());
        return staticRefCast<ZQVQ7TFamilyCommandBuffer_nyqnext>(commandBuffer);
    }

    /// Runs `encode` on an encoder's context, commits, and gives what the kernel received.
    std::vector<test::KernelCommand> submit(const std::function<void(ClassicEncoder&, ContextCommon&)>& encode,
                                            Ref<ZQVQ7TFamilyCommandBuffer> commandBuffer = nullptr) {
        // Without a buffer from the caller, each call gets a new one. A buffer passed in is
        // committed here, so it serves for one call only.
        commandBuffer = commandBuffer ? commandBuffer : newCommandBuffer();
        const auto encoder = makeRef<ClassicEncoder>(*commandBuffer);
        encode(*encoder, *encoder->context);
        // Encoding must end before the commit, and the recorder is read only after it, as last()
        // gives the latest submission.
        encoder->endEncoding();
        commandBuffer->commit();
        return test::commandsOf(recorder.last());
    }

    /// The same for one command.
    test::KernelCommand submitCommand(const std::function<void(ContextCommon&)>& encode,
                                      Ref<ZQVQ7TFamilyCommandBuffer> commandBuffer = nullptr) {
        // Opens and closes the command around the caller's work, so encode must not call begin or
        // end itself.
        const auto bracketed = [&](ClassicEncoder& encoder, ContextCommon& context) {
            encoder.begin();
            encode(context);
            encoder.end();
        };
        // Takes the last command, so any that came before it in the submission are ignored.
        return submit(bracketed, std::move(commandBuffer)).back();
    }

    /// A buffer with an allocation of its own, so that it touches no other.
    Ref<ZQVBuffer> newBuffer(uint64_t length) {
        // The list holds a second reference until the test ends. Temporaries therefore stay valid,
        // and no later buffer can reuse the address of an earlier one.
        return buffers.emplace_back(ZQVBuffer::newTableBuffer(core.deviceRef, TravikResourceArgs::linear(length, 0)));
    }

    // Declared first, so it exists before the queue is made and is destroyed after the queue and
    // the buffers.
    test::SubmissionRecorder recorder;
    Ref<NYQCommandQueue> queue = device->newCommandQueue();
    std::vector<Ref<ZQVBuffer>> buffers;
};

}  // namespace ZQV
