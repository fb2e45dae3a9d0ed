// Random passes, each encoded whole, cut, by sub-encoders and over several command buffers. A player treats the tiles
// as the GPU's programs would, so that every image must hold what its actions and the draws promise. WALK_SEED and
// WALK_COUNT choose other passes than the usual ones.
#include "platform/travik/commands/sync.h"
#include "tests/render/chain_fixture.h"
#include "tests/support/blit_decoder.h"
#include "tests/support/dice.h"
#include "tests/support/record_words.h"
#include "tests/support/stored_image.h"
#include "tests/support/walk_seeds.h"

#include <nyxel/argument_table.h>
#include <nyxel/residency_set.h>

#include <gmock/gmock.h>

#include <set>

namespace ZQV {
namespace {

using Load = NYQLoadAction;
using Store = NYQStoreAction;

/// What an image holds: how it began, and the draws that have changed it since.
struct Contents {
    static constexpr const char* kAnything = "anything";

    Contents resolved() const { return {start, draws, true}; }
    bool keeps(const Contents& promise) const {
        const std::string_view promised = promise.start, found = start;
        // All samples of a cleared image are alike.
        const bool isFlat = draws.empty() && (found == "cleared" || promised == kAnything);
        return (promised == kAnything || promised == found) && draws == promise.draws &&
               (isFlat || isResolved == promise.isResolved);
    }
    friend void PrintTo(const Contents& contents, std::ostream* out) {
        *out << (contents.isResolved ? "resolved: " : "") << contents.start;
        for (const uint32_t draw : contents.draws) {
            *out << ", " << draw;
        }
    }

    const char* start = "old";
    Words draws{};
    bool isResolved = false;
};

/// The tiles of one pass, and the memory behind them, by the address of an image's pixels.
class TilePlayer {
public:
    /// Tells whether a draw changes an attachment.
    using Changes = std::function<bool(uint32_t draw, uint32_t attachment)>;

    TilePlayer(const BlitDecoder& decoder, Changes changes, bool runsOutOfMemory)
        : decoder_(decoder), changes_(std::move(changes)), runsOutOfMemory_(runsOutOfMemory) {}

    void play(const KernelCommand& command) {
        command_ = &command;
        if (command.head().kind == SegmentKind::FastRender) {
            const DepthStencilWords words = command.record<ZQVFastRenderCommandRec>().common.depthStencil;
            loadDepthAndStencil(words);
            return storeDepthAndStencil(words);
        }
        const auto [tiling, render] = recordOf(command);
        if (tiling.isFastClear) {
            for (const RenderStep& draw : test::drawsOf(command)) {
                memory_[registersAt(command, draw.state->vertexProgram()).pointer(0)] = {"cleared"};
            }
            return;
        }
        ZQV3DCommandCommonRec partial = render.common;
        partial.background = render.partialBackground;
        partial.endOfTile = render.partialEndOfTile;
        const DecodedTiles tiles = decoder_.decodeTiles(command, render.common, render.target);
        const DecodedTiles partialTiles = decoder_.decodeTiles(command, partial, render.target);
        loadColors(tiles);
        loadDepthAndStencil(tiles.depthStencil);
        for (const RenderStep& step : test::drawsOf(command)) {
            if (clearsVisibility(step)) {
                continue;
            }
            const uint32_t draw = step.as<VDM::Draw>().vertexStart;
            for (uint32_t attachment = 0; attachment < kAttachmentCount; ++attachment) {
                if (changes_(draw, attachment)) {
                    tile_[attachment].draws.push_back(draw);
                }
            }
            if (runsOutOfMemory_ && !render.cannotSplit) {
                storeColors(partialTiles);
                loadColors(partialTiles);
            }
        }
        storeColors(tiles);
        storeDepthAndStencil(tiles.depthStencil);
    }

