/*
 * Creates visible and intersection function tables, changes them through their setters and checks
 * the bytes they hold against function handles, buffer addresses and the driver's own entries. The
 * fixture links one pipeline, and its tests read table memory in place through `wordsOf` or
 * `slots()`. Further tests cover clones that receive replacement functions or programs, the
 * resources a table reports, and what remains after failed allocations. The last ones look at
 * driver entries, keys and emulation tables directly, using `programOf` to get an address they can
 * compare or resolve.
 */
#include "compiler/keys/zqvs_driver_keys.h"
#include "platform/system/recorder.h"
#include "platform/travik/control.h"
#include "platform/travik/memory/address_space.h"
#include "platform/travik/memory/storage.h"
#include "programs/driver/zqvs_driver_intersection_table.h"
#include "programs/driver/zqvs_emulation_table.h"
#include "programs/function_tables/zqva_intersection_function_table.h"
#include "programs/function_tables/zqva_visible_function_table.h"
#include "programs/profiling/zqvs_programs_tracker.h"
#include "tests/programs/pipeline_fixture.h"
#include "tests/support/process.h"
#include "tests/support/state_load_decoder.h"
#include "tests/support/test_image.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using IntersectionTable = ZQVQ7TFamilyUserIntersectionFunctionTable;
using testing::ElementsAre;

// The address keeps its position instead of being shifted down, so the difference between two
// results can be added straight to `low`, as the clone test does. A `low` of 0xABCD123456789AC0
// gives 0x123456789AC0.
GpuAddress programOf(const IntersectionDispatchEntry& entry) {
    return entry.low & entry.kProgramDiv64.mask;
}

class FunctionTables : public PipelineTest {
protected:
    Pipeline linkedPipeline() {
        NYQComputePipelineDescriptor descriptor = kernel();
        descriptor.linkedFunctions.functions = {
            function("first", "type: Visible"), function("second", "type: Visible"),
            function("three", "type: Intersection, intersection_variants: 3, intersection: {primitive_kind: 2}"),
            function("buffered", "type: Intersection, intersection: {has_function_handle: true}")};
        return create(descriptor);
    }
    Ref<NYQFunctionHandle> handle(const char* name) const { return pipeline->functionHandleWithName(name); }
    uint64_t valueOf(const char* name) const { return ZQVQ7TFamilyFunctionHandle::of(*handle(name)).value; }

    Ref<IntersectionTable> intersectionTable(uint64_t count) const {
        return staticRefCast<IntersectionTable>(pipeline->newIntersectionFunctionTableWithDescriptor({{count}}));
    }
    // A view of the table's memory, not a copy: it shows later writes and must not outlive the
    // table.
    static std::span<const uint64_t> wordsOf(const NYQResource& table) {
        return {static_cast<const uint64_t*>(table.res().cpuAddress), table.res().length / 8};
    }

    // Members are initialised in this order, and `tables` refers into the implementation of
    // `pipeline`, so the pipeline must come first.
    const Pipeline pipeline = linkedPipeline();
    PipelineFunctionTables& tables = *implOf(pipeline).function_tables;
    const Ref<NYQBuffer> buffer = device->newBufferWithLength(256);
};

TEST_F(FunctionTables, AVisibleTableHoldsFunctionsBehindItsBuffers) {
    const auto table = pipeline->newVisibleFunctionTableWithDescriptor({{4}});
    const auto large = pipeline->newVisibleFunctionTableWithDescriptor({{4000, 50}});
    EXPECT_EQ(core.visibleFunctionTables.read<uint64_t>(50), large->uniqueIdentifier());

    // Slots 0 to 2 get 7, then the write at index 1 puts a handle in slot 1 and clears slot 2,
    // because a null function stores 0.
    table->setValue(7, NYQRange{0, 3});
    table->setFunctions(std::array<const NYQFunctionHandle*, 2>{handle("second").get(), nullptr}, 1);
    table->setBuffer(buffer.get(), 16, 0);
    table->setVisibleFunctionTables(std::array<const NYQVisibleFunctionTable*, 2>{large.get(), nullptr}, 1);
    // Word 0 is the function count and buffer slot n sits in word n + 1, so functions begin at
    // word 32, after 31 buffer slots. Slot 1 holds the large table's index, 50, rather than an
    // address. Slot 2, set to null, and slot 3, never set, hold the same constant.
    EXPECT_THAT(wordsOf(*table).first(5), ElementsAre(4, buffer->gpuAddress() + 16, 50, 0x1166BB00, 0x1166BB00));
    EXPECT_THAT(wordsOf(*table).subspan(32), ElementsAre(7, valueOf("second"), 0, 0));
    EXPECT_EQ(table->bufferAddressAtIndex(30), 0u);
}

