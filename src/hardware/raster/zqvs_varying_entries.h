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

/// A varying table. In memory, the header is followed by the entries, and left out if there are none.
struct VaryingTableBits {
    static constexpr size_t kMaxEntries = 127;

    /// The number of locations in use, which include location 0 even if there are no entries.
    uint32_t header = VaryingHeaderWord::kLocationCount(1);
    std::vector<uint32_t> entries;

    uint32_t count() const { return narrow<uint32_t>(entries.size()); }
    size_t byteSize() const { return entries.empty() ? 0 : sizeof(uint32_t) * (1 + entries.size()); }
    uint8_t* write(uint8_t* out) const;
};

/// The outputs of a vertex program by name. The values are locations times two.
using VaryingLocations = std::unordered_map<std::string, uint32_t>;

/// The varying table for a program's list of inputs, in one version for each vertex that can supply flat-shaded values.
struct VaryingList {
    static constexpr size_t kVersions = 3;

    struct VITFragmentInfo {
        uint32_t entryIndex;
        uint32_t offset;  ///< The offset within the vertex output.
        std::string name;
    };

    std::array<VaryingTableBits, kVersions> versions;
    std::vector<VITFragmentInfo> namedEntries;
    uint32_t firstFreeLocation = 0;

    uint32_t count() const { return versions[0].count(); }
    size_t byteSize() const { return versions[0].byteSize(); }

    /// Updates the named entries to the locations that another vertex program uses.
    void patch(const VaryingLocations& locations);
};

VaryingList updateVaryingTable(std::span<const FragmentShaderIteration> iterations,
                               const metadata::FragmentLinkInfo& link);

/// Makes the varying table of a blit program, whose iterations contain the locations directly.
VaryingTableBits updateBlitVaryingTable(std::span<const FragmentShaderIteration> iterations);

}  // namespace ZQV
