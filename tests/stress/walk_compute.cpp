#include "tests/stress/walk.h"

namespace nyxel::test {
namespace {

constexpr NYQSize kThreadgroup{32, 2, 1};

/// What the compute encoders of both generations do alike.
template <class Encoder>
class Dispatcher {
public:
    static constexpr bool kClassic = std::is_same_v<Encoder, NYQComputeCommandEncoder>;

    Dispatcher(Walk& walk, Recording& recording, Encoder& encoder, Bindings bindings)
        : walk_(walk), recording_(recording), encoder_(encoder), bindings_(std::move(bindings)) {}

    void step() {
        walk_.dice.choose([&] { setKernel(walk_.stock.kernel()); }, [&] { bindings_.change(); },
                          [&] { bindings_.change(); }, [&] { dispatch(); }, [&] { dispatch(); },
                          [&] { dispatchIndirectly(); },
                          [&] { encoder_.setThreadgroupMemoryLength(16 * walk_.dice.below(64), walk_.dice.below(4)); });
    }

    void executeCommands() {
        const auto commands = walk_.stock.computeCommands();
        if (commands.descriptor.inheritPipelineState) {
            setKernel(commands.pipeline);
        }
        if (commands.descriptor.inheritBuffers) {
            std::set<uint32_t> resourceIDs;
            bindings_.complete(commands.pipeline.stage, resourceIDs);
            expectListed(resourceIDs);
        }
        // An indirect command buffer holds nothing.
        recording_.kept.push_back(commands.pipeline.state);
        NYQBuffer* data = recording_.use(commands.data);
        if constexpr (kClassic) {
            encoder_.useResource(data, NYQResourceUsageRead | NYQResourceUsageWrite);
        }
        const NYQIndirectCommandBuffer* buffer = recording_.use(commands.buffer);
        if (const uint32_t first = walk_.dice.below(commands.count); walk_.dice.flip()) {
            encoder_.executeCommandsInBuffer(buffer, NYQRange{first, walk_.dice.upTo(commands.count - first)});
        } else if constexpr (kClassic) {
            encoder_.executeCommandsInBuffer(buffer, recording_.use(walk_.stock.buffer()), 8);
        } else {
            encoder_.executeCommandsInBuffer(buffer, recording_.use(walk_.stock.buffer())->gpuAddress());
        }
    }

    /// The GPU decides whether the dispatches run.
    uint32_t conditionDepth = 0;

private:
    void setKernel(const Kernel& kernel) {
        encoder_.setComputePipelineState(recording_.hold(kernel.state));
        stage_ = kernel.stage;
    }

    void expectListed(const std::set<uint32_t>& resourceIDs) {
        for (const uint32_t resourceID : resourceIDs) {
            recording_.expectListed(resourceID);
        }
    }

    ExpectedWork prepare() {
        if (!stage_) {
            setKernel(walk_.stock.kernel());
        }
        ExpectedWork work{.conditional = conditionDepth != 0};
        if constexpr (kClassic) {
            work.ordered = encoder_.dispatchType() == NYQDispatchType::Serial;
        }
        work.buffers = bindings_.complete(*stage_, work.resourceIDs);
        return work;
    }

    void dispatch() {
        const uint32_t mark = walk_.nextMark();
        recording_.expected.work[mark] = prepare();
        walk_.dice.flip() ? encoder_.dispatchThreads({mark, 2, 1}, kThreadgroup)
                          : encoder_.dispatchThreadgroups({mark, 1, 1}, {1, 8, 1});
    }

    void dispatchIndirectly() {
        expectListed(prepare().resourceIDs);
        NYQBuffer* arguments = recording_.use(walk_.stock.buffer());
        if constexpr (kClassic) {
            walk_.dice.flip() ? encoder_.dispatchThreadsWithIndirectBuffer(arguments, 16)
                              : encoder_.dispatchThreadgroupsWithIndirectBuffer(arguments, 16, kThreadgroup);
        } else {
            walk_.dice.flip() ? encoder_.dispatchThreadsWithIndirectBuffer(arguments->gpuAddress())
                              : encoder_.dispatchThreadgroupsWithIndirectBuffer(arguments->gpuAddress(), kThreadgroup);
        }
    }

    Walk& walk_;
    Recording& recording_;
    Encoder& encoder_;
    Bindings bindings_;
    std::optional<Stage> stage_;
};

Bindings::Setters settersOf(NYQComputeCommandEncoder& encoder) {
    return {[&](auto* buffer, uint64_t offset, uint32_t slot) { encoder.setBuffer(buffer, offset, slot); },
            [&](uint64_t offset, uint32_t slot) { encoder.setBufferOffset(offset, slot); },
            [&](auto bytes, uint32_t slot) { encoder.setBytes(bytes.data(), bytes.size(), slot); },
            [&](auto* texture, uint32_t slot) { encoder.setTexture(texture, slot); },
            [&](auto* sampler, uint32_t slot) { encoder.setSamplerState(sampler, slot); },
            [&](auto* structure, auto* visible, auto* intersection) {
                encoder.setAccelerationStructure(structure, Function::kStructureSlot);
                encoder.setVisibleFunctionTable(visible, Function::kVisibleTableSlot);
                encoder.setIntersectionFunctionTable(intersection, Function::kIntersectionTableSlot);
            },
            [&](auto* resource) { encoder.useResource(resource, NYQResourceUsageRead); }};
}

class ClassicComputePass {
public:
    ClassicComputePass(Walk& walk, Recording& recording, NYQComputeCommandEncoder& encoder, bool hasSubstreams)
        : walk_(walk),
          dice_(walk.dice),
          recording_(recording),
          encoder_(encoder),
          hasSubstreams_(hasSubstreams),
          dispatcher_(walk, recording, encoder, {walk, recording, settersOf(encoder)}) {}

