// The callable form of an intersection function for one call-stack depth: for each of its variants a run-time state,
// and a state-load program that lies in GPU memory together with its arguments.
#pragma once

#include "memory/zqva_mempool.h"
#include "programs/variants/zqvs_intersection_variant.h"

namespace ZQV {

struct IntersectionPipeline {
    IntersectionPipeline(std::shared_ptr<IntersectionProgramVariant> program, std::shared_ptr<DynamicLibrary> callee,
                         uint32_t maxCallStackDepth);

    /// The image that a link must patch: the library, if there is one.
    DynamicLoader::ModuleInfo moduleInfo() const { return library ? library->moduleInfo() : variant->moduleInfo(); }

    std::shared_ptr<IntersectionProgramVariant> variant;
    /// The application's function, when `variant` is one of the driver's emulation programs.
    DynamicLibrary::Use library;
    DynamicLoader::RuntimeState runtimeState;
};

/// One block with the state-load program and the arguments of each of a set's pipelines.
class IntersectionEslData {
public:
    /// `tableBuffer` holds the addresses of the function table's buffers. Without `bindsGot`, no link is awaited.
    IntersectionEslData(HeapSet& heaps, std::span<const IntersectionPipeline> pipelines, bool useIndirectCodeHeap,
                        const BufferView& tableBuffer, bool bindsGot);

    /// In the order of the pipelines.
    const BufferView& program(size_t index) const { return programs_[index].bytes; }
    size_t programCount() const { return programs_.size(); }
    TravikNyxelResource* resource() const { return block_.resource(); }

    /// Makes each program allocate at least what the pipeline at its place needs.
    void raise(std::span<const IntersectionPipeline> pipelines);

private:
    struct Program {
        BufferView bytes;
        uint8_t* loadShader;
        ShaderAllocation allocation;
    };

    ProgramBlock block_;
    std::vector<Program> programs_;
};

/// The driver's programs that emulate intersection-function buffers: a set for each group, and one that serves all.
/// The device's selector of the emulation table is one of these.
class IntersectionEmulationPrograms : public DynamicLoader::EmulationTableSelector {
public:
    /// Null on a device without them.
    static IntersectionEmulationPrograms* of(Device& device);

    virtual std::shared_ptr<IntersectionProgramVariant> variant(uint8_t group, size_t index) = 0;

    /// Calls `visit` under the table's lock with the data of all nine sets, and the set selected so far.
    virtual void withPrograms(
        sys::FunctionRef<void(std::span<IntersectionEslData> sets, std::optional<uint8_t> selected)> visit) = 0;
};

class IntersectionPipelineSet {
public:
    /// An emulation set takes a record of the device's table: the one at `emulationSlot`, or any for 0.
    IntersectionPipelineSet(const IntersectionProgramVariantSet& variants, Device& device, uint32_t maxCallStackDepth,
                            uint32_t emulationSlot, bool global);
    /// The copy has no state-load data yet, and an emulation record of its own, which is not written.
    IntersectionPipelineSet(const IntersectionPipelineSet& other);

    /// Shared by every pipeline that links the function, so its run-time states are read through snapshots only.
    bool isGlobal() const { return global_; }
    /// The set is called through a function handle, whose value is `emulationSlot`, instead of a table's entries.
    bool hasFunctionHandle() const { return hasFunctionHandle_; }
    uint32_t emulationSlot() const { return emulationSlot_.first(); }

    std::span<IntersectionPipeline> pipelines() { return pipelines_; }
    std::span<const IntersectionPipeline> pipelines() const { return pipelines_; }

    std::vector<DynamicLoader::RuntimeState> snapshotRuntimeStates() const;
    /// Raises each pipeline's sizes to those of the snapshot at its place, after that has been linked.
    void raiseRuntimeStates(std::span<const DynamicLoader::RuntimeState> linked);
    /// Brings the state-load programs that run the set up to its run-time states.
    void patchEslPrograms();

    /// Before the state-load data is first asked for.
    void setTableBuffer(const BufferView& buffer) { tableBuffer_ = buffer; }
    /// Built by the first caller.
    const IntersectionEslData& eslData();
    TravikNyxelResource* getEslResourceInfo() { return eslData().resource(); }
    /// Null while nobody has asked for it.
    const IntersectionEslData* existingEslData() const { return builtEslData_.load(std::memory_order_acquire); }

    /// Writes the libraries' entry points into the set's emulation record.
    void writeEmulationRecord() const;

private:
    void addEmulationPipelines(const IntersectionProgramVariantSet& variants, uint32_t maxCallStackDepth);

    Device& device_;
    std::vector<IntersectionPipeline> pipelines_;
    bool global_;
    bool hasFunctionHandle_ = false;
    bool useIndirectCodeHeap_ = false;
    BufferView tableBuffer_;

    IntersectionEmulationPrograms* emulation_ = nullptr;
    uint8_t emulationGroup_ = 0;
    Mempool::RangeAllocation emulationSlot_;

    /// Guards the run-time states and the state-load data.
    mutable sys::UnfairLock lock_;
    std::unique_ptr<IntersectionEslData> eslData_;
    std::atomic<const IntersectionEslData*> builtEslData_ = nullptr;
};

}  // namespace ZQV
