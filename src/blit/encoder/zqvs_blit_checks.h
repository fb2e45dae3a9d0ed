// Checks that the objects given to a blit exist and that it stays inside them. What is refused is reported.
#pragma once

#include "blit/zqvs_blit_types.h"
#include "support/zqvs_misuse.h"

#include <nyxel/blit_encoder.h>

namespace ZQV {

/// The names of a checked argument and of its method, for error reports.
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

/// Checks that the box lies in the texture. In a copy between textures, the source's box is given in pixels of the
/// destination, whose blocks may have another size. So pass the destination as `unit` when you check the source.
bool checkBlitTexture(const BlitArgument& argument, const NYQTexture* texture, const BlitBox& box,
                      const NYQTexture* unit = nullptr);
/// Checks that the texture has these slices and levels, and is not memoryless.
bool checkBlitSubresources(const BlitArgument& argument, const NYQTexture* texture, NYQRange slices, NYQRange levels);
bool checkDifferentElements(const NYQTexture& destination, const NYQTexture& source, const char* call);
/// Checks that elements have the same size in both textures, since copies don't convert them.
inline bool checkBlitElements(const NYQTexture& destination, const NYQTexture& source,
                              const char* call = __builtin_FUNCTION()) {
    const Texture& to = ZQVQ7TFamilyTexture::implOf(destination);
    const Texture& from = ZQVQ7TFamilyTexture::implOf(source);
    return (to.format == from.format && to.sampleCount == from.sampleCount) ||
           checkDifferentElements(destination, source, call);
}

/// Checks that the images that are copied from or to `texture` lie in the buffer. Call checkBlitTexture() first.
bool checkBlitImages(const BlitArgument& argument, const NYQBuffer* buffer, uint64_t offset, uint64_t bytesPerRow,
                     uint64_t bytesPerImage, const NYQTexture& texture, NYQSize size, NYQBlitOptions options);

}  // namespace ZQV