    const std::map<GpuAddress, Contents>& memory() const { return memory_; }

private:
    Contents& at(GpuAddress address) {
        if (!command_->canReach(address)) {
            test::failDecoding("a tile's memory at 0x%lx is not listed", address);
        }
        return memory_[address];
    }
    static GpuAddress addressOf(const StoredImage& image) { return image.pixelAddress(image.level(), 0); }

    void loadColors(const DecodedTiles& tiles) {
        for (uint32_t slot = 0; slot < kColorAttachmentCount; ++slot) {
            tile_[slot] = testBit(tiles.loadMask, slot) ? at(addressOf(StoredImage::readThrough(tiles.sources[slot])))
                          : tiles.isCleared(slot)       ? Contents{"cleared"}
                                                        : Contents{"undefined"};
        }
    }
    void storeColors(const DecodedTiles& tiles) {
        for (const unsigned slot : SetBits(tiles.storeMask)) {
            const Contents& tile = tile_[slot % kColorAttachmentCount];
            at(addressOf(StoredImage::writtenThrough(tiles.targets[slot]))) =
                slot < kColorAttachmentCount ? tile : tile.resolved();
        }
    }

    void loadDepthAndStencil(const DepthStencilWords& words) {
        for (uint32_t aspect = 0; aspect < std::size(words.aspects); ++aspect) {
            const bool loads = words.control & kDepthStencilAspects[aspect].load;
            tile_[kDepthAttachment + aspect] = loads ? at(words.aspects[aspect].load.address) : Contents{"cleared"};
        }
    }
    void storeDepthAndStencil(const DepthStencilWords& words) {
        const bool resolves[] = {DepthStencilWords::kDepthResolveFilter.get(words.control) != 0,
                                 DepthStencilWords::kStencilResolveFilter.get(words.control) != 0};
        for (uint32_t aspect = 0; aspect < std::size(words.aspects); ++aspect) {
            const Contents& tile = tile_[kDepthAttachment + aspect];
            if (words.control & kDepthStencilAspects[aspect].store) {
                at(words.aspects[aspect].store.address) = resolves[aspect] ? tile.resolved() : tile;
            }
        }
    }

    const BlitDecoder& decoder_;
    const Changes changes_;
    const bool runsOutOfMemory_;
    const KernelCommand* command_ = nullptr;
    std::array<Contents, kAttachmentCount> tile_;
    std::map<GpuAddress, Contents> memory_;
};

struct DepthStencilUse {
    NYQDepthStencilDescriptor descriptor{};
    bool writesDepth = false;
    bool writesStencil = false;
};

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
    ZQVRenderCommandRec record = recordOf(command);
    auto& [tiling, render] = record;
    tiling.controlStream = tiling.contextSwitchUpperArea = tiling.contextSwitchArea = tiling.fixedBlock = 0;
    render.common.scissorTable = render.common.depthBiasTable = render.common.contextSwitchArea = 0;
    for (TileProgramWords* words :
         {&render.common.background.program, &render.common.endOfTile.program, &render.common.endOfTile.programCopy,
          &render.partialBackground.program, &render.partialEndOfTile.program, &render.partialEndOfTile.programCopy}) {
        words->program &= ~TileProgramWords::kAddressDiv64.mask;
    }
    render.trace = {};
    return record;
}

class RandomPasses : public ChainTest {
public:
    static constexpr uint32_t kSide = 32;
    static constexpr uint32_t kFences = 4;

    struct Attachment {
        GpuAddress image = 0;  ///< 0 for an absent one.
        GpuAddress resolveTarget = 0;
        Load load = Load::DontCare;
        Store store = Store::DontCare;
    };
    struct FenceUse {
        uint32_t fence;
        NYQRenderStages stages;
        bool isUpdate;
    };
    struct Step {
        bool draws = true;
        bool isCut = false;  ///< From the step before it.
        bool hasBarrier = false;
        uint32_t pipeline = 0;
        uint32_t depthStencilUse = 0;
        uint32_t result = 0;  ///< Of visibility. 0 for none.
        std::vector<FenceUse> fences{};
    };

