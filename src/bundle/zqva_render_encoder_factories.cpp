// The classic command buffer's plain render encoder.
#include "bundle/zqva_command_buffers.h"
#include "render/encoder/zqva_render_encoder.h"

namespace ZQV {

Ref<NYQRenderCommandEncoder> ZQVQ7TCommandBuffer::renderCommandEncoderWithDescriptor(
    const NYQRenderPassDescriptor& descriptor) {
    checkNoCurrentEncoder();
    endPreviousRenderCommandEncoder(&descriptor);
    commitEncoder();
    auto encoder = makeRef<ZQVQ7TFamilyRenderContext>();
    return encoder->initWithCommandBuffer(*this, descriptor) ? holdingDevice(std::move(encoder)) : nullptr;
}

}  // namespace ZQV
