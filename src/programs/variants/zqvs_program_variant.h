// A compiled function in the form that an encoder binds: its code lies in GPU memory, its arguments have a layout, and
// its state-load program is ready to copy. The driver's own programs are complete when they are constructed; for
// programs that are linked first, see LinkedProgramVariant.
#pragma once

#include "programs/state_load/zqvs_binding_layout.h"
#include "programs/state_load/zqvs_state_load_state.h"
#include "programs/variants/zqvs_program_facts.h"

#include <atomic>

namespace ZQV {

/// The needs of a program that linking can raise.
struct ProgramNeeds {
    uint32_t temporary_register_count = 0;
    uint32_t spill_and_tls_bytes = 0;
    uint32_t ipr_buffer_bytes = 0;
    GlobalBindingTableLayout global_binding_table_layout;
    ArgumentMask writtenTextures;

    ShaderAllocation allocation() const { return {spill_and_tls_bytes, ipr_buffer_bytes}; }
    bool operator==(const ProgramNeeds&) const = default;
};

/// All that a draw or dispatch reads of a variant and that an update can change. A view never changes, and lives as
/// long as its variant: take it once, so that the sizes reserved and the bytes written agree.
struct ProgramView {
    ProgramNeeds needs;
    ESLStateLoadEncoderGen2 encoder;
    ArgumentLayout arguments;
    std::array<uint32_t, 8> gather_sizes;
    std::vector<uint32_t> threadgroupBuffers;
    LoadShader indirectLoadShader;

    uint32_t argumentBytes() const { return arguments.size; }
    uint32_t programBytes() const { return encoder.size(); }

    /// Writes the state-load program for the block that `arguments.assemble` filled from the same sections.
    uint8_t* emitStateLoad(void* program, GpuAddress argumentBlock, const ArgumentSections& sections,
                           const LdShdrTransform& transform = {}) const {
        return encoder.emitUscStateLoad(static_cast<uint8_t*>(program), arguments.size ? argumentBlock : 0,
                                        sections.base(SectionType::Buffers), sections.base(SectionType::Driver),
                                        transform);
    }
};

class ProgramVariant : public ProgramFacts {
public:
    virtual ~ProgramVariant();
    ProgramVariant& operator=(const ProgramVariant&) = delete;

    const ProgramRow& row() const { return row_; }

    /// Only of a variant that is final.
    const ProgramView& view() const { return *view_.load(std::memory_order_acquire); }
    bool isFinal() const { return view_.load(std::memory_order_acquire) != nullptr; }

    GpuAddress program_address() const { return sections_.code.address(); }
    const ProgramBlock& code() const { return sections_.code; }
    /// The bytes of the program's sections and of its state-load state.
    uint32_t allocatedBytes() const;

    /// With `view().needs.writtenTextures` and the state's texture union, what binding the variant must make resident.
    ArgumentMask usedOrWrittenBuffers() const { return esl_state.bufferUnion() | writtenBuffers; }

    /// As compiled. Only for the variant's creator, since a link may change it.
    bool writesTextures() const { return needs_.writtenTextures.any(); }

protected:
    /// Only the code always has a block.
    struct Sections {
        Sections() = default;
        Sections(const ProgramRow& row, HeapSet& heaps, const ZQKDeserializedReply& reply, bool useIndirectCodeHeap);

        ProgramBlock code;
        ProgramBlock constants;
        ProgramBlock strings;
        ProgramBlock commonData;
    };

    /// Places the program and plans its state loads. Nothing can run it before `publishFirstView`.
    ProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                   const ProgramBindingRemap& remap, const VariantOptions& options, const StageSetup& stage);
    /// A variant without a program.
    explicit ProgramVariant(const ProgramRow& row) : row_(row), esl_state(row) {}
    /// Copies the memory. The copy has no view yet.
    ProgramVariant(const ProgramVariant& other);

    void publishFirstView();
    /// For `needs_` that have grown.
    void publishUpdatedView();

    const ProgramRow& row_;
    Device* device_ = nullptr;
    Sections sections_;
    BindingLayout layout_;
    ProgramNeeds needs_;

public:
    ProgramVariantESLState esl_state;
    ArgumentMask writtenBuffers;

private:
    void keepDebugImage(const ZQKDeserializedReply& reply);
    void allocateConstantSamplers(const ZQKDeserializedReply& reply);
    void claimSectionResources();
    void reportCompiledEvent();
    void publish(ESLStateLoadEncoderGen2 encoder);

    std::vector<std::shared_ptr<SamplerGen3>> constantSamplers_;
    std::vector<std::unique_ptr<const ProgramView>> views_;
    std::atomic<const ProgramView*> view_ = nullptr;
};

/// One of the driver's own programs.
class DriverProgramVariant : public ProgramVariant {
protected:
    DriverProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                         const ProgramBindingRemap& remap, const StageSetup& stage = {})
        : ProgramVariant(row, device, reply, remap, {}, stage) {
        publishFirstView();
    }
};

}  // namespace ZQV
