/*
 * Supplies a stress test with resources of random shape, storage and origin. Most getters hand a
 * shelf's `take` the dice, a factory and, where an old entry may not fit, a predicate; the
 * factories roll the details of what they make. Getters call each other across shelves, so an
 * argument buffer can name a texture that other work uses too. `share` fills the shelves from
 * another stock, for threads that work on the same objects, and sets `hasCompany_`, which changes
 * how `inHeap` treats a null result.
 */
#include "platform/paneo/paneo.h"
#include "platform/travik/control.h"
#include "tests/stress/stock.h"

#include <bit>
#include <cstring>

namespace nyxel::test {
namespace {

using enum NYQPixelFormat;
using enum NYQTextureType;

constexpr uint64_t kHeapBytes = 4 << 20;
constexpr NYQPixelFormat kColorFormats[] = {R8, RG8, RGBA8, BGRA8, sRGBA8, RGB10_A2, R32UI, RGBA16F, RGBA32F};
// A row holds the format, the bytes of a block and the side of a block in texels: BC1 takes 8
// bytes for 4x4 texels. Rows without a side rely on the member's default. A format needs a row
// before it goes to `newTexture`, which looks up its shape.
constexpr FormatShape kFormats[] = {
    {R8, 1},
    {RG8, 2},
    {RGBA8, 4},
    {BGRA8, 4},
    {sRGBA8, 4},
    {RGB10_A2, 4},
    {R32UI, 4},
    {RGBA16F, 8},
    {RGBA32F, 16},
    {D16, 2},
    {D32, 4},
    {S8, 1},
    {D32FS8_2PLANE, 4},
    {BC1_RGBA_UNORM, 8, 4},
    {ASTC4x4RGBA_LP, 16, 4},
};

}  // namespace

bool refusalIsPending() {
    return travikControl().fault(TravikFailure::Resource).armed();
}

// Precondition: `format` has a row in `kFormats`, since the result of the search is dereferenced
// as it is.
FormatShape shapeOf(NYQPixelFormat format) {
    return *std::ranges::find(kFormats, format, &FormatShape::format);
}

// Replaces this stock's shelves with copies of the other's. Sparse buffers and textures, view
// pools, resource groups, argument encoders and the vast buffer are not taken over. For the
// encoders this matters: `newArguments` points one at a buffer and then writes through it in
// several calls, which two threads would mix up.
void Stock::share(const Stock& other) {
    hasCompany_ = true;
    buffers_ = other.buffers_;
    heaps_ = other.heaps_;
    textures_ = other.textures_;
    textures_.drop([](const Ref<NYQTexture>& texture) { return texture->storageMode() == NYQStorageMode::Shared; });
    structures_ = other.structures_;
    fences_ = other.fences_;
    sampleBuffers_ = other.sampleBuffers_;
    counterHeaps_ = other.counterHeaps_;
    arguments_ = other.arguments_;
    passes_ = other.passes_;
    attachments_ = other.attachments_;
    samplers_ = other.samplers_;
    functions_ = other.functions_;
    dynamicLibraries_ = other.dynamicLibraries_;
    compilers_ = other.compilers_;
    archives_ = other.archives_;
    kernels_ = other.kernels_;
    renderPipelines_ = other.renderPipelines_;
    computeCommands_ = other.computeCommands_;
    renderCommands_ = other.renderCommands_;
}

void Stock::releaseSome() {
    // The fold rolls anew for each shelf, so on average a quarter of them are asked to release
    // something. `void()` gives both arms of the conditional the same type.
    const auto fromSome = [&](auto&... shelves) { ((dice_.oneIn(4) ? shelves.releaseSome(dice_) : void()), ...); };
    fromSome(buffers_, sparseBuffers_, heaps_, textures_, sparseTextures_, structures_, viewPools_, passes_, samplers_,
             fences_, sampleBuffers_, counterHeaps_, groups_, argumentEncoders_, arguments_, functions_,
             dynamicLibraries_, compilers_, archives_, kernels_, renderPipelines_, computeCommands_, renderCommands_);
}

NYQResourceOptions Stock::anyOptions() {
    return dice_.pick({NYQResourceStorageModeShared, NYQResourceStorageModePrivate}) |
           (dice_.oneIn(4) ? NYQResourceHazardTrackingModeUntracked : 0);
}

// Finds or makes a heap of `type` with space for `room` bytes. Automatic heaps are judged by what
// is left in them. The others are judged by their whole size, because there the caller chooses the
// place and what already lies in it does not count.
Ref<NYQHeap> Stock::heap(NYQHeapType type, uint64_t room) {
    return heaps_.take(
        dice_,
        [&] {
            const auto pageSize = type == NYQHeapType::Sparse ? NYQSparsePageSize::Size16K : NYQSparsePageSize::None;
            return made([&] {
                // The extra is the next power of two above `room`, cut down to a multiple of 64
                // KiB: 131072 for 100000, and also for 65536 because of the `+ 1`. Below 32768 it
                // is 0, and the 4 MiB suffice. A new heap thus meets the condition below.
                return device_.newHeapWithDescriptor({.size = kHeapBytes + std::bit_ceil(room + 1) / 65536 * 65536,
                                                      .type = type,
                                                      .sparsePageSize = pageSize});
            });
        },
        [&](const Ref<NYQHeap>& heap) {
            // The spare 64 KiB leave space for alignment, and for the offset of up to 3 * 16384 =
            // 49152 bytes that `newBuffer` uses in a placement heap.
            return heap->type() == type && (type == NYQHeapType::Automatic ? heap->maxAvailableSizeWithAlignment(65536)
                                                                           : heap->size()) >= room + 65536;
        });
}

auto Stock::inHeap(uint64_t room, auto make) {
    auto resource = make(*heap(NYQHeapType::Automatic, room));
    // Without company a null result is no lost race, so it goes straight back to the `made` around
    // the caller. With company each round asks `heap` again, which may give a different one.
    while (!resource && hasCompany_) {  // Another thread has taken the room.
        resource = make(*heap(NYQHeapType::Automatic, room));
    }
    return resource;
}

Ref<NYQBuffer> Stock::newBuffer(uint64_t length) {
    constexpr NYQResourceOptions kPrivate = NYQResourceStorageModePrivate;
    constexpr uint64_t kPage = 16384;
    const NYQResourceOptions options = anyOptions();
    // With aliasing allowed, 4 to 7 all reach the default, so a plain buffer comes up half the
    // time. Without it, 1 is missing from the list, since a buffer in a placement heap can overlap
    // whatever else lies there.
    switch (mayAlias ? dice_.below(8) : dice_.pick({0, 2, 3, 4, 5})) {
        case 0: return inHeap(length, [&](NYQHeap& heap) { return heap.newBufferWithLength(length, kPrivate); });
        case 1:
            return heap(NYQHeapType::Placement, length)->newBufferWithLength(length, kPrivate, kPage * dice_.below(4));
        case 2: return device_.newBufferWithBytes(std::vector<std::byte>(length));
        case 3: {
            // `std::aligned_alloc` wants a multiple of the alignment, so 20000 bytes become 32768.
            // The buffer gets the rounded size and may be longer than asked.
            const uint64_t size = (length + kPage - 1) / kPage * kPage;
            const std::shared_ptr<void> bytes(std::aligned_alloc(kPage, size), std::free);
            std::memset(bytes.get(), 0, size);
            // The deallocator's body is empty because its capture does the work: it holds a copy
            // of the shared pointer, and the memory is freed when the last copy goes. Without the
            // capture it would be freed at this return.
            return device_.newBufferWithBytesNoCopy({static_cast<std::byte*>(bytes.get()), size}, 0,
                                                    [bytes](void*, uint64_t) {});
        }
        default: return device_.newBufferWithLength(length, options);
    }
}

Ref<NYQBuffer> Stock::buffer(uint64_t leastBytes) {
    return buffers_.take(
        dice_,
        [&] {
            const uint64_t length =
                std::max(leastBytes, kLeastBufferBytes) + 16 * dice_.upTo(dice_.flip() ? 64 : 16384);
            return made([&] { return newBuffer(length); });
        },
        [&](const Ref<NYQBuffer>& buffer) { return buffer->length() >= leastBytes; });
}

// Made on the first call and then kept; `releaseSome` does not drop it. The size is 9 * 2^29 +
// 4096 bytes, just over 4.5 GiB and beyond 32 bits, hence the `uint64_t` operand: the shift would
// overflow an `int`.
Ref<NYQBuffer> Stock::vastBuffer() {
    // The driver's kernels for it must be narrower than the marked work of the walk.
    constexpr uint64_t kVastBytes = (uint64_t{9} << 29) + 4096;
    if (!vastBuffer_) {
        vastBuffer_ = made([&] { return device_.newBufferWithLength(kVastBytes); });
    }
    return vastBuffer_;
}

Ref<NYQBuffer> Stock::sparseBuffer() {
    return sparseBuffers_.take(dice_, [&] {
        return made([&] {
            return device_.newBufferWithLength(1 << 20, NYQResourceStorageModePrivate, NYQSparsePageSize::Size16K);
        });
    });
}

// Starts with a color format and adjusts it by type. 1D and multisample textures return early and
// keep the default number of mipmap levels. Cubes and 3D textures keep the color format too, while
// 2D textures and arrays draw again from the full list, with its depth, stencil and compressed
// formats.
NYQTextureDescriptor Stock::anyTextureDescriptor() {
    NYQTextureDescriptor descriptor{
        .textureType = dice_.pick({Type2D, Type2D, Type2D, Type2DArray, Cube, Type3D, Type1D, Type2DMultisample}),
        .pixelFormat = dice_.pickFrom(kColorFormats),
        .width = dice_.upTo(200),
        .height = dice_.upTo(200)};
    switch (descriptor.textureType) {
        case Type1D: descriptor.height = 1; return descriptor;
        case Type2DMultisample: descriptor.sampleCount = dice_.pick({2, 4}); return descriptor;
        case Type3D: descriptor.depth = dice_.upTo(9); break;
        case Cube: descriptor.height = descriptor.width; break;
        case Type2DArray: descriptor.arrayLength = dice_.upTo(5); [[fallthrough]];
        default: descriptor.pixelFormat = dice_.pickFrom(kFormats).format;
    }
    // The upper limit is a full chain: for 200 x 60, `bit_width(200)` is 8 levels, from 200 down
    // to 1. Depth is not counted, so a 4 x 4 x 9 volume gets at most 3.
    descriptor.mipmapLevelCount = dice_.between(1, std::bit_width(std::max(descriptor.width, descriptor.height)));
    return descriptor;
}

/// Chooses how and where it is stored.
Ref<NYQTexture> Stock::newTexture(NYQTextureDescriptor descriptor, bool isAlone) {
    using Footprint = NYQTextureCompressionFootprint;
    const bool isPlainColor = descriptor.pixelFormat == RGBA8 && descriptor.textureType == Type2D;
    // The format is compared by the value of its enumerator, so this depends on their order. D16,
    // whatever follows it, and multisample textures stay private.
    const bool isShared = descriptor.sampleCount == 1 && descriptor.pixelFormat < D16 && dice_.flip();
    descriptor.resourceOptions = isShared ? NYQResourceStorageModeShared : NYQResourceStorageModePrivate;
    descriptor.allowGPUOptimizedContents = !dice_.oneIn(3);
    descriptor.compressionType = dice_.upToValue(NYQTextureCompressionType::Never);
    descriptor.compressionFootprint = Footprint::Lossless;
    if (isPlainColor && std::min(descriptor.width, descriptor.height) >= 16 && dice_.oneIn(4)) {
        descriptor.allowGPUOptimizedContents = true;
        descriptor.compressionType = NYQTextureCompressionType::Always;
        descriptor.compressionFootprint = dice_.upToValue(Footprint::Percent50);
    } else if (shapeOf(descriptor.pixelFormat).blockSide == 1 && dice_.oneIn(3)) {
        descriptor.usage |= NYQTextureUsageShaderWrite;
    }
    return made([&] {
        if (isShared || dice_.flip()) {
            return device_.newTextureWithDescriptor(descriptor);
        }
        const uint64_t size = device_.heapTextureSizeAndAlignWithDescriptor(descriptor).size;
        // A placement texture sits at offset 0 and so overlaps the others placed in that heap.
        // `isAlone` and a stock that must not alias both rule this out and lead to an automatic
        // heap, which places its resources apart.
        return isAlone || !mayAlias || dice_.flip()
                   ? inHeap(size, [&](NYQHeap& heap) { return heap.newTextureWithDescriptor(descriptor); })
                   : heap(NYQHeapType::Placement, size)->newTextureWithDescriptor(descriptor, 0);
    });
}

Ref<NYQTexture> Stock::newTextureOverOtherMemory() {
    const uint32_t width = dice_.upTo(64), height = dice_.upTo(64);
    NYQTextureDescriptor descriptor{.width = width, .height = height};
    if (dice_.oneIn(3)) {
        return device_.newTextureWithDescriptor(descriptor, *PaneoCreate({{{width, height, 256}}}), 0);
    }
    if (dice_.flip()) {
        descriptor.resourceOptions = anyOptions();
        // Offset and row length are both 256, so 64 rows end at 256 + 64 * 256 = 256 * 65, the end
        // of the buffer. A row of 64 texels fits if a texel has at most 4 bytes.
        const auto memory = made([&] { return device_.newBufferWithLength(256 * 65, descriptor.resourceOptions); });
        return memory->newTextureWithDescriptor(descriptor, 256, 256);
    }
    const Ref<NYQTexture> parent = newTexture(anyTextureDescriptor());
    // The view takes this level and all smaller ones: with 7 levels and level 2 the range is {2,
    // 5}. As `level` is below the count, the range is not empty.
    const uint64_t level = dice_.below(parent->mipmapLevelCount());
    return parent->newTextureViewWithPixelFormat(parent->pixelFormat(), parent->textureType(),
                                                 {level, parent->mipmapLevelCount() - level},
                                                 {0, parent->descriptor().sliceCount()});
}

Ref<NYQTexture> Stock::texture() {
    return textures_.take(dice_, [&] {
        if (dice_.oneIn(16)) {
            return sparseTexture(NYQHeapType::Placement).texture;
        }
        return dice_.oneIn(4) ? made([&] { return newTextureOverOtherMemory(); }) : newTexture(anyTextureDescriptor());
    });
}

// Keeps shape and format but rolls storage and compression anew. `isAlone` keeps the result out of
// placement heaps, where it could overlap the original.
Ref<NYQTexture> Stock::newTextureLike(const NYQTexture& texture) {
    return newTexture({.textureType = texture.textureType(),
                       .pixelFormat = texture.pixelFormat(),
                       .width = texture.width(),
                       .height = texture.height(),
                       .depth = texture.depth(),
                       .mipmapLevelCount = texture.mipmapLevelCount(),
                       .sampleCount = texture.sampleCount(),
                       .arrayLength = texture.arrayLength()},
                      /*isAlone=*/true);
}

// Gives two textures of one descriptor and a heap for their pages. With a placement heap the
// device makes the textures, otherwise the heap does. 1024 x 512 texels of 4 bytes are 2 MiB, or
// 128 pages of 16 KiB, so 4 MiB can back the first level of both.
SparseTexture Stock::sparseTexture(NYQHeapType heapType) {
    const auto make = [&] {
        auto descriptor = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(RGBA8, 1024, 512, dice_.flip());
        descriptor.resourceOptions = NYQResourceStorageModePrivate;
        descriptor.allowGPUOptimizedContents = dice_.flip();
        const bool placed = heapType == NYQHeapType::Placement;
        descriptor.usage |= placed && dice_.flip() ? NYQTextureUsageShaderWrite : NYQTextureUsageRenderTarget;
        descriptor.placementSparsePageSize = placed ? NYQSparsePageSize::Size16K : NYQSparsePageSize::None;
        const Ref<NYQHeap> pages = heap(heapType);
        const auto factory = [&] {
            return placed ? device_.newTextureWithDescriptor(descriptor) : pages->newTextureWithDescriptor(descriptor);
        };
        return SparseTexture{pages, made(factory), made(factory)};
    };
    return sparseTextures_.take(dice_, make, [&](const SparseTexture& old) { return old.heap->type() == heapType; });
}

Ref<NYQTensor> Stock::newTensor(const NYQTensorExtents& dimensions) {
    const NYQTensorDescriptor descriptor{.dimensions = dimensions};
    return madeOrExplained([&](Ref<NYQError>* error) { return device_.newTensorWithDescriptor(descriptor, error); });
}

Ref<NYQAccelerationStructure> Stock::structure(uint64_t leastBytes) {
    const auto factory = [&] {
        const auto make = [&](NYQHeap& heap) { return heap.newAccelerationStructureWithSize(leastBytes); };
        return dice_.oneIn(3) ? inHeap(leastBytes, make) : device_.newAccelerationStructureWithSize(leastBytes);
    };
    return structures_.take(
        dice_, [&] { return made(factory); }, [&](const auto& old) { return old->size() >= leastBytes; });
}

Ref<NYQTextureViewPool> Stock::viewPool() {
    return viewPools_.take(dice_, [&] {
        NYQResourceViewPoolDescriptor descriptor;
        descriptor.resourceViewCount = dice_.upTo(2000);
        return madeOrExplained([&](auto error) { return device_.newTextureViewPoolWithDescriptor(descriptor, error); });
    });
}

// Makes textures to match a set of formats from `attachments_`. The sets have a shelf of their
// own, which `releaseSome` leaves alone, so several passes can agree in formats and sample count
// while their textures and sizes differ.
Pass Stock::newPass() {
    const auto anyAttachments = [&] {
        Attachments attachments{.samples = dice_.pick({1u, 1u, 2u, 4u})};
        for (uint32_t count = dice_.oneIn(8) ? 0 : dice_.upTo(dice_.oneIn(4) ? 8 : 2); count > 0; --count) {
            attachments.colors.push_back(dice_.pickFrom(kColorFormats));
        }
        attachments.depth = dice_.pick({Invalid, Invalid, D16, D32, D32FS8_2PLANE});
        attachments.stencil =
            attachments.depth == D32FS8_2PLANE ? attachments.depth : dice_.pick({Invalid, Invalid, S8});
        return attachments;
    };
    Pass pass{
        attachments_.take(dice_, anyAttachments), {}, {dice_.upTo(150), dice_.upTo(150), dice_.pick({1u, 1u, 3u})}};
    const auto& [colors, depth, stencil, samples] = pass.attachments;
    const bool layered = pass.size.depth > 1;
    const bool mayBeMemoryless = !layered && dice_.oneIn(6);

    const auto attach = [&](NYQRenderPassAttachmentDescriptor& attachment, NYQPixelFormat format) {
        NYQTextureDescriptor target{.textureType = layered ? Type2DArray : Type2D,
                                    .pixelFormat = format,
                                    .width = pass.size.width,
                                    .height = pass.size.height,
                                    .arrayLength = pass.size.depth,
                                    .usage = NYQTextureUsageRenderTarget | NYQTextureUsageShaderRead};
        if (samples > 1) {
            // Must come before the changes below, while `target` is still single-sampled. R32UI
            // gets no resolve texture, as integer samples cannot be averaged.
            attachment.resolveTexture = format != R32UI && dice_.flip() ? newTexture(target) : nullptr;
            target.textureType = layered ? Type2DMultisampleArray : Type2DMultisample;
            target.sampleCount = samples;
        }
        if (mayBeMemoryless && dice_.flip()) {
            pass.memoryless = true;
            target.resourceOptions = NYQResourceStorageModeMemoryless;
            // Asks the device directly, because `newTexture` would overwrite the storage mode.
            attachment.texture = made([&] { return device_.newTextureWithDescriptor(target); });
        } else {
            attachment.texture = newTexture(target);
        }
    };
    NYQRenderPassDescriptor& descriptor = pass.descriptor;
    for (size_t index = 0; index < colors.size(); ++index) {
        attach(descriptor.colorAttachments[index], colors[index]);
    }
    if (depth != Invalid) {
        attach(descriptor.depthAttachment, depth);
    }
    if (stencil == S8) {
        attach(descriptor.stencilAttachment, stencil);
    } else if (stencil != Invalid) {
        // In the combined format both aspects lie in one texture, so depth has to be attached
        // before this.
        descriptor.stencilAttachment.texture = descriptor.depthAttachment.texture;
        descriptor.stencilAttachment.resolveTexture = descriptor.depthAttachment.resolveTexture;
    }
    descriptor.renderTargetWidth = pass.size.width;
    descriptor.renderTargetHeight = pass.size.height;
    descriptor.renderTargetArrayLength = layered ? pass.size.depth : 0;
    descriptor.defaultRasterSampleCount = samples;
    if (!layered && dice_.oneIn(6)) {
        const NYQRasterizationRateMapDescriptor rates{
            .screenSize = pass.size,
            .layers = {{{1, 0.5f}, {0.5f, 1}}},
            .mutability = dice_.upToValue(NYQRasterizationRateMapMutability::Mutable)};
        descriptor.rasterizationRateMap = made([&] { return device_.newRasterizationRateMapWithDescriptor(rates); });
        if (rates.mutability == NYQRasterizationRateMapMutability::Mutable) {
            made([&] { return descriptor.rasterizationRateMap->resetUsingDescriptor(rates); });
        }
    }
    return pass;
}

Pass Stock::pass() {
    return passes_.take(dice_, [&] { return newPass(); });
}

Ref<NYQSamplerState> Stock::sampler() {
    return samplers_.take(dice_, [&] {
        NYQSamplerDescriptor descriptor;
        descriptor.minFilter = dice_.upToValue(NYQSamplerMinMagFilter::Linear);
        descriptor.sAddressMode = dice_.upToValue(NYQSamplerAddressMode::ClampToBorderColor);
        descriptor.borderColor = dice_.upToValue(NYQSamplerBorderColor::OpaqueWhite);
        descriptor.lodMinClamp = static_cast<float>(dice_.below(8));
        // Needed because `newArguments` encodes samplers from this shelf into argument buffers.
        descriptor.supportArgumentBuffers = true;
        return made([&] { return device_.newSamplerStateWithDescriptor(descriptor); });
    });
}

Ref<NYQDepthStencilState> Stock::depthStencilState() {
    NYQDepthStencilDescriptor descriptor{dice_.upToValue(NYQCompareFunction::Always), dice_.flip()};
    descriptor.frontFaceStencil.depthStencilPassOperation = dice_.upToValue(NYQStencilOperation::Replace);
    return made([&] { return device_.newDepthStencilStateWithDescriptor(descriptor); });
}

Ref<NYQFence> Stock::fence() {
    return fences_.take(dice_, [&] { return made([&] { return device_.newFence(); }); });
}

Ref<NYQCounterSampleBuffer> Stock::sampleBuffer() {
    return sampleBuffers_.take(dice_, [&] {
        const NYQCounterSampleBufferDescriptor descriptor{.counterSet = device_.counterSets().at(0),
                                                          .sampleCount = kSampleCount};
        return madeOrExplained(
            [&](auto error) { return device_.newCounterSampleBufferWithDescriptor(descriptor, error); });
    });
}

Ref<NYQ4CounterHeap> Stock::counterHeap() {
    return counterHeaps_.take(dice_, [&] {
        return madeOrExplained(
            [&](auto error) { return device_.newCounterHeapWithDescriptor({.entryCount = kSampleCount}, error); });
    });
}

Ref<NYQResourceGroup> Stock::resourceGroup() {
    const auto make = [&] {
        // No other thread has these members.
        Group group{{texture(), texture()}, nullptr};
        NYQResource* const members[] = {group.members[0].get(), group.members[1].get()};
        group.group = made([&] { return device_.newResourceGroupFromResources(members); });
        return group;
    };
    return groups_.take(dice_, make).group;
}

Ref<NYQ4ArgumentTable> Stock::newArgumentTable() {
    const NYQ4ArgumentTableDescriptor descriptor{31, 128, 16, dice_.flip(), dice_.flip()};
    return madeOrExplained([&](auto error) { return device_.newArgumentTableWithDescriptor(descriptor, error); });
}

// Encodes a buffer, a texture and a sampler into an argument buffer. The result also holds the
// three resources, so that they live as long as the encoded bytes that refer to them.
Arguments Stock::newArguments() {
    const NYQStructType type{{{Arguments::kBuffer, 0, {NYQDataType::Pointer}},
                              {Arguments::kTexture, 8, {NYQDataType::Texture, {NYQArgumentType::Texture}}},
                              {Arguments::kSampler, 16, {NYQDataType::Sampler, {NYQArgumentType::Sampler}}}}};
    const Arguments arguments{device_.newIndirectArgumentBufferLayoutWithStructType(type),
                              made([&] { return device_.newBufferWithLength(kLeastBufferBytes); }),
                              16 * dice_.below(32),
                              buffer(),
                              texture(),
                              sampler()};
    const auto encoder = argumentEncoders_.take(
        dice_, [&] { return made([&] { return device_.newArgumentEncoderWithLayout(*arguments.layout); }); });
    // Must come first, as the calls below write to the buffer and offset set here.
    encoder->setArgumentBuffer(arguments.encoded.get(), arguments.offset);
    encoder->setBuffer(arguments.buffer.get(), 0, Arguments::kBuffer);
    encoder->setTexture(arguments.texture.get(), Arguments::kTexture);
    encoder->setSamplerState(arguments.sampler.get(), Arguments::kSampler);
    return arguments;
}

Arguments Stock::arguments() {
    return arguments_.take(dice_, [&] { return newArguments(); });
}

}  // namespace nyxel::test
