/*
 * Turns a compiled variant's metadata into the facts, data and GPU blocks that its state-load
 * programs need. The constructor derives the facts, and buildProgram() feeds them with a set of
 * loads through the encoder to make a template. Direct programs are returned as templates to be
 * patched for each use, while the indirect one is written once into a heap block. The indirect
 * path needs setupExecuteIndirectESL() to succeed before placeExecuteIndirectProgram() has an
 * effect. Whenever a block or table that takes a resource slot changes, the slots and the mask of
 * distinct resources are rebuilt.
 */
#include "programs/state_load/zqvs_state_load_state.h"

#include "device/zqvs_device.h"
#include "hardware/zqvs_reply_metadata.h"
#include "programs/arguments/zqvs_argument_groups.h"
#include "programs/arguments/zqvs_binding_layout.h"
#include "programs/state_load/zqvs_state_load_builder.h"

namespace ZQV {
namespace {

using metadata::items;

// An inclusive limit: a program with 256 uniform registers can still be set up for indirect
// commands, one with 257 cannot.
constexpr uint32_t kMaxIndirectUniformRegisters = 256;

// Starts from what the argument groups could make dirty, but lets the presence of loads alone
// decide `used`. The stage's own words are added whatever the groups contain.
uint64_t initialDirtyBits(const StageDirtyBits& stage, const ArgumentGroups& groups, bool hasLoads) {
    DirtyArguments possible = getDirtyArguments(groups);
    possible.used = hasLoads;
    return stage.reemit(possible) | stage.stageWords();
}

/// From where an indirect command loads each 32-bit word of the driver's constants: a DriverEIOffset for each.
std::vector<uint32_t> driverOffsetsOf(const ProgramRow& row, const metadata::ProgramInfo& program,
                                      uint32_t sampleCount) {
    // Rounding up gives a partly used last word its own offset: 10 bytes need 3 words. Words that
    // no constant claims below keep the initial value, which is 0 for compute and kNone for other
    // types.
    std::vector<uint32_t> offsets(divideRoundingUp(program.driver_constant_bytes(), 4),
                                  row.type == ProgramVariantType::Compute ? 0 : DriverEIOffset::kNone);
    for (const metadata::Binding* constant : items(program.driver_constants())) {
        row.offsetForConstantType(offsets, constant->index(), static_cast<ConstantKind>(constant->kind()),
                                  constant->slot(), ConstantMapping::ExecuteIndirect, sampleCount);
    }
    return offsets;
}

/// Converts the `descriptor` of a GatherEntry for the table by which indirect commands gather a program's arguments.
/// Set `secondList` for an entry of ProgramBindingRemap::secondGatherList. Returns nothing for an entry that the table
/// leaves out.
std::optional<uint16_t> gatherCodeOf(uint16_t descriptor, bool secondList) {
    constexpr BitField<0, 11> kSource{};
    constexpr BitField<15> kIsSlot{};
    const auto source = static_cast<uint16_t>(kSource.get(descriptor));
    // With bit 15 set, the source is a slot number and is returned as it is, for either list:
    // 0x8005 gives 5. Otherwise the source is a RemapClass, and its code can depend on the list.
    if (kIsSlot.get(descriptor)) {
        return source;
    }
    switch (static_cast<RemapClass>(source)) {
        case RemapClass::CommandBuffers: return secondList ? source : 0x4000;
        case RemapClass::PerCommand: return 0x1000;
        // The only case that leaves an entry out, and only in the second list. The first list thus
        // keeps its full length, on which placeGatherTable() relies.
        case RemapClass::Constant: return secondList ? std::nullopt : std::optional(source);
        case RemapClass::Inherited: return secondList ? 0x2000 : source;
        case RemapClass::ConstantsSelfAddress: return secondList ? 0x8000 : source;
        default: return source;
    }
}

}  // namespace

// Only collects facts and claims resources. No program is built here, because that needs the code
// block and allocation which callers pass to the build and place methods later.
ProgramVariantESLState::ProgramVariantESLState(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                                               const ProgramBindingRemap& remap, const VariantOptions& options,
                                               const StageSetup& stage)
    : row_(row), device_(&device), data_(device, reply, remap, options.supportIndirectCommandBuffers) {
    const metadata::ProgramInfo& program = reply.programInfo();
    const metadata::LinkerInfo& linker = reply.linkerInfo();

    facts_.groups = argumentGroupsOf(row, reply, remap);
    facts_.bufferUnion = facts_.groups.bufferUnion();
    facts_.textureUnion = facts_.groups.textureUnion();
    // Rows without dirty bits keep the default potentialDirtyBits.
    if (row.dirtyBits) {
        facts_.potentialDirtyBits = initialDirtyBits(*row.dirtyBits, facts_.groups, items(program.loads()).size() != 0);
    }

    facts_.directLoads = UniformLoads::direct(row, reply, remap);
    if (options.profileControl) {
        facts_.profileControl = *options.profileControl;
    }
    // The calculation's code runs from its first offset, or 0 if none is listed, up to the
    // shader's entry point. With offset 0 and entry 192, the encoder gets the first 192 bytes of
    // the code block.
    if (items(program.constant_calculations()).size() != 0) {
        facts_.constantCalculation = {metadata::itemOrZero(linker.constant_calculation_offsets(), 0),
                                      linker.entry_offset(), program.constant_calculation_no_inline()};
    }
    facts_.invariantSizes = InvariantSizes::fromBytes(program.invariant_spill_bytes(), program.invariant_ipr_bytes());
    facts_.entryOffset = linker.entry_offset();
    facts_.localMemoryBytes = stage.localMemoryBytes;
    facts_.trailerValue = reply.loadShaderRoot().trailer();
    facts_.supportIndirectCommandBuffers = options.supportIndirectCommandBuffers;
    // Comes last because it reads supportIndirectCommandBuffers to decide whether the data block
    // takes a slot.
    claimOwnResources();
}

// Takes the data, gather table and state record through borrow() and shares the varying table. The
// indirect program and its load-shader state are not carried over, so the new object has to place
// its own. Slots are claimed anew from the members just set, and those set from outside through
// setResource() are not copied.
ProgramVariantESLState::ProgramVariantESLState(const ProgramVariantESLState& other)
    : row_(other.row_),
      device_(other.device_),
      facts_(other.facts_),
      data_(other.data_.borrow()),
      gatherTable_(other.gatherTable_.borrow()),
      stateRecord_(other.stateRecord_.borrow()),
      varyingTable_(other.varyingTable_) {
    claimOwnResources();
}

void ProgramVariantESLState::copyData() {
    // Replaces the data held so far with a ProgramData constructed from it. The Data slot has to
    // be claimed again, as it may still name the earlier block's resource.
    data_ = ProgramData(data_);
    claimOwnResources();
}

void ProgramVariantESLState::addFinalDirtyBits() {
    // A row with `alwaysReloads` must also have `dirtyBits`, which is dereferenced here without a
    // test.
    if (row_.alwaysReloads) {
        facts_.potentialDirtyBits |= row_.dirtyBits->stateLoad();
    }
}

void ProgramVariantESLState::addGlobalBindings(const GlobalBindingTableLayout& global) {
    // Bindings are only ever added, so repeating the call with the same layout changes nothing.
    // The unions are kept apart from the groups and have to be widened along with them.
    ArgumentSet& used = facts_.groups.used;
    used.buffers.low |= global.global_binding_buffers;
    used.textures |= global.global_binding_textures;
    used.samplers.low |= global.global_binding_samplers;
    facts_.bufferUnion |= used.buffers;
    facts_.textureUnion |= used.textures;
}

// Shared by the direct and indirect paths, which differ in their loads and load-shader form. The
// order matters: the form fixes the slot size before the loads are emitted, and the load-shader
// fields and trailer have to be set before finish() writes them.
ESLStateLoadEncoderGen2 ProgramVariantESLState::buildProgram(const UniformLoads& loads, LoadShaderEmitType form,
                                                             const ProgramBlock& code,
                                                             ShaderAllocation allocation) const {
    constexpr uint32_t kCodeLineBytes = 128;
    constexpr uint32_t kLargestCodeSizeClass = 3;

    ESLStateLoadEncoderGen2 encoder(row_.type);
    encoder.loadShaderForm = form;
    EslBuilder builder(encoder, device_->profileControl().program(),
                       facts_.profileControl ? &*facts_.profileControl : nullptr, device_->omitsStateLoadWaits());
    loads.emit(builder, data_.addresses());

    encoder.loadShader.fetch.address = code.address() + facts_.entryOffset;
    // Counts whole 128-byte lines and caps the result at 3: 100 bytes give 0, 300 give 2, and 384
    // or more give 3.
    encoder.loadShader.fetch.mode = std::min(code.size() / kCodeLineBytes, kLargestCodeSizeClass);
    encoder.loadShader.setAllocation(allocation);
    encoder.loadShader.localMemory.setLocalMemory(facts_.localMemoryBytes);
    encoder.trailerValue = facts_.trailerValue;
    if (const std::optional<ConstantCalculation>& calculation = facts_.constantCalculation) {
        encoder.setConstantCalculationProgramInfo(calculation->start, calculation->end, code.address(), code.bytes(),
                                                  calculation->noInline);
    }
    encoder.finish();
    // Runs once all loads are recorded, because patches added later would escape the check against
    // the row's section sizes.
    encoder.dropPatchesOutside(row_.sectionSizes[toUnderlying(SectionType::Buffers)],
                               row_.sectionSizes[toUnderlying(SectionType::Driver)]);
    return encoder;
}

ESLStateLoadEncoderGen2 ProgramVariantESLState::buildDirectProgram(const ProgramBlock& code,
                                                                   ShaderAllocation allocation) const {
    return buildProgram(facts_.directLoads.value(), LoadShaderEmitType::WithSpecLM, code, allocation);
}

bool ProgramVariantESLState::setupExecuteIndirectESL(const ZQKDeserializedReply& reply, const VariantOptions& options,
                                                     uint32_t sampleCount) {
    const metadata::ProgramInfo& program = reply.programInfo();
    // All checks come before the first write to a member, so a false result leaves the variant as
    // it was, still usable for direct commands.
    if (!ProgramBindingRemap::isShaderExecuteIndirectCompatible(reply, row_.type == ProgramVariantType::Compute)) {
        return false;
    }

    const std::vector<uint32_t> offsets = driverOffsetsOf(row_, program, sampleCount);
    const ProgramBindingRemap indirectRemap(
        reply, row_.remapType(),
        {.layouts = options.argumentLayouts, .style = RemapStyle::ExecuteIndirect, .driverOffsets = offsets});
    // The loads are worked out against the indirect remap and not the one given to the
    // constructor, because indirect commands find their arguments in other places.
    std::optional<UniformLoads> loads = UniformLoads::executeIndirect(row_, reply, indirectRemap);
    if (!loads || program.uniform_registers() > kMaxIndirectUniformRegisters) {
        return false;
    }

    // Having these loads is what later lets placeExecuteIndirectProgram() build a program.
    facts_.indirectLoads = std::move(loads);
    placeGatherTable(indirectRemap);
    return true;
}

void ProgramVariantESLState::placeGatherTable(const ProgramBindingRemap& remap) {
    using GatherEntry = ProgramBindingRemap::GatherEntry;
    const size_t firstCount = remap.firstGatherList.size();
    const size_t secondCount = remap.secondGatherList.size();
    // Without entries, no block is allocated and gatherTableSize keeps its value.
    if (firstCount + secondCount == 0) {
        return;
    }

    // The counts in the table's header include the entries that gatherCodeOf() leaves out.
    std::vector<GatherEntry> table{{narrow<uint16_t>(firstCount), narrow<uint16_t>(secondCount)}};
    for (const auto* list : {&remap.firstGatherList, &remap.secondGatherList}) {
        for (const GatherEntry& entry : *list) {
            if (const std::optional<uint16_t> code = gatherCodeOf(entry.descriptor, list == &remap.secondGatherList)) {
                table.push_back({*code, entry.value});
            }
        }
    }
    // Fills the places of left-out entries, so that the length matches the header. With 3 first
    // entries and 2 second ones, one of them left out, the table has 1 + 3 + 1 = 5 entries and
    // grows to 6. Left-out entries come only from the second list, so that list still starts right
    // after the first.
    table.resize(1 + firstCount + secondCount);
    gatherTable_ = ProgramBlock(device_->heaps, device_->heaps.indirectCode,
                                {reinterpret_cast<const uint8_t*>(table.data()), table.size() * sizeof(GatherEntry)});
    // Not the byte size of the table above: it counts 8 bytes for each first-list entry and 4 for
    // each second-list entry, without the header. Lists of 3 and 2 give 32.
    facts_.gatherTableSize = narrow<uint32_t>(8 * firstCount + 4 * secondCount);
}

void ProgramVariantESLState::placeExecuteIndirectProgram(const ProgramBlock& code, ShaderAllocation allocation) {
    // Does nothing unless setupExecuteIndirectESL() has succeeded, so it can be called for any
    // variant.
    if (!facts_.indirectLoads) {
        return;
    }
    // Kernels and object functions keep the local memory that their command has set up, with what the application adds
    // to it. Fragment functions keep that of the render pass.
    const bool setsLocalMemory = row_.type == ProgramVariantType::Vertex || row_.type == ProgramVariantType::Mesh;
    const LoadShaderEmitType form =
        setsLocalMemory ? LoadShaderEmitType::WithSpecLM : LoadShaderEmitType::WithoutSpecLM;
    const ESLStateLoadEncoderGen2 encoder = buildProgram(*facts_.indirectLoads, form, code, allocation);
    indirectProgram_ = ProgramBlock(device_->heaps, device_->heaps.indirectCode, encoder.size());
    // With a gather address of 0 and null tables, the instructions that load addresses and driver
    // words are left holding 0. The block was allocated with the encoder's size, which is exactly
    // what this writes.
    encoder.emitUscStateLoad(indirectProgram_.data(), 0, nullptr, nullptr);
    // Kept because the encoder, a local, is gone after this call.
    indirectLoadShader_ = encoder.loadShader;
}

// The block is replaced, so the StateRecord slot has to be claimed again, or it would go on naming
// the earlier resource.
void ProgramVariantESLState::placeStateRecord(const VaryingStateRecord& record) {
    stateRecord_ = ProgramBlock(device_->heaps, device_->heaps.indirectCode, sizeof record);
    storeUnaligned(stateRecord_.data(), record);
    claimOwnResources();
}

// A null table is accepted and clears the VaryingTable slot.
void ProgramVariantESLState::setVaryingTable(std::shared_ptr<const ProgramVaryingTable> table) {
    varyingTable_ = std::move(table);
    claimOwnResources();
}

void ProgramVariantESLState::setResource(ResourceSlot slot, TravikNyxelResource* resource) {
    slotResources_[toUnderlying(slot)] = resource;
    // The mask is rebuilt from scratch, since changing one slot can alter the bit of another:
    // clearing the first of two equal slots makes the second the one that counts.
    buildUniqueResourceMask();
}

void ProgramVariantESLState::claimOwnResources() {
    setResource(ResourceSlot::StateRecord, stateRecord_.resource());
    // Variants that support indirect command buffers leave the Data slot empty, so their data
    // block does not appear in the mask.
    setResource(ResourceSlot::Data, facts_.supportIndirectCommandBuffers ? nullptr : data_.block().resource());
    setResource(ResourceSlot::VaryingTable, varyingTable_ ? varyingTable_->resource() : nullptr);
}

void ProgramVariantESLState::buildUniqueResourceMask() {
    // The resources are chunks of driver heaps, never views of each other, so comparing pointers finds all duplicates.
    uniqueResourceMask_ = 0;
    // Sets the bit of a slot if it is not null and no earlier slot holds the same pointer. For
    // slots A, null, A, B the mask is 0b1001: the second A is skipped and B gets bit 3. The shift
    // of a 32-bit 1 limits this to 32 slots.
    for (auto slot = slotResources_.begin(); slot != slotResources_.end(); ++slot) {
        if (*slot && std::find(slotResources_.begin(), slot, *slot) == slot) {
            uniqueResourceMask_ |= 1u << (slot - slotResources_.begin());
        }
    }
}

uint32_t ProgramVariantESLState::allocatedBytes() const {
    // The varying table is held through a shared pointer. Adding it only for fragment variants
    // keeps variants of other types that share it from counting it again.
    const bool countsVaryings = varyingTable_ && row_.type == ProgramVariantType::Fragment;
    return data_.block().size() + gatherTable_.size() + indirectProgram_.size() +
           (countsVaryings ? varyingTable_->buffer().size() : 0);
}

}  // namespace ZQV
