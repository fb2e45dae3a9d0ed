/*
 * Encodes random compute work on the encoders of both command buffer generations and records
 * beside it what is expected of it. A templated dispatcher holds the shared steps: it completes
 * the bindings of the current kernel, encodes the dispatch and then notes the work under its mark
 * or the address of its sizes. The classic pass wraps that dispatcher in nested control flow,
 * lanes, substreams and progress values. The newer pass binds through one argument table and mixes
 * dispatches with blits and builds on the same encoder.
 */
#include "hardware/commands/zqvs_cdm_words.h"
#include "submission/zqvs_resource_usage.h"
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
        if (walk_.wantsEdges()) {
            return dispatchAtTheEdges();
        }
        // Binding changes and direct dispatches stand here twice and so hold four of the seven
        // entries.
        walk_.dice.choose([&] { setKernel(walk_.stock.kernel()); }, [&] { bindings_.change(); },
                          [&] { bindings_.change(); }, [&] { dispatch(); }, [&] { dispatch(); },
                          [&] { dispatchIndirectly(); },
                          [&] { encoder_.setThreadgroupMemoryLength(16 * walk_.dice.below(64), walk_.dice.below(4)); });
    }

    void executeCommands() {
        // Commands from an earlier call may be reused, so one indirect command buffer can be
        // executed several times in a pass. The first call has to fetch some before the
        // dereference below.
        if (!commands_ || walk_.dice.flip()) {
            commands_ = walk_.stock.computeCommands();
        }
        const IndirectCommands<Kernel>& commands = *commands_;
        ComputeWork work;
        // Commands that inherit the pipeline take it from the encoder, so it must be set before
        // they are executed. This also replaces the kernel for the dispatches that follow.
        if (commands.descriptor.inheritPipelineState) {
            setKernel(commands.pipeline);
            work.commands.pipeline = commands.pipeline.state.get();
        }
        // Inherited buffers come from the encoder's bindings, which are completed for the kernel
        // of the commands. This work gets no entry by mark, so its resource IDs are expected
        // directly.
        if (commands.descriptor.inheritBuffers) {
            std::set<uint32_t> resourceIDs;
            bindings_.complete(commands.pipeline.stage, resourceIDs);
            expectListed(resourceIDs);
            work.uses = bindings_.workOf(commands.pipeline.stage.function).uses;
        }
        // An indirect command buffer holds nothing.
        recording_.kept.push_back(commands.pipeline.state);
        NYQBuffer* data = recording_.use(commands.data);
        if constexpr (kClassic) {
            encoder_.useResource(data, NYQResourceUsageRead | NYQResourceUsageWrite);
        }
        const NYQIndirectCommandBuffer* buffer = work.commands.buffer = recording_.use(commands.buffer);
        // The length is drawn from what is left after `first`, so the range ends inside the
        // buffer: with 16 commands and first 10 it is at most 6. On the other branches the GPU
        // reads the range, so `work.commands.range` stays empty.
        if (const uint32_t first = walk_.dice.below(commands.count); walk_.dice.flip()) {
            work.commands.range = {first, walk_.dice.upTo(commands.count - first)};
            encoder_.executeCommandsInBuffer(buffer, *work.commands.range);
        } else if constexpr (kClassic) {
            encoder_.executeCommandsInBuffer(buffer, recording_.use(walk_.stock.buffer()), 8);
        } else {
            encoder_.executeCommandsInBuffer(buffer, recording_.use(walk_.stock.buffer())->gpuAddress());
        }
        note(std::move(work));
    }

    /// A texture that kernels reach without a binding.
    void declare(const Ref<NYQTexture>& texture, NYQResourceUsage usage) {
        // The use is kept in `declared_` and added to the work noted from now on; work noted
        // earlier stays as it was.
        const bool written = (usage & NYQResourceUsageWrite) != 0;
        encoder_.useResource(recording_.use(texture), usage);
        declared_.uses.push_back({Recording::idOf(*texture), written});
        // `&&` binds before `|=`: a written compressed texture raises the flag, and a later one
        // that is merely read does not lower it.
        declared_.writesCompressedTexture |= written && ZQV::TextureResidency::of(*texture)->isCompressed;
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

    void note(ComputeWork work) {
        work.uses.insert(work.uses.end(), declared_.uses.begin(), declared_.uses.end());
        recording_.expected.computeCalls.work(std::move(work));
    }

    void noteDispatch(uint64_t key) {
        const Function& kernel = stage_->function;
        ComputeWork work = bindings_.workOf(kernel);
        work.key = key;
        // A declared compressed texture counts only if the kernel has textures beyond those it
        // reads: with 3 textures of which 2 are read it does, with 3 of 3 it does not.
        work.writesCompressedTexture |=
            declared_.writesCompressedTexture && kernel.readTextureCount != kernel.textures.size();
        note(std::move(work));
    }

    ExpectedWork prepare() {
        if (!stage_) {
            setKernel(walk_.stock.kernel());
        }
        ExpectedWork work{.conditional = conditionDepth != 0};
        // `complete` returns the buffers and fills in the resource IDs through its second
        // argument. It needs a stage, which is why a missing kernel is set first.
        work.buffers = bindings_.complete(*stage_, work.resourceIDs);
        return work;
    }

    void dispatch() {
        // The mark is the width of the dispatch, which ties the encoded call to its entry. Mark 40
        // gives 40 by 2 threads in groups of 32 by 2, or 40 groups of 8 threads.
        const uint32_t mark = walk_.nextMark();
        recording_.expected.work[mark] = prepare();
        walk_.dice.flip() ? encoder_.dispatchThreads({mark, 2, 1}, kThreadgroup)
                          : encoder_.dispatchThreadgroups({mark, 1, 1}, {1, 8, 1});
        noteDispatch(mark);
    }

    /// A place for the sizes of one indirect dispatch. Nothing else reads them, so it tells which dispatch it is.
    std::pair<NYQBuffer*, uint64_t> newSizes() {
        // A buffer holds 170 records: the last one starts at 4056 and ends at 4080, and another
        // would end at 4104, past 4096, so a new buffer is made.
        constexpr uint64_t kBytes = 4096, kRecordBytes = 24;
        auto& [buffer, end] = recording_.indirectSizes;
        if (!buffer || end + kRecordBytes > kBytes) {
            buffer = made([&] { return walk_.device.newBufferWithLength(kBytes); });
            end = 0;
        }
        // Hands out the old end as the offset and moves the end on by one record. The end lives in
        // the recording, so a later pass of it continues there.
        return {recording_.use(buffer), std::exchange(end, end + kRecordBytes)};
    }

    void dispatchAtTheEdges() {
        Dice& dice = walk_.dice;
        const uint32_t mark = walk_.nextMark();
        // Prepared before the choice, so bindings are completed even if no dispatch follows. A
        // refused dispatch leaves neither an entry nor noted work.
        const ExpectedWork work = prepare();
        const auto dispatch = [&](bool isAllowed, NYQSize threads, NYQSize threadgroup) {
            if (isAllowed) {
                recording_.expected.work[mark] = work;
            }
            expectReportUnless(isAllowed, [&] { encoder_.dispatchThreads(threads, threadgroup); });
            if (isAllowed) {
                noteDispatch(mark);
            }
        };
        dice.choose(
            [&] {
                // UINT32_MAX rows are accepted, and 2^32 must be reported. The case below does the
                // same for a group of 1024 threads, where 1025 are too many.
                const uint64_t rows = edgeOf(dice, uint64_t{1} << 32);
                dispatch(rows <= UINT32_MAX, {mark, rows, 1}, kThreadgroup);
            },
            [&] {
                const uint64_t threads = edgeOf(dice, 1024);
                dispatch(threads <= 1024, {mark, 1, 1}, {1, 1, threads});
            },
            [&] {
                // 65536 bytes are accepted and 65537 reported. The second call then puts a small
                // length in the same slot, so later dispatches do not run with the large one.
                const uint64_t bytes = edgeOf(dice, 64 << 10);
                const uint32_t slot = dice.below(35);
                expectReportUnless(bytes <= 64 << 10, [&] { encoder_.setThreadgroupMemoryLength(bytes, slot); });
                encoder_.setThreadgroupMemoryLength(16, slot);
            },
            [&] {
                // The range starts at the end of the commands or beyond, so even its single
                // command lies outside, whatever edge is drawn.
                const auto commands = walk_.stock.computeCommands();
                const NYQRange range{commands.count + edgeOf(dice, uint64_t{1} << 32), 1};
                expectReportUnless(false, [&] { encoder_.executeCommandsInBuffer(commands.buffer.get(), range); });
            });
    }

    void dispatchIndirectly() {
        // The width is not known here, so no mark can identify the dispatch. Of the prepared work,
        // only the resource IDs are kept.
        expectListed(prepare().resourceIDs);
        const auto [buffer, offset] = newSizes();
        const uint64_t address = buffer->gpuAddress() + offset;
        if constexpr (kClassic) {
            walk_.dice.flip() ? encoder_.dispatchThreadsWithIndirectBuffer(buffer, offset)
                              : encoder_.dispatchThreadgroupsWithIndirectBuffer(buffer, offset, kThreadgroup);
        } else {
            walk_.dice.flip() ? encoder_.dispatchThreadsWithIndirectBuffer(address)
                              : encoder_.dispatchThreadgroupsWithIndirectBuffer(address, kThreadgroup);
        }
        noteDispatch(address);
    }

    Walk& walk_;
    Recording& recording_;
    Encoder& encoder_;
    Bindings bindings_;
    // Empty until a kernel is set. `noteDispatch` dereferences it unchecked, so `prepare` has to
    // run before it.
    std::optional<Stage> stage_;
    std::optional<IndirectCommands<Kernel>> commands_;
    ComputeWork declared_;
};

