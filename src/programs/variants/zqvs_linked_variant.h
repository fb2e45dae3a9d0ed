// The variant of an application's function. Its code may still be linked against libraries, so it becomes final only
// when a pipeline says so, and every later pipeline that shares it may raise its needs while encoders read it.
#pragma once

#include "compiler/bindings/zqvs_program_binding_lists.h"
#include "compiler/linker/zqvs_dynamic_loader.h"
#include "programs/variants/zqvs_program_variant.h"

#include <mutex>

namespace ZQV {

class IntersectionProgramVariantSet;

class LinkedProgramVariant : public ProgramVariant {
public:
    /// The program uses what only a link supplies. Any other variant is final once it is constructed.
    bool requiresLinking() const { return (esl_state.bufferUnion().low & row_.deferralBits) != 0; }

    /// Finishes the state-load programs. Later calls do nothing.
    void finalize();
    /// Raises the variant's needs to those of a link. Encoders that hold the previous view go on using it.
    void updateWithRuntimeState(const DynamicLoader::RuntimeState& state);

    /// Gives a link its starting figures: those of the program as compiled, with `callee` called once from it.
    void fillRuntimeState(DynamicLoader::RuntimeState& state, uint32_t callStackDepth,
                          const DynamicLoader::FunctionRequirements& callee = {}) const;

    /// The variant's image, as the loader takes it.
    DynamicLoader::ModuleInfo moduleInfo();
    /// Where the image lies. Its data is the program's constants.
    DynamicLoader::ImageSections imageSections() const;
    /// Copies the code, as linking has left it, into the image kept for debugging.
    void refreshDebugImage();

    DynamicLoader::LinkInfo link_info;
    VisibleFunctionsMap visible_functions;
    NYQData debugInstrumentationData;
    /// The intersection functions that were compiled with the program. Their functions own them.
    std::vector<const IntersectionProgramVariantSet*> intersectionVariantSets;
    /// Selects the telemetry bit that the variant's creator records.
    bool telemetry_flag = false;

protected:
    enum class Linking { Relocate, None };

    LinkedProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                         const ProgramBindingRemap& remap, const VariantOptions& options, const StageSetup& stage = {},
                         Linking linking = Linking::Relocate);
    explicit LinkedProgramVariant(const ProgramRow& row) : ProgramVariant(row) {}
    /// A variant with its own code, data and state-load programs, which outlives its source. Its references to other
    /// images are the source's until it is linked again.
    LinkedProgramVariant(const LinkedProgramVariant& other);

private:
    LinkedProgramVariant(const LinkedProgramVariant& other, const std::lock_guard<std::mutex>& othersLock);

    mutable std::mutex mutex_;
};

}  // namespace ZQV
