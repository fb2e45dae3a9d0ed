// Measures how the use of one device scales with the number of threads, each with its own queue. The time for a unit of
// work should fall as threads are added, and its CPU time, which is that of the whole process, should stay the same.
#include "bench/loaded_device.h"

#include <nyxel/nyxel.h>

#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <barrier>
#include <deque>
#include <latch>
#include <memory>
#include <mutex>
#include <utility>

namespace bench {
namespace {

using namespace nyxel;

// Equal to the largest thread count in onThreads, so that at eight threads one pass has a
// sub-encoder for each of them.
constexpr size_t kSubEncodersPerPass = 8;

/// A render pass with several sub-encoders, each of which any thread can use.
struct ParallelPass {
    Ref<NYQCommandBuffer> commandBuffer;
    Ref<NYQParallelRenderCommandEncoder> encoder;
    // Counts the sub-encoders that are not yet encoded. Whoever encodes one counts it down, and
    // the thread that opened the pass ends and commits it once this is zero.
    std::atomic<size_t> partsLeft = kSubEncodersPerPass;
};
struct Part {
    // Not owned. The pass outlives its parts because its owner stays in finishPass until partsLeft
    // is zero, and a part is counted off as the last step of encodePart.
    ParallelPass* pass;
    Ref<NYQRenderCommandEncoder> encoder;
};

/// The objects that all threads share, as in an engine: the pipelines, and a heap.
struct Shared {
    // `threads` must be the number of threads that arrive at `meeting`, or the barrier would open
    // too early or not at all. The pipelines built here are also what the cached benchmarks find
    // again, since each Thread copies these descriptors with their functions.
    explicit Shared(int threads) : meeting(threads) {
        renderDescriptor.vertexFunction = library->newFunctionWithName("vertex");
        renderDescriptor.fragmentFunction = library->newFunctionWithName("fragment");
        renderDescriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        renderPipeline = device->newRenderPipelineStateWithDescriptor(renderDescriptor, nullptr);
        kernelDescriptor.computeFunction = library->newFunctionWithName("kernel");
        kernel = device->newComputePipelineStateWithDescriptor(kernelDescriptor, nullptr);
    }

    Ref<NYQDevice> device = loadDevice();
    Ref<NYQLibrary> library = device->newLibraryWithSource(R"({functions: [{name: "kernel", buffers: [0]},
        {name: "vertex", type: Vertex, buffers: [0]}, {name: "fragment", type: Fragment}]})",
                                                           nullptr);
    NYQComputePipelineDescriptor kernelDescriptor;
    Ref<NYQComputePipelineState> kernel;
    NYQRenderPipelineDescriptor renderDescriptor;
    Ref<NYQRenderPipelineState> renderPipeline;
    Ref<NYQHeap> heap = device->newHeapWithDescriptor({.size = 256 << 20});

    /// Called by all threads. Calls `run` once for each number below `count`, on whichever thread is free.
    void share(int64_t count, auto run) {
        // A larger batch means fewer visits to the shared counter: 8000 units make batches of 15,
        // and so about 534 claims. The lower bound matters below 512 units, where a batch of 0
        // would never move the counter and the loop would not end.
        const int64_t batch = std::max<int64_t>(count / 512, 1);
        // The addition is atomic, so no two threads get the same range. The counter runs past
        // `count` when threads find nothing left, and the last range is cut short: of 8000 units
        // in batches of 15, it starts at 7995 and has 5.
        for (int64_t first; (first = taken.fetch_add(batch)) < count;) {
            for (int64_t i = first; i < std::min(first + batch, count); ++i) {
                run(i);
            }
        }
    }

    std::barrier<> meeting;
    // Not reset after a run, so a second round of `share` on the same object would find no work.
    // onThreads therefore creates a new Shared in its Setup.
    std::atomic<int64_t> taken = 0;

    // Guards `parts`. It is held to move sub-encoders in or out, but not while they are encoded,
    // which would make the threads take turns.
    std::mutex partsLock;
    std::deque<Part> parts;
};

/// Global, because the benchmark library cannot pass it to its threads.
std::unique_ptr<Shared> shared;

