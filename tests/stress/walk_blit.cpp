/*
 * Encodes random copies, fills and changes of sparse mappings for both interface generations.
 * Blitter makes the calls that the classic blit encoder and the newer compute encoder share. The
 * pass functions open a classic encoder, let walk.steps() repeat their step, and end it, while the
 * step functions do one step on an encoder or queue that the caller owns. Numbers normally stay
 * within bounds by construction. When the walk asks for edges, they are drawn around the limits
 * instead, and conditions worked out here say whether a report must follow.
 */
#include "tests/stress/walk.h"

namespace nyxel::test {
namespace {

/// What the blit encoders of both generations do alike.
template <class Encoder>
class Blitter {
public:
    // Keeps references only, so one can be made for each step at no cost and nothing carries over
    // between steps.
    Blitter(Walk& walk, Recording& recording, Encoder& encoder)
        : walk_(walk), dice_(walk.dice), stock_(walk.stock), recording_(recording), encoder_(encoder) {}

    void step() {
        if (walk_.wantsEdges()) {
            return blitAtTheEdges();
        }
        dice_.choose([&] { copyBuffer(); }, [&] { fillBuffer(); }, [&] { copyWithBuffer(); }, [&] { copyTexture(); },
                     [&] { changeTexture(); }, [&] { dice_.flip() ? copyTensor() : changeCommands(); });
    }

    /// Makes the call, and notes it where its outcome is to be compared.
    void call(std::initializer_list<const NYQResource*> touched, auto work) {
        // The work may be run again for the comparison, on another encoder. So callers capture by
        // value and roll the dice before the call, in the capture list at the latest, and each run
        // makes the same call.
        work(encoder_);
        if (walk_.playsBlits) {
            recording_.expected.blits.add(touched, work);
        }
    }

private:
    void blitAtTheEdges() {
        NYQBuffer* vast = recording_.hold(stock_.vastBuffer());
        // The offset is drawn around the whole length and the size around half of it, since the
        // copy below writes to the second half.
        const uint64_t length = vast->length(), offset = edgeOf(dice_, length), size = edgeOf(dice_, length / 2);
        dice_.choose(
            [&] {
                expectReportUnless(isInside({offset, size}, length),
                                   [&] { encoder_.fillBuffer(vast, {offset, size}, 1); });
            },
            [&] {
                // The destination starts at half the length. For 1000 bytes, a size of 500 just
                // fits and 501 must be reported.
                expectReportUnless(size <= length / 2,
                                   [&] { encoder_.copyFromBuffer(vast, 0, vast, length / 2, size); });
            },
            [&] { copyWithPitch(vast, edgeOf(dice_, 1 << 20)); },
            [&] {
                const auto commands = stock_.computeCommands();
                NYQIndirectCommandBuffer* buffer = recording_.hold(commands.buffer);
                // Start and length are each drawn around the count, so either one alone, or only
                // their sum, can leave the buffer.
                const NYQRange range{edgeOf(dice_, commands.count), edgeOf(dice_, commands.count)};
                expectReportUnless(isInside(range, commands.count),
                                   [&] { encoder_.resetCommandsInBuffer(buffer, range); });
            });
    }

    void copyWithPitch(NYQBuffer* buffer, uint64_t pitch) {
        const Ref<NYQTexture> texture = stock_.texture();
        // Left out because the copies below pass no options, which the format with two planes
        // needs to say which one is meant, and because copyWithBuffer() does not copy multisampled
        // textures through buffers either.
        if (texture->sampleCount() > 1 || texture->pixelFormat() == NYQPixelFormat::D32FS8_2PLANE) {
            return;
        }
        recording_.hold(texture);
        const TexturePart part(dice_, *texture);
        // Counts rows of blocks, not of pixels, as bytesPerImage is made of whole block rows.
        const uint64_t rows = part.bytesPerImage / part.bytesPerRow;
        // Rounds down to whole blocks, so that the size of the pitch is the only thing in
        // question: with blocks of 16 bytes, 1000 becomes 992.
        pitch -= pitch % shapeOf(texture->pixelFormat()).blockBytes;
        // The last row needs only its own bytes: 3 rows of 64 bytes at a pitch of 100 take 64 + 2
        // * 100 = 264. The limit on the pitch keeps the product from overflowing, which could make
        // a huge pitch look as if it fitted.
        const uint64_t images = part.region.size.depth, image = part.bytesPerRow + (rows - 1) * std::min(pitch, kFar);
        const auto& [origin, size] = part.region;
        // With a single row the pitch is never applied, so any value will do. Otherwise rows must
        // not overlap, and in either case all images must fit in the buffer.
        const bool isAllowed =
            (rows == 1 || (pitch >= part.bytesPerRow && pitch < kFar)) && images * image <= buffer->length();
        expectReportUnless(isAllowed, [&] {
            dice_.flip()
                ? encoder_.copyFromBuffer(buffer, 0, pitch, image, size, texture.get(), part.slice, part.level, origin)
                : encoder_.copyFromTexture(texture.get(), part.slice, part.level, origin, size, buffer, 0, pitch,
                                           image);
        });
    }

