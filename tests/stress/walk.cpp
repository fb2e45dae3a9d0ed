/*
 * Drives a device through a random but repeatable sequence of calls. run() alternates
 * encodeAnything(), which encodes a few activities into command buffers of the classic or the
 * newer kind, with interrupt(), which disturbs the state around them. Encoding fills a Recording
 * with what the work uses and what its submission must hold, and leaves a closure in commits_;
 * commitOne() runs these closures later and out of order, and they check the submission against
 * the recording. Nearly all choices come from the one dice, so an added, removed or moved draw
 * changes all that a seed does afterwards.
 */
#include "tests/stress/walk.h"

#include "platform/system/event_source.h"
#include "platform/system/work_queue.h"
#include "tests/support/process.h"

#include <gtest/gtest.h>

namespace nyxel::test {

void Recording::expectListed(uint32_t resourceID, std::source_location where) {
    if (resourceID != 0) {
        // Id 0 is never expected. For an id that is used repeatedly, emplace keeps the place that
        // used it first.
        expected.resourceIDs.emplace(resourceID, sys::format("%s:%u", where.file_name(), where.line()));
    }
}

uint32_t Recording::idOf(const NYQResource& resource) {
    return resource.res().info.resourceID;
}

// Merging leaves behind any entry whose key is already present, so two parts must not use the same
// mark; onThreads() gives each of them a range of its own.
void Recording::join(Recording&& part) {
    std::ranges::move(part.kept, std::back_inserter(kept));
    std::ranges::move(part.used, std::back_inserter(used));
    expected.work.merge(part.expected.work);
    expected.resourceIDs.merge(part.expected.resourceIDs);
    // One part that may be skipped is enough to allow it for the whole.
    expected.maySkip |= part.expected.maySkip;
}

Walk::Walk(NYQDevice& device, uint64_t seed, sys::ManualClock* clock)
    : device(device),
      dice(seed),
      clock_(clock),
      ownQueue_(made([&] { return device.newCommandQueue(); })),
      otherQueue_(made([&] { return device.newCommandQueue(); })),
      newerQueue_(made([&] { return device.newNYQ4CommandQueue(); })),
      gate_(made([&] { return device.newSharedEvent(); })) {}

Walk::~Walk() {
    // Comes before anything is destroyed, as the pending closures use the walk's queue, dice and
    // spare command buffers.
    commitAll();
    // No wait asks for more than this, so work that still waits for the gate can finish even if no
    // interruption would have raised it.
    gate_->setSignaledValue(UINT64_MAX);
}

// Both walks then draw from common objects and can commit to one queue, while ownQueue_ and
// newerQueue_ stay apart. Having company also lets encodeNewer() spread a render pass over
// threads.
void Walk::share(const Walk& other) {
    stock.share(other.stock);
    otherQueue_ = other.ownQueue_;
    hasCompany_ = true;
}

void Walk::onThreads(Recording& recording, unsigned count, sys::FunctionRef<void(Walk&, Recording&, unsigned)> encode) {
    constexpr uint32_t kMostMarks = 1024;
    // Drawn once before the threads start, so their timing cannot change the walk. Multiplying by
    // the count keeps the seeds of different draws apart: with three threads, a draw of 5 gives 15
    // to 17 and a draw of 6 gives 18 to 20.
    const uint64_t seed = uint64_t{dice.below(UINT32_MAX)} * count;
    std::vector<Recording> parts(count);
    runOnThreads(count, [&](unsigned index) {
        Walk walk(device, seed + index);
        walk.share(*this);
        // From mark 100, three threads begin at 100, 1124 and 2148, and this walk goes on at 3172.
        // The ranges stay disjoint as long as no thread takes more than kMostMarks.
        walk.nextMark_ = nextMark_ + index * kMostMarks;
        parts[index].retainsReferences = recording.retainsReferences;
        parts[index].residency = recording.residency;
        EXPECT_NO_THROW(encode(walk, parts[index], index));
    });
    nextMark_ += count * kMostMarks;
    // Joined by index and not by which thread finished first, so the result does not depend on
    // scheduling.
    std::ranges::for_each(parts, [&](Recording& part) { recording.join(std::move(part)); });
}

// The count covers the whole life of the walk: run(400) after a finished run(400) does nothing. It
// is looked at only between rounds, so the total returned can exceed stepCount. A failure already
// recorded in the test ends the walk early.
uint64_t Walk::run(uint64_t stepCount) {
    while (stepsTaken_ < stepCount && !testing::Test::HasFailure()) {
        encodeAnything();
        interrupt();
    }
    return stepsTaken_;
}

// Encodes a single activity of a set length and leaves its commit pending. While sceneLength_ is
// set, steps() makes no interruptions and no classic command buffer is abandoned. A length of 0
// reads as no scene, and the length is then random.
void Walk::scene(Generation generation, Activity activity, uint32_t length) {
    sceneLength_ = length;
    generation == Generation::Classic ? encodeClassic({&activity, 1}) : encodeNewer({&activity, 1});
    sceneLength_ = 0;
}

void Walk::steps(Recording& recording, sys::FunctionRef<void()> step) {
    // Fixed before the first step, with an occasional pass drawn from a far wider range than the
    // usual 40.
    const uint32_t length = sceneLength_ != 0 ? sceneLength_ : dice.upTo(dice.oneIn(16) ? 600 : 40) - 1;
    for (uint32_t index = 0; index < length; ++index, ++stepsTaken_) {
        step();
        // What is kept for one step alone goes before a possible interruption, which may release
        // objects from the stock.
        recording.passing.clear();
        if (sceneLength_ == 0 && dice.oneIn(24)) {
            // The pass is still open here, so other work can be encoded and committed in the
            // middle of it.
            interrupt();
        }
    }
}

void Walk::encodeAnything() {
    std::vector<Activity> activities(dice.upTo(6));
    std::ranges::generate(activities, [&] { return dice.upToValue(Activity::Last); });
    // Tells interrupt() how deep it is called: 0 between rounds, 1 inside a command buffer, 2
    // inside one that an interruption began. Only at 1 may it encode more, which ends the nesting
    // there.
    ++openCommandBuffers_;
    dice.flip() ? encodeClassic(activities) : encodeNewer(activities);
    --openCommandBuffers_;
    // The limit is drawn anew for each comparison. Three pending commits always exceed it, so at
    // most two remain, while two or one may or may not be reduced further.
    while (commits_.size() > dice.below(3)) {
        commitOne();
    }
}

void Walk::interrupt() {
    using namespace std::chrono_literals;
    if (wantsEdges()) {
        return callAtTheEdges(*this);
    }
    dice.choose([&] { stock.releaseSome(); }, [&] { accessTexture(); }, [&] { commitOne(); },
                [&] { gate_->setSignaledValue(gate_->signaledValue() + 1); },
                [&] {
                    if (openCommandBuffers_ == 1 && dice.oneIn(4)) {
                        encodeAnything();
                    } else if (openCommandBuffers_ == 0 && dice.oneIn(4)) {
                        // Only with no command buffer open, since encoding holds references to the
                        // current queues.
                        replaceQueue();
                    }
                },
                [&] {
                    // Without a clock of its own the walk leaves time and memory pressure to
                    // others, and this choice does nothing.
                    if (clock_) {
                        using enum sys::MemoryPressure;
                        dice.flip() ? clock_->advance(dice.upTo(20) * 1s)
                                    : sys::postMemoryPressure(dice.pick({Warning, Critical}));
                    }
                });
}

/// The old one goes before the work that it has yet to run.
void Walk::replaceQueue() {
    // Pending newer commits look up newerQueue_ when they run, so they go to the new queue,
    // whereas a wait already given to the old one stays there. Classic command buffers remain with
    // the queue that made them.
    dice.choose([&] { newerQueue_ = made([&] { return device.newNYQ4CommandQueue(); }); },
                [&] {
                    const NYQCommandQueueDescriptor descriptor{.disableCrossQueueHazardTracking = dice.flip(),
                                                               .disableIOFencing = dice.flip(),
                                                               .enableLowLatencySignalSharedEvent = dice.flip()};
                    ownQueue_ = made([&] { return device.newCommandQueueWithDescriptor(descriptor); });
                },
                [&] { otherQueue_ = ownQueue_; });
}

void Walk::commitAll() {
    while (!commits_.empty()) {
        commitOne();
    }
}

void Walk::commitOne() {
    if (!commits_.empty()) {
        // Swapping the chosen closure to the end makes its removal cheap, and lets work be
        // committed in another order than it was encoded in.
        std::swap(dice.pickFrom(commits_), commits_.back());
        // Taken out of the list before it runs, so that the command buffers it holds are released
        // on return.
        const std::function<void()> commit = std::move(commits_.back());
        commits_.pop_back();
        commit();
    }
}

void Walk::accessTexture() {
    const Ref<NYQTexture> texture = stock.texture();
    if (dice.oneIn(16)) {
        // The first pool changes the form of the device's texture table.
        const Ref<NYQTextureViewPool> pool = stock.viewPool();
        pool->setTextureView(texture.get(), dice.below(pool->resourceViewCount()));
    }
    // The rest writes and reads the pixels from the CPU, which other storage modes are not asked
    // for here.
    if (texture->storageMode() != NYQStorageMode::Shared) {
        return;
    }
    const TexturePart part(dice, *texture);
    std::vector<uint8_t> written(part.bytes), read(part.bytes);
    // The spread is drawn once for the whole part: 2 gives only zeros and ones, 256 any byte, so
    // both uniform and noisy contents occur.
    std::ranges::generate(written, [&, spread = dice.upTo(256)] { return dice.below(spread); });
    texture->replaceRegion(part.region, part.level, part.slice, written.data(), part.bytesPerRow, part.bytesPerImage);
    texture->getBytes(read.data(), part.bytesPerRow, part.bytesPerImage, part.region, part.level, part.slice);
    // With any other footprint the bytes may legitimately come back changed.
    if (texture->compressionFootprint() == NYQTextureCompressionFootprint::Lossless) {
        EXPECT_TRUE(read == written) << "A texture of format " << uint32_t(texture->pixelFormat())
                                     << " reads back changed.";
    }
    // Compared with what was read and not with what was written, so the check also holds for a
    // texture that alters its contents.
    viewTexture(*texture, part, read);
}

/// Whatever a view's format, type, levels and slices, it shows the bytes that its texture holds.
void Walk::viewTexture(NYQTexture& texture, const TexturePart& part, const std::vector<uint8_t>& held) {
    using enum NYQPixelFormat;
    using Type = NYQTextureType;
    Dice own(stepsTaken_);  // The walk goes on as it would without the view.
    // At or below the part's level, so that the view contains the level that is compared.
    const uint64_t level = own.below(part.level + 1);
    const bool isOneImage =
        own.flip() && (texture.textureType() == Type::Type2DArray || isCubeType(texture.textureType()));
    const NYQRange slices = isOneImage ? NYQRange{part.slice, 1} : NYQRange{0, texture.descriptor().sliceCount()};
    // Formats whose blocks span several pixels are viewed in their own format only.
    const bool isPlain = shapeOf(texture.pixelFormat()).blockSide == 1;
    const NYQPixelFormat format =
        isPlain && own.flip()
            ? own.pick({R8UI, A8, RG8I, R16, RGBA8UI, sBGRA8, RGB10_A2UI, R32F, RG16F, RGBA16UI, RG32UI})
            : texture.pixelFormat();
    const Ref<NYQTexture> view = texture.newTextureViewWithPixelFormat(
        format, isOneImage ? Type::Type2D : texture.textureType(), {level, texture.mipmapLevelCount() - level}, slices);
    // Another format may be refused, and that ends the check; the texture's own format may not.
    if (!view) {
        EXPECT_NE(format, texture.pixelFormat()) << "A texture has no view in its own format.";
        return;
    }
    std::vector<uint8_t> seen(held.size());
    // The view counts from its own first level and slice. For level 3 and slice 4, a view from
    // level 1 of that slice alone is read at level 2, slice 0; a view of all slices is read at
    // slice 4.
    view->getBytes(seen.data(), part.bytesPerRow, part.bytesPerImage, part.region, part.level - level,
                   part.slice - slices.location);
    EXPECT_TRUE(seen == held) << "A texture of format " << uint32_t(texture.pixelFormat()) << " looks different as "
                              << uint32_t(format);
}

void Walk::betweenClassicPasses(Recording& recording, NYQCommandBuffer& commandBuffer) {
    // The value is not reached yet, so the work stalls until interrupt() raises the gate or the
    // walk ends.
    dice.choose([&] { commandBuffer.encodeWaitForEvent(gate_.get(), gate_->signaledValue() + 1); },
                [&] { commandBuffer.setPrivateData(recording.hold(stock.buffer()), 16); },
                [&] { made([&] { return commandBuffer.debugCommandEncoder(); })->endEncoding(); },
                [&] { commandBuffer.encodeSignalEvent(recording.hold(device.newSharedEvent()), 1); },
                [&] {
                    NYQResourceGroup* const groups[] = {recording.hold(stock.resourceGroup())};
                    dice.choose([&] { commandBuffer.setResourceGroups(groups); },
                                [&] { commandBuffer.dropResourceGroups(groups); },
                                [&] { commandBuffer.encodeCacheHintTag(NYQCacheHint::Keep, groups); });
                });
}

uint32_t Walk::anyProtection() {
    return dice.oneIn(8) ? dice.pick({1u, 3u, 7u}) : 0;
}

void Walk::encodeClassic(Activities activities) {
    // Shared between the completed handler and the pending commit, as either may outlive the
    // other.
    const auto recording = std::make_shared<Recording>();
    recording->retainsReferences = !dice.oneIn(4);
    const NYQCommandBufferDescriptor descriptor{.retainedReferences = recording->retainsReferences,
                                                .errorOptions = dice.oneIn(4),
                                                .captureProgramAddressTable = dice.flip(),
                                                .cloneIntersectionFunctionTablesPerDispatch = dice.flip(),
                                                .protectionOptions = anyProtection()};
    NYQCommandQueue& queue = dice.flip() ? *ownQueue_ : *otherQueue_;
    const auto commandBuffer = made([&] { return queue.commandBufferWithDescriptor(descriptor); });
    commandBuffer->setDisableDeferredEndEncoding(dice.oneIn(4));
    for (const Activity activity : activities) {
        if (dice.oneIn(4)) {
            betweenClassicPasses(*recording, *commandBuffer);
        }
        switch (activity) {
            case Activity::Compute: computePass(*this, *recording, *commandBuffer); break;
            case Activity::Render: renderPass(*this, *recording, *commandBuffer); break;
            case Activity::RenderInParts: parallelRenderPass(*this, *recording, *commandBuffer); break;
            case Activity::Blit: blitPass(*this, *recording, *commandBuffer); break;
            case Activity::SparseMapping: mappingPass(*this, *recording, *commandBuffer); break;
            case Activity::RayTracing: builderPass(*this, *recording, *commandBuffer); break;
        }
        recording->passing.clear();
    }
    // The handler holds the recording until completion, or for as long as an abandoned command buffer lives.
    commandBuffer->addCompletedHandler([recording](NYQCommandBuffer&) {
        // These references are weak, so the check itself does not keep the memory alive that it
        // asks about.
        EXPECT_TRUE(std::ranges::none_of(recording->used, &WeakRef<const NYQObject>::expired))
            << "A completed handler finds memory of its work released.";
    });
    // An abandoned command buffer still takes a place in commits_; its turn merely drops the
    // closure's reference without committing.
    const bool abandoned = sceneLength_ == 0 && dice.oneIn(32);
    commits_.push_back([=] {
        if (!abandoned) {
            commitExpecting(recording->expected, [&] { commandBuffer->commit(); });
        }
    });
}

std::shared_ptr<Ref<NYQ4CommandAllocator>> Walk::idleAllocator() {
    if (clock_) {
        sys::waitUntilIdle();  // Handlers on other threads hold allocators, so a seed would not always take the same.
    }
    // A count of 1 means that only this list holds the allocator. Pending commits and the options
    // of committed ones hold copies, so an allocator still in use is passed over and not reset.
    const auto idle = std::ranges::find(allocators_, 1, [](const auto& allocator) { return allocator.use_count(); });
    if (idle != allocators_.end() && !dice.oneIn(8)) {
        (**idle)->reset();
        return *idle;
    }
    const auto allocator = std::make_shared<Ref<NYQ4CommandAllocator>>(made(
        [&] { return dice.oneIn(4) ? device.newDevicePoolAliasedCommandAllocator() : device.newCommandAllocator(); }));
    // A new allocator takes the place of an idle one if there is any, so the list grows only when
    // all are busy.
    return (idle != allocators_.end() ? *idle : allocators_.emplace_back()) = allocator;
}

void Walk::betweenNewerPasses(Recording& recording, NYQ4CommandBuffer& commandBuffer) {
    NYQ4CounterHeap* heap = recording.hold(stock.counterHeap());
    dice.choose([&] { commandBuffer.writeTimestampIntoHeap(heap, dice.below(Stock::kSampleCount)); },
                [&] {
                    NYQBuffer* destination = recording.use(stock.buffer());
                    NYQFence* fence = dice.flip() ? recording.hold(stock.fence()) : nullptr;
                    commandBuffer.resolveCounterHeap(heap, {1, 8}, destination, 0, nullptr, fence);
                    recording.expected.blits.areComparable = false;  // Times are not.
                },
                [&] {
                    const auto encoder = made([&] { return commandBuffer.machineLearningCommandEncoder(); });
                    orderStages(*this, recording, *encoder, NYQStageMachineLearning);
                    encoder->endEncoding();
                },
                [&] { commandBuffer.setPrivateData(device.newBufferWithLength(1 << 16).get(), 16); },
                [&] { newerQueue_->waitForEvent(gate_.get(), gate_->signaledValue() + 1); });
}

void Walk::encodeNewer(Activities activities) {
    const auto recording = std::make_shared<Recording>();
    recording->residency = madeOrExplained([&](auto error) { return device.newResidencySetWithDescriptor({}, error); });
    const auto allocator = idleAllocator();
    // Residency is declared in one of two ways: the queue carries the set during the commit, or
    // each command buffer names it on beginning.
    const bool queueHoldsSet = dice.flip();
    const uint32_t protection = anyProtection();

    std::vector<Ref<NYQ4CommandBuffer>> batch;
    const auto begin = [&](NYQ4CommandAllocator* own) {
        if (spareCommandBuffers_.empty()) {
            batch.push_back(made([&] { return device.newCommandBuffer(); }));
        } else {
            batch.push_back(spareCommandBuffers_.back());
            spareCommandBuffers_.pop_back();
        }
        batch.back()->beginCommandBufferWithAllocator(own, {protection});
        if (!queueHoldsSet) {
            batch.back()->useResidencySet(recording->residency.get());
        }
    };
    // Ends the current command buffer before beginning another, because both record into the same
    // allocator, which serves one at a time.
    const auto next = [&]() -> NYQ4CommandBuffer& {
        if (!batch.empty()) {
            batch.back()->endCommandBuffer();
        }
        begin(allocator->get());
        return *batch.back();
    };
    const auto beginForThreads = [&](size_t count) {
        batch.back()->endCommandBuffer();
        for (size_t index = 0; index < count; ++index) {
            // These command buffers are open together on several threads, so each needs an
            // allocator of its own, which the recording keeps.
            recording->kept.push_back(made([&] { return device.newCommandAllocator(); }));
            begin(static_cast<NYQ4CommandAllocator*>(recording->kept.back().get()));
        }
        // Points into batch, so it holds only until another command buffer is added.
        return std::span(batch).last(count);
    };
    next();
    for (const Activity activity : activities) {
        if (dice.oneIn(4)) {
            betweenNewerPasses(*recording, *batch.back());
        }
        switch (activity) {
            case Activity::Render: renderPass(*this, *recording, *batch.back(), 1, next); break;
            case Activity::RenderInParts:
                if (hasCompany_ && dice.flip()) {
                    renderPass(*this, *recording, beginForThreads(dice.between(2, 4)));
                    break;
                }
                // Other work may come before the first part, and behind the last.
                renderPass(*this, *recording, dice.flip() ? *batch.back() : next(), dice.between(2, 4), next);
                break;
            case Activity::SparseMapping:
                // Mappings are made on the queue itself and need no command buffer.
                steps(*recording, [&] { mappingStep(*this, *recording, *newerQueue_); });
                break;
            // Compute, blits and ray tracing all go through the compute pass here, which is told
            // the activity.
            default: computePass(*this, *recording, *batch.back(), activity);
        }
    }
    batch.back()->endCommandBuffer();

    commits_.push_back([=, this] {
        // The set was filled during encoding, and its additions take effect only with this commit,
        // so it must precede that of the work.
        made([&] { return recording->residency->commit(); });
        if (queueHoldsSet) {
            newerQueue_->addResidencySet(recording->residency.get());
        }
        std::vector<NYQ4CommandBuffer*> commandBuffers;
        std::ranges::transform(batch, std::back_inserter(commandBuffers), [](const auto& one) { return one.get(); });
        // The handler does nothing; its captures keep the recording and the allocator held for as
        // long as the handler exists.
        const NYQ4CommitOptions options{{[recording, allocator] {}}};
        commitExpecting(recording->expected, [&] { newerQueue_->commit(commandBuffers, &options); });
        newerQueue_->removeResidencySet(recording->residency.get());
        // Some command buffers are begun again later, without waiting for the work just committed
        // to complete.
        std::ranges::copy_if(batch, std::back_inserter(spareCommandBuffers_), [&](const auto&) { return dice.flip(); });
    });
}

NYQPassSampleBufferAttachments anySamples(Walk& walk, Recording& recording) {
    NYQPassSampleBufferAttachments samples;
    if (walk.dice.oneIn(6)) {
        samples[0] = {Ref(recording.hold(walk.stock.sampleBuffer())), 0, 1};
    }
    return samples;
}

void orderStages(Walk& walk, Recording& recording, NYQ4CommandEncoder& encoder, NYQStages stages) {
    const NYQ4VisibilityOptions visibility = walk.dice.below(4);
    walk.dice.choose([&] { encoder.barrierAfterQueueStages(NYQStageAll, stages, visibility); },
                     [&] { encoder.barrierAfterStages(stages, NYQStageAll, visibility); },
                     [&] {
                         // Fragment work is never waited for inside the encoder: vertex and
                         // fragment stages give a barrier after vertex alone, before both.
                         encoder.barrierAfterEncoderStages(stages & ~NYQStageFragment, stages, visibility);
                         if ((stages & NYQStageDispatch) != 0) {
                             // Only this choice separates calls within one encoder, and it matters
                             // to the noted compute calls only if dispatches are among the stages.
                             recording.expected.computeCalls.barrier();
                         }
                     },
                     [&] { encoder.updateFence(recording.hold(walk.stock.fence()), stages); },
                     [&] { encoder.waitForFence(recording.hold(walk.stock.fence()), stages); });
}

}  // namespace nyxel::test