/// The objects of one thread. Up to three of its command buffers are in flight.
struct Thread {
    explicit Thread(int index) : index(index) {
        auto target = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, 256, 256, false);
        target.usage = NYQTextureUsageRenderTarget;
        pass.colorAttachments[0].texture = device->newTextureWithDescriptor(target);
        pass.colorAttachments[0].storeAction = NYQStoreAction::Store;
    }

    // Hands out a command buffer and remembers it in a ring of three. The fourth call comes back
    // to slot 0 and first waits for the buffer of the first call, which must have been committed
    // by then or the wait would not end. PassThread asks for its next buffer while the current one
    // is still uncommitted, so the ring needs more than one slot.
    Ref<NYQCommandBuffer> newCommandBuffer() {
        Ref<NYQCommandBuffer>& frame = frames[frameCount++ % frames.size()];
        if (frame) {
            frame->waitUntilCompleted();
        }
        return frame = queue->commandBuffer();
    }
    // `encode` has to end its encoder itself, as `dispatch` and `draw` do, because the commit
    // follows at once.
    void runCommandBuffer(auto encode) {
        const Ref<NYQCommandBuffer> commandBuffer = newCommandBuffer();
        encode(*commandBuffer);
        commandBuffer->commit();
    }

    // Encodes `count` dispatches and ends the encoder. The two buffers take turns, so that the
    // binding differs from one dispatch to the next.
    void dispatch(NYQComputeCommandEncoder& encoder, int count) const {
        encoder.setComputePipelineState(shared->kernel.get());
        for (int i = 0; i < count; ++i) {
            encoder.setBuffer(buffers[i % 2].get(), 0, 0);
            encoder.dispatchThreadgroups({4, 2, 1}, {8, 8, 1});
        }
        encoder.endEncoding();
    }
    void draw(NYQRenderCommandEncoder& encoder, int count) const {
        encoder.setRenderPipelineState(shared->renderPipeline.get());
        for (int i = 0; i < count; ++i) {
            encoder.setVertexBuffer(buffers[i % 2].get(), 0, 0);
            encoder.drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
        }
        encoder.endEncoding();
    }

    Ref<NYQTexture> newTexture() const { return device->newTextureWithDescriptor({.width = 256, .height = 256}); }

    const int index;
    // The members below are created from this one in the order of their declaration, partly
    // through newTexture, so it has to stay above them.
    const Ref<NYQDevice> device = shared->device;
    const Ref<NYQCommandQueue> queue = device->newCommandQueue();
    const std::array<Ref<NYQBuffer>, 2> buffers{device->newBufferWithLength(1 << 20),
                                                device->newBufferWithLength(1 << 20)};
    const std::array<Ref<NYQTexture>, 2> textures{newTexture(), newTexture()};
    NYQRenderPassDescriptor pass;
    // Copies, because the benchmarks of new pipelines replace the functions in them, which threads
    // could not do at the same time in the shared ones.
    NYQComputePipelineDescriptor kernelDescriptor = shared->kernelDescriptor;
    NYQRenderPipelineDescriptor renderDescriptor = shared->renderDescriptor;
    std::array<Ref<NYQCommandBuffer>, 3> frames;
    size_t frameCount = 0;
};

/// The objects of one thread that submits its work to an NYQ4CommandQueue.
struct NewerThread : Thread {
    // Gives the queue a residency set with what `dispatch` and `draw` use: both buffers, which the
    // argument table knows just by their addresses, and the render target. `textures` is not in
    // it. The set is committed after the last allocation is added.
    explicit NewerThread(int index) : Thread(index) {
        const auto residency = device->newResidencySetWithDescriptor({});
        for (const auto& buffer : buffers) {
            residency->addAllocation(buffer.get());
        }
        residency->addAllocation(pass.colorAttachments[0].texture.get());
        residency->commit();
        newerQueue->addResidencySet(residency.get());
        for (Frame& frame : newerFrames) {
            frame = {device->newCommandAllocator(), device->newCommandBuffer()};
        }
    }

