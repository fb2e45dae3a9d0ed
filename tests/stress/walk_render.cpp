/*
 * Encodes random render passes through the classic encoder and the NYQ4 one, and notes beside each
 * call what the submitted work should use and list. A PassInUse first rolls the attachment
 * actions. A Painter then issues random state changes, draws and indirect executions on an encoder
 * made from that pass, and the pass finally settles the store actions it left unknown, just before
 * the encoder ends. The Recording is shared by all of them: resources go through its use or hold
 * on their way to the encoder, and its expected part gathers marks and resource IDs. The functions
 * at the end run this for one encoder, for parallel sub-encoders, and for a pass cut into
 * suspended and resumed parts, on one thread or several.
 */
#include "tests/stress/walk.h"

namespace nyxel::test {
namespace {

using Classic = NYQRenderCommandEncoder;
using Newer = NYQ4RenderCommandEncoder;

// The classic encoder has its own family of setters for each stage, with the stage in the method
// name. Holding them as member pointers lets a stage index choose the family, so the binding code
// is written once instead of five times.
struct StageMethods {
    void (Classic::*buffer)(NYQBuffer*, uint64_t, uint64_t);
    void (Classic::*offset)(uint64_t, uint64_t);
    void (Classic::*bytes)(Classic::Bytes, uint64_t);
    void (Classic::*texture)(NYQTexture*, uint64_t);
    void (Classic::*sampler)(NYQSamplerState*, uint64_t);
    void (Classic::*structure)(NYQAccelerationStructure*, uint64_t);
    void (Classic::*visibleTable)(NYQVisibleFunctionTable*, uint64_t);
    void (Classic::*intersectionTable)(NYQIntersectionFunctionTable*, uint64_t);
};

// Fills the struct by position, so the entries have to follow the order of its fields. The field's
// type also picks the overload where a setter has more than one.
#define METHODS_OF(Stage)                         \
    {&Classic::set##Stage##Buffer,                \
     &Classic::set##Stage##BufferOffset,          \
     &Classic::set##Stage##Bytes,                 \
     &Classic::set##Stage##Texture,               \
     &Classic::set##Stage##SamplerState,          \
     &Classic::set##Stage##AccelerationStructure, \
     &Classic::set##Stage##VisibleFunctionTable,  \
     &Classic::set##Stage##IntersectionFunctionTable}
// Indexed by stage number, so the order must agree with the stage constants of RenderPipeline and
// with the bits of NYQRenderStages, which settersOf derives from the same index.
const StageMethods kStageMethods[] = {METHODS_OF(Vertex), METHODS_OF(Fragment), METHODS_OF(Tile), METHODS_OF(Object),
                                      METHODS_OF(Mesh)};
#undef METHODS_OF

// The returned setters refer to the encoder without owning it, so they may only be called while it
// lives.
Bindings::Setters settersOf(Classic& encoder, uint32_t stage) {
    const StageMethods& set = kStageMethods[stage];
    return {std::bind_front(set.buffer, &encoder),
            std::bind_front(set.offset, &encoder),
            std::bind_front(set.bytes, &encoder),
            std::bind_front(set.texture, &encoder),
            std::bind_front(set.sampler, &encoder),
            [&](auto* structure, auto* visible, auto* intersection) {
                (encoder.*set.structure)(structure, Function::kStructureSlot);
                (encoder.*set.visibleTable)(visible, Function::kVisibleTableSlot);
                (encoder.*set.intersectionTable)(intersection, Function::kIntersectionTableSlot);
            },
            [&encoder, stage](auto* resource) {
                // The stage is captured by value because the parameter is gone by the time a
                // setter runs, while the encoder and the table entry outlive this call. Stage 4,
                // the mesh stage, becomes bit 16.
                encoder.useResource(resource, NYQResourceUsageRead, NYQRenderStages{1} << stage);
            }};
}

/// A pass of the stock with random actions. Some of its stores are left for the encoder to decide.
class PassInUse : public Pass {
public:
    // The base takes a pass from the stock, and the body then changes its descriptor in place.
    // This has to be finished before an encoder is made from the descriptor.
    PassInUse(Walk& walk, Recording& recording) : Pass(walk.stock.pass()) {
        Dice& dice = walk.dice;
        // Or-ed in, so one memoryless pass sets it for the whole recording and a later pass cannot
        // clear it again.
        recording.expected.maySkip |= memoryless;
        forEachAttachment([&](NYQRenderPassAttachmentDescriptor& attachment, auto) {
            const bool hasMemory = attachment.texture->storageMode() != NYQStorageMode::Memoryless;
            // A memoryless texture has no earlier contents to load. Clear then takes the place of
            // Load and stands in the list twice.
            attachment.loadAction = dice.pick({NYQLoadAction::Clear, NYQLoadAction::DontCare,
                                               hasMemory ? NYQLoadAction::Load : NYQLoadAction::Clear});
            // An Unknown action counts as not stored below, as the real one is rolled only after
            // painting, so the texture is held and not marked as used.
            attachment.storeAction = dice.oneIn(6) ? NYQStoreAction::Unknown : anyStore(dice, attachment);
            const bool stored = attachment.storeAction == NYQStoreAction::Store;
            stored ? recording.use(attachment.texture) : recording.hold(attachment.texture);
            if (attachment.resolveTexture) {
                const bool resolved = attachment.storeAction == NYQStoreAction::MultisampleResolve;
                resolved ? recording.use(attachment.resolveTexture) : recording.hold(attachment.resolveTexture);
            }
        });
        descriptor.colorAttachments[0].clearColor.red = dice.pick({0.0, 0.3, 1.0});
        if (descriptor.rasterizationRateMap) {
            recording.hold(descriptor.rasterizationRateMap);
        }
        // Whether this buffer is there decides later which visibility modes the painter rolls and
        // which result offsets count as allowed.
        if (dice.oneIn(4)) {
            descriptor.visibilityResultBuffer = recording.hold(walk.stock.buffer());
            descriptor.visibilityResultType = dice.upToValue(NYQVisibilityResultType::Accumulate);
        }
    }

    // Has to run after painting and before endEncoding. It takes a parallel encoder as well as a
    // render encoder. The descriptor keeps its Unknown, so when several parts share the pass, each
    // part's encoder gets a roll of its own, and threads only read the pass here.
    void decideStores(Dice& dice, auto& encoder) {
        forEachAttachment([&](const NYQRenderPassAttachmentDescriptor& attachment, auto setStore) {
            if (attachment.storeAction == NYQStoreAction::Unknown) {
                setStore(encoder, anyStore(dice, attachment));
            }
        });
    }

private:
    // Hands each attachment to visit together with a function that sets the store action of just
    // that attachment on an encoder; the constructor ignores the second. Depth and stencil are
    // skipped without a texture, because the visitors read the texture's storage mode.
    void forEachAttachment(auto visit) {
        for (size_t index = 0; index < attachments.colors.size(); ++index) {
            visit(descriptor.colorAttachments[index],
                  [=](auto& encoder, auto store) { encoder.setColorStoreAction(store, index); });
        }
        if (descriptor.depthAttachment.texture) {
            visit(descriptor.depthAttachment, [](auto& encoder, auto store) { encoder.setDepthStoreAction(store); });
        }
        if (descriptor.stencilAttachment.texture) {
            visit(descriptor.stencilAttachment,
                  [](auto& encoder, auto store) { encoder.setStencilStoreAction(store); });
        }
    }

    // Memory is written three times in four if the texture has any, and never for a memoryless
    // one. With a resolve texture both outcomes include the resolve, so a memoryless multisampled
    // texture gives MultisampleResolve, and the same texture without a resolve target gives
    // DontCare.
    static NYQStoreAction anyStore(Dice& dice, const NYQRenderPassAttachmentDescriptor& attachment) {
        using enum NYQStoreAction;
        const bool stores = attachment.texture->storageMode() != NYQStorageMode::Memoryless && !dice.oneIn(4);
        return attachment.resolveTexture ? (stores ? StoreAndMultisampleResolve : MultisampleResolve)
                                         : (stores ? Store : DontCare);
    }
};

// Where the two interfaces differ, the branch is taken at compile time, so a call that only one
// encoder class has is not compiled for the other. The painter keeps references only: walk,
// recording, pass and encoder must outlive it.
template <class Encoder>
class Painter {
public:
    static constexpr bool kClassic = std::is_same_v<Encoder, Classic>;

    Painter(Walk& walk, Recording& recording, const Pass& pass, Encoder& encoder)
        : walk_(walk), dice_(walk.dice), stock_(walk.stock), recording_(recording), pass_(pass), encoder_(encoder) {
        encoder.setLabel(kClassic ? "render" : "newer render");
        // The bindings are added in stage order, which is what lets the other methods use a stage
        // number as their index.
        for (uint32_t stage = 0; stage < RenderPipeline::kStageCount; ++stage) {
            if constexpr (kClassic) {
                bindings_.emplace_back(walk, recording, settersOf(encoder, stage));
            } else {
                // The newer encoder reads bindings from an argument table. One table is attached
                // per stage, once, and the bindings then work on the table instead of on the
                // encoder.
                NYQ4ArgumentTable* table = recording.hold(stock_.newArgumentTable());
                encoder.setArgumentTable(table, NYQRenderStages{1} << stage);
                bindings_.emplace_back(walk, recording, *table);
            }
        }
    }

    void paint() {
        // A split may come in front of the step's own action and does not replace it, whereas a
        // step at the edges does take the place of the ordinary choice.
        walk_.steps(recording_, [&] {
            if (dice_.oneIn(10)) {
                split();
            }
            if (walk_.wantsEdges()) {
                return paintAtTheEdges();
            }
            // Draws stand in the list three times to come up more often than state changes. The
            // first two stages get an extra entry for changed bindings, on top of their share in
            // the pick among all stages.
            dice_.choose([&] { setAnyPipeline(); }, [&] { dice_.pickFrom(bindings_).change(); },
                         [&] { bindings_[dice_.below(2)].change(); }, [&] { setFixedState(); }, [&] { draw(); },
                         [&] { draw(); }, [&] { draw(); }, [&] { dice_.oneIn(3) ? executeCommands() : order(); });
        });
    }

private:
    void split() {
        if constexpr (kClassic) {
            dice_.flip() ? encoder_.insertSplit() : encoder_.textureBarrier();
        } else {
            // Runs against the usual order of the stages: later vertex work waits for earlier
            // fragment work.
            encoder_.barrierAfterEncoderStages(NYQStageFragment, NYQStageVertex, 0);
        }
    }

    // The recording gets the state before the painter's copy lets go of it. Afterwards only the
    // kind and the stages are needed, so pipeline_->state is null and must not be read.
    void setPipeline(RenderPipeline pipeline) {
        encoder_.setRenderPipelineState(recording_.hold(pipeline.state));
        pipeline.state = nullptr;
        pipeline_ = std::move(pipeline);
    }

    void setAnyPipeline() {
        using enum PipelineKind;
        // The pipeline is chosen to fit the pass's attachments. Patch is offered to the classic
        // encoder only, since drawPatches draws nothing on the newer one; there Vertex fills three
        // of the five places instead of two.
        setPipeline(stock_.renderPipeline(pass_.attachments,
                                          dice_.pick({Vertex, Vertex, kClassic ? Patch : Vertex, Mesh, Tile})));
    }

    /// The driver then renders depth into a buffer of its own, and copies it back.
    void sampleDepthAttachment() {
        const Ref<NYQTexture>& depth = pass_.descriptor.depthAttachment.texture;
        // Does nothing without a depth attachment, or in a memoryless pass, where there is no
        // memory to copy the depth back to.
        if (depth && !pass_.memoryless) {
            bindings_[RenderPipeline::kFragment].bindTexture(dice_.pickFrom(Function::kTextureSlots), depth);
        }
    }

    // The limit of 16 is shared among the layers of a rasterization rate map: without a map 16
    // viewports are possible, with two layers 8, and with three layers 5, as the division rounds
    // down.
    uint32_t mostViewports() const {
        const Ref<NYQRasterizationRateMap>& map = pass_.descriptor.rasterizationRateMap;
        return static_cast<uint32_t>(16 / (map ? map->layerCount() : 1));
    }

    // Width and height are capped by the pass size, so a scissor rectangle from the origin stays
    // inside the attachments.
    void setFixedState() {
        const uint64_t width = dice_.upTo(pass_.size.width), height = dice_.upTo(pass_.size.height);
        const uint32_t count = dice_.oneIn(4) ? dice_.upTo(mostViewports()) : 1;
        dice_.choose(
            [&] { encoder_.setViewports(std::vector(count, NYQViewport{0, 0, double(width), double(height)})); },
            [&] { encoder_.setScissorRects(std::vector(count, NYQScissorRect{0, 0, width, height})); },
            [&] { encoder_.setCullMode(dice_.upToValue(NYQCullMode::Back)); },
            [&] { encoder_.setFrontFacingWinding(dice_.upToValue(NYQWinding::CounterClockwise)); },
            [&] { encoder_.setDepthBias(float(dice_.below(4)), 1, 0); },
            [&] { encoder_.setTriangleFillMode(dice_.upToValue(NYQTriangleFillMode::Lines)); },
            [&] { encoder_.setBlendColor(0, 0.5f, 1, float(dice_.below(2))); },
            [&] { encoder_.setDepthStencilState(dice_.oneIn(4) ? nullptr : stock_.depthStencilState().get()); },
            [&] { encoder_.setVertexAmplificationCount(dice_.between(1, 2), nullptr); },
            [&] { sampleDepthAttachment(); }, [&] { encoder_.setStencilReferenceValue(dice_.below(256)); },
            [&] {
                // Without a result buffer Disabled is the last value of the roll, so counting
                // cannot be turned on. The offset is a multiple of 8 and, with at most 16
                // viewports, no greater than 128.
                const auto last = pass_.descriptor.visibilityResultBuffer ? NYQVisibilityResultMode::Counting
                                                                          : NYQVisibilityResultMode::Disabled;
                encoder_.setVisibilityResultMode(dice_.upToValue(last), 8 * count);
            });
    }

    // For calls that are sure to run: whatever was bound must then show up as listed. A call that
    // may be refused starts with bindUnlisted and adds the expectation itself.
    ExpectedWork bindAll(const RenderPipeline& pipeline) {
        const ExpectedWork work = bindUnlisted(pipeline);
        expectListed(work);
        return work;
    }

    /// Binds the same for a call that need not list it, as it may be refused or have nothing to do.
    ExpectedWork bindUnlisted(const RenderPipeline& pipeline) {
        ExpectedWork work;
        for (uint32_t stage = 0; stage < RenderPipeline::kStageCount; ++stage) {
            const auto buffers = bindings_[stage].complete(pipeline.stages[stage], work.resourceIDs);
            // Buffers are noted for the vertex and fragment stages only. The later stages are
            // completed all the same, and the resource IDs of all stages go into one set.
            if (stage <= RenderPipeline::kFragment) {
                (stage == RenderPipeline::kVertex ? work.buffers : work.fragmentBuffers) = buffers;
            }
        }
        return work;
    }

    void expectListed(const ExpectedWork& work) {
        for (const uint32_t resourceID : work.resourceIDs) {
            recording_.expectListed(resourceID);
        }
    }

    void draw() {
        if (!pipeline_) {
            // The pipeline has to come first, because its stages tell which bindings must be
            // completed.
            setAnyPipeline();
        }
        // Repeated for each draw, as the steps in between may have changed the pipeline or the
        // bindings.
        const ExpectedWork work = bindAll(*pipeline_);
        switch (pipeline_->kind) {
            case PipelineKind::Vertex: return dice_.oneIn(4) ? drawIndirectly() : drawMarked(work);
            case PipelineKind::Patch: return drawPatches();
            case PipelineKind::Mesh: return drawMeshes();
            case PipelineKind::Tile:
                return dice_.flip()
                           ? encoder_.dispatchThreadsPerTile({8, 8, 1})
                           : encoder_.dispatchThreadsPerTile(
                                 {8, 8, 1}, {{}, {dice_.upTo(pass_.size.width), dice_.upTo(pass_.size.height), 1}});
        }
    }

    // The mark is the key of the expected entry and also goes into the draw as its start vertex or
    // base vertex, which ties the encoded draw to what is expected of it.
    void drawMarked(const ExpectedWork& expected) {
        const uint32_t mark = walk_.nextMark();
        // This refers to the stored entry and not to the parameter, so the index buffer added
        // further down becomes part of the expectation.
        ExpectedWork& work = recording_.expected.work[mark] = expected;
        const auto type = dice_.upToValue(NYQPrimitiveType::TriangleStrip);
        if (dice_.flip()) {
            return encoder_.drawPrimitives(type, mark, 6, dice_.upTo(3));
        }
        const bool isVast = walk_.wantsEdges();
        NYQBuffer& indices = *recording_.hold(isVast ? stock_.vastBuffer() : stock_.buffer());
        // The modulo keeps at least 64 bytes after the offset, enough for six indices of 4 bytes,
        // and the mask aligns it for 32-bit indices. With a buffer of 1064 bytes and a roll of
        // 1007, 1007 % 1000 is 7, which rounds down to 4. The buffer must be longer than 64 bytes.
        const uint64_t offset = isVast ? edgeOf(dice_, uint64_t{1} << 32) % (indices.length() - 64) & ~uint64_t{3} : 16;
        work.resourceIDs.insert(Recording::idOf(indices));
        work.indices = indices.gpuAddress() + offset;
        const auto indexType = dice_.pick({NYQIndexType::UInt16, NYQIndexType::UInt32});
        if constexpr (kClassic) {
            encoder_.drawIndexedPrimitives(type, 6, indexType, indices, offset, 1, mark);
        } else {
            encoder_.drawIndexedPrimitives(type, 6, indexType, work.indices, indices.length() - offset, 1, mark);
        }
    }

    // Each case makes one call with a value rolled around a limit and tells expectReportUnless
    // whether the call is allowed. Cases whose setting would affect later draws put an ordinary
    // value back afterwards.
    void paintAtTheEdges() {
        const auto edge = [&](uint64_t limit) { return edgeOf(dice_, limit); };
        dice_.choose(
            [&] {
                const double width = double(edge(16384)), height = double(edge(16384));
                // Passing true means that the call has to go through without a report, whatever
                // size was rolled.
                expectReportUnless(true, [&] { encoder_.setViewport({0, 0, width, height}); });
            },
            [&] {
                const NYQScissorRect rect{edge(16384), edge(16384), edge(16384), edge(16384)};
                expectReportUnless(true, [&] {
                    encoder_.setScissorRect(dice_.flip() ? rect : NYQScissorRect{0, 0, rect.width, rect.height});
                });
            },
            [&] {
                const NYQBuffer* results = pass_.descriptor.visibilityResultBuffer.get();
                // Rounded down to a multiple of 8, so that only the range can be at fault and not
                // the alignment.
                const uint64_t offset = edge(262'144) & ~uint64_t{7};
                // Without a result buffer the end is 0, which makes each offset a reported one.
                // With a buffer of 4096 bytes, 4088 is the last offset allowed.
                const uint64_t end = results ? std::min<uint64_t>(results->length(), 262'144) : 0;
                expectReportUnless(offset < end,
                                   [&] { encoder_.setVisibilityResultMode(NYQVisibilityResultMode::Boolean, offset); });
            },
            [&] {
                // Rolls 0 to 10, of which 0, 9 and 10 have to be reported.
                const uint64_t count = dice_.below(11);
                expectReportUnless(count >= 1 && count <= 8,
                                   [&] { encoder_.setVertexAmplificationCount(count, nullptr); });
                // Back to one, whether or not the count above was accepted, so that the following
                // draws are not amplified.
                encoder_.setVertexAmplificationCount(1, nullptr);
            },
            [&] {
                // One below the limit, the limit itself, or one above it: 15, 16 or 17 without a
                // rate map, of which only 17 is reported.
                const size_t count = mostViewports() - 1 + dice_.below(3);
                expectReportUnless(count <= mostViewports(),
                                   [&] { encoder_.setScissorRects(std::vector(count, NYQScissorRect{0, 0, 8, 8})); });
            },
            [&] {
                const uint64_t bytes = edge(64 << 10), slot = dice_.below(35);
                // The expectation depends on the length alone; the slot, 0 to 34, has no part in
                // it.
                expectReportUnless(bytes <= 64 << 10, [&] { encoder_.setObjectThreadgroupMemoryLength(bytes, slot); });
                encoder_.setObjectThreadgroupMemoryLength(16, slot);
            },
            [&] {
                const auto commands = stock_.renderCommands(pass_.attachments);
                // The range starts at the end of the commands or beyond it, so even a single
                // command lies outside, and a report is expected for each roll.
                const NYQRange range{commands.count + edge(uint64_t{1} << 32), 1};
                expectReportUnless(false, [&] { encoder_.executeCommandsInBuffer(*commands.buffer, range); });
            },
            [&] { drawAtTheEdges(); });
    }

    void drawAtTheEdges() {
        // Patches have no variant here, and without a pipeline there is nothing to bind for, so an
        // ordinary draw takes over.
        if (!pipeline_ || pipeline_->kind == PipelineKind::Patch) {
            return draw();
        }
        const ExpectedWork work = bindUnlisted(*pipeline_);
        const uint64_t count = edgeOf(dice_, uint64_t{1} << 32);
        // The count must fit in 32 bits: 4294967295 is allowed, and 4294967296 is reported.
        const bool isAllowed = count <= UINT32_MAX;
        if (pipeline_->kind == PipelineKind::Tile) {
            // Returns before anything is expected to be listed, as a region of such a size may
            // leave the dispatch nothing to do.
            return expectReportUnless(true, [&] {
                encoder_.dispatchThreadsPerTile({8, 8, 1}, {{0, 8, 0}, {count, edgeOf(dice_, 16384), 1}});
            });
        }
        if (isAllowed) {
            expectListed(work);
        }
        if (pipeline_->kind == PipelineKind::Mesh) {
            return expectReportUnless(isAllowed, [&] {
                dice_.flip() ? encoder_.drawMeshThreads({1, count, 1}, {1, 1, 1}, {32, 1, 1})
                             : encoder_.drawMeshThreadgroups({count, 1, 1}, {1, 1, 1}, {32, 1, 1});
            });
        }
        const uint32_t mark = walk_.nextMark();
        // A refused draw must leave no entry, as its work would never arrive. Its mark is used up
        // all the same.
        if (isAllowed) {
            recording_.expected.work[mark] = work;
        }
        expectReportUnless(isAllowed, [&] { encoder_.drawPrimitives(NYQPrimitiveType::Line, mark, count); });
    }

    // Takes no mark and adds no expected work, since the start vertex comes from the argument
    // buffer and not from the call. The bindings were already expected as listed by draw.
    void drawIndirectly() {
        constexpr auto kType = NYQPrimitiveType::Triangle;
        NYQBuffer& arguments = *recording_.use(stock_.buffer());
        NYQBuffer* indices = dice_.flip() ? recording_.use(stock_.buffer()) : nullptr;
        if constexpr (kClassic) {
            indices ? encoder_.drawIndexedPrimitives(kType, NYQIndexType::UInt16, *indices, 0, arguments, 32)
                    : encoder_.drawPrimitives(kType, arguments, 32);
        } else {
            indices ? encoder_.drawIndexedPrimitives(kType, NYQIndexType::UInt16, indices->gpuAddress(),
                                                     indices->length(), arguments.gpuAddress())
                    : encoder_.drawPrimitives(kType, arguments.gpuAddress());
        }
    }

    // Compiles to nothing for the newer encoder, which is why setAnyPipeline does not offer it
    // patches and executeCommands turns them away.
    void drawPatches() {
        if constexpr (kClassic) {
            encoder_.setTessellationFactorBuffer(recording_.use(stock_.buffer()), 0, 0);
            NYQBuffer* patches = dice_.flip() ? recording_.use(stock_.buffer()) : nullptr;
            NYQBuffer* points = dice_.flip() ? recording_.use(stock_.buffer()) : nullptr;
            dice_.flip() ? encoder_.drawIndexedPatches(3, 0, 4, patches, 0, points, 0, 1, 0)
                         : encoder_.drawIndexedPatches(3, patches, 0, points, 0, *recording_.use(stock_.buffer()), 0);
        }
    }

    void drawMeshes() {
        constexpr NYQSize kObject{1, 1, 1}, kMesh{32, 1, 1};
        dice_.choose([&] { encoder_.drawMeshThreadgroups({4, 2, 1}, kObject, kMesh); },
                     [&] { encoder_.drawMeshThreads({64, 2, 1}, kObject, kMesh); },
                     [&] {
                         NYQBuffer& arguments = *recording_.use(stock_.buffer());
                         if constexpr (kClassic) {
                             encoder_.drawMeshThreadgroupsWithIndirectBuffer(arguments, 0, kObject, kMesh);
                         } else {
                             encoder_.drawMeshThreadgroupsWithIndirectBuffer(arguments.gpuAddress(), kObject, kMesh);
                         }
                     });
    }

    void executeCommands() {
        const auto commands = stock_.renderCommands(pass_.attachments);

        // Commands for patches cannot run on the newer encoder, so the step becomes a draw with
        // the current pipeline.
        if (commands.pipeline.kind == PipelineKind::Patch && !kClassic) {
            return draw();
        }
        // Whatever the commands inherit comes from the encoder, so it has to be set before they
        // are executed. This also replaces the pipeline for the draws that follow.
        if (commands.descriptor.inheritPipelineState) {
            setPipeline(commands.pipeline);
        }
        if (commands.descriptor.inheritBuffers) {
            bindAll(commands.pipeline);
        }
        // An indirect command buffer holds nothing.
        recording_.kept.push_back(commands.pipeline.state);
        NYQBuffer* data = recording_.use(commands.data);
        if constexpr (kClassic) {
            // The buffer is reached only from inside the commands, so the classic encoder has to
            // be told of it separately.
            encoder_.useResource(data, NYQResourceUsageRead);
        }
        NYQIndirectCommandBuffer& buffer = *recording_.use(commands.buffer);
        // The range ends at the last command at the latest: with 10 commands and a start at 7, at
        // most 3 are executed. The other branches take the range from a buffer instead.
        if (const uint32_t first = dice_.below(commands.count); dice_.flip()) {
            encoder_.executeCommandsInBuffer(buffer, NYQRange{first, dice_.upTo(commands.count - first)});
        } else if constexpr (kClassic) {
            encoder_.executeCommandsInBuffer(buffer, *recording_.use(stock_.buffer()), 8);
        } else {
            encoder_.executeCommandsInBuffer(buffer, recording_.use(stock_.buffer())->gpuAddress());
        }
    }

    void order() {
        const NYQRenderStages stage = dice_.pick({NYQRenderStageVertex, NYQRenderStageFragment});
        if constexpr (kClassic) {
            dice_.choose([&] { encoder_.updateFence(recording_.hold(stock_.fence()), stage); },
                         [&] { encoder_.waitForFence(recording_.hold(stock_.fence()), stage); },
                         [&] { encoder_.useResource(recording_.use(stock_.texture()), dice_.between(1, 3), stage); },
                         [&] { encoder_.useHeap(recording_.hold(stock_.heap(NYQHeapType::Automatic))); },
                         [&] { useResidencySet(walk_, recording_, &encoder_); },
                         [&] { encoder_.memoryBarrierWithScope(NYQBarrierScopeBuffers, NYQRenderStageVertex, stage); });
        } else if (dice_.oneIn(4)) {
            // The index stays below the stock's sample count, so the timestamp lands inside the
            // heap.
            encoder_.writeTimestampWithGranularity(dice_.upToValue(NYQ4TimestampGranularity::Precise), stage,
                                                   *recording_.hold(stock_.counterHeap()),
                                                   dice_.below(Stock::kSampleCount));
        } else {
            orderStages(walk_, recording_, encoder_, stage);
        }
    }

    Walk& walk_;
    Dice& dice_;
    Stock& stock_;
    Recording& recording_;
    const Pass& pass_;
    Encoder& encoder_;
    std::vector<Bindings> bindings_;
    // Empty until the first setPipeline, which draw and drawAtTheEdges check for.
    std::optional<RenderPipeline> pipeline_;
};

}  // namespace

// The order is fixed: the encoder is made from the finished descriptor, and the open store actions
// are settled after the last draw but before the encoder ends.
void renderPass(Walk& walk, Recording& recording, NYQCommandBuffer& commandBuffer) {
    PassInUse pass(walk, recording);
    if (walk.dice.oneIn(6)) {
        pass.descriptor.sampleBufferAttachments[0] = {Ref(recording.hold(walk.stock.sampleBuffer())), 0, 1, 2, 3};
    }
    const auto encoder = made([&] {
        return walk.wantsSampledEncoder() ? commandBuffer.sampledRenderCommandEncoderWithDescriptor(
                                                pass.descriptor, recording.ring.data(), Recording::kRingRecords)
                                          : commandBuffer.renderCommandEncoderWithDescriptor(pass.descriptor);
    });
    Painter(walk, recording, pass, *encoder).paint();
    pass.decideStores(walk.dice, *encoder);
    encoder->endEncoding();
}

// One pass is painted through one to four sub-encoders, either on several threads or one after the
// other. The store actions belong to the parallel encoder and are settled there, once the
// sub-encoders have ended.
void parallelRenderPass(Walk& walk, Recording& recording, NYQCommandBuffer& commandBuffer) {
    PassInUse pass(walk, recording);
    const auto parallel =
        made([&] { return commandBuffer.parallelRenderCommandEncoderWithDescriptor(pass.descriptor); });
    const auto newEncoder = [&] {
        return made([&] {
            return walk.wantsSampledEncoder() ? parallel->sampledRenderCommandEncoderWithProgramInfoBuffer(
                                                    recording.ring.data(), Recording::kRingRecords)
                                              : parallel->renderCommandEncoder();
        });
    };
    std::vector<Ref<Classic>> encoders(walk.dice.between(1, 4));
    if (walk.hasCompany() && walk.dice.flip()) {
        // Any thread may make a sub-encoder, and any may end it.
        std::ranges::generate(encoders, [&] { return walk.dice.flip() ? newEncoder() : nullptr; });
        // Each thread works on the slot of its own index only, and makes the encoder itself if the
        // slot was left empty. The pass is shared, and the painters only read it.
        walk.onThreads(recording, encoders.size(), [&](Walk& own, Recording& part, unsigned index) {
            Ref<Classic>& encoder = encoders[index];
            if (!encoder) {
                encoder = newEncoder();
            }
            Painter(own, part, pass, *encoder).paint();
            if (own.dice.flip()) {
                // Emptying the slot marks the encoder as ended. The erase below then drops it, so
                // the calling thread ends only those still open and none is ended twice.
                std::exchange(encoder, nullptr)->endEncoding();
            }
        });
        std::erase(encoders, nullptr);
        std::ranges::for_each(encoders, &Classic::endEncoding);
    } else {
        // All encoders exist before the first is painted. A random one is then swapped to the
        // back, painted, ended and removed, so the order of painting differs from the order of
        // creation.
        std::ranges::generate(encoders, newEncoder);
        for (; !encoders.empty(); encoders.pop_back()) {
            std::swap(walk.dice.pickFrom(encoders), encoders.back());
            Painter(walk, recording, pass, *encoders.back()).paint();
            encoders.back()->endEncoding();
        }
    }
    pass.decideStores(walk.dice, *parallel);
    parallel->endEncoding();
}

namespace {

void encodePart(Walk& walk, Recording& recording, PassInUse& pass, NYQ4CommandBuffer& commandBuffer,
                NYQ4RenderEncoderOptions options) {
    const auto encoder = made([&] {
        // The sampled call has no parameter for options, so it can only serve a pass that is
        // neither resumed nor suspended.
        return options == 0 && walk.wantsSampledEncoder()
                   ? commandBuffer.sampledRenderCommandEncoderWithDescriptor(pass.descriptor)
                   : commandBuffer.renderCommandEncoderWithDescriptor(pass.descriptor, options);
    });
    Painter(walk, recording, pass, *encoder).paint();
    pass.decideStores(walk.dice, *encoder);
    encoder->endEncoding();
}

// Of three parts, the first suspends, the second resumes and suspends, and the third only resumes.
// A single part gets 0 and is an ordinary pass.
NYQ4RenderEncoderOptions optionsOfPart(size_t part, size_t count) {
    return (part != 0 ? NYQ4RenderEncoderOptionResuming : 0) |
           (part + 1 != count ? NYQ4RenderEncoderOptionSuspending : 0);
}

}  // namespace

void renderPass(Walk& walk, Recording& recording, NYQ4CommandBuffer& commandBuffer, uint32_t partCount,
                sys::FunctionRef<NYQ4CommandBuffer&()> nextCommandBuffer) {
    PassInUse pass(walk, recording);
    for (uint32_t part = 0; part < partCount; ++part) {
        // The next command buffer is asked for only when its part is due, so a pass of one part
        // never calls for another.
        encodePart(walk, recording, pass, part == 0 ? commandBuffer : nextCommandBuffer(),
                   optionsOfPart(part, partCount));
    }
}

void renderPass(Walk& walk, Recording& recording, std::span<const Ref<NYQ4CommandBuffer>> commandBuffers) {
    PassInUse pass(walk, recording);
    walk.onThreads(recording, commandBuffers.size(), [&](Walk& own, Recording& part, unsigned index) {
        encodePart(own, part, pass, *commandBuffers[index], optionsOfPart(index, commandBuffers.size()));
        // Each thread ends its own command buffer, except for the last one, which stays open for
        // the caller to go on with.
        if (index + 1 != commandBuffers.size()) {
            commandBuffers[index]->endCommandBuffer();
        }
    });
}

}  // namespace nyxel::test
