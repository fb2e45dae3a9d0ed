// Legacy blits that run as compute kernels.
#include "blit/legacy/zqvs_legacy_blit_context.h"
#include "programs/driver/zqvs_driver_programs.h"
#include "programs/render_targets/zqvs_framebuffer_compiler_config.h"
#include "programs/variants/zqvs_compute_variant.h"

namespace ZQV {
namespace {

using KernelKey = BlitComputeKey;

/// The key of the program that copies or fills a buffer in elements of this size.
uint32_t plainMemoryKey(KernelKey::Source source, uint32_t elementBytes) {
    // The element size enters the key as the legacy code of an uncompressed view format with that
    // many bytes.
    const BlitViewFormat element =
        getTextureViewFormat(elementBytes, 1, {}, 0, BlitFormatAliasType::Uncompressed, false);
    // Leaves kHasTexture unset, unlike the keys that blitCDM() builds, so that a memory-only
    // program is not taken for one that copies rows between a buffer and an image.
    return KernelKey::kSource(source) | KernelKey::kToBuffer(1) | KernelKey::kFormat(element.legacyCode);
}

// A fill passes an empty position as its source. This gives an empty set of resources for it, so
// callers can bind both sides without a special case.
BlitResources resourcesOf(BufferPosition position) {
    return position.resource ? BlitResources(*position.resource) : BlitResources();
}
BlitResources resourcesOf(const BlitImage* image) {
    return image->resources;
}
BlitResources resourcesOf(const BufferImages* rows) {
    return resourcesOf(rows->first);
}
// The bytes of a fill value are copied to the argument pool when the launch is built, so the
// caller has no resource to bind for them.
BlitResources resourcesOf(const FillValue*) {
    return {};
}

/// For std::visit() on a KernelBlit's source or destination. Returns the memory that the blit touches there.
struct FootprintOf {
    // The footprint depends on the slice only. The region does not narrow it, unlike the range of
    // buffer rows below.
    BlitFootprint operator()(const BlitImage* image) const { return image->footprint(z); }
    BlitFootprint operator()(const BufferImages* rows) const { return {rows->rangeOf(region, bytesPerElement)}; }
    BlitFootprint operator()(const FillValue*) const { return {}; }

