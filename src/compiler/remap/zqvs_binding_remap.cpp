/*
 * Translates the bindings in a reply's metadata into one word per table entry, which tells where
 * the entry's value comes from. The constructor picks the metadata section, sizes the word tables,
 * and then fills them for textures, samplers, buffers and driver constants in turn. The remap
 * style changes only how buffers and driver constants are translated. Alongside the words, it
 * grows ranges over the entries that aren't in argument buffers. A separate static check decides
 * from the same metadata whether indirect commands can run the program.
 */
#include "compiler/remap/zqvs_binding_remap.h"

#include "hardware/zqvs_reply_metadata.h"
#include "support/zqvs_diagnostics.h"

#include <algorithm>
#include <numeric>

namespace ZQV {
namespace {

using namespace metadata;

constexpr uint32_t remapped(RemapClass wordClass, uint32_t value) {
    return BindingWord::kClass(wordClass) | BindingWord::kIndex(value);
}

// The flag changes what the class field means: with it set, the field is the bind point of the
// argument buffer and not a `RemapClass`.
constexpr uint32_t inArgumentBuffer(uint32_t bindPoint, uint64_t value) {
    return BindingWord::kInArgumentBuffer(true) | BindingWord::kClass(bindPoint) | BindingWord::kIndex(value);
}

// Grows a half-open range to cover new entries. An empty range is replaced, as its `first` of 0
// would otherwise stay the minimum. Adding 2 entries at 6 gives {6, 8}, and then 2 entries at 2
// give {2, 8}, which also covers the unused entries 4 and 5.
void include(ProgramBindingRemap::Range& range, uint32_t first, uint32_t count) {
    range = {range.size() == 0 ? first : std::min(range.first, first), std::max(range.end, first + count)};
}

uint32_t intersectionBufferWord(uint32_t word, uint32_t index) {
    if (BindingWord::kClass.get<RemapClass>(word) == RemapClass::ConstantSpace) {
        return word;
    }
    // The lookup comes before the fallbacks, so a bind point with a constant space slot never
    // reaches them. Of the rest, application buffers become entries of the argument buffer at
    // `kIntersectionBuffers`, and driver buffers are gathered.
    if (const auto slot = IntersectionArgumentTable::remapIntersectionBindPointToScs(word)) {
        return remapped(RemapClass::ConstantSpace, *slot);
    }
    return word < kFirstDriverBindPoint ? inArgumentBuffer(kIntersectionBuffers, word)
                                        : remapped(RemapClass::Gathered, index);
}

/// Remaps a buffer's BindingWord for an indirect command. A word for the shader constant space, which indirect commands
/// can't read, stays as it is. It later tells the driver that no indirect command can run the program.
uint32_t indirectBufferWord(uint32_t word, ProgramType type) {
    if (BindingWord::kClass.get<RemapClass>(word) == RemapClass::ConstantSpace) {
        return word;
    }
    // Keeps the bind point itself as the index, where the direct style would store the position in
    // the buffer table.
    if (word == SpecialBindPoints::of(type == ProgramType::Compute).indirectSamplers) {
        return remapped(RemapClass::Gathered, word);
    }
    // Must come before the lookup below, whose fallback subtracts `kFirstDriverBindPoint`.
    if (word < kFirstDriverBindPoint) {
        return remapped(RemapClass::CommandBuffers, word);
    }

    // Indexed by `ZQVBindPointUpdateFrequency`, so the order must match its enumerators. A place
    // of {2, PerPipeline} becomes class `PerPipeline` with index 2.
    constexpr RemapClass kClassOfFrequency[] = {RemapClass::PerCommand, RemapClass::PerPipeline, RemapClass::Inherited,
                                                RemapClass::GlobalBindings};
    const BindPointSlot place = ArgumentTable::remapBindPoint(word, type);
    return remapped(kClassOfFrequency[toUnderlying(place.frequency)], place.slot);
}

uint32_t indirectConstantWord(uint32_t offset, ProgramType type) {
    using Record = DriverEIOffset::Record;
    // Indexed by `DriverEIOffset::Record`, so the two orders must stay the same.
    constexpr RemapClass kClassOfRecord[] = {RemapClass::Inherited, RemapClass::PerCommand,
                                             RemapClass::ThreadgroupOffsets, RemapClass::AttributeStrides};
    uint32_t word = DriverEIOffset::kWord.get(offset);
    // Tested before the record is read, so the record bits of a constant that isn't provided have
    // no effect.
    if (word == DriverEIOffset::kNone) {
        return remapped(RemapClass::Constant, 0);
    }
    const auto record = DriverEIOffset::kRecord.get<Record>(offset);
    // Offsets into the inherited record count from its first driver constant. Word 5 becomes 68 +
    // 5 = 73 for a compute program and 70 + 5 = 75 for others.
    if (record == Record::Inherited) {
        word += SpecialBindPoints::of(type == ProgramType::Compute).firstInheritedConstant;
    }
    return remapped(kClassOfRecord[toUnderlying(record)], word);
}

template <class Predicate>
bool anyOf(const flatbuffers::Vector<flatbuffers::Offset<Binding>>* list, Predicate holds) {
    return std::any_of(items(list).begin(), items(list).end(), [&](const Binding* binding) { return holds(*binding); });
}

}  // namespace

ProgramBindingRemap::ProgramBindingRemap(const ZQKDeserializedReply& reply, ProgramType type,
                                         const RemapOptions& options)
    : extendedSamplers(options.extendedSamplers), intersection(options.style == RemapStyle::Intersection) {
    const ProgramInfo& program =
        options.useExtraMetadata ? orEmpty(rootOf<ProgramRoot>(reply.extraMetadata()).program()) : reply.programInfo();
    // With the second metadata section, the gathered masks and entry counts keep their empty
    // defaults. This call must precede `remapBuffers`, because it assigns `usesIndirectArguments`,
    // to which `remapBuffers` then adds.
    if (!options.useExtraMetadata) {
        readGatheredSlots(reply.linkerInfo());
    }

    // The sizes must cover the largest index in each list, as the methods below index the vectors
    // directly. An entry that no binding names stays 0.
    const BindingTableSizes sizes = bindingTableSizes(program);
    textureWords.resize(sizes.textures);
    writableTextureWords.resize(sizes.textures);
    samplerWords.resize(sizes.samplers);
    bufferWords.resize(sizes.buffers);
    driverConstantWords.resize(sizes.driverConstants);

    remapTextures(program, options.layouts);
    remapSamplers(program);
    remapBuffers(program, type, options.style);
    if (options.style == RemapStyle::ExecuteIndirect) {
        remapIndirectConstants(program, type, options.driverOffsets);
    } else {
        // Counts up from the word for index 0, so word i gets index i. This relies on the index
        // being in the lowest bits of the word.
        std::iota(driverConstantWords.begin(), driverConstantWords.end(), remapped(RemapClass::Gathered, 0));
    }
}

void ProgramBindingRemap::readGatheredSlots(const LinkerInfo& linker) {
    const ArgumentMask readTextures{linker.gathered_textures_low(), linker.gathered_textures_high()};
    gatheredWriteTextures = {linker.gathered_write_textures_low(), linker.gathered_write_textures_high()};
    gatheredTextures = readTextures | gatheredWriteTextures;
    gatheredSamplers = {linker.gathered_samplers(), 0};
    // Counts the union of both masks, so a slot that is both read and written takes its entries
    // only once.
    gatheredTextureEntries = kTextureEntries * gatheredTextures.count();
    gatheredSamplerEntries = kTextureEntries * gatheredSamplers.count();
    constantSamplerEntries = kTextureEntries * items(linker.constant_samplers()).size();
    usesIndirectArguments = readTextures.any();
}

void ProgramBindingRemap::remapTextures(const ProgramInfo& program,
                                        std::span<const IndirectArgumentLayout* const> layouts) {
    for (const Binding* texture : items(program.textures())) {
        const uint32_t position = kTextureEntries * texture->index();
        const uint32_t bindPoint = BindingWord::kClass.get(texture->slot());
        const bool indirect = BindingWord::isInArgumentBuffer(texture->slot());
        const IndirectArgumentLayout* layout = indirect && bindPoint < layouts.size() ? layouts[bindPoint] : nullptr;
        // Converts the layout's byte offset to 8-byte entries: an offset of 24 gives entry 3.
        // Without a layout for the bind point, the entries count from 0.
        const uint64_t entry =
            layout ? layout->offsetOf(BindingWord::kIndex.get(texture->slot())) / sizeof(uint64_t) : 0;

        // Only textures outside argument buffers widen the range, but the writable flag below is
        // set for both sorts.
        if (!indirect) {
            include(textureRange, position, kTextureEntries);
        }
        for (uint32_t i = 0; i < kTextureEntries; ++i) {
            textureWords[position + i] =
                indirect ? inArgumentBuffer(bindPoint, entry + i) : remapped(RemapClass::Gathered, position + i);
            writableTextureWords[position + i] = texture->kind() == kWritableTextureBinding;
        }
    }
}

void ProgramBindingRemap::remapSamplers(const ProgramInfo& program) {
    // The range counts table entries, while `samplerWords` has one word per sampler. With extended
    // samplers, sampler 2 uses word 2 but widens the range by entries 6 to 8.
    const uint32_t entries = extendedSamplers ? 3 : 1;
    for (const Binding* sampler : items(program.samplers())) {
        uint32_t& word = samplerWords[sampler->index()];
        if (BindingWord::isConstant(sampler->slot())) {
            word = remapped(RemapClass::Constant, 0);
        } else if (BindingWord::isInArgumentBuffer(sampler->slot())) {
            word = sampler->slot();
        } else {
            word = remapped(RemapClass::Gathered, sampler->index());
            include(samplerRange, entries * sampler->index(), entries);
        }
    }
}

void ProgramBindingRemap::remapBuffers(const ProgramInfo& program, ProgramType type, RemapStyle style) {
    const SpecialBindPoints special = SpecialBindPoints::of(type == ProgramType::Compute);
    for (const Binding* buffer : items(program.buffers())) {
        // Two steps of the binding's index make one 8-byte table entry, so index 6 belongs to
        // entry 3.
        const uint32_t word = buffer->slot(), index = buffer->index() / 2;
        usesIndirectArguments |= word == special.indirectTextures;
        usesGlobalBindingTable |= word == special.globalBindingTable;

        // Leaves the loop body early, so buffers in argument buffers never widen `bufferRange`. A
        // nonzero kind resets the index to 0 and keeps the rest of the word.
        if (BindingWord::isInArgumentBuffer(word)) {
            bufferWords[index] = buffer->kind() != 0 ? BindingWord::kIndex.with(word, 0) : word;
            continue;
        }
        switch (style) {
            case RemapStyle::Intersection: bufferWords[index] = intersectionBufferWord(word, index); break;
            case RemapStyle::ExecuteIndirect: bufferWords[index] = indirectBufferWord(word, type); break;
            case RemapStyle::Direct: bufferWords[index] = remapped(RemapClass::Gathered, index); break;
        }
        include(bufferRange, index, 1);
    }
}

void ProgramBindingRemap::remapIndirectConstants(const ProgramInfo& program, ProgramType type,
                                                 std::span<const uint32_t> offsets) {
    ZQV_ASSERT(offsets.size() >= driverConstantWords.size());
    for (size_t i = 0; i < driverConstantWords.size(); ++i) {
        driverConstantWords[i] = indirectConstantWord(offsets[i], type);
    }

    // Runs after the loop above because it overwrites some of its results. A self-address takes
    // two words, and both get the offset of the first, so `index + 1` must also be in the table.
    for (const Binding* constant : items(program.driver_constants())) {
        if (constant->kind() != toUnderlying(ConstantKind::ConstantsSelfAddress)) {
            continue;
        }
        const uint32_t index = constant->index();
        driverConstantWords[index] = driverConstantWords[index + 1] =
            remapped(RemapClass::ConstantsSelfAddress, offsets[index]);
    }
}

// Looks for bindings outside argument buffers that need a texture or sampler, directly or through
// a driver constant that describes one. Constant samplers are allowed. The buffers of gathered
// texture descriptors also rule a program out, but the one for samplers does so only if the linker
// lists gathered samplers.
bool ProgramBindingRemap::isShaderExecuteIndirectCompatible(const ZQKDeserializedReply& reply, bool compute) {
    const SpecialBindPoints special = SpecialBindPoints::of(compute);
    const bool gathersSamplers = reply.linkerInfo().gathered_samplers() != 0;

    const auto isBound = [](const Binding& binding) { return !BindingWord::isInArgumentBuffer(binding.slot()); };
    const auto isBoundAndVariable = [&](const Binding& binding) {
        return isBound(binding) && !BindingWord::isConstant(binding.slot());
    };
    const auto describesBound = [&](const Binding& constant) {
        const auto kind = static_cast<ConstantKind>(constant.kind());
        return (isTextureConstant(kind) || isSamplerConstant(kind)) && isBoundAndVariable(constant);
    };
    const auto gathersBound = [&](const Binding& buffer) {
        const uint32_t bindPoint = BindingWord::kIndex.get(buffer.slot());
        return isBound(buffer) &&
               (bindPoint == special.indirectTextures || bindPoint == special.indirectWriteTextures ||
                (bindPoint == special.indirectSamplers && gathersSamplers));
    };
    const ProgramInfo& program = reply.programInfo();
    return !anyOf(program.textures(), isBound) && !anyOf(program.samplers(), isBoundAndVariable) &&
           !anyOf(program.driver_constants(), describesBound) && !anyOf(program.buffers(), gathersBound);
}

}  // namespace ZQV
