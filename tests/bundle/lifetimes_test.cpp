// Who keeps what alive when an application lets go of it early. The platform also fails a test in which memory that a
// command lists goes before the command has run.
#include "platform/system/recorder.h"
#include "platform/travik/commands/sync.h"
#include "platform/travik/control.h"
#include "tests/support/device_fixture.h"
#include "tests/support/dice.h"
#include "tests/support/process.h"
#include "tests/support/submission_decoder.h"

#include <nyxel/nyxel.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

// Counts which objects are still alive after the test has dropped them. lend() notes a weak link
// and hands the strong one back, so once the caller's temporary is gone only the library can hold
// the object. The usual course is to hold completions, commit, expect aliveCount() to equal
// lent.size(), release the completions and expect 0.
class Lifetimes : public DeviceTest {
protected:
    /// The test lets go of the object at once. It must then be held until the work has completed.
    template <class Object>
    Ref<Object> lend(Ref<Object> object) {
        EXPECT_TRUE(object);
        // A strong reference here would keep the object alive and make the counts worthless.
        lent.emplace_back(object.get());
        return object;
    }
    // Counts the links that have not expired. A result equal to lent.size() means that nothing has
    // gone yet, and 0 that everything has.
    size_t aliveCount() const {
        return static_cast<size_t>(
            std::ranges::count_if(lent, [](const WeakRef<NYQObject>& each) { return !each.expired(); }));
    }

    // The description is pasted in behind the name, so it must be a list of fields without braces:
    // "type: Fragment" gives {functions: [{name: "main", type: Fragment}]}. The library is a
    // temporary, and the function alone is returned.
    Ref<NYQFunction> newFunction(const std::string& description) const {
        return device->newLibraryWithSource("{functions: [{name: \"main\", " + description + "}]}", nullptr)
            ->newFunctionWithName("main");
    }
    Ref<NYQComputePipelineState> newKernel(const std::string& description = "buffers: [0]") const {
        NYQComputePipelineDescriptor descriptor;
        descriptor.computeFunction = newFunction(description);
        return device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
    }
    // The sample count has to agree with that of the pass's texture, so the tests that render to
    // newTarget(4) ask for newPipeline(4).
    Ref<NYQRenderPipelineState> newPipeline(uint32_t samples = 1) const {
        NYQRenderPipelineDescriptor descriptor;
        descriptor.vertexFunction = newFunction("type: Vertex, buffers: [0]");
        descriptor.fragmentFunction = newFunction("type: Fragment");
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        descriptor.rasterSampleCount = samples;
        return device->newRenderPipelineStateWithDescriptor(descriptor, nullptr);
    }
    Ref<NYQTexture> newTarget(uint32_t samples = 1) const {
        NYQTextureDescriptor descriptor{.pixelFormat = NYQPixelFormat::RGBA8, .width = 64, .height = 64};
        descriptor.usage = NYQTextureUsageRenderTarget | NYQTextureUsageShaderRead;
        descriptor.sampleCount = samples;
        // A count above 1 needs the multisample type; with 1 the texture is an ordinary 2D one,
        // which can also serve as the resolve target.
        descriptor.textureType = samples > 1 ? NYQTextureType::Type2DMultisample : NYQTextureType::Type2D;
        return device->newTextureWithDescriptor(descriptor);
    }

    // Weak links to what has been lent so far, expired ones included. A test with several rounds
    // must clear it between them.
    std::vector<WeakRef<NYQObject>> lent;
};

