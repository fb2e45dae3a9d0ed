// What a render pass draws into, and what happens to each attachment when the pass begins and when it ends.
#pragma once

#include <nyxel/buffer.h>
#include <nyxel/counters.h>
#include <nyxel/rasterization_rate_map.h>
#include <nyxel/texture.h>

#include <array>
#include <span>

namespace nyxel {

inline constexpr size_t kNYQMaxColorAttachments = 8;
inline constexpr size_t kNYQMaxSamplePositions = 8;

enum class NYQLoadAction : uint64_t { DontCare, Load, Clear };

enum class NYQStoreAction : uint64_t {
    DontCare,  ///< The contents may be lost.
    Store,
    MultisampleResolve,
    StoreAndMultisampleResolve,
    Unknown,                 ///< The application sets the action on the encoder before that ends.
    CustomSampleDepthStore,  ///< Only for depth attachments.
};

enum class NYQMultisampleDepthResolveFilter : uint32_t { Sample0, Min, Max };
enum class NYQMultisampleStencilResolveFilter : uint32_t { Sample0, DepthResolvedSample };
enum class NYQVisibilityResultType : uint32_t { Reset, Accumulate };

struct NYQClearColor {
    double red = 0;
    double green = 0;
    double blue = 0;
    double alpha = 1;

    bool operator==(const NYQClearColor&) const = default;
};

/// Writes one pixel of this colour to `bytes` and returns its size in bytes, or 0 if the format is not supported.
size_t NYQPackColor(NYQPixelFormat format, const NYQClearColor& color, std::span<uint8_t, 16> bytes);

/// The position of a sample inside its pixel, from (0, 0) at the top left corner to (1, 1).
struct NYQSamplePosition {
    float x = 0;
    float y = 0;
};

/// If `texture` is empty, the pass does not have this attachment.
struct NYQRenderPassAttachmentDescriptor {
    Ref<NYQTexture> texture{};
    uint64_t level = 0;
    uint64_t slice = 0;
    uint64_t depthPlane = 0;
    NYQLoadAction loadAction = NYQLoadAction::DontCare;
    NYQStoreAction storeAction = NYQStoreAction::DontCare;
    Ref<NYQTexture> resolveTexture{};
    uint64_t resolveLevel = 0;
    uint64_t resolveSlice = 0;
    uint64_t resolveDepthPlane = 0;
};

struct NYQRenderPassColorAttachmentDescriptor : NYQRenderPassAttachmentDescriptor {
    NYQClearColor clearColor{};
    bool yInvert = false;  ///< Stores the image's bottom row first. Not for applications.
};

struct NYQRenderPassDepthAttachmentDescriptor : NYQRenderPassAttachmentDescriptor {
    double clearDepth = 1;
    NYQMultisampleDepthResolveFilter depthResolveFilter = NYQMultisampleDepthResolveFilter::Sample0;
};

struct NYQRenderPassStencilAttachmentDescriptor : NYQRenderPassAttachmentDescriptor {
    uint32_t clearStencil = 0;
    NYQMultisampleStencilResolveFilter stencilResolveFilter = NYQMultisampleStencilResolveFilter::Sample0;
};

struct NYQRenderPassDescriptor {
    std::array<NYQRenderPassColorAttachmentDescriptor, kNYQMaxColorAttachments> colorAttachments{};
    // The levels of the depth and stencil attachments, and those that they resolve to, must have the same size.
    NYQRenderPassDepthAttachmentDescriptor depthAttachment{};
    NYQRenderPassStencilAttachmentDescriptor stencilAttachment{};

    Ref<NYQBuffer> visibilityResultBuffer{};
    /// With `Reset`, the results are cleared before the pass's vertex or mesh stage begins. So where barriers or fences
    /// of your own order the work, hold back that stage until earlier results have been read.
    NYQVisibilityResultType visibilityResultType = NYQVisibilityResultType::Reset;
    Ref<NYQRasterizationRateMap> rasterizationRateMap{};
    NYQRenderPassSampleBufferAttachments sampleBufferAttachments{};  ///< Ignored in an NYQ4RenderPassDescriptor.

    uint64_t renderTargetWidth = 0;  ///< 0: the width of the smallest attachment.
    uint64_t renderTargetHeight = 0;
    uint32_t renderTargetArrayLength = 0;
    uint32_t defaultRasterSampleCount = 0;  ///< The sample count of a pass without attachments.
    bool supportColorAttachmentMapping = false;

    /// The sides of a tile, each a power of two. The driver chooses them if one is 0, or if a tile has more than 1,024
    /// pixels.
    uint64_t tileWidth = 0;
    uint64_t tileHeight = 0;
    uint64_t imageblockSampleLength = 0;
    uint64_t threadgroupMemoryLength = 0;

    std::array<NYQSamplePosition, kNYQMaxSamplePositions> samplePositions{};
    uint64_t samplePositionCount = 0;  ///< 0: the default positions.

    // Not for applications, but for tools and the Nyxel framework.

    uint32_t defaultColorSampleCount = 0;
    bool skipsUntouchedTiles = false;  ///< A tile that no draw touches need not be cleared.
    bool ditherEnabled = false;
    /// For older graphics interfaces that are built on Nyxel. Changes, for example, the default sample positions.
    bool compatibilityMode = false;

    /// Gets the pass's size. If the device cannot run the pass, or a texture lacks the level or slice that the pass
    /// uses, returns false and a size of 0.
    bool validate(NYQDevice& device, uint64_t& width, uint64_t& height) const;
};

using NYQ4RenderPassDescriptor = NYQRenderPassDescriptor;
using NYQRenderPassDescriptorPrivate = NYQRenderPassDescriptor;

}  // namespace nyxel
