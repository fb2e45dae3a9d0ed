// Holds the order that an application asks of its compute work against the order that the GPU keeps. The calls are
// noted as a small program. It is played along its ways through conditions and loops, and each time the control streams
// are followed the same way: they must run the same work, and what has to finish first must have finished, with its
// compressed textures flushed.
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
    /// What the commands are made ready for, in place.
    struct Commands {
        const NYQIndirectCommandBuffer* buffer = nullptr;
        std::optional<NYQRange> range{};                    ///< Nothing for one that lies in a buffer.
        const NYQComputePipelineState* pipeline = nullptr;  ///< Null if the commands bring their own.

        bool operator==(const Commands&) const = default;
    };

    /// The width of a direct dispatch's grid, the address of an indirect one's sizes, or 0 for an execution.
    uint64_t key = 0;
    bool writesCompressedTexture = false;
    std::vector<Use> uses{};
    Commands commands{};
};

/// The calls of all the compute encoders of one commit, as far as they start or order work.
class ComputeCalls {
public:
    /// Grids that are narrower belong to the driver's kernels.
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
    /// All that earlier encoders have dispatched.
    void waitForQueue() { add({Kind::WaitForQueue}); }

    void setSubstream(uint32_t substream);
    void signal(uint32_t value) { add({Kind::Signal, value}); }
    void wait(uint32_t value) { add({Kind::Wait, value}); }
    void beginSection();
    /// The number is the encoder's.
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
        Block,       ///< An outermost one.
        SkipUnless,  ///< Goes on at the target unless the condition holds.
        RepeatIf,    ///< Goes on there if it does.
        GoTo,
    };

    struct Call {
        Kind kind;
        uint32_t value = 0;
        uint32_t stream = 0;  ///< Where the encoder stood, whichever way the GPU comes.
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
    std::map<uint32_t, uint32_t> substreams_;  ///< The streams of one encoder.
    std::map<uint32_t, uint32_t> lanes_;       ///< Those of the open section.
    std::optional<uint32_t> outerStream_;      ///< While a section is open.
};

/// Throws DecodeError where the commands, which are all those of the noted encoders, keep another order.
void checkComputeOrder(const ComputeCalls& calls, std::span<const KernelCommand> commands, ZQV::ZQVDeviceBase& device);

/// Makes a classic encoder's calls, and notes them.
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
