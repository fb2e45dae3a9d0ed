// Random passes, each encoded whole, by sub-encoders and over several command buffers, and sometimes cut. Every image
// must hold what its actions and the draws promise, and the fences and visibility results must hold for all of the
// pass. WALK_SEED and WALK_COUNT choose other passes than the usual ones.
#include "platform/travik/commands/sync.h"
#include "tests/render/pass_parts_fixture.h"
#include "tests/render/small_tables.h"
#include "tests/render/tile_player.h"
#include "tests/support/dice.h"
#include "tests/support/record_words.h"
#include "tests/support/walk_seeds.h"

#include <nyxel/argument_table.h>
#include <nyxel/residency_set.h>

#include <gmock/gmock.h>

#include <set>

namespace ZQV {
namespace {

using Load = NYQLoadAction;
using Store = NYQStoreAction;

// A depth and stencil state next to what a draw with it changes. The two flags repeat by hand what
// the descriptor says, and changes() goes by the flags alone, so a new entry in the table needs
// both to agree.
struct DepthStencilUse {
    NYQDepthStencilDescriptor descriptor{};
    bool writesDepth = false;
    bool writesStencil = false;
};

// The first entry has to stay the default state. A step that uses it sets nothing on a fresh
// encoder, because encodeStep takes entry 0 as already bound. The second and fifth only compare
// and write nothing, so draws with them must leave depth and stencil as they were.
const DepthStencilUse kDepthStencilUses[] = {
    {},
    {{.depthCompareFunction = NYQCompareFunction::Less}},
    {{.depthWriteEnabled = true}, true},
    {{.depthCompareFunction = NYQCompareFunction::Less, .depthWriteEnabled = true}, true},
    {{.frontFaceStencil = {.stencilCompareFunction = NYQCompareFunction::Equal}}},
    {{.frontFaceStencil = {.depthStencilPassOperation = NYQStencilOperation::Replace}}, false, true},
    {{.depthCompareFunction = NYQCompareFunction::Less,
      .depthWriteEnabled = true,
      .backFaceStencil = {.depthStencilPassOperation = NYQStencilOperation::IncrementWrap}},
     true,
     true},
};

/// What its programs ask of a pass. The vertex function always has a buffer.
struct Needs {
    const char* vertex = "";
    const char* fragment = "";
};

// makePass picks one of these for each of its two pipelines, so one pass can mix draws with
// different needs. The vertex text is appended to a buffer list that ends in a comma, which is why
// it can be empty.
constexpr Needs kNeeds[] = {
    {},
    {.vertex = "program: {spill_bytes: 4096, sets_command_flag: true}"},
    {.vertex = "linker: {sets_second_command_flag: true}"},
    {.fragment = "program: {spill_bytes: 2048, sets_command_flag: true}"},
    {.fragment = "program: {sets_fragment_flag: true}, linker: {sets_second_command_flag: true}"},
    {.fragment = "written_buffers: [1]"},
    {.fragment = "fragment: {pass_kind: 1}"},
};

/// What the kernel is told of a pass, whose memory lies elsewhere each time.
ZQVRenderCommandRec withoutAddresses(const KernelCommand& command) {
    // A copy, and the binding below refers into it, so the command itself keeps its addresses.
    ZQVRenderCommandRec record = recordOf(command);
    auto& [tiling, render] = record;
    tiling.controlStream = tiling.contextSwitchUpperArea = tiling.contextSwitchArea = tiling.fixedBlock = 0;
    render.common.scissorTable = render.common.depthBiasTable = render.common.contextSwitchArea =
        render.common.layerMask = 0;
    for (TileProgramWords* words :
         {&render.common.background.program, &render.common.endOfTile.program, &render.common.endOfTile.programCopy,
          &render.partialBackground.program, &render.partialEndOfTile.program, &render.partialEndOfTile.programCopy}) {
        // Only the address bits go. The other bits of the word still take part in the comparison.
        words->program &= ~TileProgramWords::kAddressDiv64.mask;
    }
    render.trace = {};
    return record;
}

// A seed determines a pass and its steps. The fixture keeps both what the encoders are told, in
// the pass descriptor, and what must come of it, in attachments_ and steps_. It then encodes the
// same pass in four ways and holds the commands of each against that model. Dice are also thrown
// during the checks, so adding, removing or reordering a throw changes what a seed stands for.
class RandomPasses : public PassPartsTest {
public:
    // The size of the level that is rendered to. A texture used at level 2 is therefore 128 wide.
    static constexpr uint32_t kSide = 32;
    static constexpr uint32_t kFences = 4;

