/*
 * Decides which configurations have a compressed format, and hands whole macroblocks to a coder
 * that can take them. The private constructor is reached through find alone, so each Compressor
 * has passed the checks in exists. It settles the layout, the coder and the slot size once, and
 * both conversions work from those. They use the abreast coder where there is one and otherwise
 * SingleCoder, which also does all uncompressed storing.
 */
#include "codec/zqvs_compressor.h"

#include "codec/abreast/zqvs_abreast_coder.h"
#include "codec/single/zqvs_single_coder.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV::VantorCompressionGen2 {
namespace {

using enum CodecClass;

constexpr bool isOneOf(CodecClass pixelClass, std::initializer_list<CodecClass> classes) {
    return std::ranges::find(classes, pixelClass) != classes.end();
}

bool existsInZOrder(const CompressorConfig& config) {
    // R10 and R12 exist in tile order instead, RG10 and RG12 in raster order, as the lists in
    // exists show.
    if (isOneOf(config.pixelClass, {R10, R12, RG10, RG12})) {
        return false;
    }
    const auto lossy = config.pixelClass == RGBA10XR ? ZQVTextureFootprint::Percent75 : ZQVTextureFootprint::Percent50;
    return config.footprint == ZQVTextureFootprint::Lossless || config.footprint == lossy;
}

bool exists(const CompressorConfig& config) {
    // Comes first, so that a value outside the enumeration never reaches the lookups by class,
    // here or in the constructor.
    if (toUnderlying(config.pixelClass) >= kPixelClassCount) {
        return false;
    }
    if (config.footprint != ZQVTextureFootprint::Lossless &&
        (config.storeUncompressed || !LossyFormat::find(config.pixelClass, config.footprint))) {
        return false;
    }
    switch (config.order) {
        case SubblockOrder::ZOrder:
            return (config.samples == 1 || config.samples == 2 || config.samples == 4) && existsInZOrder(config);
        case SubblockOrder::Raster:
            return config.samples == 1 &&
                   isOneOf(config.pixelClass, {R8, R16, RG8, RG10, RG12, RG16, RGB10A2, RGBA8, RGBA16, RGBA10XR});
        case SubblockOrder::Tile: return config.samples == 1 && isOneOf(config.pixelClass, {R8, R10, R12, R16});
    }
    return false;
}

/// Prefetches the usually needed part of `slot`, the memory for one compressed macroblock. Inlined, as compilers may
/// remove calls that only prefetch.
[[gnu::always_inline]] inline void prefetchSlot(uintptr_t slot, size_t slotBytes) {
    constexpr size_t kLineBytes = 64, kShortSlot = 512;
    // Half the slot, but no less than 512 bytes unless the slot itself is shorter. Slots of 2048,
    // 768 and 256 bytes give 1024, 512 and 256, which is 16, 8 and 4 lines.
    const size_t inUse = std::max(slotBytes / 2, std::min(slotBytes, kShortSlot));
    for (size_t offset = 0; offset < inUse; offset += kLineBytes) {
        __builtin_prefetch(reinterpret_cast<const void*>(slot + offset));
    }
}

}  // namespace

std::optional<Compressor> Compressor::find(const CompressorConfig& config) {
    if (!exists(config)) {
        return std::nullopt;
    }
    return Compressor(config);
}

Compressor::Compressor(const CompressorConfig& config)
    : config_(config), macroblock_(config), abreast_(AbreastCoder::find(config.pixelClass)) {
    const LossyFormat* lossy = macroblock_.format.lossy;
    // Each subblock has one header byte, so headerBytes doubles as the subblock count. It reads
    // macroblock_, which must be initialised by then. Eight subblocks with lossy quarters of 16
    // bytes make 8 * 4 * 16 = 512 bytes.
    slotBytes_ = headerBytes() * (lossy ? lossy->subblockBytes() : pixelFormatInfo(config.pixelClass).verbatimBytes());
}

size_t Compressor::compressMacroblock(const uint8_t* rows, size_t stride, unsigned width, unsigned height,
                                      std::span<uint8_t> headers, std::span<uint8_t> slot, uintptr_t slotAhead) const {
    ZQV_ASSERT(headers.size() >= headerBytes() && slot.size() >= slotBytes());
    // The caller may pass all that is left of the image: if a macroblock is 32 wide, a width of
    // 100 becomes 32 and one of 5 stays 5.
    const Extent valid{std::min(width, macroblockWidth()), std::min(height, macroblockHeight())};
    if (config_.storeUncompressed) {
        return SingleCoder(macroblock_, stride).storeUncompressed(rows, valid, headers.data(), slot.data());
    }
    prefetchSlot(slotAhead != 0 ? slotAhead : reinterpret_cast<uintptr_t>(slot.data()) + slotBytes(), slotBytes());
    if (abreast_) {
        prefetchRowsAhead<false>(rows, stride, valid.height);
        return abreast_->compressMacroblock(macroblock_, rows, stride, valid, headers.data(), slot.data());
    }
    return SingleCoder(macroblock_, stride).compressAll(rows, valid, headers.data(), slot.data());
}

size_t Compressor::decompressMacroblock(uint8_t* rows, size_t stride, std::span<const uint8_t> headers,
                                        std::span<const uint8_t> slot, uintptr_t slotAhead) const {
    // Only the headers must be complete. The slot may be cut short, since its span carries its
    // length to the coder.
    ZQV_ASSERT(headers.size() >= headerBytes());
    prefetchRowsAhead<true>(rows, stride, macroblockHeight());
    prefetchSlot(slotAhead != 0 ? slotAhead : reinterpret_cast<uintptr_t>(slot.data()) + slotBytes(), slotBytes());
    if (abreast_) {
        return abreast_->decompressMacroblock(macroblock_, rows, stride, headers.data(), slot);
    }
    return SingleCoder(macroblock_, stride).decompressFrom(0, headers.data(), slot, 0, rows);
}

}  // namespace ZQV::VantorCompressionGen2
