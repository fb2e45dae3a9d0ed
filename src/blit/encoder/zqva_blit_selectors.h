// Blit and sparse-mapping methods of several encoders. They check the arguments, and let the encoder choose a back end.
#pragma once

#include "blit/encoder/zqvs_blit_checks.h"
#include "blit/encoder/zqvs_blit_path.h"
#include "blit/legacy/zqvs_blit_dispatch_context.h"
#include "blit/shader/zqvs_blit_context.h"
#include "indirect/zqva_indirect_command_buffer.h"

namespace ZQV {

using BlitWork = sys::FunctionRef<void(BlitBackEnd&)>;

/// Implements the blit methods of `Base`, which derives from NYQBlitCommands.
template <class Base>
class BlitSelectors : public Base {
public:
    // The pattern that the copies below follow: check the arguments, return without effect if a
    // check fails, then wrap the copy in a lambda for route(). The `&&` stops at the first failing
    // check, so later ones can rely on what earlier ones established.
    void copyFromBuffer(NYQBuffer* source, uint64_t sourceOffset, NYQBuffer* destination, uint64_t destinationOffset,
                        uint64_t size) final {
        if (!this->accepts(checkBlitBuffer("source", source, sourceOffset, size) &&
                           checkBlitBuffer("destination", destination, destinationOffset, size))) {
            return;
        }
        // The lambda captures the parameters by reference, so route() has to run it before
        // returning. Work stored for later would read variables that no longer exist. The same
        // holds for the other lambdas given to route(), routeToShader() and map().
        route({BlitOperation::BufferToBuffer}, [&](BlitBackEnd& backEnd) {
            // Back ends take the destination first and the source second, the reverse of the
            // public methods. Two buffer positions have the same type, so swapped arguments would
            // still compile.
            backEnd.copyBufferToBuffer(BufferPosition::in(*destination, destinationOffset),
                                       BufferPosition::in(*source, sourceOffset), size);
        });
    }
    void copyFromBuffer(NYQBuffer* source, uint64_t offset, uint64_t bytesPerRow, uint64_t bytesPerImage, NYQSize size,
                        NYQTexture* destination, uint64_t slice, uint64_t level, NYQOrigin origin,
                        NYQBlitOptions options) final {
        // The texture is checked first because checkBlitImages() takes it by reference. Evaluating
        // `*destination` is valid only once checkBlitTexture() has refused null.
        if (!this->accepts(
                checkBlitTexture("destination", destination, {slice, level, origin, size}) &&
                checkBlitImages("source", source, offset, bytesPerRow, bytesPerImage, *destination, size, options))) {
            return;
        }
        route({BlitOperation::BufferToTexture, destination}, [&](BlitBackEnd& backEnd) {
            backEnd.copyBufferToTexture({*destination, slice, level}, origin, size,
                                        {BufferPosition::in(*source, offset), bytesPerRow, bytesPerImage}, options);
        });
    }
    void copyFromTexture(NYQTexture* source, uint64_t slice, uint64_t level, NYQOrigin origin, NYQSize size,
                         NYQBuffer* destination, uint64_t offset, uint64_t bytesPerRow, uint64_t bytesPerImage,
                         NYQBlitOptions options) final {
        // Here the source is the texture, so its blocks and elements determine how many bytes the
        // destination buffer must hold.
        if (!this->accepts(checkBlitTexture("source", source, {slice, level, origin, size}) &&
                           checkBlitImages("destination", destination, offset, bytesPerRow, bytesPerImage, *source,
                                           size, options))) {
            return;
        }
        route({BlitOperation::TextureToBuffer, source}, [&](BlitBackEnd& backEnd) {
            backEnd.copyTextureToBuffer({BufferPosition::in(*destination, offset), bytesPerRow, bytesPerImage},
                                        {*source, slice, level}, origin, size, options);
        });
    }
    void copyFromTexture(NYQTexture* source, uint64_t sourceSlice, uint64_t sourceLevel, NYQOrigin sourceOrigin,
                         NYQSize size, NYQTexture* destination, uint64_t slice, uint64_t level, NYQOrigin origin,
                         NYQBlitOptions) final {
        // The destination comes first because the source check receives it as the unit for `size`,
        // which counts destination pixels. With a null destination that check would fall back to
        // the source's own blocks. checkBlitElements() dereferences both textures and so comes
        // last.
        if (!this->accepts(
                checkBlitTexture("destination", destination, {slice, level, origin, size}) &&
                checkBlitTexture("source", source, {sourceSlice, sourceLevel, sourceOrigin, size}, destination) &&
                checkBlitElements(*destination, *source))) {
            return;
        }
        route({BlitOperation::TextureToTexture, destination, source}, [&](BlitBackEnd& backEnd) {
            backEnd.copyTextureRegion({*destination, slice, level}, origin, {*source, sourceSlice, sourceLevel},
                                      sourceOrigin, size);
        });
    }
    void copyFromTexture(NYQTexture* source, uint64_t sourceSlice, uint64_t sourceLevel, NYQTexture* destination,
                         uint64_t slice, uint64_t level, uint64_t sliceCount, uint64_t levelCount) final {
        if (!this->accepts(
                checkBlitSubresources("source", source, {sourceSlice, sliceCount}, {sourceLevel, levelCount}) &&
                checkBlitSubresources("destination", destination, {slice, sliceCount}, {level, levelCount}) &&
                checkBlitElements(*destination, *source))) {
            return;
        }
        route({BlitOperation::TextureToTexture, destination, source}, [&](BlitBackEnd& backEnd) {
            // Both counts have passed the range checks against the textures' own slice and level
            // counts, which are 32-bit values, so they fit after narrowing.
            backEnd.copyTextureToTexture({*destination, slice, level}, {*source, sourceSlice, sourceLevel},
                                         narrow<uint32_t>(sliceCount), narrow<uint32_t>(levelCount));
        });
    }
    void copyFromTensor(NYQTensor* source, const NYQTensorSlice& sourceSlice, NYQTensor* destination,
                        const NYQTensorSlice& destinationSlice) final {
        // Only null is refused at this point. Whether the two slices suit each other is left to
        // copyTensor(), whose result goes through accepts() inside the work below.
        if (!this->accepts(checkObject(source, "source") && checkObject(destination, "destination"))) {
            return;
        }
        routeToShader([&](BlitContext& shader) {
            this->accepts(shader.copyTensor(*destination, destinationSlice, *source, sourceSlice));
        });
    }

