// Blits that draw one primitive in a fast render command, which has no tiling phase.
#include "bindings/zqvs_driver_table_sizes.h"
#include "blit/legacy/zqvs_blit_framebuffer.h"
#include "blit/legacy/zqvs_legacy_blit_context.h"
#include "blit/legacy/zqvs_render_blits.h"
#include "hardware/blit/zqvs_blit_primitive.h"
#include "programs/driver/zqvs_driver_programs.h"

namespace ZQV {
namespace {

// draw() passes both tables on by address alone, so neither struct may be smaller than the table
// that the programs declare.
static_assert(sizeof(BlitFragmentDriverTable) >= kBlitFragmentTables.driverTableBytes);
static_assert(sizeof(BlitFragmentArgumentTable) >= kBlitFragmentTables.programTableBytes);

// The tables start zeroed, and each kind of blit sets just the fields that concern it.
struct FragmentBlit {
    uint32_t key = 0;  ///< A BlitFragmentKey. draw() adds the sample count.
    BlitFragmentArgumentTable arguments{};
    BlitFragmentDriverTable driver{};
    /// Whether the program works on a whole tile in tile memory.
    bool usesTileMemory = false;
};

/// Begins a fast render command, which has no tiling phase. The destructor completes the command's record for the
/// kernel-mode driver.
class FastRenderCommand {
public:
    // Members are initialised in the order of their declaration. `record_` therefore ends the
    // previous command and begins the new one before `target_` sets up its framebuffer and loader
    // on the context's pools and resource list.
    FastRenderCommand(BlitDispatchContext& commands, const FramebufferDriverConfig& config, BlockSize size,
                      const BlitResources& destination, const BlitResources& source, BlitFlags flags = {})
        : commands_(commands),
          context_(commands.context),
          trace_(context_),
          record_(commands.beginCommand<ZQVFastRenderCommandRec>(SegmentKind::FastRender)),
          target_(commands, config, size) {
        // Tells later barriers and fences that this command does work in the encoder's stage, both
        // as work and as a render pass.
        context_.barriers.stages.work |= commands.stage;
        context_.barriers.stages.pass |= commands.stage;
        record_.isBlitPass = 1;
        record_.common.passFlags = PassFlagsWord::kAlwaysSet;
        record_.common.splitControl = ZQV3DCommandCommonRec::kSplittable;
        record_.common.contextSwitchArea = commands.contextSwitcher.setupFastRenderCommand(context_.pools);
        record_.target = framebuffer().renderTargetRec();
        framebuffer().updateResourceGroupUsage(context_.resourceGroupUsage);
        framebuffer().assignClearRegisters(record_.common, true);
        record_.common.hasFlaggedTextureBlit = flags.isFlagged;
        record_.common.writesTextures = flags.flushesWrites;
        // Kept for draw(), which emits nothing if the programs that load and store tiles already
        // found no room.
        hasRoom_ = target_.setupBlitCommand(record_.common);
        commands.bindResources(destination, source, kFragmentBlitUsages);
    }

    // Runs once everything is listed, so willRun() sees the final resource list. The command stays
    // open: the next beginCommand() or commit() ends it and then writes the samples through the
    // pointer that is left here. A command that won't run leaves no pointer, so it takes no
    // samples.
    ~FastRenderCommand() {
        if (commands_.willRun()) {
            record_.trace = commands_.context.trace;
            commands_.samplesOfDraw = &record_.common.counters;
        }
    }

    const Framebuffer& framebuffer() const { return target_.framebuffer; }

    /// Loads and stores only the tiles that `area` touches.
    void limitTo(Rect area) {
        // Narrows just the record. The framebuffer keeps the size of the whole level, so the
        // primitive's positions still count from the level's corner and not from that of `area`.
        record_.target.originX = area.x;
        record_.target.originY = area.y;
        record_.target.width = area.width;
        record_.target.height = area.height;
    }