    void step() {
        if (!dice_.oneIn(3)) {
            return dispatcher_.step();
        }
        dice_.choose([&] { dispatcher_.executeCommands(); }, [&] { orderPass(walk_, recording_, encoder_); },
                     [&] { encoder_.memoryBarrierWithScope(dice_.between(1, 3)); },
                     [&] { encoder_.useResource(recording_.use(walk_.stock.texture()), dice_.between(1, 3)); },
                     [&] { encoder_.useHeap(recording_.hold(walk_.stock.heap(NYQHeapType::Automatic))); },
                     [&] { hasSubstreams_ ? switchSubstream() : controlFlow(); }, [&] { lanes(); },
                     [&] { dice_.flip() ? encoder_.insertSplit() : encoder_.dispatchWaitFlush(); });
    }

private:
    void block() {
        for (uint32_t count = dice_.below(5); count > 0; --count) {
            dispatcher_.conditionDepth == 1 && dice_.oneIn(6) ? controlFlow() : dispatcher_.step();
        }
    }

    void controlFlow() {
        NYQBuffer* condition = recording_.hold(walk_.stock.buffer());
        const auto comparison =
            dice_.pick({NYQCompareFunction::Equal, NYQCompareFunction::Less, NYQCompareFunction::NotEqual});
        ++dispatcher_.conditionDepth;
        dice_.choose(
            [&] {
                encoder_.encodeStartIf(condition, 0, comparison, 1);
                block();
                if (dice_.flip()) {
                    encoder_.encodeStartElse();
                    block();
                }
                encoder_.encodeEndIf();
            },
            [&] {
                encoder_.encodeStartWhile(condition, 0, comparison, 1);
                block();
                encoder_.encodeEndWhile();
            },
            [&] {
                encoder_.encodeStartDoWhile();
                block();
                encoder_.encodeEndDoWhile(condition, 0, comparison, 1);
            });
        --dispatcher_.conditionDepth;
    }

    void lanes() {
        if (encoder_.dispatchType() != NYQDispatchType::Concurrent) {
            return dispatcher_.step();
        }
        encoder_.beginVirtualSubstream();
        for (uint32_t count = dice_.upTo(6); count > 0; --count) {
            block();
            if (const uint32_t lane = encoder_.nextVirtualSubstream(); dice_.flip()) {
                encoder_.waitForVirtualSubstream(dice_.below(lane));
            }
        }
        encoder_.endVirtualSubstream();
    }

    void switchSubstream() {
        encoder_.signalProgress(++progress_);
        encoder_.setSubstream(dice_.below(2));
        encoder_.waitForProgress(dice_.between(1, progress_));
    }

    Walk& walk_;
    Dice& dice_;
    Recording& recording_;
    NYQComputeCommandEncoder& encoder_;
    const bool hasSubstreams_;
    Dispatcher<NYQComputeCommandEncoder> dispatcher_;
    uint32_t progress_ = 0;
};

}  // namespace

void computePass(Walk& walk, Recording& recording, NYQCommandBuffer& commandBuffer) {
    NYQComputePassDescriptor descriptor{walk.dice.upToValue(NYQDispatchType::Concurrent), anySamples(walk, recording)};
    descriptor.substreamCount = descriptor.dispatchType == NYQDispatchType::Concurrent && walk.dice.oneIn(3) ? 2 : 0;
    const auto encoder = made([&] {
        return walk.wantsSampledEncoder() ? commandBuffer.sampledComputeCommandEncoderWithDescriptor(
                                                descriptor, recording.ring.data(), Recording::kRingRecords)
                                          : commandBuffer.computeCommandEncoderWithDescriptor(descriptor);
    });
    encoder->setLabel("compute");
    ClassicComputePass pass(walk, recording, *encoder, descriptor.substreamCount != 0);
    walk.steps(recording, [&] { pass.step(); });
    encoder->endEncoding();
}

void computePass(Walk& walk, Recording& recording, NYQ4CommandBuffer& commandBuffer, Activity activity) {
    Dice& dice = walk.dice;
    const auto encoder = made([&] {
        return walk.wantsSampledEncoder() ? commandBuffer.sampledComputeCommandEncoder()
                                          : commandBuffer.computeCommandEncoder();
    });
    encoder->setLabel("newer compute");
    NYQ4ArgumentTable* table = recording.hold(walk.stock.newArgumentTable());
    encoder->setArgumentTable(table);
    Dispatcher dispatcher(walk, recording, *encoder, {walk, recording, *table});
    walk.steps(recording, [&] {
        if (dice.oneIn(6)) {
            const NYQStages stage = dice.pick({NYQStageDispatch, NYQStageBlit, NYQStageAccelerationStructure});
            return dice.oneIn(4)
                       ? encoder->writeTimestampWithGranularity(dice.upToValue(NYQ4TimestampGranularity::Precise),
                                                                recording.hold(walk.stock.counterHeap()), 0)
                       : orderStages(walk, recording, *encoder, stage);
        }
        switch (dice.oneIn(4) ? dice.pick({Activity::Compute, Activity::Blit, Activity::RayTracing}) : activity) {
            case Activity::Blit: return blitStep(walk, recording, *encoder);
            case Activity::RayTracing:
                return dice.oneIn(kStepsPerBuild) ? builderStep(walk, recording, *encoder) : dispatcher.step();
            default: return dice.oneIn(10) ? dispatcher.executeCommands() : dispatcher.step();
        }
    });
    encoder->endEncoding();
}

}  // namespace nyxel::test