    // The promise for one attachment. Its store action is the one that finally applies, even where
    // the descriptor says Unknown until the encoder is told.
    struct Attachment {
        GpuAddress image = 0;  ///< 0 for an absent one.
        GpuAddress resolveTarget = 0;
        Load load = Load::DontCare;
        Store store = Store::DontCare;
    };
    // Waits are encoded in front of the step's work and updates behind it, whatever their order in
    // the list.
    struct FenceUse {
        uint32_t fence;
        NYQRenderStages stages;
        bool isUpdate;
    };
    struct Step {
        bool draws = true;
        bool isCut = false;  ///< From the step before it.
        bool hasBarrier = false;
        bool dispatchesTiles = false;
        uint32_t pipeline = 0;
        uint32_t depthStencilUse = 0;
        // It is also the place in the buffer, at 8 bytes for each: result 3 lies at byte 24.
        uint32_t result = 0;  ///< Of visibility. 0 for none.
        std::vector<FenceUse> fences{};
    };

    RandomPasses() {
        useSmallPassTables();
        std::ranges::generate(fences_, [&] { return device->newFence(); });
        // The newer interface gets the vertices as a bare address in an argument table, so the
        // queue's residency set has to name their buffer.
        resident_->addAllocation(vertices_.get());
        resident_->addAllocation(results_.get());
        resident_->commit();
        newerQueue->addResidencySet(resident_.get());
    }

    void run(uint64_t seed) {
        // Starting the dice anew makes a pass depend on its seed alone and not on the passes
        // before it.
        dice_ = test::Dice(seed);
        makePass();
        makeSteps();
        // Records are compared at the end only for passes without cuts, so only these need their
        // programs settled first.
        if (!isCut_) {
            framebufferOf(pass);  // Then all find the same programs.
            sys::waitUntilIdle();
        }
        // These are boundaries, one more than there are parts. With five steps, {0, 3, 3, 5} gives
        // three parts: steps 0 to 2, none, and steps 3 and 4.
        const std::vector<size_t> parts = anyParts();
        const auto partCount = static_cast<uint32_t>(parts.size() - 1);
        const auto encodeSteps = [&](auto& encoder, uint32_t part) {
            for (size_t step = parts[part]; step < parts[part + 1]; ++step) {
                encodeStep(encoder, static_cast<uint32_t>(step));
            }
            // The modulo brings the number into range, so exactly one part decides the stores:
            // with two parts, a decidingPart_ of 3 means part 1. A part without steps can be the
            // one.
            if (part == decidingPart_ % partCount) {
                decideStores(encoder);
            }
        };
        const auto encodePart = [&](auto& encoder, uint32_t part) {
            // Each part has an encoder of its own, which starts with the default state.
            boundDepthStencilUse_ = 0;
            encodeSteps(encoder, part);
        };
        // One encoder takes all parts here, so the bound state is reset once and carries over.
        // Going part by part still matters, as the stores are then decided at the same step as in
        // the encodings by parts. The unnamed parameter lets it be called with a part number or
        // without.
        const auto encodeWhole = [&](auto& encoder, uint32_t = 0) {
            boundDepthStencilUse_ = 0;
            for (uint32_t part = 0; part < partCount; ++part) {
                encodeSteps(encoder, part);
            }
        };
        const std::string name = sys::format("WALK_SEED=%lu WALK_COUNT=1, ", seed);
        // Kept because the loop below takes the late resolve textures out of the pass, while the
        // newer encoders are told of them by the descriptor only.
        const NYQRenderPassDescriptor complete = pass;
        for (uint32_t index = 0; index < kAttachmentCount; ++index) {
            if (lateTargets_[index]) {
                // Only the texture goes. Level, slice and plane stay in the descriptor, where
                // setLateTargets reads them.
                attachmentOf(pass, index).resolveTexture = nullptr;
            }
        }
        // Each encoding is checked before the next one starts, as check() clears the recorder and
        // resets the allocator that its commands rely on.
        const ZQVRenderCommandRec whole = check(name + "classic", encode(pass, encodeWhole));
        const ZQVRenderCommandRec parallel = check(name + "parallel", encodeParallel(partCount, encodePart));
        pass = complete;
        const ZQVRenderCommandRec newer = check(name + "newer", encodeMerged(1, encodeWhole));
        const ZQVRenderCommandRec merged = check(name + "merged", encodeMerged(partCount, encodePart));
        if (!isCut_) {
            SCOPED_TRACE(name);
            // The comparison stays within one interface: parallel against classic, merged against
            // newer.
            expectSameRecord(parallel, whole);
            expectSameRecord(merged, newer);
        }
    }

private:
    /// An image of a texture for each of the pass's layers, and where the one lies that is looked at.
    struct Image {
        Ref<NYQTexture> texture;
        uint64_t level = 0;
        uint64_t slice = 0;
        uint64_t depthPlane = 0;
        GpuAddress address = 0;
    };