// Gives the encoders of one command buffer objects that die at the end of their statement, so from
// then on the library has to hold them. What newCounters, newStructure and newTable make is not
// lent and does not enter the counts.
TEST_F(Lifetimes, ANewerCommandBufferHoldsWhateverItsEncodersAreGiven) {
    const auto queue = device->newNYQ4CommandQueue();
    const auto commandBuffer = device->newCommandBuffer();
    commandBuffer->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
    // Only their memory is held, as the platform sees.
    const auto newCounters = [&] { return device->newCounterHeapWithDescriptor({.entryCount = 2}, nullptr); };
    const auto newStructure = [&] { return device->newAccelerationStructureWithSize(1024); };
    const auto newTable = [&] { return device->newArgumentTableWithDescriptor({.maxBufferBindCount = 1}, nullptr); };

    // Run at once, so that the descriptor goes before the first command. It holds strong
    // references to the textures and the buffer; left in the test's scope it would keep them alive
    // to the end, and the last count could not be 0.
    const auto render = [&] {
        NYQRenderPassDescriptor pass;
        pass.colorAttachments[0].texture = lend(newTarget(4));
        pass.colorAttachments[0].resolveTexture = lend(newTarget());
        pass.colorAttachments[0].storeAction = NYQStoreAction::MultisampleResolve;
        pass.visibilityResultBuffer = lend(device->newBufferWithLength(1 * MiB));
        return commandBuffer->renderCommandEncoderWithDescriptor(pass);
    }();
    // The second may get the first one's address, and must not be taken for it.
    render->setRenderPipelineState(lend(newPipeline(4)).get());
    render->setRenderPipelineState(lend(newPipeline(4)).get());
    render->setDepthStencilState(device->newDepthStencilStateWithDescriptor({}).get());
    render->setArgumentTable(newTable().get(), NYQRenderStageVertex);
    render->setVisibilityResultMode(NYQVisibilityResultMode::Counting, 8);
    render->waitForFence(lend(device->newFence()).get(), NYQStageVertex);
    render->writeTimestampWithGranularity({}, NYQRenderStageVertex, *newCounters(), 1);
    render->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3, 1, 0);
    render->endEncoding();

    const auto compute = commandBuffer->computeCommandEncoder();
    compute->setComputePipelineState(lend(newKernel()).get());
    compute->setArgumentTable(newTable().get());
    compute->fillBuffer(lend(device->newBufferWithLength(1 * MiB)).get(), {0, 64}, 1);
    compute->copyFromTexture(lend(newTarget()).get(), lend(newTarget()).get());
    compute->copyAccelerationStructure(*newStructure(), newStructure().get());
    compute->waitForFence(lend(device->newFence()).get(), NYQStageDispatch);
    compute->writeTimestampWithGranularity({}, newCounters().get(), 1);
    compute->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
    compute->endEncoding();

    const auto learning = commandBuffer->machineLearningCommandEncoder();
    learning->waitForFence(lend(device->newFence()).get(), NYQStageMachineLearning);
    learning->endEncodingWithSignalEvent(lend(device->newSharedEvent()).get(), lend(device->newSharedEvent()).get(), 1,
                                         1);
    commandBuffer->resolveCounterHeap(newCounters().get(), {0, 2}, lend(device->newBufferWithLength(1 * MiB)).get(), 0,
                                      nullptr, nullptr);
    commandBuffer->endCommandBuffer();

    // Without this the work might complete during the commit, and the next count could find
    // objects already gone for a good reason.
    travikControl().holdCompletions();
    queue->commit(std::array{commandBuffer.get()});
    EXPECT_EQ(aliveCount(), lent.size());
    travikControl().releaseCompletions();
    // The command buffer is still in scope, so it is the completion that must have let go of the
    // objects, not the command buffer's end.
    EXPECT_EQ(aliveCount(), 0u);
}

/// Each part's descriptor goes when its encoder has begun. The commit settles where the pass stores.
TEST_F(Lifetimes, APassInPartsHoldsItsAttachmentsUntilTheCommit) {
    std::vector<Ref<NYQ4CommandAllocator>> allocators;  // They stay, and hold nothing once the work has completed.
    // Encodes one pass as two command buffers, of which the first suspends it and the second
    // resumes it. A call lends 4 objects: the texture, its resolve texture and a pipeline for each
    // part. `pass` goes when the lambda returns, and the attachments are then held by what has
    // been encoded.
    const auto encodeParts = [&] {
        NYQRenderPassDescriptor pass;
        pass.colorAttachments[0].texture = lend(newTarget(4));
        pass.colorAttachments[0].resolveTexture = lend(newTarget());
        pass.colorAttachments[0].storeAction = NYQStoreAction::MultisampleResolve;
        std::vector<Ref<NYQ4CommandBuffer>> parts;
        for (const auto options : {NYQ4RenderEncoderOptionSuspending, NYQ4RenderEncoderOptionResuming}) {
            parts.push_back(device->newCommandBuffer());
            allocators.push_back(device->newCommandAllocator());
            parts.back()->beginCommandBufferWithAllocator(allocators.back().get());
            const auto encoder = parts.back()->renderCommandEncoderWithDescriptor(pass, options);
            encoder->setRenderPipelineState(lend(newPipeline(4)).get());
            encoder->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3, 1, 0);
            encoder->endEncoding();
            parts.back()->endCommandBuffer();
        }
        return parts;
    };
    const auto queue = device->newNYQ4CommandQueue();
    for (const bool areJoined : {true, false}) {
        SCOPED_TRACE(areJoined);
        std::vector<Ref<NYQ4CommandBuffer>> parts = encodeParts();
        // In the second round the first merge of residency sets fails. The commit then has to
        // manage without joining them, and the same counts are expected of it.
        if (!areJoined) {
            travikControl().fault(TravikFailure::ResidencySetMerge).failNth(1);
        }
        travikControl().holdCompletions();
        queue->commit(std::array{parts[0].get(), parts[1].get()});
        // Dropped while completions are held, so the submitted work itself has to keep the objects
        // from here on.
        parts.clear();
        EXPECT_EQ(aliveCount(), lent.size());
        travikControl().releaseCompletions();
        EXPECT_EQ(aliveCount(), 0u);
        // Expired links still count in lent.size(). Without this the second round would compare 4
        // living objects with 8 links.
        lent.clear();
    }
    // The returned parts die at the end of this statement. With no commit there is no completion
    // to wait for, and the allocators, which live on, must not keep the objects.
    encodeParts();  // These are never committed.
    EXPECT_EQ(aliveCount(), 0u);
}

