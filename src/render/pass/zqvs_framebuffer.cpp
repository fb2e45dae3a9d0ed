// Building a framebuffer: sample positions, the tile size, and how the GPU loads and stores colour attachments.
#include "render/pass/zqvs_framebuffer.h"

#include "device/objects/zqva_rasterization_rate_map.h"
#include "device/zqvs_device.h"
#include "hardware/isa/zqvs_state_instructions.h"
#include "texture/zqvs_texture.h"

namespace ZQV {
namespace {

/// The positions of n samples begin at index n - 1.
constexpr SamplePositionRec kInterfaceSamplePositions[] = {
    {8, 8},  {12, 12}, {4, 4}, {6, 2},  {14, 6}, {2, 10},  {10, 14}, {9, 5},
    {7, 11}, {13, 9},  {5, 3}, {3, 13}, {1, 7},  {11, 15}, {15, 1},
};
// Uses the same layout as the table above: 1 + 2 + 4 + 8 = 15 entries for the four possible
// counts. Coordinates are in sixteenths of a pixel, so {8, 8} is the centre.
constexpr SamplePositionRec kNativeSamplePositions[] = {
    {8, 8},  {4, 5},  {12, 11}, {6, 2},  {10, 14}, {2, 10},  {14, 6}, {6, 2},
    {14, 6}, {2, 10}, {10, 14}, {12, 1}, {4, 5},   {13, 12}, {5, 13},
};

// Rounds to the nearest sixteenth: 0.3 becomes 4.8, then 5.3 with the added half, and is cut to 5.
// Negative values and NaN fail the comparison and give 0. The upper limit keeps the conversion to
// an integer defined for huge or infinite input.
uint32_t toSixteenths(float coordinate) {
    constexpr float kLargest = 1 << 24;
    return coordinate > 0 ? static_cast<uint32_t>(std::min(coordinate * 16 + 0.5f, kLargest)) : 0;
}

// The multisampled sizes hold 2048 samples, such as 32 x 16 pixels with 4 samples each. At 128
// bytes per sample that is exactly the 256 KiB which chooseTileSize() shares out among tiles. Wide
// pixels therefore halve one side for 2 and 4 samples, which leaves 1024 samples. Counts without a
// case of their own get 32 x 32.
BlockSize defaultTileSizeFor(uint32_t samples, uint32_t bytesPerPixel) {
    const bool isWide = bytesPerPixel >= 132;
    switch (samples) {
        case 2: return {32, isWide ? 16u : 32u};
        case 4: return {isWide ? 16u : 32u, 16};
        case 8: return {16, 16};
        default: return {32, 32};
    }
}

// The result is not a plain multiple of the sample count. With 8 bytes per pixel, a 32 x 32 tile
// has 8192 bytes for one sample: 2 samples give 2048. A tile 16 pixels wide uses half instead of a
// quarter. Single-sampled passes need nothing.
uint32_t multisampleBytesOf(uint32_t samples, uint32_t tileWidth, uint32_t tileHeight, uint32_t bytesPerPixel) {
    const uint32_t oneSample = tileWidth * tileHeight * bytesPerPixel;
    switch (samples) {
        case 2: return tileWidth == 16 ? oneSample / 2 : oneSample / 4;
        case 4: return oneSample;
        case 8: return oneSample * 4;
        default: return 0;
    }
}

// Each row holds the factors of x and y and an offset. In a pass of 100 x 50, Rotate90 without a
// flip takes (10, 20) to (50 - 20, 10) = (30, 10).
AttachmentTransform transformOf(eZQVTextureRotation rotation, bool flipY, float width, float height) {
    using Row = std::array<float, 3>;
    const Row x{1, 0, 0};
    const Row mirroredX{-1, 0, width};
    Row y{0, 1, 0};
    Row mirroredY{0, -1, height};
    // Swapping the two rows here applies the flip to all rotations at once, so the cases below
    // need no flipped versions.
    if (flipY) {
        std::swap(y, mirroredY);
    }
    const auto rows = [](const Row& u, const Row& v) {
        return AttachmentTransform{u[0], u[1], u[2], v[0], v[1], v[2]};
    };
    switch (rotation) {
        using enum eZQVTextureRotation;
        case Rotate90: return rows(mirroredY, x);
        case Rotate180: return rows(mirroredX, mirroredY);
        case Rotate270: return rows(y, mirroredX);
        case Rotate90Mirrored: return rows(y, x);
        default: return rows(x, y);
    }
}

SurfaceFields surfaceFieldsOf(const AttachmentImage& image) {
    SurfaceFields fields = image.texture->surfaceFields(image.slice, image.depthPlane);
    fields.level = image.storageLevel();
    return fields;
}

/// Describes an attachment as a 2D image or array, since the programs that load tiles do not know the texture's type.
SurfaceFields loadFieldsOf(const AttachmentImage& image, bool isLayered) {
    using Layout = ZQVHardwareTextureLayout;
    const Texture& texture = *image.texture;
    SurfaceFields fields = surfaceFieldsOf(image);
    fields.layout.dimension = TextureDimension::Two;
    fields.layout.layerKind &= ~Layout::kArray;
    fields.layout.layerKind |= isLayered ? Layout::kArray : 0;
    // The length counts from the attachment's first layer, not from the start of the texture. A 3D
    // texture with 8 planes, attached from plane 3 on, becomes an array of 5 layers. Its planes
    // are now counted here, which is why the depth is set to 1 below.
    fields.arrayLength = !isLayered                ? 1
                         : texture.hardware.is3D() ? texture.depth - image.depthPlane
                                                   : texture.sliceCount() - image.slice;
    fields.depth = 1;
    return fields;
}

}  // namespace

// The order of the steps matters. The colour setup reads drawBufferState and layerCount, and the
// spill setup needs the tile size. Attachments and masks are copied from the configuration, so
// later changes to store actions stay within this object.
Framebuffer::Framebuffer(Device& owner, NYQResourceList& submission, const FramebufferDriverConfig& config,
                         uint32_t passWidth, uint32_t passHeight, bool reuseMainBackground)
    : device(owner),
      width(passWidth),
      height(passHeight),
      layerCount(config.compilerConfig.renderTargetArrayLength),
      rasterSampleCount(config.compilerConfig.rasterSampleCount),
      storageSampleCount(config.compilerConfig.storageSampleCount),
      nativeSamplePositions(config.nativeSamplePositions),
      untrackedAttachments(config.untrackedAttachments),
      visibilityBuffer(config.visibilityBuffer),
      rateMap(config.rateMap),
      drawBufferState(config.compilerConfig.drawBufferState),
      convertedFormatMask(config.compilerConfig.convertedFormatMask),
      bytesPerPixel(config.compilerConfig.bytesPerPixel),
      spillBytesPerPixel(config.compilerConfig.spillBytesPerPixel),
      threadgroupMemoryLength(config.threadgroupMemoryLength),
      attachments_(config.attachments),
      masks_(config.masks),
      skipsUntouchedTiles_(config.skipsUntouchedTiles),
      ditherEnabled_(config.ditherEnabled),
      customSamplePositions_(config.customSamplePositions) {
    drawBufferState.state.outputPartitionSize = bytesPerPixel;
    chooseSamplePositions(config);
    // The counters for the classes of clear colours must follow ClearColorAllZerosOpaque in the
    // enumeration, in the order of the classes: class 2 uses the counter two places after it.
    for (size_t colorClass = 0; colorClass < kClearColorClassCount; ++colorClass) {
        for (uint32_t count = config.clearColorCounters[colorClass]; count != 0; --count) {
            device.telemetry.count(Counter(toUnderlying(Counter::ClearColorAllZerosOpaque) + colorClass));
        }
    }

    for (const unsigned index : SetBits(masks_.attachmentMask & kColorAttachmentMask)) {
        const bool needsSoftware =
            testBit(config.compilerConfig.spilledMask, index) || isInteger(drawBufferState.encoded[index].format());
        // A bit is set only if the pass stores several samples per pixel and the colour is either
        // spilled or of an integer format. Single-sampled passes leave the mask at 0.
        tileStoreSelect_ |= AttachmentMask{storageSampleCount > 1 && needsSoftware} << index;
        setupColorAttachment(index);
    }
    for (const unsigned index : SetBits(masks_.attachmentMask & ~kColorAttachmentMask)) {
        setupDepthStencil(index);
    }
    // The copy is taken after the loop, so it starts with the final setup of both depth and
    // stencil. From here on, a change to one set of words does not reach the other.
    resolveDepthStencil_ = depthStencil_;

    selectBackgroundPrograms(submission, reuseMainBackground);
    selectEndOfTilePrograms(submission);
    // This sets renderTargetSpillBytes and tilesInFlight, from which the next call computes the
    // size of the spill buffer.
    chooseTileSize(config);
    setupRenderTargetSpill();
}

// The tables have entries for powers of two only, so other counts are rounded down: 6 samples use
// the 4 positions at indices 3 to 6, and a count of 0 is treated as 1. Custom positions replace
// the whole set, not single samples.
void Framebuffer::chooseSamplePositions(const FramebufferDriverConfig& config) {
    const uint32_t count = std::bit_floor(std::clamp<uint32_t>(rasterSampleCount, 1, kNYQMaxSamplePositions));
    const SamplePositionRec* defaults = nativeSamplePositions ? kNativeSamplePositions : kInterfaceSamplePositions;
    for (uint32_t sample = 0; sample < count; ++sample) {
        const NYQSamplePosition custom = config.samplePositions[sample];
        samplePositions[sample] = customSamplePositions_
                                      ? SamplePositionRec{toSixteenths(custom.x), toSixteenths(custom.y)}
                                      : defaults[count - 1 + sample];
    }
}

std::array<float, 2 * kNYQMaxSamplePositions> Framebuffer::samplePositionsInPixels() const {
    constexpr float kStepsPerPixel = 16;
    std::array<float, 2 * kNYQMaxSamplePositions> positions{};
    for (uint32_t sample = 0; sample < rasterSampleCount; ++sample) {
        const auto [x, y] = samplePositions[sample];
        positions[2 * sample] = static_cast<float>(x) / kStepsPerPixel;
        positions[2 * sample + 1] = static_cast<float>(y) / kStepsPerPixel;
    }
    return positions;
}

void Framebuffer::chooseTileSize(const FramebufferDriverConfig& config) {
    constexpr uint32_t kTileMemoryBytes = 256 * KiB;
    BlockSize tile{config.tileWidth, config.tileHeight};
    // A requested size counts only if both sides are given and SpecLM can describe it. Otherwise
    // both sides are replaced, so a request for the width alone has no effect.
    if (tile.width == 0 || tile.height == 0 || !SpecLM::canDescribe(tile.width, tile.height)) {
        tile = defaultTileSizeFor(rasterSampleCount, bytesPerPixel);
        // Width and height share one atomic word, so a reader cannot combine the width of one pass
        // with the height of another: 32 x 16 is stored as 0x100020. The load comes first so that
        // passes which agree on the size do not write to the shared word.
        if (const uint32_t size = tile.width | tile.height << 16;
            device.defaultTileSize.load(std::memory_order_relaxed) != size) {
            device.defaultTileSize.store(size, std::memory_order_relaxed);
        }
    }
    tileWidth = tile.width;
    tileHeight = tile.height;

    // These sizes count stored samples, which can differ in number from raster samples. A 32 x 32
    // tile with one sample and 4 bytes per pixel takes 4096 bytes.
    const uint32_t samplesPerTile = tileWidth * tileHeight * storageSampleCount;
    colorTileBytes = samplesPerTile * bytesPerPixel;
    msaaTileBytes = multisampleBytesOf(storageSampleCount, tileWidth, tileHeight, bytesPerPixel);
    tileMemoryBytes = colorTileBytes + threadgroupMemoryLength;
    renderTargetSpillBytes = samplesPerTile * spillBytesPerPixel;
    // With 4096 bytes per tile, 64 tiles fit. The lower bound of 1 avoids a division by zero in a
    // pass with neither colours nor threadgroup memory. A tile larger than the whole memory gives
    // 0.
    tilesInFlight = kTileMemoryBytes / std::max(tileMemoryBytes, 1u);
}

void Framebuffer::setupRenderTargetSpill() {
    constexpr uint64_t kTrailingBytes = 16;
    if (renderTargetSpillBytes != 0) {
        // The buffer has room for all tiles in flight on all cores, with at least one of each. 64
        // tiles on 8 cores that spill 4096 bytes each need 2 MiB plus the trailing bytes. The
        // factors are widened first, because the product may not fit into 32 bits.
        const uint64_t tiles =
            uint64_t{std::max(tilesInFlight, 1u)} * std::max(device.coreConfig.largestCoreCount(), 1u);
        spillBuffer_ = device.renderTargetSpillBuffer.getBufferInfo(tiles * renderTargetSpillBytes + kTrailingBytes);
        ZQV_VERIFY(spillBuffer_);
    }
    // Both tables get the same description, so that tiles are loaded from where they were stored.
    // A pass that does not spill gets address 0 and a size of 0 bytes.
    endOfTileArguments_.spill = backgroundDriverArguments_.spill = {
        spillBuffer_ ? spillBuffer_->gpuAddress() : 0, renderTargetSpillBytes, tilesInFlight, bytesPerPixel};
}

uint64_t Framebuffer::tileWord() const {
    using Word = PassTileWord;
    // Rounds up, so that a tile with 4097 bytes counts as 3 units rather than 2.
    const uint32_t memoryUnits = divideRoundingUp(tileMemoryBytes, uint32_t{2 * KiB});
    // With 4 samples, 8 bytes per pixel and a tile of 32 x 16, this is 1 * 4 * 4 = 16 blocks. That
    // makes 8 units, and the last step halves them to 4. For 2 samples, the minimum of 8 blocks
    // ensures at least one unit.
    const uint32_t blocks = divideRoundingUp(bytesPerPixel & ~3u, 32u) * (tileHeight / 4) * (tileWidth / 8);
    const uint32_t units = storageSampleCount == 4   ? blocks / 2
                           : storageSampleCount == 2 ? std::max(blocks, 8u) / 8
                                                     : 0;
    // A 16 x 16 tile with 2 samples and up to 32 bytes per pixel has a single unit, which halving
    // would turn into 0. This case therefore keeps its units as they are.
    const bool isSmallPair = storageSampleCount == 2 && tileWidth == 16 && tileHeight == 16;
    return Word::kMemoryUnits.low(memoryUnits) | Word::kMultisampleUnits.low(isSmallPair ? units : units / 2);
}

void Framebuffer::setupColorAttachment(uint32_t index) {
    const Attachment& attachment = attachments_[index];
    const AttachmentImage& image = attachment.image;
    const bool flipY = testBit(masks_.flipYMask, index);
    configurePBE(index, false, flipY);
    if (attachment.resolveTarget) {
        configurePBE(index, true, flipY);
    }

    // Both tables receive the same words, so the background and end-of-tile programs read the
    // attachment through the same view. The view is an array only if the pass has several layers.
    backgroundArguments_.textures[index] = endOfTileArguments_.textures[index] =
        ImageReadState(loadFieldsOf(image, layerCount > 1),
                       {.formatSwizzle = image.texture->format->readSwizzle,
                        .swizzle = {},
                        .sparseDefaultValue = image.texture->sparseSurfaceDefaultValue})
            .words;
    backgroundDriverArguments_.clearValues[index] = attachment.clearValue;
    // configurePBE() has computed this transform above, so it must run first. The copy comes from
    // the attachment's own slot, not from that of its resolve target, since the attachment is what
    // gets loaded.
    backgroundDriverArguments_.transforms[index] = endOfTileArguments_.transforms[index];

    // While its store action is open, a multisampled attachment can still get a resolve target.
    const NYQStoreAction fullStore =
        storageSampleCount > 1 ? NYQStoreAction::StoreAndMultisampleResolve : NYQStoreAction::Store;
    applyTileStores(index, testBit(masks_.unknownStoreMask, index) ? fullStore : attachment.storeAction);
}

// Fills one slot of the end-of-tile table, for either the attachment or its resolve target. Both
// share the place of the colour within the tile, but take the format, slice and level from their
// own image.
void Framebuffer::configurePBE(uint32_t index, bool isResolveTarget, bool flipY) {
    using namespace PBEStateEncoderGen9;
    const ZQKDrawBuffer drawBuffer = drawBufferState.encoded[index];
    ZQV_VERIFY(!drawBufferState.isRtFormatUnknown(index) && !drawBufferState.isRtPartitionOffsetUnknown(index));
    const AttachmentImage& image = isResolveTarget ? attachments_[index].resolveTarget : attachments_[index].image;
    const Texture& texture = *image.texture;
    const bool isConverted = testBit(convertedFormatMask, index);

    SurfaceFields fields = surfaceFieldsOf(image);
    // A converted colour is written as plain pairs of 16-bit integers, whatever the texture's
    // format is. The swizzle must then be kRGBA as well, or the channels of the texture's format
    // would be applied to the converted bits.
    fields.hardwareFormat = isConverted ? HardwareFormat::RG16 : texture.format->writeFormat;
    fields.componentType = isConverted ? eZQVTextureFormatComponentType::Sint : texture.format->writeComponentType;
    if (drawBuffer.gammaCorrection && !isResolveTarget) {
        // The values in the tile are already gamma-encoded, and must not be encoded again.
        fields.gammaEncoding = eZQVTextureFormatGammaEncoding::Linear;
    }
    // Tiles keep a single channel as red, even that of an alpha-only format.
    const eZQVTextureFormatSwizzle swizzle =
        texture.format->readSwizzle == FormatSwizzle::k000R ? FormatSwizzle::kRRRR : texture.format->writeSwizzle;
    const StateFields::Inputs inputs{.swizzle = isConverted ? FormatSwizzle::kRGBA : swizzle,
                                     .depthPlane = image.depthPlane,
                                     .slice = image.slice,
                                     .renderTargetArrayLength = layerCount,
                                     .dithers = ditherEnabled_ && texture.format->isPacked16(),
                                     .flipY = flipY};

    // Resolve targets come after all colour attachments: colour 2 uses slot 2, and its resolve
    // target slot kColorAttachmentCount + 2. The two calls for one attachment thus never overwrite
    // each other.
    const uint32_t slot = isResolveTarget ? resolveSlot(index) : index;
    EndOfTileDriverArgumentTable& table = endOfTileArguments_;
    table.backEndStates[slot] = StateFields(fields, inputs).words;
    // The offset is taken within one pixel: 20 with 16 bytes per pixel gives 4. A pass with a
    // colour attachment must have a nonzero bytesPerPixel for this.
    table.pixelOffsets[slot] = drawBuffer.outputPartitionOffset % bytesPerPixel;
    table.slabIndices[slot] = drawBuffer.slabIndex;
    // The mirrored rows use the size of the pass, not of the texture, so an image is mirrored
    // within the rendered area even if the texture is larger.
    table.transforms[slot] = transformOf(texture.rotation, flipY, float(width), float(height));
    const bool isSparse = texture.isSparse();
    // Assumed: the second of these two is the one for the address.
    table.patchRecords[slot] = isSparse ? texture.extraWord : 0;
    table.baseAddresses[slot] = isSparse ? texture.gpuAddress() : 0;
    // The level is in the low 16 bits and the slice above it: level 2 of slice 3 gives 0x30002.
    // Textures that are not sparse write zeros, so the three fields are set in both cases.
    table.levelsAndSlices[slot] = isSparse ? image.storageLevel() | image.slice << 16 : 0;
}

bool Framebuffer::hasMutableRateMap() const {
    return rateMap && rateMap->isMutable();
}

// Reads the masks at the time of the call, whereas the layer count, rate map and sample positions
// are fixed at construction. For the final depth and stencil store bits, ask after the store
// actions are settled.
UsageWords Framebuffer::featureMask() const {
    UsageWords usage;
    usage.set(Usage::ColorMemoryless, masks_.memorylessMask & kColorAttachmentMask);
    usage.set(Usage::DepthStencilMemoryless, masks_.memorylessMask & ~kColorAttachmentMask);
    usage.set(Usage::DepthStore, testBit(masks_.storeMask, kDepthAttachment));
    usage.set(Usage::StencilStore, testBit(masks_.storeMask, kStencilAttachment));
    usage.set(Usage::ProgrammableSampleLocations, customSamplePositions_);
    usage.set(Usage::LayeredRendering, layerCount > 1);
    usage.set(Usage::VariableRasterization, rateMap != nullptr);
    usage.set(Usage::PersistantThreadGroupMemory, threadgroupMemoryLength != 0);
    return usage;
}

}  // namespace ZQV
