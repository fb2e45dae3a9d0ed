/*
 * Builds the tables that tell the GPU how to fetch each input of a fragment program.
 * updateVaryingTable() first reserves locations for depth and barycentric coordinates, then adds
 * an entry for each supported input to every version of the table. The versions differ only in the
 * mode for flat inputs. Inputs whose vertex output has a name are also remembered, so that patch()
 * can replace their locations before write() stores the header and entries.
 */
#include "hardware/raster/zqvs_varying_entries.h"

#include "hardware/zqvs_reply_metadata.h"

#include <algorithm>

namespace ZQV {
namespace {

using Header = VaryingHeaderWord;
using Entry = VaryingEntryWord;

/// Values of Entry::kMode.
enum Mode : uint32_t {
    kUncorrected = 0x03,
    kLinear = 0x05,
    kPerspective = 0x07,
    kDepth = 0x0B,
    kPointCoordinate = 0x13,
    // Not used alone: builtinFetch() combines it with the flat mode of the version, for example
    // 0x18 | 0x06 = 0x1E.
    kPrimitiveIdFlag = 0x18,
    kSecondBarycentric = 0x2B,
    kFirstBarycentric = 0x2F,
};
constexpr std::array<uint32_t, VaryingList::kVersions> kFlatModes = {0x00, 0x06, 0x02};

constexpr uint32_t kDepthLocation = 1;
constexpr uint32_t kBarycentricLocations = 2;

struct Fetch {
    uint32_t mode;
    uint32_t components = 1;
    uint32_t location = 0;
    bool raisesLocationCount = false;
};

// `components` must be at least 1, as it is stored minus one. The component count is a sum over
// all entries, but the location count is the highest end so far: location 4 with 3 components
// raises it to 7, and a later entry that ends at 5 leaves it there.
void append(VaryingTableBits& table, uint32_t slot, const Fetch& fetch) {
    table.entries.push_back(Entry::kSlot(slot) | Entry::kLocation(fetch.location) | Entry::kMode(fetch.mode) |
                            Entry::kComponentsLessOne(fetch.components - 1));
    Header::kComponentCount.set(table.header, Header::kComponentCount.get(table.header) + fetch.components);
    if (fetch.raisesLocationCount) {
        const uint32_t inUse = Header::kLocationCount.get(table.header);
        // Stops at the field's maximum, so that a high location cannot overflow the header field.
        const uint32_t end = std::min(fetch.location + fetch.components, Header::kLocationCount.max);
        Header::kLocationCount.set(table.header, std::max(inUse, end));
    }
}

/// The locations that depth and barycentric coordinates occupy before the varyings.
struct ReservedLocations {
    uint32_t firstBarycentric;
    uint32_t secondBarycentric;
    uint32_t end;

