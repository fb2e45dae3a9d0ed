/*
 * Builds intersection function tables in GPU memory and fills their slots. create() and clone()
 * take the same path: initWithBufferBlock() lays out the header and slots, publishIn() gives the
 * table its index, and appendCopyOf() copies the pipeline's function sets. The setters then write
 * dispatch entries to `slots_` and note in `userFunctions_` which slots hold the application's
 * functions. Both change together under `functionsLock_`, and clone() reads them under that lock.
 * A clone shares the buffer block with its original, but its entries must be redirected to its own
 * programs before use.
 */
#include "programs/function_tables/zqva_intersection_function_table.h"

#include "platform/nyxel/resource_list.h"
#include "platform/travik/memory/resource_list.h"
#include "programs/driver/zqvs_driver_intersection_table.h"
#include "programs/pipelines/zqva_function_handle.h"
#include "programs/profiling/zqvs_programs_tracker.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

using RaytracingConstantsCommon::DriverIntersectionFunction;

constexpr DriverIntersectionFunction kOpaqueTriangleFunction{2};
constexpr DriverIntersectionFunction kOpaqueCurveFunction{3};

/// The column of the driver's intersection function table with the functions for this signature.
uint32_t driverColumnOf(NYQIntersectionFunctionSignature signature) {
    // Motion is tested first and decides without the instancing flag. Instancing alone gives
    // column 1, with MaxLevels 2; motion gives 3, with MaxLevels 4; a signature with none of these
    // flags gives 0.
    const bool multiLevel = signature & NYQIntersectionFunctionSignatureMaxLevels;
    if (signature & NYQIntersectionFunctionSignatureInstanceMotion) {
        return multiLevel ? 4 : 3;
    }
    return multiLevel ? 2 : (signature & NYQIntersectionFunctionSignatureInstancing) != 0;
}

// Builds the entry for a slot without a function from the driver's default entry. The two bits are
// set in a local copy, so the driver's own table stays as it is.
IntersectionDispatchEntry nullFunctionEntry(Device& device) {
    IntersectionDispatchEntry entry = setupDriverIntersectionTableIfNeeded(device).defaultEntry();
    entry.high |= entry.kFlag(true) | entry.kValid(true);
    return entry;
}

// `index` selects both the compiled variant and its state-load program, so the two lists must run
// in the same order. The address is that of a program in `set`, which ties the entry to the table
// that owns the set.
IntersectionDispatchEntry userFunctionEntry(IntersectionPipelineSet& set, size_t index) {
    const auto& variant = static_cast<const IntersectionProgramVariant&>(*set.pipelines()[index].variant);
    // Assumed: an entry's first field holds the second signature word, and not the first.
    return IntersectionDispatchEntry::make(set.eslData().program(index).gpuAddress, variant.esl_state.invariantSizes(),
                                           {static_cast<uint32_t>(variant.signatureWords[1]), variant.primitiveKind});
}

}  // namespace

ZQVQ7TFamilyUserIntersectionFunctionTable::ZQVQ7TFamilyUserIntersectionFunctionTable() = default;

// The memory is cleared in the destructor's body because `memory_` is a member, and is released
// only after the body has run.
ZQVQ7TFamilyUserIntersectionFunctionTable::~ZQVQ7TFamilyUserIntersectionFunctionTable() {
    std::ranges::fill(memory_.bytes(), std::byte{});
}

auto ZQVQ7TFamilyUserIntersectionFunctionTable::create(
    NYQDeviceObject& pipeline, FunctionTableSet<Table>& set, uint64_t slotCount,
    std::span<const std::shared_ptr<IntersectionPipelineSet>> pipelineSets, uint32_t resourceIndex,
    FunctionTableStage stage) -> Ref<Table> {
    // The limit also makes the later narrowing of `slotCount` to 32 bits lossless.
    if (slotCount > kMostSlots) {
        ZQV_ERROR("An intersection function table cannot hold %lu functions", slotCount);
        return nullptr;
    }
    // The buffer slots get a block of their own instead of a place in the header. That lets clones
    // share them: a buffer bound through the original later also shows in its clones.
    constexpr uint32_t kBlockBytes = sizeof(TableBufferSlots);
    Device& device = Device::of(*pipeline.device());
    Ref<ZQVBuffer> bufferBlock =
        ZQVBuffer::newTableBuffer(device.deviceRef, TravikResourceArgs::linear(kBlockBytes, 0));
    if (!bufferBlock) {
        ZQV_ERROR("Failed to allocate IntersectionFunctionTable sub-resource of size %u", kBlockBytes);
        return nullptr;
    }
    auto table = makeRef<Table>();
    // The order matters: publishIn() writes uniqueIdentifier(), which is computed from the memory
    // that initWithBufferBlock() allocates. If either fails, the table is dropped while its `set_`
    // is still null, so its destructor leaves the set alone.
    if (!table->initWithBufferBlock(device, std::move(bufferBlock), narrow<uint32_t>(slotCount), stage) ||
        !table->publishIn(device.intersectionFunctionTables, resourceIndex)) {
        return nullptr;
    }
    for (const std::shared_ptr<IntersectionPipelineSet>& pipelineSet : pipelineSets) {
        table->appendCopyOf(pipelineSet.get());
    }
    // Registration comes last, since cloneIFTs() can find the table from here on. `pipelineSets_`
    // has no lock, so it must be complete by now.
    table->registerWith(&pipeline, set);
    device.telemetry.mark(Usage::IntersectionFunctionTable);
    return holdingDevice(std::move(table));
}