/// A texture does not keep a sparse heap alive, from which its pages come.
TEST_F(Lifetimes, AClassicCommandBufferHoldsTheSparseHeapsOfItsTextures) {
    const auto queue = device->newCommandQueue();
    const auto kernel = newKernel("textures: [{slot: 0}]");
    // Lends a heap and a texture from it, and returns both. The caller gives one of them to an
    // encoder and lets the pair go, so the other one has to be held on the strength of the first.
    const auto newTexture = [&] {
        const auto heap = lend(device->newHeapWithDescriptor({.size = 16 * MiB, .type = NYQHeapType::Sparse}));
        NYQTextureDescriptor descriptor{.pixelFormat = NYQPixelFormat::RGBA8, .width = 1024, .height = 512};
        descriptor.usage = NYQTextureUsageRenderTarget | NYQTextureUsageShaderRead;
        descriptor.resourceOptions = NYQResourceStorageModePrivate;
        // Past this point only its weak link leads from the texture to the heap.
        return std::pair(heap, lend(heap->newTextureWithDescriptor(descriptor)));
    };
    const auto commandBuffer = queue->commandBuffer();
    {
        const auto compute = commandBuffer->computeCommandEncoder();
        compute->setComputePipelineState(kernel.get());
        // The pair dies at the end of this statement. The encoder is told of the texture alone and
        // has to take hold of its heap during the call, while the weak link still leads there.
        compute->setTexture(newTexture().second.get(), 0);
        compute->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
        compute->endEncoding();
    }
    {
        // Both the pair and the descriptor are locals of the lambda. When it returns, the encoder
        // and its command buffer are left to hold the attachment and its heap.
        const auto render = [&] {
            const auto texture = newTexture();
            NYQRenderPassDescriptor pass;
            pass.colorAttachments[0].texture = texture.second;
            pass.colorAttachments[0].storeAction = NYQStoreAction::Store;
            return commandBuffer->renderCommandEncoderWithDescriptor(pass);
        }();
        // This pipeline is not lent, nor is the target of the blit below, so the counts leave them
        // out.
        render->setRenderPipelineState(newPipeline().get());
        render->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3, 1, 0);
        render->endEncoding();
    }
    {
        const auto blit = commandBuffer->blitCommandEncoder();
        const auto texture = newTexture();
        blit->copyFromTexture(texture.second.get(), 0, 0, {}, {64, 64, 1}, newTarget().get(), 0, 0, {});
        blit->endEncoding();
    }
    {
        const auto compute = commandBuffer->computeCommandEncoder();
        // Here the heap is named and the texture is not. The texture has been lent as well, so the
        // count after the commit demands that it stays alive too.
        compute->useHeap(newTexture().first.get());
        compute->endEncoding();
    }
    travikControl().holdCompletions();
    commandBuffer->commit();
    // Four calls of newTexture have lent 8 objects, a heap and a texture each time.
    EXPECT_EQ(aliveCount(), lent.size());
    travikControl().releaseCompletions();
    EXPECT_EQ(aliveCount(), 0u);
}

