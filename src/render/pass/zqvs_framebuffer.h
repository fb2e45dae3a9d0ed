// The attachments of a render pass as the GPU sees them: the tile size, the programs that load and store tiles, and the
// store actions. The sub-encoders of a parallel encoder share a framebuffer, and only read it while they encode.
#pragma once

#include "bindings/zqvs_render_driver_tables.h"
#include "compiler/keys/zqvs_driver_keys.h"
#include "device/profiling/zqvs_telemetry_keys.h"
#include "hardware/raster/zqvs_depth_stencil_words.h"
#include "memory/zqva_buffer.h"
#include "render/pass/zqvs_framebuffer_config.h"
#include "submission/zqvs_resource_usage.h"
#include "support/zqvs_static_vector.h"

namespace ZQV {

class BackgroundObjectProgramVariant;
class ContextCommon;
class DataBufferAllocator;
class Device;
class EndOfTileProgramVariant;
class ResourceGroupUsage;
class SWEndOfTileProgramVariant;
struct ProgramFacts;

/// Raises `needs` to the spill memory of `program`, a program that loads or stores tiles.
void raiseSpillBytes(SpillBytes& needs, const ProgramFacts& program);

/// A pass that samples its own depth attachment writes depth to a bounce buffer, which is copied back after the pass.
struct DepthReadWriteWAState {
    enum State : uint32_t { Possible, Acquired, InUse, CopyDue, NotApplicable };

    Ref<ZQVBuffer> buffer;
    State state = Possible;
};

/// Bits for loading and storing the depth and stencil of tiles.
struct DepthStencilTransfer {
    static constexpr uint16_t kDepthLoad = kReadsDepth;
    static constexpr uint16_t kDepthStore = kWritesDepth;
    static constexpr uint16_t kStencilLoad = kReadsStencil;
    static constexpr uint16_t kStencilStore = kWritesStencil;
    static constexpr uint16_t kLoads = kDepthLoad | kStencilLoad;
    static constexpr uint16_t kStores = kDepthStore | kStencilStore;

    static constexpr uint16_t load(uint32_t attachment) {
        return attachment == kDepthAttachment ? kDepthLoad : kStencilLoad;
    }
    static constexpr uint16_t store(uint32_t attachment) { return load(attachment) << 1; }
    static constexpr uint16_t both(uint32_t attachment) { return load(attachment) | store(attachment); }
};

/// The images that a pass without draws clears.
struct FastClearConfig {
    struct Entry {
        /// Packs the clear value in the texture's format, and returns its size.
        size_t makeClearBytes(std::span<uint8_t, 16> bytes) const;
        uint32_t getTexturePlane(const AttachmentImage& image) const;

        uint32_t attachment = 0;
        std::array<AttachmentImage, 2> images{};  ///< The attachment and, if it is resolved, its resolve target.
        ClearWords clearValue{};
    };

    StaticVector<Entry, kAttachmentCount> entries;
};

class Framebuffer {
public:
    enum ResourceMask : uint32_t {
        kColor = 1,
        kColorResolve = 2,
        kDepth = 4,
        kDepthResolve = 8,
        kStencil = 16,
        kStencilResolve = 32,
        kAllAttachments = 63,
        kVisibilityBuffer = 64,
    };

    /// Which programs load and store colours: the pass's own, those of its partial renders, or ones that do nothing.
    enum class PassProgram { Main, Partial, Empty };

    /// `submission` keeps the programs that load and store tiles from being purged until the GPU has finished. Only set
    /// `reuseMainBackground` for passes that never split: after a split, tiles would be loaded with the load actions of
    /// the pass's start, which may clear attachments again.
    Framebuffer(Device& device, NYQResourceList& submission, const FramebufferDriverConfig& config, uint32_t width,
                uint32_t height, bool reuseMainBackground = false);
    Framebuffer(const Framebuffer&) = delete;

    // Attachments and their actions.

    const AttachmentMasks& masks() const { return masks_; }
    const Attachment& attachment(uint32_t index) const { return attachments_[index]; }
    /// Returns the attachments, and their actions as an AttachmentActionsWord.
    const Attachments& getAttachmentInfo(uint64_t& actionsWord) const;
    bool anyMemoryless() const { return masks_.memorylessMask != 0; }
    /// Whether the GPU may change the pass's rate map, and so must compute viewports and scissors itself.
    bool hasMutableRateMap() const;
    bool depthIsUnorm16() const { return DepthStencilWords::kDepthIsUnorm16.get(depthStencil_.control); }
    bool canStoreDepth() const { return testBit(masks_.inMemory(), kDepthAttachment); }
    bool discardsDepth() const { return testBit(masks_.dontCareStoreMask, kDepthAttachment); }
    bool storesLoadedAttachment() const { return masks_.loadMask & masks_.mayStore(); }
    /// Whether depth or stencil is both stored and resolved, which takes a command after the pass.
    bool needsSeparateResolve() const { return separateResolves() != 0; }
    UsageWords featureMask() const;