    RandomPasses() {
        std::ranges::generate(fences_, [&] { return device->newFence(); });
        resident_->addAllocation(vertices_.get());
        resident_->addAllocation(results_.get());
        resident_->commit();
        newerQueue->addResidencySet(resident_.get());
    }

    void run(uint64_t seed) {
        dice_ = test::Dice(seed);
        makePass();
        makeSteps();
        if (!isCut_) {
            framebufferOf(pass);  // Then all find the same programs.
            sys::waitUntilIdle();
        }
        const std::vector<size_t> parts = anyParts();
        const auto partCount = static_cast<uint32_t>(parts.size() - 1);
        const auto encodePart = [&](auto& encoder, uint32_t part) {
            for (size_t step = parts[part]; step < parts[part + 1]; ++step) {
                encodeStep(encoder, static_cast<uint32_t>(step));
            }
            if (part == decidingPart_ % partCount) {
                decideStores(encoder);
            }
        };
        const auto encodeWhole = [&](auto& encoder, uint32_t = 0) {
            for (uint32_t part = 0; part < partCount; ++part) {
                encodePart(encoder, part);
            }
        };
        const std::string name = sys::format("WALK_SEED=%lu WALK_COUNT=1, ", seed);
        const Commands whole = check(name + "classic", encode(pass, encodeWhole));
        const Commands parallel = check(name + "parallel", encodeParallel(partCount, encodePart));
        const Commands newer = check(name + "newer", encodeMerged(1, encodeWhole));
        const Commands merged = check(name + "merged", encodeMerged(partCount, encodePart));
        if (!isCut_) {
            SCOPED_TRACE(name);
            expectSameRecord(parallel, whole);
            expectSameRecord(merged, newer);
        }
        recorder.clear();
        allocator->reset();
    }

private:
    /// One image of a texture that may have others, and often a view of it.
    GpuAddress attachImage(NYQPixelFormat format, uint64_t samples, uint32_t plane, Ref<NYQTexture>& texture,
                           uint64_t& level, uint64_t& slice, bool isMemoryless = false) {
        using enum NYQTextureType;
        level = samples == 1 && !isMemoryless ? dice_.below(3) : 0;
        slice = dice_.below(3);
        auto descriptor = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(format, kSide << level,
                                                                                   kSide << level, level != 0);
        descriptor.arrayLength = slice + dice_.between(1, 2);
        const bool isArray = descriptor.arrayLength > 1;
        descriptor.textureType =
            samples > 1 ? (isArray ? Type2DMultisampleArray : Type2DMultisample) : (isArray ? Type2DArray : Type2D);
        descriptor.sampleCount = samples;
        descriptor.usage = NYQTextureUsageRenderTarget | NYQTextureUsagePixelFormatView;
        descriptor.resourceOptions = isMemoryless ? NYQResourceStorageModeMemoryless : NYQResourceStorageModePrivate;
        descriptor.allowGPUOptimizedContents = dice_.flip();
        texture = device->newTextureWithDescriptor(descriptor);
        textures_.push_back(texture);
        const GpuAddress address =
            isMemoryless ? 1 : StoredImage(impl(texture), uint32_t(slice), plane).pixelAddress(uint32_t(level), 0);
        if (samples == 1 && !isMemoryless && dice_.flip()) {
            texture = texture->newTextureViewWithPixelFormat(format, Type2D, {level, 1}, {slice, 1});
            level = slice = 0;
        }
        return address;
    }