    /// The texture may have other images, and is often a view.
    Image newImage(NYQPixelFormat format, uint64_t samples, bool isMemoryless = false) {
        using enum NYQTextureType;
        // Only these images can have further levels, be volumes or be seen through a view.
        const bool isPlain = samples == 1 && !isMemoryless;
        const bool isVolume = isPlain && dice_.oneIn(4);
        const uint32_t level = isPlain ? dice_.below(3) : 0;
        // The image does not start at the first layer of its texture, and there can be one more
        // behind it. With first = 1 and two layers, count is 3 or 4.
        const uint32_t first = dice_.below(3);
        const uint32_t count = first + layers_ + dice_.below(2);
        // The sizes are those of level 0, scaled up so that the chosen level comes out right. For
        // a volume this includes the depth: a count of 3 at level 2 needs 12 planes. Array layers
        // do not shrink with the level, so their count stays as it is.
        auto descriptor = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(format, kSide << level,
                                                                                   kSide << level, level != 0);
        (isVolume ? descriptor.depth : descriptor.arrayLength) = isVolume ? count << level : count;
        descriptor.textureType = isVolume      ? Type3D
                                 : samples > 1 ? (count > 1 ? Type2DMultisampleArray : Type2DMultisample)
                                               : (count > 1 ? Type2DArray : Type2D);
        descriptor.sampleCount = samples;
        descriptor.usage = NYQTextureUsageRenderTarget;  // If it allowed other formats, it would not be compressed.
        descriptor.resourceOptions = isMemoryless ? NYQResourceStorageModeMemoryless : NYQResourceStorageModePrivate;
        descriptor.allowGPUOptimizedContents = onlyClears_ || dice_.flip();
        Image image{device->newTextureWithDescriptor(descriptor), level, isVolume ? 0 : first, isVolume ? first : 0};
        // This reference keeps the memory in use until the next makePass, so no two stored images
        // of a pass can share an address. The checks look images up by address.
        textures_.push_back(image.texture);
        const auto addressOf = [&](uint32_t plane) -> GpuAddress {
            const auto [slice, z] = isVolume ? std::pair(0u, first + layer_) : std::pair(first + layer_, 0u);
            // A memoryless image has no address to look at, but 0 would mark the attachment as
            // absent, so it gets 1. Its contents are not checked, since it is not stored.
            return isMemoryless ? 1 : StoredImage(impl(image.texture), slice, plane).pixelAddress(level, z);
        };
        image.address = addressOf(0);
        // The last plane is the stencil of a format with two planes. With a single plane the
        // address maps to itself.
        stencilPlanes_[image.address] = addressOf(impl(image.texture).planeCount() - 1);
        // The view covers just the chosen level and layers, so counting starts at 0 again in it.
        // The planes of a volume cannot be narrowed this way, and depthPlane keeps its value. The
        // address was taken from the whole texture before and still holds.
        if (isPlain && dice_.flip()) {
            const NYQTextureType type = isVolume ? Type3D : layers_ > 1 ? Type2DArray : Type2D;
            image.texture = image.texture->newTextureViewWithPixelFormat(format, type, {level, 1},
                                                                         {image.slice, isVolume ? 1 : layers_});
            image.level = image.slice = 0;
        }
        return image;
    }

