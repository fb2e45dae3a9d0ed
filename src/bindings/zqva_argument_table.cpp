/*
 * Turns the GPU addresses and resource identifiers that an application binds into records from
 * which argument blocks can be filled by plain copying. initWithDescriptor() splits one zeroed
 * allocation into sections, and until it has run no slot exists for a setter to fill. Each setter
 * checks its index, builds the new value (for textures and samplers, from the device's heaps) and
 * compares it with what the slot holds. Only a difference gives the slot a new version. The
 * setters share this version count, which readers compare with the version they last saw to find
 * the slots to copy again.
 */
#include "bindings/zqva_argument_table.h"

#include "platform/system/log.h"
#include "support/zqvs_misuse.h"

namespace ZQV {
namespace {

/// Takes the next `count` elements of an argument table's storage. If `count` is 0, returns a null span, and programs
/// read zeros instead.
template <class Element>
std::span<Element> carve(std::byte*& cursor, size_t count) {
    // A count of 0 leaves the cursor in place. For a section of bindings,
    // ArgumentSections::configurableLayout() later replaces the null pointer with its block of
    // zeros.
    const std::span<Element> section(count != 0 ? reinterpret_cast<Element*>(cursor) : nullptr, count);
    cursor += section.size_bytes();
    return section;
}
template <class Element>
std::span<Element> carveSection(std::byte*& cursor, size_t count, uint32_t& sectionBytes) {
    const auto section = carve<Element>(cursor, count);
    // An empty section keeps its initial size of UINT32_MAX. With a size of 0, exceeds() would be
    // true for any program that reads the section, and its gathers would take the slower path
    // through gatherWithin().
    if (count != 0) {
        sectionBytes = narrow<uint32_t>(section.size_bytes());
    }
    return section;
}

uint32_t formatFlagsOf(uint64_t word) {
    using Read = ImageReadState;
    // The selector for alpha starts 9 bits into the swizzle, behind three others of 3 bits each.
    constexpr BitField<Read::kSwizzle.shift + 9, 3> kAlphaSource{};
    constexpr uint32_t kConstantOne = 4, kFloatComponents = 4;
    // R16Narrow is the code of R16 in interchange-order tiles of 32 x 32 pixels.
    constexpr std::array kSixteenBitFormats{HardwareFormat::R16, HardwareFormat::R16Narrow, HardwareFormat::RG16,
                                            HardwareFormat::RGBA16};
    // The component type does not tell the width, so the format must also be one of the 16-bit
    // ones.
    const bool isHalfFloat = Read::kComponentType.get(word) == kFloatComponents &&
                             std::ranges::count(kSixteenBitFormats, Read::kFormat.get<HardwareFormat>(word)) != 0;
    return TextureBindState::kNoStoredAlpha(kAlphaSource.get(word) == kConstantOne) |
           TextureBindState::kHalfFloat(isHalfFloat);
}

/// The texture's size, number of levels and other properties that a shader can query.
TextureBindState bindStateOf(const TextureWords& words) {
    using Read = ImageReadState;
    constexpr uint32_t kLinearOrder = 0, kInterchangeOrder = 3;
    const auto kind = Read::kKind.get<SurfaceKind>(words[0]);
    const uint32_t order = Read::kOrder.get(words[0]);
    // In these two orders kStrideOrDepth is not read as a depth, and the depth counts as 1.
    const bool hasDepth = order != kLinearOrder && order != kInterchangeOrder;
    const bool isLinearArray = order == kLinearOrder && kind == SurfaceKind::PlaneArray;
    const bool isMultisample = kind == SurfaceKind::Multisample || kind == SurfaceKind::MultisampleArray;
    const bool hasLevels = Read::kHasLevels.get(words[0]);

    const uint32_t baseLevel = hasLevels ? Read::kFirstLevel.get(words[2]) : 0;
    const auto atBaseLevel = [baseLevel](uint32_t extent) { return levelExtent(extent, baseLevel); };
    const uint32_t depth = hasDepth ? Read::kStrideOrDepth.get(words[1]) + 1 : 1;
    // Only linear arrays have a layer count of their own. In other cases the array length is the
    // depth before scaling: a depth field of 7 with base level 1 gives arrayLength 8 and lastSlice
    // 7, while `depth` becomes levelExtent(8, 1).
    const uint32_t arrayLength = isLinearArray ? Read::kLinearLastLayer.get(words[2]) + 1 : depth;
    // Extents are stored minus one, hence the additions. Levels count from the base level: first
    // level 2 and last level 5 give a levelCount of 4. Sample codes 0, 1 and 2 mean 2, 4 and 8
    // samples.
    return {.lastSlice = arrayLength - 1,
            .width = atBaseLevel(Read::kWidth.get(words[0]) + 1),
            .height = atBaseLevel(Read::kHeight.get(words[0]) + 1),
            .depth = atBaseLevel(depth),
            .arrayLength = arrayLength,
            .formatFlags = formatFlagsOf(words[0]),
            .levelCount = hasLevels ? Read::kLastLevel.get(words[2]) - baseLevel + 1 : 1,
            .sampleCount = isMultisample ? 2u << Read::kSampleCode.get(words[0]) : 1,
            .baseLevel = baseLevel};
}

TextureArgument lookUpTexture(Device& device, uint64_t identifier) {
    if (identifier != 0) {
        // The identifier doubles as the index of the heap slot, so contains() has to accept it
        // before the slot is loaded. Identifiers that are 0 or not in the heap end at the record
        // for no texture.
        if (const Mempool::Entries heap = device.textureHeap.entries(); heap.contains(identifier)) {
            const auto slot = narrow<uint32_t>(identifier);
            const TextureSlotContents contents = TextureSlotContents::load(heap, slot);
            TextureBindState state = bindStateOf(contents.read);
            // A texture buffer's descriptor splits the texture into rows. A shader that queries the width expects the
            // total, which `extra` holds.
            if (const uint64_t width = contents.extra & UINT32_MAX;
                width != 0 && ImageReadState::kOrder.get(contents.read[0]) == 0) {
                state.width = narrow<uint32_t>(width);
                state.height = 1;
            }
            return {state, slot, 0, identifier, contents.read, contents.write};
        }
    }
    return TextureArgument::none(device);
}

// A table can be created with more slots than programs can name. The setters treat the surplus
// slots as out of range.
size_t usableSlots(const auto& section, uint32_t namedByPrograms) {
    return std::min<size_t>(section.size(), namedByPrograms);
}

/// Not inlined, as setAddress() would need a stack frame. A stride of 0 needs no report: programs read 0 from a
/// table without strides.
[[gnu::cold, gnu::noinline]] void setAddressWithoutStride(NYQ4ArgumentTable& table, uint64_t gpuAddress,
                                                          uint32_t attributeStride, uint32_t index) {
    // An index that is out of range for the buffers too is left to the check in setAddress(), so
    // that it is not blamed on missing strides.
    if (attributeStride != 0 && index < std::min(table.bufferBindingCount(), kUserTableBuffers)) {
        sys::reportFailure("setAddress sets no stride: the table was created without supportAttributeStrides");
    }
    table.setAddress(gpuAddress, index);
}

/// Sets `record` to `value`. Returns false if `record` was equal to `value` already.
template <class Record>
bool replaceRecord(Record& record, const std::type_identity_t<Record>& value) {
    // memcmp() also compares padding, whose bytes are unspecified. A record with padding could
    // seem changed when its members are equal.
    static_assert(std::has_unique_object_representations_v<Record>);
    const bool differs = std::memcmp(&record, &value, sizeof value) != 0;
    record = value;
    return differs;
}

}  // namespace

void ZQVQ7TFamilyArgumentTable_nyqnext::initWithDescriptor(const NYQ4ArgumentTableDescriptor& descriptor,
                                                           NYQDevice& device) {
    setDevice(&device);
    setLabel(descriptor.label);
    // Either every buffer slot has a stride or none has. The setter that takes a stride relies on
    // this.
    const size_t strides = descriptor.supportAttributeStrides ? descriptor.maxBufferBindCount : 0;
    constexpr size_t kVersionBytes = sizeof(uint64_t);
    // This sum must match the carve calls below, as carve() does not check for the end of the
    // storage. For example, 4 buffer slots with strides and nothing else take 4 * (8 + 8) + 4 * 4
    // = 80 bytes.
    const size_t bytes = descriptor.maxBufferBindCount * (sizeof(GpuAddress) + kVersionBytes) +
                         descriptor.maxTextureBindCount * (sizeof(TextureArgument) + kVersionBytes) +
                         descriptor.maxSamplerStateBindCount * (sizeof(SamplerArgument) + kVersionBytes) +
                         strides * sizeof(uint32_t);
    if (bytes == 0) {
        return;
    }
    // make_unique() zeroes the array, so addresses, strides and versions start at 0 without
    // further code.
    _impl.storage_ = std::make_unique<std::byte[]>(bytes);
    std::byte* cursor = _impl.storage_.get();
    _impl.bufferVersions_.ofSlots = carve<uint64_t>(cursor, descriptor.maxBufferBindCount);
    _impl.textureVersions_.ofSlots = carve<uint64_t>(cursor, descriptor.maxTextureBindCount);
    _impl.samplerVersions_.ofSlots = carve<uint64_t>(cursor, descriptor.maxSamplerStateBindCount);
    const auto sizeOf = [&](SectionType section) -> uint32_t& { return _impl.sectionSizes_[toUnderlying(section)]; };
    using enum SectionType;
    _impl.buffers_ = carveSection<GpuAddress>(cursor, descriptor.maxBufferBindCount, sizeOf(Buffers));
    _impl.textures_ = carveSection<TextureArgument>(cursor, descriptor.maxTextureBindCount, sizeOf(Textures));
    _impl.samplers_ = carveSection<SamplerArgument>(cursor, descriptor.maxSamplerStateBindCount, sizeOf(Samplers));
    // Strides come last because they are 4 bytes each: an odd number of them would misalign the
    // 8-byte values of a section behind them.
    _impl.attributeStrides_ = carveSection<uint32_t>(cursor, strides, sizeOf(AttributeStrides));
    // This fill bypasses noteChange(), so the versions stay at 0.
    if (descriptor.initializeBindings) {
        std::ranges::fill(_impl.textures_, TextureArgument::none(Device::of(device)));
    }
}

// Setters note no change if the slot already has the new value, so that later draws can reuse the argument block.

void ZQVQ7TFamilyArgumentTable_nyqnext::setAddress(uint64_t gpuAddress, uint32_t index) {
    if (checkIndex(index, usableSlots(_impl.buffers_, kUserTableBuffers), "buffer slots") &&
        std::exchange(_impl.buffers_[index], gpuAddress) != gpuAddress) {
        _impl.noteChange(_impl.bufferVersions_, index);
    }
}

void ZQVQ7TFamilyArgumentTable_nyqnext::setAddress(uint64_t gpuAddress, uint32_t attributeStride, uint32_t index) {
    // Strides and buffers have equal slot counts, so an index that fails here either meets a table
    // without strides or is out of range for the buffers as well.
    if (index >= usableSlots(_impl.attributeStrides_, kUserTableBuffers)) {
        return setAddressWithoutStride(*this, gpuAddress, attributeStride, index);
    }
    // The stride is noted under the buffer slot. If stride and address both change, the table's
    // version rises twice, say from 5 to 7, and the slot ends with version 7.
    if (std::exchange(_impl.attributeStrides_[index], attributeStride) != attributeStride) {
        _impl.noteChange(_impl.bufferVersions_, index);
    }
    setAddress(gpuAddress, index);
}

void ZQVQ7TFamilyArgumentTable_nyqnext::setTexture(uint64_t resourceID, uint32_t index) {
    if (!checkIndex(index, usableSlots(_impl.textures_, FixedArgumentTable::kTextures), "texture slots")) {
        return;
    }
    // Look the texture up even if the slot's identifier stays the same: a new texture can have the identifier of a
    // destroyed one.
    const TextureArgument record = lookUpTexture(Device::of(*device()), resourceID);
    // Both masks below depend only on the record, so an equal record leaves them correct as they
    // are.
    if (!replaceRecord(_impl.textures_[index], record)) {
        return;
    }
    // Clear both bits first, or a slot that goes from a compressed texture to an uncompressed one
    // or to none would keep a stale bit.
    _impl.boundTextures_.clear(index);
    _impl.compressedTextures_.clear(index);
    if (record.identifier != 0) {
        _impl.boundTextures_.set(index);
        if (ImageReadState::kHasMetadata.get(record.readDescriptor[0])) {
            _impl.compressedTextures_.set(index);
        }
    }
    _impl.noteChange(_impl.textureVersions_, index);
}

void ZQVQ7TFamilyArgumentTable_nyqnext::setSamplerState(uint64_t resourceID, uint32_t index) {
    if (!checkIndex(index, usableSlots(_impl.samplers_, FixedArgumentTable::kSamplers), "sampler slots")) {
        return;
    }
    const auto entry = Device::of(*device()).samplerHeap.readOrZero<SamplerEntry>(resourceID);
    // Compares the whole record and not just the identifier, so a sampler whose heap entry has new
    // contents under the same identifier still counts as a change.
    if (replaceRecord(_impl.samplers_[index], {resourceID, entry.word, entry.borderColor})) {
        _impl.noteChange(_impl.samplerVersions_, index);
    }
}

void ZQVQ7TFamilyArgumentTable_nyqnext::getBufferBindings(std::span<uint64_t> addresses) const {
    // The caller's span sets how many slots are copied, starting from slot 0. If the check fails,
    // the span is left untouched.
    if (checkRange(0, addresses.size(), bufferBindingCount(), "buffer slots")) {
        std::ranges::copy(_impl.buffers().first(addresses.size()), addresses.begin());
    }
}

void ZQVQ7TFamilyArgumentTable_nyqnext::getTextureBindings(std::span<uint64_t> resourceIDs) const {
    if (checkRange(0, resourceIDs.size(), textureBindingCount(), "texture slots")) {
        std::ranges::transform(_impl.textures().first(resourceIDs.size()), resourceIDs.begin(),
                               &TextureArgument::identifier);
    }
}

}  // namespace ZQV
