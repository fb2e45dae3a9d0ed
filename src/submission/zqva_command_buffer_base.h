// The common base of both generations' command buffers: the state block, and the links for their encoders.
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

    /// Reports and returns false if no encoder can begin. Called first by whatever encodes.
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

    /// Keeps the pages of the device's sparse texture heap resident, if it has one.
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
