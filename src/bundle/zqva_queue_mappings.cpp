// Maps pages of sparse textures on an `NYQ4CommandQueue`. For tier-1 textures, the queue writes commands to the
// kernel-mode driver. For tier-2 textures, the GPU itself changes the page tables.
#include "bundle/zqva_command_buffers.h"
#include "support/zqvs_misuse.h"
#include "texture/zqva_family_texture.h"
#include "texture/zqvs_sparse_pages.h"

#include <nyxel/heap.h>

namespace ZQV {
namespace {

/// Whether the heap has all pages from `firstPage` to the end of the last run. `runs` must not be empty.
bool takesPagesOf(const NYQHeap* heap, uint64_t firstPage, const Texture& texture, const SparsePageRuns& runs) {
    const uint32_t tilesPerPage = texture.requestedSparsePageSize / kTileBytes;
    const uint32_t tiles =
        runs.back().sourcePage + runs.back().pageCount - static_cast<uint32_t>(firstPage) * tilesPerPage;
    return checkHeapPages(heap, firstPage, divideRoundingUp(tiles, tilesPerPage), texture);
}

}  // namespace

ZQVQ7TCommandBuffer_nyqnext* ZQVQ7TCommandQueue_nyqnext::beginMapping(const NYQTexture& texture,
                                                                      const NYQAllocation* source) {
    if (!mappingCommandBuffer_) {
        mappingCommandBuffer_ = allocateMappingCommandBuffer();
    }
    if (mappingCommandBuffer_) {
        // The command buffer keeps these objects alive until it completes.
        NYQResourceList& objects = mappingCommandBuffer_->commandBufferStorage().objectList;
        objects.add(&texture);
        objects.add(source);
    }
    return static_cast<ZQVQ7TCommandBuffer_nyqnext*>(mappingCommandBuffer_.get());
}

SparseMappingEncoder* ZQVQ7TCommandQueue_nyqnext::beginGPUMapping(ZQVQ7TCommandBuffer_nyqnext& commandBuffer) {
    endTier1MappingCommands();
    return commandBuffer.allocateInternalSparseMappingEncoder();
}

void ZQVQ7TCommandQueue_nyqnext::writeMappingCommand(KernelCommandType type, const NYQResource* source,
                                                     const NYQResource& destination,
                                                     std::span<const SparseMappingCommand::Entry> runs) {
    if (runs.empty()) {
        return;
    }
    const auto size = narrow<uint32_t>(sizeof(SparseMappingCommand) + runs.size_bytes());
    const SparseMappingCommand head{{type, size},
                                    source ? source->res().info.resourceID : 0,
                                    destination.res().info.resourceID,
                                    narrow<uint32_t>(runs.size())};

    auto& commandBuffer = static_cast<ZQVQ7TCommandBuffer_nyqnext&>(*mappingCommandBuffer_);
    uint8_t* command = commandBuffer.reserveKernelCommandBufferSpace(size);
    storeUnaligned(command, head);
    std::memcpy(command + sizeof head, runs.data(), runs.size_bytes());
    commandBuffer.closeKernelCommands(size, command);
    hasTier1ResourceMappings_ = true;
}

void ZQVQ7TCommandQueue_nyqnext::updateTextureMappings(
    NYQTexture* texture, NYQHeap* heap, std::span<const NYQ4UpdateSparseTextureMappingOperation> operations) {
    if (!checkObject(texture, "texture")) {
        return;
    }
    const std::lock_guard guard(mappingLock_);
    ZQVQ7TCommandBuffer_nyqnext* commandBuffer = beginMapping(*texture, heap);
    const Texture& impl = ZQVQ7TFamilyTexture::implOf(*texture);
    if (!commandBuffer) {
        return;
    }
    if (texture->buffer() || impl.sparseTier == NYQTextureSparseTier::Tier2) {
        if (SparseMappingEncoder* encoder = beginGPUMapping(*commandBuffer)) {
            encoder->updateTextureMappings(*texture, heap, operations);
        }
    } else if (impl.sparseTier == NYQTextureSparseTier::Tier1) {
        commandBuffer->commitEncoder();
        for (NYQ4UpdateSparseTextureMappingOperation operation : operations) {
            const NYQTexture& whole = wholeTexture(*texture, operation.textureLevel, operation.textureSlice);
            const SparsePageRuns runs = pageRunsOfUpdate(ZQVQ7TFamilyTexture::implOf(whole), operation);
            if (operation.mode != NYQSparseMappingMode::Map || runs.empty() ||
                takesPagesOf(heap, operation.heapOffset, impl, runs)) {
                writeMappingCommand(KernelCommandType::UpdateSparseMappings, heap ? heap->backingResource() : nullptr,
                                    *texture, runs);
            }
        }
    } else {
        sys::reportFailure("updateTextureMappings has no effect: the texture is not sparse");
    }
}

void ZQVQ7TCommandQueue_nyqnext::copyTextureMappingsFromTexture(
    NYQTexture* source, NYQTexture* destination, std::span<const NYQ4CopySparseTextureMappingOperation> operations) {
    if (!checkObject(source, "source") || !checkObject(destination, "destination")) {
        return;
    }
    const std::lock_guard guard(mappingLock_);
    ZQVQ7TCommandBuffer_nyqnext* commandBuffer = beginMapping(*destination, source);
    const Texture& from = ZQVQ7TFamilyTexture::implOf(*source);
    const Texture& to = ZQVQ7TFamilyTexture::implOf(*destination);
    if (!commandBuffer) {
        return;
    }
    if (from.sparseTier == NYQTextureSparseTier::Tier2 && to.sparseTier == from.sparseTier) {
        if (SparseMappingEncoder* encoder = beginGPUMapping(*commandBuffer)) {
            encoder->copyTextureMappings(*source, *destination, operations);
        }
    } else if (from.sparseTier == NYQTextureSparseTier::Tier1 && to.sparseTier == from.sparseTier &&
               from.requestedSparsePageSize == to.requestedSparsePageSize) {
        commandBuffer->commitEncoder();
        for (NYQ4CopySparseTextureMappingOperation operation : operations) {
            const NYQTexture& wholeSource = wholeTexture(*source, operation.sourceLevel, operation.sourceSlice);
            const NYQTexture& whole =
                wholeTexture(*destination, operation.destinationLevel, operation.destinationSlice);
            writeMappingCommand(KernelCommandType::CopySparseMappings, source, *destination,
                                pageRunsOfCopy(ZQVQ7TFamilyTexture::implOf(wholeSource),
                                               ZQVQ7TFamilyTexture::implOf(whole), operation));
        }
    } else {
        sys::reportFailure("copyTextureMappingsFromTexture has no effect: the textures are not sparse in the same way");
    }
}

}  // namespace ZQV
