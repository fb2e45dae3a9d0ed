// The variant of an application's function. It never changes, since the cache and many pipelines share it. If a link
// would change its code, data or ProgramNeeds, the pipeline gets a copy. The copy shares the variant's memory until the
// link must write to the code or data.
#pragma once

#include "compiler/linker/zqvs_dynamic_loader.h"
#include "compiler/reply/zqvs_program_binding_lists.h"
#include "programs/variants/zqvs_program_variant.h"

#include <memory>

namespace ZQV {

class IntersectionProgramVariantSet;

class LinkedProgramVariant : public ProgramVariant, public std::enable_shared_from_this<LinkedProgramVariant> {
public:
    /// Sets `state` to what the program and one call of `callee` need. A link then adds what the linked code needs.
    void fillRuntimeState(DynamicLoader::RuntimeState& state, uint32_t callStackDepth,
                          const DynamicLoader::FunctionRequirements& callee = {}) const;
    ProgramNeeds needsAfter(const DynamicLoader::RuntimeState& state) const;
    ProgramNeeds needsAlone() const;
    SpillBytes spillBytesAfter(const DynamicLoader::RuntimeState& state) const {
        return {state.stackBytes(), invariantSpillBytes, state.total_ipr_buffer_bytes};
    }

    // Whether the program itself reads a table that its pipeline makes for linked code.
    bool readsGlobalOffsets() const { return readsBuffer(row_.linkTables.globalOffsets); }
    bool readsConstructors() const { return readsBuffer(row_.linkTables.constructors); }
    bool readsScsConfig() const { return readsBuffer(row_.linkTables.scsConfig); }

    /// Whether the sampler heap was too full for a sampler that the program declares. The program must not run then.
    bool lacksSamplers() const;

    DynamicLoader::ModuleInfo moduleInfo() const { return {link_info.get(), imageSections()}; }
    /// The program's code and data in GPU memory. The data section holds its constants.
    DynamicLoader::ImageSections imageSections() const;

    // ---- Copies, before other threads can use them ----

    /// A copy, which can be bound after complete(). This variant must be owned by a shared pointer.
    virtual std::shared_ptr<LinkedProgramVariant> newCopy() const = 0;
    /// Call it on a copy of a variant. Gives the copy its own code and data, to which a link can write.
    void copyImage();
    /// Makes this copy of a variant ready to be bound. Its code and data must not change afterwards.
    void complete(const ProgramNeeds& needs);

    /// Shared with copies of the variant, since the linker identifies a program by this object.
    std::shared_ptr<const DynamicLoader::LinkInfo> link_info;
    VisibleFunctionsMap visible_functions;
    NYQData debugInstrumentationData;
    /// The intersection functions that were compiled with the program. UserIntersectionProgram owns them.
    std::vector<const IntersectionProgramVariantSet*> intersectionVariantSets;
    /// For telemetry: whether the program uses simdgroup matrices.
    bool telemetry_flag = false;

protected:
    enum class Linking { Relocate, None };

    LinkedProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                         const VariantOptions& options, const StageSetup& stage = {},
                         Linking linking = Linking::Relocate);
    explicit LinkedProgramVariant(const ProgramRow& row) : ProgramVariant(row) {}
    LinkedProgramVariant(const LinkedProgramVariant& other);

private:
    bool readsBuffer(uint32_t slot) const { return esl_state.bufferUnion().test(slot); }
    ArgumentMask writtenTexturesWith(bool storesInLinkedCode) const;

    /// If this variant is a copy: the variant whose memory it reads.
    std::shared_ptr<const LinkedProgramVariant> source_;
    bool ownsImage_ = true;
};

/// One pipeline's reference to a program, which is shared until a link changes its code, data or ProgramNeeds.
class LinkedProgram {
public:
    LinkedProgram() = default;
    explicit LinkedProgram(std::shared_ptr<const LinkedProgramVariant> variant) : variant_(std::move(variant)) {}

    const LinkedProgramVariant* get() const { return variant_.get(); }
    const LinkedProgramVariant& operator*() const { return *variant_; }
    const LinkedProgramVariant* operator->() const { return variant_.get(); }
    const std::shared_ptr<const LinkedProgramVariant>& shared() const { return variant_; }

    // ---- Only while the pipeline is being created ----

    /// Replaces the shared variant by a copy, which can't be bound until complete(). Returns the copy's code and data.
    DynamicLoader::ImageSections copyImage();
    /// Writes the application's relocations into the program. If they change anything, first copies the program.
    void applySPIRelocations(std::span<const NYQRelocation> relocations);
    void complete(const ProgramNeeds& needs);

private:
    std::shared_ptr<const LinkedProgramVariant> variant_;
    /// Allows writing to `variant_` from copyImage() until complete(). Null at other times.
    std::shared_ptr<LinkedProgramVariant> copy_;
};

}  // namespace ZQV