    // Held by reference, so the region must outlive the visitor. The slice is passed apart from
    // it, because the source takes its slice from the region and the destination takes it from the
    // blit.
    const BlitRegion& region;
    uint32_t z;
    uint64_t bytesPerElement;
};

// Returns null if the variant holds another alternative, so callers can test the kind of a side
// and fetch it in one step.
template <class T>
const T* sideAs(const auto& side) {
    const auto* object = std::get_if<const T*>(&side);
    return object ? *object : nullptr;
}

// The state describes the destination as render target 0 and becomes part of the program's key, so
// destinations whose state differs get different variants.
_ZQKDrawBufferState drawBufferStateOf(const Texture& destination) {
    FramebufferCompilerConfig config;
    config.setRenderTarget(0, *destination.format);
    config.rasterSampleCount = config.storageSampleCount = narrow<uint8_t>(destination.sampleCount);
    config.buildDrawBufferState();
    return config.drawBufferState;
}

}  // namespace

// Edits a local copy of the words, so the descriptor kept in the view still has its full range of
// levels.
TextureWords sourceDescriptorOf(const BlitImage& image, uint32_t z) {
    TextureWords words = image.descriptorAt(image.view.readDescriptor, z);
    // The level fields are touched only if the first word says that the descriptor has them. A
    // range of levels 2 to 5, for example, becomes 2 to 2.
    if (SurfaceWords::kHasLevels.get(words[0])) {
        // The view of a sparse texture also has the smaller levels, but a blit reads only the first.
        SurfaceWords::kLastLevel.set(words[2], SurfaceWords::kFirstLevel.get(words[2]));
    }
    return words;
}

// Null means that the blit writes to buffer rows. blitCDM() and launchOf() both rely on this to
// choose the kind of destination.
const BlitImage* LegacyBlitContext::KernelBlit::destinationImage() const {
    return sideAs<BlitImage>(destination);
}

const BlitImage* LegacyBlitContext::KernelBlit::sourceImage() const {
    return sideAs<BlitImage>(source);
}

// The empty pattern is what tells blitCDMBuffer() to copy instead of fill.
void LegacyBlitContext::copyBytes(BufferPosition destination, BufferPosition source, uint32_t length) {
    blitCDMBuffer(destination, source, length, {});
}

// The pattern must have at least one byte, since an empty one stands for a copy.
void LegacyBlitContext::fillBytes(BufferPosition destination, uint32_t length, std::span<const std::byte> pattern) {
    blitCDMBuffer(destination, {}, length, pattern);
}

// Splits the range into an unaligned head, a body of wide elements and a tail, and emits a
// dispatch for each part within one compute pass. The programs are looked up before the pass
// begins, because the binding callback needs them.
void LegacyBlitContext::blitCDMBuffer(BufferPosition destination, BufferPosition source, uint32_t length,
                                      std::span<const std::byte> pattern) {
    constexpr uint32_t kThreadgroup = 1024;
    const BlitTraceScope trace(context());
    const bool isFill = !pattern.empty();
    const KernelKey::Source kind = isFill ? KernelKey::kFill : KernelKey::kBuffer;
    // A copy needs an element size that suits both addresses. A fill has no source address to
    // respect, so it can use the widest element.
    const ByteSplit split(
        destination.address, length,
        isFill ? ByteSplit::kWidestElement : ByteSplit::elementBytesFor(destination.address, source.address));

    // Gives null for a part that the split does not have, so no variant is looked up or compiled
    // for it.
    const auto programIf = [&](bool isNeeded, uint32_t key) {
        return isNeeded ? &findOrCreateBlitProgramVariant(context().device, BlitComputeProgramKey({}, key)) : nullptr;
    };
    // With a pattern of one byte, each byte written is the same, so the byte program needs the
    // long pattern variant only from two bytes up.
    const BlitComputeProgramVariant* bytes =
        programIf(split.head + split.tail != 0, plainMemoryKey(kind, 1) | KernelKey::kLongPattern(pattern.size() > 1));
    const BlitComputeProgramVariant* elements = programIf(split.body != 0, plainMemoryKey(kind, split.elementBytes));
    // Binds both programs at once, since the parts share the pass. Either pointer can be null
    // here.
    const auto bind = [&] {
        commands.bindResources(resourcesOf(destination), resourcesOf(source), kKernelBlitUsages);
        for (const BlitComputeProgramVariant* program : {bytes, elements}) {
            if (program) {
                commands.bindProgramResources(*program);
            }
        }
    };
    // Without a pass there is nothing to encode into, so the blit ends before it touches the
    // tracker.
    if (!commands.beginComputePassIfNeeded(bind)) {
        return;
    }
    // One check covers the whole range, ahead of the first part. A fill reads no tracked memory,
    // so its source range has length 0.
    if (commands.tracker.checkDependentBlits({source.address, isFill ? 0 : length}, {destination.address, length})) {
        commands.encodeBarrier();
    }

    // An aligned part of the fill can begin at any byte of the pattern, and so gets a rotated copy of the pattern.
    const auto valueFrom = [&](uint32_t offset) {
        // The pattern can be at most kWidestElement bytes long, or the rotated copy would overrun
        // this array.
        std::array<std::byte, ByteSplit::kWidestElement> turned{};
        // With the two-byte pattern AB CD and offset 3, 3 % 2 = 1, so the copy begins at the
        // second byte and reads CD AB. This keeps the pattern in phase with the start of the
        // destination across all parts.
        std::ranges::rotate_copy(pattern, pattern.begin() + offset % pattern.size(), turned.begin());
        return FillValue(std::span(turned).first(pattern.size()))
            .place(context().pools, Pool::Arguments, split.elementBytes);
    };
    split.forEachPart([&](uint32_t offset, uint32_t count, uint32_t elementBytes) {
        // The element size alone tells the body from the head and tail. If the body's elements are
        // single bytes, the split must leave no head or tail, since those would pick the body's
        // program too.
        const BlitComputeProgramVariant& program = elementBytes == split.elementBytes ? *elements : *bytes;
        // In a fill, the source address is that of the rotated pattern in the argument pool. In a
        // copy, both addresses advance by the same offset.
        BlitKernelLaunch launch{.driver = {.sourceAddress = isFill ? valueFrom(offset) : source.address + offset,
                                           .destinationAddress = destination.address + offset,
                                           .threadgroupMemoryBytes = program.threadgroupBytes()}};
        launch.setGrid({count, 1, 1}, {kThreadgroup, 1, 1});
        commands.emitComputeProgramVariantArguments(program, launch);
    });
}

// Runs one dispatch that copies or fills an image, or copies an image to buffer rows. The order
// matters: the key selects the program, the pass binds it, hazards with earlier blits are settled,
// and only then is the dispatch emitted.
void LegacyBlitContext::blitCDM(const KernelBlit& blit) {
    const BlitTraceScope trace(context());
    const BlitImage* to = blit.destinationImage();
    const BlitImage* from = blit.sourceImage();
    const bool isFill = std::holds_alternative<const FillValue*>(blit.source);
    // Without a region the blit covers the whole destination view, so the destination must then be
    // an image. A blit to buffer rows has to bring a region.
    const BlitRegion region = blit.region ? *blit.region : BlitRegion::whole(to->view, blit.destinationZ);
    const TextureDispatchSize size(to ? &to->view : nullptr, region);

    // The key records the shape of the blit, so that each variant holds only the code it needs. A
    // destination with 4 samples is stored as 2, its logarithm. Partial blocks are flagged when
    // the grid differs from the region, as when a 10 by 4 region is dispatched as 16 by 4.
    const uint32_t word =
        KernelKey::kSource(from     ? KernelKey::kTexture
                           : isFill ? KernelKey::kFill
                                    : KernelKey::kBuffer) |
        KernelKey::kHasSource(!isFill) | KernelKey::kToBuffer(!to) |
        KernelKey::kSourceIs3D(from && from->view.hardware.is3D()) |
        KernelKey::kDestinationIs3D(to && to->view.hardware.is3D()) |
        KernelKey::kSampleCountLog2(to ? ceilLog2(to->view.sampleCount) : 0) | KernelKey::kFormat(blit.format) |
        KernelKey::kHasRegion(blit.region != nullptr) | KernelKey::kHasSourceOrigin(region.hasSourceOrigin()) |
        KernelKey::kHasPartialBlocks(blit.region && size.grid != BlockSize{region.width, region.height}) |
        KernelKey::kFilters(blit.flags.filter) | KernelKey::kHasTexture(1);
    // Buffer rows have no render target format, so a blit to them uses an empty draw buffer state.
    const BlitComputeProgramVariant& program = findOrCreateBlitProgramVariant(
        context().device, BlitComputeProgramKey(to ? drawBufferStateOf(to->view) : _ZQKDrawBufferState{}, word));

    // The generic lambda lets std::visit() pick the resourcesOf() overload for whichever kind each
    // side holds.
    const auto bind = [&] {
        const auto resources = [](const auto* side) { return resourcesOf(side); };
        commands.bindResources(std::visit(resources, blit.destination), std::visit(resources, blit.source),
                               kKernelBlitUsages);
        commands.bindProgramResources(program);
    };
    if (!commands.beginComputePassIfNeeded(bind)) {
        return;
    }
    const bool readsSparse = from && from->view.isSparse();
    // Either side being sparse calls for the sparse state, though only a sparse source changes the
    // way the blit is synchronized below.
    commands.sparse.setupSparseStateForCompute(readsSparse || (to && to->view.isSparse()));

    // A blit that reads a sparse texture gives the tracker no footprint. It therefore waits for
    // all the tracked blits first, and ends with its own barrier below so that later work is
    // ordered after it.
    if (readsSparse) {
        commands.waitForTrackedBlits();
    } else {
        const uint64_t elementBytes = blit.image().bytesPerElement();
        // Source and destination can lie in different slices, so each visitor gets its own z.
        const BlitFootprint read = std::visit(FootprintOf{region, region.sourceZ, elementBytes}, blit.source);
        const BlitFootprint written =
            std::visit(FootprintOf{region, blit.destinationZ, elementBytes}, blit.destination);
        // Headers are checked along with the data, since a compressed image can conflict with an
        // earlier blit through either.
        if (commands.tracker.checkDependentBlits(read.data, written.data, read.headers, written.headers)) {
            commands.encodeBarrier();
        }
    }
    BlitKernelLaunch launch = launchOf(blit, region, size);
    // Set here because launchOf() is not given the program.
    launch.driver.threadgroupMemoryBytes = program.threadgroupBytes();
    commands.emitComputeProgramVariantArguments(program, launch);
    if (readsSparse) {
        commands.encodeBarrier(blit.flags.flushesWrites);
    }
    commands.markComputePass(blit.flags);
}

// Translates the blit into descriptors for the image sides and addresses for the buffer sides. It
// also places a fill value in the argument pool, so each call takes pool memory.
BlitKernelLaunch LegacyBlitContext::launchOf(const KernelBlit& blit, const BlitRegion& region,
                                             const TextureDispatchSize& size) {
    // Rounds up after the cap, so that a threadgroup always spans whole alignment units. An extent
    // of 5 under the cap, with an alignment of 4, gives 8 threads.
    const auto threadsFor = [](uint32_t extent, uint32_t alignment) {
        return alignUp(std::min(extent, TextureDispatchSize::kThreadgroupSide), alignment);
    };
    const BlockSize group{threadsFor(region.width, size.alignment.width),
                          threadsFor(region.height, size.alignment.height)};
    const uint32_t elementBytes = blit.image().bytesPerElement();
    BlitKernelLaunch launch{.arguments = {.sampler = blitSamplerWord(blit.flags.filter)},
                            .driver = {.threadsPerThreadgroup = {group.width, group.height, 1},
                                       .threadsPerGrid = {size.grid.width, size.grid.height, 1},
                                       .sourceOrigin = PackedPair::of(region.sourceX, region.sourceY),
                                       .destinationOrigin = PackedPair::of(region.destinationX, region.destinationY),
                                       .regionExtent = PackedPair::of(region.width, region.height),
                                       .offsetInGrid = PackedPair::of(size.offset.width, size.offset.height),
                                       .sourceSlice = region.sourceZ,
                                       .destinationSlice = blit.destinationZ},
                            .imageblock = group};
    BlitComputeDriverTable& driver = launch.driver;
    // Also sets the row length as a side effect. The table has one such field, so only one side of
    // a blit can be buffer rows. With 4096 bytes per row and 4-byte elements, the length is 1024.
    const auto addressOf = [&](const BufferImages& rows) {
        driver.elementsPerRow = narrow<uint32_t>(rows.bytesPerRow / elementBytes);
        return rows.first.address;
    };

    const BlitImage* to = blit.destinationImage();
    if (to) {
        launch.arguments.destination = to->descriptorAt(to->view.writeDescriptor, blit.destinationZ);
        launch.arguments.destinationRead = sourceDescriptorOf(*to, blit.destinationZ);
        driver.destinationExtent = PackedPair::of(to->view.bindState.width, to->view.bindState.height);
    } else {
        driver.destinationAddress = addressOf(*std::get<const BufferImages*>(blit.destination));
    }
    if (const BlitImage* from = blit.sourceImage()) {
        launch.arguments.source = sourceDescriptorOf(*from, region.sourceZ);
        driver.sourceLevel = from->view.viewBaseLevel;
        // A copy to a buffer has no destination image to scale to, so the source is measured
        // against itself.
        driver.scale = from->scaleTo(to ? *to : *from);
    } else if (const FillValue* value = sideAs<FillValue>(blit.source)) {
        driver.sourceAddress = value->place(context().pools, Pool::Arguments, elementBytes);
    } else {
        // Only buffer rows remain here, as images and fill values were handled above.
        driver.sourceAddress = addressOf(*std::get<const BufferImages*>(blit.source));
    }
    return launch;
}

// Copies sparse memory with the plain buffer program in the widest elements. A nonzero offset
// within the page marks a side as lying in a miptail and selects the matching variant.
void LegacyBlitContext::blitCDMSparseMiptail(const MiptailLocation& destination, const MiptailLocation& source) {
    const BlitTraceScope trace(context());
    const uint32_t word = plainMemoryKey(KernelKey::kBuffer, ByteSplit::kWidestElement) |
                          KernelKey::kSourceInTail(source.offsetInPage != 0) |
                          KernelKey::kDestinationInTail(destination.offsetInPage != 0);
    const auto& program = findOrCreateBlitProgramVariant(context().device, BlitComputeProgramKey({}, word));

    // The tracker is not told of these ranges, so the copy waits for the tracked blits beforehand
    // and puts a barrier after itself.
    commands.waitForTrackedBlits();
    const auto bind = [&] {
        commands.bindResources(destination.resources, source.resources, kKernelBlitUsages);
        commands.bindProgramResources(program);
    };
    if (!commands.beginComputePassIfNeeded(bind)) {
        return;
    }
    commands.sparse.setupSparseStateForCompute(source.isSparse || destination.isSparse);
    BlitKernelLaunch launch{
        .driver = {.elementsPerRow = 1,
                   .sourceAddress = source.address,
                   .destinationAddress = destination.address,
                   .offsetInPage = source.offsetInPage != 0 ? source.offsetInPage : destination.offsetInPage,
                   .threadgroupMemoryBytes = program.threadgroupBytes()}};
    commands.emitComputeProgramVariantArguments(program, launch);
    commands.encodeBarrier();
}

// Clears a compressed image with two programs, one for headers and one for texels, in a single
// pass. Both are bound up front because the dispatches can use either.
void LegacyBlitContext::fastClear(const FastClear& clear) {
    constexpr CDM::Extent kThreadgroup{32, 1, 1};
    const auto& headers = findOrCreateBlitProgramVariant(context().device, BlitFastClearProgramKey(clear.headerKey));
    const auto& texels = findOrCreateBlitProgramVariant(context().device, BlitFastClearProgramKey(clear.texelKey));
    const auto bind = [&] {
        commands.bindResources(clear.target.object, {}, kKernelBlitUsages);
        commands.bindProgramResources(texels);
        commands.bindProgramResources(headers);
    };
    if (!commands.beginComputePassIfNeeded(bind)) {
        return;
    }
    // The clear's arguments are stored once and shared. The dispatches differ only in their
    // address, width and program.
    const GpuAddress record = context().pools.put(Pool::Arguments, clear.arguments, 16);
    clear.forEachDispatch([&](uint32_t key, GpuAddress address, uint32_t threadsAcross) {
        BlitKernelLaunch launch{
            .arguments = {.buffers = {record, address}},
            .driver = {.threadsPerThreadgroup = kThreadgroup, .threadsPerGrid = {threadsAcross, clear.rows, 1}}};
        commands.emitComputeProgramVariantArguments(key == clear.headerKey ? headers : texels, launch);
    });
    // The barrier has to come before the tracker is emptied. It orders later work after everything
    // encoded so far, so the remembered ranges are no longer needed.
    commands.encodeBarrier();
    commands.tracker.clear();
}

}  // namespace ZQV
