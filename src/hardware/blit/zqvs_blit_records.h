// The records of the uber blit program and the tensor blit program, and the uber blit program's binding slots.
#pragma once

#include "hardware/blit/zqvs_blit_format.h"
#include "hardware/texture/zqvs_texture_words.h"

#include <array>

namespace ZQV {

enum class RowAccess : bool { Read, Write };

/// Whether a linear texture can lie over rows in plain memory. The hardware reads rows at multiples of 16 bytes, and
/// writes them at multiples of 16 elements.
constexpr bool fitsLinearTexture(BlockSize extent, GpuAddress address, uint64_t bytesPerRow, uint32_t elementBytes,
                                 RowAccess access) {
    const uint64_t elements = bytesPerRow / elementBytes;
    const uint64_t pitch = access == RowAccess::Read ? elements * elementBytes : elements;
    return (extent.width | extent.height) < kTextureBufferWidth && bytesPerRow <= kMaxLinearStride &&
           (address | pitch) % kLinearStrideUnit == 0;
}

/// The variants of the uber blit program, by their number in UberBlitProgramKey.
enum class UberBlitKind : uint32_t {
    ToBuffer,
    BufferToIntegerTexture,
    BufferToFloatTexture,
    TextureToTexture,
    ScaledTextureToTexture,
    SparseMiptail,
    IndirectCommands,
};

struct UberBlitSlots {
    // Buffer slots if the destination is plain memory.
    static constexpr uint32_t kSource = 0;
    static constexpr uint32_t kDestination = 1;
    static constexpr uint32_t kRecord = 2;
    /// The buffer slot of the TextureBlitRecord.
    static constexpr uint32_t kTextureRecord = 1;
    // Buffer slots if the destination is an indirect command buffer.
    static constexpr uint32_t kDestinationCommands = 0;
    static constexpr uint32_t kSourceCommands = 1;
    static constexpr uint32_t kBuffers = 3;

    // Texture slots. A 3D texture is bound to the slot after the one that is given here.
    static constexpr uint32_t kDestinationTexture = 0;
    static constexpr uint32_t kSourceTexture = 2;
    /// The slot of an integer texture that is copied to a buffer. Other sources use kSourceTexture.
    static constexpr uint32_t kIntegerSourceTexture = 0;
    static constexpr uint32_t kTextures = 4;
};

/// A copy between buffers, or a fill. Each thread moves one element.
struct BufferBlitRecord {
    uint32_t sourceOffset = 0;
    uint32_t destinationOffset = 0;
    uint32_t reserved8 = 0;
    uint32_t elementBytes = 0;
    uint32_t patternBytes = 0;  ///< The length of a fill's pattern. 0 means a copy.
    uint32_t reserved20 = 0;
    uint8_t sourceIsBuffer = 1;
    std::array<uint8_t, 7> reserved25{};
};
static_assert(offsetof(BufferBlitRecord, sourceIsBuffer) == 24 && sizeof(BufferBlitRecord) == 32);

/// `sourceIsBuffer` has the same offset as in BufferBlitRecord. If it is 0, the uber blit program reads this record
/// instead of a BufferBlitRecord.
struct TextureToBufferRecord {
    uint32_t sourceX = 0;
    uint32_t sourceY = 0;
    uint32_t sourceSlice = 0;
    uint32_t bytesPerTexel = 0;
    uint32_t bytesPerRow = 0;
    uint32_t formatCode = 0;
    uint8_t sourceIsBuffer = 0;
    uint8_t sourceIs3D = 0;
    std::array<uint8_t, 6> reserved26{};
};
static_assert(offsetof(TextureToBufferRecord, sourceIsBuffer) == 24 && sizeof(TextureToBufferRecord) == 32);

struct TextureBlitRecord {
    uint32_t sourceX = 0;
    uint32_t sourceY = 0;
    uint32_t destinationX = 0;
    uint32_t destinationY = 0;
    uint32_t offsetX = 0;  ///< Where the copied region begins in the grid, which covers whole blocks of pixels.
    uint32_t offsetY = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t alignedThreadgroupWidth = 0;
    uint32_t alignedThreadgroupHeight = 0;
    uint32_t sourceSlice = 0;
    uint32_t destinationSlice = 0;
    std::array<float, 3> scale{};  ///< The source's extents divided by the destination's.
    uint32_t bytesPerTexel = 0;    ///< If this and `bytesPerRow` are 0, all threads read the same texel.
    uint32_t bytesPerRow = 0;
    uint32_t formatCode = 0;
    uint8_t sourceIsBuffer = 0;
    uint8_t sourceIs3D = 0;
    uint8_t destinationIs3D = 0;
    uint8_t isScaled = 0;
    uint32_t reserved76 = 0;
};
static_assert(offsetof(TextureBlitRecord, scale) == 48 && offsetof(TextureBlitRecord, sourceIsBuffer) == 72);
static_assert(sizeof(TextureBlitRecord) == 80);

struct MiptailBlitRecord {
    uint32_t sourceOffsetInPage = 0;
    uint32_t destinationOffsetInPage = 0;
    uint64_t reserved8 = 0;
};
static_assert(sizeof(MiptailBlitRecord) == 16);

enum class ICBBlitOpType : uint32_t { Copy, Reset };

struct ICBBlitRecord {
    uint32_t destinationIndex = 0;
    uint32_t sourceIndex = 0;
    uint32_t isCompute = 0;
    ICBBlitOpType operation = ICBBlitOpType::Copy;
};
static_assert(sizeof(ICBBlitRecord) == 16);

struct TensorBlitRecord {
    /// The source's value, then the destination's.
    template <class T>
    using BothSides = std::array<T, 2>;
    using PerDimension = std::array<uint64_t, 16>;

    BothSides<PerDimension> origins{};
    BothSides<PerDimension> byteStrides{};
    /// For dimension d, the product of the slice's lengths in dimensions 0 to d, in units of `unitBytes`.
    BothSides<PerDimension> unitsUpTo{};
    uint32_t unitBytes = 0;  ///< What each thread moves: one element, or several if they are smaller than a byte.
    uint32_t largerRank = 0;
    BothSides<uint32_t> ranks{};
};
static_assert(offsetof(TensorBlitRecord, byteStrides) == 256 && offsetof(TensorBlitRecord, unitBytes) == 768);
static_assert(sizeof(TensorBlitRecord) == 784);

}  // namespace ZQV
