// The newer compute encoder's blits: dispatches in its compute pass, or separate passes by LegacyBlitContext.
#include "newer_compute/zqva_newer_compute_encoder.h"
#include "platform/nyxel/report_names.h"
#include "support/zqvs_diagnostics.h"

#include <nyxel/render_pass.h>

namespace ZQV {
namespace {

// Takes the blits of the newer compute encoder to one of two helpers. BlitContext encodes them as
// dispatches in the compute pass that is already open, while LegacyBlitContext needs that pass
// suspended, its own commands committed and the pass resumed. Ordinary blits arrive at route,
// which picks the helper after beginOperation has dealt with deferred acceleration-structure
// builds; sparse mapping changes go straight to runLegacyBlit. The overloads that take parallel
// arrays or whole textures rework their arguments and call a more general overload.
constexpr std::string_view labelOf(BlitOperation operation) {
    using enum BlitOperation;
    switch (operation) {
        case BufferToBuffer: return "driver-copy-from-buffer-to-buffer";
        case BufferToTexture: return "driver-copy-from-buffer-to-texture";
        case TextureToBuffer: return "driver-copy-from-texture-to-buffer";
        case TextureToTexture: return "driver-copy-from-texture-to-texture";
        case FillBuffer:
        case FillBufferWithWords: return "driver-fill-buffer";
        case FillTexture: return "driver-fill-texture";
        case GenerateMipmaps: return "driver-generate-mipmaps-for-texture";
        case ResetCommands: return "driver-reset-commands-in-buffer";
        case CopyCommands: return "driver-copy-indirect-command-buffer";
        case OptimizeCommands: return "driver-optimize-indirect-command-buffer";
        case Compress: return "driver-optimize-contents-for-gpu-access";
        case Decompress: return "driver-optimize-contents-for-cpu-access";
        case Invalidate: break;  // Only the classic interface's blit encoder has this operation.
    }
    return {};
}

/// The first mipmap level of a texture of size `larger` that fits into `other`.
uint32_t firstLevelWithin(NYQSize larger, NYQSize other) {
    // For a 256x256x1 texture and an `other` of 64x128x1, levels 0 and 1 are still too wide, and
    // the loop stops at level 2 (64x64). The result may lie past the texture's last level, so the
    // caller must compare it with the level count.
    uint32_t level = 0;
    while (larger.width >> level > other.width || larger.height >> level > other.height ||
           larger.depth >> level > other.depth) {
        ++level;
    }
    return level;
}

}  // namespace

BlitContext& ZQVQ7TFamilyComputeContext_nyqnext::createBlitContextIfNeeded() {
    if (!_blit_context) [[unlikely]] {
        auto& owner = static_cast<ZQVQ7TFamilyCommandBuffer_nyqnext&>(*commandBuffer());
        _blit_context = owner.allocator().auxiliaryBlock.make<BlitContext>(*_impl, CommandEncoding::Newer);
        ZQV_VERIFY(_blit_context);
    }
    return *_blit_context;
}

void ZQVQ7TFamilyComputeContext_nyqnext::routeToShader(sys::FunctionRef<void(BlitContext&)> work) {
    if (!isEncoding("A blit")) {
        return;
    }
    const UserCommandScope scope = beginOperation(NYQStageBlit, "driver-copy-from-tensor");
    work(createBlitContextIfNeeded());
}

// `work` can run on either context. Deferred builds that a blit must wait for are handled before
// the choice, and the scope stays open until the chosen path has finished, so a capture sees one
// command in both cases.
void ZQVQ7TFamilyComputeContext_nyqnext::route(const BlitCall& call, BlitWork work) {
    if (!isEncoding("A blit")) {
        return;
    }
    const UserCommandScope scope = beginOperation(NYQStageBlit, labelOf(call.operation));
    // BlitContext copies texels as raw bits, so it cannot average them for mipmaps.
    if (call.operation != BlitOperation::GenerateMipmaps && !BlitUtil::requireLegacyBlit(CommandEncoding::Newer, call))
        [[likely]] {
        return work(createBlitContextIfNeeded());
    }
    runLegacyBlit(work);
}

// Splits the compute pass around `work`; the caller must have checked isEncoding and opened a
// UserCommandScope. The legacy commands are committed between the suspension and the resumption,
// so work encoded later lands in the resumed half, after them.
void ZQVQ7TFamilyComputeContext_nyqnext::runLegacyBlit(sys::FunctionRef<void(LegacyBlitContext&)> work) {
    if (!_legacy_blit_context) {
        _legacy_blit_context = std::make_unique<LegacyBlitContext>(*_impl, BlitCounterSamplingContextGen1());
        _legacy_blit_context->commands.capture = _impl->capture();
    }
    // The mapping calls do not go through beginOperation, so the flag is set here too. Without it,
    // writeTimestampWithGranularity would treat a later timestamp as one for the start of the
    // pass.
    hasWork_ = true;
    // Must come before the suspension, because the deferred builds that it flushes belong to the
    // half of the pass that ends here.
    prepareForSplit();
    _impl->suspendComputePass();
    _legacy_blit_context->commands.proxyOfEarlierWork = &_impl->getProxyResourceForRestart();
    _impl->commandTokens.beginUserCommand();
    work(*_legacy_blit_context);
    _impl->listWithoutHolding(_impl->getProxyResourceForRestart(), kUsageOrdersAll);
    _impl->commandTokens.endUserCommand();
    _legacy_blit_context->commands.commit();
    if (ProgramAddressCapture* capture = _impl->capture()) {
        capture->appendStateLoads();
    }
    _impl->resumeComputePass();
}

// Copies the levels that the textures have in common, from level 0 of the smaller one. With a
// 256x256 source of 9 levels and a 64x64 destination of 7, sourceLevel is 2, destinationLevel is 0
// and the level count is min(9 - 2, 7 - 0) = 7. With the textures swapped, the two start levels
// swap as well.
void ZQVQ7TFamilyComputeContext_nyqnext::copyFromTexture(NYQTexture* source, NYQTexture* destination) {
    if (!checkObject(source, "source") || !checkObject(destination, "destination")) {
        return;
    }
    const Subresource from(*source, 0, 0);
    const Subresource to(*destination, 0, 0);
    const uint32_t sourceLevel = firstLevelWithin(from.extent(), to.extent());
    const uint32_t destinationLevel = sourceLevel == 0 ? firstLevelWithin(to.extent(), from.extent()) : 0;
    // Also keeps the subtractions below from wrapping when a start level lies past the end of a
    // view.
    if (sourceLevel < from.texture.viewLevelCount && destinationLevel < to.texture.viewLevelCount) {
        copyFromTexture(
            source, 0, sourceLevel, destination, 0, destinationLevel,
            std::min(from.texture.sliceCount(), to.texture.sliceCount()),
            std::min(from.texture.viewLevelCount - sourceLevel, to.texture.viewLevelCount - destinationLevel));
    } else {
        reportNoEffect(__func__, "the textures have no level of the same size");
    }
}

// Packs the colour on the CPU and hands the raw bytes to fillTexture. An explicit `pixelFormat`
// replaces the texture's own for the packing. If the colour packs to 4 bytes, the first 4 of the
// 16 are used and the length passed on is 4.
void ZQVQ7TFamilyComputeContext_nyqnext::fillTextureWithColor(NYQTexture* texture, uint64_t level, uint64_t slice,
                                                              const NYQRegion& region, const NYQClearColor& color,
                                                              std::optional<NYQPixelFormat> pixelFormat) {
    if (!checkObject(texture, "texture")) {
        return;
    }
    std::array<uint8_t, 16> bytes{};
    const NYQPixelFormat format = pixelFormat.value_or(texture->pixelFormat());
    const size_t length = NYQPackColor(format, color, bytes);
    if (length == 0) {
        return ZQV_ERROR("Cannot fill a texture with a colour of pixel format %s", reportNameOf(format).c_str());
    }
    fillTexture(texture, level, slice, region, bytes.data(), length);
}

void ZQVQ7TFamilyComputeContext_nyqnext::updateTextureMappings(NYQTexture* texture, NYQHeap* heap,
                                                               SparseMapper::Updates operations) {
    if (!isEncoding() || !checkObject(texture, "texture")) {
        return;
    }
    const UserCommandScope scope(_impl->capture(), "driver-update-texture-mappings");
    runLegacyBlit([&](LegacyBlitContext& legacy) { legacy.commands.sparse.updatePlaced(*texture, heap, operations); });
}

// Turns the parallel arrays into one list for the overload above. `regions` sets the count, so
// each of the other arrays must hold at least that many entries.
void ZQVQ7TFamilyComputeContext_nyqnext::updateTextureMappings(NYQTexture* texture, std::span<const NYQRegion> regions,
                                                               const uint64_t* levels, const uint64_t* slices,
                                                               NYQHeap* heap,
                                                               const NYQSparseTextureMappingMode* rangeModes,
                                                               const uint64_t* rangeOffsets) {
    std::vector<NYQ4UpdateSparseTextureMappingOperation> operations;
    operations.reserve(regions.size());
    for (size_t i = 0; i < regions.size(); ++i) {
        operations.push_back(
            {static_cast<NYQSparseMappingMode>(rangeModes[i]), regions[i], levels[i], slices[i], rangeOffsets[i]});
    }
    updateTextureMappings(texture, heap, operations);
}

void ZQVQ7TFamilyComputeContext_nyqnext::copyTextureMappingsFromTexture(NYQTexture* source, NYQTexture* destination,
                                                                        SparseMapper::Copies operations) {
    if (!isEncoding() || !checkObject(source, "source") || !checkObject(destination, "destination")) {
        return;
    }
    const UserCommandScope scope(_impl->capture(), "driver-copy-texture-mappings");
    runLegacyBlit(
        [&](LegacyBlitContext& legacy) { legacy.commands.sparse.copyPlaced(*source, *destination, operations); });
}

// `sourceSizes` is the one array that knows its length, so it sets the count for the other six.
void ZQVQ7TFamilyComputeContext_nyqnext::copyTextureMappingsFromTexture(
    NYQTexture* source, const uint64_t* sourceSlices, const uint64_t* sourceLevels, const NYQOrigin* sourceOrigins,
    std::span<const NYQSize> sourceSizes, NYQTexture* destination, const uint64_t* destinationSlices,
    const uint64_t* destinationLevels, const NYQOrigin* destinationOrigins) {
    std::vector<NYQ4CopySparseTextureMappingOperation> operations;
    operations.reserve(sourceSizes.size());
    for (size_t i = 0; i < sourceSizes.size(); ++i) {
        // The operation takes the level before the slice, while the parameters list slices before
        // levels. Both are integers of the same type, so the compiler would not notice a swap.
        operations.push_back({{sourceOrigins[i], sourceSizes[i]},
                              sourceLevels[i],
                              sourceSlices[i],
                              destinationOrigins[i],
                              destinationLevels[i],
                              destinationSlices[i]});
    }
    copyTextureMappingsFromTexture(source, destination, operations);
}

// Copies the samples through BlitContext in the open pass, without a split. The caller must make
// sure that the pass is open and that `heap` is a ZQVTimestampCounterHeap, as the cast is
// unchecked.
void ZQVQ7TFamilyComputeContext_nyqnext::internalResolveCounterHeap(const NYQ4CounterHeap& heap, uint64_t offset,
                                                                    uint64_t size, BufferPosition destination) {
    const ZQVBuffer& samples = *static_cast<const ZQVTimestampCounterHeap&>(heap).buffer();
    _impl->addResource(samples, kUsageCounterResolve);
    createBlitContextIfNeeded().copyBufferToBuffer(destination, BufferPosition::in(samples, offset), size);
    _impl->record().resolvesCounters = 1;
}

}  // namespace ZQV
