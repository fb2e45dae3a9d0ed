// What a program variant needs to load its state: the arguments that it uses, what its registers must hold, and GPU
// memory. Also builds the programs that load the state. A copy reads the memory of its source, so the source must
// outlive the copy.
#pragma once

#include "compiler/remap/zqvs_binding_remap.h"
#include "hardware/raster/zqvs_stage_words.h"
#include "hardware/shader/zqvs_argument_layout.h"
#include "programs/state_load/zqvs_program_data.h"
#include "programs/state_load/zqvs_program_varying_table.h"

#include <nyxel/data.h>

namespace ZQV {

/// Options for the variant of an application's function. The defaults are for the driver's own programs.
struct VariantOptions {
    std::string label{};
    /// The program was compiled for custom border colours, with which a sampler takes three words.
    bool extendedSamplers = false;
    /// The layouts of argument buffers, by bind point. Only read during construction.
    std::span<const IndirectArgumentLayout* const> argumentLayouts{};
    bool supportIndirectCommandBuffers = false;
    const USCProfileControlGen1* profileControl = nullptr;
    NYQData debugInstrumentationData{};
};

struct StageSetup {
    uint32_t localMemoryBytes = 0;
    uint32_t sampleCount = 1;
};

class ProgramVariantESLState {
public:
    enum class ResourceSlot : uint32_t {
        StateRecord = 1,
        Code,
        Constants,
        Strings,
        CommonData,
        Data,
        VaryingTable = 8
    };
    static constexpr size_t kResourceSlots = 9;

    /// For a variant that only describes a mesh function's outputs, and never runs.
    explicit ProgramVariantESLState(const ProgramRow& row) : row_(row) {}
    ProgramVariantESLState(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                           const ProgramBindingRemap& remap, const VariantOptions& options, const StageSetup& stage);
    /// The copy has no execute-indirect program until `placeExecuteIndirectProgram`.
    ProgramVariantESLState(const ProgramVariantESLState& other);

    const ArgumentGroups& groups() const { return facts_.groups; }
    ArgumentMask bufferUnion() const { return facts_.bufferUnion; }
    ArgumentMask textureUnion() const { return facts_.textureUnion; }
    /// The bits to set in RenderDirtyBits::renderStateBits when the variant is bound.
    uint64_t potentialDirtyBits() const { return facts_.potentialDirtyBits; }
    void addFinalDirtyBits();
    /// Adds the global bindings, which linked code reads, to the program's arguments.
    void addGlobalBindings(const GlobalBindingTableLayout& global);

    InvariantSizes invariantSizes() const { return facts_.invariantSizes; }
    uint32_t localMemoryBytes() const { return facts_.localMemoryBytes; }
    uint32_t entryOffset() const { return facts_.entryOffset; }
    bool supportIndirectCommandBuffers() const { return facts_.supportIndirectCommandBuffers; }

    ESLStateLoadEncoderGen2 buildDirectProgram(const ProgramBlock& code, ShaderAllocation allocation) const;

    /// Prepares for placeExecuteIndirectProgram(). False if indirect command buffers can't run the function.
    bool setupExecuteIndirectESL(const ZQKDeserializedReply& reply, const VariantOptions& options,
                                 uint32_t sampleCount);
    /// Builds the state-load program for indirect command buffers, if setupExecuteIndirectESL() has succeeded.
    void placeExecuteIndirectProgram(const ProgramBlock& code, ShaderAllocation allocation);

    bool hasExecuteIndirectProgram() const { return static_cast<bool>(indirectProgram_); }
    GpuAddress indirectProgramAddress() const { return indirectProgram_.address(); }
    uint32_t indirectProgramSize() const { return indirectProgram_.size(); }
    const LoadShader& indirectLoadShader() const { return indirectLoadShader_; }
    GpuAddress gatherTableAddress() const { return gatherTable_.address(); }
    uint32_t gatherTableSize() const { return facts_.gatherTableSize; }
    void placeGatherTable(const ProgramBindingRemap& remap);

    const ProgramData& data() const { return data_; }
    /// Call it on a copy of a variant. Gives the copy its own ProgramData, in place of the source's.
    void copyData();

    void placeStateRecord(const VaryingStateRecord& record);
    /// The control-stream word that makes the GPU read stateRecord().
    uint64_t state_record_address() const {
        return StateRecordPointer::make(stateRecord_.heapAddress(), sizeof(VaryingStateRecord));
    }
    /// Must not be called for a stage without a state record.
    VaryingStateRecord stateRecord() const { return loadUnaligned<VaryingStateRecord>(stateRecord_.data()); }
    /// Null for a stage without a state record.
    TravikNyxelResource* state_record_resource() const { return stateRecord_.resource(); }

    void setVaryingTable(std::shared_ptr<const ProgramVaryingTable> table);
    const ProgramVaryingTable* varyingTable() const { return varyingTable_.get(); }

    void setResource(ResourceSlot slot, TravikNyxelResource* resource);
    TravikNyxelResource* slotResource(unsigned slot) const { return slotResources_[slot]; }
    /// The set of ResourceSlots that hold a resource, without those that repeat the resource of an earlier slot.
    uint32_t uniqueResourceMask() const { return uniqueResourceMask_; }

    /// Visits the resources that a command must make resident to run the program.
    template <class Visit>
    void forEachResource(Visit&& visit) const {
        for (const unsigned slot : SetBits(uniqueResourceMask_)) {
            visit(slotResources_[slot]);
        }
    }

    /// Visits what must be resident, besides forEachResource(), when an indirect command buffer runs the program.
    template <class Visit>
    void forEachIndirectResource(Visit&& visit) const {
        if (!facts_.supportIndirectCommandBuffers) {
            return;
        }
        for (const ProgramBlock* block : {&data_.block(), &indirectProgram_, &gatherTable_}) {
            if (*block) {
                visit(block->resource());
            }
        }
    }

    uint32_t allocatedBytes() const;

private:
    struct ConstantCalculation {
        uint32_t start;
        uint32_t end;
        bool noInline;
    };

    /// The part of a ProgramVariantESLState that its copies take over unchanged.
    struct Facts {
        ArgumentGroups groups;
        ArgumentMask bufferUnion;
        ArgumentMask textureUnion;
        uint64_t potentialDirtyBits = 0;

        std::optional<UniformLoads> directLoads;
        std::optional<UniformLoads> indirectLoads;
        std::optional<USCProfileControlGen1> profileControl;
        std::optional<ConstantCalculation> constantCalculation;
        InvariantSizes invariantSizes;
        uint32_t entryOffset = 0;
        uint32_t localMemoryBytes = 0;
        uint16_t trailerValue = 0;
        bool supportIndirectCommandBuffers = false;
        uint32_t gatherTableSize = 0;
    };

    ESLStateLoadEncoderGen2 buildProgram(const UniformLoads& loads, LoadShaderEmitType form, const ProgramBlock& code,
                                         ShaderAllocation allocation) const;
    void claimOwnResources();
    void buildUniqueResourceMask();

    const ProgramRow& row_;
    Device* device_ = nullptr;
    Facts facts_;

    ProgramData data_;
    ProgramBlock gatherTable_;
    ProgramBlock indirectProgram_;
    LoadShader indirectLoadShader_{};
    ProgramBlock stateRecord_;
    std::shared_ptr<const ProgramVaryingTable> varyingTable_;

    std::array<TravikNyxelResource*, kResourceSlots> slotResources_{};
    uint32_t uniqueResourceMask_ = 0;
};

}  // namespace ZQV
