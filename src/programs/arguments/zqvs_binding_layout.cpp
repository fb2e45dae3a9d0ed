/*
 * Works out, for each word of a program's argument block, where in the encoder's tables its value
 * is found. LayoutBuilder fills one list of entries for the 64-bit words at the head and one for
 * the 32-bit driver constants behind them, and then derives offsets, sizes and the places that
 * receive addresses of the block itself. BindingEntries supplies the positions that all these
 * steps share. The global binding table for linked code comes last, through
 * updateGlobalBindingTableInfo(), which builds on the offsets and the size that the constructor
 * has set.
 */
#include "programs/arguments/zqvs_binding_layout.h"

#include "bindings/zqvs_render_driver_tables.h"
#include "compiler/reply/zqvs_program_binding_lists.h"
#include "hardware/zqvs_reply_metadata.h"

#include <algorithm>

namespace ZQV {
namespace {

using Binding = ProgramBindingsAndDMAList::Binding;
using Entry = DriverArgumentOffset;
using Entries = std::vector<uint32_t>;

constexpr uint32_t kZeroEntry = SegmentedArgumentGatherer<uint64_t>::kZeroEntry;
/// How many 64-bit words a texture takes in the argument block. A sampler that is indexed at run time takes as many.
constexpr uint32_t kDescriptorEntries = metadata::kTextureEntries;

// The range is half-open: with `first` 4 and `end` 8, it holds entries 4 to 7. An empty range
// holds nothing, which is how bindings that live elsewhere are skipped.
bool contains(ProgramBindingRemap::Range range, uint32_t entry) {
    return entry >= range.first && entry < range.end;
}

/// Whether the binding is in the argument block, and not in an argument buffer or the program's own data.
bool isGathered(const Binding& binding) {
    return !BindingWord::isInArgumentBuffer(binding.slot) && !BindingWord::isConstant(binding.slot);
}

uint32_t slotOf(const Binding& binding) {
    return BindingWord::kIndex.get(binding.slot);
}

// Drops a position beyond the end, so that a binding that overhangs the list can't write outside
// it.
void put(Entries& entries, size_t position, uint32_t entry) {
    if (position < entries.size()) {
        entries[position] = entry;
    }
}

void putDescriptor(Entries& entries, size_t position, uint32_t first) {
    for (uint32_t word = 0; word < kDescriptorEntries; ++word) {
        put(entries, position + word, Entry::advance(first, word));
    }
}

/// Fills the arrays of readable and of writable textures that the program indexes at run time.
template <class TextureEntry>
void putIndexedTextures(Entries& entries, const BindingEntries& places, ArgumentMask slots, TextureEntry textureEntry) {
    // The distance counts the textures in the mask, not their slot numbers. Slots 0 and 3
    // therefore fill the first and second descriptor of an array, without a gap for slots 1 and 2.
    uint32_t distance = 0;
    for (const uint32_t slot : slots) {
        // The two arrays are checked separately because either may be absent, with a length of 0.
        // Slots beyond an array's length are left out.
        if (distance < places.indexedTextures) {
            putDescriptor(entries, places.firstIndexedTexture() + distance, textureEntry(slot, false));
        }
        if (distance < places.indexedWritableTextures) {
            putDescriptor(entries, places.firstIndexedWritableTexture() + distance, textureEntry(slot, true));
        }
        distance += kDescriptorEntries;
    }
}

class LayoutBuilder {
public:
    LayoutBuilder(BindingLayout& layout, const ProgramRow& row, const ZQKDeserializedReply& reply,
                  const ProgramBindingRemap& remap)
        : layout_(layout), row_(row), reply_(reply), remap_(remap), bindings_(reply), places_(remap) {}