    // Fills in the descriptor and the model side by side. It reads onlyClears_, canBeCut_ and
    // layers_, which makePass has to choose first.
    void attach(uint32_t index, NYQPixelFormat format, uint64_t samples) {
        NYQRenderPassAttachmentDescriptor& described = attachmentOf(pass, index);
        Attachment& attachment = attachments_[index];
        // Memoryless contents exist only while the pass runs in tile memory and could not be
        // carried over a cut.
        const bool isMemoryless = !canBeCut_ && dice_.flip();
        const Image image = newImage(format, samples, isMemoryless);
        attachment.image = image.address;
        described.texture = image.texture;
        described.level = image.level;
        described.slice = image.slice;
        described.depthPlane = image.depthPlane;
        // There is nothing in memory to load, and nowhere to store to.
        attachment.load = isMemoryless ? dice_.pick({Load::DontCare, Load::Clear}) : dice_.upToValue(Load::Clear);
        attachment.store = isMemoryless ? Store::DontCare : dice_.pick({Store::DontCare, Store::Store, Store::Store});
        if (samples > 1 && dice_.flip()) {
            const Image target = newImage(format, 1);
            attachment.resolveTarget = target.address;
            described.resolveTexture = target.texture;
            described.resolveLevel = target.level;
            described.resolveSlice = target.slice;
            described.resolveDepthPlane = target.depthPlane;
            // Store is among the choices although there is a target. The pass must then not
            // resolve, and checkImages looks at the target for that case too.
            attachment.store =
                isMemoryless ? Store::MultisampleResolve
                             : dice_.pick({Store::MultisampleResolve, Store::StoreAndMultisampleResolve, Store::Store});
        }
        if (attachment.resolveTarget && dice_.flip()) {
            lateTargets_[index] = described.resolveTexture;
        }
        // This overrides the choices above, so it has to come after them. Store is possible here
        // because onlyClears_ implies canBeCut_, and then no image is memoryless.
        if (onlyClears_) {
            attachment.load = Load::Clear;
            attachment.store = attachment.resolveTarget ? Store::MultisampleResolve : Store::Store;
        }
        described.loadAction = attachment.load;
        // Unknown puts the choice off until decideStores, while the model already has the final
        // action.
        described.storeAction = isMemoryless || dice_.flip() ? attachment.store : Store::Unknown;
    }

    void makePass() {
        using enum NYQPixelFormat;
        pass = {};
        attachments_ = {};
        lateTargets_ = {};
        textures_.clear();
        stencilPlanes_.clear();
        // These choices come before any attach(), which depends on them.
        onlyClears_ = dice_.oneIn(6);
        canBeCut_ = onlyClears_ || !dice_.oneIn(4);
        layers_ = dice_.oneIn(3) ? dice_.between(2, 4) : 1;
        layer_ = dice_.below(layers_);
        pass.renderTargetArrayLength = layers_;
        const uint64_t samples = dice_.pick({1, 1, 2, 4});
        for (uint32_t count = dice_.upTo(3); count > 0; --count) {
            // The program has no registers for the other resolve targets.
            const uint32_t index = dice_.below(samples > 1 ? 4 : kColorAttachmentCount);
            // The same index can come up twice. The second time is skipped, and the pass has one
            // attachment fewer.
            if (attachments_[index].image == 0) {
                attach(index, dice_.pick({RGBA8, sRGBA8, R8, RGBA16F}), samples);
            }
        }
        if (dice_.flip()) {
            attach(kDepthAttachment, dice_.pick({D16, D32, D32FS8_2PLANE}), samples);
        }
        // Depth and stencil share a texture here, so the stencil attachment takes over the whole
        // descriptor with its actions and late target. Only the addresses differ. Without a
        // resolve target the lookup is of address 0, which the map answers with 0, so the
        // stencil's target is absent as well.
        if (pass.depthAttachment.texture && pass.depthAttachment.texture->pixelFormat() == D32FS8_2PLANE) {
            attachmentOf(pass, kStencilAttachment) = pass.depthAttachment;
            lateTargets_[kStencilAttachment] = lateTargets_[kDepthAttachment];
            const Attachment& depth = attachments_[kDepthAttachment];
            attachments_[kStencilAttachment] = {stencilPlanes_[depth.image], stencilPlanes_[depth.resolveTarget],
                                                depth.load, depth.store};
        } else if (dice_.flip()) {
            attach(kStencilAttachment, S8, samples);
        }
        // Pipelines are made for the formats and sample count of the pass, so all attachments must
        // be in place by now.
        for (Pipeline& pipeline : pipelines_) {
            const Needs& needs = dice_.pickFrom(kNeeds);
            pipeline = pipelineFor(pass, (std::string("buffers: [0], ") + needs.vertex).c_str(), needs.fragment);
        }
        NYQTileRenderPipelineDescriptor tiles;
        tiles.tileFunction = test::newFunction("{name: \"tile\"}", device.get());
        tiles.rasterSampleCount = uint32_t(samples);
        for (size_t index = 0; index < kColorAttachmentCount; ++index) {
            tiles.colorAttachments[index].pixelFormat = formatOf(pass.colorAttachments[index]);
        }
        tilePipeline_ = made(device->newRenderPipelineStateWithTileDescriptor(tiles, &error));
        pass.visibilityResultBuffer = results_;
        pass.visibilityResultType = dice_.upToValue(NYQVisibilityResultType::Accumulate);
    }

