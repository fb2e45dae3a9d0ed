/*
 * Turns the recorded state-load programs into an address mapping and a binary each, then forgets
 * them. Both parts carry the same new identifier, by which a tool can get from a sampled address
 * to the code.
 */
#include "programs/profiling/zqvs_programs_tracker.h"

#include "device/zqvs_device.h"

namespace ZQV {
namespace {

// The type's number is the index, so the order of the names matters: 3 gives "tile-sl" and 11
// gives "eot-sw-sl", matching the tracker's two constants. A name inserted in the middle would
// shift those behind it. Numbers past the end give an empty name.
std::string_view stateLoadTypeName(ProgramVariantType type) {
    constexpr std::string_view kNames[] = {"vertex-sl",
                                           "fragment-sl",
                                           "tile-vertex-sl",
                                           "tile-sl",
                                           "object-sl",
                                           "object-sw-sl",
                                           "mesh-sl",
                                           "mesh-sw-sl",
                                           "compute-sl",
                                           "bgo-sl",
                                           "eot-sl",
                                           "eot-sw-sl",
                                           "intersection-sl",
                                           "blit-vertex-sl",
                                           "blit-fragment-sl",
                                           "blit-compute-sl",
                                           "blit-vertex-fast-clear-sl",
                                           "clear-visibility-sl",
                                           "passthrough-vertex-sl",
                                           "dummy-feedback-fragment-sl",
                                           "das-sl"};
    return toUnderlying(type) < std::size(kNames) ? kNames[toUnderlying(type)] : std::string_view();
}

}  // namespace

void StateLoaderProgramsTracker::appendProgramAddressTables(NYQMappedBinaries& tables, NYQPipelineBinaries& binaries,
                                                            std::string_view name) {
    for (const Entry& entry : entries_) {
        const std::string type(name.empty() ? stateLoadTypeName(entry.type) : name);
        // Drawn anew for each entry, so a program recorded twice is listed as two.
        const uint64_t identifier = device_.nextUniqueId();
        tables.push_back({entry.address, entry.bytes.size(), identifier, type});
        binaries[type].push_back({makeData(entry.bytes.data(), entry.bytes.size()), identifier, entry.debugIdentifier});
    }
    // The next call then adds only newer programs, and the code that the entries point to is no
    // longer needed.
    entries_.clear();
}

}  // namespace ZQV
