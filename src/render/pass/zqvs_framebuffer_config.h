// Describes a pass's attachments for its Framebuffer. The command buffer or the application keeps the textures alive.
#pragma once

#include "hardware/commands/zqvs_render_command.h"
#include "hardware/texture/zqvs_clear_color.h"
#include "hardware/texture/zqvs_fast_clear.h"
#include "programs/render_targets/zqvs_framebuffer_compiler_config.h"

#include <nyxel/render_pass.h>

#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace ZQV {

class ResourceGroupUsage;
class Texture;
class WarpFunction;

/// LoadStorePatch bits, which overrule the load and store actions of applications that are known to get them wrong.
/// If any bit is set, attachments with the store action DontCare stay undecided until the pass ends.
using eZQVLoadStorePatchMode = uint32_t;
struct LoadStorePatch {
    static constexpr eZQVLoadStorePatchMode kLoadUncleared = 1;
    static constexpr eZQVLoadStorePatchMode kStoreIfUsedNext = 2;
    static constexpr eZQVLoadStorePatchMode kStoreLateDontCare = 8;
    static constexpr eZQVLoadStorePatchMode kAlwaysStore = 16;
};

struct AttachmentImage {
    static AttachmentImage of(const NYQTexture& texture, uint64_t level, uint64_t slice, uint64_t depthPlane);

    explicit operator bool() const { return texture != nullptr; }
    /// `level` counts from the view's first mipmap level. This is the same level, counted from the first one in memory.
    uint32_t storageLevel() const;
    /// For stencil, the texture's last plane, since depth may lie in the same texture. Otherwise, the first plane.
    uint32_t plane(uint32_t attachment) const;
    /// How fast-clear programs write the attachment's plane, or nothing if they cannot.
    std::optional<FastClearPlan> planFastClear(uint32_t attachment) const;
    bool isUntracked() const;
    /// Reports and refuses a compressed image of 10-bit integers: tiles can only store those uncompressed.
    bool checkStorable() const;
    void track(ResourceGroupUsage& tracker) const;

    const NYQTexture* resource = nullptr;  ///< Null for textures that the driver makes for itself.
    const Texture* texture = nullptr;
    uint32_t level = 0;  ///< Relative to the view's first level.
    uint32_t slice = 0;
    uint32_t depthPlane = 0;
};

struct Attachment {
    AttachmentImage image;
    AttachmentImage resolveTarget;
    ClearWords clearValue{};  ///< The first word holds the bits of a float for depth, and the value for stencil.
    NYQStoreAction storeAction = NYQStoreAction::Unknown;
    uint32_t resolveFilter = 0;  ///< For depth and stencil: the interface's filter plus one, as the GPU takes it.
};
using Attachments = std::array<Attachment, kAttachmentCount>;

/// How error reports name an attachment, as in "the pass's depth attachment".
std::string reportNameOfAttachment(uint32_t index);

/// What an encoder decides about one attachment while its pass is open.
struct PassDecision {
    struct ResolveTarget {
        AttachmentImage image;
        std::optional<bool> flipY{};  ///< Only for colour. If empty, the attachment's own setting counts.
        uint32_t resolveFilter = 0;   ///< The interface's filter plus one, or 0 for the attachment's own.
    };
    /// A draw overwrites all of depth or stencil, so the pass need not load it.
    struct Cleared {};

    uint32_t attachment;
    std::variant<NYQStoreAction, ResolveTarget, Cleared> what;
};
/// A later decision overrules an earlier one of the same kind.
using PassDecisions = std::vector<PassDecision>;

struct AttachmentMasks {
    AttachmentMask undecided() const { return unknownStoreMask & ~(storeMask | dontCareStoreMask | resolveStoreMask); }
    /// Includes attachments without a store action: they are stored, and resolved if they have a target.
    AttachmentMask mayStore() const { return storeMask | undecided(); }
    AttachmentMask inMemory() const { return attachmentMask & ~memorylessMask; }
    AttachmentMask mayResolve() const { return resolveStoreMask | (undecided() & resolveMask); }

    AttachmentMask attachmentMask = 0;
    AttachmentMask resolveMask = 0;
    AttachmentMask memorylessMask = 0;
    AttachmentMask flipYMask = 0;
    AttachmentMask clearMask = 0;
    AttachmentMask loadMask = 0;
    AttachmentMask storeMask = 0;
    AttachmentMask resolveStoreMask = 0;
    AttachmentMask dontCareStoreMask = 0;
    AttachmentMask unknownStoreMask = 0;  ///< Attachments whose store action can still be set.
};

/// Reports and refuses formats that do not suit the attachments, and colours that the pass cannot store.
bool checkPassTextures(const NYQRenderPassDescriptor& pass);

struct FramebufferDriverConfig {
    FramebufferDriverConfig(const NYQRenderPassDescriptor& pass, eZQVLoadStorePatchMode patchMode);
    /// For passes of the driver's own. `clearValue` goes into all four channels. With `clear`, `load` has no effect.
    FramebufferDriverConfig(std::span<const AttachmentImage> colorImages, uint32_t clearValue, bool clear, bool load,
                            bool store);

    /// Turns the descriptor's store actions into decisions, which later parts of the pass can overrule.
    PassDecisions takeStoreActions();

    Attachments attachments{};
    AttachmentMasks masks;
    FramebufferCompilerConfig compilerConfig;
    std::array<uint8_t, kClearColorClassCount> clearColorCounters{};

    /// The pass descriptor's `compatibilityMode`. It changes the default sample positions, and turns off workarounds
    /// for applications with wrong load and store actions.
    bool nativeSamplePositions = false;
    bool skipsUntouchedTiles = false;
    bool ditherEnabled = false;
    bool untrackedAttachments = false;
    bool customSamplePositions = false;
    std::array<NYQSamplePosition, kNYQMaxSamplePositions> samplePositions{};

    const NYQBuffer* visibilityBuffer = nullptr;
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