    void makeSteps() {
        // There can be no steps at all. The pass then consists of its load and store actions.
        steps_.assign(dice_.below(6), {});
        const bool draws = !onlyClears_ && !dice_.oneIn(8);
        // A cut pass may still end up with no cut step. It is treated as cut all the same, and its
        // records are not compared.
        isCut_ = canBeCut_ && !onlyClears_ && dice_.flip();
        for (Step& step : steps_) {
            step.draws = draws && !dice_.oneIn(4);
            step.isCut = isCut_ && dice_.flip();
            step.hasBarrier = dice_.oneIn(4);
            step.dispatchesTiles = dice_.oneIn(8);
            step.pipeline = dice_.below(pipelines_.size());
            // Half of the later steps repeat the state of the step before, so that encodeStep gets
            // to leave out the call. The first has none before it to look at.
            step.depthStencilUse = &step != steps_.data() && dice_.flip() ? (&step - 1)->depthStencilUse
                                                                          : dice_.below(std::size(kDepthStencilUses));
            step.result = dice_.oneIn(3) ? dice_.between(1, 3) : 0;
            for (uint32_t count = dice_.below(3); count > 0; --count) {
                step.fences.push_back({dice_.below(kFences),
                                       dice_.pick<NYQRenderStages>({NYQRenderStageVertex, NYQRenderStageFragment}),
                                       dice_.flip()});
            }
        }
        decidingPart_ = dice_.below(4);
    }

    /// The first step of each, and the end.
    std::vector<size_t> anyParts() {
        std::vector<size_t> parts{0};
        for (uint32_t count = dice_.below(4); count > 0; --count) {
            // Starting from the last boundary keeps them in order. Equal ones give an empty part.
            parts.push_back(dice_.between(parts.back(), steps_.size()));
        }
        parts.push_back(steps_.size());
        return parts;
    }

    void encodeStep(auto& encoder, uint32_t number) {
        // Derived encoders count as classic too. The two interfaces differ in how they cut, how
        // they spell barriers and how they bind buffers.
        constexpr bool kClassic =
            std::is_base_of_v<NYQRenderCommandEncoder, std::remove_reference_t<decltype(encoder)>>;
        const Step& step = steps_[number];
        if constexpr (kClassic) {
            step.isCut ? encoder.insertSplit() : void();
            step.hasBarrier
                ? encoder.memoryBarrierWithScope(NYQBarrierScopeBuffers, NYQRenderStageVertex, NYQRenderStageVertex)
                : void();
        } else {
            // The newer interface asks for the cut by a barrier between fragment stages, where the
            // classic one inserts a split.
            step.isCut ? encoder.barrierAfterEncoderStages(NYQStageFragment, NYQStageFragment, 0) : void();
            step.hasBarrier ? encoder.barrierAfterEncoderStages(NYQStageVertex, NYQStageVertex, 0) : void();
        }
        for (const FenceUse& use : step.fences) {
            if (!use.isUpdate) {
                encoder.waitForFence(fences_[use.fence].get(), use.stages);
            }
        }
        // A draw without a result has to switch counting off, or it would go on counting for an
        // earlier step. A result without a draw is set as well, and checkResults still expects it
        // to be cleared if the pass resets results.
        if (step.draws || step.result) {
            encoder.setVisibilityResultMode(
                step.result ? NYQVisibilityResultMode::Counting : NYQVisibilityResultMode::Disabled, 8 * step.result);
        }
        if (step.draws) {
            // The exchange notes the new state and compares the old one in one go. Uses 0, 3, 3, 0
            // on a fresh encoder set a state at the second and the fourth draw only.
            if (std::exchange(boundDepthStencilUse_, step.depthStencilUse) != step.depthStencilUse) {
                const auto& use = kDepthStencilUses[step.depthStencilUse];
                encoder.setDepthStencilState(device->newDepthStencilStateWithDescriptor(use.descriptor).get());
            }
            // Set for each draw, as the tile dispatch of an earlier step may have replaced it.
            encoder.setRenderPipelineState(pipelines_[step.pipeline].get());
            if constexpr (kClassic) {
                encoder.setVertexBuffer(vertices_.get(), 0, 0);
            } else {
                table_->setAddress(vertices_->gpuAddress(), 0);
                encoder.setArgumentTable(table_.get(), NYQRenderStageVertex);
            }
            // The first vertex is the number of the step, which tells the draws apart in the
            // commands.
            encoder.drawPrimitives(NYQPrimitiveType::Triangle, number, 3);
        }
        if (step.dispatchesTiles) {
            encoder.setRenderPipelineState(tilePipeline_.get());
            encoder.dispatchThreadsPerTile({8, 8, 1});
        }
        for (const FenceUse& use : step.fences) {
            if (use.isUpdate) {
                encoder.updateFence(fences_[use.fence].get(), use.stages);
            }
        }
    }