    // Hides the method of Thread and uses newerFrames instead of `frames`. After the increment,
    // frameCount is the number of this frame, from 1, and also the value that `finished` gets when
    // the frame is done. Frame 4 returns to slot 0 and so waits for value 1, that of the slot's
    // previous user. The first three frames find unused slots and skip the wait.
    void runCommandBuffer(auto encode) {
        const Frame& frame = newerFrames[frameCount++ % newerFrames.size()];
        if (frameCount > newerFrames.size()) {
            finished->waitUntilSignaledValue(frameCount - newerFrames.size(), /*milliseconds=*/10'000);
            // Comes after the wait, because the frame that last used this allocator has to be
            // finished before its memory is used again.
            frame.allocator->reset();
        }
        frame.commandBuffer->beginCommandBufferWithAllocator(frame.allocator.get());
        encode(*frame.commandBuffer);
        frame.commandBuffer->endCommandBuffer();
        newerQueue->commit(std::array{frame.commandBuffer.get()});
        newerQueue->signalEvent(finished.get(), frameCount);
    }

    // One argument table serves all frames of the thread. Its slot 0 is rewritten before each
    // dispatch, where the older encoder binds the buffer itself.
    void dispatch(NYQ4ComputeCommandEncoder& encoder, int count) const {
        encoder.setComputePipelineState(shared->kernel.get());
        encoder.setArgumentTable(arguments.get());
        for (int i = 0; i < count; ++i) {
            arguments->setAddress(buffers[i % 2]->gpuAddress(), 0);
            encoder.dispatchThreadgroups({4, 2, 1}, {8, 8, 1});
        }
        encoder.endEncoding();
    }
    void draw(NYQ4RenderCommandEncoder& encoder, int count) const {
        encoder.setRenderPipelineState(shared->renderPipeline.get());
        encoder.setArgumentTable(arguments.get(), NYQRenderStageVertex | NYQRenderStageFragment);
        for (int i = 0; i < count; ++i) {
            arguments->setAddress(buffers[i % 2]->gpuAddress(), 0);
            encoder.drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
        }
        encoder.endEncoding();
    }

    struct Frame {
        Ref<NYQ4CommandAllocator> allocator;
        Ref<NYQ4CommandBuffer> commandBuffer;
    };
    const Ref<NYQ4CommandQueue> newerQueue = device->newNYQ4CommandQueue();
    const Ref<NYQSharedEvent> finished = device->newSharedEvent();
    const Ref<NYQ4ArgumentTable> arguments = device->newArgumentTableWithDescriptor({.maxBufferBindCount = 1}, nullptr);
    std::array<Frame, 3> newerFrames;
};

/// Registers a benchmark for 1, 2, 4 and 8 threads. Each creates an `Owner`, and repeatedly calls `unit` with it.
template <class Owner = Thread, class Unit>
void onThreads(const std::string& name, Unit unit) {
    // Runs on every thread. The Owner is created after Setup has made `shared` and is gone before
    // Teardown resets it, as its members need the shared device. All threads call the same
    // captured `unit`, so whatever a unit changes belongs in the Owner.
    const auto run = [unit](benchmark::State& state) {
        Owner thread(state.thread_index());
        // Fills the ring of command buffers, and the 32 places of a Maker eight times over, so
        // that the timed units already replace older objects. These units bypass `share` and are
        // not counted.
        for (int warmUp = 0; warmUp < 256; ++warmUp) {
            unit(thread);
        }
        bool isDone = false;
        for (auto _ : state) {
            // The loop's first pass does the work of all its passes, so that fast threads can take more of it.
            if (!std::exchange(isDone, true)) {
                // max_iterations is the number of loop passes per thread, so the product is the
                // work of all: with 8 threads and 1000 passes each, 8000 units that any thread may
                // take.
                shared->share(state.max_iterations * state.threads(), [&](int64_t) { unit(thread); });
                // Keeps a thread that finds no more work in its timed loop until the last unit is
                // done, so that its time covers the whole work.
                shared->meeting.arrive_and_wait();
            }
        }
        state.SetItemsProcessed(state.iterations());
    };
    benchmark::RegisterBenchmark(("threads/" + name).c_str(), run)
        ->Setup([](const benchmark::State& state) { shared = std::make_unique<Shared>(state.threads()); })
        ->Teardown([](const benchmark::State&) { shared.reset(); })
        ->ThreadRange(1, 8)
        ->UseRealTime()
        ->MeasureProcessCPUTime()
        ->Unit(benchmark::kMicrosecond);
}

/// Keeps the latest `kLive` objects, so that each new one replaces an older one.
template <size_t kLive>
struct Maker : Thread {
    using Thread::Thread;

    // A null object stops the program, since a refused creation would otherwise be timed as a unit
    // of work. The older object in the place is released here, after the new one was created, so
    // for a moment kLive + 1 objects are alive.
    void keep(Ref<NYQObject> object) {
        if (!object) {
            sys::crash("an object was refused");
        }
        live[made++ % kLive] = std::move(object);
    }

