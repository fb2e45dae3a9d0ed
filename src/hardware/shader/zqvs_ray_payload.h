// The shader constant space (SCS): GPU memory with the traversal stacks and payloads of a core's active rays.
#pragma once

#include "support/zqvs_bits.h"

namespace ZQV {

/// The GPU's numbers for the sections of the shader constant space. ScsLayoutGen1 defines their order in memory.
enum class ScsSection : uint32_t {
    /// Four sections of fixed size that only the traversal hardware uses.
    FixedA = 1,
    FixedB = 2,
    FixedC = 3,
    FixedD = 4,
    TraversalStacks = 5,
    LeafPointers = 6,  // Empty on this GPU.
    Start = 7,
    DriverPayloads = 10,
    UserPayloads = 11,
    End = 12,
};

/// The layout of the shader constant space, in a 64-bit word that the GPU reads.
struct alignas(8) ScsLayoutGen1 {
    static constexpr uint8_t kMaxCliques = 96;

    uint16_t traversal_depth = 0;  ///< The number of stack entries for each ray.
    uint8_t max_instance_levels = 0;
    /// How many groups of 32 rays a core can trace at once, from 32 to 96. If there is memory for fewer than 32 groups,
    /// this is 0, and the driver drops the command.
    uint8_t num_cliques = kMaxCliques;
    uint16_t per_ray_user_payload_size = 0;
    uint16_t per_ray_driver_payload_size = 0;

    static constexpr ScsLayoutGen1 fromWord(uint64_t word) { return std::bit_cast<ScsLayoutGen1>(word); }
    constexpr uint64_t word() const { return std::bit_cast<uint64_t>(*this); }

    /// The section's byte offset in the shader constant space, or 0 if there is no such section.
    uint32_t getSectionStart(ScsSection section) const;
    uint32_t getSectionEnd(ScsSection section) const;
    uint32_t getSectionSize(ScsSection section) const;

    bool operator==(const ScsLayoutGen1&) const = default;
};

struct RayPayloadSizeAlignImpl {
    uint32_t user_payload_align = 1;  ///< A power of two.
    uint32_t max_traversal_depth = UINT32_MAX;
    ScsLayoutGen1 scs_layout{};

    /// Raises each size to at least that of `other`. The traversal depth never exceeds `max_traversal_depth`.
    void merge(const RayPayloadSizeAlignImpl& other);

    bool hasPayloads() const {
        return scs_layout.per_ray_user_payload_size != 0 || scs_layout.per_ray_driver_payload_size != 0;
    }

    /// The size of the shader constant space in bytes, a multiple of the page size.
    uint32_t totalScsSize() const;

    bool operator==(const RayPayloadSizeAlignImpl&) const = default;
};

/// What a compiler's reply says about the rays that a program traces.
struct RayPayloadNeeds {
    uint32_t userBytes = 0;
    uint64_t userAlignment = 1;  ///< A power of two, or 0 for no alignment.
    uint32_t driverBytes = 0;
    uint32_t instanceLevels = 0;
    uint32_t traversalDepth = 0;

    bool fit() const;
    /// Call this only if fit() is true.
    RayPayloadSizeAlignImpl record() const;
};

/// The ray-tracing part of a command record. Render commands have one for tiling and one for fragments.
struct ZQVRayTracingStackRec {
    /// The `traversalDepth` of commands that trace no rays. They set no other field.
    static constexpr uint32_t kIdleTraversalDepth = 8;

    GpuAddress intersectionTable;
    uint64_t intersectionTableControl;
    uint64_t stackWords[2];
    uint64_t intersectionTableWords[2];
    uint64_t reserved48;
    uint32_t cliqueCount;
    uint32_t traversalDepth;
    uint32_t instanceLevels;
    uint32_t reserved68;

    /// Sets the driver's intersection function table, which takes `size` bytes. `firstWord` and `secondWord` are its
    /// default entry.
    void setIntersectionTable(GpuAddress address, uint32_t size, uint64_t firstWord, uint64_t secondWord) {
        constexpr BitField<6, 42> kAddress{};
        constexpr BitField<0, 25> kSize{};
        constexpr uint64_t kAlwaysSet = 0xC0000000;
        intersectionTable = address & kAddress.mask;
        intersectionTableControl = kAlwaysSet | kSize(size);
        stackWords[0] = 0x6F00000000;
        stackWords[1] = 0x3FEFF;
        intersectionTableWords[0] = firstWord;
        intersectionTableWords[1] = secondWord;
    }

    void setLayout(ScsLayoutGen1 layout) {
        cliqueCount = layout.num_cliques;
        traversalDepth = layout.traversal_depth;
        instanceLevels = layout.max_instance_levels;
    }
};
static_assert(offsetof(ZQVRayTracingStackRec, cliqueCount) == 56 && sizeof(ZQVRayTracingStackRec) == 72);

}  // namespace ZQV
