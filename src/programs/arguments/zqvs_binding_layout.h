// Lays a program's bindings and driver constants out in its argument block.
#pragma once

#include "compiler/remap/zqvs_binding_remap.h"
#include "programs/arguments/zqvs_program_row.h"
#include "support/zqvs_math.h"

namespace ZQV {

/// The 64-bit entries at the head of an argument block, in order.
struct BindingEntries {
    explicit BindingEntries(const ProgramBindingRemap& remap);

    ProgramBindingRemap::Range textures;
    ProgramBindingRemap::Range samplers;
    ProgramBindingRemap::Range buffers;
    uint32_t indexedTextures;
    uint32_t indexedWritableTextures;
    uint32_t indexedSamplers;
    uint32_t constantSamplers;
    uint32_t remapWords;

    // The argument block holds a range of each binding table. These functions convert an index in such a table to an
    // index in the argument block.
    uint32_t ofTexture(uint32_t entry) const { return entry - textures.first; }
    uint32_t ofSampler(uint32_t entry) const { return textures.size() + entry - samplers.first; }
    uint32_t ofBuffer(uint32_t entry) const { return textures.size() + samplers.size() + entry - buffers.first; }

    uint32_t bindingCount() const { return textures.size() + samplers.size() + buffers.size(); }
    uint32_t firstIndexedTexture() const { return alignUp(bindingCount(), 4); }
    uint32_t firstIndexedWritableTexture() const { return firstIndexedTexture() + indexedTextures; }
    uint32_t firstIndexedSampler() const { return firstIndexedWritableTexture() + indexedWritableTextures; }
    uint32_t firstConstantSampler() const { return firstIndexedSampler() + indexedSamplers; }
    uint32_t layout_word_count() const { return firstConstantSampler() + constantSamplers; }
    /// In bytes from the start of the argument block.
    uint32_t driverConstantsOffset() const { return 8 * (layout_word_count() + remapWords); }
};

struct BindingLayout {
    BindingLayout() = default;
    BindingLayout(const ProgramRow& row, const ZQKDeserializedReply& reply, const ProgramBindingRemap& remap,
                  uint32_t sampleCount = 1);

    /// Appends to the argument block the table through which linked code reaches its bindings.
    void updateGlobalBindingTableInfo(const ProgramRow& row, const GlobalBindingBlock& global);

    ArgumentLayout arguments;
    /// The slots of the threadgroup buffers, in the order in which these follow each other in threadgroup memory.
    std::vector<uint32_t> threadgroupBuffers;

    ArgumentMask writtenBuffers;
    ArgumentMask writtenTextures;
    /// The program's own part of the global binding table, without the part of linked code.
    GlobalBindingTableLayout ownGlobalBindings;
};

}  // namespace ZQV
