// All that a hardware render pass needs to know of its attachments: the tile size, the words with which tiles are
// loaded and stored, the programs that do so, and the store actions, which may change until the pass ends. Several
// render contexts can share one; they only read it while they encode.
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

/// Makes `needs` cover a program that loads or stores tiles.
void raiseSpillBytes(SpillBytes& needs, const ProgramFacts& program);

/// A pass that samples the depth attachment that it writes stores to a bounce buffer instead.
struct DepthReadWriteWAState {
    enum State : uint32_t { Possible, Acquired, InUse, CopyDue, NotApplicable };

    Ref<ZQVBuffer> buffer;
    State state = Possible;
};

/// Which of the depth and stencil unit's transfers a command makes. A depth-stencil state's access flags are a set.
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

/// What a pass that only clears must write.
struct FastClearConfig {
    struct Entry {
        /// One element in the texture's format. Returns its size.
        size_t makeClearBytes(std::span<uint8_t, 16> bytes) const;
        uint32_t getTexturePlane(const AttachmentImage& image) const;

        uint32_t attachment = 0;
        std::array<AttachmentImage, 2> images{};  ///< The attachment, then its resolve target if it is resolved.
        ClearWords clearValue{};
    };

    StaticVector<Entry, kAttachmentCount> entries;  ///< In the order of the attachments.
};

class Framebuffer {
public:
    /// The groups that addGPUResources() can list.
    enum ResourceMask : uint32_t {
        kColor = 1,
        kColorResolve = 2,
        kDepth = 4,
        kDepthResolve = 8,
        kStencil = 16,
        kStencilResolve = 32,
        kAllAttachments = 63,
        kPassResource = 64,
    };

    /// The program of a pass's own course, the one of its partial renders, or one that touches no colour attachment.
    enum class PassProgram { Main, Partial, Empty };

    /// `submission` holds the uber programs that are used. With `reuseMainBackground`, the background table
    /// describes the pass's own load actions rather than a reload.
    Framebuffer(Device& device, NYQResourceList& submission, const FramebufferDriverConfig& config, uint32_t width,
                uint32_t height, bool reuseMainBackground = false);
    Framebuffer(const Framebuffer&) = delete;

    // Attachments and their actions.

    const AttachmentMasks& masks() const { return masks_; }
    const Attachment& attachment(uint32_t index) const { return attachments_[index]; }
    /// Also packs the actions as an AttachmentActionsWord.
    const Attachments& getAttachmentInfo(uint64_t& actionsWord) const;
    bool anyMemoryless() const { return masks_.memorylessMask != 0; }
    bool depthIsUnorm16() const { return DepthStencilWords::kDepthIsUnorm16.get(depthStencil_.control); }
    /// Whether there is a depth attachment in memory.
    bool canStoreDepth() const { return testBit(masks_.inMemory(), kDepthAttachment); }
    bool discardsDepth() const { return testBit(masks_.dontCareStoreMask, kDepthAttachment); }
    /// What a loaded attachment held before the pass reaches memory again.
    bool storesLoadedAttachment() const { return masks_.loadMask & masks_.mayStore(); }
    /// Depth or stencil is both stored and resolved, which takes a command of its own after the pass.
    bool needsSeparateResolve() const { return separateResolves() != 0; }
    UsageWords featureMask() const;

    void apply(const PassDecision& decision);
    /// For any of the ten attachments, and only one that was undecided when the pass began. Unless `discardAllowed`,
    /// don't care discards only a memoryless one at once.
    void setStoreAction(uint32_t index, NYQStoreAction action, bool discardAllowed = false);
    void setColorStoreAction(NYQStoreAction action, uint32_t index, bool discardAllowed = false) {
        if (index < kColorAttachmentCount) {
            setStoreAction(index, action, discardAllowed);
        }
    }
    /// The caller lists the texture.
    void setResolveTarget(uint32_t index, const PassDecision::ResolveTarget& target);
    void setCleared(uint32_t index);
    /// A late "don't care" that nothing patches is a decision, too, and the last one counts. Call this when all actions
    /// are known, before anything asks what the pass stores.
    void applyLateDiscards();
    void finalizeStoreActions();
    /// After finalizeStoreActions(). Depth tiles that no draw changed stay as they are, unless a program forbids it.
    void updateDepthStoreEnable(bool passProgramFlag);

    bool isFastClearConversionAllowedForEmptyRender() const;
    void populateFastClearConfig(FastClearConfig& config) const;

    // Command records.

    RenderTargetRec renderTargetRec() const;
    /// The target, with the layers and the physical size.
    void assignSampleConfiguration(ZQV3DCommandRec& record) const;
    /// `workaround` may be null.
    void assignRenderRegisters(ZQVTACommandRec& tiling, ZQV3DCommandRec& render, bool firstSegment, bool lastSegment,
                               DepthReadWriteWAState* workaround) const;
    /// `usedTransfers` are the access flags of the command's depth-stencil states. `fillsBounceBuffer` is for the
    /// first command that stores depth there.
    void assignCommandFields(ZQVRenderCommandRec& record, bool firstSegment, bool lastSegment, uint16_t usedTransfers,
                             bool fillsBounceBuffer) const;
    /// The clear values and the depth format.
    void assignClearRegisters(ZQV3DCommandCommonRec& record, bool firstSegment) const;
    void assignResolveRenderRegisters(ZQV3DCommandCommonRec& record) const;
    /// For the command that brings depth from the bounce buffer to where the pass would have stored it.
    void assignDepthCopyRenderRegisters(ZQV3DCommandCommonRec& record, const ZQVBuffer& bounceBuffer) const;
    uint64_t getDepthRWBounceBufferSize() const;
    void traceFramebufferEvents(uint64_t commandBufferTraceID, uint64_t encoderTraceID) const;

