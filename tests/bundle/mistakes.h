// An application's mistakes. Each is made by a small program in a process of its own, since it may end or hang it. The
// failure reporter must hear of it, and the kernel must get everything else that the program does.
#pragma once

#include "platform/system/recorder.h"
#include "tests/support/compute_stream_decoder.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"
#include "tests/support/render_stream_walker.h"

#include <nyxel/nyxel.h>

#include <gmock/gmock.h>

namespace ZQV {

/// What an ordinary program has at hand.
struct Application {
    Application() {
        pass.colorAttachments[0].texture = device->newTextureWithDescriptor(
            {.pixelFormat = NYQPixelFormat::RGBA8, .width = 64, .height = 64, .usage = NYQTextureUsageRenderTarget});
        commandBuffer4->beginCommandBufferWithAllocator(allocator.get());
    }

    Ref<NYQComputePipelineState> newKernel(const std::string& description = "buffers: [0]") const {
        NYQComputePipelineDescriptor descriptor;
        descriptor.computeFunction = newFunction(description);
        return device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
    }
    Ref<NYQRenderPipelineState> newPipeline() const {
        NYQRenderPipelineDescriptor descriptor;
        descriptor.vertexFunction = newFunction("type: Vertex");
        descriptor.fragmentFunction = newFunction("type: Fragment");
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        return device->newRenderPipelineStateWithDescriptor(descriptor, nullptr);
    }
    Ref<NYQFunction> newFunction(const std::string& description) const {
        return device->newLibraryWithSource("{functions: [{name: \"main\", " + description + "}]}", nullptr)
            ->newFunctionWithName("main");
    }

    // These two take an encoder of either interface.

    void dispatch(auto& encoder) const {
        encoder.setComputePipelineState(kernel.get());
        encoder.dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
    }
    void draw(auto& encoder) const {
        encoder.setRenderPipelineState(pipeline.get());
        encoder.drawPrimitives(NYQPrimitiveType::Triangle, 0, 3, 1, 0);
    }

    void commit4() const {
        commandBuffer4->endCommandBuffer();
        NYQ4CommandBuffer* const committed[] = {commandBuffer4.get()};
        queue4->commit(committed);
    }

    Ref<NYQDevice> device = newTestDevice();
    Ref<NYQBuffer> buffer = device->newBufferWithLength(4096);
    Ref<NYQComputePipelineState> kernel = newKernel();
    Ref<NYQRenderPipelineState> pipeline = newPipeline();
    NYQRenderPassDescriptor pass;

    Ref<NYQCommandQueue> queue = device->newCommandQueue();
    Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();

    // The newer interface's. The command buffer has begun.
    Ref<NYQ4CommandQueue> queue4 = device->newNYQ4CommandQueue();
    Ref<NYQ4CommandAllocator> allocator = device->newCommandAllocator();
    Ref<NYQ4CommandBuffer> commandBuffer4 = device->newCommandBuffer();
};

struct Mistake {
    std::string name;
    void (*make)(Application& app);
    std::vector<std::string> reports;  ///< All of them, in order.
    size_t dispatches = 0;             ///< Those that reach the kernel, in all command buffers together.
    size_t draws = 0;
};

inline void PrintTo(const Mistake& mistake, std::ostream* out) {
    *out << mistake.name;
}

/// For a table of mistakes:
///     INSTANTIATE_TEST_SUITE_P(Lives, Mistakes, testing::ValuesIn(kLifeMistakes), nameOfMistake);
class Mistakes : public testing::TestWithParam<Mistake> {
protected:
    static void makeAndCheck(const Mistake& mistake);
};

inline std::string nameOfMistake(const testing::TestParamInfo<Mistake>& info) {
    return info.param.name;
}

}  // namespace ZQV
