// Varying tables say for each input of a fragment program which vertex output it reads, and how that is interpolated.
#pragma once

#include "hardware/shader/zqvs_program_bindings.h"

#include <array>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace ZQV {

namespace metadata {
struct FragmentLinkInfo;
}

struct VaryingHeaderWord {
    static constexpr BitField<0, 7> kLocationCount{};
    static constexpr BitField<8, 7> kComponentCount{};
};

struct VaryingEntryWord {
    static constexpr BitField<0, 2> kComponentsLessOne{};
    static constexpr BitField<2, 6> kMode{};
    static constexpr BitField<8, 7> kLocation{};
    static constexpr BitField<16, 7> kSlot{};
};

struct FragmentShaderIteration {
    IterationKind kind;
    uint32_t source = 0;
    uint32_t componentCount = 0;
    uint32_t slot = 0;
    uint32_t offset = 0;
};

/// A varying table. In memory, the entries follow the header. A table without entries takes no memory.
struct VaryingTableBits {
    static constexpr size_t kMaxEntries = 127;

    /// Says how many varying locations are in use. Location 0 always is.
    uint32_t header = VaryingHeaderWord::kLocationCount(1);
    std::vector<uint32_t> entries;

    uint32_t count() const { return narrow<uint32_t>(entries.size()); }
    size_t byteSize() const { return entries.empty() ? 0 : sizeof(uint32_t) * (1 + entries.size()); }
    uint8_t* write(uint8_t* out) const;
};

/// Maps the name of each vertex-program output to its location times two, which is how the compiler reports locations.
using VaryingLocations = std::unordered_map<std::string, uint32_t>;

/// The varying table for a program's list of inputs, in one version for each vertex that can supply flat-shaded values.
struct VaryingList {
    static constexpr size_t kVersions = 3;

    struct VITFragmentInfo {
        uint32_t entryIndex;
        uint32_t offset;  ///< The first component of the vertex output that is read.
        std::string name;
    };

    std::array<VaryingTableBits, kVersions> versions;
    std::vector<VITFragmentInfo> namedEntries;
    uint32_t firstFreeLocation = 0;

    uint32_t count() const { return versions[0].count(); }
    size_t byteSize() const { return versions[0].byteSize(); }

    /// Adapts the table to another vertex program, whose outputs have these locations.
    void patch(const VaryingLocations& locations);
};

VaryingList updateVaryingTable(std::span<const FragmentShaderIteration> iterations,
                               const metadata::FragmentLinkInfo& link);

/// Makes the varying table of a blit program. The `source` of each input is the location that it reads, minus one.
VaryingTableBits updateBlitVaryingTable(std::span<const FragmentShaderIteration> iterations);

}  // namespace ZQV