    // Finds the program for the key and target, then emits in the order in which the parts refer
    // to each other: arguments and program first, then the primitive that holds the program's
    // address, and last the stream that holds the primitive. Call it at most once per command,
    // since the record has room for one control stream.
    void draw(FragmentBlit& blit, const BlitPrimitive& primitive) {
        // The sample count is merged in with OR, so callers must leave its bits in the key at
        // zero.
        const uint32_t word = blit.key | BlitFragmentKey::kSampleCount(framebuffer().rasterSampleCount);
        const BlitFragmentProgramVariant& variant = findOrCreateBlitProgramVariant(
            context_.device, BlitFragmentProgramKey(framebuffer().drawBufferState, word));
        commands_.bindProgramResources(variant);
        setupSpillBuffer(variant, blit.usesTileMemory);

        DataBufferAllocator& pools = context_.pools;
        // All room is reserved before anything is emitted, so a blit is never written halfway. The
        // FastRender reservation has to cover both later takes from that pool, the primitive's and
        // the stream's, with their alignment.
        if (!hasRoom_ || !target_.loader.reserveProgram(variant.view(), kTileProgramPools) ||
            !pools.tryReserve(Pool::FastRender, 2 * BlitPrimitive::kAlignment + kStreamBytes)) {
            return;
        }
        const FragmentStateWords words = emitFragmentProgramVariantArguments(variant, blit);
        const PoolRecord<> block = pools[Pool::FastRender].take(primitive.byteSize(), BlitPrimitive::kAlignment);
        emitFast2DControlStream(
            primitive.emit(block.cpu, block.gpu, words, variant.pass_word, framebuffer().rasterSampleCount > 1));
    }

private:
    // Serves as both size and alignment of the stream's block, and is also part of the reservation
    // in draw().
    static constexpr size_t kStreamBytes = FastRenderControlStream::kAlignment;

    FragmentStateWords emitFragmentProgramVariantArguments(const BlitFragmentProgramVariant& variant,
                                                           FragmentBlit& blit) {
        // The variant is const and may serve other draws, so the address of this draw's program
        // goes into a copy of its state words.
        FragmentStateWords words = variant.state_words;
        words.program = words.program.withAddress(target_.loader.emitProgram(
            variant, variant.view(), kTileProgramPools, ArgumentSections::twoTables(&blit.driver, &blit.arguments),
            target_.loader.fragmentLoadTransform(), ProgramVariantType::BlitFragment));
        return words;
    }

    // The words are written through the CPU address, while the record gets the GPU address of the
    // same block.
    void emitFast2DControlStream(IPFEncoderGen4::CSPrimitive primitive) {
        const PoolRecord<> stream = context_.pools[Pool::FastRender].take(kStreamBytes, kStreamBytes);
        storeUnaligned(stream.cpu, FastRenderControlStream::of(primitive));
        record_.controlStream = stream.gpu;
    }

    // A program that works on a whole tile has its needs worked out from its spill bytes. Other
    // programs bring ready figures with them. A spill buffer is allocated only if the check, which
    // also takes in the framebuffer's tiles, asks for one.
    void setupSpillBuffer(const BlitFragmentProgramVariant& variant, bool withTile) {
        SpillInfoGen3& spill = target_.spill;
        const SpillParamsFragment needs =
            withTile ? spill.getSpillParamsForTileProgram(variant.spillBytes()) : variant.spill_params;
        if (spill.checkSpillParamsForFragment(needs, framebuffer().tileSpillParams(spill))) {
            spill.allocateUSCSpillBuffer(record_.common.spill, false);
        }
    }

