// Creates the render encoders of `NYQCommandBuffer`, except parallel ones and those for profiling tools.
#include "bundle/zqva_command_buffers.h"
#include "render/encoder/zqva_render_encoder.h"

namespace ZQV {

Ref<NYQRenderCommandEncoder> ZQVQ7TCommandBuffer::renderCommandEncoderWithDescriptor(
    const NYQRenderPassDescriptor& descriptor) {
    if (!checkCanBeginEncoder()) {
        return nullptr;
    }
    endPreviousRenderCommandEncoder(&descriptor);
    commitEncoder();
    return newEncoder<ZQVQ7TFamilyRenderContext>(*this, descriptor);
}

}  // namespace ZQV
