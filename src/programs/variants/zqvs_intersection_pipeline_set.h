// An intersection function as pipelines call it, for one call-stack depth. Each of its variants has a run-time state,
// and a state-load program in GPU memory together with its arguments.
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

/// The state-load programs and arguments of a set's pipelines, in one block of GPU memory.
class IntersectionEslData {
public:
    /// `tableBuffer` has the addresses of the function table's buffers. `bindsGot` needs a set that has been linked.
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
    /// A set of emulation programs takes a record in the device's table: that at `emulationSlot`, or any if it is 0. A
    /// `global` set serves every pipeline, so its function can't read a pipeline's global offset table.
    IntersectionPipelineSet(const IntersectionProgramVariantSet& variants, Device& device, uint32_t maxCallStackDepth,
                            uint32_t emulationSlot, bool global);
    /// A copy for another call-stack depth. It shares the emulation record, unless a link changes the function.
    IntersectionPipelineSet(const IntersectionPipelineSet& other, uint32_t maxCallStackDepth);
    /// Copies everything except the state-load data.
    IntersectionPipelineSet(const IntersectionPipelineSet& other);

    /// Whether the set is called through a function handle, whose value is emulationSlot(), and not through a table.
    bool hasFunctionHandle() const { return hasFunctionHandle_; }
    uint32_t emulationSlot() const { return emulationSlot_ ? emulationSlot_->first() : 0; }
    /// Whether there was no memory for the set's record in the device's table.
    bool lacksEmulationRecord() const { return emulationSlot_ && !*emulationSlot_; }

    std::span<const IntersectionPipeline> pipelines() const { return pipelines_; }

    // ---- Linking, while only one pipeline's maker knows the set ----

    DynamicLoader::RuntimeState& runtimeState(size_t index) { return pipelines_[index].runtimeState; }
    /// The image that a link patches: that of the library if there is one, and otherwise that of the variant.
    DynamicLoader::ModuleInfo moduleInfo(size_t index) const;
    /// Writes the application's relocations into the images, after copying those that others share.
    void applySPIRelocations(const std::vector<NYQRelocation>& relocations);
    /// Gives the pipeline an image of its own, to which the link can write.
    DynamicLoader::ImageSections copyImage(size_t index);
    /// Call it after the link, or if there is none.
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
    /// During a link: which pipelines have a library of their own.
    std::array<bool, IntersectionProgramVariantSet::kMaxMembers> ownsLibrary_{};

    /// Guards the state-load data.
    mutable sys::UnfairLock lock_;
    std::unique_ptr<IntersectionEslData> eslData_;
    std::atomic<const IntersectionEslData*> builtEslData_ = nullptr;
};

}  // namespace ZQV