auto ZQVQ7TFamilyUserIntersectionFunctionTable::clone(Mempool& pool, StateLoaderProgramsTracker* tracker) const
    -> Ref<Table> {
    auto copy = makeRef<Table>();
    if (!copy->initWithBufferBlock(Device::of(*device()), bufferBlock_, narrow<uint32_t>(slots_.size()), stage_) ||
        !copy->publishIn(pool, narrow<uint32_t>(resourceIndex()))) {
        return nullptr;
    }
    // This needs no lock, as `pipelineSets_` is filled before create() or clone() returns the
    // table and isn't changed afterwards. Null sets are passed on too, which keeps the positions
    // equal in both tables.
    for (const std::unique_ptr<IntersectionPipelineSet>& pipelineSet : pipelineSets_) {
        copy->appendCopyOf(pipelineSet.get());
    }
    if (tracker) {
        copy->recordPrograms(*tracker);
    }
    {
        // Slots and function indices are copied under one lock so that they agree. If
        // setFunction() ran between the two copies, a slot could be redirected to the program of a
        // different function.
        const std::lock_guard guard(functionsLock_);
        copy->userFunctions_ = userFunctions_;
        std::ranges::copy(slots_, copy->slots_.begin());
    }
    // Until this call, the copied slots still point to the original table's state-load programs.
    copy->redirectUserEntries();
    return holdingDevice(std::move(copy));
}

// Lays out the memory as a 128-byte header followed by `slotCount` slots. It takes the buffer
// block from the caller, because create() passes a new one and clone() the original's.
bool ZQVQ7TFamilyUserIntersectionFunctionTable::initWithBufferBlock(Device& device, Ref<ZQVBuffer> bufferBlock,
                                                                    uint32_t slotCount, FunctionTableStage stage) {
    stage_ = stage;
    bufferBlock_ = std::move(bufferBlock);
    bufferSlots_ = static_cast<TableBufferSlots*>(bufferBlock_->contents());

    memory_ = device.heaps.intersectionFunctionTables.allocateImpl(sizeof(IntersectionFunctionTableHeader) +
                                                                   slotCount * sizeof(Slot));
    auto* header = memory_.cpuAddress<IntersectionFunctionTableHeader>();
    header->bufferSlots = bufferBlock_->gpuAddress();
    header->slotCount = slotCount;
    slots_ = {reinterpret_cast<Slot*>(header + 1), slotCount};
    std::ranges::fill(slots_, Slot{});
    userFunctions_.resize(slotCount);

    _res.kind = TravikResourceKind::IntersectionFunctionTable;
    // The class has several bases, whose addresses within the object can differ. The cast fixes
    // which of them is stored; plain `this` could give another address.
    _res.driverData = static_cast<const FunctionTableResidency*>(this);
    return finishInit(_res.initAsView(*memory_.resource()));
}

// Adds one element even when there is nothing to copy, because function handles find their set by
// position. From sets A, null, C the table gets copies at 0 and 2, and a handle with value 2 still
// finds C. The set is copied so that setTableBuffer() can tie its programs to this table's buffer
// block without affecting the pipeline or other tables.
void ZQVQ7TFamilyUserIntersectionFunctionTable::appendCopyOf(const IntersectionPipelineSet* set) {
    std::unique_ptr<IntersectionPipelineSet>& copy = pipelineSets_.emplace_back();
    if (set && !set->hasFunctionHandle()) {
        copy = std::make_unique<IntersectionPipelineSet>(*set);
        copy->setTableBuffer(
            {bufferBlock_->gpuAddress(), static_cast<uint8_t*>(bufferBlock_->contents()), sizeof(TableBufferSlots)});
    }
}

void ZQVQ7TFamilyUserIntersectionFunctionTable::setFunction(const NYQFunctionHandle* function, uint32_t index) {
    if (!checkIndex(index, slots_.size(), "functions in the table")) {
        return;
    }
    const auto* handle = function ? &ZQVQ7TFamilyFunctionHandle::of(*function) : nullptr;
    // The range check must precede the access to `pipelineSets_`. A null function, another type of
    // handle, a value past the end and a null set all lead to the null function.
    const bool namesSet = handle && handle->type == FunctionHandleType::Intersection &&
                          handle->value < pipelineSets_.size() && pipelineSets_[handle->value];
    if (!namesSet) {
        // Made before locking, so that a first setup of the driver's table doesn't hold up a clone
        // that waits for the lock.
        const IntersectionDispatchEntry null = nullFunctionEntry(Device::of(*device()));
        const std::lock_guard guard(functionsLock_);
        userFunctions_[index].reset();
        slots_[index].fill(null);
        return;
    }
    const std::lock_guard guard(functionsLock_);
    userFunctions_[index] = handle->value;
    IntersectionPipelineSet& set = *pipelineSets_[handle->value];
    // A slot has room for kDriverTableEntriesPerRecord entries, so a set must not have more
    // pipelines than that.
    for (size_t entry = 0; entry < set.pipelines().size(); ++entry) {
        slots_[index][entry] = userFunctionEntry(set, entry);
    }
}

