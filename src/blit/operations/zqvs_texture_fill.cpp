// Fills a box of a texture. In compressed levels, special programs write whole macroblocks, and blits write the rest.
#include "blit/operations/zqvs_blit_back_end.h"
#include "compiler/keys/zqvs_driver_keys.h"

namespace ZQV {
namespace {

/// The whole macroblocks that a box covers along one axis. One that is cut off by the level's edge counts as whole.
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
    // The range of pixels that the run covers.
    uint32_t begin;
    uint32_t end;
};

/// The parts of the box above, below, left and right of its whole macroblocks. Some may be empty.
std::array<Rect, 4> edgeStrips(const TextureRegion& box, const MacroblockRun& across, const MacroblockRun& down) {
    if (across.count == 0 || down.count == 0) {
        return {{{box.x, box.y, box.width, box.height}}};
    }
    return {{{box.x, box.y, box.width, down.begin - box.y},
             {box.x, down.end, box.width, box.y + box.height - down.end},
             {box.x, down.begin, across.begin - box.x, down.end - down.begin},
             {across.end, down.begin, box.x + box.width - across.end, down.end - down.begin}}};
}

FastClear fastClearOf(const Subresource& target, const FastClearPlan& plan, const TextureRegion& box,
                      const MacroblockRun& across, const MacroblockRun& down, const FillValue& value) {
    FastClear clear{.target = target,
                    .firstZ = box.z,
                    .endZ = box.z + box.depth,
                    .rows = down.count,
                    .headerKey = FastClearWord::kCommon,
                    .headerThreads = across.count * plan.headerThreads,
                    .texelKey = FastClearWord::forTexelSize(plan.texelSize),
                    .texelThreads = across.count * plan.texelThreads};
    BlitDispatchParametersGen2_2::setupFastClearArguments(clear.arguments, value.first(FillValue::kBytes).data(),
                                                          plan.target, across.first, down.first, across.inLevel,
                                                          down.inLevel);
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
    if (isEmpty(region.size)) {
        return;
    }
    if (!target.allowsView()) {
        // A level too small for a texture view has one block per depth slice. Each is filled from a temporary buffer.
        const uint64_t bytes = target.elementBytes();
        const BufferImages block{getBlitBounceBuffer(), bytes, 0};
        orderAfterEarlierPieces();
        fillBuffer(block.first, bytes, value.patternFor(bytes));
        orderAfterEarlierPieces();
        return copyBufferImages(Direction::ToTexture, target, region.origin, region.size, block);
    }
    const TextureRegion box = TextureRegion::from(region, target.slice, target.level);
    const BlitViewFormat format = viewFormatOf(target, aliasTypeOf(target), texture.sampleCount == 2);
    if (const std::optional<FastClearPlan> plan = texture.planFastClear(target.storageLevel(), target.plane)) {
        return fillCompressedLevel(target, *plan, box, format, value);
    }
    const BlitImage image(target, format);
    const BlitRegion blocks = regionInBlocks(texture.block, region.origin, {}, region.size);
    for (uint32_t i = 0; image && i < box.depth; ++i) {
        fillImage(image, box.z + i, blocks, format, value, FillPart::PlainLevel);
    }
}

void BlitBackEnd::fillCompressedLevel(const Subresource& target, const FastClearPlan& plan, const TextureRegion& box,
                                      BlitViewFormat format, const FillValue& value) {
    const Texture& texture = target.texture;
    const BlitTraceScope trace(context());
    barrierBeforeFastClear();

    const BlockSize macroblock = texture.getMacroblockDimensions();
    const MacroblockRun across(box.x, box.width, texture.levelWidth(target.storageLevel()), macroblock.width);
    const MacroblockRun down(box.y, box.height, texture.levelHeight(target.storageLevel()), macroblock.height);

    const std::array<Rect, 4> strips = edgeStrips(box, across, down);
    const auto hasPixels = [](const Rect& strip) { return strip.width != 0 && strip.height != 0; };
    if (std::ranges::any_of(strips, hasPixels)) {
        format.sampleCount = texture.sampleCount;
        format = canDraw() ? storableByPasses(format) : format;
        const auto fillStrips = [&](const BlitImage& image, uint32_t scale) {
            for (uint32_t i = 0; image && i < box.depth; ++i) {
                for (const Rect& strip : strips) {
                    if (hasPixels(strip)) {
                        const BlitRegion region{scale * strip.width, scale * strip.height, scale * strip.x,
                                                scale * strip.y};
                        fillImage(image, box.z + i, region, format, value, FillPart::CompressedEdge);
                    }
                }
            }
            return bool(image);
        };
        // A view that shows the four samples of a pixel as 2 x 2 pixels lets a kernel fill the strips. If the texture
        // is too wide for such a view, the strips are drawn.
        const bool samplesAsPixels = canDraw() && texture.sampleCount == 4;
        if (!samplesAsPixels || !fillStrips({target, format, {.samplesAsPixels = true, .hasAlternative = true}}, 2)) {
            fillStrips({target, format}, 1);
        }
    }
    if (across.count != 0 && down.count != 0) {
        fastClear(fastClearOf(target, plan, box, across, down, value));
    }
}

}  // namespace ZQV
