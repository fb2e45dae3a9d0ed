// Where each render target lies in a pixel's tile storage. A pipeline and a pass with the same formats get the same
// layout, so that the pipeline's programs can run in the pass.
#pragma once

#include "hardware/shader/zqvs_key_records.h"

#include <span>

namespace ZQV {

enum class RenderTargetMode : uint32_t {
    Identity,
    Indexed,    ///< A map gives the render target of each draw buffer.
    LateBound,  ///< The map from draw buffers to render targets is known only when a draw is encoded.
    Unspecialized,
};

enum class _LateBoundRenderTargetOverride : uint32_t { None, LateBound };

using RenderTargetIndexMap = std::array<uint8_t, kMaxDrawBuffers>;
inline constexpr RenderTargetIndexMap kIdentityRenderTargetMap{0, 1, 2, 3, 4, 5, 6, 7};

struct PipelineRenderTargets {
    std::array<NYQPixelFormat, kMaxDrawBuffers> formats{};
    RenderTargetMode mode = RenderTargetMode::Identity;
    /// The render target of each draw buffer. Only used in the Indexed mode.
    RenderTargetIndexMap indexMap = kIdentityRenderTargetMap;
    uint8_t rasterSampleCount = 1;
    uint8_t storageSampleCount = 1;
};

struct FramebufferCompilerConfig {
    static constexpr uint32_t kMaxBytesPerPixel = 256;
    static constexpr uint8_t kNoRenderTarget = 255;

    void initialize(const PipelineRenderTargets& pipeline, _ZQKStatelessPSOOverride stateless = {},
                    _LateBoundRenderTargetOverride lateBound = {});
    void setRenderTarget(uint32_t index, const TextureFormat& format) {
        renderTargetMask |= static_cast<uint16_t>(bit(index));
        knownFormatMask |= static_cast<uint8_t>(bit(index));
        colorFormats[index] = &format;
    }

    /// Places the render targets in a pixel's tile memory, which gets at least `imageblockSampleLength` bytes.
    void buildDrawBufferState(uint32_t imageblockSampleLength = 0);

    uint16_t renderTargetMask = 0;
    uint8_t knownFormatMask = 0xFF;
    std::array<const TextureFormat*, kMaxDrawBuffers> colorFormats{};
    RenderTargetIndexMap renderTargetIndexMap = kIdentityRenderTargetMap;
    RenderTargetMode mode = RenderTargetMode::Identity;
    bool modeFlag = false;  ///< Whether draws choose which colour output goes to which render target.
    uint8_t rasterSampleCount = 1;
    uint8_t storageSampleCount = 1;
    uint32_t renderTargetArrayLength = 1;

    // The results of buildDrawBufferState().
    _ZQKDrawBufferState drawBufferState;
    uint32_t convertedFormatMask = 0;  ///< Packed integer targets that are held as 16-bit channels.
    uint32_t spilledMask = 0;
    uint32_t bytesPerPixel = 0;
    uint32_t spillBytesPerPixel = 0;
};

}  // namespace ZQV