    void fillBuffer(NYQBuffer* buffer, NYQRange range, uint8_t value) final {
        if (this->accepts(checkBlitBuffer("buffer", buffer, range.location, range.length))) {
            // The pattern is a one-byte view of the `value` parameter itself, so it is valid only
            // until this method returns.
            fill(BlitOperation::FillBuffer, *buffer, range, std::as_bytes(std::span(&value, 1)));
        }
    }
    void fillBufferWithPattern4(NYQBuffer* buffer, NYQRange range, uint32_t pattern) final {
        if (this->accepts(checkBlitBuffer("buffer", buffer, range.location, range.length))) {
            // Passes the four bytes of `pattern` in memory order. On a little-endian processor,
            // 0x11223344 becomes the byte sequence 44 33 22 11.
            fill(BlitOperation::FillBufferWithWords, *buffer, range, std::as_bytes(std::span(&pattern, 1)));
        }
    }
    void fillTexture(NYQTexture* texture, uint64_t level, uint64_t slice, const NYQRegion& region, const void* bytes,
                     uint64_t length) final {
        if (!this->accepts(checkBlitTexture("texture", texture, {slice, level, region.origin, region.size}) &&
                           checkObject(bytes, "value"))) {
            return;
        }
        route({BlitOperation::FillTexture, texture}, [&](BlitBackEnd& backEnd) {
            // FillValue is built from the caller's `bytes` when the back end runs, not before, so
            // that memory must stay readable until route() returns.
            backEnd.fillTexture({*texture, slice, level}, region,
                                FillValue({static_cast<const std::byte*>(bytes), length}));
        });
    }
    void generateMipmapsForTexture(NYQTexture* texture) final {
        // The ranges name just the first slice and the first level. What matters here is that the
        // check also refuses null and memoryless textures.
        if (this->accepts(checkBlitSubresources("texture", texture, {0, 1}, {0, 1}))) {
            // The back end can still refuse the texture. Its answer is passed to accepts() from
            // inside the work, since route() itself returns nothing.
            route({BlitOperation::GenerateMipmaps, texture},
                  [&](BlitBackEnd& backEnd) { this->accepts(backEnd.generateMipmapsForTexture(*texture)); });
        }
    }