    // The order matters: finalizeGatherSizes() reads the size of the gathered constants, and
    // addSelfAddresses() needs the offset that finalizeGatherSizes() stores.
    void build(uint32_t sampleCount) {
        const Entries entries = row_.isEndOfTile ? endOfTileEntries() : bindingEntries();
        layout_.arguments.argument_gatherer = {entries, row_.sectionSizes};
        layout_.arguments.buffer_gatherer = {constantEntries(sampleCount), row_.sectionSizes};
        noteWrites();
        noteThreadgroupBuffers();
        finalizeGatherSizes();
        addSelfAddresses();
        if (remap_.usesGlobalBindingTable && row_.blockBindPoints.globalBindings != ProgramRow::kNoBindPoint) {
            layout_.ownGlobalBindings = bindings_.globalBindings;
        }
    }

private:
    Entries bindingEntries() {
        // The list stops before the constant samplers, which get no entry here. Words that no
        // binding fills keep kZeroEntry.
        Entries entries(places_.firstConstantSampler(), kZeroEntry);
        for (const Binding& texture : bindings_.textures) {
            // The product is the texture's first 64-bit word in the whole texture table. The block
            // may hold just a part of that table, so ofTexture() then subtracts the start of the
            // range.
            if (const uint32_t entry = kDescriptorEntries * texture.index;
                !BindingWord::isInArgumentBuffer(texture.slot) && contains(places_.textures, entry)) {
                putDescriptor(entries, places_.ofTexture(entry),
                              row_.textureEntry(slotOf(texture), texture.kind == kWritableTextureBinding));
            }
        }
        for (const Binding& sampler : bindings_.samplers) {
            // Here samplers are packed by their real width, so with extended samplers, sampler 2
            // starts at entry 6, and otherwise at entry 2.
            if (const uint32_t entry = samplerWidth() * sampler.index;
                isGathered(sampler) && contains(places_.samplers, entry)) {
                putSampler(entries, places_.ofSampler(entry), slotOf(sampler));
            }
        }
        for (const Binding& buffer : bindings_.buffers) {
            // A buffer's index counts 32-bit words, and two of them make one entry. With 8 texture
            // entries, 1 sampler entry and a buffer range that starts at 2, index 6 gives entry 3
            // and position 8 + 1 + 3 - 2 = 10.
            if (!BindingWord::isInArgumentBuffer(buffer.slot) && contains(places_.buffers, buffer.index / 2)) {
                const uint32_t position = places_.ofBuffer(buffer.index / 2);
                put(entries, position, row_.bufferEntry(slotOf(buffer)));
                addSlotBits(position, slotOf(buffer));
            }
        }

        putIndexedTextures(entries, places_, remap_.gatheredTextures, row_.textureEntry);
        uint32_t position = places_.firstIndexedSampler();
        for (const uint32_t slot : remap_.gatheredSamplers) {
            putSampler(entries, position, slot);
            // Samplers that are indexed at run time are a whole descriptor apart, although
            // putSampler() writes three words at most. The words between them stay kZeroEntry.
            position += kDescriptorEntries;
        }
        return entries;
    }

    uint32_t samplerWidth() const { return remap_.extendedSamplers ? 3 : 1; }

    void putSampler(Entries& entries, size_t position, uint32_t slot) const {
        // The sampler comes first and its border colour second, so a narrow sampler simply leaves
        // out the last two words.
        const std::array<uint32_t, 3> words = row_.samplerEntries(slot);
        for (uint32_t word = 0; word < samplerWidth(); ++word) {
            put(entries, position + word, words[word]);
        }
    }

    /// Notes the tag bits, if any, that the compiler wants in the upper half of the address of the buffer in `slot`.
    /// That address is the argument block's 64-bit word `position`. Only the compiler knows what the bits mean.
    void addSlotBits(uint32_t position, uint32_t slot) {
        std::optional<uint32_t> bits;
        for (const metadata::SlotBits* entry : metadata::items(reply_.linkerInfo().buffer_slot_bits())) {
            if (entry->slot() == slot) {
                // If the compiler lists a slot more than once, the last record wins.
                bits = entry->bits();
            }
        }
        std::vector<ArgumentLayout::SlotBits>& map = layout_.arguments.binding_slot_map;
        // This is the index of the upper 32-bit half: the address in 64-bit word 5 has its upper
        // half in 32-bit word 11.
        const uint32_t word = 2 * position + 1;
        // If two buffers claim the same position, the later one also replaces the entry. The
        // earlier buffer's bits must go even if the later one has none, or they would end up in
        // the wrong address.
        std::erase_if(map, [&](const ArgumentLayout::SlotBits& earlier) { return earlier.word == word; });
        if (bits) {
            map.push_back({word, *bits});
        }
    }