    // Must run before the encoder ends, as the descriptor of a classic pass no longer names these
    // textures.
    void setLateTargets(Encoder& encoder) {
        for (uint32_t index = 0; index < kAttachmentCount; ++index) {
            if (const Ref<NYQTexture>& target = lateTargets_[index]) {
                const uint64_t level = attachmentOf(pass, index).resolveLevel;
                const uint64_t slice = attachmentOf(pass, index).resolveSlice;
                const uint64_t plane = attachmentOf(pass, index).resolveDepthPlane;
                index < kColorAttachmentCount ? encoder.setColorResolveTexture(*target, slice, plane, level, index)
                : index == kDepthAttachment   ? encoder.setDepthResolveTexture(*target, slice, plane, level)
                                              : encoder.setStencilResolveTexture(*target, slice, plane, level);
            }
        }
    }
    static void setLateTargets(NYQ4RenderCommandEncoder&) {}  // Its descriptor has them all.

    void decideStores(auto& encoder) {
        setLateTargets(encoder);
        for (uint32_t index = 0; index < kAttachmentCount; ++index) {
            // Only actions left open may be given now. Those known from the start and absent
            // attachments are passed over.
            if (!attachments_[index].image || attachmentOf(pass, index).storeAction != Store::Unknown) {
                continue;
            }
            const Store store = attachments_[index].store;
            index < kColorAttachmentCount ? encoder.setColorStoreAction(store, index)
            : index == kDepthAttachment   ? encoder.setDepthStoreAction(store)
                                          : encoder.setStencilStoreAction(store);
        }
    }

    // A draw changes all color attachments there are, while depth and stencil depend on its state.
    // The tile player asks the same question, so both sides share one notion of what a draw leaves
    // behind.
    bool changes(uint32_t draw, uint32_t attachment) const {
        const DepthStencilUse& use = kDepthStencilUses[steps_.at(draw).depthStencilUse];
        return attachments_[attachment].image &&
               (attachment < kColorAttachmentCount ||
                (attachment == kDepthAttachment ? use.writesDepth : use.writesStencil));
    }

    /// Returns the first command's record, and gives the memory back.
    ZQVRenderCommandRec check(const std::string& name, const Commands& commands) {
        SCOPED_TRACE(name);
        // Programs have to be finished before the decoder learns them, and learned before the
        // commands can be played.
        sys::waitUntilIdle();
        decoder_.learnPrograms();
        checkImages(commands);
        checkFences(commands);
        checkResults(commands);
        // Taken before the lines below give up the memory of the commands.
        const ZQVRenderCommandRec record = withoutAddresses(commands.at(0));
        recorder.clear();
        allocator->reset();
        return record;
    }

    /// The kernel is told the same of a pass in parts as of a whole one. Only a whole one becomes a fast clear.
    static void expectSameRecord(const ZQVRenderCommandRec& found, const ZQVRenderCommandRec& expected) {
        if (!expected.tiling.isFastClear) {
            EXPECT_THAT(test::wordsOf(found), testing::ElementsAreArray(test::wordsOf(expected)));
        }
    }