    void copyBuffer() {
        NYQBuffer* source = recording_.use(stock_.buffer());
        NYQBuffer* destination = recording_.use(stock_.buffer());
        // Both offsets stay below 64, so the furthest end is 63 + length - 64, one byte before the
        // end of the shorter buffer. Stock buffers must be longer than 64 bytes, or the unsigned
        // subtraction wraps.
        const uint64_t size = dice_.upTo(std::min(source->length(), destination->length()) - 64);
        const uint64_t offset = dice_.below(64);
        // Adding 1 to 63 modulo 64 never leads back to the same offset: 60 + 10 gives 6. So the
        // two offsets always differ.
        const uint64_t target = (offset + dice_.between(1, 63)) % 64;
        call({source, destination}, [=](auto& e) { e.copyFromBuffer(source, offset, destination, target, size); });
    }

    void fillBuffer() {
        NYQBuffer* buffer = recording_.use(stock_.buffer());
        // Counted in words of 4 bytes. The furthest end is 15 + length / 4 - 16, which is still
        // inside, and the fill by bytes uses the same numbers for a smaller range.
        const uint64_t start = dice_.below(16), length = dice_.upTo(buffer->length() / 4 - 16);
        call({buffer}, [=, isByte = dice_.flip()](auto& e) {
            isByte ? e.fillBuffer(buffer, {start, length}, 7)
                   : e.fillBufferWithPattern4(buffer, {4 * start, 4 * length}, 0x01020304);
        });
    }

    void copyWithBuffer() {
        const Ref<NYQTexture> any = stock_.texture();
        // Tested before use(), so that a texture which is then passed over is not listed as
        // touched. copyTexture() draws another one.
        if (any->sampleCount() > 1) {
            return copyTexture();
        }
        NYQTexture* texture = recording_.use(any);
        const TexturePart part(dice_, *texture);
        // The layout starts at byte 16 of the buffer, hence the 16 bytes beyond those of the part.
        NYQBuffer* buffer = recording_.use(stock_.buffer(part.bytes + 16));
        // The format with two planes is copied one plane at a time, so the call has to name depth
        // or stencil.
        const NYQBlitOptions options =
            texture->pixelFormat() == NYQPixelFormat::D32FS8_2PLANE
                ? dice_.pick({NYQBlitOptionDepthFromDepthStencil, NYQBlitOptionStencilFromDepthStencil})
                : NYQBlitOptionNone;
        call({texture, buffer}, [=, toTexture = dice_.flip()](auto& e) {
            const auto& [origin, size] = part.region;
            toTexture ? e.copyFromBuffer(buffer, 16, part.bytesPerRow, part.bytesPerImage, size, texture, part.slice,
                                         part.level, origin, options)
                      : e.copyFromTexture(texture, part.slice, part.level, origin, size, buffer, 16, part.bytesPerRow,
                                          part.bytesPerImage, options);
        });
    }

    void copyTexture() {
        NYQTexture* source = recording_.use(stock_.texture());
        NYQTexture* destination = recording_.use(stock_.newTextureLike(*source));
        // The new texture is like the stock's, so the part chosen below is valid in both,
        // whichever is the source. The swap lets the stock's own texture be written as well.
        if (dice_.flip()) {
            std::swap(source, destination);
        }
        const TexturePart part(dice_, *source);
        call({source, destination}, [=, isPart = dice_.flip()](auto& e) {
            isPart ? e.copyFromTexture(source, part.slice, part.level, part.region.origin, part.region.size,
                                       destination, part.slice, part.level, part.region.origin)
                   : e.copyFromTexture(source, 0, 0, destination, 0, 0, source->descriptor().sliceCount(),
                                       source->mipmapLevelCount());
        });
    }

