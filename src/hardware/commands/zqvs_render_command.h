// The records of render commands, which sort geometry into tiles (TA) and then render the tiles (3D), and of fast
// render commands, which only render tiles. All records are zeroed when the pass begins.
#pragma once

#include "hardware/commands/zqvs_kernel_command.h"
#include "hardware/raster/zqvs_stage_words.h"
#include "hardware/shader/zqvs_ray_payload.h"
#include "hardware/shader/zqvs_spill_info.h"

namespace ZQV {

/// One bit for each attachment: colour in bits 0 to 7, then depth and stencil.
using AttachmentMask = uint32_t;
inline constexpr uint32_t kColorAttachmentCount = 8;
inline constexpr uint32_t kDepthAttachment = 8;
inline constexpr uint32_t kStencilAttachment = 9;
inline constexpr uint32_t kAttachmentCount = 10;
inline constexpr AttachmentMask kColorAttachmentMask = 0xFF;

constexpr AttachmentMask attachmentBit(uint32_t attachment) {
    return AttachmentMask{1} << attachment;
}

struct AttachmentActionsWord {
    static constexpr BitField<0, 10> kCleared{};
    static constexpr BitField<10, 10> kLoaded{};
    static constexpr BitField<20, 10> kStored{};
    static constexpr BitField<30, 10> kDiscarded{};
    static constexpr BitField<40, 10> kResolved{};
};

/// What the fragment work of a render command does. If several values apply, the largest is used, so keep their order.
enum class FragmentFeature : uint32_t { None, MemoryAccess, DepthStencilTransfer };

/// Where the tiles of a depth or stencil attachment are loaded from, or stored to.
struct DepthStencilSurfaceWords {
    static constexpr uint64_t kAddressMask = BitField<7, 41>::mask;
    /// Fields of `layerStride` and `metadataLayerStride`. A stride is stored minus one, in units of 128 bytes or, if
    /// kLargeUnits is set, of 16 KiB.
    static constexpr BitField<0> kLargeUnits{};
    static constexpr BitField<14, 20> kLayerUnits{};
    static constexpr BitField<14, 18> kMetadataLayerUnits{};

    GpuAddress address;
    uint64_t levelOffset;  ///< Only for sparse textures, where `address` is the address of level 0.
    uint64_t layerStride;
    GpuAddress metadataAddress;
    uint64_t metadataLayerStride;
};

/// How the depth and stencil unit loads and stores its tiles.
struct DepthStencilWords {
    /// Fields of `control`. Further ones are in kDepthStencilAspects.
    static constexpr BitField<0> kSkipsCleanDepth{};
    static constexpr BitField<26> kDepthIsUnorm16{};
    static constexpr BitField<56, 2> kStencilResolveFilter{};
    static constexpr BitField<58, 2> kDepthResolveFilter{};
    /// Fields of `size`, both stored minus one.
    static constexpr BitField<0, 14> kWidth{};
    static constexpr BitField<15, 14> kHeight{};
    /// Fields of `sparseDefaults`.
    static constexpr BitField<0, 32> kDefaultDepth{};
    static constexpr BitField<32, 8> kDefaultStencil{};

    struct Aspect {
        DepthStencilSurfaceWords load;
        DepthStencilSurfaceWords store;
    };

