/*
 * Packs a texture's properties into four 64-bit words and sends them as a trace event.
 * assembleTextureInfoEmission builds the words without side effects and can be called on its own,
 * while emitTextureTraceEvent calls it only when tracing is on. The bit positions form a contract
 * with whatever decodes the words, so moving or resizing a field changes the format. A value that
 * outgrows its field is split, with the remaining bits stored in a second field elsewhere.
 */
#include "platform/travik/trace.h"
#include "texture/zqvs_texture_layout.h"
#include "texture/zqvs_texture_reports.h"

namespace ZQV {
namespace {

constexpr uint32_t kTextureTraceCode = 0x60;

uint64_t dimensionWord(const TextureLayout& t) {
    constexpr BitField<0, 16> kWidth{};
    constexpr BitField<16, 16> kHeight{};
    constexpr BitField<32, 16> kDepth{};
    constexpr BitField<48, 16> kArrayLength{};
    // Sizes are stored minus one so that 65536 fits in 16 bits; 1024 by 512 becomes 0x01FF03FF.
    // This needs sizes of at least 1. A texture buffer can be wider than that, so its width takes
    // all 32 low bits, without the subtraction.
    const uint32_t plane = t.isTextureBuffer() ? t.width : kWidth(t.width - 1) | kHeight(t.height - 1);
    return plane | kDepth(t.depth - 1) | kArrayLength(t.arrayLength - 1);
}

/// A word of the texture's trace event. Where a field is too narrow for its value, the high bits are at the word's top.
uint64_t firstPackedWord(const TextureLayout& t) {
    constexpr BitField<0, 12> kPixelFormat{};
    constexpr BitField<12, 4> kType{};
    constexpr BitField<16, 8> kUsage{};
    constexpr BitField<24, 4> kStorageMode{};
    constexpr BitField<28, 4> kCacheMode{};
    constexpr BitField<32, 3> kSettings{};
    constexpr BitField<35, 4> kLevels{};
    constexpr BitField<39, 4> kBaseLevel{};
    constexpr BitField<43, 4> kViewLevels{};
    constexpr BitField<47, 4> kLastSample{};
    constexpr BitField<51, 4> kRotation{};
    constexpr BitField<55, 2> kSurfacePlane{};
    constexpr BitField<57, 2> kSettingsHigh{};
    constexpr BitField<59> kLevelsHigh{};
    constexpr BitField<60> kBaseLevelHigh{};
    constexpr BitField<61> kViewLevelsHigh{};
    // The split fields take their low bits first and the shifted rest in the matching high field.
    // 17 levels store 1 in kLevels and 1 in kLevelsHigh, and a decoder computes 1 + (1 << 4).
    return kPixelFormat(t.pixelFormat) | kType(t.type) | kUsage.low(t.usage) | kStorageMode(t.storageMode) |
           kCacheMode(t.cpuCacheMode) | kSettings.low(t.settings.word) |
           kSettingsHigh.low(t.settings.word >> kSettings.width) | kLevels.low(t.mipmapLevelCount) |
           kLevelsHigh(t.mipmapLevelCount >> kLevels.width) | kBaseLevel.low(t.viewBaseLevel) |
           kBaseLevelHigh(t.viewBaseLevel >> kBaseLevel.width) | kViewLevels.low(t.viewLevelCount) |
           kViewLevelsHigh(t.viewLevelCount >> kViewLevels.width) | kLastSample(t.sampleCount - 1) |
           kRotation(t.rotation) | kSurfacePlane(t.surfacePlane);
}

uint64_t secondPackedWord(const TextureLayout& t, bool isView, bool isInHeap) {
    constexpr BitField<0> kInHeap{};
    constexpr BitField<1> kOverSurface{};
    constexpr BitField<2> kOverBufferSurface{};
    constexpr BitField<3> kView{};
    constexpr BitField<4> kTwiddledOnly{};
    constexpr BitField<5> kHasRowPitch{};
    constexpr BitField<6> kPacked{};
    constexpr BitField<7> kCompressed{};
    constexpr BitField<9> kHasPrivateUsage{};
    constexpr BitField<21, 8> kUsageFromBit16{};
    constexpr BitField<29> kOverBuffer{};
    constexpr BitField<30, 2> kFootprint{};
    constexpr BitField<32, 32> kUsageFromBit27{};
    // Usage is spread over both words: bits 0 to 7 are in the first, 16 to 23 and 27 upwards are
    // here. For bits 8 to 15 and 24 to 26, kHasPrivateUsage only tells that something above bit 7
    // is set. The footprint is 0 without metadata, so kCompressed must be read before it.
    return kInHeap(isInHeap) | kOverSurface(t.surface != nullptr) | kOverBufferSurface(t.bufferSurface != nullptr) |
           kView(isView) | kTwiddledOnly(t.twiddledOnly) | kHasRowPitch(t.bytesPerRow != 0) | kPacked(t.packedNPOT) |
           kCompressed(t.hasMetadata()) | kHasPrivateUsage(t.usage > UINT8_MAX) | kUsageFromBit16.low(t.usage >> 16) |
           kOverBuffer(t.heapOrBufferBacked && !isInHeap) | (t.hasMetadata() ? kFootprint(t.settings.footprint()) : 0) |
           kUsageFromBit27(t.usage >> 27);
}

}  // namespace

TextureInfoEmission assembleTextureInfoEmission(const TextureLayout& texture, uint64_t globalID, bool isView,
                                                bool isInHeap) {
    return {globalID, dimensionWord(texture), firstPackedWord(texture), secondPackedWord(texture, isView, isInHeap)};
}

void emitTextureTraceEvent(const TextureLayout& texture, uint64_t globalID, bool isView, bool isInHeap) {
    // Tested first, so that nothing is packed when no trace is recorded.
    if (TravikTraceEnabled()) {
        const TextureInfoEmission info = assembleTextureInfoEmission(texture, globalID, isView, isInHeap);
        TravikDeviceTraceEvent(nullptr, kTravikTraceClassDriver, kTextureTraceCode, info.globalID, info.dimension,
                               info.packed1, info.packed2);
    }
}

}  // namespace ZQV
