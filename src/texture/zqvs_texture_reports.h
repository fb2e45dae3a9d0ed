// Reports the properties of textures to traces and telemetry.
#pragma once

#include "support/zqvs_base.h"

#include <nyxel/texture.h>

namespace ZQV {

class TextureLayout;
class ZQVATelemetry;

/// What a trace event or a signpost tells about a texture, packed into four words.
struct TextureInfoEmission {
    uint64_t globalID;
    uint64_t dimension;
    uint64_t packed1;
    uint64_t packed2;
};

TextureInfoEmission assembleTextureInfoEmission(const TextureLayout& texture, uint64_t globalID, bool isView,
                                                bool isInHeap);

/// Does nothing unless a GPU trace is being recorded.
void emitTextureTraceEvent(const TextureLayout& texture, uint64_t globalID, bool isView, bool isInHeap);

void recordTextureCreation(ZQVATelemetry& telemetry, const TextureLayout& texture,
                           const NYQTextureDescriptor& descriptor);
void recordTextureView(ZQVATelemetry& telemetry, const TextureLayout& view, const TextureLayout& parent);

}  // namespace ZQV
