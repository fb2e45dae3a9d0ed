// The base class of the driver's parallel render encoder. Each sub-encoder has a command buffer of its own.
#pragma once

#include "platform/travik/commands/command_encoder.h"

#include <nyxel/render_encoder.h>
#include <nyxel/render_pass.h>

namespace nyxel {

class TravikNyxelParallelRenderCommandEncoder : public TravikNyxelCommandEncoder<NYQParallelRenderCommandEncoder> {
protected:
    bool initWithCommandBuffer(TravikNyxelCommandBuffer& commandBuffer, const NYQRenderPassDescriptor& descriptor) {
        descriptor_ = descriptor;
        return TravikCommandEncoder::initWithCommandBuffer(commandBuffer);
    }

    /// Adds a command buffer for a sub-encoder. Null if none can be made. Not thread-safe.
    TravikNyxelCommandBuffer* _renderCommandEncoderCommon() {
        Ref<TravikNyxelCommandBuffer> subCommandBuffer = commandBuffer()->newSubCommandBuffer();
        return subCommandBuffer ? subCommandBuffers_.emplace_back(std::move(subCommandBuffer)).get() : nullptr;
    }

    void traceSubEncoder(const NYQCommandEncoder& subEncoder) const {
        constexpr uint32_t kSubEncoderCreated = 0x85300008;
        if (TravikTraceEnabled()) {
            TravikDeviceTraceEvent(nullptr, kTravikTraceClassPlatform, kSubEncoderCreated, globalTraceObjectID(),
                                   subEncoder.globalTraceObjectID());
        }
    }

    NYQRenderPassDescriptor descriptor_;
    std::vector<Ref<TravikNyxelCommandBuffer>> subCommandBuffers_;
};

}  // namespace nyxel
