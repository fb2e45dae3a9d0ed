// Fills a box of a texture. In a compressed level the fast-clear programs write the whole macroblocks, and only the
// strips around them are blitted.
#include "blit/operations/zqvs_blit_back_end.h"
#include "compiler/keys/zqvs_driver_keys.h"

namespace ZQV {
namespace {

/// One direction of a box in a compressed level. A macroblock that the level's edge cuts counts as whole.
struct MacroblockRun {
    MacroblockRun(uint32_t start, uint32_t length, uint32_t levelExtent, uint32_t macroblock)
        : inLevel(divideRoundingUp(levelExtent, macroblock)), first(divideRoundingUp(start, macroblock)) {
        const uint32_t stop = start + length;
        const uint32_t last = stop == levelExtent ? inLevel : stop / macroblock;
        count = last > first ? last - first : 0;
        begin = first * macroblock;
        end = std::min(last * macroblock, stop);
    }

    uint32_t inLevel;
    uint32_t first;
    uint32_t count;
    // The pixels that the run covers.
    uint32_t begin;
    uint32_t end;
};

/// What the box has above, below, left and right of its whole macroblocks. Some may be empty.
std::array<Rect, 4> edgeStrips(const TextureRegion& box, const MacroblockRun& across, const MacroblockRun& down) {
    if (across.count == 0 || down.count == 0) {
        return {{{box.x, box.y, box.width, box.height}}};
    }
    return {{{box.x, box.y, box.width, down.begin - box.y},
             {box.x, down.end, box.width, box.y + box.height - down.end},
             {box.x, down.begin, across.begin - box.x, down.end - down.begin},
             {across.end, down.begin, box.x + box.width - across.end, down.end - down.begin}}};
}

FastClear fastClearOf(const Subresource& target, const TextureRegion& box, const MacroblockRun& across,
                      const MacroblockRun& down, const FillValue& value) {
    using namespace BlitDispatchParametersGen2_2;
    const FastClearTarget level = target.texture.fastClearTarget(target.storageLevel(), 0);
    FastClear clear{target, box.z, box.z + box.depth, down.count};
    const uint32_t threadsEach = setupFastClearArguments(clear.arguments, value.first(FillValue::kBytes).data(), level,
                                                         across.first, down.first, across.inLevel, down.inLevel);
    clear.headerKey = FastClearWord::kCommon;
    clear.headerThreads = across.count * (hasWideMacroblocks(target.texture) ? 4 : 1);
    clear.texelKey = FastClearWord::forTexelSize(getFastClearShaderTexelSize(level));
    clear.texelThreads = across.count * threadsEach;
    return clear;
}

}  // namespace

void BlitBackEnd::fillTexture(const Subresource& target, NYQRegion region, const FillValue& value) {
    const Texture& texture = target.texture;
    if (texture.isTextureBuffer()) {
        const uint64_t bytes = texture.elementBytes();
        return fillBuffer(target.position(0) + region.origin.x * bytes, region.size.width * bytes,
                          value.patternFor(bytes));
    }
    region.size = normalizedSize(texture, region.size);
    const TextureRegion box = TextureRegion::from(region, target.slice, target.level);
    const BlitViewFormat format = viewFormatOf(target, aliasTypeOf(target), texture.sampleCount == 2);
    if (!texture.isSparse() && target.isCompressed() &&
        BlitDispatchParametersGen2_2::hasProgramFor(texture.fastClearTarget(target.storageLevel(), 0))) {
        return fillCompressedLevel(target, box, format, value);
    }
    const BlitImage image(target, format);
    const BlitRegion blocks = regionInBlocks(texture.block, region.origin, {}, region.size);
    for (uint32_t i = 0; image && i < box.depth; ++i) {
        fillImage(image, box.z + i, blocks, format, value, FillPart::PlainLevel);
    }
}

void BlitBackEnd::fillCompressedLevel(const Subresource& target, const TextureRegion& box, BlitViewFormat format,
                                      const FillValue& value) {
    const Texture& texture = target.texture;
    const BlitTraceScope trace(context());
    barrierBeforeFastClear();

    const BlockSize macroblock = texture.getMacroblockDimensions();
    const MacroblockRun across(box.x, box.width, texture.levelWidth(target.storageLevel()), macroblock.width);
    const MacroblockRun down(box.y, box.height, texture.levelHeight(target.storageLevel()), macroblock.height);

    const std::array<Rect, 4> strips = edgeStrips(box, across, down);
    const auto hasPixels = [](const Rect& strip) { return strip.width != 0 && strip.height != 0; };
    if (std::ranges::any_of(strips, hasPixels)) {
        const bool samplesAsPixels =
            canDraw() && texture.sampleCount == 4 && 2 * std::max(texture.width, texture.height) <= kTextureBufferWidth;
        const uint32_t scale = samplesAsPixels ? 2 : 1;
        format.sampleCount = texture.sampleCount;
        format = canDraw() ? storableByPasses(format) : format;
        const BlitImage image(target, format, {.samplesAsPixels = samplesAsPixels});
        for (uint32_t i = 0; image && i < box.depth; ++i) {
            for (const Rect& strip : strips) {
                if (hasPixels(strip)) {
                    const BlitRegion region{scale * strip.width, scale * strip.height, scale * strip.x,
                                            scale * strip.y};
                    fillImage(image, box.z + i, region, format, value, FillPart::CompressedEdge);
                }
            }
        }
    }
    if (across.count != 0 && down.count != 0) {
        fastClear(fastClearOf(target, box, across, down, value));
    }
}

}  // namespace ZQV
