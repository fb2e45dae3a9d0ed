// Whether what an application gives to a blit exists, and the blit stays inside it. What does not is reported.
#pragma once

#include "blit/zqvs_blit_types.h"
#include "support/zqvs_misuse.h"

#include <nyxel/blit_encoder.h>

namespace ZQV {

/// Says which object of which call is checked.
struct BlitArgument {
    BlitArgument(const char* argumentRole, const char* selector = __builtin_FUNCTION())
        : role(argumentRole), call(selector) {}

    const char* role;
    const char* call;
};

bool checkBlitBuffer(const BlitArgument& argument, const NYQBuffer* buffer, uint64_t offset, uint64_t size);

struct BlitBox {
    uint64_t slice;
    uint64_t level;
    NYQOrigin origin;
    NYQSize size;
};

/// Origin and size count in pixels of `unit`, as a copy between textures has them in the destination's, or of the
/// texture itself.
bool checkBlitTexture(const BlitArgument& argument, const NYQTexture* texture, const BlitBox& box,
                      const NYQTexture* unit = nullptr);
/// A level or a slice that the texture lacks, as a memoryless one lacks all.
bool checkBlitSubresources(const BlitArgument& argument, const NYQTexture* texture, NYQRange slices, NYQRange levels);
bool checkDifferentElements(const NYQTexture& destination, const NYQTexture& source, const char* call);
/// Copies between textures move whole elements.
inline bool checkBlitElements(const NYQTexture& destination, const NYQTexture& source,
                              const char* call = __builtin_FUNCTION()) {
    const Texture& to = ZQVQ7TFamilyTexture::implOf(destination);
    const Texture& from = ZQVQ7TFamilyTexture::implOf(source);
    return (to.format == from.format && to.sampleCount == from.sampleCount) ||
           checkDifferentElements(destination, source, call);
}

/// The buffer's side of a copy whose texture has been checked.
bool checkBlitImages(const BlitArgument& argument, const NYQBuffer* buffer, uint64_t offset, uint64_t bytesPerRow,
                     uint64_t bytesPerImage, const NYQTexture& texture, NYQSize size, NYQBlitOptions options);

}  // namespace ZQV