    void checkImages(const Commands& commands) {
        TilePlayer player(
            decoder_, kSide, layer_, [&](uint32_t draw, uint32_t index) { return changes(draw, index); }, dice_.flip());
        size_t tileDispatches = 0;
        for (const KernelCommand& command : commands) {
            player.play(command);
            tileDispatches += drawsTiles(command) ? std::ranges::count_if(test::drawsOf(command), dispatchesTiles) : 0;
        }
        // Over all commands of the pass, a cut must neither lose a tile dispatch nor repeat one.
        EXPECT_EQ(tileDispatches, std::ranges::count(steps_, true, &Step::dispatchesTiles));
        const auto expect = [&](GpuAddress image, const Contents& promise, uint32_t index) {
            const auto found = player.memory().find(image);
            const Contents contents = found == player.memory().end() ? Contents() : found->second;
            EXPECT_TRUE(contents.keeps(promise))
                << "attachment " << index << " holds " << testing::PrintToString(contents) << ", not "
                << testing::PrintToString(promise);
        };
        for (uint32_t index = 0; index < kAttachmentCount; ++index) {
            const auto& [image, resolveTarget, load, store] = attachments_[index];
            // The promise is the starting contents followed by the draws that change them, in
            // order. If the depth is cleared, steps 0 and 2 draw and only step 2 writes depth, it
            // is "cleared" and then draw 2. For an absent attachment the store action is DontCare
            // and the target 0, so nothing is expected.
            Contents contents{load == Load::Clear ? "cleared" : load == Load::Load ? "old" : Contents::kAnything};
            for (uint32_t draw = 0; draw < steps_.size(); ++draw) {
                if (steps_[draw].draws && changes(draw, index)) {
                    contents.draws.push_back(draw);
                }
            }
            if (store == Store::Store || store == Store::StoreAndMultisampleResolve) {
                expect(image, contents, index);
            }
            if (store == Store::MultisampleResolve || store == Store::StoreAndMultisampleResolve) {
                expect(resolveTarget, contents.resolved(), index);
            } else if (resolveTarget) {
                expect(resolveTarget, {}, index);
            }
        }
    }

    /// A step that draws nothing belongs to the command of the draw before it.
    std::vector<size_t> commandsOfSteps(const Commands& commands) const {
        std::vector<size_t> found(steps_.size());
        for (size_t index = 0; index < commands.size(); ++index) {
            for (const uint32_t step : drawnSteps(commands[index])) {
                // Each draw claims its own step and those after it, until a later draw takes over.
                // With five steps, step 1 drawn by command 0 and step 3 by command 1, the result
                // is 0, 0, 0, 1, 1.
                std::fill(found.begin() + step, found.end(), index);
            }
        }
        return found;
    }

    /// A command waits for what its steps do, unless an earlier one has, and the pass updates a fence only once the
    /// work in front of that is done. It names no other fences.
    void checkFences(const Commands& commands) const {
        const std::vector<size_t> commandOf = commandsOfSteps(commands);
        // A fast clear does all of its work in front of the fragment stage.
        const auto names = [&](size_t command, size_t list, uint32_t fence) {
            // The lists are, in order: waits before vertex work, waits before fragment work,
            // updates after vertex work and updates after fragment work. For a fast clear the mask
            // turns list 1 into 0 and list 3 into 2.
            const bool isFastClear =
                commands[command].head().kind == SegmentKind::Render && !drawsTiles(commands[command]);
            return std::ranges::count(commands[command].fences()[isFastClear ? list & ~size_t{1} : list],
                                      TravikFenceIndex(*fences_[fence])) != 0;
        };
        std::set<uint16_t> named[2];
        for (size_t step = 0; step < steps_.size(); ++step) {
            for (const auto& [fence, stages, isUpdate] : steps_[step].fences) {
                const bool isFragment = stages == NYQRenderStageFragment;
                bool isDone = false;
                if (isUpdate) {
                    // Fragment work is done only at the end of the last command, so nothing else
                    // will do for a fragment update. A vertex update may also follow the vertex
                    // work of the step's own command or a later one.
                    isDone = names(commands.size() - 1, 3, fence);
                    for (size_t command = commandOf[step]; command < commands.size() && !isFragment; ++command) {
                        isDone |= names(command, 2, fence);
                    }
                } else {
                    // A step that draws must have its wait by its own command, others by the end
                    // of the pass. A wait before vertex work also holds back the fragments behind
                    // it, so it serves for both stages.
                    const size_t last = steps_[step].draws ? commandOf[step] : commands.size() - 1;
                    for (size_t command = 0; command <= last; ++command) {
                        isDone |= names(command, 0, fence) || (isFragment && names(command, 1, fence));
                    }
                }
                EXPECT_TRUE(isDone) << (isUpdate ? "update of fence " : "wait for fence ") << fence << " in step "
                                    << step;
                named[isUpdate].insert(TravikFenceIndex(*fences_[fence]));
            }
        }
        for (const KernelCommand& command : commands) {
            for (size_t list = 0; list < 4; ++list) {
                // The first two lists are waits and the last two updates, so halving the number
                // finds the set to compare with.
                EXPECT_THAT(
                    command.fences()[list],
                    testing::Each(testing::Truly([&](uint16_t fence) { return named[list / 2].contains(fence); })));
            }
        }
    }

