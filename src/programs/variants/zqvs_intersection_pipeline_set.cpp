/*
 * Turns a compiled intersection function into pipelines for one call-stack depth and builds the
 * state-load programs that go with them. Construction makes a pipeline for each variant and each
 * emulation library, with a RuntimeState that a link may then raise. A link patches code through
 * moduleInfo(), copyImage() and applySPIRelocations(), and finishLink() then completes the copies
 * and refreshes the emulation record. The first eslData() call builds from the states as they are
 * at that moment, so changes must come before it.
 */
#include "programs/variants/zqvs_intersection_pipeline_set.h"

#include "bindings/zqvs_driver_table_sizes.h"
#include "device/zqvs_device.h"
#include "programs/driver/zqvs_emulation_table.h"

namespace ZQV {
namespace {

using DynamicLoader::RuntimeState;

constexpr char kEmulationEntryPoint[] = "__ifb_emulation_main";

/// The driver's table of argument values for intersection programs. The constants are indices of its 64-bit words.
struct IntersectionArgumentWords {
    // Each index counts 8-byte words, so word 95 starts at byte 760 and the table needs at least
    // 768 bytes.
    static constexpr size_t kGotCpuAddress = 35;
    static constexpr size_t kTableBufferCpuAddress = 44;
    static constexpr size_t kGotAddress = 86;
    static constexpr size_t kTableBufferAddress = 95;

