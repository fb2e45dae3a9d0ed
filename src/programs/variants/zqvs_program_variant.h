// A compiled function in the form that an encoder binds: its code lies in GPU memory, its arguments have a layout, and
// its state-load program is ready to copy. It never changes once it has a view; for what linking makes of an
// application's function, see LinkedProgramVariant.
#pragma once

#include "programs/arguments/zqvs_binding_layout.h"
#include "programs/state_load/zqvs_state_load_state.h"
#include "programs/variants/zqvs_program_facts.h"

namespace ZQV {

/// What a launch must allow for, which is more than the compiler says once code has been linked to the program.
struct ProgramNeeds {
    uint32_t spill_and_tls_bytes = 0;
    uint32_t ipr_buffer_bytes = 0;
    GlobalBindingBlock global_binding_table_layout{};
    ArgumentMask writtenTextures{};
    ArgumentMask writtenGlobalBuffers{};  ///< All that linked code reads, if any of the code writes at all.

    ShaderAllocation allocation() const { return ShaderAllocation::fromBytes(spill_and_tls_bytes, ipr_buffer_bytes); }
    bool operator==(const ProgramNeeds&) const = default;
};

/// All that follows from a program's needs and that a draw or dispatch reads.
struct ProgramView {
    ProgramNeeds needs{};
    ESLStateLoadEncoderGen2 encoder;
    ArgumentLayout arguments{};
    std::vector<uint32_t> threadgroupBuffers{};
    LoadShader indirectLoadShader{};

    uint32_t argumentBytes() const { return arguments.size; }
    uint32_t programBytes() const { return encoder.size(); }

    /// Writes the state-load program for the block that `arguments.assemble` filled from the same sections.
    uint8_t* emitStateLoad(void* program, GpuAddress argumentBlock, const ArgumentSections& sections,
                           const LdShdrTransform& transform = {}) const {
        argumentBlock = arguments.size ? argumentBlock : 0;
        if (const SectionSizes* sizes = sections.sizes();
            sizes && encoder.userBufferBytes() > (*sizes)[toUnderlying(SectionType::Buffers)]) [[unlikely]] {
            return emitStateLoadWithin(*sizes, program, argumentBlock, sections, transform);
        }
        return encoder.emitUscStateLoad(static_cast<uint8_t*>(program), argumentBlock,
                                        sections.base(SectionType::Buffers), sections.base(SectionType::Driver),
                                        transform);
    }

private:
    /// For a table with fewer buffers than the program names. Those that it lacks read as 0.
    uint8_t* emitStateLoadWithin(const SectionSizes& sizes, void* program, GpuAddress argumentBlock,
                                 const ArgumentSections& sections, const LdShdrTransform& transform) const;
};

class ProgramVariant : public ProgramFacts {
public:
    virtual ~ProgramVariant();
    ProgramVariant& operator=(const ProgramVariant&) = delete;

    const ProgramRow& row() const { return row_; }

    const ProgramView& view() const { return *view_; }

    GpuAddress program_address() const { return sections_.code.address(); }
    const ProgramBlock& code() const { return sections_.code; }
    /// The bytes of the program's sections and of its state-load state.
    uint32_t allocatedBytes() const;

    /// The program itself writes them, and not only what is linked to it.
    bool writesTextures() const { return layout_.writtenTextures.any(); }

    /// What binding the variant must make resident.
    ProgramUse use() const {
        const ArgumentMask writtenTextures = view_->needs.writtenTextures;
        return {.buffers = esl_state.bufferUnion() | writtenBuffers,
                .writtenBuffers = writtenBuffers,
                .textures = esl_state.textureUnion() | writtenTextures,
                .writtenTextures = writtenTextures,
                .samplers = esl_state.groups().used.samplers,
                .textureCount = view_->arguments.textureCount()};
    }

protected:
    /// Only the code always has a block.
    struct Sections {
        Sections() = default;
        Sections(const ProgramRow& row, HeapSet& heaps, const ZQKDeserializedReply& reply, bool useIndirectHeaps);
        Sections borrow() const;

        ProgramBlock code;
        ProgramBlock constants;
        ProgramBlock strings;
        ProgramBlock commonData;
    };

    /// Places the program and plans its state loads. Nothing can run it before `publish`.
    ProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                   const VariantOptions& options, const StageSetup& stage);
    /// With this remap in place of the one that follows from the row, the reply and the options.
    ProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                   const ProgramBindingRemap& remap, const VariantOptions& options, const StageSetup& stage);
    /// A variant without a program.
    explicit ProgramVariant(const ProgramRow& row) : row_(row), esl_state(row) {}
    /// The copy reads the other's memory, which must outlive it, and has no view yet.
    ProgramVariant(const ProgramVariant& other);

    /// Gives a copy its own code and data.
    void copyImage();
    /// Builds the view, once the image is as it will stay.
    void publish(const ProgramNeeds& needs);
    ProgramNeeds compiledNeeds() const {
        return {total_spill_buffer_bytes,
                total_ipr_buffer_bytes,
                {layout_.ownGlobalBindings},
                layout_.writtenTextures,
                {has_side_effects ? layout_.ownGlobalBindings.global_binding_buffers : 0}};
    }
    void reportCompiledEvent();

    const ProgramRow& row_;
    Device* device_ = nullptr;
    Sections sections_;
    BindingLayout layout_;

public:
    ProgramVariantESLState esl_state;
    ArgumentMask writtenBuffers;

private:
    void keepDebugImage(const ZQKDeserializedReply& reply);
    void allocateConstantSamplers(const ZQKDeserializedReply& reply);
    void claimSectionResources();

    std::vector<std::shared_ptr<SamplerGen3>> constantSamplers_;
    std::optional<const ProgramView> view_;
};

/// One of the driver's own programs.
class DriverProgramVariant : public ProgramVariant {
protected:
    DriverProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                         const StageSetup& stage = {})
        : ProgramVariant(row, device, reply, {}, stage) {
        publish(compiledNeeds());
    }
};

}  // namespace ZQV
