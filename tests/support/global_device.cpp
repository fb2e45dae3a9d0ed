// An application with driver objects in global variables. It must not hang or crash when a signal handler calls exit().
#include <nyxel/nyxel.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <thread>
#include <vector>

#include <pthread.h>

using namespace nyxel;

// Globals in one file are destroyed in reverse order, so the device reference goes last, after the
// queue, the event and `others`.
static const Ref<NYQDevice> device = NYQCreateSystemDefaultDevice();
static const Ref<NYQCommandQueue> queue = device->newCommandQueue();
static const Ref<NYQSharedEvent> neverSignaled = device->newSharedEvent();
static std::vector<Ref<NYQObject>> others{device->newFence()};
// Completion handlers increment this while other threads read it, so it must be atomic.
static std::atomic<int> frames = 0;

#ifdef NYXEL_SANITIZED  // The sanitizers' own locks don't support exit() in a signal handler.
constexpr bool isInterrupted = false;
#else
constexpr bool isInterrupted = true;
#endif

static void renderTo(NYQPixelFormat format) {
    NYQRenderPassDescriptor pass;
    pass.colorAttachments[0].texture = device->newTextureWithDescriptor(
        {.pixelFormat = format, .width = 64, .height = 64, .usage = NYQTextureUsageRenderTarget});
    pass.colorAttachments[0].loadAction = NYQLoadAction::Clear;
    pass.colorAttachments[0].storeAction = NYQStoreAction::Store;
    const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
    commandBuffer->renderCommandEncoderWithDescriptor(pass)->endEncoding();
    // The handler is added before commit(), so that the frame is counted however soon it
    // completes. Nothing waits for the frame here, so work can still be running at exit.
    commandBuffer->addCompletedHandler([](NYQCommandBuffer&) { ++frames; });
    commandBuffer->commit();
}

int main() {
    // Installed before the thread that sends the signal starts, as SIGINT would otherwise end the
    // process without running any destructors.
    std::signal(SIGINT, [](int) { std::exit(0); });
    // Nobody signals the event, so this thread is still waiting in the driver when the globals are
    // destroyed.
    std::thread([] { neverSignaled->waitUntilSignaledValue(1, UINT64_MAX); }).detach();
    // pthread_self() is evaluated in main(), so the signal reaches the rendering thread at
    // whatever point it has got to.
    std::thread([mainThread = pthread_self()] {
        while (frames < 20) {
            std::this_thread::yield();
        }
        if (isInterrupted) {
            pthread_kill(mainThread, SIGINT);
        }
    }).detach();
    using enum NYQPixelFormat;
    // When interrupted, only the signal ends this loop. Otherwise main() returns after at least 20
    // frames, which destroys the globals too.
    while (isInterrupted || frames < 20) {
        for (const NYQPixelFormat format : {R8, RG8, RGBA8, BGRA8, R16F, RG16F, RGBA16F, RGB10_A2}) {
            renderTo(format);
        }
    }
}
