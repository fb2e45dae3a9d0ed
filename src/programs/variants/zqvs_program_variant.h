// A compiled function as encoders bind it: with its code in GPU memory, a layout for its arguments, and a state-load
// program, which fills the function's registers and starts it. Each draw or dispatch gets a copy of the state-load
// program. A variant never changes after publish().
#pragma once

#include "programs/arguments/zqvs_binding_layout.h"
#include "programs/state_load/zqvs_state_load_state.h"
#include "programs/variants/zqvs_program_facts.h"

namespace ZQV {

/// What a launch of the program needs, including the code that is linked to it.
struct ProgramNeeds {
    uint32_t spill_and_tls_bytes = 0;
    uint32_t ipr_buffer_bytes = 0;
    GlobalBindingBlock global_binding_table_layout{};
    ArgumentMask writtenTextures{};
    /// If linked code writes to memory, this has all buffers that the code uses: it isn't known which ones are written.
    ArgumentMask writtenGlobalBuffers{};

    ShaderAllocation allocation() const { return ShaderAllocation::fromBytes(spill_and_tls_bytes, ipr_buffer_bytes); }
    bool operator==(const ProgramNeeds&) const = default;
};

/// The part of a program that encoders read for each draw or dispatch.
struct ProgramView {
    ProgramNeeds needs{};
    ESLStateLoadEncoderGen2 encoder;
    ArgumentLayout arguments{};
    std::vector<uint32_t> threadgroupBuffers{};
    LoadShader indirectLoadShader{};

    uint32_t argumentBytes() const { return arguments.size; }
    uint32_t programBytes() const { return encoder.size(); }

    /// Writes the state-load program. Before, `arguments.assemble` must have filled `argumentBlock` from `sections`.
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
    /// Like emitStateLoad(), for arguments with fewer buffers than the program reads. Missing ones get the address 0.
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
    uint32_t allocatedBytes() const;

    /// Whether the program itself writes textures, and not only code that is linked to it.
    bool writesTextures() const { return layout_.writtenTextures.any(); }

    /// Which arguments must become resident when the variant is bound.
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
    /// The program's sections in GPU memory. Only `code` is never empty.
    struct Sections {
        Sections() = default;
        Sections(const ProgramRow& row, HeapSet& heaps, const ZQKDeserializedReply& reply, bool useIndirectHeaps);
        Sections borrow() const;

        ProgramBlock code;
        ProgramBlock constants;
        ProgramBlock strings;
        ProgramBlock commonData;
    };

    /// Copies the program to GPU memory. It can't run before publish().
    ProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                   const VariantOptions& options, const StageSetup& stage);
    ProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                   const ProgramBindingRemap& remap, const VariantOptions& options, const StageSetup& stage);
    /// For a variant that only describes a mesh function's outputs, and can't be bound.
    explicit ProgramVariant(const ProgramRow& row) : row_(row), esl_state(row) {}
    /// The copy reads the memory of `other`, which must outlive the copy. The copy can't run before publish().
    ProgramVariant(const ProgramVariant& other);

    /// Call it on a copy of a variant. Gives the copy its own code and data in GPU memory.
    void copyImage();
    /// Makes view(), which encoders read. The program's code and data must not change afterwards.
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

class DriverProgramVariant : public ProgramVariant {
protected:
    DriverProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                         const StageSetup& stage = {})
        : ProgramVariant(row, device, reply, {}, stage) {
        publish(compiledNeeds());
    }
};

}  // namespace ZQV