    void changeTexture() {
        const Ref<NYQTexture> any = stock_.texture();
        // Relies on the order of the enumeration, in which the formats that can be filled come
        // before the first block-compressed one.
        const bool isColor = any->pixelFormat() < NYQPixelFormat::BC1_RGBA_UNORM && any->sampleCount() == 1;
        const TexturePart part(dice_, *any);
        const std::array<uint8_t, 16> texel{1, 2, 3};
        if (!isColor || dice_.oneIn(3)) {
            // Only held, not marked as used, since the GPU is not certain to touch a texture for
            // an optimization.
            NYQTexture* texture = recording_.hold(any);
            call({texture}, [=, compresses = dice_.flip()](auto& e) {
                compresses ? e.optimizeContentsForGPUAccess(texture)
                           : e.optimizeContentsForCPUAccess(texture, part.slice, part.level);
            });
        } else if (any->mipmapLevelCount() > 1 && any->pixelFormat() != NYQPixelFormat::R32UI && dice_.flip()) {
            // Reached only with several levels to fill and a format other than R32UI. Such
            // textures get a fill instead.
            NYQTexture* texture = recording_.use(any);
            call({texture}, [=](auto& e) { e.generateMipmapsForTexture(texture); });
        } else {
            NYQTexture* texture = recording_.use(any);
            // The closure has its own copy of the texel, so the pointer stays good whenever the
            // work is run. Only the first blockBytes of its 16 bytes are passed on, so no format
            // that gets here may have larger blocks.
            call({texture}, [=](auto& e) {
                e.fillTexture(texture, part.level, part.slice, part.region, texel.data(),
                              shapeOf(texture->pixelFormat()).blockBytes);
            });
        }
    }

    void copyTensor() {
        // At most 40 by 9 by 3, which is the whole destination. The source is made exactly as
        // large as the slice, so the slice fits both.
        const NYQTensorSlice slice{{0, 0, 0}, {dice_.upTo(40), dice_.upTo(9), dice_.upTo(3)}};
        NYQTensor* source = recording_.use(stock_.newTensor(slice.dimensions));
        NYQTensor* destination = recording_.use(stock_.newTensor({40, 9, 3}));
        call({source, destination}, [=](auto& e) { e.copyFromTensor(source, slice, destination, slice); });
    }

    void changeCommands() {
        // These calls go straight to the encoder and not through call(), so they are not noted for
        // comparison.
        const auto change = [&](const auto& commands) {
            NYQIndirectCommandBuffer* buffer = recording_.hold(commands.buffer);
            const uint32_t half = commands.count / 2;
            // Copies the first half behind itself without overlap: of 9 commands, 0 to 3 go to 4
            // to 7, and the last stays as it is.
            dice_.choose([&] { encoder_.resetCommandsInBuffer(buffer, {0, commands.count}); },
                         [&] { encoder_.optimizeIndirectCommandBuffer(buffer, {0, commands.count}); },
                         [&] { encoder_.copyIndirectCommandBuffer(buffer, {0, half}, buffer, half); });
        };
        dice_.flip() ? change(stock_.computeCommands()) : change(stock_.renderCommands(stock_.pass().attachments));
    }

    static constexpr uint64_t kFar = uint64_t{1} << 40;  ///< No buffer reaches so far.