/// The number of a fence goes to the next one.
TEST_F(Lifetimes, AClassicCommandBufferNamesTheFencesOfItsEncodersAndHoldsThem) {
    // Has to exist before the commit, whose submission it is to record.
    const test::SubmissionRecorder submissions;
    std::vector<uint16_t> fences, named;
    // Notes the numbers in the order in which the fences are made, which is also the order of
    // their use. The list can then be compared with the submission as it stands.
    const auto newFence = [&] {
        const auto fence = lend(device->newFence());
        fences.push_back(TravikFenceIndex(*fence));
        return fence;
    };
    const auto queue = device->newCommandQueue();
    const auto commandBuffer = queue->commandBuffer();
    // A render encoder wants the stages too and the others do not, hence the parameter pack. One
    // call lends two fences, first the one waited for and then the one updated, so the five
    // encoders below give ten numbers.
    const auto use = [&](const auto& encoder, auto... stages) {
        encoder->waitForFence(newFence().get(), stages...);
        encoder->updateFence(newFence().get(), stages...);
        encoder->endEncoding();
    };
    NYQRenderPassDescriptor pass;
    // Not lent, because `pass` lives to the end of the test and would keep the target alive past
    // the last count.
    pass.colorAttachments[0].texture = newTarget();
    use(commandBuffer->renderCommandEncoderWithDescriptor(pass), NYQRenderStageFragment);
    use(commandBuffer->computeCommandEncoder());
    use(commandBuffer->blitCommandEncoder());
    use(commandBuffer->resourceStateCommandEncoder());
    use(commandBuffer->accelerationStructureCommandEncoder());
    travikControl().holdCompletions();
    commandBuffer->commit();
    // Gathers the numbers segment by segment. The comparison below includes their order, so the
    // segments must come as they were encoded, and in each the waited fence before the updated
    // one.
    for (const test::KernelCommand& command : test::segmentsOf(submissions.last())) {
        for (const std::vector<uint16_t>& list : command.fences()) {  // The waits come first.
            named.insert(named.end(), list.begin(), list.end());
        }
    }
    EXPECT_EQ(named, fences);
    EXPECT_EQ(aliveCount(), lent.size());
    travikControl().releaseCompletions();
    EXPECT_EQ(aliveCount(), 0u);
}

/// The GPU knows them by it.
TEST_F(Lifetimes, NoTwoLiveObjectsOfAKindShareANumber) {
    test::Dice dice(1);
    // Makes and drops objects at random for 100 steps. The map holds the objects under their
    // numbers, so emplace fails exactly when a living object already has the number of the new
    // one. A number whose owner has been erased may come again.
    const auto check = [&](auto make, auto numberOf) {
        std::map<uint64_t, Ref<NYQObject>> live;
        for (int step = 0; step < 100; ++step) {
            // An empty map has nothing to drop, so such a step makes an object. The drops are what
            // gives numbers a chance to be reused.
            if (!live.empty() && dice.oneIn(3)) {
                live.erase(std::next(live.begin(), dice.below(live.size())));
            } else {
                const auto object = make();
                // A failed assertion returns from this lambda and not from the test, so the
                // remaining kinds are still checked.
                ASSERT_TRUE(live.emplace(numberOf(*object), object).second);
            }
        }
    };
    const auto resourceID = [](const auto& object) { return object.gpuResourceID(); };
    const auto buffer = device->newBufferWithLength(4096);
    check([&] { return device->newFence(); }, TravikFenceIndex);
    check([&] { return device->newResourceGroupFromResources(std::array<NYQResource*, 1>{buffer.get()}); },
          [](const NYQResourceGroup& group) { return group.groupIndex(); });
    // The random labels make the descriptors differ. If equal ones were answered with one shared
    // state, its number would turn up twice without any fault.
    check([&] { return device->newSamplerStateWithDescriptor({.label = std::to_string(dice.below(1 << 30))}); },
          resourceID);
    check([&] { return newTarget(); }, resourceID);
    check([&] { return device->newTensorWithDescriptor({}); }, resourceID);
    check([&] { return device->newAccelerationStructureWithSize(1024); }, resourceID);
}

