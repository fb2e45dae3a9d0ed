// An intersection function as pipelines call it, for one call-stack depth. Each of its variants has a state-load
// program, which lies in GPU memory with the variant's arguments.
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
    /// The application's function, if `variant` is a driver program that calls it.
    DynamicLibrary::Use library;
    DynamicLoader::RuntimeState runtimeState;
};

/// The state-load programs and arguments of an IntersectionPipelineSet, in one block of GPU memory.
class IntersectionEslData {
public:
    /// `tableBuffer` has an intersection function table's buffer addresses. `bindsGot` binds the global offset table.
    IntersectionEslData(HeapSet& heaps, std::span<const IntersectionPipeline> pipelines, const BufferView& tableBuffer,
                        bool bindsGot);

    /// The state-load program of the pipeline with this index.
    const BufferView& program(size_t index) const { return programs_[index]; }
    size_t programCount() const { return programs_.size(); }
    TravikNyxelResource* resource() const { return block_.resource(); }

private:
    ProgramBlock block_;
    std::vector<BufferView> programs_;
};

class IntersectionPipelineSet {
public:
    /// If the driver emulates intersection function buffers, the set writes its functions' addresses to the slot
    /// `emulationSlot` of `device.intersectionPipelineSetTable`, or to any free slot if `emulationSlot` is 0.
    /// A `global` set serves all pipelines, and so can't use the global offset table of a single pipeline.
    IntersectionPipelineSet(const IntersectionProgramVariantSet& variants, Device& device, uint32_t maxCallStackDepth,
                            uint32_t emulationSlot, bool global);
    /// A copy for another call-stack depth. The copy shares the emulationSlot() of `other` until a link gives the copy
    /// its own code.
    IntersectionPipelineSet(const IntersectionPipelineSet& other, uint32_t maxCallStackDepth);
    /// Copies everything except eslData(), which the copy builds for itself.
    IntersectionPipelineSet(const IntersectionPipelineSet& other);

    /// Whether the set is called through a function handle, whose value is emulationSlot(), and not through a table.
    bool hasFunctionHandle() const { return hasFunctionHandle_; }
    uint32_t emulationSlot() const { return emulationSlot_ ? emulationSlot_->first() : 0; }
    /// Whether the set needs an emulationSlot(), but there was no memory for one.
    bool lacksEmulationRecord() const { return emulationSlot_ && !*emulationSlot_; }

    std::span<const IntersectionPipeline> pipelines() const { return pipelines_; }

    // ---- Linking, before other threads can use the set ----

    DynamicLoader::RuntimeState& runtimeState(size_t index) { return pipelines_[index].runtimeState; }
    /// The code and data that a link patches: those of the pipeline's library if it has one, otherwise its variant's.
    DynamicLoader::ModuleInfo moduleInfo(size_t index) const;
    /// Writes the application's relocations into the programs, after copying the programs that other sets share.
    void applySPIRelocations(const std::vector<NYQRelocation>& relocations);
    /// Gives pipeline `index` its own code and data, to which a link can write.
    DynamicLoader::ImageSections copyImage(size_t index);
    /// Makes the set ready to run. Must be called even if nothing was linked.
    void finishLink();

    /// Call it before the first call of eslData().
    void setTableBuffer(const BufferView& buffer) { tableBuffer_ = buffer; }
    /// The first call builds the state-load data.
    const IntersectionEslData& eslData();
    TravikNyxelResource* getEslResourceInfo() { return eslData().resource(); }
    /// The state-load data, or null if it has not been built.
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
    /// During a link: whether each of `pipelines_` already has a copy of its library that no other set uses.
    std::array<bool, IntersectionProgramVariantSet::kMaxMembers> ownsLibrary_{};

    /// Guards the creation of `eslData_`.
    mutable sys::UnfairLock lock_;
    std::unique_ptr<IntersectionEslData> eslData_;
    std::atomic<const IntersectionEslData*> builtEslData_ = nullptr;
};

}  // namespace ZQV
