// Checks that the GPU runs compute work in the order which the application's calls require, whatever the results of
// their conditions: no work may start before those that it must wait for have finished and flushed their writes.
#pragma once

#include "tests/support/device_fixture.h"
#include "tests/support/submission_decoder.h"

#include <nyxel/compare_function.h>
#include <nyxel/compute_encoder.h>
#include <nyxel/sync.h>

namespace nyxel::test {

/// A dispatch, or the execution of a range of indirect commands.
struct ComputeWork {
    struct Use {
        uint32_t resourceID;
        bool written;
    };
    struct Commands {
        const NYQIndirectCommandBuffer* buffer = nullptr;
        std::optional<NYQRange> range{};                    ///< Empty if the range lies in a buffer.
        const NYQComputePipelineState* pipeline = nullptr;  ///< Null if the commands have their own pipelines.

        bool operator==(const Commands&) const = default;
    };

    /// Identifies a dispatch by its grid's width or, if indirect, the address of its sizes. 0 for indirect commands.
    uint64_t key = 0;
    bool writesCompressedTexture = false;
    std::vector<Use> uses{};
    Commands commands{};
};

/// The calls of all compute encoders in one commit that start or order work.
class ComputeCalls {
public:
    /// The least grid width of a recorded dispatch. Narrower grids belong to the driver's own kernels.
    static constexpr uint32_t kFirstKey = 0x0A000000;

    struct Condition {
        uint64_t address = 0;
        NYQCompareFunction comparison{};
        uint32_t reference = 0;
    };

    void beginEncoder(NYQDispatchType type);
    void work(ComputeWork work);
    bool hasWork(uint64_t key) const { return keys_.contains(key); }
    void barrier() { add({Kind::Barrier}); }
    /// Waits for all dispatches of earlier encoders.
    void waitForQueue() { add({Kind::WaitForQueue}); }

    void setSubstream(uint32_t substream);
    void signal(uint32_t value) { add({Kind::Signal, value}); }
    void wait(uint32_t value) { add({Kind::Wait, value}); }
    void beginSection();
    /// Begins a sequence of dispatches that may overlap others. `lane` is its number, from nextVirtualSubstream().
    void setLane(uint32_t lane);
    void waitForLane(uint32_t lane);
    void endSection();

    void startIf(const Condition& condition);
    void startElse();
    void endIf();
    void startWhile(const Condition& condition);
    void endWhile();
    void startDoWhile();
    void endDoWhile(const Condition& condition);

private:
    friend class ComputeWay;

    enum class Kind {
        Encoder,
        Work,
        Barrier,
        WaitForQueue,
        Signal,
        Wait,
        WaitForStream,
        Meet,
        Block,       ///< Begins an outermost condition or loop.
        SkipUnless,  ///< Continues at `target` unless the condition holds.
        RepeatIf,    ///< Continues at `target` if the condition holds.
        GoTo,
    };

    struct Call {
        Kind kind;
        uint32_t value = 0;
        uint32_t stream = 0;  ///< Identifies the hardware or virtual substream to which the call applies.
        size_t target = 0;
        Condition condition{};
        bool isLoop = false;
        ComputeWork work{};
    };

    void add(Call call);
    void open();
    size_t close();

    std::vector<Call> calls_;
    std::set<uint64_t> keys_;
    std::vector<size_t> openBlocks_;
    bool isSerial_ = false;
    uint32_t streamCount_ = 0;
    uint32_t stream_ = 0;
    std::map<uint32_t, uint32_t> substreams_;  ///< The Call::stream of each hardware substream.
    std::map<uint32_t, uint32_t> lanes_;       ///< The Call::stream for each number from nextVirtualSubstream().
    std::optional<uint32_t> outerStream_;      ///< While in a virtual substream, the `stream_` to return to.
};

/// Throws DecodeError if `commands`, all those of the recorded encoders, do not keep the order that `calls` require.
void checkComputeOrder(const ComputeCalls& calls, std::span<const KernelCommand> commands, ZQV::ZQVDeviceBase& device);

/// Passes calls on to a compute encoder, and records them in a ComputeCalls.
class NotedEncoder {
public:
    NotedEncoder(NYQComputeCommandEncoder& encoder, ComputeCalls& calls) : encoder_(encoder), calls_(calls) {
        calls.beginEncoder(encoder.dispatchType());
    }

    NYQComputeCommandEncoder* operator->() const { return &encoder_; }

    void memoryBarrierWithScope(NYQBarrierScope scope) {
        encoder_.memoryBarrierWithScope(scope);
        calls_.barrier();
    }
    void memoryBarrierWithResources(std::span<const NYQResource* const> resources) {
        encoder_.memoryBarrierWithResources(resources);
        calls_.barrier();
    }
    void barrierAfterQueueStages(NYQStages after, NYQStages before) {
        encoder_.barrierAfterQueueStages(after, before);
        if ((after & NYQStageDispatch) != 0 && (before & NYQStageDispatch) != 0) {
            calls_.waitForQueue();
        }
    }

    void updateFence(const NYQFence* fence) { encoder_.updateFence(fence); }
    void waitForFence(const NYQFence* fence) { encoder_.waitForFence(fence); }

    void setSubstream(uint32_t substream) {
        encoder_.setSubstream(substream);
        calls_.setSubstream(substream);
    }
    void signalProgress(uint32_t value) {
        encoder_.signalProgress(value);
        calls_.signal(value);
    }
    void waitForProgress(uint32_t value) {
        encoder_.waitForProgress(value);
        calls_.wait(value);
    }
    void beginVirtualSubstream() {
        encoder_.beginVirtualSubstream();
        calls_.beginSection();
    }
    uint32_t nextVirtualSubstream() {
        const uint32_t lane = encoder_.nextVirtualSubstream();
        calls_.setLane(lane);
        return lane;
    }
    void waitForVirtualSubstream(uint32_t lane) {
        encoder_.waitForVirtualSubstream(lane);
        calls_.waitForLane(lane);
    }
    void endVirtualSubstream() {
        encoder_.endVirtualSubstream();
        calls_.endSection();
    }

    void encodeStartIf(const NYQBuffer* buffer, uint64_t offset, NYQCompareFunction comparison, uint32_t reference) {
        encoder_.encodeStartIf(buffer, offset, comparison, reference);
        calls_.startIf({buffer->gpuAddress() + offset, comparison, reference});
    }
    void encodeStartElse() {
        encoder_.encodeStartElse();
        calls_.startElse();
    }
    bool encodeEndIf() {
        calls_.endIf();
        return encoder_.encodeEndIf();
    }
    void encodeStartWhile(const NYQBuffer* buffer, uint64_t offset, NYQCompareFunction comparison, uint32_t reference) {
        encoder_.encodeStartWhile(buffer, offset, comparison, reference);
        calls_.startWhile({buffer->gpuAddress() + offset, comparison, reference});
    }
    bool encodeEndWhile() {
        calls_.endWhile();
        return encoder_.encodeEndWhile();
    }
    void encodeStartDoWhile() {
        encoder_.encodeStartDoWhile();
        calls_.startDoWhile();
    }
    bool encodeEndDoWhile(const NYQBuffer* buffer, uint64_t offset, NYQCompareFunction comparison, uint32_t reference) {
        calls_.endDoWhile({buffer->gpuAddress() + offset, comparison, reference});
        return encoder_.encodeEndDoWhile(buffer, offset, comparison, reference);
    }

private:
    NYQComputeCommandEncoder& encoder_;
    ComputeCalls& calls_;
};

}  // namespace nyxel::test