    uint64_t control;
    uint64_t sparseControl;
    uint64_t sparseDefaults;  ///< What loads from unmapped pages of sparse textures return.
    uint64_t size;
    Aspect aspects[2];  ///< Depth, then stencil.
};
static_assert(sizeof(DepthStencilWords) == 24 * 8);

/// Bits of DepthStencilWords that exist once for depth and once for stencil.
struct DepthStencilAspectBits {
    // Bits in DepthStencilWords::control.
    uint64_t load;
    uint64_t store;
    uint64_t compressedLoad;
    uint64_t compressedStore;
    uint64_t sparse;
    // Bits in DepthStencilWords::sparseControl.
    uint64_t sparseEnable;
    uint64_t sparseFirstLoad;
    /// `sparseControl` has the page size in two fields, and this has the lowest bit of each. Multiply it by 1, 2 or 3
    /// to set both fields for pages of 16, 64 or 256 KiB.
    uint64_t sparsePageCodeFactor;
};
inline constexpr DepthStencilAspectBits kDepthStencilAspects[] = {
    {bit(15), bit(19), bit(2), bit(6), bit(1) | bit(5), bit(0) | bit(4) | bit(5) | bit(16), bit(6), bit(2) | bit(18)},
    {bit(14), bit(18), bit(4), bit(8), bit(3) | bit(7), bit(8) | bit(12) | bit(13) | bit(24), bit(14),
     bit(10) | bit(26)},
};

/// Where depth and stencil are reloaded from after a partial render. Each array holds depth, then stencil.
struct DepthStencilReloadWords {
    struct {
        GpuAddress address;
        uint64_t levelOffset;
    } surfaces[2];
    GpuAddress metadataAddresses[2];
};

struct BackgroundRec {
    uint8_t reserved0[32];
    TileProgramWords program;
};

struct EndOfTileRec {
    uint8_t reserved0[16];
    TileProgramWords program;
    TileProgramWords programCopy;

    void setProgram(TileProgramWords words) { program = programCopy = words; }
};

/// How finished tiles are stored in memory. The kernel driver fills this in.
using TileStoreRec = std::array<uint8_t, 128>;

struct PassTileWord {
    static constexpr BitField<0, 6> kMemoryUnits{};  ///< The memory that a tile takes, in units of 2 KiB, modulo 64.
    static constexpr BitField<6, 5> kTileProgramUnits{};
    static constexpr BitField<16, 5> kMultisampleUnits{};
};

struct PassFlagsWord {
    static constexpr uint64_t kLightPass = bit(0);
    static constexpr uint64_t kAlwaysSet = bit(14);
    static constexpr uint64_t kHasRenderArea = bit(15);
    static constexpr uint64_t kHasFeedback = bit(16);
    static constexpr uint64_t kDepthIsUnorm16 = bit(18);
};

struct RenderAreaWord {
    static constexpr BitField<0, 16> kMaxX{};
    static constexpr BitField<16, 16> kMinX{};
    static constexpr BitField<32, 16> kMaxY{};
    static constexpr BitField<48, 16> kMinY{};
};

struct ClearStencilWord {
    static constexpr BitField<0, 8> kValue{};
    static constexpr uint32_t kAlwaysSet = 1 << 8;
    static constexpr uint32_t kHasLoadActions = 1 << 9;
};

/// The position of a sample, in sixteenths of a pixel.
struct SamplePositionRec {
    uint32_t x;
    uint32_t y;
};

struct RenderTargetRec {
    uint32_t originX;
    uint32_t originY;
    uint32_t width;
    uint32_t height;
    uint32_t sampleCount;
    std::array<SamplePositionRec, 8> samplePositions;
    uint32_t bytesPerPixel;
    uint32_t tileWidth;
    uint32_t tileHeight;
};
static_assert(sizeof(RenderTargetRec) == 96);

struct ZQVTACommandRec {
    static constexpr uint64_t kFixed184 = 0x003A0012006B0003;
    /// The tiler sees the rate map's tables at addresses that are lower by this amount than for other hardware units.
    static constexpr uint64_t kRateTableBias = uint64_t{1} << 36;