    /// Which 64-bit word of EndOfTileDriverArgumentTable has the buffer's address. 0 (`noBuffer`) if none has.
    uint32_t endOfTileBuffer(uint32_t slot) const {
        constexpr uint32_t kBlocks = offsetof(EndOfTileDriverArgumentTable, blockAddresses) / sizeof(uint64_t);
        return slot == kRenderSlotBlockTextures           ? kBlocks + 1
               : slot == kRenderSlotBlockWritableTextures ? kBlocks
               : slot == kRenderSlotBlockSamplers         ? kBlocks + 2
                                                          : 0;
    }

    Entries endOfTileEntries() const {
        using Table = EndOfTileDriverArgumentTable;
        constexpr uint32_t kSampler = offsetof(Table, sampler) / sizeof(uint64_t);
        constexpr uint32_t kTextures = offsetof(Table, textures) / sizeof(uint64_t);
        constexpr uint32_t kWritableTextures = offsetof(Table, backEndStates) / sizeof(uint64_t);
        // Takes the place of the row's textureEntry(), with which it shares its parameters so that
        // putIndexedTextures() can call either. Both kinds of texture are arrays of descriptors in
        // the table, so the slot is scaled by the size of one.
        const auto textureEntry = [](uint32_t slot, bool writable) {
            return kDescriptorEntries * slot + (writable ? kWritableTextures : kTextures);
        };

        // Unlike bindingEntries(), this list also covers the constant samplers, and its unfilled
        // words are 0.
        Entries entries(places_.layout_word_count());
        for (const Binding& buffer : bindings_.buffers) {
            if (!BindingWord::isInArgumentBuffer(buffer.slot)) {
                put(entries, places_.ofBuffer(buffer.index / 2), endOfTileBuffer(slotOf(buffer)));
            }
        }
        putIndexedTextures(entries, places_, remap_.gatheredTextures, textureEntry);
        if (places_.indexedSamplers != 0) {
            put(entries, places_.firstIndexedSampler(), kSampler);
        }
        for (const Binding& texture : bindings_.textures) {
            if (const uint32_t entry = kDescriptorEntries * texture.index; contains(places_.textures, entry)) {
                putDescriptor(entries, places_.ofTexture(entry), textureEntry(texture.slot, true));
            }
        }
        return entries;
    }

    Entries constantEntries(uint32_t sampleCount) const {
        // The list has one element for each 32-bit word, so 10 bytes of constants need 3. Words of
        // a constant that the row doesn't know stay 0.
        Entries entries(divideRoundingUp(bindings_.driverConstantBytes, 4));
        for (const Binding& constant : bindings_.driverConstants) {
            row_.offsetForConstantType(entries, constant.index, static_cast<ConstantKind>(constant.kind), constant.slot,
                                       ConstantMapping::Direct, sampleCount);
            // In such a row, findConstant() returns the same constant whatever the kind, so a
            // second round would write that constant again in another place.
            if (row_.mapsOnlyFirstConstant) {
                break;
            }
        }
        return entries;
    }

    void noteWrites() {
        for (const Binding& buffer : bindings_.buffers) {
            if (buffer.written && !BindingWord::isInArgumentBuffer(buffer.slot)) {
                layout_.writtenBuffers.set(slotOf(buffer));
            }
        }
        for (const Binding& texture : bindings_.textures) {
            if (texture.written && !BindingWord::isInArgumentBuffer(texture.slot)) {
                layout_.writtenTextures.set(slotOf(texture));
            }
        }
        // A program can also write through driver constants, where the binding lists above don't
        // show it.
        for (const Binding& constant : bindings_.driverConstants) {
            const auto kind = static_cast<ConstantKind>(constant.kind);
            if (kind == ConstantKind::BufferUse && constant.written) {
                layout_.writtenBuffers.set(slotOf(constant));
            }
            // A heap slot doesn't tell which texture the program stores to. If the program has
            // texture stores at all, each texture that the linker information calls writable is
            // therefore taken as written.
            if (kind == ConstantKind::TextureHeapSlot && isGathered(constant) &&
                reply_.programInfo().has_texture_stores()) {
                layout_.writtenTextures |= metadata::writableTextures(reply_.linkerInfo());
            }
        }
        layout_.writtenTextures |= remap_.gatheredWriteTextures;
    }