TEST_F(Lifetimes, MappingsThatWaitForTheQueuesNextCallHoldTheirTexturesAndHeaps) {
    const auto queue = device->newNYQ4CommandQueue();
    for (const NYQTextureUsage usage : {NYQTextureUsageShaderWrite, NYQTextureUsageShaderRead}) {
        NYQTextureDescriptor descriptor{.pixelFormat = NYQPixelFormat::RGBA8, .width = 256, .height = 128};
        descriptor.usage = usage;
        descriptor.resourceOptions = NYQResourceStorageModePrivate;
        descriptor.placementSparsePageSize = NYQSparsePageSize::Size16K;
        // A round lends 4 objects through this and the heap below: the texture to be mapped with
        // its heap, and the source and the destination of the copy.
        const auto newTexture = [&] { return lend(device->newTextureWithDescriptor(descriptor)); };
        const NYQ4UpdateSparseTextureMappingOperation map[] = {{NYQSparseMappingMode::Map, {{}, {1, 1, 1}}}};
        const NYQ4CopySparseTextureMappingOperation copy[] = {{.sourceRegion = {{}, {1, 1, 1}}}};
        queue->updateTextureMappings(
            newTexture().get(),
            lend(device->newHeapWithDescriptor({.size = 1 * MiB, .type = NYQHeapType::Placement})).get(), map);
        queue->copyTextureMappingsFromTexture(newTexture().get(), newTexture().get(), copy);
    }
    // The two rounds have lent 8 objects, and no name in the test refers to them any longer. The
    // queue's waiting mappings are what must hold them.
    EXPECT_EQ(aliveCount(), lent.size());
    // This is the next call after the mappings. It must hand them on and let go of the objects,
    // with no completion held back or released by the test.
    queue->signalEvent(device->newSharedEvent().get(), 1);
    EXPECT_EQ(aliveCount(), 0u);
}

TEST_F(Lifetimes, AnOrdinaryBufferHasNoPagesToMap) {
    const auto queue = device->newNYQ4CommandQueue();
    const auto buffer = device->newBufferWithLength(1 * MiB);
    const auto heap = device->newHeapWithDescriptor({.size = 1 * MiB, .type = NYQHeapType::Placement});
    // The two operations differ in the length of their range. With length 0 there is nothing to
    // map, and the ordinary buffer gives no cause for a report.
    const NYQ4UpdateSparseBufferMappingOperation nothing[] = {{NYQSparseMappingMode::Map, {0, 0}, 0}};
    const NYQ4UpdateSparseBufferMappingOperation one[] = {{NYQSparseMappingMode::Map, {0, 1}, 0}};
    queue->updateBufferMappings(buffer.get(), heap.get(), nothing);
    // Begins after the empty mapping, so the one failure it finds belongs to the mapping of length
    // 1.
    const sys::Recorder reports;
    queue->updateBufferMappings(buffer.get(), heap.get(), one);
    EXPECT_THAT(reports.failures(), testing::ElementsAre(testing::HasSubstr("sparse pages in the buffer")));
}

/// Functions that are called through buffers are named by their slot in a table of the device's.
TEST_F(Lifetimes, AFunctionHandleKeepsItsSlot) {
    // A set, so two handles with the same slot would leave it smaller than the 4 expected at the
    // end.
    std::set<uint64_t> slots;
    std::vector<Ref<NYQFunctionHandle>> handles;
    // Keeps the handle as well as its slot. All of them stay alive to the end, so the final count
    // compares slots that are in use at the same time.
    const auto keep = [&](Ref<NYQFunctionHandle> handle) {
        ASSERT_TRUE(handle);
        EXPECT_NE(handle->gpuResourceID(), 0u);
        slots.insert(handle->gpuResourceID());
        handles.push_back(std::move(handle));
    };
    // Compiles a new function from the same text at each call. The slots must therefore differ by
    // function object, even where the code is equal.
    const auto compiled = [&] {
        const auto function = newFunction("type: Intersection, emulation: {group: 2}");
        EXPECT_TRUE(device->compileVisibleFunction(*function, {}, nullptr));
        return function;
    };
    // A round takes one handle from the device and one from a pipeline that links the function, so
    // two rounds give 4 slots.
    for (int round = 0; round < 2; ++round) {
        keep(device->functionHandleWithFunction(*compiled(), 0));

        const auto function = compiled();
        NYQComputePipelineDescriptor descriptor;
        descriptor.computeFunction = newFunction("program: {traces_rays: true}");
        descriptor.linkedFunctions.binaryFunctions = {function};
        Ref<NYQError> error;
        const auto pipeline = device->newComputePipelineStateWithDescriptor(descriptor, &error);
        ASSERT_TRUE(pipeline) << error->localizedDescription();
        keep(pipeline->functionHandleWithFunction(function.get()));
    }
    EXPECT_EQ(slots.size(), 4u);
}

}  // namespace
}  // namespace ZQV