    /// Each result is cleared once, before anything counts, and its command knows where it goes.
    void checkResults(const Commands& commands) const {
        std::map<uint32_t, size_t> clearedBy;
        for (size_t index = 0; index < commands.size(); ++index) {
            const std::vector<uint16_t> cleared = commands[index].head().kind == SegmentKind::Render
                                                      ? clearedResultsOf(commands[index])
                                                      : std::vector<uint16_t>();
            for (const uint16_t twice : std::set(cleared.begin(), cleared.end())) {
                // The numbers found are twice those of the results: 6 means result 3. The set
                // merges repeats within a command, so that a second command clearing the same
                // result makes emplace fail.
                EXPECT_TRUE(clearedBy.emplace(twice / 2, index).second) << "result " << twice / 2;
            }
        }
        const std::vector<size_t> commandOf = commandsOfSteps(commands);
        std::set<uint32_t> used;
        for (size_t step = 0; step < steps_.size(); ++step) {
            if (const uint32_t result = steps_[step].result) {
                const KernelCommand& command = commands[commandOf[step]];
                if (steps_[step].draws) {
                    EXPECT_EQ(recordOf(command).render.visibilityBuffer, results_->gpuAddress());
                    EXPECT_TRUE(command.canReach(results_->gpuAddress()));
                }
                if (pass.visibilityResultType == NYQVisibilityResultType::Reset) {
                    used.insert(result);
                    // A result that no command cleared enters with SIZE_MAX, which is above any
                    // command and fails the check. Otherwise the entry stays, and its command must
                    // not come after the one that counts.
                    EXPECT_LE(clearedBy.emplace(result, SIZE_MAX).first->second,
                              steps_[step].draws ? commandOf[step] : commands.size() - 1);
                }
            }
        }
        // All used results are in the map by now, so a difference means that something else was
        // cleared too. If the pass accumulates, used is empty and nothing may be cleared.
        EXPECT_EQ(clearedBy.size(), used.size());
    }

    CompilerProbe probe_;
    // Holds on to the probe, which therefore has to be declared before it.
    BlitDecoder decoder_{*device, probe_};
    test::Dice dice_{0};
    std::array<Ref<NYQFence>, kFences> fences_;
    const Ref<NYQBuffer> vertices_ = newBuffer();
    const Ref<NYQBuffer> results_ = newBuffer();
    const Ref<NYQ4ArgumentTable> table_ = device->newArgumentTableWithDescriptor({.maxBufferBindCount = 1}, nullptr);
    const Ref<NYQResidencySet> resident_ = device->newResidencySetWithDescriptor({});

    // What the current pass has.
    std::array<Attachment, kAttachmentCount> attachments_;
    /// The resolve targets that a classic encoder is told of only while the pass runs.
    std::array<Ref<NYQTexture>, kAttachmentCount> lateTargets_;
    std::vector<Ref<NYQTexture>> textures_;
    std::map<GpuAddress, GpuAddress> stencilPlanes_;  ///< By the address of the image's first plane.
    std::vector<Step> steps_;
    std::array<Pipeline, 2> pipelines_;
    Pipeline tilePipeline_;
    bool onlyClears_ = false;
    bool canBeCut_ = true;
    uint32_t layers_ = 1;
    uint32_t layer_ = 0;  ///< The one whose images are looked at.
    bool isCut_ = false;
    uint32_t decidingPart_ = 0;
    uint32_t boundDepthStencilUse_ = 0;  ///< Of the encoder in use. A new one has the first.
};

TEST_F(RandomPasses, HoldWhatTheyPromiseHoweverTheyAreEncoded) {
    for (const uint32_t seed : test::walkSeeds(1, 100)) {
        // A command that cannot be decoded counts as a failure of its seed, and the message has
        // what is needed to run that seed alone.
        try {
            run(seed);
        } catch (const test::DecodeError& error) {
            ADD_FAILURE() << "WALK_SEED=" << seed << " WALK_COUNT=1: " << error.what();
        }
        // Stops at the first seed that fails, so the output is about one pass.
        if (HasFailure()) {
            break;
        }
    }
}

}  // namespace
}  // namespace ZQV