    void noteThreadgroupBuffers() {
        // The order of the driver constants becomes the order in threadgroup memory, so this list
        // must not be sorted.
        for (const Binding& constant : bindings_.driverConstants) {
            if (constant.kind == toUnderlying(ConstantKind::ThreadgroupBufferOffset) &&
                constant.slot < kMaxThreadgroupBuffers) {
                layout_.threadgroupBuffers.push_back(constant.slot);
            }
        }
    }

    void finalizeGatherSizes() {
        ArgumentLayout& arguments = layout_.arguments;
        const uint32_t constantBytes = arguments.buffer_gatherer.byteSize();
        const uint32_t remapTailBytes = remap_.bindingTable ? 4 * uint32_t(remap_.bindingTable->secondWords.size()) : 0;
        // The constants follow the 64-bit words, including the remap's own: 20 layout words and 2
        // remap words put them at byte 8 * 22 = 176.
        arguments.driverConstantsOffset = places_.driverConstantsOffset();
        arguments.globalBindingsOffset = arguments.driverConstantsOffset + constantBytes;
        arguments.size = arguments.globalBindingsOffset + remapTailBytes;
    }

    void addSelfAddresses() {
        // Records that the table entry of a bind point is to receive the address of the block's
        // 64-bit word `firstWord`. Entries that don't lie wholly inside the row's sections are
        // skipped.
        const auto bind = [&](uint32_t bindPoint, uint32_t firstWord) {
            if (bindPoint == ProgramRow::kNoBindPoint) {
                return;
            }
            const uint32_t entry = row_.isEndOfTile ? endOfTileBuffer(bindPoint) : row_.bufferEntry(bindPoint);
            if (Entry::liesInside(entry, sizeof(GpuAddress), row_.sectionSizes)) {
                layout_.arguments.selfAddresses.push_back({entry, 8 * firstWord});
            }
        };
        // The end-of-tile program uses the fragment program's bind points, which endOfTileBuffer()
        // then translates to words of its own table.
        const ProgramRow::BlockBindPoints& points = (row_.isEndOfTile ? kFragmentRow : row_).blockBindPoints;
        if (remap_.gatheredTextures.any()) {
            bind(points.textures, places_.firstIndexedTexture());
            bind(points.writableTextures, places_.firstIndexedWritableTexture());
        }
        // The constant samplers directly follow the indexed ones. If there are no indexed
        // samplers, both start at the same word, so one address serves either case.
        if (places_.indexedSamplers + places_.constantSamplers != 0) {
            bind(points.samplers, places_.firstIndexedSampler());
        }

        // The compiler expects ConstantsSelfAddress to be the address of the driver constants' third 32-bit word, not
        // of their first.
        const DriverConstant* self = row_.findConstant(ConstantKind::ConstantsSelfAddress);
        // A row with a single constant would return it for this kind too, although it isn't a self
        // address, so such rows are excluded.
        if (self && !row_.mapsOnlyFirstConstant && layout_.arguments.buffer_gatherer.byteSize() != 0) {
            layout_.arguments.selfAddresses.push_back({self->first / 2, layout_.arguments.driverConstantsOffset + 8});
        }
    }