    Walk& walk_;
    Dice& dice_;
    Stock& stock_;
    Recording& recording_;
    Encoder& encoder_;
};

/// Tiles of level 0 that each of the stock's sparse textures has.
NYQRegion anyTiles(Dice& dice) {
    // The furthest tile index is 3 + 4 - 1 = 6, so level 0 must be at least 7 tiles wide and high.
    return {{dice.below(4), dice.below(4), 0}, {dice.upTo(4), dice.upTo(4), 1}};
}

/// They may end anywhere: what lies outside the level has no effect. If they begin there, that is reported.
NYQRegion tilesAtTheEdges(Dice& dice) {
    constexpr uint64_t kTiles = 16;
    return {{edgeOf(dice, kTiles), dice.flip() ? 0 : edgeOf(dice, kTiles), 0},
            {edgeOf(dice, kTiles), edgeOf(dice, kTiles), 1}};
}

void mapTiles(Walk& walk, Recording& recording, auto& encoder) {
    Dice& dice = walk.dice;
    const SparseTexture sparse = walk.stock.sparseTexture(NYQHeapType::Sparse);
    // No call below names the heap, so it goes into `kept` directly, where it stays even if the
    // command buffer retains references.
    recording.kept.push_back(sparse.heap);
    NYQTexture* texture = recording.hold(sparse.texture);
    const auto mode = dice.upToValue(NYQSparseTextureMappingMode::Unmap);
    if (walk.wantsEdges()) {
        const NYQRegion tiles = tilesAtTheEdges(dice);
        const uint64_t level = dice.flip() ? 0 : edgeOf(dice, texture->mipmapLevelCount());
        const auto map = [&] {
            dice.flip() ? encoder.updateTextureMapping(texture, mode, tiles, level, 0)
                        : encoder.moveTextureMappingsFromTexture(texture, 0, level, tiles.origin, tiles.size,
                                                                 recording.hold(sparse.twin), 0, level, {});
        };
        // A level that does not exist must be reported. If the level exists, the tiles may still
        // begin outside it, so no definite outcome is demanded.
        return level < texture->mipmapLevelCount() ? callWithReports(map) : expectReportUnless(false, map);
    }
    const NYQRegion tiles = anyTiles(dice);
    dice.choose(
        [&] { encoder.updateTextureMapping(texture, mode, tiles, 0, 0); },
        [&] { encoder.updateTextureMapping(texture, mode, {{}, {1, 1, 1}}, texture->mipmapLevelCount() - 1, 0); },
        [&] { encoder.updateTextureMapping(texture, mode, recording.use(walk.stock.buffer()), 0); },
        [&] {
            encoder.moveTextureMappingsFromTexture(texture, 0, 0, tiles.origin, tiles.size, recording.hold(sparse.twin),
                                                   0, 0, {});
        });
}

}  // namespace

// `level` is declared first and therefore drawn first, and the sizes below depend on it. The three
// choices must also run in this order, as each byte count is a multiple of the one before.
TexturePart::TexturePart(Dice& dice, const NYQTexture& texture)
    : level(dice.below(texture.mipmapLevelCount())), slice(dice.below(texture.descriptor().sliceCount())) {
    const FormatShape format = shapeOf(texture.pixelFormat());
    const bool whole = dice.oneIn(3);
    const auto choose = [&](uint64_t extent, uint64_t side, uint64_t& origin, uint64_t& size) {
        // A width of 100 at level 1 is 50 pixels, which with blocks of side 4 makes 13 blocks, the
        // last one only partly covered.
        const uint64_t pixels = std::max<uint64_t>(extent >> level, 1), blocks = (pixels + side - 1) / side;
        const uint64_t first = whole ? 0 : dice.below(blocks), count = whole ? blocks : dice.between(1, blocks - first);
        origin = first * side;
        // The size is cut at the edge of the level, but the count stays in whole blocks. In that
        // example, the last block starts at 48 and is 2 pixels wide, yet takes the bytes of a full
        // block.
        size = std::min(count * side, pixels - origin);
        return count;
    };
    bytesPerRow = format.blockBytes * choose(texture.width(), format.blockSide, region.origin.x, region.size.width);
    bytesPerImage = bytesPerRow * choose(texture.height(), format.blockSide, region.origin.y, region.size.height);
    // Blocks are never deeper than one pixel here, so each layer of depth counts as an image of
    // its own.
    bytes = bytesPerImage * choose(texture.depth(), 1, region.origin.z, region.size.depth);
}

void blitPass(Walk& walk, Recording& recording, NYQCommandBuffer& commandBuffer) {
    const NYQBlitPassDescriptor descriptor{anySamples(walk, recording)};
    const auto encoder = made([&] { return commandBuffer.blitCommandEncoderWithDescriptor(descriptor); });
    encoder->setLabel("blit");
    walk.steps(recording, [&] {
        // Three steps in four are those that both generations share. The rest are calls that this
        // file makes only on the classic encoder.
        if (!walk.dice.oneIn(4)) {
            return Blitter(walk, recording, *encoder).step();
        }
        walk.dice.choose([&] { orderPass(walk, recording, *encoder); }, [&] { mapTiles(walk, recording, *encoder); },
                         [&] {
                             NYQTexture* texture = recording.hold(walk.stock.texture());
                             Blitter(walk, recording, *encoder).call({texture}, [=](auto& e) {
                                 e.invalidateCompressedTexture(texture);
                             });
                         },
                         [&] {
                             NYQCounterSampleBuffer* samples = recording.hold(walk.stock.sampleBuffer());
                             // Resolves the eight samples from index 2 to 9 into the start of the
                             // buffer.
                             encoder->resolveCounters(samples, {2, 8}, recording.use(walk.stock.buffer()), 0);
                             // The flag belongs to all blits of the recording, so a single resolve
                             // gives up the comparison for the others too.
                             recording.expected.blits.areComparable = false;  // Times are not.
                         });
    });
    encoder->endEncoding();
}

void blitStep(Walk& walk, Recording& recording, NYQ4ComputeCommandEncoder& encoder) {
    if (!walk.dice.oneIn(12)) {
        return Blitter(walk, recording, encoder).step();
    }
    const SparseTexture sparse = walk.stock.sparseTexture(NYQHeapType::Placement);
    const NYQ4UpdateSparseTextureMappingOperation operation{NYQSparseMappingMode::Map, anyTiles(walk.dice)};
    // On any other tier this step makes no call at all, though it still counts as a step of the
    // pass.
    if (sparse.texture->sparseTextureTier() == NYQTextureSparseTier::Tier2) {
        encoder.updateTextureMappings(recording.hold(sparse.texture), recording.hold(sparse.heap), {&operation, 1});
    }
}

void mappingPass(Walk& walk, Recording& recording, NYQCommandBuffer& commandBuffer) {
    const NYQResourceStatePassDescriptor descriptor{anySamples(walk, recording)};
    const auto encoder = made([&] { return commandBuffer.resourceStateCommandEncoderWithDescriptor(descriptor); });
    encoder->setLabel("mappings");
    walk.steps(recording, [&] {
        // One step in six orders the pass among others, and the rest change mappings. Nothing here
        // is noted for the comparison of blits.
        walk.dice.oneIn(6) ? orderPass(walk, recording, *encoder) : mapTiles(walk, recording, *encoder);
    });
    encoder->endEncoding();
}

// Here the calls go to the queue itself and not to an encoder, so there is nothing to open or end.
void mappingStep(Walk& walk, Recording& recording, NYQ4CommandQueue& queue) {
    Dice& dice = walk.dice;
    const SparseTexture sparse = walk.stock.sparseTexture(NYQHeapType::Placement);
    NYQHeap* heap = recording.hold(sparse.heap);
    NYQTexture* texture = recording.hold(sparse.texture);
    const auto mode = dice.upToValue(NYQSparseMappingMode::Unmap);
    if (walk.wantsEdges()) {
        NYQBuffer* buffer = recording.hold(walk.stock.sparseBuffer());
        // Pages are 16 KiB, or 1 << 14 bytes: a buffer of 1 MiB has 64.
        const uint64_t heapPages = heap->size() >> 14, bufferPages = buffer->length() >> 14;
        const uint64_t heapPage = edgeOf(dice, heapPages);
        const NYQRange pages{edgeOf(dice, bufferPages), edgeOf(dice, bufferPages)};
        // Unmapping needs no memory, so the place in the heap counts only for mapping, where the
        // same number of pages must fit there as well.
        const bool isAllowed = isInside(pages, bufferPages) &&
                               (mode == NYQSparseMappingMode::Unmap || isInside({heapPage, pages.length}, heapPages));
        const NYQ4UpdateSparseBufferMappingOperation ofBuffer{mode, pages, heapPage};
        expectReportUnless(isAllowed, [&] { queue.updateBufferMappings(buffer, heap, {&ofBuffer, 1}); });
        const NYQ4UpdateSparseTextureMappingOperation ofTexture{mode, tilesAtTheEdges(dice), 0, 0, heapPage};
        // Here no outcome is worked out, as tiles may reach past the level without effect.
        return callWithReports([&] { queue.updateTextureMappings(texture, heap, {&ofTexture, 1}); });
    }
    dice.choose(
        [&] {
            // The buffer's range ends at page 31 + 32 = 63 at most, and the heap's at 63 + 32 =
            // 95. The stock's sparse buffer and heap must be at least that large for these calls
            // to be valid.
            const NYQ4UpdateSparseBufferMappingOperation operation{
                mode, {dice.below(32), dice.upTo(32)}, dice.below(64)};
            queue.updateBufferMappings(recording.hold(walk.stock.sparseBuffer()), heap, {&operation, 1});
        },
        [&] {
            const NYQ4UpdateSparseTextureMappingOperation operation{mode, anyTiles(dice), 0, 0, dice.below(64)};
            queue.updateTextureMappings(texture, heap, {&operation, 1});
        },
        [&] {
            const NYQ4CopySparseTextureMappingOperation operation{anyTiles(dice)};
            queue.copyTextureMappingsFromTexture(texture, recording.hold(sparse.twin), {&operation, 1});
        });
}

}  // namespace nyxel::test
