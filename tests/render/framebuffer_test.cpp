/*
 * Checks how colour targets are laid out in tile memory and how a render pass becomes hardware
 * words, load and store programs, or a report of why it was refused. Tests typically fill a pass
 * descriptor with passWith and attach, turn it into a framebuffer with framebufferOf, and compare
 * its masks, registers or program arguments with literal words or with an equivalent view. Depth
 * and stencil words are read through recordOf, after finalizeStoreActions where a test depends on
 * settled store actions. Tests that watch the compiler first load the uber programs and wait until
 * idle, so that later requests belong to the pass under test. Several also stop the clock or hold
 * the compiler, because program lifetime depends on time and on which programs have arrived.
 */
#include "platform/compiler_service/probe.h"
#include "platform/system/clock.h"
#include "platform/system/recorder.h"
#include "platform/system/work_queue.h"
#include "platform/travik/control.h"
#include "platform/travik/trace.h"
#include "programs/variants/zqvs_driver_variants.h"
#include "tests/render/pass_fixture.h"

#include <nyxel/command_queue4.h>
#include <nyxel/heap.h>
#include <nyxel/pipeline_descriptor.h>
#include <nyxel/render_encoder.h>
#include <nyxel/render_encoder4.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using testing::Each;
using testing::ElementsAre;
using Format = NYQPixelFormat;
using Load = NYQLoadAction;
using Action = NYQStoreAction;
using Program = Framebuffer::PassProgram;

// Goes from targets to layout without any pass. The formats have to be in place before
// buildDrawBufferState derives the words from them. With imageblockBytes left at 0, the targets
// alone decide the size.
FramebufferCompilerConfig layoutOf(const PipelineRenderTargets& targets, uint32_t imageblockBytes = 0) {
    FramebufferCompilerConfig config;
    config.initialize(targets);
    config.buildDrawBufferState(imageblockBytes);
    return config;
}

// The cast compiles only while the state is trivially copyable and exactly 40 bytes long, so a
// change of its size breaks the build rather than the expectations. Words 0 to 7 describe the
// eight targets. The low byte of word 8 has a bit for each target in use, such as 7 for three
// targets and 5 for targets 0 and 2.
std::array<uint32_t, 10> wordsOfState(const FramebufferCompilerConfig& config) {
    return std::bit_cast<std::array<uint32_t, 10>>(config.drawBufferState);
}

TEST(TileStorage, KnownOpenAndMappedTargets) {
    constexpr Format kOpen = NYQPixelFormatUnspecialized;
    const std::array<Format, 8> formats{Format::RGBA8, Format::R16F, Format::RGB10_A2};
    // The offset of a target starts at bit 12 of its word. RGBA8 lies at 0 and R16F at 4, where it
    // ends at 6, so RGB10_A2 moves up to 8: 0x100, 0x104 and 0x108 above the low twelve bits.
    EXPECT_THAT(wordsOfState(layoutOf({.formats = formats, .rasterSampleCount = 4, .storageSampleCount = 4})),
                ElementsAre(0x100083, 0x10402C, 0x108093, 0, 0, 0, 0, 0, 0x410A07, 0));
    // One open format is enough to leave offsets undecided: R16F keeps its own low bits, 0x02C,
    // but has 0xFF where the offset would be.
    EXPECT_THAT(wordsOfState(layoutOf({.formats = {kOpen, Format::R16F}})),
                ElementsAre(0x100017, 0x1FF02C, 0, 0, 0, 0, 0, 0, 0x5FF003, 0));
    // Late binding leaves the offset open in the same way, even though the only format is known.
    EXPECT_THAT(wordsOfState(layoutOf({.formats = {Format::RGBA8}, .mode = RenderTargetMode::LateBound})),
                ElementsAre(0x1FF083, 0, 0, 0, 0, 0, 0, 0, 0x5FF001, 0));
    // The map swaps entries 0 and 2, and the words move with their offsets: RGB10_A2 still lies at
    // 8 although it now comes first. Entries of 255 give zero words, and so does entry 3, which
    // names target 5, for which no format is set.
    EXPECT_THAT(
        wordsOfState(layoutOf(
            {.formats = formats, .mode = RenderTargetMode::Indexed, .indexMap = {2, 255, 0, 5, 255, 255, 255, 255}})),
        ElementsAre(0x108093, 0, 0x100083, 0, 0, 0, 0, 0, 0x410005, 0));

    // RGB10_A2UI is held in the tile in a converted form, which the mask records as bit 1. It
    // aligns to 2 bytes instead of 4, so behind the single byte of R8 it starts at offset 2.
    const FramebufferCompilerConfig converted = layoutOf({.formats = {Format::R8, Format::RGB10_A2UI}});
    EXPECT_EQ(std::tuple(wordsOfState(converted)[1], converted.convertedFormatMask), std::tuple(0x2102089u, 2u));
    // The size of a pixel is rounded up to a multiple of 8, so 1 byte takes 8 and 20 bytes take
    // 24. It stops at 256, even if an imageblock of 300 is asked for.
    EXPECT_EQ(layoutOf({.formats = {Format::R8}}).bytesPerPixel, 8u);
    EXPECT_EQ(layoutOf({}, 20).bytesPerPixel, 24u);
    EXPECT_EQ(layoutOf({}, 300).bytesPerPixel, 256u);
    // Targets and imageblock are not added up. The larger one counts: two targets of 16 bytes
    // outweigh an imageblock of 8.
    EXPECT_EQ(layoutOf({.formats = {Format::RGBA32F, Format::RGBA32F}}, 8).bytesPerPixel, 32u);
}

TEST(TileStorage, TargetsAreAlignedAndNeverOverlap) {
    std::vector<Format> renderable;
    // Sweeps the numeric values of the pixel formats and keeps those that a draw buffer can hold,
    // so a format that becomes renderable within this range is tested without a change here.
    for (uint32_t value = 1; value <= 645; ++value) {
        if (formatForPixelFormat(Format{value}).drawBufferFormat != DrawBufferFormat::Invalid) {
            renderable.push_back(Format{value});
        }
    }
    // A fixed seed gives the same sequence on each run, so a failing combination can be repeated.
    std::minstd_rand random(1);
    for (size_t round = 0; round < 4 * renderable.size(); ++round) {
        PipelineRenderTargets targets;
        std::ranges::generate(targets.formats, [&] { return renderable[random() % renderable.size()]; });
        // Random choice alone could leave a format out. This plants each renderable format in four
        // rounds, in a slot that moves on with the round.
        targets.formats[round % 8] = renderable[round % renderable.size()];
        const FramebufferCompilerConfig config = layoutOf(targets);
        uint32_t end = 0;
        for (uint32_t index = 0; index < 8; ++index) {
            // Behind a byte a target starts at its alignment, and a byte behind it starts at its size.
            const auto secondOffset = [](Format first, Format second) -> uint32_t {
                return layoutOf({.formats = {first, second}}).drawBufferState.encoded[1].outputPartitionOffset;
            };
            const uint32_t offset = config.drawBufferState.encoded[index].outputPartitionOffset;
            // R8 can start at any byte, so the offset of an R8 that follows a target is exactly
            // that target's size. A size of 0 would let targets share bytes unnoticed, which is
            // why it is ruled out first.
            const uint32_t size = secondOffset(targets.formats[index], Format::R8);
            ASSERT_GT(size, 0u) << toUnderlying(targets.formats[index]);
            // Equality is stricter than the absence of overlap: a target has to start at the first
            // aligned byte behind its predecessor, in index order, with no further gap.
            ASSERT_EQ(offset, alignUp(end, secondOffset(Format::R8, targets.formats[index])));
            end = offset + size;
        }
        ASSERT_LE(end, config.bytesPerPixel);
    }
}

// Fixture for the tests that need a device. It adds no state of its own, only two helpers that
// read results back out of a framebuffer.
class Framebuffers : public PassTest {
protected:
    // Builds the record that would go to the kernel for one part of a pass. first and last say
    // whether this part opens and closes the pass, which decides between the pass's own load and
    // store actions and plain reloads and saves. used holds flags such as kReadsStencil for what
    // the draws touched. The record starts zeroed, so the words that tests compare hold nothing
    // but what the framebuffer wrote.
    static ZQVRenderCommandRec recordOf(const Framebuffer& framebuffer, bool first = true, bool last = true,
                                        uint16_t used = 0, DepthReadWriteWAState* workaround = nullptr) {
        ZQVRenderCommandRec record{};
        framebuffer.assignRenderRegisters(record.tiling, record.render, first, last, workaround);
        framebuffer.assignCommandFields(record, first, last, used, false);
        return record;
    }
    // The order is background main, background partial, end of tile main, end of tile partial.
    // Expectations such as true, true, false, false rely on it.
    static std::array<bool, 4> areGeneric(const Framebuffer& framebuffer) {
        return {framebuffer.getBGOProgramVariant(Program::Main).is_uber_variant,
                framebuffer.getBGOProgramVariant(Program::Partial).is_uber_variant,
                framebuffer.getEOTProgramVariant(Program::Main).is_uber,
                framebuffer.getEOTProgramVariant(Program::Partial).is_uber};
    }
};