    void attach(uint32_t index, NYQPixelFormat format, uint64_t samples, uint32_t plane = 0) {
        NYQRenderPassAttachmentDescriptor& described = attachmentOf(pass, index);
        Attachment& attachment = attachments_[index];
        const bool isMemoryless = !canBeCut_ && dice_.flip();
        attachment.image =
            attachImage(format, samples, plane, described.texture, described.level, described.slice, isMemoryless);
        attachment.load = isMemoryless ? dice_.pick({Load::DontCare, Load::Clear}) : dice_.upToValue(Load::Clear);
        attachment.store = isMemoryless ? Store::DontCare : dice_.pick({Store::DontCare, Store::Store, Store::Store});
        if (samples > 1 && dice_.flip()) {
            attachment.resolveTarget =
                attachImage(format, 1, plane, described.resolveTexture, described.resolveLevel, described.resolveSlice);
            attachment.store =
                isMemoryless ? Store::MultisampleResolve
                             : dice_.pick({Store::MultisampleResolve, Store::StoreAndMultisampleResolve, Store::Store});
        }
        described.loadAction = attachment.load;
        described.storeAction = isMemoryless || dice_.flip() ? attachment.store : Store::Unknown;
    }

    void makePass() {
        using enum NYQPixelFormat;
        pass = {};
        attachments_ = {};
        textures_.clear();
        canBeCut_ = !dice_.oneIn(4);
        const uint64_t samples = dice_.pick({1, 1, 2, 4});
        NYQRenderPipelineDescriptor descriptor = withSamples(uint32_t(samples));
        for (uint32_t count = dice_.upTo(3); count > 0; --count) {
            // The program has no registers for the other resolve targets.
            const uint32_t index = dice_.below(samples > 1 ? 4 : kColorAttachmentCount);
            if (attachments_[index].image == 0) {
                attach(index, dice_.pick({RGBA8, sRGBA8, R8, RGBA16F}), samples);
            }
        }
        if (dice_.flip()) {
            attach(kDepthAttachment, dice_.pick({D16, D32}), samples);
        }
        if (dice_.flip()) {
            attach(kStencilAttachment, S8, samples);
        }
        for (size_t index = 0; index < kColorAttachmentCount; ++index) {
            const Ref<NYQTexture>& texture = pass.colorAttachments[index].texture;
            descriptor.colorAttachments[index].pixelFormat = texture ? texture->pixelFormat() : Invalid;
        }
        const auto formatOf = [](const auto& attachment) {
            return attachment.texture ? attachment.texture->pixelFormat() : Invalid;
        };
        descriptor.depthAttachmentPixelFormat = formatOf(pass.depthAttachment);
        descriptor.stencilAttachmentPixelFormat = formatOf(pass.stencilAttachment);
        for (Pipeline& pipeline : pipelines_) {
            const Needs& needs = dice_.pickFrom(kNeeds);
            descriptor.vertexFunction = function("Vertex", (std::string("buffers: [0], ") + needs.vertex).c_str());
            descriptor.fragmentFunction = function("Fragment", needs.fragment);
            pipeline = made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
        }
        pass.visibilityResultBuffer = results_;
        pass.visibilityResultType = dice_.upToValue(NYQVisibilityResultType::Accumulate);
    }

    void makeSteps() {
        steps_.assign(dice_.below(6), {});
        const bool draws = !dice_.oneIn(4);
        isCut_ = canBeCut_ && dice_.flip();
        for (Step& step : steps_) {
            step.draws = draws && !dice_.oneIn(4);
            step.isCut = isCut_ && dice_.flip();
            step.hasBarrier = dice_.oneIn(4);
            step.pipeline = dice_.below(pipelines_.size());
            step.depthStencilUse = dice_.below(std::size(kDepthStencilUses));
            step.result = step.draws && dice_.oneIn(3) ? dice_.between(1, 3) : 0;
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
            parts.push_back(dice_.between(parts.back(), steps_.size()));
        }
        parts.push_back(steps_.size());
        return parts;
    }