TEST_F(FunctionTables, CannotHoldMoreFunctionsThanTheirCountCanSay) {
    // The first count is one more than 32 bits can hold. The second would pass a plain
    // multiplication, as its 8-byte functions take 2^64 - 8 bytes, but adding the 256 bytes before
    // them in a visible table wraps the size to 248.
    for (const uint64_t count : {uint64_t{1} << 32, UINT64_MAX / 8, UINT64_MAX}) {
        EXPECT_FALSE(pipeline->newVisibleFunctionTableWithDescriptor({{count}}));
        EXPECT_FALSE(pipeline->newIntersectionFunctionTableWithDescriptor({{count}}));
    }
}

TEST_F(FunctionTables, AVisibleCloneReplacesTheFunctionsThatMoved) {
    const auto table = tables.newVisibleTable(*pipeline, {{3}}, FunctionTableStage::Fragment);
    const auto notCopied = tables.newVisibleTable(*pipeline, {{3}}, FunctionTableStage::Mesh);
    table->setFunction(handle("first").get(), 0);
    table->setValue(9, 1);
    table->setBuffer(buffer.get(), 0, 4);

    PipelineFunctionTables copy;
    // The second map is the one applied to the fragment table. It is keyed by handle value, so the
    // 9 finds no match and is carried over unchanged.
    const std::array<CloneHandleMap, 3> maps{{{}, {{valueOf("first"), handle("second")}}, {}}};
    const auto clones = copy.cloneVisibleTablesOf(core, tables, maps);
    // Both source tables are live, so a single clone shows that the mesh table was passed over.
    ASSERT_EQ(copy.vft_set.liveTables().size(), 1u);
    const auto clone = copy.vft_set.liveTables()[0];
    EXPECT_THAT(wordsOf(*clone).subspan(32), ElementsAre(valueOf("second"), 9, 0));
    EXPECT_EQ(clone->bufferAddressAtIndex(4), buffer->gpuAddress());
    // The clone is filed under the original's index, so a lookup by that index in the clones' heap
    // finds the clone.
    EXPECT_EQ(clones->heap().readOrZero<uint64_t>(table->resourceIndex()), clone->uniqueIdentifier());
}

TEST_F(FunctionTables, AnIntersectionSlotHasAnEntryForEachPipeline) {
    const auto table = intersectionTable(4);
    table->setFunction(nullptr, 0);
    table->setFunction(handle("three").get(), 1);
    table->setFunction(handle("buffered").get(), 2);
    const auto& driver = setupDriverIntersectionTableIfNeeded(core);
    const auto slots = table->slots();
    // An empty slot takes `low` whole from the driver's default entry, but only the lowest 14 bits
    // of `high`, combined with a different upper half.
    const IntersectionDispatchEntry null{driver.defaultEntry().low,
                                         0x800001E000000000 | (driver.defaultEntry().high & 0x3FFF)};
    EXPECT_THAT(slots[0], testing::Each(null));
    EXPECT_EQ(slots[2], slots[0]);
    // Each of the three variants takes one entry; the five entries after them have an upper half
    // of 0.
    for (size_t entry = 0; entry < 8; ++entry) {
        EXPECT_EQ(slots[1][entry].high >> 32, entry < 3 ? 0x800001D0 : 0);
    }
    EXPECT_NE(programOf(slots[1][0]), programOf(slots[1][2]));

    // A signature selects a column of eight driver entries, and curve columns start 64 entries
    // after triangle ones. Signature 0x48 selects column 4, so triangles use entries 32 to 39 and
    // curves 96 to 103. `slots` views the live table, so it needs no refetch after each write.
    for (const auto& [signature, column] : {std::pair{0x48, 4}, {0x9, 3}, {0x41, 2}, {0x1, 1}, {0x6, 0}}) {
        table->setOpaqueTriangleIntersectionFunctionWithSignature(signature, 3);
        table->setOpaqueCurveIntersectionFunctionWithSignature(signature, NYQRange{1, 2});
        EXPECT_THAT(slots[3], testing::ElementsAreArray(driver.entries().subspan(8 * column, 8)));
        EXPECT_THAT(slots[2], testing::ElementsAreArray(driver.entries().subspan(64 + 8 * column, 8)));
    }

    table->setBuffer(nullptr, 0, 0);
    table->setBuffer(buffer.get(), 8, 1);
    table->setVisibleFunctionTable(nullptr, 2);
    {
        // Slot 30 is the last, so index 31 must be reported once. The inner scope limits the
        // recorder to this call.
        const sys::Recorder misuse;
        table->setBuffer(buffer.get(), 0, 31);
        EXPECT_EQ(misuse.failures().size(), 1u);
    }
    // The header lies directly before the first slot, hence index -1. It names the buffer slots by
    // GPU address, which must be resolved to CPU bytes before reading.
    const auto& header = reinterpret_cast<const IntersectionFunctionTableHeader*>(slots.data())[-1];
    const auto block =
        loadUnaligned<TableBufferSlots>(core.deviceRef.addressSpace().resolve(header.bufferSlots)->bytes);
    EXPECT_THAT((std::array{block[0], block[1], block[2], block[30], uint64_t{header.slotCount}}),
                ElementsAre(0x1166BB00, buffer->gpuAddress() + 8, 0, 0, 4));
    // The cast drops the upper half of the address before the shift, leaving address bits 7 to 31.
    EXPECT_EQ(table->uniqueIdentifier(), static_cast<uint32_t>(table->slotsAddress()) >> 7);
}

