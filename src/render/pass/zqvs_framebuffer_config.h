// The flat description of a pass's render targets, from which its framebuffer is built. It borrows the textures, which
// the command buffer or the application keeps alive.
#pragma once

#include "hardware/commands/zqvs_render_command.h"
#include "hardware/texture/zqvs_clear_color.h"
#include "hardware/texture/zqvs_fast_clear.h"
#include "programs/render_targets/zqvs_framebuffer_compiler_config.h"

#include <nyxel/render_pass.h>

#include <optional>
#include <variant>
#include <vector>

namespace ZQV {

class ResourceGroupUsage;
class Texture;
class WarpFunction;

/// How the driver overrules the actions of applications that are known to get them wrong. Any bit leaves don't-care
/// stores undecided until the pass ends.
using eZQVLoadStorePatchMode = uint32_t;
struct LoadStorePatch {
    static constexpr eZQVLoadStorePatchMode kLoadUncleared = 1;
    static constexpr eZQVLoadStorePatchMode kStoreIfUsedNext = 2;
    static constexpr eZQVLoadStorePatchMode kStoreLateDontCare = 8;
    static constexpr eZQVLoadStorePatchMode kAlwaysStore = 16;
};

/// One image of a texture. Absent without a texture.
struct AttachmentImage {
    static AttachmentImage of(const NYQTexture& texture, uint64_t level, uint64_t slice, uint64_t depthPlane);

    explicit operator bool() const { return texture != nullptr; }
    /// Counted in the texture's storage.
    uint32_t storageLevel() const;
    /// The plane that it has as this attachment: the last for stencil, else the first.
    uint32_t plane(uint32_t attachment) const;
    /// How the fast-clear programs write the plane that it has as this attachment, if they can.
    std::optional<FastClearPlan> planFastClear(uint32_t attachment) const;
    bool isUntracked() const;
    /// Whether a pass can store to it. Integers of 10 bits leave a tile as two of 16, which no compressed level takes.
    /// Reports it if not.
    bool checkStorable() const;
    /// Tells the tracker that a pass writes it.
    void track(ResourceGroupUsage& tracker) const;

    const NYQTexture* resource = nullptr;  ///< Null for a texture of the driver's own.
    const Texture* texture = nullptr;
    uint32_t level = 0;  ///< From the view's first.
    uint32_t slice = 0;
    uint32_t depthPlane = 0;
};

struct Attachment {
    AttachmentImage image;
    AttachmentImage resolveTarget;
    ClearWords clearValue{};  ///< Depth has a float's bits in the first word, stencil its value.
    NYQStoreAction storeAction = NYQStoreAction::Unknown;
    uint32_t resolveFilter = 0;  ///< Of depth or stencil: the interface's filter plus one.
};
using Attachments = std::array<Attachment, kAttachmentCount>;

/// What an encoder decides about one attachment while its pass is open.
struct PassDecision {
    struct ResolveTarget {
        AttachmentImage image;
        std::optional<bool> flipY{};  ///< It counts for colour, and defaults to the attachment's own.
        uint32_t resolveFilter = 0;   ///< As in Attachment. The attachment's own if 0.
    };
    /// The pass overwrites all of depth or of stencil, which therefore need not be loaded.
    struct Cleared {};

    uint32_t attachment;
    std::variant<NYQStoreAction, ResolveTarget, Cleared> what;
};
/// In the order in which they were made. The last one about a thing counts.
using PassDecisions = std::vector<PassDecision>;

struct AttachmentMasks {
    /// Those that still wait for a store action.
    AttachmentMask undecided() const { return unknownStoreMask & ~(storeMask | dontCareStoreMask | resolveStoreMask); }
    /// An attachment that stays undecided is stored, and resolved if it has a target.
    AttachmentMask mayStore() const { return storeMask | undecided(); }
    AttachmentMask inMemory() const { return attachmentMask & ~memorylessMask; }
    AttachmentMask mayResolve() const { return resolveStoreMask | (undecided() & resolveMask); }

    AttachmentMask attachmentMask = 0;
    AttachmentMask resolveMask = 0;  ///< Those with a resolve target.
    AttachmentMask memorylessMask = 0;
    AttachmentMask flipYMask = 0;
    AttachmentMask clearMask = 0;
    AttachmentMask loadMask = 0;
    AttachmentMask storeMask = 0;
    AttachmentMask resolveStoreMask = 0;
    AttachmentMask dontCareStoreMask = 0;
    AttachmentMask unknownStoreMask = 0;  ///< Those whose store action can still be set.
};

/// Whether the formats suit the attachments, and the pass can store all its colours. Reports it if not.
bool checkPassTextures(const NYQRenderPassDescriptor& pass);

/// Both constructors also lay the pixel out.
struct FramebufferDriverConfig {
    FramebufferDriverConfig(const NYQRenderPassDescriptor& pass, eZQVLoadStorePatchMode patchMode);
    /// For the driver's own passes. `clearValue` goes into all four channels; a cleared attachment is not loaded.
    FramebufferDriverConfig(std::span<const AttachmentImage> colorImages, uint32_t clearValue, bool clear, bool load,
                            bool store);

    /// For one part of a pass: what the descriptor says of stores becomes a decision like any other, so that a later
    /// part can change it.
    PassDecisions takeStoreActions();

    Attachments attachments{};
    AttachmentMasks masks;
    FramebufferCompilerConfig compilerConfig;
    std::array<uint8_t, kClearColorClassCount> clearColorCounters{};

    bool nativeSamplePositions = false;  ///< The compatibility mode.
    bool skipsUntouchedTiles = false;
    bool ditherEnabled = false;
    bool untrackedAttachments = false;
    bool customSamplePositions = false;
    std::array<NYQSamplePosition, kNYQMaxSamplePositions> samplePositions{};

    const NYQBuffer* passResource = nullptr;  ///< The visibility buffer.
    const WarpFunction* rateMap = nullptr;
    uint32_t tileWidth = 0;
    uint32_t tileHeight = 0;
    uint32_t threadgroupMemoryLength = 0;

private:
    void addAttachment(uint32_t index, const NYQRenderPassAttachmentDescriptor& descriptor,
                       eZQVLoadStorePatchMode patchMode);
    void addColorAttachment(uint32_t index, const NYQRenderPassColorAttachmentDescriptor& descriptor);
    void addDepthAndStencilValues(const NYQRenderPassDescriptor& pass);
    void chooseSampleCounts(const NYQRenderPassDescriptor& pass);
    void patchActions(eZQVLoadStorePatchMode patchMode);
    void noteTracking(const AttachmentImage& image);
};

}  // namespace ZQV