    GpuAddress controlStream;
    uint8_t reserved8[88];
    GpuAddress contextSwitchUpperArea;
    GpuAddress contextSwitchArea;
    uint8_t reserved112[72];
    uint64_t fixed184;
    uint32_t fixed192;
    uint8_t reserved196[124];
    ZQVUMADescRec spill;
    uint8_t reserved392[104];
    GpuAddress rateTables[2];
    GpuAddress rateTileTables[2];
    GpuAddress rateData;
    uint64_t reserved536;
    uint64_t rateMapControl;
    GpuAddress fixedBlock;  ///< 32 bytes that the hardware needs for an unknown purpose.
    uint32_t fixed560;
    uint32_t barrierCount;
    uint32_t kickSlotFlags;
    uint8_t skipRender;
    uint8_t reserved573[2];
    uint8_t firstProgramFlag;  ///< The compiler's `sets_command_flag` for geometry programs. Its meaning is unknown.
    uint8_t cannotSplit;
    uint8_t reserved577;
    uint8_t secondProgramFlag;
    uint8_t hasUntrackedAttachments;
    uint8_t writesTextures;
    uint8_t hasFlaggedTextureBlit;
    uint8_t reserved582[2];
    uint8_t usesObjectPayload;
    uint8_t isFastClear;
    uint8_t isBlitPass;
    uint8_t reserved587;
    CounterSampleRec counters;
    uint32_t reserved600;
    // At commit, the driver links consecutive passes that have `mayChain` and render to the same attachments.
    uint8_t mayChain;
    uint8_t continuesPrevious;
    uint8_t continuedByNext;
    std::array<uint8_t, 32> attachmentSignature;
    uint8_t reserved639;
    ZQVRayTracingStackRec rayTracing;
    uint64_t reserved712;
};
static_assert(offsetof(ZQVTACommandRec, contextSwitchUpperArea) == 96);
static_assert(offsetof(ZQVTACommandRec, fixed184) == 184 && offsetof(ZQVTACommandRec, spill) == 320);
static_assert(offsetof(ZQVTACommandRec, rateTables) == 496 && offsetof(ZQVTACommandRec, fixedBlock) == 552);
static_assert(offsetof(ZQVTACommandRec, barrierCount) == 564 && offsetof(ZQVTACommandRec, cannotSplit) == 576);
static_assert(offsetof(ZQVTACommandRec, hasUntrackedAttachments) == 579);
static_assert(offsetof(ZQVTACommandRec, writesTextures) == 580);
static_assert(offsetof(ZQVTACommandRec, usesObjectPayload) == 584 && offsetof(ZQVTACommandRec, isFastClear) == 585);
static_assert(offsetof(ZQVTACommandRec, mayChain) == 604 && offsetof(ZQVTACommandRec, rayTracing) == 640);
static_assert(sizeof(ZQVTACommandRec) == 720);

/// The common head of a render command's 3D part and of a fast render command's record.
struct ZQV3DCommandCommonRec {
    static constexpr uint64_t kSplittable = 0x100000;
    static constexpr uint64_t kNotSplittable = 0x11FFFF;

    TileStoreRec tileStore;
    BackgroundRec background;
    EndOfTileRec endOfTile;
    GpuAddress scissorTable;
    GpuAddress depthBiasTable;
    GpuAddress layerMask;
    DepthStencilWords depthStencil;
    uint64_t tileWord;    ///< See PassTileWord.
    uint64_t passFlags;   ///< See PassFlagsWord.
    uint64_t renderArea;  ///< See RenderAreaWord.
    uint64_t splitControl;
    GpuAddress contextSwitchArea;
    // Assumed: the place of these two. In compute commands, they also lie between `contextSwitchArea` and `spill`.
    GpuAddress samplerHeap;
    uint32_t samplerCount;  ///< The highest index in use in `samplerHeap` plus one, or 0 if the heap is empty.
    uint8_t reserved492[148];
    ZQVUMADescRec spill;
    uint8_t reserved712[160];
    uint32_t clearDepth;    ///< The bits of a float, or an integer for a 16-bit format.
    uint32_t clearStencil;  ///< See ClearStencilWord.
    uint8_t reserved880[5];
    /// Set if the command continues a pass, stores a loaded attachment, or has fragment programs that write resources.
    /// What the kernel driver does with it is unknown.
    uint8_t memoryFlag;
    uint8_t skipRender;
    uint8_t reserved887;
    uint8_t firstProgramFlag;  ///< The compiler's `sets_command_flag` for fragment programs. Its meaning is unknown.
    uint8_t reserved889[2];
    uint8_t isContinued;  ///< Set if another command finishes the pass.
    uint8_t writesTextures;
    uint8_t hasFlaggedTextureBlit;
    uint8_t depthIsUnorm16;
    uint8_t reserved895;
    uint8_t fragmentFlag;
    uint8_t reserved897[3];
    FragmentFeature fragmentFeature;
    CounterSampleRec counters;
    uint32_t reserved916;
    uint64_t attachmentActions;  ///< See AttachmentActionsWord.
    ZQVRayTracingStackRec rayTracing;
    uint64_t reserved1000;
};
static_assert(offsetof(ZQV3DCommandCommonRec, background.program) == 160);
static_assert(offsetof(ZQV3DCommandCommonRec, endOfTile.program) == 192);
static_assert(offsetof(ZQV3DCommandCommonRec, scissorTable) == 224);
static_assert(offsetof(ZQV3DCommandCommonRec, depthBiasTable) == 232);
static_assert(offsetof(ZQV3DCommandCommonRec, depthStencil) == 248 && offsetof(ZQV3DCommandCommonRec, tileWord) == 440);
static_assert(offsetof(ZQV3DCommandCommonRec, spill) == 640 && offsetof(ZQV3DCommandCommonRec, clearDepth) == 872);
static_assert(offsetof(ZQV3DCommandCommonRec, memoryFlag) == 885 &&
              offsetof(ZQV3DCommandCommonRec, isContinued) == 891);
static_assert(offsetof(ZQV3DCommandCommonRec, writesTextures) == 892);
static_assert(offsetof(ZQV3DCommandCommonRec, fragmentFeature) == 900);
static_assert(offsetof(ZQV3DCommandCommonRec, rayTracing) == 928 && sizeof(ZQV3DCommandCommonRec) == 1008);

struct ZQV3DCommandRec {
    static constexpr uint64_t kVisibilityAddressMask = lowBits(43);
    static constexpr uint8_t kLinearTexturesOnly = 2;  ///< A value of `textureOrders`.