TEST_F(FunctionTables, EachEntryHasTheFiguresOfItsOwnProgram) {
    using Entry = IntersectionDispatchEntry;
    // Sizes are given in bytes but stored in 4-byte words, so 64 becomes 16 and 32 becomes 8. The
    // last program sets nothing, so its zeros show that no figure carries over from a neighbour.
    constexpr std::pair<const char*, const char*> kPrograms[] = {
        {"invariant_spill_bytes: 64", "second_signature_word: 5, primitive_kind: 1"},
        {"invariant_ipr_bytes: 32", "second_signature_word: 2, primitive_kind: 2"},
        {"", ""}};
    std::vector<std::pair<std::string, std::vector<uint8_t>>> members;
    for (const auto& [program, intersection] : kPrograms) {
        members.emplace_back("m" + std::to_string(members.size()),
                             test::TestImage(program, "", sys::format("intersection: {%s}", intersection)).build());
    }
    // The image has to be in place before `hit` is compiled, and `hit` compiled before the
    // pipeline links it as a binary function.
    probe.replaceImage(makeData(ImageBuilder::buildArray(members)), "hit");
    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.linkedFunctions.binaryFunctions = {function("hit", "type: Intersection")};
    const Ref<NYQFunction>& hit = descriptor.linkedFunctions.binaryFunctions[0];
    ASSERT_TRUE(device->compileVisibleFunction(*hit, {}, &error)) << outcome();
    const Pipeline linked = create(descriptor);
    const auto table = staticRefCast<IntersectionTable>(linked->newIntersectionFunctionTableWithDescriptor({{1}}));
    table->setFunction(linked->functionHandleWithFunction(hit.get()).get(), 0);

    using Figures = std::array<uint64_t, 4>;
    std::vector<Figures> figures;
    for (const Entry& entry : std::span(table->slots()[0]).first(members.size())) {
        figures.push_back({Entry::kSpillWordsLow.get(entry.low), Entry::kIprWords.get(entry.high),
                           Entry::kFirstField.get(entry.high), Entry::kSecondField.get(entry.high)});
    }
    EXPECT_THAT(figures, ElementsAre(Figures{16, 0, 5, 1}, Figures{0, 8, 2, 2}, Figures{}));
}

TEST_F(FunctionTables, AnIntersectionCloneRunsItsOwnPrograms) {
    const auto table = intersectionTable(3);
    // By the time of cloning only slot 0 still holds a user function, since slot 1 is overwritten
    // by a driver intersection and slot 2 by null. The tracker therefore gets three programs, one
    // for each variant in slot 0.
    table->setFunction(nullptr, 0);
    for (const uint32_t slot : {0, 1, 2}) {
        table->setFunction(handle("three").get(), slot);
    }
    table->setOpaqueTriangleIntersectionFunctionWithSignature(0, 1);
    table->setFunction(nullptr, 2);
    // This table is released at once, so it must not appear among the clones.
    intersectionTable(1);

    const auto storage = makeRef<TravikNyxelCommandBufferStorage>(core.deviceRef);
    storage->begin(core.setupHWResourcePools(), true);
    StateLoaderProgramsTracker tracker(core);
    auto clones = tables.cloneIFTs(core, &tracker, &storage->objectList, &storage->resourceList);
    ASSERT_EQ(clones->tables.size(), 1u);
    const auto& clone = static_cast<IntersectionTable&>(*clones->tables[0]);
    ASSERT_EQ(tracker.entries().size(), 3u);
    for (size_t entry = 0; entry < 8; ++entry) {
        IntersectionDispatchEntry expected = table->slots()[0][entry];
        if (entry < 3) {
            EXPECT_NE(tracker.entries()[entry].address, programOf(expected));
            // Only the program address may differ from the original. If a program moves from
            // 0x2000 to 0x1000, the unsigned difference wraps, the addition wraps back, and the
            // bits above the address stay as they were.
            expected.low += tracker.entries()[entry].address - programOf(expected);
        }
        EXPECT_EQ(clone.slots()[0][entry], expected);
    }
    EXPECT_EQ(clone.slots()[1], table->slots()[1]);
    EXPECT_EQ(clone.slots()[2], table->slots()[2]);
    EXPECT_EQ(clones->heap().readOrZero<uint64_t>(table->resourceIndex()), clone.uniqueIdentifier());
    EXPECT_TRUE(storage->objectList.contains(clones.get()));
    EXPECT_THAT(storage->resourceList.all(), testing::Contains(TravikResourceListEntry{clone.resourceID(), 5}));

    // `clone` refers into `clones` and must not be used after this. Letting go of the clones must
    // leave the original's entry in the core heap intact.
    clones.reset();
    storage->releaseResources();
    EXPECT_EQ(core.intersectionFunctionTables.readOrZero<uint64_t>(table->resourceIndex()), table->uniqueIdentifier());
}

