/*
 * Answers size queries and performs compacting copies and serialization on the CPU, directly in
 * the memory of buffers and structures. Each method first obtains a header through headerOf or
 * reachBytes, and if a check fails it reports that and writes nothing. The size queries and the
 * methods that write data derive their sizes from the same header field, so a destination
 * allocated from a queried size fits the later copy.
 */
#include "raytracing/encoder/zqva_cpu_builder_encoder.h"

#include "raytracing/zqvs_bvh_serialization.h"
#include "support/zqvs_bits.h"
#include "support/zqvs_diagnostics.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

/// Null, with a diagnostic, if the bytes are outside the buffer or the CPU cannot access it.
std::byte* reachBytes(const NYQBuffer& buffer, uint64_t offset, uint64_t length) {
    // Contents are null for a buffer without memory that the CPU can address. The returned pointer
    // already includes the offset.
    if (!buffer.contents() || !rangeFits(offset, length, buffer.length())) {
        ZQV_ERROR("%lu bytes at offset %lu lie outside the buffer, or out of the CPU's reach", length, offset);
        return nullptr;
    }
    return static_cast<std::byte*>(buffer.contents()) + offset;
}

// Writes 64 bits, without requiring an aligned offset. If they don't fit, the write is dropped
// after reachBytes has reported it.
void storeSize(NYQBuffer& buffer, uint64_t offset, uint64_t size) {
    if (std::byte* word = reachBytes(buffer, offset, sizeof size)) {
        storeUnaligned(word, size);
    }
}

bool holdsBytes(const NYQAccelerationStructure& structure, uint64_t size) {
    // Requires room for a BVHHeader even if `size` is smaller.
    const bool fits = std::max(size, sizeof(BVHHeader)) <= contentsOf(structure).size();
    if (!fits) {
        ZQV_ERROR("%lu bytes do not fit the acceleration structure, or it is out of the CPU's reach", size);
    }
    return fits;
}

/// Empty, with a diagnostic, if the structure is out of the CPU's reach, or smaller than its header says.
std::optional<BVHHeader> headerOf(const NYQAccelerationStructure& structure) {
    // Checks twice, because the header has to be within reach before its size can be read, and
    // only that size tells how many bytes the structure must have.
    if (!holdsBytes(structure, sizeof(BVHHeader))) {
        return std::nullopt;
    }
    const auto header = loadUnaligned<BVHHeader>(contentsOf(structure).data());
    return holdsBytes(structure, header.size) ? std::optional(header) : std::nullopt;
}

}  // namespace

void ZQVQ7TFamilyRayTracingCPUBuilder::writeCompactedAccelerationStructureSize(Structure& structure, NYQBuffer& buffer,
                                                                               uint64_t offset) {
    if (const auto header = headerOf(structure)) {
        storeSize(buffer, offset, header->size);
    }
}

void ZQVQ7TFamilyRayTracingCPUBuilder::copyAndCompactAccelerationStructure(Structure& source, Structure& destination) {
    const auto header = headerOf(source);
    // The destination is checked before the first byte is written, so a failed copy leaves it as
    // it was.
    if (header && holdsBytes(destination, header->size)) {
        std::memmove(contentsOf(destination).data(), contentsOf(source).data(), header->size);
        // Must follow the copy, which overwrites the start of the destination with the source's
        // header.
        stampIdentifier(destination);
    }
}

void ZQVQ7TFamilyRayTracingCPUBuilder::writeSerializedAccelerationStructureSize(Structure& structure,
                                                                                NYQBuffer& sizeBuffer,
                                                                                uint64_t sizeBufferOffset) {
    if (const auto header = headerOf(structure)) {
        // The same sum as serializedSize in serializePrimitiveAccelerationStructure; the two have
        // to change together.
        storeSize(sizeBuffer, sizeBufferOffset, header->size + sizeof(SerializedBVHHeader));
    }
}

void ZQVQ7TFamilyRayTracingCPUBuilder::writeDeserializedAccelerationStructureSize(NYQBuffer& serialized,
                                                                                  uint64_t serializedOffset,
                                                                                  NYQBuffer& sizeBuffer,
                                                                                  uint64_t sizeBufferOffset) {
    // Only the serialized header has to be within reach, as the size of the structure is stored in
    // it. That size excludes the serialized header itself.
    if (const std::byte* header = reachBytes(serialized, serializedOffset, sizeof(SerializedBVHHeader))) {
        storeSize(sizeBuffer, sizeBufferOffset, loadUnaligned<SerializedBVHHeader>(header).structureSize);
    }
}

void ZQVQ7TFamilyRayTracingCPUBuilder::serializePrimitiveAccelerationStructure(Structure& structure, NYQBuffer& buffer,
                                                                               uint64_t offset) {
    const auto header = headerOf(structure);
    if (!header) {
        return;
    }
    // serializedSize counts this header and the structure, structureSize the structure alone. A
    // structure of 4096 bytes is stored as 4096 plus the size of this header.
    const SerializedBVHHeader stored{kBvhChipCode, header->version, header->size + sizeof stored, header->size};
    // Covers header and structure in one check, so that no header is written without the bytes
    // that should follow it.
    if (std::byte* out = reachBytes(buffer, offset, stored.serializedSize)) {
        storeUnaligned(out, stored);
        std::memmove(out + sizeof stored, contentsOf(structure).data(), stored.structureSize);
    }
}

}  // namespace ZQV
