/*
 * Encodes copies and fills of buffers, textures, compression headers and indirect commands as
 * compute dispatches. A blit opens a KernelScope, binds its memory, images and a record to slots,
 * and ends in a dispatch. Apart from fast clears, writes to textures meet in dispatchToTexture,
 * which also sets the pipeline. The blits share compute_ and the tracker, which is given the
 * ranges that blits read and write, so that checkBarrierRequirement can tell whether a new one
 * must wait. Blits whose ranges the tracker is not given are ordered by explicit barriers instead.
 */
#include "blit/shader/zqvs_blit_context.h"

#include "programs/driver/zqvs_driver_pipelines.h"

namespace ZQV {
namespace {

using KernelScope = ComputeContext::DriverKernelScope;
using Slots = UberBlitSlots;

constexpr uint32_t kSide = TextureDispatchSize::kThreadgroupSide;

/// Whether `code` and the view both have integer channels.
bool takesIntegers(_BlitTextureFormat code, const TextureFormat& view) {
    using enum eZQVTextureFormatComponentType;
    return isIntegerElement(code) && view.writeComponentType != Unorm && view.writeComponentType != Snorm;
}

}  // namespace

// A classic encoder needs nothing here, because footprintOf gives the tracker its memory ranges
// and a reused temporary buffer shows up as a dependency. Otherwise those ranges are empty, so
// pieces that share such a buffer need this barrier.
void BlitContext::orderAfterEarlierPieces() {
    if (!isClassic_) {
        barrier();
    }
}

void BlitContext::copyBytes(BufferPosition destination, BufferPosition source, uint32_t length) {
    blitCDMBuffer(destination, source, length, 0);
}

// The pattern must not be empty: blitCDMBuffer takes a pattern size of 0 for a copy and would then
// read `length` bytes from the small placed value.
void BlitContext::fillBytes(BufferPosition destination, uint32_t length, std::span<const std::byte> pattern) {
    blitCDMBuffer(destination, placeValue(FillValue(pattern), ByteSplit::kWidestElement), length,
                  narrow<uint32_t>(pattern.size()));
}

void BlitContext::blitCDMBuffer(BufferPosition destination, BufferPosition source, uint32_t length,
                                uint32_t patternBytes) {
    const bool isFill = patternBytes != 0;
    const KernelScope scope(compute_, uberPipeline(UberBlitKind::ToBuffer));
    // A fill passes an empty source range, since its pattern lies in the driver's argument memory
    // and not in anything that an earlier blit wrote. The result can be ignored, as plain memory
    // is not marked sparse and so needs no barrier afterwards.
    checkBarrierRequirement(footprintOf({source.address, isFill ? 0 : length}),
                            footprintOf({destination.address, length}));
    bindMemory(Slots::kSource, source);
    bindMemory(Slots::kDestination, destination);

    // A copy's element size depends on both addresses, since each element is read at one and
    // written at the other. A fill can take the widest element, because its pattern was placed at
    // that width.
    const ByteSplit split(
        destination.address, length,
        isFill ? ByteSplit::kWidestElement : ByteSplit::elementBytesFor(destination.address, source.address));
    // Each part gets its own dispatch. The bindings stay as they are and only the record changes,
    // with one offset that serves both source and destination.
    split.forEachPart([&](uint32_t offset, uint32_t count, uint32_t elementBytes) {
        compute_.bindRecord(Slots::kRecord, BufferBlitRecord{.sourceOffset = offset,
                                                             .destinationOffset = offset,
                                                             .elementBytes = elementBytes,
                                                             .patternBytes = patternBytes});
        dispatchRow(count);
    });
}

void BlitContext::blitCDMSparseMiptail(const MiptailLocation& destination, const MiptailLocation& source) {
    // The tracker is given no ranges for this blit, so it can't find a dependency on earlier ones.
    // All tracked writes are waited for instead.
    waitForTrackedBlits();
    const KernelScope scope(compute_, uberPipeline(UberBlitKind::SparseMiptail));
    bindMemory(Slots::kSource, {source.address, source.resources.main});
    bindMemory(Slots::kDestination, {destination.address, destination.resources.main});
    compute_.bindRecord(Slots::kRecord, MiptailBlitRecord{source.offsetInPage, destination.offsetInPage});
    dispatchRow(1);
    barrierIfConcurrent();
    compute_.encodeBarrier();
}

// Copies or resets a run of commands with one thread for each. The ranges are not given to the
// tracker, so the method waits for tracked writes first and, in a concurrent encoder, puts a
// barrier after itself.
void BlitContext::blitICBCommon(const CommandBlit& blit) {
    if (blit.count == 0) {
        return;
    }
    waitForTrackedBlits();
    const KernelScope scope(compute_, uberPipeline(UberBlitKind::IndirectCommands));
    bindMemory(Slots::kDestinationCommands, blit.destination);
    bindMemory(Slots::kSourceCommands, blit.source);
    compute_.bindRecord(Slots::kRecord, ICBBlitRecord{blit.destinationIndex, blit.sourceIndex, blit.isCompute,
                                                      blit.isCopy() ? ICBBlitOpType::Copy : ICBBlitOpType::Reset});
    dispatchRow(blit.count);
    barrierIfConcurrent();
}

// Without a box, the region is the whole of the destination's slice z. The scope is opened without
// a pipeline, because dispatchToTexture sets the one for the chosen kind.
void BlitContext::copyImage(const BlitImage& destination, uint32_t z, const BlitImage& source, const BlitRegion* box,
                            BlitFlags flags) {
    const BlitRegion region = box ? *box : BlitRegion::whole(destination.view, z);
    const bool isScaled = flags.filter == BlitFilter::Linear;
    const KernelScope scope(compute_);
    bindImage(Slots::kSourceTexture, source, region.sourceZ);
    if (isScaled) {
        compute_.setSamplerWord(0, blitSamplerWord(flags.filter));
    }
    dispatchToTexture(isScaled ? UberBlitKind::ScaledTextureToTexture : UberBlitKind::TextureToTexture, destination,
                      region,
                      {.sourceX = region.sourceX,
                       .sourceY = region.sourceY,
                       .sourceSlice = region.sourceZ,
                       .destinationSlice = z,
                       .scale = isScaled ? source.scaleTo(destination) : std::array<float, 3>{},
                       .sourceIs3D = source.view.hardware.is3D(),
                       .isScaled = isScaled},
                      footprintOf(source, region.sourceZ), isClassic_ && flags.isFlagged);
}

// Picks one of three ways. Rows bound for a buffer with an integer format code, but from a view
// that can't be read as integers, take the detour through copyNormalizedRows. Other copies to a
// buffer go straight there, and copies to a texture use blitCDMBufferToTexture.
void BlitContext::copyRows(const RowCopy& copy) {
    const bool toBuffer = copy.direction == Direction::ToBuffer;
    if (toBuffer && isIntegerElement(copy.format.code) && !takesIntegers(copy.format.code, *copy.image.view.format)) {
        copyNormalizedRows(copy);
    } else if (toBuffer) {
        blitCDMTextureToBuffer(copy);
    } else {
        blitCDMBufferToTexture(copy.image, copy.destinationZ, copy.region, copy.format.code, copy.rows,
                               copy.image.bytesPerElement());
    }
}

/// Copies normalised pixels through a temporary buffer. There, they can be read as integers, which the program for rows
/// requires.
void BlitContext::copyNormalizedRows(const RowCopy& copy) {
    const uint32_t elementBytes = copy.image.bytesPerElement();
    const BlitViewFormat plain = getTextureViewFormat(elementBytes, 1, NYQPixelFormat::Invalid, 0,
                                                      BlitFormatAliasType::Uncompressed, /*wide=*/false);
    // The strips are sized by the row width and element size. The last one in each direction is
    // cut to what is left: with strips 128 wide, a region 300 wide is copied in widths of 128, 128
    // and 44.
    const BounceStrips strips(copy.region.width, elementBytes);
    const auto width = narrow<uint32_t>(strips.width), height = narrow<uint32_t>(strips.height);
    for (uint32_t y = 0; y < copy.region.height; y += height) {
        for (uint32_t x = 0; x < copy.region.width; x += width) {
            BlitRegion strip = copy.region;
            strip.width = std::min(width, copy.region.width - x);
            strip.height = std::min(height, copy.region.height - y);
            strip.sourceX += x;
            strip.sourceY += y;
            const BufferPosition bounce = getBlitBounceBuffer();
            const BlitImage rows(compute_.device, {bounce, strips.pitch}, copy.format.pixelFormat,
                                 {strip.width, strip.height}, RowAccess::Write);
            // The temporary buffer may be the one that the previous strip used, so that strip must
            // have been read before this one overwrites it. The second call, after copyImage,
            // makes the new pixels visible to the read that follows.
            orderAfterEarlierPieces();
            copyImage(rows, 0, copy.image, &strip, {});
            orderAfterEarlierPieces();
            // Shows the same bytes in a format chosen by element size alone, so the bits reach the
            // destination without another conversion.
            const BlitImage integers(compute_.device, {bounce, strips.pitch}, plain.pixelFormat,
                                     {strip.width, strip.height}, RowAccess::Read);
            // Finds the strip's place in the caller's rows. With 4-byte elements and 1024 bytes
            // per row, a strip at x = 128, y = 2 starts at 2 * 1024 + 128 * 4 = 2560. The region
            // below has no source offset, as the strip starts at the beginning of the temporary
            // buffer.
            const BufferPosition first = copy.rows.first + y * copy.rows.bytesPerRow + x * elementBytes;
            blitCDMTextureToBuffer({.direction = Direction::ToBuffer,
                                    .image = integers,
                                    .format = plain,
                                    .rows = {first, copy.rows.bytesPerRow},
                                    .region = {.width = strip.width, .height = strip.height},
                                    .destinationZ = 0});
        }
    }
}

// Runs the same program as buffer copies. The cleared kSource slot and the format code in the
// record set the two uses apart, so both must be set here.
void BlitContext::blitCDMTextureToBuffer(const RowCopy& copy) {
    const BlitRegion& region = copy.region;
    const uint32_t bytesPerTexel = copy.image.bytesPerElement();
    const KernelScope scope(compute_, uberPipeline(UberBlitKind::ToBuffer));
    const bool needsBarrierAfter = checkBarrierRequirement(footprintOf(copy.image, region.sourceZ),
                                                           footprintOf(copy.rows.rangeOf(region, bytesPerTexel)));
    bindImage(isIntegerElement(copy.format.code) ? Slots::kIntegerSourceTexture : Slots::kSourceTexture, copy.image,
              region.sourceZ);
    bindMemory(Slots::kSource, {});  // Cleared, as the slot may still hold an earlier copy's source.
    bindMemory(Slots::kDestination, copy.rows.first);
    compute_.bindRecord(Slots::kRecord, TextureToBufferRecord{.sourceX = region.sourceX,
                                                              .sourceY = region.sourceY,
                                                              .sourceSlice = region.sourceZ,
                                                              .bytesPerTexel = bytesPerTexel,
                                                              .bytesPerRow = narrow<uint32_t>(copy.rows.bytesPerRow),
                                                              .formatCode = toUnderlying(copy.format.code),
                                                              .sourceIs3D = copy.image.view.hardware.is3D()});
    // maxThreads() asks the current pipeline, so the scope must already have set it. If the side
    // were 8 and the limit 512, the largest threadgroup would be 8 x 64.
    dispatch({region.width, region.height}, {kSide, maxThreads() / kSide});
    if (needsBarrierAfter) {
        compute_.encodeBarrier();
    }
}

// Serves fills as well as copies. A fill passes 0 for bytesPerTexel, so that the texels of a row
// all take the same placed value.
void BlitContext::blitCDMBufferToTexture(const BlitImage& image, uint32_t z, const BlitRegion& region,
                                         _BlitTextureFormat code, const BufferImages& rows, uint32_t bytesPerTexel,
                                         BlitFlags flags) {
    const KernelScope scope(compute_);
    bindMemory(Slots::kSource, rows.first);
    dispatchToTexture(takesIntegers(code, *image.view.format) ? UberBlitKind::BufferToIntegerTexture
                                                              : UberBlitKind::BufferToFloatTexture,
                      image, region,
                      {.destinationSlice = z,
                       .bytesPerTexel = bytesPerTexel,
                       .bytesPerRow = narrow<uint32_t>(rows.bytesPerRow),
                       .formatCode = toUnderlying(code),
                       .sourceIsBuffer = 1},
                      footprintOf(rows.rangeOf(region, bytesPerTexel)), !isClassic_ && flags.isFlagged);
}

// Completes the record and encodes the dispatch. The caller supplies the source fields and
// destinationSlice, which is needed here for both the footprint and the binding. The destination's
// position, size and alignment are filled in from the region and the view.
void BlitContext::dispatchToTexture(UberBlitKind kind, const BlitImage& image, const BlitRegion& region,
                                    TextureBlitRecord record, const Footprint& source, bool isFlagged) {
    const TextureDispatchSize size(&image.view, region);
    record.destinationX = region.destinationX;
    record.destinationY = region.destinationY;
    record.offsetX = size.offset.width;
    record.offsetY = size.offset.height;
    record.width = region.width;
    record.height = region.height;
    record.alignedThreadgroupWidth = size.alignedThreadgroup.width;
    record.alignedThreadgroupHeight = size.alignedThreadgroup.height;
    record.destinationIs3D = image.view.hardware.is3D();

    const bool needsBarrierAfter = checkBarrierRequirement(source, footprintOf(image, record.destinationSlice));
    compute_.setPipelineCommon(uberPipeline(kind));
    // The imageblock has the size of the aligned threadgroup that the record reports, so the two
    // must change together.
    compute_.setImageblockSize(size.alignedThreadgroup.width, size.alignedThreadgroup.height);
    compute_.bindRecord(Slots::kTextureRecord, record);
    bindImage(Slots::kDestinationTexture, image, record.destinationSlice);
    dispatch(size.grid, size.threadgroup);
    // At most one barrier is encoded. A flagged blit gets the ResourceAlias barrier, and otherwise
    // only a sparse one needs a barrier afterwards. Both go through barrier(), which also empties
    // the tracker.
    if (isFlagged) {
        compute_.record().hasFlaggedTextureBlit = 1;
        barrier(eZQVBarrierVisibility::ResourceAlias);
    } else if (needsBarrierAfter) {
        barrier();
    }
}

void BlitContext::fillImage(const BlitImage& image, uint32_t z, const BlitRegion& region, const BlitViewFormat& format,
                            const FillValue& value, FillPart part) {
    // For the edges of a compressed level with large tiles, the value is placed at four times the
    // element size: 16 bytes for a 4-byte element. Other fills place one element.
    const bool isWide = part == FillPart::CompressedEdge && image.view.hasLargeTiles();
    const BufferPosition texel = placeValue(value, image.bytesPerElement() * (isWide ? 4 : 1));
    blitCDMBufferToTexture(image, z, region, format.code, {texel}, 0);
}

// The arguments are bound once and shared by the dispatches, which differ in program, address and
// width. There is no wait at the start: fillCompressedLevel calls barrierBeforeFastClear before it
// gets here. The tracker never learns of these writes, so the barrier at the end must stay, or
// later blits would not wait for them.
void BlitContext::fastClear(const FastClear& clear) {
    const KernelScope scope(compute_);
    compute_.bindRecord(Slots::kSource, clear.arguments);
    clear.forEachDispatch([&](uint32_t key, GpuAddress address, uint32_t threadsAcross) {
        compute_.setPipelineCommon(findOrCreateComputeFastClearPipeline(compute_.device, BlitFastClearProgramKey(key)));
        bindMemory(Slots::kDestination, {address, &clear.target.object});
        dispatch({threadsAcross, clear.rows}, {kSide, kSide});
        barrierIfConcurrent();
    });
    barrier();
}

void BlitContext::markHeadersUncompressed(const BlitImage& headers, uint16_t marker) {
    // Puts the 16-bit marker in both halves of the word, so 0x1234 becomes 0x12341234. Slice 0 is
    // passed because the caller made the image for the depth slice it wants.
    fillHeaders(headers, 0, uint32_t{marker} << 16 | marker);
}

void BlitContext::clearHeaders(const BlitImage& headers, uint32_t z) {
    fillHeaders(headers, z, 0);
}

// Writes headers as if they were RGBA32 texels, through the same path as an ordinary fill. The
// word is placed at the widest element size, so that a whole texel can be read from it.
void BlitContext::fillHeaders(const BlitImage& headers, uint32_t z, uint32_t word) {
    const FillValue value(std::as_bytes(std::span(&word, 1)));
    blitCDMBufferToTexture(headers, z, BlitRegion::whole(headers.view, 0), _BlitTextureFormat::RGBA32,
                           {placeValue(value, ByteSplit::kWidestElement)}, 0);
}

// A sparse image gets no ranges, only the flag that makes checkBarrierRequirement order it with
// full barriers.
BlitContext::Footprint BlitContext::footprintOf(const BlitImage& image, uint32_t z) const {
    return image.view.isSparse() ? Footprint{{}, true} : Footprint{image.footprint(z)};
}

// Only a classic encoder tracks plain memory. The empty range used otherwise can't overlap
// anything, so it never causes a barrier.
BlitContext::Footprint BlitContext::footprintOf(GPUVirtualAddressRange memory) const {
    return {{isClassic_ ? memory : GPUVirtualAddressRange{}}};
}

/// Blits of a sparse texture get barriers before and after, since the driver doesn't know which pages they touch.
bool BlitContext::checkBarrierRequirement(const Footprint& source, const Footprint& destination) {
    // A result of true obliges the caller to encode a barrier after its dispatch. The blit is not
    // given to the tracker, so later blits would not wait for it otherwise.
    if (source.isSparse || destination.isSparse) {
        waitForTrackedBlits();
        return true;
    }
    if (tracker.checkDependentBlits(source.data, destination.data, source.headers, destination.headers)) {
        // This is not barrier(), which would clear the tracker. The tracker has just been given
        // the ranges of the blit about to run, and later blits must still be checked against them.
        compute_.encodeBarrier();
    }
    return false;
}

void BlitContext::barrier(eZQVBarrierVisibility visibility) {
    compute_.encodeBarrier(visibility);
    // Everything encoded so far now comes before what follows, so the old ranges would only cause
    // needless barriers.
    tracker.clear();
}

void BlitContext::waitForTrackedBlits() {
    if (tracker.hasWrites()) {
        barrier();
    }
}

// Leaves the tracker as it is, unlike barrier(). In a serial encoder, dispatches already run in
// order and nothing is encoded.
void BlitContext::barrierIfConcurrent() {
    if (compute_.isConcurrent()) {
        compute_.encodeBarrier();
    }
}

const ComputePipeline& BlitContext::uberPipeline(UberBlitKind kind) const {
    return findOrCreateUberBlitPipeline(compute_.device, UberBlitProgramKey(toUnderlying(kind)));
}

// Makes two separate choices. The driver's own memory is not handed to retainResource, while the
// application's is. The result is what the binding calls receive: the resource itself in a classic
// encoder or for the driver's memory, and otherwise null.
const NYQResource* BlitContext::retain(const NYQResource* resource) {
    // In an NYQ4 encoder, the application keeps its own resources resident. The driver's memory must still be listed.
    const bool isDrivers = resource == compute_.dataBufferResource() || isBounceBuffer(resource);
    compute_.retainResource(isDrivers ? nullptr : resource);
    return isClassic_ || isDrivers ? resource : nullptr;
}

void BlitContext::bindMemory(uint32_t slot, BufferPosition position) {
    compute_.bindAddress(slot, position.address, retain(position.resource));
}

void BlitContext::bindImage(uint32_t slot, const BlitImage& image, uint32_t z) {
    const Texture& view = image.view;
    // A 3D view goes in the slot after the one for other views, so that slot must stay free. The
    // sourceIs3D and destinationIs3D fields of the records follow the same test and must agree
    // with it.
    slot += view.hardware.is3D();
    TextureArgument argument = TextureArgument::of(view);
    argument.readDescriptor = image.descriptorAt(view.readDescriptor, z);
    argument.writeDescriptor = image.descriptorAt(view.writeDescriptor, z);
    compute_.resourceGroupUsage.setResource(image.object, ResourceGroupBindingType::ComputeTexture, slot);
    compute_.setTextureInternal(slot, argument, retain(image.resources.main), view.hasMetadata());
}

// An empty grid encodes nothing. The threadgroup is cut down to the grid: for a grid of 100 x 3
// and a largest threadgroup of 8 x 8, it is 8 x 3.
void BlitContext::dispatch(BlockSize grid, BlockSize largestThreadgroup) {
    if (grid.width == 0 || grid.height == 0) {
        return;
    }
    // The work is recorded under the blit stage, although a compute kernel does it.
    compute_.barriers.stages.work |= kStageBlit;
    compute_.executeKernelThreadsInternal(
        {grid.width, grid.height, 1},
        {std::min(grid.width, largestThreadgroup.width), std::min(grid.height, largestThreadgroup.height), 1});
}

uint32_t BlitContext::maxThreads() const {
    return compute_.pipeline()->variant().max_total_threads_per_threadgroup;
}

// Pairs the address with the data buffer's resource, by which retain() recognises the memory as
// the driver's.
BufferPosition BlitContext::placeValue(const FillValue& value, size_t bytes) {
    const GpuAddress address = value.place(compute_.pools, Pool::Arguments, bytes);
    return {address, compute_.dataBufferResource()};
}

}  // namespace ZQV