    void optimizeContentsForGPUAccess(NYQTexture* texture) final {
        // Compression and decompression share changeStorage(), which takes the back end's method
        // as a member pointer. The operation and the method must be changed together, because
        // route() sees only the operation while the work calls only the method.
        changeStorage(BlitOperation::Compress, &BlitBackEnd::optimizeContentsForCompressedAccess, texture);
    }
    void optimizeContentsForGPUAccess(NYQTexture* texture, uint64_t slice, uint64_t level) final {
        changeStorage(BlitOperation::Compress, &BlitBackEnd::optimizeContentsForCompressedAccess, texture, slice,
                      level);
    }
    void optimizeContentsForCPUAccess(NYQTexture* texture) final {
        changeStorage(BlitOperation::Decompress, &BlitBackEnd::optimizeContentsForUncompressedAccess, texture);
    }
    void optimizeContentsForCPUAccess(NYQTexture* texture, uint64_t slice, uint64_t level) final {
        changeStorage(BlitOperation::Decompress, &BlitBackEnd::optimizeContentsForUncompressedAccess, texture, slice,
                      level);
    }

    void resetCommandsInBuffer(NYQIndirectCommandBuffer* buffer, NYQRange range) final {
        if (this->accepts(checkCommands(buffer, range))) {
            // A reset has no source. The first command to reset therefore travels as the
            // destination index, and the range keeps just its length, starting at 0.
            blitCommands(BlitOperation::ResetCommands, *buffer, range.location, nullptr, {0, range.length});
        }
    }
    void copyIndirectCommandBuffer(NYQIndirectCommandBuffer* source, NYQRange sourceRange,
                                   NYQIndirectCommandBuffer* destination, uint64_t destinationIndex) final {
        // The destination range takes its length from the source range, as the call gives only a
        // starting index. The source is checked first, since the type comparison at the end
        // dereferences it.
        if (this->accepts(checkCommands(source, sourceRange) &&
                          checkCommands(destination, {destinationIndex, sourceRange.length}) &&
                          checkCommandType(*destination, ZQVQ7TFamilyIndirectCommandBuffer::of(*source).type()))) {
            blitCommands(BlitOperation::CopyCommands, *destination, destinationIndex, source, sourceRange);
        }
    }
    /// Does nothing, since the GPU has no faster form of encoded commands.
    void optimizeIndirectCommandBuffer(NYQIndirectCommandBuffer*, NYQRange) final {
        // The call is routed even though its work is empty, so the encoder still gets to react to
        // the operation. The buffer and range are ignored and therefore not checked.
        route({BlitOperation::OptimizeCommands}, [](BlitBackEnd&) {});
    }

protected:
    using StorageChange = void (BlitBackEnd::*)(const Subresource&);

    /// Calls `work` with the back end that suits the call.
    virtual void route(const BlitCall& call, BlitWork work) = 0;
    /// Calls `work` with the shader back end, the only one that can copy tensors.
    virtual void routeToShader(sys::FunctionRef<void(BlitContext&)> work) = 0;

    // A default argument is evaluated where the call is written, so __builtin_FUNCTION() yields
    // the name of the public method that called, such as optimizeContentsForGPUAccess. A failure
    // report then names that method and not this helper. Wrapping these calls in another function
    // would change the reported name.
    void changeStorage(BlitOperation operation, StorageChange change, const NYQTexture* texture, uint64_t slice,
                       uint64_t level, const char* call = __builtin_FUNCTION()) {
        if (checkBlitSubresources({"texture", call}, texture, {slice, 1}, {level, 1})) {
            route({operation, texture}, [&](BlitBackEnd& backEnd) { (backEnd.*change)({*texture, slice, level}); });
        }
    }
    void changeStorage(BlitOperation operation, StorageChange change, const NYQTexture* texture,
                       const char* call = __builtin_FUNCTION()) {
        if (checkBlitSubresources({"texture", call}, texture, {0, 1}, {0, 1})) {
            // The loop over the subresources runs inside a single route() call, so one back end
            // handles the whole texture. Routing each subresource separately would repeat the
            // choice for every slice and level.
            route({operation, texture}, [&](BlitBackEnd& backEnd) {
                forEachSubresource(*texture, [&](const Subresource& subresource) { (backEnd.*change)(subresource); });
            });
        }
    }

private:
    void fill(BlitOperation operation, const NYQBuffer& buffer, NYQRange range, std::span<const std::byte> pattern) {
        route({operation}, [&](BlitBackEnd& backEnd) {
            backEnd.fillBuffer(BufferPosition::in(buffer, range.location), range.length, pattern);
        });
    }