    std::array<Ref<NYQObject>, kLive> live;
    size_t made = 0;
};

/// Measures `make`, which returns a new object. Each thread keeps its latest `kLive` objects alive.
template <size_t kLive = 32>
void makeOnThreads(const std::string& name, auto make) {
    onThreads<Maker<kLive>>("make/" + name, [make](Maker<kLive>& thread) { thread.keep(make(thread)); });
}

void registerCommandBuffers() {
    // With one command, the cost of the command buffer itself dominates the unit. With 1000, it is
    // spread over them and the cost of encoding shows.
    for (const int count : {1, 1000}) {
        const std::string suffix = "/" + std::to_string(count);
        onThreads("dispatches" + suffix, [count](Thread& thread) {
            thread.runCommandBuffer([&](auto& buffer) { thread.dispatch(*buffer.computeCommandEncoder(), count); });
        });
        onThreads("draws" + suffix, [count](Thread& thread) {
            thread.runCommandBuffer(
                [&](auto& buffer) { thread.draw(*buffer.renderCommandEncoderWithDescriptor(thread.pass), count); });
        });
        onThreads<NewerThread>("newer_dispatches" + suffix, [count](NewerThread& thread) {
            thread.runCommandBuffer([&](auto& buffer) { thread.dispatch(*buffer.computeCommandEncoder(), count); });
        });
        onThreads<NewerThread>("newer_draws" + suffix, [count](NewerThread& thread) {
            thread.runCommandBuffer(
                [&](auto& buffer) { thread.draw(*buffer.renderCommandEncoderWithDescriptor(thread.pass), count); });
        });
    }
}

/// Opens the next render pass before it finishes the current one, so that all threads always find a sub-encoder to use.
struct PassThread : Thread {
    using Thread::Thread;
    // Each thread still has an open pass when the timed loop ends. It has to be finished here,
    // while the device, the buffers and the queue of parts still exist.
    ~PassThread() { finishPass(); }

    // One unit of work: queues eight new parts, then finishes the previous pass. On the first call
    // there is none, so the parts just wait. A single thread encodes the eight parts of the
    // previous pass in its second call, because the queue gives out the oldest first.
    void openPass() {
        auto next = std::make_unique<ParallelPass>(newCommandBuffer());
        next->encoder = next->commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
        std::array<Part, kSubEncodersPerPass> parts;
        // The sub-encoders are created before the lock is taken, so that other threads can go on
        // taking parts meanwhile.
        std::ranges::generate(parts, [&] { return Part{next.get(), next->encoder->renderCommandEncoder()}; });
        {
            const std::lock_guard guard(shared->partsLock);
            std::ranges::move(parts, std::back_inserter(shared->parts));
        }
        finishPass();
        open = std::move(next);
    }
    void finishPass() {
        if (!open) {
            return;
        }
        // Helps with whichever part is at the front, even one of another thread's pass. If the
        // queue is empty but partsLeft is not yet zero, other threads are still encoding the rest,
        // and the loop polls until they are done. Only then may the parallel encoder be ended.
        while (open->partsLeft != 0) {
            encodePart();
        }
        open->encoder->endEncoding();
        open->commandBuffer->commit();
        open.reset();
    }
    // Takes the oldest part, if there is one, and encodes it outside the lock with the buffers of
    // the calling thread, whoever owns the pass.
    void encodePart() const {
        Part part{};
        {
            const std::lock_guard guard(shared->partsLock);
            if (shared->parts.empty()) {
                return;
            }
            part = std::move(shared->parts.front());
            shared->parts.pop_front();
        }
        draw(*part.encoder, 1000);
        // The order matters: once partsLeft reaches zero, the owner may end the encoder and delete
        // the pass. The sub-encoder is released before that, and nothing touches `part.pass`
        // afterwards.
        part.encoder.reset();
        --part.pass->partsLeft;
    }