    // Resources.

    /// Places the rate map's flags and the mask of layers. False when the resource list refuses a fresh buffer.
    [[nodiscard]] bool allocateDatabufferResources(DataBufferAllocator& pools);
    /// Lists some for the context's open command. All are held, since the context reads them until it ends.
    void addGPUResources(ContextCommon& context, uint32_t resourceMask) const;
    void updateResourceGroupUsage(ResourceGroupUsage& tracker) const;

    // Programs.

    const BackgroundObjectProgramVariant& getBGOProgramVariant(PassProgram type) const;
    const EndOfTileProgramVariant& getEOTProgramVariant(PassProgram type) const;
    /// Null unless the actions, as they now stand, leave it something to store.
    const SWEndOfTileProgramVariant* neededSoftwareEndOfTile() const;
    const BackgroundObjectProgramKey& backgroundKey(bool firstSegment) const {
        return firstSegment ? backgroundKey_ : reloadKey_;
    }
    bool needsReloadProgram() const { return !(backgroundKey_ == reloadKey_); }
    /// Whether the store program of partial renders cannot serve as the pass's own, too.
    bool needsOwnMainStoreProgram() const { return endOfTileKey_.needsSecondVariant(); }

    // Copies, since assembly writes into its tables.
    BackgroundObjectArgumentTable backgroundArguments() const { return backgroundArguments_; }
    BackgroundObjectDriverArgumentTable backgroundDriverArguments() const { return backgroundDriverArguments_; }
    EndOfTileDriverArgumentTable endOfTileArguments(PassProgram type) const;

    /// The largest needs of the background and end-of-tile programs.
    SpillBytes programSpillBytes() const;
    SpillParamsTile tileSpillParams(const SpillInfoGen3& spill) const {
        return spill.getSpillParamsForTileMemory(threadgroupMemoryLength, colorTileBytes, msaaTileBytes);
    }
    /// For the fragment and tile stages' driver tables.
    const RenderTargetSpillArguments& spillArguments() const { return endOfTileArguments_.spill; }
    /// For programs: x and y of each sample.
    std::array<float, 2 * kNYQMaxSamplePositions> samplePositionsInPixels() const;
    /// The fields of PassTileWord that the attachments decide.
    uint64_t tileWord() const;

    // Fixed once the framebuffer is built.
    Device& device;
    const uint32_t width;
    const uint32_t height;
    const uint32_t layerCount;
    const uint32_t rasterSampleCount;
    const uint32_t storageSampleCount;
    std::array<SamplePositionRec, kNYQMaxSamplePositions> samplePositions{};
    const bool nativeSamplePositions;     ///< The compatibility mode.
    bool untrackedAttachments;            ///< A late resolve target may add one.
    const NYQBuffer* const passResource;  ///< The visibility buffer, or null.
    const WarpFunction* const rateMap;    ///< Null without one.

    _ZQKDrawBufferState drawBufferState;  ///< Its size of a pixel is always known.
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
    /// A record of the framebuffer's in a pool.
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
    /// The key of a program that stores these slots.
    EndOfTileProgramKey endOfTileKeyOf(uint32_t storeMask) const;

    static uint32_t resolveFormatWord(const AttachmentImage& target);
    void applyStoreAction(uint32_t index, NYQStoreAction action);
    void applyTileStores(uint32_t index, NYQStoreAction action);
    uint32_t storableSlots() const;
    void patchResolveStoreActions(uint32_t index);
    /// Whether the pass draws to all of the image.
    bool covers(const AttachmentImage& image) const;
    bool clearsOrResolves() const;
    /// Of depth and stencil, those that need a command after the pass, since the unit stores to one place.
    AttachmentMask separateResolves() const { return finalResolves_ & masks_.storeMask & masks_.inMemory(); }
    /// What one of the pass's own commands moves, as a set of DepthStencilTransfer.
    uint16_t transfersOf(bool firstSegment, bool lastSegment, uint16_t usedTransfers) const;
    void enableTransfers(ZQV3DCommandCommonRec& record, uint16_t transfers) const;
    /// What all of a pass's commands are told, whatever they load and store.
    void assignSharedRegisters(ZQV3DCommandCommonRec& record, bool firstSegment, bool resolves) const;
    /// The depth attachment's stand-in.
    DepthStencilSurfaceWords depthSurfaceIn(const ZQVBuffer& bounceBuffer) const;
    uint64_t depthLevelBytes() const;
    void assignRateMapRegisters(ZQVTACommandRec& tiling, ZQV3DCommandRec& render) const;

    Attachments attachments_;
    AttachmentMasks masks_;
    const bool skipsUntouchedTiles_;
    const bool ditherEnabled_;
    const bool customSamplePositions_;

    // By end-of-tile slot: what the hardware program stores, and what the software one does.
    uint32_t tileStoreMaskA_ = 0;
    uint32_t tileStoreMaskB_ = 0;
    AttachmentMask tileStoreSelect_ = 0;  ///< The attachments that only the software program can resolve.

    DepthStencilWords depthStencil_{};         ///< Of the pass's own commands.
    DepthStencilWords resolveDepthStencil_{};  ///< Of its resolve command.
    AttachmentMask finalResolves_ = 0;         ///< Of depth and stencil, once their store actions are final.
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
