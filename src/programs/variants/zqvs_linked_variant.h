// The variant of an application's function. As compiled it is complete and never changes, since the cache and any
// number of pipelines share it. A link that would change its code, its data or its needs works on a copy, which belongs
// to one pipeline; until that must be written to, it reads the memory of its source.
#pragma once

#include "compiler/linker/zqvs_dynamic_loader.h"
#include "compiler/reply/zqvs_program_binding_lists.h"
#include "programs/variants/zqvs_program_variant.h"

#include <memory>

namespace ZQV {

class IntersectionProgramVariantSet;

class LinkedProgramVariant : public ProgramVariant, public std::enable_shared_from_this<LinkedProgramVariant> {
public:
    /// Gives a link its starting figures: those of the program as compiled, with `callee` called once from it.
    void fillRuntimeState(DynamicLoader::RuntimeState& state, uint32_t callStackDepth,
                          const DynamicLoader::FunctionRequirements& callee = {}) const;
    /// What a launch of the program must allow for after a link with that outcome.
    ProgramNeeds needsAfter(const DynamicLoader::RuntimeState& state) const;
    /// What it must allow for without one.
    ProgramNeeds needsAlone() const;
    SpillBytes spillBytesAfter(const DynamicLoader::RuntimeState& state) const {
        return {state.stackBytes(), invariantSpillBytes, state.total_ipr_buffer_bytes};
    }

    // The tables that its pipeline makes for linked code, as far as the program itself reads them.
    bool readsGlobalOffsets() const { return readsBuffer(row_.linkTables.globalOffsets); }
    bool readsConstructors() const { return readsBuffer(row_.linkTables.constructors); }
    bool readsScsConfig() const { return readsBuffer(row_.linkTables.scsConfig); }

    /// There was no memory for a sampler that the program declares, so it must not run.
    bool lacksSamplers() const;

    /// The variant's image, as the loader takes it.
    DynamicLoader::ModuleInfo moduleInfo() const { return {link_info.get(), imageSections()}; }
    /// Where the image lies. Its data is the program's constants.
    DynamicLoader::ImageSections imageSections() const;

    // ---- Copies, while only their maker knows them ----

    /// Can be bound once it is complete. A variant that has copies is owned by a shared pointer.
    virtual std::shared_ptr<LinkedProgramVariant> newCopy() const = 0;
    /// Gives the copy an image that may be written to. References to other images stay as the source has them.
    void copyImage();
    /// Finishes the copy, whose image stays as it is now.
    void complete(const ProgramNeeds& needs);

    /// Copies share it: it is the image's identity in a link.
    std::shared_ptr<const DynamicLoader::LinkInfo> link_info;
    VisibleFunctionsMap visible_functions;
    NYQData debugInstrumentationData;
    /// The intersection functions that were compiled with the program, for its first link. Their functions own them.
    std::vector<const IntersectionProgramVariantSet*> intersectionVariantSets;
    /// Selects the telemetry bit that the variant's creator records.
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

    /// Of a copy: the program whose memory it reads.
    std::shared_ptr<const LinkedProgramVariant> source_;
    bool ownsImage_ = true;
};

/// A program as one pipeline has it: shared with others, until a link must write to it or finds that it needs more.
class LinkedProgram {
public:
    LinkedProgram() = default;
    explicit LinkedProgram(std::shared_ptr<const LinkedProgramVariant> variant) : variant_(std::move(variant)) {}

    const LinkedProgramVariant* get() const { return variant_.get(); }
    const LinkedProgramVariant& operator*() const { return *variant_; }
    const LinkedProgramVariant* operator->() const { return variant_.get(); }
    const std::shared_ptr<const LinkedProgramVariant>& shared() const { return variant_; }

    // ---- While only the pipeline's maker knows it ----

    /// The program has no view from here until it is complete.
    DynamicLoader::ImageSections copyImage();
    /// Writes an application's values into the image, if it lacks them.
    void applySPIRelocations(std::span<const NYQRelocation> relocations);
    void complete(const ProgramNeeds& needs);

private:
    std::shared_ptr<const LinkedProgramVariant> variant_;
    /// The same, while it is a copy that is not complete.
    std::shared_ptr<LinkedProgramVariant> copy_;
};

}  // namespace ZQV