TEST_F(FunctionTables, AnIntersectionTableNamesWhatItsFunctionsNeed) {
    const auto table = intersectionTable(1);
    table->setFunction(handle("three").get(), 0);
    // Entry addresses include the aperture offset and resource addresses don't, so it is removed
    // before comparing them.
    const GpuAddress program = programOf(table->slots()[0][0]) - HeapSet::kApertureOffset;
    const TravikNyxelResource* holder = nullptr;
    size_t count = 0;
    table->enumResources([&](TravikNyxelResource& resource) {
        // One unsigned comparison tests both bounds: a program below the resource wraps to a huge
        // distance and fails as well.
        holder = program - resource.res().hardwareAddress < resource.allocatedSize() ? &resource : holder;
        ++count;
    });
    ASSERT_TRUE(holder);
    EXPECT_GT(count, 2u);

    const auto storage = makeRef<TravikNyxelCommandBufferStorage>(core.deviceRef);
    storage->begin(core.setupHWResourcePools(), true);
    table->bindResources(&storage->objectList, &storage->resourceList, kUsageRead);
    EXPECT_THAT(storage->resourceList.all(),
                testing::Contains(testing::Field(&TravikResourceListEntry::resourceID, holder->res().info.resourceID)));
    storage->releaseResources();
    EXPECT_EQ(FunctionTableResidency::of(*table), table.get());
}

TEST_F(FunctionTables, ARefusedTableLeavesNothingBehind) {
    // Made and dropped before counting, so that blocks which outlive a first table belong to the
    // baseline.
    intersectionTable(1);
    const size_t blocks = core.heaps.liveBlockCount();
    sys::FaultTrigger& fault = travikControl().fault(TravikFailure::Resource);
    const std::string report = test::captureStandardError([&] {
        // Each round fails a later allocation, until creation finishes without reaching the nth
        // one and the fault stays armed. If a table needed two, rounds 1 and 2 would give null,
        // matching `armed()` as 0, and round 3 would give a table. Its index must then be 1, so
        // the refused tables can't have kept that index.
        for (uint64_t nth = 1; !fault.armed(); ++nth) {
            fault.failNth(nth);
            const auto table = intersectionTable(1);
            EXPECT_EQ(table ? table->resourceIndex() : 0, fault.armed());
        }
    });
    // The 248 bytes are 31 buffer slots of 8 bytes.
    EXPECT_THAT(report,
                testing::HasSubstr("*** Failed to allocate IntersectionFunctionTable sub-resource of size 248"));
    fault.failAlways();
    EXPECT_FALSE(pipeline->newVisibleFunctionTableWithDescriptor({{1}}));
    fault.disarm();
    EXPECT_EQ(core.heaps.liveBlockCount(), blocks);
    EXPECT_TRUE(tables.ift_set.liveTables().empty());

    // The requested index 20 takes effect when the third field is true; without it the table gets
    // index 1.
    EXPECT_EQ(pipeline->newIntersectionFunctionTableWithDescriptor({{1, 20}})->resourceIndex(), 1u);
    EXPECT_EQ(pipeline->newIntersectionFunctionTableWithDescriptor({{1, 20, true}})->resourceIndex(), 20u);
}