    void apply(const PassDecision& decision);
    /// Does nothing if the pass descriptor has decided the attachment's action. DontCare takes effect at once if
    /// `discardAllowed` is set or the attachment is memoryless. Otherwise, only applyLateDiscards() can apply it.
    void setStoreAction(uint32_t index, NYQStoreAction action, bool discardAllowed = false);
    void setColorStoreAction(NYQStoreAction action, uint32_t index, bool discardAllowed = false) {
        if (index < kColorAttachmentCount) {
            setStoreAction(index, action, discardAllowed);
        }
    }
    /// The caller must add the target's texture to the resource list.
    void setResolveTarget(uint32_t index, const PassDecision::ResolveTarget& target);
    void setCleared(uint32_t index);
    /// Makes DontCare take effect where setStoreAction() has only recorded it, unless LoadStorePatch bits apply to the
    /// pass. Call this before asking what the pass stores.
    void applyLateDiscards();
    void finalizeStoreActions();
    /// Lets the GPU skip the store of unchanged depth tiles, unless `passProgramFlag` is set. The compiler sets this
    /// flag for some fragment and tile programs. Call finalizeStoreActions() first.
    void updateDepthStoreEnable(bool passProgramFlag);

    bool isFastClearConversionAllowedForEmptyRender() const;
    void populateFastClearConfig(FastClearConfig& config) const;

    // Command records.

    RenderTargetRec renderTargetRec() const;
    void assignSampleConfiguration(ZQV3DCommandRec& record) const;
    /// `workaround` is null for a command without a bounce buffer for depth.
    void assignRenderRegisters(ZQVTACommandRec& tiling, ZQV3DCommandRec& render, bool firstSegment, bool lastSegment,
                               DepthReadWriteWAState* workaround) const;
    /// `usedTransfers` are the DepthStencilTransfer bits of the command's draws. `fillsBounceBuffer` is set for the
    /// first command that stores depth to the buffer of a DepthReadWriteWAState.
    void assignCommandFields(ZQVRenderCommandRec& record, bool firstSegment, bool lastSegment, uint16_t usedTransfers,
                             bool fillsBounceBuffer) const;
    void assignClearRegisters(ZQV3DCommandCommonRec& record, bool firstSegment) const;
    void assignResolveRenderRegisters(ZQV3DCommandCommonRec& record) const;
    /// Fills the record of a command that copies depth from `bounceBuffer` to where the pass would have stored it.
    void assignDepthCopyRenderRegisters(ZQV3DCommandCommonRec& record, const ZQVBuffer& bounceBuffer) const;
    uint64_t getDepthRWBounceBufferSize() const;
    void traceFramebufferEvents(uint64_t commandBufferTraceID, uint64_t encoderTraceID) const;

    // Resources.

    /// Writes data about the framebuffer's layers that commands need. False when the resource list is full.
    [[nodiscard]] bool allocateDatabufferResources(DataBufferAllocator& pools);
    /// Retains all attachments, and adds the resources in `resourceMask` to the open command's resource list.
    void addGPUResources(ContextCommon& context, uint32_t resourceMask) const;
    void updateResourceGroupUsage(ResourceGroupUsage& tracker) const;

    // Programs.

    const BackgroundObjectProgramVariant& getBGOProgramVariant(PassProgram type) const;
    const EndOfTileProgramVariant& getEOTProgramVariant(PassProgram type) const;
    /// The driver's tile program that stores or resolves attachments at the pass's end, or null if none is needed.
    const SWEndOfTileProgramVariant* neededSoftwareEndOfTile() const;
    const BackgroundObjectProgramKey& backgroundKey(bool firstSegment) const {
        return firstSegment ? backgroundKey_ : reloadKey_;
    }
    bool needsReloadProgram() const { return !(backgroundKey_ == reloadKey_); }
    /// Whether the pass needs a store program besides the one of its partial renders.
    bool needsOwnMainStoreProgram() const { return endOfTileKey_.needsSecondVariant(); }

    // Returns a copy, since the caller writes into the table.
    BackgroundObjectArgumentTable backgroundArguments() const { return backgroundArguments_; }
    BackgroundObjectDriverArgumentTable backgroundDriverArguments() const { return backgroundDriverArguments_; }
    EndOfTileDriverArgumentTable endOfTileArguments(PassProgram type) const;

    /// The most that any of the background and end-of-tile programs spills.
    SpillBytes programSpillBytes() const;
    SpillParamsTile tileSpillParams(const SpillInfoGen3& spill) const {
        return spill.getSpillParamsForTileMemory(threadgroupMemoryLength, colorTileBytes, msaaTileBytes);
    }
    /// Describes the buffer for colours that do not fit into tile memory.
    const RenderTargetSpillArguments& spillArguments() const { return endOfTileArguments_.spill; }
    std::array<float, 2 * kNYQMaxSamplePositions> samplePositionsInPixels() const;
    /// A PassTileWord. The caller adds PassTileWord::kTileProgramUnits, which depends on the pass's tile programs.
    uint64_t tileWord() const;