void ZQVQ7TFamilyUserIntersectionFunctionTable::setOpaqueTriangleIntersectionFunctionWithSignature(
    NYQIntersectionFunctionSignature signature, NYQRange range) {
    setOpaqueIntersectionFunction(kOpaqueTriangleFunction, signature, range);
}

void ZQVQ7TFamilyUserIntersectionFunctionTable::setOpaqueCurveIntersectionFunctionWithSignature(
    NYQIntersectionFunctionSignature signature, NYQRange range) {
    setOpaqueIntersectionFunction(kOpaqueCurveFunction, signature, range);
}

// Copies one record of the driver's table to each slot in the range. The function selects the row
// and the signature the column. `call` defaults to the name of the calling setter, so a misuse
// report names the method that the application used.
void ZQVQ7TFamilyUserIntersectionFunctionTable::setOpaqueIntersectionFunction(
    DriverIntersectionFunction function, NYQIntersectionFunctionSignature signature, NYQRange range, const char* call) {
    using namespace RaytracingConstantsCommon;
    if (!checkRange(range.location, range.length, slots_.size(), "functions in the table", call)) {
        return;
    }
    const auto record = setupDriverIntersectionTableIfNeeded(Device::of(*device()))
                            .entries()
                            .subspan(driverTableIndex(*driverTableRow(function), driverColumnOf(signature), 0),
                                     kDriverTableEntriesPerRecord);
    const std::lock_guard guard(functionsLock_);
    for (uint64_t index = range.location; index < range.location + range.length; ++index) {
        // Without a function index, redirectUserEntries() skips the slot in a clone, and the
        // driver's program address survives there.
        userFunctions_[index].reset();
        std::ranges::copy(record, slots_[index].begin());
    }
}

// Changes just the program address in each entry; the rest stays valid, since the clone's sets are
// copies of the original's. It takes no lock because clone() calls it before anyone else can reach
// the copy.
void ZQVQ7TFamilyUserIntersectionFunctionTable::redirectUserEntries() {
    for (size_t index = 0; index < slots_.size(); ++index) {
        if (!userFunctions_[index]) {
            continue;
        }
        const IntersectionEslData& programs = pipelineSets_[*userFunctions_[index]]->eslData();
        for (size_t entry = 0; entry < programs.programCount(); ++entry) {
            // The field counts in units of 64 bytes: a program at 0x10040 is stored as 0x401.
            IntersectionDispatchEntry::kProgramDiv64.set(slots_[index][entry].low,
                                                         programs.program(entry).gpuAddress / 64);
        }
    }
}

void ZQVQ7TFamilyUserIntersectionFunctionTable::recordPrograms(StateLoaderProgramsTracker& tracker) const {
    for (const std::unique_ptr<IntersectionPipelineSet>& set : pipelineSets_) {
        for (size_t index = 0; set && index < set->pipelines().size(); ++index) {
            const BufferView& program = set->eslData().program(index);
            tracker.record({ProgramVariantType::Intersection,
                            program.gpuAddress,
                            {program.data, program.size},
                            set->pipelines()[index].variant->function_id});
        }
    }
}

void ZQVQ7TFamilyUserIntersectionFunctionTable::bindResources(NYQResourceList* objects, TravikResourceList* kernelList,
                                                              ResourceUsage usage) const {
    // Only read bits pass. Write bits from the caller don't reach the buffer block or the slots'
    // memory.
    usage &= kUsageRead | kUsageFragmentRead;
    NYQResourceListAddResource(objects, bufferBlock_.get());
    TravikResourceListAddResource(kernelList, bufferBlock_.get(), usage);
    for (const std::unique_ptr<IntersectionPipelineSet>& set : pipelineSets_) {
        if (set) {
            TravikResourceListAddResource(kernelList, set->getEslResourceInfo(), kUsageDriver);
        }
    }
    TravikResourceListAddResource(kernelList, memory_.resource(), usage);
}

void ZQVQ7TFamilyUserIntersectionFunctionTable::enumResources(ResourceVisitor visit) const {
    visit(*bufferBlock_);
    for (const std::unique_ptr<IntersectionPipelineSet>& set : pipelineSets_) {
        if (!set) {
            continue;
        }
        visit(*set->getEslResourceInfo());
        for (const IntersectionPipeline& pipeline : set->pipelines()) {
            pipeline.variant->esl_state.forEachResource([&](TravikNyxelResource* resource) { visit(*resource); });
        }
    }
}

}  // namespace ZQV