    void encodeStep(auto& encoder, uint32_t number) {
        constexpr bool kClassic =
            std::is_base_of_v<NYQRenderCommandEncoder, std::remove_reference_t<decltype(encoder)>>;
        const Step& step = steps_[number];
        if constexpr (kClassic) {
            step.isCut ? encoder.insertSplit() : void();
            step.hasBarrier
                ? encoder.memoryBarrierWithScope(NYQBarrierScopeBuffers, NYQRenderStageVertex, NYQRenderStageVertex)
                : void();
        } else {
            step.isCut ? encoder.barrierAfterEncoderStages(NYQStageFragment, NYQStageFragment, 0) : void();
            step.hasBarrier ? encoder.barrierAfterEncoderStages(NYQStageVertex, NYQStageVertex, 0) : void();
        }
        for (const FenceUse& use : step.fences) {
            if (!use.isUpdate) {
                encoder.waitForFence(fences_[use.fence].get(), use.stages);
            }
        }
        if (step.draws) {
            const auto& use = kDepthStencilUses[step.depthStencilUse];
            encoder.setDepthStencilState(device->newDepthStencilStateWithDescriptor(use.descriptor).get());
            encoder.setVisibilityResultMode(
                step.result ? NYQVisibilityResultMode::Counting : NYQVisibilityResultMode::Disabled, 8 * step.result);
            encoder.setRenderPipelineState(pipelines_[step.pipeline].get());
            if constexpr (kClassic) {
                encoder.setVertexBuffer(vertices_.get(), 16 * number, 0);
            } else {
                table_->setAddress(vertices_->gpuAddress() + 16 * number, 0);
                encoder.setArgumentTable(table_.get(), NYQRenderStageVertex);
            }
            encoder.drawPrimitives(NYQPrimitiveType::Triangle, number, 3);
        }
        for (const FenceUse& use : step.fences) {
            if (use.isUpdate) {
                encoder.updateFence(fences_[use.fence].get(), use.stages);
            }
        }
    }

    void decideStores(auto& encoder) {
        for (uint32_t index = 0; index < kAttachmentCount; ++index) {
            if (!attachments_[index].image || attachmentOf(pass, index).storeAction != Store::Unknown) {
                continue;
            }
            const Store store = attachments_[index].store;
            index < kColorAttachmentCount ? encoder.setColorStoreAction(store, index)
            : index == kDepthAttachment   ? encoder.setDepthStoreAction(store)
                                          : encoder.setStencilStoreAction(store);
        }
    }

    bool changes(uint32_t draw, uint32_t attachment) const {
        const DepthStencilUse& use = kDepthStencilUses[steps_.at(draw).depthStencilUse];
        return attachments_[attachment].image &&
               (attachment < kColorAttachmentCount ||
                (attachment == kDepthAttachment ? use.writesDepth : use.writesStencil));
    }

    const Commands& check(const std::string& name, const Commands& commands) {
        SCOPED_TRACE(name);
        sys::waitUntilIdle();
        decoder_.learnPrograms();
        checkImages(commands);
        checkFences(commands);
        checkResults(commands);
        return commands;
    }

    /// The kernel is told the same of a pass in parts as of a whole one. Only a whole one becomes a fast clear.
    static void expectSameRecord(const Commands& found, const Commands& expected) {
        if (!recordOf(expected.at(0)).tiling.isFastClear) {
            EXPECT_THAT(test::wordsOf(withoutAddresses(found.at(0))),
                        testing::ElementsAreArray(test::wordsOf(withoutAddresses(expected[0]))));
        }
    }

    void checkImages(const Commands& commands) {
        TilePlayer player(decoder_, [&](uint32_t draw, uint32_t index) { return changes(draw, index); }, dice_.flip());
        std::ranges::for_each(commands, [&](const KernelCommand& command) { player.play(command); });
        std::set<GpuAddress> named;
        const auto expect = [&](GpuAddress image, const Contents& promise, uint32_t index) {
            const auto found = player.memory().find(image);
            const Contents contents = found == player.memory().end() ? Contents() : found->second;
            EXPECT_TRUE(contents.keeps(promise))
                << "attachment " << index << " holds " << testing::PrintToString(contents) << ", not "
                << testing::PrintToString(promise);
        };
        for (uint32_t index = 0; index < kAttachmentCount; ++index) {
            const auto& [image, resolveTarget, load, store] = attachments_[index];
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
            if (commands[index].head().kind == SegmentKind::Render && !recordOf(commands[index]).tiling.isFastClear) {
                for (const RenderStep& draw : test::drawsOf(commands[index])) {
                    if (!clearsVisibility(draw)) {
                        std::fill(found.begin() + draw.as<VDM::Draw>().vertexStart, found.end(), index);
                    }
                }
            }
        }
        return found;
    }