    // Starts as zeros, so a word that is never set, such as the address of an unbound global
    // offset table, stays 0.
    std::array<uint64_t, kIntersectionTables.programTableBytes / 8> words{};
};

// Takes the sizes from the pipeline's state, not from its variant, so that they include what a
// link added.
ShaderAllocation allocationOf(const RuntimeState& state) {
    return ShaderAllocation::fromBytes(state.stackBytes(), state.total_ipr_buffer_bytes);
}

}  // namespace

IntersectionPipeline::IntersectionPipeline(std::shared_ptr<const LinkedProgramVariant> program,
                                           std::shared_ptr<DynamicLibrary> callee, uint32_t maxCallStackDepth)
    : variant(std::move(program)), library(std::move(callee)) {
    if (!library) {
        variant->fillRuntimeState(runtimeState, maxCallStackDepth);
        return;
    }
    const DynamicLoader::LinkInfo& called = library->linkInfo();
    variant->fillRuntimeState(runtimeState, maxCallStackDepth, called.visibleFunctionMaxima);
    runtimeState.ray_payload_size_align.merge(called.rayPayload);
    // Must come after fillRuntimeState(), which assigns this mask and would drop the library's
    // bits.
    runtimeState.ray_ifb_payload_variants |= called.emulationMask;
}

IntersectionEslData::IntersectionEslData(HeapSet& heaps, std::span<const IntersectionPipeline> pipelines,
                                         const BufferView& tableBuffer, bool bindsGot) {
    using Table = IntersectionArgumentWords;
    // Arguments follow their program at the next multiple of 8: for a program of 100 bytes at
    // offset 0, they start at 104.
    const auto argumentsOffset = [](size_t programOffset, const ProgramView& view) {
        return alignUp(programOffset + view.programBytes(), sizeof(uint64_t));
    };
    // The first pass only measures, because the programs need the final addresses of their
    // arguments, which exist once the block is allocated.
    std::vector<size_t> offsets;
    size_t size = 0;
    for (const IntersectionPipeline& pipeline : pipelines) {
        offsets.push_back(alignUp(size, LoadShader::kCodeAlignment));
        size = argumentsOffset(offsets.back(), pipeline.variant->view()) + pipeline.variant->view().argumentBytes();
    }
    block_ = ProgramBlock(heaps, heaps.indirectCode, size);

    Table table;
    table.words[Table::kTableBufferAddress] = tableBuffer.gpuAddress;
    table.words[Table::kTableBufferCpuAddress] = reinterpret_cast<uintptr_t>(tableBuffer.data);
    // All programs share one table, so the first pipeline's global offset table stands for the
    // whole set. The check for an empty set must come before the access to element 0.
    if (const HeapBuffer* got = bindsGot && !pipelines.empty() ? pipelines[0].runtimeState.got.get() : nullptr) {
        table.words[Table::kGotAddress] = got->gpuAddress();
        table.words[Table::kGotCpuAddress] = reinterpret_cast<uintptr_t>(got->cpuAddress());
    }
    uint64_t driverBaseWord = 0;
    const ArgumentSections sections = ArgumentSections::twoTables(&driverBaseWord, &table);

    for (size_t index = 0; index < pipelines.size(); ++index) {
        const ProgramView& view = pipelines[index].variant->view();
        const size_t arguments = argumentsOffset(offsets[index], view);
        const ShaderAllocation allocation = allocationOf(pipelines[index].runtimeState);
        uint8_t* const program = block_.data() + offsets[index];
        view.arguments.assemble(block_.data() + arguments, block_.address() + arguments, sections);
        view.emitStateLoad(program, block_.address() + arguments, sections, {.allocation = allocation});
        // Keeps the order of `pipelines`, so that program(index) belongs to the pipeline with the
        // same index.
        programs_.push_back({block_.address() + offsets[index], program, view.programBytes()});
    }
}

IntersectionPipelineSet::IntersectionPipelineSet(const IntersectionProgramVariantSet& variants, Device& device,
                                                 uint32_t maxCallStackDepth, uint32_t emulationSlot, bool global)
    : device_(device), global_(global) {
    for (const std::shared_ptr<IntersectionProgramVariant>& variant : variants.variants) {
        // The last variant decides, as in IntersectionProgramVariantSet::hasFunctionHandle().
        hasFunctionHandle_ = variant->function_handle_flag;
        pipelines_.emplace_back(variant, nullptr, maxCallStackDepth);
    }
    if (variants.emulationLibraries.empty()) {
        return;
    }

    // This call must come first: the next two read the pipelines and the emulation table that it
    // sets.
    addEmulationPipelines(variants, maxCallStackDepth);
    raiseEmulationPrograms();
    takeEmulationRecord(emulationSlot);
}

IntersectionPipelineSet::IntersectionPipelineSet(const IntersectionPipelineSet& other, uint32_t maxCallStackDepth)
    : IntersectionPipelineSet(other) {
    // Computes each state afresh for the new depth, which drops anything that a link added to the
    // state in `other`.
    for (IntersectionPipeline& pipeline : pipelines_) {
        pipeline = IntersectionPipeline(pipeline.variant.shared(), pipeline.library.shared(), maxCallStackDepth);
    }
    raiseEmulationPrograms();
}

// The libraries still belong to `other` too, so ownsLibrary_ starts all false and a link has to
// copy them before it writes.
IntersectionPipelineSet::IntersectionPipelineSet(const IntersectionPipelineSet& other)
    : device_(other.device_),
      pipelines_(other.pipelines_),
      global_(other.global_),
      hasFunctionHandle_(other.hasFunctionHandle_),
      tableBuffer_(other.tableBuffer_),
      emulation_(other.emulation_),
      emulationGroup_(other.emulationGroup_),
      emulationSlot_(other.emulationSlot_),
      sharesEmulationRecord_(true) {}

void IntersectionPipelineSet::addEmulationPipelines(const IntersectionProgramVariantSet& variants,
                                                    uint32_t maxCallStackDepth) {
    emulation_ = &getOrCreateIFBEmulationIFTable(device_);
    emulationGroup_ = variants.emulationGroup;
    hasFunctionHandle_ = true;
    for (const std::shared_ptr<DynamicLibrary>& library : variants.emulationLibraries) {
        // The size is read before the new pipeline is added, so in a set without variants three
        // libraries get the driver programs 0, 1 and 2.
        pipelines_.emplace_back(emulation_->variant(emulationGroup_, pipelines_.size()), library, maxCallStackDepth);
    }
}

void IntersectionPipelineSet::takeEmulationRecord(uint32_t slot) {
    // Replacing the pointer drops only this set's reference, so a record that another set still
    // uses stays unchanged.
    emulationSlot_ = std::make_shared<const Mempool::RangeAllocation>(device_.intersectionPipelineSetTable, 1, slot);
    sharesEmulationRecord_ = false;
    writeEmulationRecord();
}

void IntersectionPipelineSet::writeEmulationRecord() const {
    // The allocation can fail. The set then has no record, which lacksEmulationRecord() reports.
    if (!*emulationSlot_) {
        return;
    }
    // Writes all kMaxMembers entries, with 0 after the last pipeline. Every pipeline must have a
    // library here, and there must be no more than kMaxMembers of them.
    std::array<uint64_t, IntersectionProgramVariantSet::kMaxMembers> entryPoints{};
    std::ranges::transform(pipelines_, entryPoints.begin(), [](const IntersectionPipeline& pipeline) {
        return pipeline.library->linkInfo().addressForSymbol(kEmulationEntryPoint, pipeline.library->codeAddress());
    });
    emulationSlot_->write(entryPoints);
}

void IntersectionPipelineSet::raiseEmulationPrograms() const {
    if (emulation_) {
        emulation_->allowFor(emulationGroup_, pipelines_);
    }
}

DynamicLoader::ModuleInfo IntersectionPipelineSet::moduleInfo(size_t index) const {
    const IntersectionPipeline& pipeline = pipelines_[index];
    return pipeline.library ? pipeline.library->moduleInfo() : pipeline.variant->moduleInfo();
}

DynamicLoader::ImageSections IntersectionPipelineSet::copyImage(size_t index) {
    IntersectionPipeline& pipeline = pipelines_[index];
    if (!pipeline.library) {
        return pipeline.variant.copyImage();
    }
    // Only the first call in a link copies the library. Later calls return the same copy, so that
    // earlier patches survive.
    return std::exchange(ownsLibrary_[index], true) ? pipeline.library->moduleInfo().sections
                                                    : pipeline.library.copyImage();
}

void IntersectionPipelineSet::applySPIRelocations(const std::vector<NYQRelocation>& relocations) {
    for (size_t index = 0; index < pipelines_.size(); ++index) {
        IntersectionPipeline& pipeline = pipelines_[index];
        if (pipeline.library) {
            // Keeps a flag that is already set, since a call that copies nothing must not hide an
            // earlier copy.
            ownsLibrary_[index] |= pipeline.library.applySPIRelocations(relocations);
        } else {
            pipeline.variant.applySPIRelocations(relocations);
        }
    }
}

void IntersectionPipelineSet::finishLink() {
    bool movedLibraries = false;
    for (size_t index = 0; index < pipelines_.size(); ++index) {
        LinkedProgram& variant = pipelines_[index].variant;
        // The variant's own needs are enough, because the state-load programs take the needs of
        // linked code from runtimeState.
        variant.complete(variant->needsAlone());
        movedLibraries |= std::exchange(ownsLibrary_[index], false);
    }
    if (movedLibraries) {
        // Copied libraries have new addresses. A shared record must keep the old ones for the
        // other set, so this set takes a new slot, which changes emulationSlot().
        sharesEmulationRecord_ ? takeEmulationRecord(0) : writeEmulationRecord();
    }
    raiseEmulationPrograms();
}

const IntersectionEslData& IntersectionPipelineSet::eslData() {
    if (const IntersectionEslData* built = existingEslData()) {
        return *built;
    }
    const std::lock_guard guard(lock_);
    // Checks again under the lock, as another thread may have built the data since the check
    // above.
    if (!eslData_) {
        eslData_ = std::make_unique<IntersectionEslData>(device_.heaps, pipelines_, tableBuffer_, !global_);
        // The release store pairs with the acquire load in existingEslData(), so a thread that
        // sees the pointer also sees the finished data.
        builtEslData_.store(eslData_.get(), std::memory_order_release);
    }
    return *eslData_;
}

}  // namespace ZQV