// The setters capture the encoder by reference, so it must outlive the bindings that hold them.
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
          encoder_(encoder, recording.expected.computeCalls),
          hasSubstreams_(hasSubstreams),
          dispatcher_(walk, recording, encoder, {walk, recording, settersOf(encoder)}) {}

    void step() {
        if (!dice_.oneIn(3)) {
            return dispatcher_.step();
        }
        // The substream entry falls back to a progress step in a pass made without substreams.
        // Control flow and lanes come back to `step` through `block`, which makes this choice
        // recursive.
        dice_.choose([&] { dispatcher_.executeCommands(); }, [&] { orderPass(walk_, recording_, encoder_); },
                     [&] { encoder_.memoryBarrierWithScope(dice_.between(1, 3)); },
                     [&] { dispatcher_.declare(walk_.stock.texture(), dice_.between(1, 3)); },
                     [&] { encoder_->useHeap(recording_.hold(walk_.stock.heap(NYQHeapType::Automatic))); },
                     [&] { useResidencySet(walk_, recording_, encoder_); }, [&] { makeProgress(); },
                     [&] { hasSubstreams_ ? switchSubstream() : makeProgress(); }, [&] { controlFlow(); },
                     [&] { lanes(); }, [&] { flushOrSplit(); });
    }

private:
    /// The steps of a block or a lane.
    void block() {
        // At the greatest depth a block is empty, which ends the recursion. Elsewhere it has up to
        // four steps and may be empty too.
        for (uint32_t count = depth_ < kMostDepth ? dice_.below(5) : 0; count > 0; --count) {
            step();
        }
    }

    void controlFlow() {
        NYQBuffer* condition = recording_.hold(walk_.stock.buffer());
        const auto comparison =
            dice_.pick({NYQCompareFunction::Equal, NYQCompareFunction::Less, NYQCompareFunction::NotEqual});
        // `depth_` limits nesting, and `lanes` raises it as well; `conditionDepth` marks
        // dispatches as conditional, which a lane alone does not do.
        ++depth_;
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
        --depth_;
    }

    void lanes() {
        ++depth_;
        encoder_.beginVirtualSubstream();
        for (uint32_t count = dice_.upTo(6); count > 0; --count) {
            block();
            // The block above went into the lane before this call, so the lane opened in the last
            // round gets no block.
            const uint32_t lane = encoder_.nextVirtualSubstream();
            if (hasSubstreams_ && dice_.flip()) {
                switchSubstream();
            }
            // A lane waits for an earlier one: lane 3 for 0, 1 or 2. Lane 0 has none before it.
            if (lane != 0 && dice_.flip()) {
                encoder_.waitForVirtualSubstream(dice_.below(lane));
            }
        }
        encoder_.endVirtualSubstream();
        --depth_;
    }

    // Picks one of the two substreams that `computePass` asks for, or deselects them one time in
    // eight. Callers check `hasSubstreams_` first.
    void switchSubstream() { encoder_.setSubstream(dice_.oneIn(8) ? ZQV::CDM::kDeselectSubstream : dice_.below(2)); }

    void makeProgress() {
        for (uint32_t count = dice_.oneIn(16) ? 250 : 1; count > 0; --count) {
            encoder_.signalProgress(++progress_);
        }
        if (hasSubstreams_) {
            switchSubstream();
        }
        if (dice_.flip()) {
            dispatcher_.step();
        }
        // Waits for a value that this pass has already signalled, such as 1, 2 or 3 after three
        // signals. The loop above runs at least once, so there is one to pick.
        encoder_.waitForProgress(dice_.between(1, progress_));
    }

    void flushOrSplit() {
        dice_.choose([&] { encoder_->insertSplit(); }, [&] { encoder_->dispatchWaitFlush(); },
                     [&] { encoder_->dispatchFlushInvalidate(); }, [&] { encoder_->dispatchFlushOnly(); },
                     [&] { encoder_->dispatchInvalidateOnly(); }, [&] { encoder_->dispatchFenceOnly(); },
                     [&] { encoder_->insertCompressedTextureReinterpretationFlush(); });
    }

    static constexpr uint32_t kMostDepth = 4;

    Walk& walk_;
    Dice& dice_;
    Recording& recording_;
    NotedEncoder encoder_;
    const bool hasSubstreams_;
    Dispatcher<NYQComputeCommandEncoder> dispatcher_;
    uint32_t depth_ = 0;
    uint32_t progress_ = 0;
};

}  // namespace

void computePass(Walk& walk, Recording& recording, NYQCommandBuffer& commandBuffer) {
    NYQComputePassDescriptor descriptor{walk.dice.upToValue(NYQDispatchType::Concurrent), anySamples(walk, recording)};
    descriptor.substreamCount = walk.dice.oneIn(3) ? 2 : 0;
    const auto encoder = made([&] {
        return walk.wantsSampledEncoder() ? commandBuffer.sampledComputeCommandEncoderWithDescriptor(
                                                descriptor, recording.ring.data(), Recording::kRingRecords)
                                          : commandBuffer.computeCommandEncoderWithDescriptor(descriptor);
    });
    encoder->setLabel(kComputeLabel);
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
    encoder->setLabel(kComputeLabel);
    // This encoder is made without a dispatch type, so the expectation is told here that it is
    // concurrent.
    recording.expected.computeCalls.beginEncoder(NYQDispatchType::Concurrent);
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
        // Three steps in four keep to the activity of the pass; the rest draw one of three, which
        // may be the same again.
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