    ZQV3DCommandCommonRec common;
    GpuAddress visibilityBuffer;
    // How tiles are stored and reloaded in a partial render, which happens if the tiler runs out of memory.
    BackgroundRec partialBackground;
    EndOfTileRec partialEndOfTile;
    TileStoreRec partialTileStore;
    DepthStencilReloadWords partialDepthStencil;
    uint8_t hasClears;
    uint8_t needsResolve;
    uint8_t reserved1290[5];
    uint8_t tracesSpill;
    uint8_t cannotSplit;
    uint8_t reserved1297[7];
    GpuAddress rateTables[2];
    GpuAddress rateData;
    uint64_t reserved1328;
    uint32_t kickSlotFlags;
    uint32_t reserved1340;
    CommandTraceRec trace;
    uint8_t clearsOrResolves;
    uint8_t textureOrders[2];
    uint8_t reserved1363[21];
    RenderTargetRec target;
    uint32_t layerCount;
    uint32_t physicalWidth;  ///< Only set if the pass has a rate map.
    uint32_t physicalHeight;
    uint8_t hasPhysicalSize;
    uint8_t reserved1493[11];
    uint8_t loadsAndStores;
    uint8_t reserved1505[287];
};

struct ZQVRenderCommandRec {
    ZQVTACommandRec tiling;
    ZQV3DCommandRec render;
};
static_assert(offsetof(ZQVRenderCommandRec, render.common.attachmentActions) == 1640);
static_assert(offsetof(ZQVRenderCommandRec, render.partialBackground.program) == 1768);
static_assert(offsetof(ZQVRenderCommandRec, render.partialEndOfTile.program) == 1800);
static_assert(offsetof(ZQVRenderCommandRec, render.partialDepthStencil) == 1960);
static_assert(offsetof(ZQVRenderCommandRec, render.cannotSplit) == 2016);
static_assert(offsetof(ZQVRenderCommandRec, render.rateTables) == 2024);
static_assert(offsetof(ZQVRenderCommandRec, render.clearsOrResolves) == 2080);
static_assert(offsetof(ZQVRenderCommandRec, render.textureOrders) == 2081);
static_assert(offsetof(ZQVRenderCommandRec, render.target.width) == 2112);
static_assert(offsetof(ZQVRenderCommandRec, render.loadsAndStores) == 2224 && sizeof(ZQVRenderCommandRec) == 2512);

struct ZQVFastRenderCommandRec {
    ZQV3DCommandCommonRec common;
    GpuAddress controlStream;
    CommandTraceRec trace;
    uint8_t reserved1032[32];
    RenderTargetRec target;
    uint32_t isDepthStencilCopy;
    uint8_t isBlitPass;
    uint8_t reserved1165[3];
};
static_assert(offsetof(ZQVFastRenderCommandRec, target) == 1064 && sizeof(ZQVFastRenderCommandRec) == 1168);

}  // namespace ZQV
