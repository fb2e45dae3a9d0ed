// The callable form of an intersection function for one call-stack depth: for each of its variants a run-time state,
// and a state-load program that lies in GPU memory together with its arguments.
#pragma once

#include "memory/zqva_mempool.h"
#include "programs/variants/zqvs_intersection_variant.h"

namespace ZQV {

class IntersectionFunctionBuffersEmulationTableGen1;

struct IntersectionPipeline {
    IntersectionPipeline(std::shared_ptr<const LinkedProgramVariant> program, std::shared_ptr<DynamicLibrary> callee,
                         uint32_t maxCallStackDepth);

    SpillBytes spillBytes() const { return variant->spillBytesAfter(runtimeState); }

    LinkedProgram variant;
    /// The application's function, when `variant` is one of the driver's emulation programs.
    DynamicLibrary::Use library;
    DynamicLoader::RuntimeState runtimeState;
};

/// One block with the state-load program and the arguments of each of a set's pipelines.
class IntersectionEslData {
public:
    /// `tableBuffer` holds the addresses of the function table's buffers. Without `bindsGot`, no link is awaited.
    IntersectionEslData(HeapSet& heaps, std::span<const IntersectionPipeline> pipelines, const BufferView& tableBuffer,
                        bool bindsGot);

    /// In the order of the pipelines.
    const BufferView& program(size_t index) const { return programs_[index]; }
    size_t programCount() const { return programs_.size(); }
    TravikNyxelResource* resource() const { return block_.resource(); }

private:
    ProgramBlock block_;
    std::vector<BufferView> programs_;
};

class IntersectionPipelineSet {
public:
    /// An emulation set takes a record of the device's table: the one at `emulationSlot`, or any for 0. The function of
    /// a `global` one serves every pipeline, so it cannot read a pipeline's global offset table.
    IntersectionPipelineSet(const IntersectionProgramVariantSet& variants, Device& device, uint32_t maxCallStackDepth,
                            uint32_t emulationSlot, bool global);
    /// The same for another call-stack depth. It has the other's emulation record, unless a link changes the function.
    IntersectionPipelineSet(const IntersectionPipelineSet& other, uint32_t maxCallStackDepth);
    /// The copy has no state-load data yet.
    IntersectionPipelineSet(const IntersectionPipelineSet& other);

    /// The set is called through a function handle, whose value is `emulationSlot`, instead of a table's entries.
    bool hasFunctionHandle() const { return hasFunctionHandle_; }
    uint32_t emulationSlot() const { return emulationSlot_ ? emulationSlot_->first() : 0; }
    /// There was no memory for the record through which an emulation set is called.
    bool lacksEmulationRecord() const { return emulationSlot_ && !*emulationSlot_; }

    std::span<const IntersectionPipeline> pipelines() const { return pipelines_; }

    // ---- Linking, while only one pipeline's maker knows the set ----

    DynamicLoader::RuntimeState& runtimeState(size_t index) { return pipelines_[index].runtimeState; }
    /// The image that a link must patch: the library, if there is one.
    DynamicLoader::ModuleInfo moduleInfo(size_t index) const;
    /// Writes an application's values into copies of the images that lack them.
    void applySPIRelocations(const std::vector<NYQRelocation>& relocations);
    /// Gives the pipeline a copy of its image, which may be written to.
    DynamicLoader::ImageSections copyImage(size_t index);
    /// After the link, or in place of one.
    void finishLink();

    /// Before the state-load data is first asked for.
    void setTableBuffer(const BufferView& buffer) { tableBuffer_ = buffer; }
    /// Built by the first caller.
    const IntersectionEslData& eslData();
    TravikNyxelResource* getEslResourceInfo() { return eslData().resource(); }
    /// Null while nobody has asked for it.
    const IntersectionEslData* existingEslData() const { return builtEslData_.load(std::memory_order_acquire); }

private:
    void addEmulationPipelines(const IntersectionProgramVariantSet& variants, uint32_t maxCallStackDepth);
    void takeEmulationRecord(uint32_t slot);
    void writeEmulationRecord() const;
    void raiseEmulationPrograms() const;

    Device& device_;
    std::vector<IntersectionPipeline> pipelines_;
    bool global_;
    bool hasFunctionHandle_ = false;
    BufferView tableBuffer_;

    IntersectionFunctionBuffersEmulationTableGen1* emulation_ = nullptr;
    uint8_t emulationGroup_ = 0;
    std::shared_ptr<const Mempool::RangeAllocation> emulationSlot_;
    bool sharesEmulationRecord_ = false;
    /// Between a link's begin and its end: the pipelines whose libraries are copies.
    std::array<bool, IntersectionProgramVariantSet::kMaxMembers> ownsLibrary_{};

    /// Guards the state-load data.
    mutable sys::UnfairLock lock_;
    std::unique_ptr<IntersectionEslData> eslData_;
    std::atomic<const IntersectionEslData*> builtEslData_ = nullptr;
};

}  // namespace ZQV