    Device& device;
    const uint32_t width;
    const uint32_t height;
    const uint32_t layerCount;
    const uint32_t rasterSampleCount;
    const uint32_t storageSampleCount;
    std::array<SamplePositionRec, kNYQMaxSamplePositions> samplePositions{};
    /// The pass's `compatibilityMode`. It affects sample positions, viewport depths, and load and store actions.
    const bool nativeSamplePositions;
    bool untrackedAttachments;
    const NYQBuffer* const visibilityBuffer;  ///< May be null.
    const WarpFunction* const rateMap;        ///< May be null.

    _ZQKDrawBufferState drawBufferState;  ///< The format and place of each colour in a tile's pixel.
    const AttachmentMask convertedFormatMask;
    const uint32_t bytesPerPixel;
    const uint32_t spillBytesPerPixel;
    const uint32_t threadgroupMemoryLength;
    uint32_t tileWidth = 0;
    uint32_t tileHeight = 0;
    uint32_t colorTileBytes = 0;
    uint32_t msaaTileBytes = 0;
    uint32_t tileMemoryBytes = 0;
    uint32_t renderTargetSpillBytes = 0;
    uint32_t tilesInFlight = 0;

private:
    struct PlacedData {
        GpuAddress address = 0;
        const NYQResource* resource = nullptr;
    };

    static constexpr uint32_t resolveSlot(uint32_t index) { return kColorAttachmentCount + index; }

    void chooseSamplePositions(const FramebufferDriverConfig& config);
    void chooseTileSize(const FramebufferDriverConfig& config);
    void setupRenderTargetSpill();
    void setupColorAttachment(uint32_t index);
    void configurePBE(uint32_t index, bool isResolveTarget, bool flipY);
    void setupDepthStencil(uint32_t index);
    void addAPIResources(ContextCommon& context) const;
    void selectBackgroundPrograms(NYQResourceList& submission, bool reuseMainBackground);
    bool findSpecialBackgroundPrograms();
    void selectEndOfTilePrograms(NYQResourceList& submission);
    EndOfTileProgramKey endOfTileKeyOf(uint32_t storeMask) const;

    void applyStoreAction(uint32_t index, NYQStoreAction action);
    void applyTileStores(uint32_t index, NYQStoreAction action);
    uint32_t storableSlots() const;
    void patchResolveStoreActions(uint32_t index);
    bool covers(const AttachmentImage& image) const;
    bool clearsOrResolves() const;
    AttachmentMask separateResolves() const { return finalResolves_ & masks_.storeMask & masks_.inMemory(); }
    /// What a command of the pass must load and store, as DepthStencilTransfer bits. `usedTransfers` has the bits that
    /// the command's draws use.
    uint16_t transfersOf(bool firstSegment, bool lastSegment, uint16_t usedTransfers) const;
    void enableTransfers(ZQV3DCommandCommonRec& record, uint16_t transfers) const;
    void assignSharedRegisters(ZQV3DCommandCommonRec& record, bool firstSegment, bool resolves) const;
    DepthStencilSurfaceWords depthSurfaceIn(const ZQVBuffer& bounceBuffer) const;
    uint64_t depthLevelBytes() const;
    void assignRateMapRegisters(ZQVTACommandRec& tiling, ZQV3DCommandRec& render) const;

    Attachments attachments_;
    AttachmentMasks masks_;
    const bool skipsUntouchedTiles_;
    const bool ditherEnabled_;
    const bool customSamplePositions_;

    // What the end-of-tile program (A) and a final tile dispatch (B) store: colours and, from bit 8 on, resolve
    // targets.
    uint32_t tileStoreMaskA_ = 0;
    uint32_t tileStoreMaskB_ = 0;
    AttachmentMask tileStoreSelect_ = 0;  ///< Attachments that only a tile dispatch can resolve.

    DepthStencilWords depthStencil_{};
    DepthStencilWords resolveDepthStencil_{};  ///< For the command that resolves after the pass.
    AttachmentMask finalResolves_ = 0;  ///< Which of depth and stencil are resolved. Set by finalizeStoreActions().
    bool hasLateClears_ = false;

    BackgroundObjectProgramKey backgroundKey_;
    BackgroundObjectProgramKey reloadKey_;
    EndOfTileProgramKey endOfTileKey_;
    const BackgroundObjectProgramVariant* background_ = nullptr;
    const BackgroundObjectProgramVariant* reloadBackground_ = nullptr;
    const EndOfTileProgramVariant* endOfTile_ = nullptr;
    const EndOfTileProgramVariant* partialEndOfTile_ = nullptr;
    const SWEndOfTileProgramVariant* softwareEndOfTile_ = nullptr;
    BackgroundObjectArgumentTable backgroundArguments_;
    BackgroundObjectDriverArgumentTable backgroundDriverArguments_;
    EndOfTileDriverArgumentTable endOfTileArguments_;

    Ref<ZQVBuffer> spillBuffer_;
    PlacedData tilingRateData_;
    PlacedData renderRateData_;
    PlacedData layerMask_;
};

}  // namespace ZQV