    BlitDispatchContext& commands_;
    ContextCommon& context_;
    // Lives as long as this object, so the trace scope spans the whole encoding of the blit.
    const BlitTraceScope trace_;
    ZQVFastRenderCommandRec& record_;
    BlitFramebuffer target_;
    bool hasRoom_;
};

// Tiles are stored as a whole, so a blit that draws only part of the target needs Loaded. With
// Cleared, the pixels around the drawn area would be replaced by the clear value.
enum class TileStart { Cleared, Loaded };

// Exactly one of the clear and load flags is set, and the last argument makes the pass store its
// tiles. `clearValue` matters only for Cleared.
FramebufferDriverConfig targetConfig(const BlitImage& image, uint32_t z, TileStart start, uint32_t clearValue = 0) {
    const AttachmentImage attachment{.resource = image.object, .texture = &image.view, .depthPlane = z};
    return {std::span(&attachment, 1), clearValue, start == TileStart::Cleared, start == TileStart::Loaded, true};
}

BlockSize levelSizeOf(const BlitImage& image) {
    return {image.view.bindState.width, image.view.bindState.height};
}

/// The hardware's sampler for drawn blits, with normalised coordinates.
uint64_t drawSamplerWord(BlitFilter filter, NYQSamplerMipFilter mipFilter) {
    // Every filter other than Linear, including None, samples the nearest pixel.
    const auto minMag = filter == BlitFilter::Linear ? NYQSamplerMinMagFilter::Linear : NYQSamplerMinMagFilter::Nearest;
    SamplerDescriptor descriptor = SamplerDescriptor::unnormalized(minMag);
    descriptor.flags = SamplerDescriptor::filterFlags(minMag, minMag, mipFilter);
    // The descriptor starts out unnormalised, but renderTexture() passes coordinates as shares of
    // the source's size, so this bit has to be added.
    descriptor.state |= SamplerDescriptor::kNormalized(1);
    return SamplerStateEncoderGen4::SamplerStateFields(descriptor).word;
}

}  // namespace

void renderClear(BlitDispatchContext& commands, const BlitImage& destination, uint32_t z, uint32_t value,
                 BlitFlags flags) {
    // Nothing is drawn. The constructor sets the tiles to start with the clear value and to be
    // stored, and the destructor completes the record. As limitTo() isn't called, the whole level
    // is cleared.
    const FastRenderCommand command(commands, targetConfig(destination, z, TileStart::Cleared, value),
                                    levelSizeOf(destination), destination.resources, {}, flags);
}

// With a region, copies a box of equal size in source and destination and keeps the pixels around
// it. Without one, draws over the whole destination level, which may differ in size from the
// source.
void renderTexture(BlitDispatchContext& commands, const BlitImage& destination, uint32_t z, const BlitImage& source,
                   const BlitRegion* region, BlitFlags flags) {
    // A draw over the whole level replaces every pixel, so loading the old ones would be wasted.
    FastRenderCommand command(commands, targetConfig(destination, z, region ? TileStart::Loaded : TileStart::Cleared),
                              levelSizeOf(destination), destination.resources, source.resources, flags);
    const BlitRegion box = region ? *region : BlitRegion::whole(destination.view, z);
    const Rect drawn{box.destinationX, box.destinationY, box.width, box.height};
    const TextureBindState& extent = source.view.bindState;
    // Turns pixels into a share of the source: in a source 64 pixels wide, a box at 16 that is 32
    // wide runs from 0.25 to 0.75.
    const auto share = [](uint32_t position, uint32_t length) { return float(position) / float(length); };

    // Without a region, depth is measured in the destination's slices, so that the source is
    // scaled along z as well. Slice 1 of 4 gives 1.5 / 4 = 0.375, which in a source of 8 slices is
    // position 3.0, halfway between the centres of slices 2 and 3. With a region, the same sum
    // gives the exact centre of a source slice.
    const uint32_t depth = region ? extent.depth : destination.view.bindState.depth;
    BlitPrimitive::Coordinates coordinates{.depth = (float(box.sourceZ) + 0.5f) / float(depth)};
    // Without a region, the default coordinates stay and the record isn't narrowed.
    if (region) {
        command.limitTo(drawn);
        coordinates.left = share(box.sourceX, extent.width);
        coordinates.top = share(box.sourceY, extent.height);
        coordinates.right = share(box.sourceX + box.width, extent.width);
        coordinates.bottom = share(box.sourceY + box.height, extent.height);
    }
    FragmentBlit blit{.key = BlitFragmentKey::kSourceIs3D(source.view.hardware.is3D()),
                      .arguments = {.source = sourceDescriptorOf(source, box.sourceZ),
                                    .sampler = drawSamplerWord(flags.filter, NYQSamplerMipFilter::Nearest)}};
    command.draw(blit, BlitPrimitive::rectangle(drawn, coordinates));
}

// Draws a rectangle whose program works out the positions in the source itself, from the key and
// the driver table. The source is an image, a range of memory or a single value that is placed in
// the pool.
void render3D(BlitDispatchContext& commands, const BlitImage& destination, const Blit3DSource& source,
              const Blit3DConfig& config, BlitFlags flags) {
    using Key = BlitFragmentKey;
    // A value has no resource of its own to list, so the source stays empty in that case.
    const BlitResources sourceResources = source.image             ? source.image->resources
                                          : source.memory.resource ? BlitResources(*source.memory.resource)
                                                                   : BlitResources();
    // The old pixels are always loaded, since `config.drawn` may cover just a part of the level.
    FastRenderCommand command(commands, targetConfig(destination, config.destinationZ, TileStart::Loaded),
                              levelSizeOf(destination), destination.resources, sourceResources, flags);
    command.limitTo(config.drawn);

    const Rect& region = config.region;
    const bool isRefolded = config.refoldingDivisor.has_value();
    // 0 stands for rows that aren't refolded. As 0 has no single bit set, it selects no shift and
    // reaches the driver table unchanged.
    const uint32_t divisor = config.refoldingDivisor.value_or(0);
    // With 128 pixels per row and a region 100 wide, 28 pixels of each row lie outside the region,
    // and the key tells the program so.
    const bool skipsPixels =
        isRefolded && config.mode == Blit3DMode::ToLinearView && config.pixelsPerRow != region.width;
    // The key and the driver table must agree on the divisor. A divisor of 64 sets kDividesByShift
    // and is stored as the shift 6, while 48 is stored as 48 and divided by. The linear width is
    // capped to fit its 16-bit half of the pair, so 70000 becomes 65535.
    FragmentBlit blit{
        .key = Key::kMode(config.mode) | Key::kFormat(config.format) |
               Key::kViewSampleCountLog2(ceilLog2(config.viewSampleCount)) | Key::kRowsAreRefolded(isRefolded) |
               Key::kDividesByShift(std::has_single_bit(divisor)) | Key::kRowIsLongerThanRegion(skipsPixels) |
               Key::kHasOrigin((region.x | region.y) != 0),
        .arguments = {.source = source.image ? sourceDescriptorOf(*source.image, 0) : TextureWords{},
                      .sampler = drawSamplerWord(BlitFilter::None, NYQSamplerMipFilter::Nearest),
                      .buffer = source.value ? source.value->place(commands.context.pools, Pool::FragmentArguments,
                                                                   destination.bytesPerElement())
                                             : source.memory.address},
        .driver = {
            .textureOrigin = PackedPair::of(region.x, region.y),
            .regionExtent = PackedPair::of(region.width, region.height),
            .linearExtent = PackedPair::of(saturate<uint16_t>(config.linearExtent.width), config.linearExtent.height),
            .elementsPerRow = config.elementsPerRow,
            .divisor = std::has_single_bit(divisor) ? floorLog2(divisor) : divisor,
            .pixelsPerRow = config.pixelsPerRow}};
    // No texture coordinates are passed, unlike in renderTexture().
    command.draw(blit, BlitPrimitive::rectangle(config.drawn));
}

// Reads one level of a texture and writes smaller ones of the same texture from tile memory. The
// triangle's legs are twice the rounded size because a right triangle covers a rectangle at its
// corner only if it is twice as wide and high: a level 40 wide with tiles of 32 is rounded to 64
// and needs a leg of 128.
void renderMRCDownsample(BlitDispatchContext& commands, const BlitImage& texture, Blit3DMode mode, uint32_t sourceLevel,
                         uint32_t furtherLevels, uint32_t sliceCount) {
    const Texture& view = texture.view;
    // Counts from the view's base level, as do the attachment and `destinationLevel`. Only the
    // size lookup below needs the texture's own numbering: with a base level of 2 and a source
    // level of 0, it asks for level 3.
    const uint32_t level = sourceLevel + 1;
    const BlockSize size{view.levelWidth(view.viewBaseLevel + level), view.levelHeight(view.viewBaseLevel + level)};
    const AttachmentImage attachment{.resource = texture.object, .texture = &view, .level = level};
    const std::array attachments{attachment, attachment};
    // The program for DownsampleSquare needs a second attachment, in whose tile memory it makes smaller mipmap levels.
    const size_t count = mode == Blit3DMode::DownsampleSquare ? 2 : 1;
    // The program writes the levels itself, in every slice. The pass only gives it tile memory, so nothing is stored.
    const FramebufferDriverConfig config({attachments.data(), count}, 0, /*clear=*/true, /*load=*/false,
                                         /*store=*/false);
    // The texture is both source and destination, so bindResources() lists it once, as read and
    // written by fragments.
    FastRenderCommand command(commands, config, size, texture.resources, texture.resources);

    // The view's read and write descriptors give the program access to all levels that it needs,
    // and `usesTileMemory` makes draw() reckon spill memory for a tile program.
    FragmentBlit blit{.key = BlitFragmentKey::kMode(mode) | BlitFragmentKey::kIsArray(view.hardware.isArray()),
                      .arguments = {.source = view.readDescriptor,
                                    .destination = view.writeDescriptor,
                                    .sampler = drawSamplerWord(BlitFilter::Linear, NYQSamplerMipFilter::Linear)},
                      .driver = {.baseLevel = view.viewBaseLevel,
                                 .destinationLevel = level,
                                 .destinationWidth = size.width,
                                 .destinationHeight = size.height,
                                 .furtherLevels = furtherLevels,
                                 .sliceCount = sliceCount},
                      .usesTileMemory = true};
    // The program's threads share the work of a tile, so even a tile that the level only touches is covered as a whole.
    command.draw(blit, BlitPrimitive::coveringTriangle(2 * roundUp(size.width, command.framebuffer().tileWidth),
                                                       2 * roundUp(size.height, command.framebuffer().tileHeight)));
}

}  // namespace ZQV