    /// A command waits for what its steps do, unless an earlier one has, and the pass updates a fence only once the
    /// work in front of that is done. It names no other fences.
    void checkFences(const Commands& commands) const {
        const std::vector<size_t> commandOf = commandsOfSteps(commands);
        const auto names = [&](size_t command, size_t list, uint32_t fence) {
            return std::ranges::count(commands[command].fences()[list], TravikFenceIndex(*fences_[fence])) != 0;
        };
        std::set<uint16_t> named[2];
        for (size_t step = 0; step < steps_.size(); ++step) {
            for (const auto& [fence, stages, isUpdate] : steps_[step].fences) {
                const bool isFragment = stages == NYQRenderStageFragment;
                bool isDone = false;
                if (isUpdate) {
                    const KernelCommand& last = commands.back();
                    const bool drawsNothing =
                        last.head().kind == SegmentKind::Render && recordOf(last).render.common.skipRender;
                    isDone =
                        names(commands.size() - 1, 3, fence) || (drawsNothing && names(commands.size() - 1, 2, fence));
                    for (size_t command = commandOf[step]; command < commands.size() && !isFragment; ++command) {
                        isDone |= names(command, 2, fence);
                    }
                } else {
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
            if (commands[index].head().kind == SegmentKind::Render && !recordOf(commands[index]).tiling.isFastClear) {
                const std::vector<uint16_t> cleared = clearedResultsOf(commands[index]);
                for (const uint16_t twice : std::set(cleared.begin(), cleared.end())) {
                    EXPECT_TRUE(clearedBy.emplace(twice / 2, index).second) << "result " << twice / 2;
                }
            }
        }
        const std::vector<size_t> commandOf = commandsOfSteps(commands);
        std::set<uint32_t> used;
        for (size_t step = 0; step < steps_.size(); ++step) {
            if (const uint32_t result = steps_[step].result) {
                const KernelCommand& command = commands[commandOf[step]];
                EXPECT_EQ(recordOf(command).render.visibilityBuffer, results_->gpuAddress());
                EXPECT_TRUE(command.canReach(results_->gpuAddress()));
                if (pass.visibilityResultType == NYQVisibilityResultType::Reset) {
                    used.insert(result);
                    EXPECT_LE(clearedBy.emplace(result, SIZE_MAX).first->second, commandOf[step]);
                }
            }
        }
        EXPECT_EQ(clearedBy.size(), used.size());
    }

    CompilerProbe probe_;
    BlitDecoder decoder_{*device, probe_};
    test::Dice dice_{0};
    std::array<Ref<NYQFence>, kFences> fences_;
    const Ref<NYQBuffer> vertices_ = newBuffer();
    const Ref<NYQBuffer> results_ = newBuffer();
    const Ref<NYQ4ArgumentTable> table_ = device->newArgumentTableWithDescriptor({.maxBufferBindCount = 1}, nullptr);
    const Ref<NYQResidencySet> resident_ = device->newResidencySetWithDescriptor({});

    // Of the current pass.
    std::array<Attachment, kAttachmentCount> attachments_;
    std::vector<Ref<NYQTexture>> textures_;
    std::vector<Step> steps_;
    std::array<Pipeline, 2> pipelines_;
    bool canBeCut_ = true;
    bool isCut_ = false;
    uint32_t decidingPart_ = 0;
};

TEST_F(RandomPasses, HoldWhatTheyPromiseHoweverTheyAreEncoded) {
    for (const uint32_t seed : test::walkSeeds(1, 100)) {
        run(seed);
        if (HasFailure()) {
            break;
        }
    }
}

}  // namespace
}  // namespace ZQV