    std::unique_ptr<ParallelPass> open;
};

void registerCopies() {
    constexpr int kCopies = 10;
    onThreads("copies/buffer", [](Thread& thread) {
        thread.runCommandBuffer([&](NYQCommandBuffer& commandBuffer) {
            const auto encoder = commandBuffer.blitCommandEncoder();
            for (int i = 0; i < kCopies; ++i) {
                encoder->copyFromBuffer(thread.buffers[0].get(), 0, thread.buffers[1].get(), 0, 4096);
            }
            encoder->endEncoding();
        });
    });
    onThreads("copies/texture", [](Thread& thread) {
        thread.runCommandBuffer([&](NYQCommandBuffer& commandBuffer) {
            const auto encoder = commandBuffer.blitCommandEncoder();
            for (int i = 0; i < kCopies; ++i) {
                encoder->copyFromTexture(thread.textures[0].get(), 0, 0, {}, {64, 64, 1}, thread.textures[1].get(), 0,
                                         0, {});
            }
            encoder->endEncoding();
        });
    });
    // The pixels live in the registered function and are only read, so all threads share them. A
    // row is 256 pixels of 4 bytes, hence 1024.
    onThreads("upload", [pixels = std::vector<uint32_t>(256 * 256, 1)](Thread& thread) {
        thread.textures[0]->replaceRegion({{}, {256, 256, 1}}, 0, 0, pixels.data(), 1024, 0);
    });
}

/// Gives the descriptor new functions, which own the caches of their programs, so that the next pipeline is compiled.
void renewFunctions(NYQRenderPipelineDescriptor& descriptor) {
    descriptor.vertexFunction = shared->library->newFunctionWithName("vertex");
    descriptor.fragmentFunction = shared->library->newFunctionWithName("fragment");
}

void registerPipelines() {
    makeOnThreads("kernel_new", [](Thread& thread) {
        thread.kernelDescriptor.computeFunction = shared->library->newFunctionWithName("kernel");
        return thread.device->newComputePipelineStateWithDescriptor(thread.kernelDescriptor, nullptr);
    });
    // The descriptor still has the function with which Shared built its own pipeline, so the
    // program is already there.
    makeOnThreads("kernel_cached", [](Thread& thread) {
        return thread.device->newComputePipelineStateWithDescriptor(thread.kernelDescriptor, nullptr);
    });
    makeOnThreads("render_pipeline_new", [](Thread& thread) {
        renewFunctions(thread.renderDescriptor);
        return thread.device->newRenderPipelineStateWithDescriptor(thread.renderDescriptor, nullptr);
    });
    makeOnThreads("render_pipeline_cached", [](Thread& thread) {
        return thread.device->newRenderPipelineStateWithDescriptor(thread.renderDescriptor, nullptr);
    });
}

void registerResources() {
    const NYQTextureDescriptor smallTexture{.width = 64, .height = 64};
    makeOnThreads("buffer", [](Thread& thread) { return thread.device->newBufferWithLength(256); });
    makeOnThreads("texture", [=](Thread& thread) { return thread.device->newTextureWithDescriptor(smallTexture); });
    makeOnThreads("texture_view", [](Thread& thread) {
        return thread.textures[0]->newTextureViewWithPixelFormat(NYQPixelFormat::RGBA8);
    });
    makeOnThreads("sampler", [](auto& thread) {
        // The driver shares equal samplers, so the new one must differ from all live ones, even the one it replaces.
        const size_t count = 2 * thread.live.size();
        // Each thread has 64 numbers of its own, twice the 32 live samplers. Thread 1 with 40
        // samplers made gets 64 + 40 = 104, a clamp of 1.625. The sampler being replaced had
        // number 72, whereas with 32 numbers per thread the two would be equal.
        const size_t number = thread.index * count + thread.made % count;
        return thread.device->newSamplerStateWithDescriptor({.lodMinClamp = static_cast<float>(number) / 64});
    });
    makeOnThreads("sampler_cached", [](Thread& thread) { return thread.device->newSamplerStateWithDescriptor({}); });
    // The result is released at once instead of being kept, so this thread holds no equal sampler
    // that the next call could share.
    onThreads("make/sampler_dropped", [](Thread& thread) { thread.device->newSamplerStateWithDescriptor({}); });
    makeOnThreads("heap_buffer", [](Thread&) { return shared->heap->newBufferWithLength(256, 0); });
    makeOnThreads("heap_texture", [=](Thread&) { return shared->heap->newTextureWithDescriptor(smallTexture); });
    makeOnThreads<4>("large_texture", [](Thread& thread) {
        return thread.device->newTextureWithDescriptor({.width = 1024, .height = 1024});
    });

    const NYQStructType members{{{0, 0, {NYQDataType::Pointer, {NYQArgumentType::Buffer}}},
                                 {1, 8, {NYQDataType::Texture, {NYQArgumentType::Texture}}}}};
    // The unit covers the layout, the encoder and the buffer, but only the buffer is kept. The
    // indices 0 and 1 in the calls below are the ids in `members`.
    makeOnThreads("argument_buffer", [=](Thread& thread) {
        const auto layout = thread.device->newIndirectArgumentBufferLayoutWithStructType(members);
        const auto encoder = thread.device->newArgumentEncoderWithLayout(*layout);
        auto argumentBuffer = thread.device->newBufferWithLength(encoder->encodedLength());
        encoder->setArgumentBuffer(argumentBuffer.get(), 0);
        encoder->setBuffer(thread.buffers[0].get(), 0, 0);
        encoder->setTexture(thread.textures[0].get(), 1);
        return argumentBuffer;
    });
}

/// Creates new render pipelines, all at once or one after the other.
void loadingScreen(benchmark::State& state, bool atOnce) {
    shared = std::make_unique<Shared>(1);
    std::vector<NYQRenderPipelineDescriptor> descriptors(state.range(), shared->renderDescriptor);
    std::vector<Ref<NYQRenderPipelineState>> pipelines(descriptors.size());
    for (auto _ : state) {
        state.PauseTiming();
        // Releases the pipelines of the previous pass outside the timed part, and leaves a null
        // wherever a creation fails in this one.
        std::ranges::fill(pipelines, nullptr);
        std::ranges::for_each(descriptors, renewFunctions);
        state.ResumeTiming();

        // The callbacks refer to this latch, so the wait below must not return before the last of
        // them has counted down. Each callback writes just its own element, and the latch makes
        // these writes visible to this thread, so no lock is needed.
        std::latch missing(state.range());
        for (size_t i = 0; i < descriptors.size(); ++i) {
            if (atOnce) {
                shared->device->newRenderPipelineStateWithDescriptor(descriptors[i], [&, i](auto pipeline, auto) {
                    pipelines[i] = std::move(pipeline);
                    missing.count_down();
                });
            } else {
                pipelines[i] = shared->device->newRenderPipelineStateWithDescriptor(descriptors[i], nullptr);
                missing.count_down();
            }
        }
        missing.wait();
    }
    if (std::ranges::count(pipelines, nullptr) != 0) {
        state.SkipWithError("a pipeline is missing");
    }
    state.SetItemsProcessed(state.iterations() * state.range());
    // Releases the pipelines and functions before the device they came from. As local variables
    // they would otherwise outlive `shared`.
    pipelines.clear();
    descriptors.clear();
    shared.reset();
}

/// Only uses the processor, to show how the machine itself scales with the number of threads.
void countUp(Thread&) {
    std::array<uint64_t, 8> sums{};
    for (uint64_t i = 0; i < 10'000; ++i) {
        for (uint64_t& sum : sums) {
            sum += i ^ (sum >> 3);
            benchmark::DoNotOptimize(sum);
        }
    }
}

// The initializer runs before main and registers all benchmarks. The value itself has no use.
[[maybe_unused]] const bool registered = [] {
    onThreads("arithmetic", countUp);
    registerCommandBuffers();
    onThreads<PassThread>("parallel_pass", [](PassThread& thread) { thread.openPass(); });
    // The queue is told to wait for a value that has not been signalled yet, and the processor
    // then signals it. Counting up gives each unit a new value, since an old one would already be
    // reached.
    onThreads<NewerThread>("event_wait", [](NewerThread& thread) {
        thread.newerQueue->waitForEvent(thread.finished.get(), ++thread.frameCount);
        thread.finished->setSignaledValue(thread.frameCount);
    });
    registerCopies();
    registerPipelines();
    registerResources();
    for (const bool atOnce : {false, true}) {
        const std::string name = std::string("threads/loading_screen/") + (atOnce ? "at_once" : "one_by_one");
        benchmark::RegisterBenchmark(name.c_str(), loadingScreen, atOnce)
            ->Arg(250)
            ->Arg(2000)
            ->UseRealTime()
            ->MeasureProcessCPUTime()
            ->Unit(benchmark::kMillisecond);
    }
    return true;
}();

}  // namespace
}  // namespace bench