TEST_F(FunctionTables, ADerivedPipelineSharesItsSourcesTables) {
    // `tables` belongs to the source pipeline, so finding the new table there shows that the
    // derived pipeline registers its tables with its source.
    const Pipeline derived = pipeline->newComputePipelineStateWithAdditionalBinaryFunctions({}, &error);
    const auto table = derived->newVisibleFunctionTableWithDescriptor({{1}});
    EXPECT_EQ(tables.vft_set.liveTables().size(), 1u);
}

using DriverIntersection = PipelineTest;

TEST_F(DriverIntersection, AnEntryPacksItsProgram) {
    // The address fills the low 48 bits. The 16 bits above it take 0xABCD from 0x2ABCD, and the
    // remaining 2 goes to the bottom of `high`, below 0x123: 0x123 << 2 | 2 is 0x48E.
    EXPECT_EQ(IntersectionDispatchEntry::make(0x123456789AC0, {0x2ABCD, 0x123}, {2, 1}),
              (IntersectionDispatchEntry{0xABCD123456789AC0, 0x800001CA0000048E}));
}

TEST_F(DriverIntersection, AKeyHoldsItsRecord) {
    const auto infos = RaytracingConstantsGen1::getCommonDriverIntersectionShaderInfos();
    EXPECT_THAT(DriverIntersectionProgramKey(infos[1].keyWord()).serialize(), ElementsAre(0x134, 0x353, 0x4002, 0x60));
    EXPECT_EQ(infos[129].keyWord(), 9u);
    EXPECT_THAT(DriverIFBEmulationProgramKey(RaytracingConstantsCommon::emulationKeyWord(2, 7)).serialize(),
                ElementsAre(0x16B, 0x36C, 39, 0x60));
}

TEST(DriverIntersectionTables, BelongToEachDevice) {
    struct OnNewDevice : FunctionTables {
        // Called by hand, so the framework runs no `SetUp` or `TearDown` for it. Each temporary
        // fixture is destroyed before the next is built, and a program address kept from the first
        // device would not belong to the second one's address space.
        void TestBody() override {
            const auto table = intersectionTable(1);
            table->setOpaqueTriangleIntersectionFunctionWithSignature(0, 0);
            const auto emulated = loadUnaligned<IntersectionDispatchEntry>(
                getOrCreateIFBEmulationIFTable(core).tableFor(1)->buffer->contents());
            for (const IntersectionDispatchEntry& entry : {table->slots()[0][0], emulated}) {
                EXPECT_TRUE(core.deviceRef.addressSpace().resolve(programOf(entry)));
            }
        }
    };
    OnNewDevice().TestBody();
    OnNewDevice().TestBody();
}

TEST_F(DriverIntersection, ToolsFindTheProgramsByRowAndEntry) {
    NYQMappedBinaries mapped;
    NYQPipelineBinaries binaries;
    setupDriverIntersectionTableIfNeeded(core).appendProgramAddressTables(mapped, binaries);
    EXPECT_EQ(mapped.size(), 211u);
    EXPECT_EQ(binaries["driver-intersection-13-0"].size(), 1u);
    EXPECT_EQ(binaries["driver-intersection-0-5"].size(), 8u);
}

TEST_F(DriverIntersection, AnEmulationTableHasTheProgramsThatServeAllOfTheGroups) {
    auto& tables = getOrCreateIFBEmulationIFTable(core);
    // A single low bit selects the set of its position: 4 is bit 2 and uses set 2. The mask with
    // two bits, the empty mask and bit 8 all use set 8.
    for (const auto& [groups, set] : {std::pair{1u, 0u}, {4u, 2u}, {5u, 8u}, {0u, 8u}, {0x100u, 8u}}) {
        const EmulationTable& table = *tables.tableFor(groups);
        const std::span entries(static_cast<const IntersectionDispatchEntry*>(table.buffer->contents()), 1024);
        // Programs repeat every eight entries: 9 modulo 8 is 1, and 1023 modulo 8 is 7.
        EXPECT_EQ(programOf(entries[9]), table.programs.program(1).gpuAddress);
        EXPECT_EQ(programOf(entries[1023]), table.programs.program(7).gpuAddress);
        EXPECT_EQ(entries[9].high >> 32, 0x80000180u);
        const BufferView& program = table.programs.program(1);
        const LinkedProgramVariant& variant = *tables.variant(set, 1);
        // The entry points at a program that loads state, not at the variant itself, so the trace
        // must lead to the variant's entry point.
        EXPECT_EQ(test::traceStateLoad({program.data, program.size}, {}).shaderAddress,
                  variant.program_address() + variant.esl_state.entryOffset());
        EXPECT_EQ(tables.tableFor(groups), &table);
    }
}

}  // namespace
}  // namespace ZQV