TEST_F(Framebuffers, APassNeedsASizeAndASupportedSampleCount) {
    const auto sizeOf = [&](const NYQRenderPassDescriptor& pass) {
        // Starting from 7 by 7 shows that a refused pass has its size set to 0 and not merely left
        // alone, which would give 7007.
        std::pair<uint64_t, uint64_t> size{7, 7};
        pass.validate(*device, size.first, size.second);
        // Packs both sizes into one number: 8 by 9 becomes 8009.
        return size.first * 1000 + size.second;
    };
    NYQRenderPassDescriptor pass = passWith(3, {});
    pass.renderTargetHeight = 20;
    // Only the height was set on the pass, so the width of 100 comes from the attachment while the
    // height of 20 overrides it.
    EXPECT_EQ(sizeOf(pass), 100'020u);
    const sys::Recorder reports;
    // With neither an attachment nor a size of its own, the pass has nothing to take its size
    // from.
    EXPECT_EQ(sizeOf({.defaultRasterSampleCount = 1}), 0u);
    EXPECT_EQ(sizeOf({.renderTargetWidth = 1, .renderTargetHeight = 16385, .defaultRasterSampleCount = 1}), 0u);
    // An 8 by 9 pass is accepted with four samples, but refused with none or with eight.
    for (const auto& [samples, size] : {std::pair{0u, 0u}, {4, 8'009}, {8, 0}}) {
        EXPECT_EQ(sizeOf({.renderTargetWidth = 8, .renderTargetHeight = 9, .defaultRasterSampleCount = samples}), size);
    }
    pass.threadgroupMemoryLength = 64 * KiB + 1;
    EXPECT_EQ(sizeOf(pass), 0u);
    // One report for each refusal: no size, too tall, zero samples, eight samples, and one byte
    // more than 64 KiB of threadgroup memory.
    EXPECT_EQ(reports.failures().size(), 5u);
}

TEST_F(Framebuffers, APassMayOnlyNameImagesThatItsTexturesHave) {
    // Four planes with mipmaps, so that level 1 has only two. The cases below use this to check
    // that the number of planes is taken from the chosen level.
    NYQTextureDescriptor volume = plainTexture(Format::RGBA8, kWidth, kHeight, true);
    volume.textureType = NYQTextureType::Type3D;
    volume.depth = 4;
    volume.usage = NYQTextureUsageRenderTarget;
    NYQRenderPassDescriptor planes;
    planes.colorAttachments[0].texture = device->newTextureWithDescriptor(volume);
    const NYQRenderPassDescriptor layers = passWith(0, {Format::RGBA8, 4, 3});

    // Takes the pass by value, so that each case changes its own copy and the shared passes stay
    // as they were. The member pointer picks the one field that the case is about.
    const auto with = [](NYQRenderPassDescriptor pass, uint32_t layerCount, auto member, uint64_t value) {
        pass.renderTargetArrayLength = layerCount;
        pass.colorAttachments[0].*member = value;
        return pass;
    };
    // The resolve texture is one pixel narrower than the attachment. A pass width of 0 leaves the
    // width to the attachment, which is then too wide to resolve. A width of kWidth - 1 fits, and
    // a plain store never reaches the resolve texture.
    const auto resolvingToSmaller = [&](NYQStoreAction store, uint64_t passWidth) {
        NYQRenderPassDescriptor pass = passWith(0, {Format::RGBA8, 4}, NYQLoadAction::Clear, store);
        pass.renderTargetWidth = passWidth;
        pass.colorAttachments[0].resolveTexture =
            device->newTextureWithDescriptor(plainTexture(Format::RGBA8, kWidth - 1, kHeight));
        return pass;
    };
    using Attachment = NYQRenderPassAttachmentDescriptor;
    // The layered target has slices 0 to 2, so slice 2 is the last valid one, and three layers fit
    // only from slice 0. With two layers, slice UINT64_MAX would wrap around to 1 if the sum were
    // formed carelessly. The volume takes four layers at level 0, but only two at level 1, where
    // its depth is halved.
    const std::pair<NYQRenderPassDescriptor, bool> cases[] = {
        {resolvingToSmaller(NYQStoreAction::StoreAndMultisampleResolve, 0), false},
        {resolvingToSmaller(NYQStoreAction::StoreAndMultisampleResolve, kWidth - 1), true},
        {resolvingToSmaller(NYQStoreAction::Store, 0), true},
        {with(layers, 0, &Attachment::slice, 2), true},
        {with(layers, 0, &Attachment::slice, 3), false},
        {with(layers, 3, &Attachment::slice, 0), true},
        {with(layers, 3, &Attachment::slice, 1), false},
        {with(layers, 2, &Attachment::slice, UINT64_MAX), false},
        {with(layers, 0, &Attachment::level, 1), false},
        {with(layers, 0, &Attachment::depthPlane, 1), false},
        {with(layers, 0, &Attachment::resolveSlice, 3), false},
        {with(layers, 0, &Attachment::resolveLevel, 1), false},
        {with(planes, 4, &Attachment::depthPlane, 0), true},
        {with(planes, 4, &Attachment::depthPlane, 1), false},
        {with(planes, 4, &Attachment::level, 1), false},
        {with(planes, 2, &Attachment::level, 1), true},
    };
    const sys::Recorder reports;
    size_t refused = 0;
    for (const auto& [pass, isValid] : cases) {
        uint64_t width = 0, height = 0;
        // refused serves as label and as expected count. When a case fails, it prints how many
        // cases before it were refused, not the position of the case in the table.
        EXPECT_EQ(pass.validate(*device, width, height), isValid) << refused;
        refused += !isValid;
        EXPECT_EQ(reports.failures().size(), refused);
    }
}

TEST_F(Framebuffers, NoPassStoresIntegersOf10BitsInCompressedLevels) {
    // The target is made as RGB10_A2 and only viewed as integers, so the format of the view and
    // the compression of the texture beneath it come together.
    const auto viewOf = [&](const Target& target) {
        return newTarget(target)->newTextureViewWithPixelFormat(Format::RGB10_A2UI);
    };
    const auto compressed = viewOf({.format = Format::RGB10_A2, .compressed = true});
    // If the view lost its compression, the passes below would have nothing to be refused for, so
    // the test stops at once.
    ASSERT_TRUE(compressed->isCompressed());
    // One pass stores straight into the compressed view. The other draws into a multisampled one
    // and reaches the compressed view only as its resolve target.
    NYQRenderPassDescriptor stores, resolves;
    stores.colorAttachments[1].texture = compressed;
    resolves.colorAttachments[1].texture = viewOf({.format = Format::RGB10_A2, .samples = 4});
    resolves.colorAttachments[1].resolveTexture = compressed;
    for (const NYQRenderPassDescriptor& pass : {stores, resolves}) {
        const sys::Recorder reports;
        EXPECT_FALSE(commandBuffer->renderCommandEncoderWithDescriptor(pass));
        EXPECT_THAT(reports.failures(),
                    ElementsAre(testing::HasSubstr("pixel format RGB10_A2UI is stored uncompressed")));
    }

    resolves.colorAttachments[1].resolveTexture = nullptr;
    // An unknown store action leaves the resolve target to be named on the encoder, which is a
    // second way to reach the compressed view. The pass itself is therefore accepted.
    resolves.colorAttachments[1].storeAction = Action::Unknown;
    const auto encoder = commandBuffer->renderCommandEncoderWithDescriptor(resolves);
    // Installed only after the encoder exists, so the single failure counted must come from
    // setColorResolveTexture.
    const sys::Recorder reports;
    encoder->setColorResolveTexture(*compressed, 0, 0, 0, 1);
    EXPECT_EQ(reports.failures().size(), 1);
    encoder->endEncoding();
}

TEST_F(Framebuffers, NoPassTakesAFormatThatDoesNotSuitTheAttachment) {
    // A block-compressed colour, a depth format as colour, a colour format as depth, and D32 as
    // stencil, which it has no bits for. The role has to appear in the report, since the same
    // format can suit another attachment.
    const std::tuple<uint32_t, Format, std::string> cases[] = {{2, Format::BC7_RGBA_UNORM, "color"},
                                                               {0, Format::D32, "color"},
                                                               {kDepthAttachment, Format::RGBA8, "depth"},
                                                               {kStencilAttachment, Format::D32, "stencil"}};
    for (const auto& [index, format, role] : cases) {
        const sys::Recorder reports;
        EXPECT_FALSE(commandBuffer->renderCommandEncoderWithDescriptor(passWith(index, {format})));
        EXPECT_THAT(reports.failures(), ElementsAre(testing::HasSubstr("as a " + role + " attachment")));
    }
}

TEST_F(Framebuffers, AReportSaysWhichTextureItMeans) {
    const Ref<NYQTexture> depth = newTarget({Format::D32}), view = depth->newTextureViewWithPixelFormat(Format::D32);
    // Provokes two reports for one texture: first for its depth format, then for a level it does
    // not have. The second pass still has the wrong format but reports only the level, so levels
    // are checked before formats.
    const auto expectReport = [&](const Ref<NYQTexture>& texture, const std::string& name) {
        const sys::Recorder reports;
        NYQRenderPassDescriptor pass;
        pass.colorAttachments[0].texture = texture;
        EXPECT_FALSE(commandBuffer->renderCommandEncoderWithDescriptor(pass));
        pass.colorAttachments[0].level = 1;
        EXPECT_FALSE(commandBuffer->renderCommandEncoderWithDescriptor(pass));
        EXPECT_THAT(reports.failures(),
                    ElementsAre("A render pass cannot use " + name + " as a color attachment: it has pixel format D32",
                                testing::StartsWith("A render pass cannot use " + name + ": it lacks level 1")));
    };
    // The cases build on each other through the labels set in between. A texture without a label
    // is described by its size and format. A view without one borrows the label of its parent,
    // until it gets its own.
    expectReport(depth, sys::format("an unlabelled texture of %u x %u D32 pixels", kWidth, kHeight));
    depth->setLabel("shadows");
    expectReport(depth, "texture \"shadows\"");
    expectReport(view, "a view of texture \"shadows\"");
    view->setLabel("far shadows");
    expectReport(view, "texture \"far shadows\"");
}

TEST_F(Framebuffers, APassAndAPipelineAgreeOnTheLayout) {
    // Entry 1 stays empty in the formats and is not attached below, so both sides must keep the
    // hole and not move later targets forward.
    const std::array<Format, 8> formats{Format::sBGRA8, {}, Format::R16F, Format::RGB10_A2UI, Format::RGBA32F};
    NYQRenderPassDescriptor pass;
    for (const uint32_t index : {0, 2, 3, 4}) {
        attach(pass, index, {formats[index], 2});
    }
    // A pipeline knows only formats and sample counts, while a pass starts from its textures.
    // Shaders write where the pipeline's layout says and store programs read where the pass's
    // layout says, so any difference would mix up the colours.
    EXPECT_EQ(framebufferOf(pass)->drawBufferState,
              layoutOf({.formats = formats, .rasterSampleCount = 2, .storageSampleCount = 2}).drawBufferState);
}

TEST_F(Framebuffers, LoadAndStoreProgramsAreCompiledForTheSameLayout) {
    NYQRenderPassDescriptor pass = passWith(0, {Format::sBGRA8, 4}, Load::Clear, Action::MultisampleResolve);
    attach(pass, 1, {Format::RGBA16F, 4}, Load::Load, Action::MultisampleResolve);
    // Eight words for the targets, eight for their resolve targets, and one for the state as a
    // whole. The second target starts at offset 4, right behind the four bytes of sBGRA8.
    // Resolving reads the same tile bytes as storing, so words 8 and 9 repeat words 0 and 1.
    std::array<uint32_t, 17> expected{0x00100183, 0x0010408C};
    expected[8] = expected[0], expected[9] = expected[1];  // Their resolve targets
    expected[16] = 0x00410A03;
    const auto framebuffer = framebufferOf(pass);
    EXPECT_EQ(framebuffer->endOfTileArguments(Framebuffer::PassProgram::Main).storeState.words, expected);
    EXPECT_EQ(framebuffer->drawBufferState.state.word(), expected[16]);
}

TEST_F(Framebuffers, TileSizesAndSamplePositions) {
    struct Case {
        uint32_t samples, bytesPerPixel;
        std::array<uint64_t, 5> expected;  // Width, height, tiles in flight, multisample bytes, tile word.
    };
    // A tile's bytes are width by height by samples by bytes per pixel, with 132 rounded up to
    // 136. The tiles in flight are how often that fits into 256 KiB: 32 x 16 x 4 x 16 is 32 KiB
    // and gives 8, while 16 x 16 x 8 x 136 is 278528 and gives 0. With more than one sample, the
    // multisample bytes match width x height x bytes x samples² / 16, such as 256 x 136 = 34816
    // for four samples.
    const Case cases[] = {
        {1, 8, {32, 32, 32, 0, 0x4}},          {2, 8, {32, 32, 16, 2048, 0x20008}},
        {4, 16, {32, 16, 8, 8192, 0x40010}},   {4, 132, {16, 16, 1, 34816, 0xA0004}},
        {2, 132, {32, 16, 1, 17408, 0x50004}}, {8, 132, {16, 16, 0, 139264, 8}},
        {1, 128, {32, 32, 2, 0, 0}},
    };
    for (const Case& c : cases) {
        // The width of 64 that is asked for is only a request: it comes out as 32, or as 16 when a
        // pixel needs much memory.
        const auto f = framebufferOf(NYQRenderPassDescriptor{
            .defaultRasterSampleCount = c.samples, .tileWidth = 64, .imageblockSampleLength = c.bytesPerPixel});
        EXPECT_EQ(
            (std::array<uint64_t, 5>{f->tileWidth, f->tileHeight, f->tilesInFlight, f->msaaTileBytes, f->tileWord()}),
            c.expected);
    }

    // The low part of the tile word counts units of 2 KiB. This tile holds 16 x 16 x 2 x 8 bytes,
    // which is 4 KiB and gives 2. The 6 KiB of threadgroup memory then add three more units, which
    // gives 5.
    NYQRenderPassDescriptor pass{.defaultRasterSampleCount = 2, .tileWidth = 16, .tileHeight = 16};
    EXPECT_EQ(framebufferOf(pass)->tileWord(), 0x10002u);
    pass.threadgroupMemoryLength = 6 * KiB;
    EXPECT_EQ(framebufferOf(pass)->tileWord(), 0x10005u);
    // Reads the positions as x and y pairs, two words for each sample. The words behind the last
    // sample have to be zero, so positions from a higher sample count cannot linger unnoticed.
    const auto positions = [&] {
        const auto words = loadUnaligned<std::array<uint32_t, 16>>(&framebufferOf(pass)->samplePositions);
        const auto* end = words.data() + 2 * pass.defaultRasterSampleCount;
        EXPECT_TRUE(std::all_of(end, words.data() + words.size(), std::logical_not()));
        return std::vector(words.data(), end);
    };
    using Positions = std::vector<uint32_t>;
    // Positions are in sixteenths of a pixel, so 8, 8 is the centre. The row for two samples has
    // to come last, because the custom positions below reuse the sample count that the loop leaves
    // in the pass.
    const std::tuple<uint32_t, Positions, Positions> defaults[] = {
        {1, {8, 8}, {8, 8}},
        {4, {6, 2, 14, 6, 2, 10, 10, 14}, {6, 2, 10, 14, 2, 10, 14, 6}},
        {8,
         {9, 5, 7, 11, 13, 9, 5, 3, 3, 13, 1, 7, 11, 15, 15, 1},
         {6, 2, 14, 6, 2, 10, 10, 14, 12, 1, 4, 5, 13, 12, 5, 13}},
        {2, {12, 12, 4, 4}, {4, 5, 12, 11}},
    };
    for (const auto& [samples, usual, native] : defaults) {
        pass.defaultRasterSampleCount = samples;
        pass.compatibilityMode = false;
        EXPECT_EQ(positions(), usual);
        pass.compatibilityMode = true;
        EXPECT_EQ(positions(), native);
    }
    // Positions are rounded to the nearest sixteenth: 0.03 is 0.48 sixteenths and becomes 0, 0.04
    // is 0.64 and becomes 1, and 0.97 is 15.52 and becomes 16. The third position lies beyond the
    // count of 2 and must not show up.
    pass.samplePositions = {{{0.03f, 0.04f}, {0.5f, 0.97f}, {0.5f, 0.5f}}};
    pass.samplePositionCount = 2;
    EXPECT_EQ(positions(), (Positions{0, 1, 8, 16}));
}

TEST_F(Framebuffers, TilesFindTheirPlacesInARateMapByTheirSize) {
    NYQRenderPassDescriptor pass = passWith(0, {});
    pass.rasterizationRateMap =
        device->newRasterizationRateMapWithDescriptor({.screenSize = {kWidth, kHeight}, .layers = {{{1}, {1}}}});
    // The map's own tiles have 32 pixels. Half of one may begin in its middle, which only the larger tables know.
    const std::tuple<uint64_t, uint64_t, uint64_t, uint64_t> cases[] = {
        {32, 32, 18432, 22528}, {32, 16, 18432, 16384}, {16, 16, 12288, 16384}};
    for (const auto& [width, height, across, down] : cases) {
        pass.tileWidth = width;
        pass.tileHeight = height;
        const ZQVTACommandRec tiling = recordOf(*framebufferOf(pass)).tiling;
        // Both distances are taken from the first rate table. The vertical tables thus lie 4096
        // bytes behind the horizontal ones for the same tile size: 22528 against 18432 for 32
        // pixels, 16384 against 12288 for 16. Width and height choose their tables separately, as
        // the 32 by 16 tile shows.
        EXPECT_EQ(tiling.rateTileTables[0] - tiling.rateTables[0], across);
        EXPECT_EQ(tiling.rateTileTables[1] - tiling.rateTables[0], down);
    }
}

TEST_F(Framebuffers, TargetsThatOverflowTheTileSpillAndAreStoredInSoftware) {
    TextureFormat wide = formatForPixelFormat(Format::RGBA32F);
    wide.componentCount = 12;  // No real format is large enough.
    NYQRenderPassDescriptor pass;
    for (uint32_t index = 0; index < 8; ++index) {
        attach(pass, index, {});
    }
    FramebufferDriverConfig config(pass, 0);
    // The config keeps pointers to this one format, so wide must outlive its use. The draw buffer
    // state has to be built again afterwards, since it was derived from the formats of the
    // attached textures.
    config.compilerConfig.colorFormats.fill(&wide);
    config.compilerConfig.modeFlag = true;
    config.compilerConfig.buildDrawBufferState();
    EXPECT_EQ(wordsOfState(config.compilerConfig)[8], 0x7000FFu);

    const auto framebuffer = framebufferOf(config);
    // Twelve components of 4 bytes make 48 bytes for each target. Five of them end at 240, and a
    // sixth would end at 288, beyond the 256 bytes a pixel may have. Targets 5 to 7 therefore move
    // to the spill buffer, where their offsets start again at 0.
    EXPECT_THAT(std::span(framebuffer->endOfTileArguments(Program::Main).pixelOffsets.data(), 8),
                ElementsAre(0, 48, 96, 144, 192, 0, 48, 96));
    const RenderTargetSpillArguments spill = framebuffer->backgroundDriverArguments().spill;
    // Three spilled targets take 144 bytes for each pixel, and a tile of 32 by 32 has 1024 pixels.
    // What stays in the tile fills all 256 bytes of a pixel, so only one tile is in flight.
    EXPECT_EQ(std::tuple(spill.bytesPerTile, spill.tilesInFlight, spill.bytesPerPixel), std::tuple(144 * 1024, 1, 256));
    EXPECT_EQ(spill.address, core.renderTargetSpillBuffer.getBufferInfo(8 * 144 * 1024 + 16)->gpuAddress());
    EXPECT_TRUE(framebuffer->neededSoftwareEndOfTile());
}

/// The masks that hold an attachment: cleared, loaded, stored, resolved, discarded, undecided.
std::string lettersOf(const AttachmentMasks& masks, uint32_t index) {
    // Letters come in the fixed order C, L, S, R, D, U, whichever masks are set, so the strings in
    // the table of cases have to keep to it.
    std::string letters;
    for (const auto& [mask, letter] : {std::pair{masks.clearMask, 'C'},
                                       {masks.loadMask, 'L'},
                                       {masks.storeMask, 'S'},
                                       {masks.resolveStoreMask, 'R'},
                                       {masks.dontCareStoreMask, 'D'},
                                       {masks.undecided(), 'U'}}) {
        // Appends the letter once if the bit is set and zero times if it is not.
        letters.append(testBit(mask, index), letter);
    }
    return letters;
}

// One attachment followed through its life: made with load and store, then given the action late
// through setStoreAction. before and after are the letters of lettersOf around that call, ahead of
// finalizeStoreActions.
struct ActionCase {
    uint32_t patchMode;
    bool memoryless;
    Load load;
    Action store, late;
    const char *before, *after;
};

// A late action counts only while the attachment is undecided, so a settled store or resolve stays
// as it was. Discarding late takes effect only for memoryless targets, and others remain
// undecided. Mode 1 turns unspecific loads into real ones and leaves discards undecided, except
// for memoryless targets. Mode 8 ends the undecided state with a store where the late action is to
// discard, and mode 16 adds a store to a plain resolve.
const ActionCase kActionCases[] = {
    {0, false, Load::Clear, Action::Store, Action::DontCare, "CS", "CS"},
    {0, false, Load::Load, Action::MultisampleResolve, Action::Store, "LR", "LR"},
    {0, false, Load::DontCare, Action::DontCare, Action::Store, "D", "D"},
    {0, false, Load::Load, Action::Unknown, Action::Store, "LU", "LS"},
    {0, false, Load::Load, Action::Unknown, Action::MultisampleResolve, "LU", "LR"},
    {0, false, Load::Clear, Action::Unknown, Action::StoreAndMultisampleResolve, "CU", "CSR"},
    {0, false, Load::Clear, Action::Unknown, Action::DontCare, "CU", "CU"},
    {0, true, Load::Clear, Action::Unknown, Action::DontCare, "CU", "CD"},
    {1, false, Load::DontCare, Action::DontCare, Action::DontCare, "LU", "LU"},
    {1, false, Load::Clear, Action::DontCare, Action::Store, "CU", "CS"},
    {1, true, Load::DontCare, Action::DontCare, Action::Store, "D", "D"},
    {8, false, Load::DontCare, Action::DontCare, Action::DontCare, "U", "S"},
    {8, true, Load::Clear, Action::Unknown, Action::DontCare, "CU", "CD"},
    {16, false, Load::Clear, Action::MultisampleResolve, Action::DontCare, "CSR", "CSR"},
};

// A free function because each mode needs a PassTest whose device was made with that option. It
// runs only the rows written for the given mode.
void checkActionCases(PassTest& test, uint32_t patchMode) {
    const sys::Recorder log;  // Of actions that come too late.
    for (const ActionCase& c : kActionCases) {
        // A colour, the depth and the stencil attachment go through the same rows, so the rule for
        // actions cannot drift apart between them.
        for (const auto& [index, format] : {std::pair{2u, Format::RGBA8}, {8, Format::D32}, {9, Format::S8}}) {
            if (c.patchMode != patchMode) {
                continue;
            }
            SCOPED_TRACE(testing::Message() << "case " << &c - kActionCases << ", attachment " << index);
            const auto pass =
                test.passWith(index, {.format = format, .samples = 4, .memoryless = c.memoryless}, c.load, c.store);
            const auto framebuffer = test.framebufferOf(pass);
            EXPECT_EQ(lettersOf(framebuffer->masks(), index), c.before);
            framebuffer->setStoreAction(index, c.late);
            EXPECT_EQ(lettersOf(framebuffer->masks(), index), c.after);

            framebuffer->finalizeStoreActions();
            const AttachmentMasks& masks = framebuffer->masks();
            // Colours are stored by a program whose mask has stores in the low byte and resolves
            // in the next. With attachment 2 stored and resolved, that is 4 | 4 << 8 = 0x404. A
            // partial render stores the colour whatever its action says, hence the constant 4,
            // because rendering goes on from it afterwards.
            if (index < kColorAttachmentCount) {
                EXPECT_EQ(framebuffer->endOfTileArguments(Program::Main).hardwareStoreMask,
                          masks.mayStore() | masks.mayResolve() << 8);
                EXPECT_EQ(framebuffer->endOfTileArguments(Program::Partial).hardwareStoreMask, 4u);
            } else {
                // Depth and stencil have no such program to choose late, so finalizing has to
                // settle them. A separate resolve is needed exactly when one attachment is both
                // stored and resolved.
                EXPECT_EQ(masks.undecided(), 0u);
                EXPECT_EQ(framebuffer->needsSeparateResolve(), (masks.storeMask & masks.resolveStoreMask) != 0);
            }
        }
    }
}

TEST(StoreActions, AllAttachmentsFollowOneRule) {
    // These have to be the modes that appear in kActionCases. A row with another mode would be
    // skipped without a word.
    for (const uint32_t mode : {0, 1, 8, 16}) {
        runWithOptions<PassTest>(DeviceOptions::kLoadStorePatchMode(mode),
                                 [&](PassTest& test) { checkActionCases(test, mode); });
    }
}

TEST_F(Framebuffers, AttachmentWordsLieWhereTheKernelReadsThem) {
    // The attachments differ in their actions, so that each mask checked below has a value of its
    // own. Depth starts at slice 1, which lets an address that ignores the slice stand out.
    NYQRenderPassDescriptor pass = passWith(kDepthAttachment, {Format::D16, 4, 3, true});
    pass.depthAttachment.clearDepth = 3;
    pass.depthAttachment.slice = 1;
    attach(pass, kStencilAttachment, {Format::S8, 4}, Load::Load);
    pass.stencilAttachment.clearStencil = 7;
    attach(pass, 0, {.samples = 4});
    attach(pass, 1, {.samples = 4}, Load::Load, Action::MultisampleResolve);
    attach(pass, 3, {.samples = 4}, Load::DontCare, Action::DontCare);
    attach(pass, 6, {.samples = 4}, Load::Clear, Action::StoreAndMultisampleResolve);
    const Texture& depth = impl(pass.depthAttachment.texture);
    const auto framebuffer = framebufferOf(pass);
    // The masks and store words in the record are read as settled values, so the store actions are
    // finalized first.
    framebuffer->finalizeStoreActions();

    // The offsets below are fixed places in a record of 2512 bytes. The cast refuses to compile if
    // the size changes, but a field that moves within the same size shows up only in the values.
    const auto bytes = std::bit_cast<std::array<uint8_t, 2512>>(recordOf(*framebuffer));
    const auto word = [&](size_t offset) { return loadUnaligned<uint64_t>(&bytes[offset]); };
    // The clear depth of 3 is clamped to 1, which D16 stores as 65535. The stencil clear value 7
    // is in the low byte of the upper half.
    EXPECT_EQ(word(1592), uint64_t{0x307} << 32 | 65535);
    EXPECT_THAT((std::array{bytes[1614], bytes[1620], bytes[1611], bytes[2008], bytes[2080]}),
                ElementsAre(1, 2, 0, 1, 1));
    EXPECT_EQ(word(968), bit(26) | bit(19) | bit(6) | bit(2));
    // Width and height are stored less one, the width in the low bits and the height from bit 15:
    // 100 by 50 pixels give 99 and 49.
    EXPECT_EQ(word(992), 49u << 15 | 99);
    EXPECT_THAT((std::array{word(1000), word(1040), word(1960)}), Each(depth.getGPUVirtualAddress(1)));
    EXPECT_THAT((std::array{word(1024), word(1064), word(1992)}), Each(depth.getMetadataGPUAddress(1)));
    // Layer strides are kept as a number of units less one, from bit 14 up: 0xC000 is 3 << 14 and
    // means four units, and 0x1C000 below is 7 << 14 and means eight.
    EXPECT_THAT((std::array{word(1016), word(1056)}), Each(0xC001));   // Four units of 16 KiB for each layer.
    EXPECT_THAT((std::array{word(1032), word(1072)}), Each(0x1C000));  // Eight units of 128 bytes.
    EXPECT_EQ(word(1080), 0u) << "no draw has used the stencil that would be loaded";
    // Five masks of ten bits, the lowest first, with depth at bit 8 and stencil at bit 9. 0x141
    // clears 0, 6 and depth, 0x202 loads 1 and stencil, 0x341 stores 0, 6, depth and stencil,
    // 0x008 discards 3, and 0x042 resolves 1 and 6.
    EXPECT_EQ(word(1640), 0x420234180941u);  // Cleared, loaded, stored, discarded and resolved attachments.

    // Keeps the load and store bits of the control word: bit 0 loads stencil, bit 1 loads depth,
    // bit 4 stores stencil and bit 5 stores depth.
    const auto transfers = [&](bool first, bool last, uint16_t used) {
        return recordOf(*framebuffer, first, last, used).render.common.depthStencil.control >> 14 & 0x33;
    };
    // At the start, depth is cleared and only stencil is loaded, and both are stored because the
    // stencil was written. A later part has to load both again, and a stencil that was only read
    // need not be stored.
    EXPECT_EQ(transfers(true, false, kReadsStencil | kWritesStencil), 0x31u);
    EXPECT_EQ(transfers(false, true, kReadsStencil), 0x23u);
    // From then on the stencil counts as cleared, so even the first part of the pass no longer
    // loads it.
    framebuffer->setCleared(kStencilAttachment);
    EXPECT_EQ(transfers(true, true, kReadsStencil | kWritesStencil), 0x30u);
}

TEST_F(Framebuffers, SparseAttachmentsNameTheirFirstLevelAndTheirPages) {
    const auto heap = device->newHeapWithDescriptor(
        {MiB, NYQHeapType::Sparse, NYQResourceStorageModePrivate, NYQSparsePageSize::Size64K});
    NYQRenderPassDescriptor pass;
    for (const auto& [index, format] : {std::pair{0u, Format::RGBA8}, {8, Format::D16}, {9, Format::S8}}) {
        NYQTextureDescriptor descriptor = plainTexture(format, 1024, 512, true);
        descriptor.usage = NYQTextureUsageRenderTarget;
        descriptor.resourceOptions = NYQResourceStorageModePrivate;
        // The default value 1 shows up in the words as 65535 for D16, and as 1 above bit 32 for
        // the stencil.
        descriptor.sparseSurfaceDefaultValue = 1;
        attachmentOf(pass, index) = {.texture = heap->newTextureWithDescriptor(descriptor),
                                     .level = 1,
                                     .loadAction = Load::Load,
                                     .storeAction = Action::Store};
    }
    const auto framebuffer = framebufferOf(pass);
    // Switching off the depth store overrides the attachment's store action, so the control word
    // below has load bits but neither store bit, 18 or 19.
    framebuffer->updateDepthStoreEnable(false);
    const Texture& depth = impl(pass.depthAttachment.texture);

    const DepthStencilWords words = recordOf(*framebuffer, true, true, kReadsDepth).render.common.depthStencil;
    EXPECT_EQ(words.control, bit(26) | bit(15) | bit(14) | 0xAB);
    EXPECT_EQ(words.sparseControl, 0x09097979u);
    EXPECT_EQ(words.sparseDefaults, bit(32) | 65535);
    // A sparse attachment is named by the start of its texture plus the offset of the level. An
    // ordinary one is named by the address of its slice.
    EXPECT_EQ(words.aspects[0].load.address, depth.gpuAddress());
    EXPECT_EQ(words.aspects[0].load.levelOffset, depth.getLevelOffset(1));
    EXPECT_EQ(words.aspects[1].load.address, impl(pass.stencilAttachment.texture).gpuAddress());
    // A part that does not open the pass differs from the first by one bit in each of the two low
    // bytes, 0x39 instead of 0x79.
    EXPECT_EQ(recordOf(*framebuffer, false).render.common.depthStencil.sparseControl, 0x09093939u);

    const EndOfTileDriverArgumentTable table = framebuffer->endOfTileArguments(Program::Main);
    EXPECT_EQ(std::pair(table.baseAddresses[0], table.levelsAndSlices[0]),
              std::pair(impl(pass.colorAttachments[0].texture).gpuAddress(), 1u));
}

TEST_F(Framebuffers, ATargetIsDescribedAsAPlainViewOfItsImages) {
    using enum NYQTextureType;
    // One way to attach a texture, with the type of the plain view that should give the same
    // words. Several layers of a cube are seen as an array, a single face as a 2D texture.
    struct Case {
        NYQTextureType type;
        uint32_t level, slice, layers;
        NYQTextureType viewType = Type2D;
        Format format = Format::RGBA8;
        bool compressed = false;
    };
    // The ranges reach into and up to the end of the textures. The cube array holds two cubes, so
    // slice 5 with seven layers crosses from one cube into the next and ends at the last face, 11.
    const Case cases[] = {
        {Type2D, 0, 0, 1},
        {Type2D, 1, 0, 1},
        {Type2D, 3, 0, 1, Type2D, Format::RGBA16F, true},
        {Type2D, 1, 0, 1, Type2D, Format::A8},
        {Type2D, 0, 0, 1, Type2D, Format::sRGBA8},
        {Type2DArray, 2, 3, 1},
        {Type2DArray, 1, 1, 4, Type2DArray, Format::RGBA8, true},
        {Cube, 0, 3, 1},
        {Cube, 1, 0, 6, Type2DArray},
        {CubeArray, 2, 8, 1},
        {CubeArray, 1, 5, 7, Type2DArray},
        {Type3D, 0, 5, 1},
        {Type3D, 2, 1, 1},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        NYQTextureDescriptor descriptor = plainTexture(c.format, 256, 256, true);
        descriptor.textureType = c.type;
        descriptor.depth = c.type == Type3D ? 8 : 1;
        descriptor.arrayLength = c.type == Type2DArray ? 5 : c.type == CubeArray ? 2 : 1;
        descriptor.usage = NYQTextureUsageRenderTarget;
        descriptor.allowGPUOptimizedContents = c.compressed;
        const Ref<NYQTexture> texture = device->newTextureWithDescriptor(descriptor);
        NYQRenderPassDescriptor pass{.renderTargetArrayLength = c.layers};
        (c.type == Type3D ? pass.colorAttachments[1].depthPlane : pass.colorAttachments[1].slice) = c.slice;
        pass.colorAttachments[1].texture = texture;
        pass.colorAttachments[1].level = c.level;

        // A volume has no plain views, but its planes lie like the slices of an array.
        const bool isVolume = c.type == Type3D;
        if (isVolume) {
            descriptor.textureType = Type2DArray;
            // Swaps depth for array length, so the eight planes become eight slices and the array
            // has a depth of 1.
            descriptor.arrayLength = std::exchange(descriptor.depth, 1);
        }
        const Ref<NYQTexture> parent = isVolume ? device->newTextureWithDescriptor(descriptor) : texture;
        const auto view =
            parent->newTextureViewWithPixelFormat(c.format, c.viewType, {c.level, 1}, {c.slice, c.layers});
        TextureSlotContents expected = wordsOf(view);
        // For a volume the view belongs to another texture with its own memory, so its address has
        // to be replaced by that of the real plane. For other types this writes the address of the
        // same slice.
        const GpuAddress address =
            impl(texture).getGPUVirtualAddress(isVolume ? 0 : c.slice, 0, isVolume ? c.slice : 0);
        for (TextureWords* words : {&expected.read, &expected.write}) {
            SurfaceWords::kAddress.set((*words)[1], address >> SurfaceWords::kAddressShift);
        }
        const auto framebuffer = framebufferOf(pass);
        EXPECT_EQ(framebuffer->backgroundArguments().textures[1], expected.read);

        TextureWords stored = framebuffer->endOfTileArguments(Program::Main).backEndStates[1];
        // What is resolved goes to the same place, but a tile holds encoded colours, and their mean is a plain one.
        NYQRenderPassDescriptor resolving{.renderTargetArrayLength = c.layers};
        const auto& drawn = pass.colorAttachments[1];
        attachmentOf(resolving, 1) = {.texture = newTarget({c.format, 4, c.layers}),
                                      .resolveTexture = drawn.texture,
                                      .resolveLevel = drawn.level,
                                      .resolveSlice = drawn.slice,
                                      .resolveDepthPlane = drawn.depthPlane};
        using PBEStateEncoderGen9::StateFields;
        EXPECT_EQ(StateFields::kTransfer.get(stored[1]), 0u);
        // The transfer function is the one difference allowed between storing and resolving: a
        // direct store has 0 and a resolve has what the plain view has. With this field aligned,
        // the resolve state for target 1, which lies behind the eight stores, must match word for
        // word.
        StateFields::kTransfer.set(stored[1], StateFields::kTransfer.get(expected.write[1]));
        EXPECT_EQ(framebufferOf(resolving)->endOfTileArguments(Program::Main).backEndStates[kColorAttachmentCount + 1],
                  stored);

        // A store knows volumes, and how the slices lie that it does not reach. Its alpha comes as red.
        StateFields::kLargeLayers.set(stored[1], StateFields::kLargeLayers.get(expected.write[1]));
        if (isVolume) {
            SurfaceWords::kKind.set(expected.write[0], SurfaceKind::Volume);
            // The field counts the planes behind the chosen one: with a depth of 8, plane 5 gives
            // 2. The depth is that of level 0, also when a smaller level is attached.
            StateFields::kStrideOrDepth.set(expected.write[1], 8 - c.slice - 1);
        }
        StateFields::kSwizzle.set(expected.write[0],
                                  c.format == Format::A8 ? 0 : StateFields::kSwizzle.get(expected.write[0]));
        EXPECT_EQ(stored, expected.write);
    }
}

TEST_F(Framebuffers, RotationFlipAndDitheringReachTheStoreProgram) {
    using enum NYQTextureRotation;
    // A transform is two rows, each with factors for x and y and an offset: the flip gives y' =
    // kHeight - y. Turning by 180 degrees and flipping cancel out in y, which leaves only x
    // mirrored. Bits 54 and 55 hold the rotation and ignore the flip. Bit 52 is dithering, which
    // is on for every pass but shows only for RGB565.
    const std::tuple<NYQTextureRotation, bool, Format, AttachmentTransform, uint64_t> cases[] = {
        {None, false, Format::RGBA8, {1, 0, 0, 0, 1, 0}, 0},
        {None, true, Format::RGB565, {1, 0, 0, 0, -1, kHeight}, bit(52)},
        {Rotate90, false, Format::RGBA8, {0, -1, kHeight, 1, 0, 0}, bit(54)},
        {Rotate180, true, Format::RGBA8, {-1, 0, kWidth, 0, 1, 0}, bit(55)},
        {Rotate270, false, Format::RGBA8, {0, 1, 0, -1, 0, kWidth}, bit(54) | bit(55)},
    };
    for (const auto& [rotation, flips, format, transform, bits] : cases) {
        NYQTextureDescriptor descriptor = plainTexture(format, kWidth, kHeight);
        descriptor.rotation = rotation;
        NYQRenderPassDescriptor pass{.ditherEnabled = true};
        pass.colorAttachments[1].texture = device->newTextureWithDescriptor(descriptor);
        pass.colorAttachments[1].yInvert = flips;
        const EndOfTileDriverArgumentTable table = framebufferOf(pass)->endOfTileArguments(Program::Main);
        EXPECT_EQ(table.transforms[1], transform);
        // Masks bits 52 to 55, so the rest of the word may differ between the formats.
        EXPECT_EQ(table.backEndStates[1][0] & uint64_t{15} << 52, bits);
    }
}

TEST_F(Framebuffers, TheTraceShowsLookupsAndActions) {
    NYQRenderPassDescriptor pass = passWith(1, {Format::RGB10_A2UI});
    attach(pass, 2, {}, Load::Load, Action::DontCare);
    attach(pass, kStencilAttachment, {Format::S8}, Load::Load);
    // Gets the programs compiled ahead, so that the traced pass below finds them and its events do
    // not depend on when the compiler finishes.
    framebufferOf(pass);
    sys::waitUntilIdle();

    std::vector<std::array<uint64_t, 3>> events;
    travikControl().onTraceEvent = [&](const TravikTraceEvent& event) {
        events.push_back({event.code, event.words[2], event.words[3]});
    };
    // Tracing is a switch for the whole process, so it is on only around the calls under test and
    // is reset before the events are compared.
    globalGPUCommPage.traceWord = 1;
    framebufferOf(pass)->traceFramebufferEvents(1, 2);
    globalGPUCommPage.traceWord = 0;
    // The order of the events counts as well. Attachment 1 appears as bit value 2 and attachment 2
    // as 4.
    EXPECT_EQ(events, (decltype(events){{548}, {549}, {550}, {551}, {323, 4, 2}, {324, 12}, {322, 2}}));
}

TEST_F(Framebuffers, UndecidedDepthIsResolvedOnlyIfItHasATarget) {
    for (const uint32_t samples : {1, 4}) {
        const auto pass = passWith(kDepthAttachment, {Format::D32, samples}, Load::Clear, Action::Unknown);
        const auto framebuffer = framebufferOf(pass);
        framebuffer->finalizeStoreActions();
        // Finalizing turns an undecided depth into both a store and a resolve, even with one
        // sample. Whether a resolve takes place is decided only in the record, where a single
        // sample gives none.
        EXPECT_EQ(lettersOf(framebuffer->masks(), kDepthAttachment), "CSR");
        EXPECT_EQ(recordOf(*framebuffer).render.needsResolve, samples > 1);
    }
}

TEST_F(Framebuffers, DepthIsResolvedInThePassUnlessItIsAlsoStored) {
    // Resolving alone fits into the pass. If the samples have to be kept too, the one store
    // address is taken by them, and a second set of registers does the resolve.
    for (const Action action : {Action::MultisampleResolve, Action::StoreAndMultisampleResolve}) {
        NYQRenderPassDescriptor pass = passWith(kDepthAttachment, {Format::D32, 4}, Load::Load, action);
        pass.depthAttachment.depthResolveFilter = NYQMultisampleDepthResolveFilter::Max;
        attach(pass, kStencilAttachment, {Format::S8, 4}, Load::Load, action);
        pass.stencilAttachment.stencilResolveFilter = NYQMultisampleStencilResolveFilter::DepthResolvedSample;
        const auto framebuffer = framebufferOf(pass);
        framebuffer->finalizeStoreActions();
        ZQV3DCommandCommonRec record = recordOf(*framebuffer).render.common;
        if (action == Action::StoreAndMultisampleResolve) {
            EXPECT_EQ(record.depthStencil.aspects[0].store.address, impl(pass.depthAttachment.texture).gpuAddress());
            // Rewrites the copied record for the extra step: it loads the samples that the pass
            // has stored and sends them to the resolve texture. After that, the same expectations
            // hold for both actions.
            framebuffer->assignResolveRenderRegisters(record);
        }
        EXPECT_EQ(record.depthStencil.control,
                  uint64_t{3} << 58 | uint64_t{2} << 56 | bit(19) | bit(18) | bit(15) | bit(14));
        EXPECT_EQ(record.depthStencil.aspects[0].load.address, impl(pass.depthAttachment.texture).gpuAddress());
        EXPECT_EQ(record.depthStencil.aspects[0].store.address, impl(pass.depthAttachment.resolveTexture).gpuAddress());
    }
}

TEST_F(Framebuffers, ABounceBufferTakesTheStoreAndThenTheLoad) {
    const auto pass = passWith(kDepthAttachment, {.format = Format::D32, .compressed = true});
    const Texture& depth = impl(pass.depthAttachment.texture);
    const auto framebuffer = framebufferOf(pass);
    DepthReadWriteWAState state{core.depthBounceBuffer.getBufferInfo(framebuffer->getDepthRWBounceBufferSize()),
                                DepthReadWriteWAState::InUse};
    const GpuAddress bounce = state.buffer->gpuAddress();
    // The same state goes through both records, and the first changes it. That one loads from the
    // texture and stores into the bounce buffer, so the next has to load from there, or it would
    // lose what the first one drew.
    for (const GpuAddress source : {depth.gpuAddress(), bounce}) {
        // Not the last part of the pass, so the store goes to the bounce buffer. Partial renders
        // go there too.
        const ZQV3DCommandRec record = recordOf(*framebuffer, true, false, 0, &state).render;
        const auto& [load, store] = record.common.depthStencil.aspects[0];
        EXPECT_EQ(load.address, source);
        EXPECT_EQ(std::pair(store.address, store.metadataAddress), std::pair(bounce, bounce + depth.getMipmapSize()));
        EXPECT_EQ(record.partialDepthStencil.surfaces[0].address, bounce);
    }
}

TEST_F(Framebuffers, ABounceBufferHoldsEveryLayerAndItsHeaders) {
    using Surface = DepthStencilSurfaceWords;
    constexpr uint32_t kSide = 256;
    struct Case {
        uint32_t layers;
        uint32_t level;
        bool isCompressed;
        bool isSparse = false;
        bool isVolume = false;
    };
    // The rows vary one thing at a time: layers, headers for compression, a smaller level, sparse
    // memory, and planes of a volume in place of slices. Each of them changes how far the
    // attachment reaches.
    for (const auto& [layers, level, isCompressed, isSparse, isVolume] : {Case{1, 0, true},
                                                                          {4, 0, false},
                                                                          {4, 0, true},
                                                                          {4, 1, true},
                                                                          {1, 1, false, true},
                                                                          {4, 0, true, false, true}}) {
        using enum NYQTextureType;
        NYQTextureDescriptor descriptor = plainTexture(Format::D32, kSide, kSide, true);
        descriptor.textureType = isVolume ? Type3D : layers > 1 ? Type2DArray : Type2D;
        (isVolume ? descriptor.depth : descriptor.arrayLength) = layers;
        descriptor.usage = NYQTextureUsageRenderTarget;
        descriptor.resourceOptions = NYQResourceStorageModePrivate;
        descriptor.allowGPUOptimizedContents = isCompressed;
        const auto pages = device->newHeapWithDescriptor({.size = MiB,
                                                          .type = NYQHeapType::Sparse,
                                                          .resourceOptions = NYQResourceStorageModePrivate,
                                                          .sparsePageSize = NYQSparsePageSize::Size16K});
        NYQRenderPassDescriptor pass;
        pass.renderTargetArrayLength = layers;
        pass.depthAttachment.texture =
            isSparse ? pages->newTextureWithDescriptor(descriptor) : device->newTextureWithDescriptor(descriptor);
        pass.depthAttachment.level = level;
        pass.depthAttachment.loadAction = Load::Load;

        const auto framebuffer = framebufferOf(pass);
        const uint64_t size = framebuffer->getDepthRWBounceBufferSize();
        DepthReadWriteWAState state{core.depthBounceBuffer.getBufferInfo(size), DepthReadWriteWAState::InUse};
        const Surface surface =
            recordOf(*framebuffer, true, false, 0, &state).render.common.depthStencil.aspects[0].store;
        // Undoes the packing: the stride is the stored count plus one, in units of 16 KiB or 128
        // bytes. With a single layer there is no stride to read, so it counts as 0.
        const uint64_t unit = Surface::kLargeUnits.get(surface.layerStride) ? 16 * KiB : 128;
        const uint64_t stride = layers > 1 ? (Surface::kLayerUnits.get(surface.layerStride) + 1) * unit : 0;
        const uint64_t headerStride =
            layers > 1 && isCompressed ? (Surface::kMetadataLayerUnits.get(surface.metadataLayerStride) + 1) * 128 : 0;
        const uint64_t levelBytes = (kSide >> level) * (kSide >> level) * sizeof(float);
        // Headers follow the pixels, so they mark where the pixels have to end. Without
        // compression, that is the end of the buffer.
        const uint64_t headers = isCompressed ? surface.metadataAddress - surface.address : size;
        // The buffer holds only the attached level, which therefore starts at offset 0 even when
        // level 1 is attached.
        EXPECT_EQ(std::pair(surface.address, surface.levelOffset), std::pair(state.buffer->gpuAddress(), uint64_t{0}));
        EXPECT_GE(stride, layers > 1 ? levelBytes : 0);
        // The last layer has to end before the headers begin. Four layers of 256 x 256 floats at
        // level 0 need at least 1 MiB in front of them.
        EXPECT_LE((layers - 1) * stride + levelBytes, headers);
        EXPECT_LE(headers + (layers - 1) * headerStride, size);
    }
}

TEST_F(Framebuffers, OnlyAPassThatDoesNothingButClearCompressedTargetsIsAFastClear) {
    using Change = std::function<void(NYQRenderPassDescriptor&)>;
    const Target multisampled{.samples = 4, .compressed = true};
    // Makes targets of a chosen size with mipmaps. Level 1 of the doubled one is exactly as large
    // as the pass.
    const auto newTargetOf = [&](uint32_t width, uint32_t height) {
        auto descriptor =
            NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(Format::RGBA8, width, height, /*mipmapped=*/true);
        descriptor.usage = NYQTextureUsageRenderTarget;
        return device->newTextureWithDescriptor(descriptor);
    };
    const Ref<NYQTexture> larger = newTargetOf(2 * kWidth, 2 * kHeight);
    // Each change is applied to a pass that clears and stores one compressed target. An attachment
    // that is merely loaded and stored does no harm, but a plain clear of an uncompressed target,
    // a store left open, a loaded resolve or a discard does. The target must also match the pass
    // in size: the doubled texture is refused through its width or height, but accepted through
    // level 1.
    const std::pair<Change, bool> cases[] = {
        {[](auto&) {}, true},
        {[&](auto& p) { attach(p, 1, multisampled, Load::Clear, Action::MultisampleResolve); }, true},
        {[&](auto& p) { attach(p, 1, {}, Load::Load); }, true},
        {[&](auto& p) { attach(p, 1, {}); }, false},
        {[&](auto& p) { attach(p, 1, {}, Load::Clear, Action::Unknown); }, false},
        {[&](auto& p) { attach(p, 8, {Format::D32}); }, false},
        {[&](auto& p) { attach(p, 8, {.format = Format::D32, .compressed = true}); }, true},
        {[&](auto& p) { attach(p, 1, multisampled, Load::Load, Action::MultisampleResolve); }, false},
        {[&](auto& p) { attach(p, 1, {Format::RGBA8UI, 4, 1, true}, Load::Clear, Action::MultisampleResolve); }, false},
        {[](auto& p) { p.colorAttachments[0].storeAction = Action::DontCare; }, false},
        {[](auto& p) { p.renderTargetArrayLength = 2; }, false},
        {[](auto& p) { p.skipsUntouchedTiles = true; }, false},
        {[&](auto& p) { p.colorAttachments[0].texture = newTargetOf(2 * kWidth, kHeight); }, false},
        {[&](auto& p) { p.colorAttachments[0].texture = newTargetOf(kWidth, 2 * kHeight); }, false},
        {[&](auto& p) { p.colorAttachments[0].texture = larger, p.colorAttachments[0].level = 1; }, true},
        {[&](auto& p) {
             attach(p, 0, multisampled, Load::Clear, Action::MultisampleResolve);
             p.colorAttachments[0].resolveTexture = larger;
         },
         false},
    };
    for (const auto& entry : cases) {
        NYQRenderPassDescriptor pass = passWith(0, {.compressed = true});
        entry.first(pass);
        EXPECT_EQ(framebufferOf(pass)->isFastClearConversionAllowedForEmptyRender(), entry.second) << &entry - cases;
    }

    NYQRenderPassDescriptor pass = passWith(4, multisampled, Load::Clear, Action::MultisampleResolve);
    pass.colorAttachments[4].clearColor = {1, 0.5, 0, 1};
    attach(pass, kDepthAttachment, {Format::D16, 4, 1, true});
    FastClearConfig config;
    framebufferOf(pass)->populateFastClearConfig(config);
    std::vector<std::tuple<size_t, uint32_t, bool>> found;
    for (const FastClearConfig::Entry& entry : config.entries) {
        // Zeroed first because four bytes are read below, although the depth entry fills only two
        // of them.
        std::array<uint8_t, 16> bytes{};
        const size_t size = entry.makeClearBytes(bytes);
        found.emplace_back(size, loadUnaligned<uint32_t>(bytes.data()), bool(entry.images[1]));
    }
    // The colour comes out with red in the lowest byte: 1, 0.5, 0, 1 become FF, 80, 00, FF. Only
    // the colour entry has a second image, since it is the one with a resolve target. Depth clears
    // to 1, which is 65535 in D16.
    EXPECT_THAT(found, ElementsAre(std::tuple(4, 0xFF0080FF, true), std::tuple(2, 65535, false)));
}

TEST_F(Framebuffers, GenericProgramsStandInUntilThePassesOwnArrive) {
    sys::ManualClock clock;
    CompilerProbe probe;
    const auto newPass = [&](Format format) { return passWith(0, {format}, Load::Clear, Action::DontCare); };
    framebufferOf(newPass(Format::R8));  // Loads the uber programs, for which a pass does wait.
    sys::waitUntilIdle();

    // While the compiler is held, the pass's own programs cannot arrive. Without this, the check
    // for generic ones would be a race.
    probe.hold();
    NYQRenderPassDescriptor pass = newPass(Format::RGBA8);
    EXPECT_THAT(areGeneric(*framebufferOf(pass)), Each(true));
    probe.release();
    sys::waitUntilIdle();
    // Replacing the command buffer gives up the uses it held. The counts have to be 0 before time
    // moves on, because programs still in use must not be pruned.
    commandBuffer = queue->commandBuffer();
    EXPECT_EQ(core.decay.backgroundObjectVariants.liveUses() + core.decay.endOfTileVariants.liveUses(), 0);
    // Longer than the second after which unused uber programs are dropped. The clock moves only by
    // this call.
    clock.advance(std::chrono::seconds(2));

    probe.clearRequests();
    pass = newPass(Format::RGBA8);
    // A different clear colour still finds the programs from before, without a request: the colour
    // is an argument and not part of what is compiled.
    pass.colorAttachments[0].clearColor.red = 0.5;
    EXPECT_THAT(areGeneric(*framebufferOf(pass)), Each(false));
    EXPECT_TRUE(probe.requests().empty());

    pass = newPass(Format::R16F);
    framebufferOf(pass);
    // A format not seen before needs generic programs again, and both are gone. The two
    // synchronous requests are the background and end of tile ones that this pass has to wait for.
    EXPECT_EQ(std::ranges::count(probe.requests(), true, &CompilerRequestRecord::sync), 2) << "both were pruned";
    sys::waitUntilIdle();
}

/// A tile program resolves integers, but leaves a plain store to the pass's own program.
TEST_F(Framebuffers, StoreProgramsServeWhateverAnOpenActionBecomes) {
    // Where the store mask lies in the key of an end of tile request. It has to follow any change
    // to the layout of that key.
    constexpr size_t kStoreMaskWord = 20;
    const sys::ManualClock stopped;
    framebufferOf(passWith(0, {Format::R8}));  // Loads the uber programs.
    sys::waitUntilIdle();
    for (const Format format : {Format::RGBA8, Format::RGBA8UI}) {
        // Made anew for each format, so it sees only the requests of that format's pass.
        const CompilerProbe probe;
        framebufferOf(passWith(0, {format, 4}, Load::Clear, Action::Unknown));
        sys::waitUntilIdle();
        std::vector<uint32_t> storeMasks;
        for (const CompilerRequestRecord& request : probe.requests()) {
            if (request.token() == _ZQKStreamToken::EndOfTile) {
                storeMasks.push_back(request.key.at(kStoreMaskWord));
            }
        }
        // The order in which requests reach the compiler is not part of the check.
        std::ranges::sort(storeMasks);
        // The first stores in partial renders.
        EXPECT_EQ(storeMasks, format == Format::RGBA8 ? std::vector({1u, 0x101u}) : std::vector({1u, 1u, 0x101u}));
    }
}

TEST_F(Framebuffers, GenericProgramsStayUntilTheGPUIsDoneWithThem) {
    // After a second the device would drop the uber programs, and the next pass would wait for the held compiler.
    const sys::ManualClock stopped;
    const auto uses = [&] {
        return core.decay.backgroundObjectVariants.liveUses() + core.decay.endOfTileVariants.liveUses();
    };
    const auto allocator = device->newCommandAllocator();
    const auto newerQueue = device->newNYQ4CommandQueue();
    // Submits through the newer interface: a command buffer begins with an allocator, ends after
    // its encoder has ended, and is then committed. It is local, so once this returns, the test
    // itself holds nothing that would keep the programs in use.
    const auto submitPass = [&](Format format) {
        const NYQRenderPassDescriptor pass = passWith(0, {format});
        const auto newer = device->newCommandBuffer();
        newer->beginCommandBufferWithAllocator(allocator.get());
        newer->renderCommandEncoderWithDescriptor(pass)->endEncoding();
        newer->endCommandBuffer();
        newerQueue->commit(std::array{newer.get()});
    };
    submitPass(Format::R8);  // Waits for the uber programs, and others.
    sys::waitUntilIdle();
    EXPECT_EQ(uses(), 0);

    CompilerProbe probe;
    probe.hold();
    // Both are held before the pass is submitted: the compiler, so that the pass takes generic
    // programs, and the completions, so that the GPU does not count as done.
    travikControl().holdCompletions();
    submitPass(Format::RGB10_A2);
    // One background and one end of tile program.
    EXPECT_EQ(uses(), 2);
    travikControl().releaseCompletions();
    // The compiler is still held at this point, so only the completion can have ended the uses.
    EXPECT_EQ(uses(), 0);
    probe.release();
    sys::waitUntilIdle();
}

TEST(BackgroundKey, OnlySomeRenderTargetVariantModesHaveProgramsOfTheirOwn) {
    // PassTest is used as a plain object, outside the test framework's own run, so the body it
    // demands is empty.
    struct Fixture : PassTest {
        void TestBody() override {}
    };
    for (const auto& [mode, pattern] : {std::pair{"backend", 0u}, {"collapsed", 4}, {"overlap-translator", 6}}) {
        // Each mode gets a process of its own, with the variable set before the fixture and its
        // device exist. A setting read once for the process thus cannot carry over to the next
        // mode.
        test::runInChildProcess([&] {
            const test::ScopedEnvironment variable("ZQK_RTV", mode);
            Fixture fixture;
            EXPECT_EQ(fixture.framebufferOf(fixture.passWith(0, {}))->backgroundKey(true).config.samplePattern,
                      pattern);
        });
    }
}

TEST_F(Framebuffers, AFailedBackgroundCompileFallsBackForGood) {
    const sys::Recorder log;
    CompilerProbe probe;
    // Loads the uber programs before failures are switched on, so that there is something to fall
    // back on.
    framebufferOf(passWith(0, {Format::R8}));
    sys::waitUntilIdle();
    // Only background requests fail. The end of tile programs still compile, which separates the
    // two halves of the result below.
    probe.fail(NYQCompilerError::Timeout, "slow", _ZQKStreamToken::BackgroundObject);
    const auto pass = passWith(0, {});
    framebufferOf(pass);
    sys::waitUntilIdle();
    probe.clearRequests();
    // The background stays generic while the end of tile programs are the pass's own. No new
    // request may follow, since the failure is remembered and not tried again for each pass.
    EXPECT_THAT(areGeneric(*framebufferOf(pass)), ElementsAre(true, true, false, false));
    EXPECT_TRUE(probe.requests().empty());
}

}  // namespace
}  // namespace ZQV
