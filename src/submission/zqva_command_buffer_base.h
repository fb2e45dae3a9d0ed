// The common base of the older and the newer interface's command buffers, with the state that their encoders share.
#pragma once

#include "device/zqvs_device.h"
#include "platform/system/log.h"
#include "platform/travik/memory/storage.h"
#include "submission/zqvs_command_buffer_state.h"

namespace ZQV {

template <class Platform>
class CommandBufferBase : public Platform {
public:
    Device& core() const { return *device_; }
    CommandBuffer& impl() const { return *_impl; }

    EncoderLinks linksFor(const NYQCommandEncoder& encoder) const {
        return {*device_,
                *_impl,
                this->commandBufferStorage(),
                encoder,
                device_->profileControl().allocation().resource()->res().info,
                this->protectionOptions(),
                this->globalTraceObjectID()};
    }

    /// Reports a failure and returns false if no encoder can begin.
    bool checkCanBeginEncoder(
        const char* complaint = "A command encoder is already encoding to this command buffer") const {
        if (!this->checkIsOpen()) {
            return false;
        }
        if (this->currentCommandEncoder()) {
            sys::reportFailure("%s", complaint);
            return false;
        }
        return true;
    }

    uint8_t* reserveKernelCommandBufferSpace(size_t size) {
        return this->commandBufferStorage().reserveKernelCommandSpace(size);
    }

protected:
    bool createImpl(Device& device, const TravikNyxelCommandBuffer* classic, uint32_t priority) {
        device_ = &device;
        _impl =
            device.blocks.commandBuffers.make<CommandBuffer>(device.blocks.resourceGroupBindings, classic, priority);
        return _impl != nullptr;
    }

    /// Keeps the device's heap of texture descriptors resident if it is sparse.
    void useDeviceResidencySet() {
        if (NYQResidencySet* set = device_->internalResidencySet()) {
            this->useInternalResidencySet(set);
        }
    }

    Pooled<CommandBuffer> _impl;

private:
    Device* device_ = nullptr;
};

}  // namespace ZQV