    // Serves both resets and copies; a null `source` means a reset. `index` is the first command
    // in the destination, while `range` counts commands in the source.
    void blitCommands(BlitOperation operation, const NYQIndirectCommandBuffer& destination, uint64_t index,
                      const NYQIndirectCommandBuffer* source, NYQRange range) {
        using Commands = ZQVQ7TFamilyIndirectCommandBuffer;
        // The buffer whose type decides between compute and other commands. In a copy either
        // buffer would do, because the caller has already checked the destination against the
        // source's type.
        const Commands& model = Commands::of(source ? *source : destination);
        const auto positionOf = [](const Commands& commands) {
            return BufferPosition{commands.programAddress(), &commands.buffer()};
        };
        // The fields are positional, so their order matters. Copying 5 commands from index 10 to
        // index 40 gives index 40, location 10 and length 5. Resetting the range of 5 commands at
        // 10 gives index 10, an empty source position, location 0 and length 5.
        const CommandBlit blit{positionOf(Commands::of(destination)),
                               narrow<uint32_t>(index),
                               source ? positionOf(model) : BufferPosition(),
                               narrow<uint32_t>(range.location),
                               narrow<uint32_t>(range.length),
                               model.type() == Commands::Type::Compute};
        route({operation}, [&](BlitBackEnd& backEnd) { backEnd.blitICBCommon(blit); });
    }
};

/// Implements the sparse-mapping methods of `Base`, which derives from NYQSparseMappingCommands.
template <class Base>
class SparseMappingSelectors : public Base {
public:
    void updateTextureMapping(NYQTexture* texture, NYQSparseTextureMappingMode mode, const NYQRegion& region,
                              uint64_t mipLevel, uint64_t slice) final {
        if (checkObject(texture, "texture")) {
            submit(SparseRequest::update(*texture, mode, region, mipLevel, slice));
        }
    }
    void updateTextureMappings(NYQTexture* texture, NYQSparseTextureMappingMode mode,
                               std::span<const NYQRegion> regions, std::span<const uint64_t> mipLevels,
                               std::span<const uint64_t> slices) final {
        if (!checkObject(texture, "texture")) {
            return;
        }
        // All regions go to the mapper within one map() call, so the encoder prepares its mapper
        // once for the whole batch.
        map([&](SparseMapper& mapper) {
            // The shortest span sets the number of updates, which keeps the indexing within
            // bounds. With 3 regions, 3 levels and 2 slices, only the first 2 regions are updated.
            for (size_t i = 0; i < std::min({regions.size(), mipLevels.size(), slices.size()}); ++i) {
                mapper.sparseTexture(SparseRequest::update(*texture, mode, regions[i], mipLevels[i], slices[i]));
            }
        });
    }
    void updateTextureMapping(NYQTexture* texture, NYQSparseTextureMappingMode mode, NYQBuffer* indirectBuffer,
                              uint64_t offset) final {
        if (!checkObject(texture, "texture") || !checkObject(indirectBuffer, "buffer")) {
            return;
        }
        // The regions are not known here, so the mapper receives the position in the buffer in
        // place of a SparseRequest, and this path can't go through submit().
        map([&](SparseMapper& mapper) {
            mapper.sparseTextureIndirect(*texture, BufferPosition::in(*indirectBuffer, offset), mode);
        });
    }
    void moveTextureMappingsFromTexture(NYQTexture* source, uint64_t sourceSlice, uint64_t sourceLevel,
                                        NYQOrigin sourceOrigin, NYQSize size, NYQTexture* destination, uint64_t slice,
                                        uint64_t level, NYQOrigin origin) final {
        if (!checkObject(source, "source") || !checkObject(destination, "destination")) {
            return;
        }
        // Each end of the move lists origin, level and slice, the reverse of the parameter order.
        // Level and slice have the same type, so swapping them would not be caught by the
        // compiler.
        submit({.source = {source, sourceOrigin, sourceLevel, sourceSlice},
                .size = size,
                .destination = {destination, origin, level, slice}});
    }

protected:
    /// Calls `work` with the legacy back end's mapper.
    virtual void map(sys::FunctionRef<void(SparseMapper&)> work) = 0;

    // Sends one request as a map() call of its own. The request is captured by reference, which
    // also suits the temporaries that callers pass, since they live until submit() returns.
    void submit(const SparseRequest& request) {
        map([&](SparseMapper& mapper) { mapper.sparseTexture(request); });
    }
};

}  // namespace ZQV