    // The kinds are collected first because a location depends on what else is read, not on the
    // order of the iterations. With depth and both barycentrics, the results are 2, 4 and 6. With
    // none of them, all three are 1, so varyings start there.
    explicit ReservedLocations(std::span<const FragmentShaderIteration> iterations) {
        bool depth = false;
        bool barycentric[2] = {};
        for (const FragmentShaderIteration& iteration : iterations) {
            depth |= iteration.kind == IterationKind::Depth;
            barycentric[iteration.source != 0] |= iteration.kind == IterationKind::Barycentric;
        }
        firstBarycentric = kDepthLocation + depth;
        secondBarycentric = firstBarycentric + kBarycentricLocations * barycentric[0];
        end = secondBarycentric + kBarycentricLocations * barycentric[1];
    }
};

const metadata::VertexShaderOutIterator& vertexOutput(const metadata::FragmentLinkInfo& link, uint32_t source) {
    const auto& outputs = metadata::items(link.vertex_outputs());
    // The linked indices do not count the built-in outputs at the front of the list. The sum has
    // 64 bits so that it cannot wrap past the range check, and an index beyond the list gives an
    // empty output.
    const uint64_t index = uint64_t{metadata::itemOrZero(link.output_indices(), source)} + kBuiltinVertexOutputs;
    return metadata::orEmpty(index < outputs.size() ? outputs[narrow<uint32_t>(index)] : nullptr);
}

constexpr bool readsVertexOutput(IterationKind kind) {
    return kind == IterationKind::Varying || kind == IterationKind::LinearVarying ||
           kind == IterationKind::PerspectiveVarying;
}

Fetch varyingFetch(const FragmentShaderIteration& iteration, const metadata::VertexShaderOutIterator& output,
                   uint32_t firstFreeLocation, size_t version) {
    constexpr uint8_t kFlatClass = 1;
    uint32_t mode = iteration.kind == IterationKind::LinearVarying ? kLinear : kPerspective;
    // Class 0 keeps the interpolation that the iteration asks for. Class 1 is flat, and higher
    // classes are fetched uncorrected.
    if (output.interpolation_class() >= kFlatClass) {
        mode = output.interpolation_class() == kFlatClass ? kFlatModes[version] : kUncorrected;
    }
    // The vertex output stores twice its location. With offset 1, first free location 3 and a
    // stored 8, the result is 1 + 3 + 4 = 8. The mask below keeps a larger result out of the
    // neighbouring fields.
    const uint32_t location = iteration.offset + firstFreeLocation + output.location_times_two() / 2;
    return {mode, iteration.componentCount, location & Entry::kLocation.max, !output.keeps_location_count()};
}

// Only depth and barycentrics have reserved locations and raise the location count. The other
// built-ins use location 0, and an unsupported kind gets no entry.
std::optional<Fetch> builtinFetch(const FragmentShaderIteration& iteration, const ReservedLocations& reserved,
                                  size_t version) {
    switch (iteration.kind) {
        case IterationKind::FragmentW: return Fetch{kUncorrected};
        case IterationKind::PointCoordinate: return Fetch{kPointCoordinate, 2};
        case IterationKind::Depth: return Fetch{kDepth, 1, kDepthLocation, true};
        case IterationKind::PrimitiveId: return Fetch{kPrimitiveIdFlag | kFlatModes[version]};
        case IterationKind::Barycentric:
            return iteration.source == 0 ? Fetch{kFirstBarycentric, 2, reserved.firstBarycentric, true}
                                         : Fetch{kSecondBarycentric, 2, reserved.secondBarycentric, true};
        default: return std::nullopt;
    }
}

}  // namespace

uint8_t* VaryingTableBits::write(uint8_t* out) const {
    // An empty table takes no space at all, not even for its header.
    if (entries.empty()) {
        return out;
    }
    storeUnaligned(out, header);
    std::memcpy(out + sizeof header, entries.data(), entries.size() * sizeof(uint32_t));
    return out + byteSize();
}

// Each location is computed afresh from the stored offset, so patching again with other locations
// works. A name that is not found keeps its present location.
void VaryingList::patch(const VaryingLocations& locations) {
    for (const VITFragmentInfo& named : namedEntries) {
        const auto found = locations.find(named.name);
        if (found == locations.end()) {
            continue;
        }
        const uint32_t location = named.offset + firstFreeLocation + found->second / 2;
        // One index serves all versions, as updateVaryingTable() adds the same inputs to each in
        // the same order.
        for (VaryingTableBits& table : versions) {
            Entry::kLocation.set(table.entries[named.entryIndex], location & Entry::kLocation.max);
        }
    }
}

VaryingList updateVaryingTable(std::span<const FragmentShaderIteration> iterations,
                               const metadata::FragmentLinkInfo& link) {
    const ReservedLocations reserved(iterations);
    VaryingList list;
    list.firstFreeLocation = reserved.end;
    for (const FragmentShaderIteration& iteration : iterations) {
        const auto* output = readsVertexOutput(iteration.kind) ? &vertexOutput(link, iteration.source) : nullptr;
        if (output && *metadata::cString(output->name())) {
            // This must come before the entry is appended, as the count is then the index that the
            // entry will get. Inputs that read a vertex output always produce an entry, so the
            // index stays valid.
            list.namedEntries.push_back({list.count(), iteration.offset, metadata::cString(output->name())});
        }
        for (size_t version = 0; version < VaryingList::kVersions; ++version) {
            const std::optional<Fetch> fetch = output ? varyingFetch(iteration, *output, reserved.end, version)
                                                      : builtinFetch(iteration, reserved, version);
            if (fetch) {
                append(list.versions[version], iteration.slot, *fetch);
            }
        }
    }
    return list;
}

// Only plain varyings are used here, always with perspective. Nothing is reserved, so source 0
// gets location 1, the same start as in updateVaryingTable() without depth and barycentrics.
VaryingTableBits updateBlitVaryingTable(std::span<const FragmentShaderIteration> iterations) {
    VaryingTableBits table;
    for (const FragmentShaderIteration& iteration : iterations) {
        if (iteration.kind == IterationKind::Varying) {
            append(table, iteration.slot, {kPerspective, iteration.componentCount, iteration.source + 1, true});
        }
    }
    return table;
}

}  // namespace ZQV
