// An application that keeps its device in a global, and returns from main() while programs for its passes still compile
// in the background. It must end well however often it is run.
#include <nyxel/nyxel.h>

using namespace nyxel;

static Ref<NYQDevice> device;

int main() {
    device = NYQCreateSystemDefaultDevice();
    const Ref<NYQCommandQueue> queue = device->newCommandQueue();
    const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
    using enum NYQPixelFormat;
    for (const NYQPixelFormat format : {R8, RG8, RGBA8, BGRA8, R16F, RG16F, RGBA16F, RGB10_A2}) {
        NYQRenderPassDescriptor pass;
        pass.colorAttachments[0].texture = device->newTextureWithDescriptor(
            {.pixelFormat = format, .width = 64, .height = 64, .usage = NYQTextureUsageRenderTarget});
        pass.colorAttachments[0].loadAction = NYQLoadAction::Clear;
        pass.colorAttachments[0].storeAction = NYQStoreAction::Store;
        commandBuffer->renderCommandEncoderWithDescriptor(pass)->endEncoding();
    }
    commandBuffer->commit();
    commandBuffer->waitUntilCompleted();
    return 0;
}
