/*
 * Checks stored bytes and turns them back into an acceleration structure in memory that the CPU
 * can reach. Parsing compares the lengths and yields a view behind the serialization header; the
 * view owns nothing, so the application's bytes must outlive it. Instances are restored by the
 * same copy as primitives, and then each reference is patched from a list index to the resource
 * index, and where needed the address, of the structure passed in. All checks come before the
 * first write.
 */
#include "raytracing/zqvs_bvh_serialization.h"

#include "memory/zqva_acceleration_structure.h"
#include "support/zqvs_diagnostics.h"

#include <cstring>

namespace ZQV {
namespace {

using InstanceType = NYQAccelerationStructureInstanceDescriptorType;

/// Says which acceleration structure the instance record at `recordOffset` refers to.
struct InstanceReference {
    uint64_t recordOffset;
    uint32_t structure;  ///< A resource index. When serialized, an index into the application's list of structures.
    uint32_t reserved;
};
static_assert(sizeof(InstanceReference) == 16);

/// The offset, in an instance record, of the instanced structure's GPU address. Records of moving instances have none.
constexpr uint64_t kInstanceAddressOffset = 84;

// Always returns false, so that a caller can report and fail in one statement.
bool refuseStoredData(const char* reason) {
    ZQV_ERROR("Cannot deserialize the acceleration structure: %s", reason);
    return false;
}

bool matchesStoredFormat(InstanceType type, bool hasMotion) {
    return hasMotion == (type == InstanceType::IndirectMotion);
}

}  // namespace

std::span<std::byte> contentsOf(const NYQAccelerationStructure& structure) {
    return ZQVQ7TFamilyRayTracingAccelerationStructure::implOf(structure).contents;
}

// Writes without a size check, so the contents must hold a BVHHeader. restorePrimitives makes sure
// of that before it calls this.
void stampIdentifier(const NYQAccelerationStructure& structure) {
    storeUnaligned(contentsOf(structure).data() + offsetof(BVHHeader, uniqueIdentifier),
                   structure.accelerationStructureUniqueIdentifier());
}

bool isCompatibleBVH(uint64_t identity) {
    const auto chipCode = static_cast<uint32_t>(identity);
    const auto version = static_cast<uint32_t>(identity >> 32);
    // The chip code is the lower half of the identity, the version the upper. The mask ignores bit
    // 12 and the top eight bits, so 0x1006 passes like 6.
    if ((version & 0xFFEFFF) == 6 && chipCode == kBvhChipCode) {
        return true;
    }
    constexpr uint32_t kPortableVersions[] = {0x1000006, 0x2000005, 0x3000001, 0x4000000};
    // These versions pass with any chip code. The mask ignores bits 12 to 15 and 28 to 31, so
    // 0x1003006 matches 0x1000006.
    return std::ranges::count(kPortableVersions, version & 0xFFF0FFF) != 0;
}

std::optional<SerializedBVH> SerializedBVH::parse(std::span<const std::byte> bytes) {
    if (bytes.size() >= kLeastStoredBytes) {
        const auto header = loadUnaligned<SerializedBVHHeader>(bytes.data());
        // The lower limit keeps the subspan below valid, the upper one keeps it inside the data.
        // Bytes after serializedSize are cut off.
        if (header.serializedSize >= kLeastStoredBytes && header.serializedSize <= bytes.size()) {
            return SerializedBVH(bytes.first(header.serializedSize).subspan(sizeof header), header.structureSize);
        }
    }
    refuseStoredData("its length does not fit the data");
    return std::nullopt;
}

bool SerializedBVH::restorePrimitives(NYQAccelerationStructure& destination) const {
    const std::span<std::byte> contents = contentsOf(destination);
    // data_ is never empty, so the empty span of an unreachable destination fails here too.
    if (data_.size() > contents.size()) {
        return refuseStoredData("the destination is too small, or out of the CPU's reach");
    }
    if (loadUnaligned<BVHHeader>(data_.data()).size > contents.size()) {
        return refuseStoredData("it claims more bytes than the destination has");
    }
    std::memcpy(contents.data(), data_.data(), data_.size());
    stampIdentifier(destination);
    return true;
}

bool SerializedBVH::restoreInstances(NYQAccelerationStructure& destination,
                                     std::span<NYQAccelerationStructure* const> primitives, InstanceType type) const {
    const auto header = loadUnaligned<BVHHeader>(data_.data());
    // Together the comparisons keep the subtraction below from wrapping and the table inside the
    // data.
    if (header.referenceSection > header.refitSection || header.refitSection > data_.size()) {
        return refuseStoredData("its reference table lies outside the data");
    }
    // Work with a copy of the reference table. In invalid data, the table could overlap an instance, and change when
    // that instance is patched below. The table may also be unaligned.
    std::vector<InstanceReference> references((header.refitSection - header.referenceSection) /
                                              sizeof(InstanceReference));
    // The division drops an incomplete last entry: 40 bytes give 2 references.
    std::ranges::copy(data_.subspan(header.referenceSection, references.size() * sizeof(InstanceReference)),
                      reinterpret_cast<std::byte*>(references.data()));

    const bool hasMotion = header.version >= (BVHHeader::kInstances | BVHHeader::kMotion);
    const uint64_t patchedBytes = hasMotion ? sizeof(uint32_t) : kInstanceAddressOffset + sizeof(GpuAddress);
    for (const InstanceReference& reference : references) {
        // Subtracting from the size avoids the overflow that adding to a huge recordOffset could
        // cause.
        if (reference.recordOffset > data_.size() - patchedBytes) {
            return refuseStoredData("an instance lies outside the data");
        }
        if (reference.structure >= primitives.size() || !primitives[reference.structure]) {
            return refuseStoredData("an instance names no primitive structure");
        }
    }
    if (!restorePrimitives(destination)) {
        return false;
    }

    std::byte* const contents = contentsOf(destination).data();
    std::byte* entry = contents + header.referenceSection;
    for (const InstanceReference& reference : references) {
        // A mismatch is only reported, once per instance. The stored format decides what is
        // patched.
        if (!matchesStoredFormat(type, hasMotion)) {
            printNotice("ZQV: Unexpected instance descriptor type passed from app (ignored) for deserialize on CPU\n");
        }
        const NYQAccelerationStructure& primitive = *primitives[reference.structure];
        storeUnaligned(contents + reference.recordOffset, primitive.resourceIndex());
        if (!hasMotion) {
            storeUnaligned(contents + reference.recordOffset + kInstanceAddressOffset, primitive.gpuAddress());
        }
        // The table gets the resource index as well, replacing the list index that was copied in.
        storeUnaligned(entry + offsetof(InstanceReference, structure), primitive.resourceIndex());
        entry += sizeof(InstanceReference);
    }
    // Stamped again because a bad recordOffset could have made the loop overwrite the identifier
    // in the header.
    stampIdentifier(destination);
    return true;
}

}  // namespace ZQV
