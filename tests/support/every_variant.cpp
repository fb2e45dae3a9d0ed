/*
 * Builds program variants from a table of kinds and binds argument tables whose words are
 * numbered, so that a value found in a register later tells which word it came from. The table
 * pairs each kind with a factory function that hides the differences between the constructors.
 * BoundProgram takes a finished variant, sizes both tables from its row, numbers their words and
 * writes the argument block and the state-load program. indexOf() turns an encoded offset back
 * into a word's number, so it must agree with sections() and the constructor about the tables'
 * layout.
 */
#include "tests/support/every_variant.h"

#include "programs/variants/zqvs_driver_variants.h"
#include "programs/variants/zqvs_geometry_variants.h"
#include "programs/variants/zqvs_intersection_variant.h"

#include <numeric>

namespace nyxel::test {

using namespace ZQV;

namespace {

using Reply = ZQKDeserializedReply;
using Variant = std::unique_ptr<ProgramVariant>;

// Picks the constructor arguments at compile time. Only the chosen branch is instantiated, so the
// others need not compile for `Class`.
template <class Class>
Variant makeStage(Device& device, const Reply& reply, const VariantOptions& options) {
    if constexpr (std::is_base_of_v<GeometryOutputs, Class>) {
        return std::make_unique<Class>(device, reply, VsStateConfig(reply), options);
    } else if constexpr (std::is_same_v<Class, FragmentProgramVariant>) {
        FragmentProgramKey key;
        // The flag stands in both the key and the options, so it is copied here to keep the two in
        // agreement.
        key.supportIndirectCommandBuffers = options.supportIndirectCommandBuffers;
        return std::make_unique<Class>(device, reply, key, options);
    } else {
        return std::make_unique<Class>(device, reply, options);
    }
}

Variant makeIntersection(Device& device, const Reply& reply, const VariantOptions&) {
    return std::make_unique<IntersectionProgramVariant>(device, reply);
}

// `Key` is empty or names key types. Without one, `Key()...` expands to nothing and the
// constructor gets just the device and the reply; otherwise it gets a default key.
template <class Class, class... Key>
Variant makeDriver(Device& device, const Reply& reply, const VariantOptions&) {
    return std::make_unique<Class>(device, reply, Key()...);
}

// The order matters: indirectVariantKinds() returns the first five entries, vertex to compute. Add
// other kinds after them.
const VariantKind kKinds[] = {
    {"vertex", kVertexRow, makeStage<VertexProgramVariant>},
    {"object", kObjectRow, makeStage<ObjectProgramVariant>},
    {"mesh", kMeshRow, makeStage<MeshProgramVariant>},
    {"fragment", kFragmentRow, makeStage<FragmentProgramVariant>},
    {"compute", kComputeRow, makeStage<ComputeProgramVariant>},
    {"tile", kTileRow, makeStage<TileProgramVariant>},
    {"intersection", kIntersectionRow, makeIntersection},
    {"background", kBackgroundObjectRow, makeDriver<BackgroundObjectProgramVariant, BackgroundObjectProgramKey>},
    {"blit fragment", kBlitFragmentRow, makeDriver<BlitFragmentProgramVariant, BlitFragmentProgramKey>},
    {"blit vertex", kBlitVertexRow, makeDriver<BlitVertexProgramVariant>},
    {"blit compute", kBlitComputeRow, makeDriver<BlitComputeProgramVariant>},
    {"fast clear", kBlitFastClearVertexRow, makeDriver<BlitVertexFastClearProgramVariant>},
    {"passthrough", kPassthroughVertexRow, makeDriver<PassthroughVertexProgramVariant>},
    {"clear visibility", kClearVisibilityRow, makeDriver<ClearVisibilityVertexProgramVariant>},
    {"dummy feedback", kDummyFeedbackFragmentRow, makeDriver<DummyFeedbackFragmentProgramVariant>},
    {"tile dispatch", kTileDispatchVertexRow, makeDriver<TileDispatchVertexProgramVariant>},
    {"end of tile", kEndOfTileRow, makeDriver<EndOfTileProgramVariant, EndOfTileProgramKey>},
    {"software end of tile", kSoftwareEndOfTileRow, makeDriver<SWEndOfTileProgramVariant, EndOfTileProgramKey>},
};

// Tells whether the second table has the fixed layout. The constructor, sections() and indexOf()
// all ask this, so that size, binding and numbering match.
bool hasUserTable(const ProgramRow& row) {
    return !row.isEndOfTile && row.linkTables.globalOffsets != ProgramRow::kNoBindPoint;
}

}  // namespace

std::span<const VariantKind> everyVariantKind() {
    return kKinds;
}

std::span<const VariantKind> indirectVariantKinds() {
    return everyVariantKind().first(5);
}

// `view` and `row_` are references, so the variant must outlive this object. `row_` is declared
// last and thus initialized last, which is why the initializers before it call variant.row().
// Sizes are in bytes and become counts of 32-bit words.
BoundProgram::BoundProgram(const ProgramVariant& variant)
    : view(variant.view()),
      driverTable(variant.row().sectionSizes[0] / 4),
      block(view.argumentBytes() / 4),
      program(view.programBytes()),
      row_(variant.row()) {
    // An end-of-tile program has no second table, so `otherTable` stays empty.
    if (!row_.isEndOfTile) {
        otherTable.resize((hasUserTable(row_) ? FixedLayoutSections::kTableBytes : row_.sectionSizes[1]) / 4);
    }
    std::iota(driverTable.begin(), driverTable.end(), 0u);
    // With 16 words in the driver table, this one starts at 16, so no value occurs in both tables.
    std::iota(otherTable.begin(), otherTable.end(), static_cast<uint32_t>(driverTable.size()));
    emit();
}

// Builds the pointers anew on each call, so emit() still finds the tables after a test has resized
// them.
ArgumentSections BoundProgram::sections() {
    if (row_.isEndOfTile) {
        return ArgumentSections::driverOnly(driverTable.data());
    }
    return hasUserTable(row_) ? ArgumentSections::fixedLayout(driverTable.data(), otherTable.data())
                              : ArgumentSections::twoTables(driverTable.data(), otherTable.data());
}

void BoundProgram::emit() {
    view.arguments.assemble(block.data(), kBlockAddress, sections());
    view.emitStateLoad(program.data(), kBlockAddress, sections());
}

uint32_t BoundProgram::indexOf(uint32_t entry, uint32_t wordBytes) const {
    const uint32_t section = DriverArgumentOffset::kSection.get(entry);
    // The entry counts in units of `wordBytes`. Offset 3 is word 6 for 8-byte units, and word 1,
    // which contains byte 6, for 2-byte units.
    const uint32_t offset = DriverArgumentOffset::kOffset.get(entry) * wordBytes / 4;
    if (section == 0 || row_.isEndOfTile) {
        return offset;
    }
    // With 16 driver words and two plain tables, offset 6 gives 22. In the fixed layout, the
    // section's own start within the table is added as well.
    return static_cast<uint32_t>(driverTable.size()) + offset +
           (hasUserTable(row_) ? FixedLayoutSections::kOffsets[section] / 4 : 0);
}

}  // namespace nyxel::test