    BindingLayout& layout_;
    const ProgramRow& row_;
    const ZQKDeserializedReply& reply_;
    const ProgramBindingRemap& remap_;
    const ProgramBindingsAndDMAList bindings_;
    const BindingEntries places_;
};

/// Appends buffers, textures, samplers and threadgroup buffers, in the order that the linker's findBinding() expects.
void appendGlobalBindings(Entries& entries, const ProgramRow& row, const GlobalBindingTableLayout& global) {
    const uint32_t firstBuffer = row.bufferEntry(0);
    // Buffers are placed by slot, with two 32-bit words each up to the highest slot in use. A mask
    // of 0b101 gives 6 words, and the unused slot 1 keeps its place.
    for (uint32_t word = 0; word < 2 * std::bit_width(global.global_binding_buffers); ++word) {
        entries.push_back(Entry::kOffset.with(firstBuffer, 2 * Entry::kOffset.get(firstBuffer) + word));
    }
    const auto append = [&](ConstantKind kind, uint32_t words, ArgumentMask slots) {
        for (const uint32_t slot : slots) {
            const auto index = narrow<uint32_t>(entries.size());
            // The words are added before the row is asked for the constant. If the row lacks it,
            // they stay 0 and whatever follows keeps its position.
            entries.resize(index + words);
            row.offsetForConstantType(entries, index, kind, slot);
        }
    };
    append(ConstantKind::TextureHandle, 2, global.global_binding_textures);
    append(ConstantKind::SamplerHandle, 2, {global.global_binding_samplers});
    append(ConstantKind::ThreadgroupBufferOffset, 1, {global.global_binding_tgbuffers});
}

Entries globalBindingEntries(const ProgramRow& row, const GlobalBindingBlock& global) {
    Entries entries;
    appendGlobalBindings(entries, row, global);
    for (const GlobalBindingTableLayout& added : global.added) {
        // Each added table starts at an even 32-bit word, so that its buffer addresses are aligned
        // to 8 bytes within the table. After 5 words, one zero entry is added and the next table
        // starts at word 6.
        entries.resize(alignUp(entries.size(), 2), kZeroEntry);
        appendGlobalBindings(entries, row, added);
    }
    return entries;
}

}  // namespace

// Bindings that are kept elsewhere get an empty range, and all later parts of the block move up.
// The writable array, if there is one, takes its length from the same count as the readable one,
// which gives a texture the same index in both.
BindingEntries::BindingEntries(const ProgramBindingRemap& remap)
    : textures(remap.texturesElsewhere ? ProgramBindingRemap::Range{} : remap.textureRange),
      samplers(remap.samplersElsewhere ? ProgramBindingRemap::Range{} : remap.samplerRange),
      buffers(remap.buffersElsewhere ? ProgramBindingRemap::Range{} : remap.bufferRange),
      indexedTextures(remap.usesIndirectArguments ? remap.gatheredTextureEntries : 0),
      indexedWritableTextures(remap.gatheredWriteTextures.any() ? remap.gatheredTextureEntries : 0),
      indexedSamplers(remap.gatheredSamplerEntries),
      constantSamplers(remap.constantSamplerEntries),
      remapWords(remap.bindingTable ? narrow<uint32_t>(remap.bindingTable->firstWords.size()) : 0) {}

BindingLayout::BindingLayout(const ProgramRow& row, const ZQKDeserializedReply& reply, const ProgramBindingRemap& remap,
                             uint32_t sampleCount) {
    LayoutBuilder(*this, row, reply, remap).build(sampleCount);
}

// Call this at most once for a layout, after the constructor that takes a row. A further call
// would add the table's size and its self address again.
void BindingLayout::updateGlobalBindingTableInfo(const ProgramRow& row, const GlobalBindingBlock& global) {
    if (row.blockBindPoints.globalBindings == ProgramRow::kNoBindPoint) {
        return;
    }
    arguments.globalBindings = {globalBindingEntries(row, global), row.sectionSizes};
    // An empty table needs no address, so the bind point is left as it is.
    if (arguments.globalBindings.byteSize() == 0) {
        return;
    }

    arguments.size += arguments.globalBindings.byteSize();
    arguments.selfAddresses.push_back(
        {row.bufferEntry(row.blockBindPoints.globalBindings), arguments.globalBindingsOffset});
    for (const uint32_t slot : SetBits(global.all().global_binding_tgbuffers & lowBits(kMaxThreadgroupBuffers))) {
        // Linked code may share threadgroup buffers with the program. New ones go to the end, so
        // the program's own keep their places: {2, 0} with linked slots 0 and 1 becomes {2, 0, 1}.
        if (std::ranges::find(threadgroupBuffers, slot) == threadgroupBuffers.end()) {
            threadgroupBuffers.push_back(slot);
        }
    }
}

}  // namespace ZQV
