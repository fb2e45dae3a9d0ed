// The decisions that make a texture's layout, such as its memory order and its sparse tier.
#include "texture/zqvs_texture_layout.h"

#include "hardware/texture/zqvs_texture_words.h"
#include "platform/paneo/paneo.h"
#include "platform/system/fork.h"
#include "platform/system/host.h"

namespace ZQV {
namespace {

using Order = ZQVHardwareTextureMemoryOrder;
using Settings = ZQVTextureCompressionSettings;

// Arrays and multisampling don't show in the dimension; layerKindOf records them. Types without a
// case of their own count as Two.
TextureDimension dimensionOf(NYQTextureType type) {
    if (type == NYQTextureType::Type1D || type == NYQTextureType::Type1DArray) {
        return TextureDimension::One;
    }
    if (type == NYQTextureType::Type3D) {
        return TextureDimension::Three;
    }
    return isCubeType(type) ? TextureDimension::Cube : TextureDimension::Two;
}

// The YUV kind is used only if the texture is neither an array nor multisampled. An array of a YUV
// format is therefore recorded as kArray alone.
uint8_t layerKindOf(NYQTextureType type, const TextureFormat& format) {
    using Layout = ZQVHardwareTextureLayout;
    const uint8_t kind =
        (isArrayType(type) ? Layout::kArray : 0) | (isMultisampleType(type) ? Layout::kMultisample : 0);
    return kind == Layout::kPlain && format.has(TextureFormat::kYUV) ? uint8_t{Layout::kYUV} : kind;
}

// Any address format without a case here is treated as Linear.
Order orderOf(PaneoAddressFormat format) {
    switch (format) {
        case PaneoAddressFormat::Twiddled: return Order::Twiddled;
        case PaneoAddressFormat::Tiled: return Order::Tiled;
        case PaneoAddressFormat::Interchange: return Order::Interchange;
        default: return Order::Linear;
    }
}

/// Whether compressed pixels of one format can be read in the other. The codec predicts channel by channel, so both
/// formats need the same channels. Lossy compression stores signed values as their distance from the lowest one, so it
/// also needs both formats to be signed, or neither.
bool isCodedLike(const TextureFormat& a, const TextureFormat& b, bool isLossy) {
    const auto isSigned = [](const TextureFormat& format) {
        return format.compressionComponentType == eZQVTextureFormatComponentType::Snorm ||
               format.compressionComponentType == eZQVTextureFormatComponentType::Sint;
    };
    if (isLossy && isSigned(a) != isSigned(b)) {
        return false;
    }
    // A class can be compared only if both formats have one. If either is None, the formats must
    // share the same hardware read format.
    const bool bothClassified = a.codecClass != CodecClass::None && b.codecClass != CodecClass::None;
    return bothClassified ? a.codecClass == b.codecClass : a.readFormat == b.readFormat;
}

/// 64-bit extended-range pixels use only 40 bits. `Percent75` already stores them in 32 bits, which is half their size.
/// So it replaces `Percent50`.
Settings settleFootprint(Settings settings, NYQPixelFormat format) {
    const bool isWide = format == NYQPixelFormat::ARGBV16_XR10 || format == NYQPixelFormat::sARGBV16_XR10;
    if (isWide && settings.footprint() == ZQVTextureFootprint::Percent50) {
        Settings::kFootprint.set(settings.word, ZQVTextureFootprint::Percent75);
    }
    return settings;
}

}  // namespace

// Aligning the value 1 yields the alignment itself: with a 16384-byte alignment, 1 is rounded up
// to 16384. initSparseNPOT uses the result as its page size.
uint64_t surfaceOffsetAlignment() {
    return sys::onlyOne([] { return PaneoAlignProperty(kPaneoOffset, 1); });
}

// The order of the steps matters. The memory order, format and sparse tier must be settled before
// validation, and packing and compression before initSizes. An invalid layout returns early
// without computed sizes, so check its validity before using them.
TextureLayout::TextureLayout(const TextureParams& params)
    : TextureParams(params), format(&formatForPixelFormat(pixelFormat)), block(format->blockSize()) {
    // Must come before initTextureLayout, which copies the settings into `hardware` and picks the
    // memory order by footprint.
    settings = settleFootprint(settings, pixelFormat);
    // Rounds up to a power of two: 3 becomes 4, and 0 becomes 1.
    sampleCount = std::bit_ceil(sampleCount);
    // Memory is laid out for the full chain, even if the texture has fewer levels: 256 by 100
    // pixels gives bit_width(256) = 9 levels. Textures that hold compression metadata leave their
    // depth out of this.
    if (mipmapLevelCount >= 2) {
        const uint32_t chainDepth = metadataType == eZQVTextureMetadataType::Compression ? 0 : depth;
        layoutLevelCount = static_cast<uint32_t>(std::bit_width(std::max({width, height, chainDepth})));
    }
    initTextureLayout();
    isValid_ = format->isSupported() && validateTextureParams();
    if (!isValid_) {
        return;
    }

    initColorSpace();
    if (hardware.isLinear()) {
        // The hardware counts row pitches in units of 16 bytes, so those that the driver chooses are rounded up.
        const bool alignsRow = isTextureBuffer() || bytesPerRow == 0;
        bytesPerRow = bytesPerRow != 0 ? bytesPerRow : uint64_t{width} * format->bytesPerPixel;
        // A pitch given by the caller is kept as it is, except for texture buffers. A chosen pitch
        // of 5 pixels at 4 bytes, 20 bytes, becomes 32.
        bytesPerRow = alignsRow ? alignUp(bytesPerRow, kLinearStrideUnit) : bytesPerRow;
    }
    // If this ends up false, ignore packedPlanes: initSparseNPOT may have filled plane 0 before it
    // refused plane 1.
    packedNPOT = allowNPOT && !isSparse() && initSparseNPOT();
    initCompression();
    initSizes();
}

void TextureLayout::initTextureLayout() {
    // `hardware` takes its own copy of the settings, so later changes to them must be made in both
    // places.
    hardware = {chooseMemoryOrder(), dimensionOf(type), layerKindOf(type, *format), settings};
    // Runs after the order is chosen, because the tier depends on it and may change it to Tiled.
    if (requestedSparsePageSize != 0) {
        initSparseTier();
    }
    if (hardware.isInterchange()) {
        constexpr uint32_t kSmall = InterchangeTiledMemory::kSmallTileExtent;
        // The tile size is known only from a surface or an explicit tile format. Without either,
        // the format for large tiles is chosen.
        const bool smallTiles = (surface || interchangeTileFormat) && interchangeTile().width == kSmall &&
                                interchangeTile().height == kSmall;
        format = &TextureFormatTable::chooseInterchangeFormat(pixelFormat, !smallTiles);
    }
}

// Earlier checks win. A texture buffer is Linear even if twiddledOnly is set, and twiddledOnly
// skips the surface's own address format. Given row bytes force Linear, so the interchange order
// is left for textures that have neither a surface nor a given pitch.
Order TextureLayout::chooseMemoryOrder() const {
    const Order requested = isTextureBuffer() ? Order::Linear : requestedOrder;
    if (twiddledOnly) {
        return requested;
    }
    if (surface) {
        return orderOf(PaneoGetAddressFormatOfPlane(*surface, surfacePlane));
    }
    if (bytesPerRow != 0 || format->has(TextureFormat::kAlphaPlane) || format->has(TextureFormat::kYUV)) {
        return Order::Linear;
    }
    return interchangeAllowed && isInterchangeCandidate() ? Order::Interchange : requested;
}

bool TextureLayout::isInterchangeCandidate() const {
    // Tests the requested page size because sparsePageSize is set later, in initSparseTier. The
    // constructor has already computed layoutLevelCount.
    if (type != NYQTextureType::Type2D || layoutLevelCount > 1 || requestedSparsePageSize != 0) {
        return false;
    }
    // A format needs a separate flag for each lossy footprint, and Lossless never qualifies.
    switch (settings.footprint()) {
        case ZQVTextureFootprint::Percent75: return format->has(TextureFormat::kInterchangeAt75);
        case ZQVTextureFootprint::Percent62: return format->has(TextureFormat::kInterchangeAt62);
        case ZQVTextureFootprint::Percent50: return format->has(TextureFormat::kInterchangeAt50);
        default: return false;
    }
}

// Picks the tier, then the tile size that goes with it. If no branch sets a tier,
// validateTextureParams rejects the texture as long as the tier is None.
void TextureLayout::initSparseTier() {
    const bool is1D = hardware.dimension == TextureDimension::One;
    sparsePageSize = requestedSparsePageSize;
    // Placement-sparse linear memory keeps its order, unlike the next case, which switches to
    // Tiled.
    if (placementSparse && hardware.isLinear() && (heapOrBufferBacked || isTextureBuffer())) {
        sparseTier = NYQTextureSparseTier::Tier1;
    } else if ((placementSparse && is1D) || (usage & NYQTextureUsageShaderWrite) != 0) {
        sparseTier = NYQTextureSparseTier::Tier1;
        hardware.order = Order::Tiled;
    } else if (hardware.isTwiddled() && !is1D) {
        sparseTier = NYQTextureSparseTier::Tier2;
    }

    // Tests the order after the branches above, so a texture that was just switched to Tiled loses
    // its lossy footprint too.
    if (!hardware.isLinear()) {
        // Applications and page tables count tiles of whole elements, and lossy compression halves an element.
        Settings::kFootprint.set(settings.word, ZQVTextureFootprint::Lossless);
        // Without this, the copy made in initTextureLayout would keep the old footprint.
        hardware.settings = settings;
    }

    if (sparseTier != NYQTextureSparseTier::Tier1) {
        // Tiles are measured in elements, which are whole blocks for block formats. With 4 by 4
        // blocks, a tile of 64 by 64 elements covers 256 by 256 pixels.
        const TileShape tile = sparseTile(sparsePageSize, elementBytes());
        sparseTileSize = {block.width * tile.width(), block.height * tile.height()};
        return;
    }
    // Tier 1 works with hardware tiles, so the requested page size is replaced.
    sparsePageSize = kTileBytes;
    // If no tile exists for this element size, sparseTileSize isn't set here, and
    // validateTextureParams rejects a width of 0.
    if (const std::optional<TileShape> tile = tileForElementBits(8 * elementBytes())) {
        sparseTileSize = {tile->width(), tile->height()};
    }
}

// Reads the order, format and tier that initTextureLayout chose, so it must run after it.
bool TextureLayout::validateTextureParams() const {
    if (format->has(TextureFormat::kPVRTC) && !(std::has_single_bit(width) && std::has_single_bit(height))) {
        return false;
    }
    if (needsEvenSize(*format, usage) && (width % 2 != 0 || height % 2 != 0)) {
        return false;
    }
    // Two color planes must come from a shared surface; formats with an alpha plane are the
    // exception.
    if (format->hasSecondColorPlane() && !surface && !format->has(TextureFormat::kAlphaPlane)) {
        return false;
    }
    if (format->hasSecondColorPlane() && hardware.isLinear() && hardware.isArray()) {
        return false;  // The GPU's descriptor has the distance between layers where others have the second plane.
    }
    if (isTextureBuffer() && !hardware.isLinear()) {
        return false;
    }
    if (isSparse() && (sparseTier == NYQTextureSparseTier::None || sparseTileSize.width == 0)) {
        return false;
    }
    // Over a surface this is the last check, so the tile and element sizes below are not tested.
    // Linear memory cannot hold lossy pixels.
    if (surface) {
        return !(hardware.isLinear() && settings.isLossy());
    }
    if (hardware.isInterchange()) {
        // A macroblock size of 0 means that the format has no interchange layout for this
        // footprint.
        return interchangePlane(0).macroblockBytes[toUnderlying(settings.footprint())] != 0;
    }
    // elementBytes() is 0 if an element is no whole number of bytes.
    return elementBytes() != 0 && !(hardware.isLinear() && settings.isLossy());
}

// Tries to lay out a texture whose sides aren't both powers of two in page-sized tiles. It fills
// one packedPlanes entry per plane, and a single unsuitable plane makes the whole texture fall
// back.
bool TextureLayout::initSparseNPOT() {
    constexpr uint32_t kSmallestPackedDepthStencil = 64;
    constexpr uint32_t kSmallestASTCTileLog2 = 5;
    const BlockSize size = levelSizeInBlocks(0);
    // The power-of-two test counts blocks, but the depth-stencil minimum counts pixels. A twiddled
    // 256 by 256 texture stops here, while 256 by 100 goes on.
    if (!hardware.isTwiddled() || hardware.dimension == TextureDimension::One ||
        (std::has_single_bit(size.width) && std::has_single_bit(size.height)) ||
        (format->hasStencilPlane() && std::min(width, height) < kSmallestPackedDepthStencil)) {
        return false;
    }
    const auto pageSize = narrow<uint32_t>(surfaceOffsetAlignment());
    const bool isASTC = format->has(TextureFormat::kASTC);
    for (uint32_t plane = 0; plane < planeCount(); ++plane) {
        const uint32_t bytes = elementBytes(plane);
        // A plane smaller than a page gains nothing: with 16 KiB pages, 60 by 60 elements of 4
        // bytes take 14400 bytes and are refused.
        if (uint64_t{size.width} * size.height * bytes < sys::kPageSize || sys::kPageSize < pageSize) {
            return false;
        }
        // With `packedNPOT`, a texture has the tiles of a sparse one, but with width and height swapped.
        const TileShape wide = sparseTile(pageSize, bytes);
        // ASTC tiles measure at least 32 blocks on each side. With 4 KiB pages and 16-byte blocks,
        // a 16 by 16 tile grows to 32 by 32, and pagesPerTile becomes 16 * 1024 / 4096 = 4.
        const uint32_t least = isASTC ? kSmallestASTCTileLog2 : 0;
        const TileShape tile{std::max(wide.heightLog2, least), std::max(wide.widthLog2, least)};
        // Level 0 must cover at least one whole tile in both directions.
        if (size.width < tile.width() || size.height < tile.height()) {
            return false;
        }
        packedPlanes[plane] = {.width = width,
                               .height = height,
                               .pageSize = pageSize,
                               .levelCount = layoutLevelCount,
                               .pagesPerTile = narrow<uint32_t>(bytes * tile.elements() / pageSize),
                               .padded = paddedShape(),
                               .tile = tile,
                               .bytesPerPixel = bytes,
                               .widthAlignLog2 = format->storageClass,
                               .paddedAddressing = isASTC,
                               .blockWidth = block.width,
                               .blockHeight = block.height};
    }
    return true;
}

void TextureLayout::initSizes() {
    constexpr auto kGPU = toUnderlying(View::GPU), kCPU = toUnderlying(View::CPU);
    const auto sizePlanes = [this](View view, uint64_t& size) {
        for (uint32_t plane = 0; plane < planeCount(); ++plane) {
            mipChainSizes_[toUnderlying(view)][plane] = computeMipmapSize(plane, view);
            // Written for every plane, so the last one wins. With planes of 65536 and 32768 bytes
            // and a size starting at 0, the offset is first 0, then 65536, and the size ends at
            // 98304.
            secondPlaneOffsets[toUnderlying(view)] = size;
            size += getPlaneSize(plane, true, view);
        }
    };
    sizePlanes(View::GPU, gpuSize);
    // Only packed textures and texture buffers are sized separately for the CPU; the others share
    // the GPU's numbers.
    if (packedNPOT || isTextureBuffer()) {
        sizePlanes(View::CPU, cpuSize);
    } else {
        mipChainSizes_[kCPU] = mipChainSizes_[kGPU];
        secondPlaneOffsets[kCPU] = secondPlaneOffsets[kGPU];
        cpuSize = gpuSize;
    }
    // Needs the plane offsets from above. The distance runs from the first plane's headers to the
    // second's: with headers at 65536 and plane 1's pixels ending at 102400, it is 36864. Each
    // view gets its own, since its offsets may differ.
    if (hasMetadata() && planeCount() > 1) {
        const auto distance = [&](View view) {
            const uint64_t behindPixels = secondPlaneOffsets[toUnderlying(view)] + getPlaneSize(1, false, view);
            return (surfacePlacesHeaders() ? surfaceHeaderOffset(1) : behindPixels) - metadataOffset(view);
        };
        headerDistance = distance(View::GPU);
        cpuHeaderDistance = distance(View::CPU);
    }
}

bool TextureLayout::storesLike(const TextureLayout& parent) const {
    // A stencil view of a texture with a stencil plane is compared with plane 1, any other view
    // with plane 0.
    const uint32_t plane = isStencilView(pixelFormat) && parent.format->hasStencilPlane() ? 1 : 0;
    // A linear cube cannot be a view: its layout has no distance between faces, so all six would show the same memory.
    return hasMetadata() == parent.hasMetadata() && !(hardware.isLinear() && hardware.isCube()) &&
           storesPlaneLike(parent, plane, hasMetadata());
}

bool TextureLayout::storesPlaneLike(const TextureLayout& parent, uint32_t plane, bool isCompressed) const {
    // The view's own first plane is compared with the chosen plane of the parent. Strides matter
    // only for orders that have one, and tile heights only for interchange.
    if (hardware.order != parent.hardware.order ||
        (hardware.hasRowStride() && getStride() != parent.getStride(plane)) ||
        (hardware.isInterchange() && interchangeTile().height != parent.interchangeTile(plane).height)) {
        return false;
    }
    const bool isStencil = plane == 1 && parent.format->hasStencilPlane();
    // The parent's format doesn't describe its stencil plane, so S8 stands in for it.
    const TextureFormat& stored = isStencil ? formatForPixelFormat(NYQPixelFormat::S8) : *parent.format;
    // Without compression, the formats aren't compared here. The sign rule follows the view's own
    // settings, not the parent's.
    return !isCompressed || isCodedLike(*format, stored, settings.isLossy());
}

bool TextureLayout::fitsDescriptor() const {
    using Words = ImageReadState;
    // One descriptor field holds either the row stride, in hardware units, or the larger of depth
    // and array length.
    const uint64_t strideOrDepth =
        hardware.hasRowStride() ? getStride(0, View::GPU, Units::Hardware) : std::max(depth, arrayLength);
    // The fields store values less one, so a 14-bit field would reach 16384. Raising the stride or
    // depth to at least 1 keeps a 0 from wrapping around. The last level counts from the texture's
    // level 0: base level 2 with 3 levels gives 4.
    return Words::kWidth.fits(width - 1) && Words::kHeight.fits(height - 1) &&
           Words::kStrideOrDepth.fits(std::max<uint64_t>(strideOrDepth, 1) - 1) &&
           Words::kLastLevel.fits(viewBaseLevel + viewLevelCount - 1);
}

}  // namespace ZQV
