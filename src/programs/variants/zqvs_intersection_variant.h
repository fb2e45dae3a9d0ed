// The variants of an intersection function. A compilation gives one for each way in which a ray can reach the function.
#pragma once

#include "compiler/linker/zqvs_dynamic_library.h"
#include "programs/variants/zqvs_linked_variant.h"

namespace ZQV {

/// The program's sizes do not include the code that it is linked to, which only the pipeline sets know. Its code always
/// lies where indirect commands can run it, since a pipeline that supports them may link the function later.
class IntersectionProgramVariant final : public LinkedProgramVariant {
public:
    IntersectionProgramVariant(Device& device, const ZQKDeserializedReply& reply, NYQData debugData = {});

    std::shared_ptr<LinkedProgramVariant> newCopy() const override {
        return std::make_shared<IntersectionProgramVariant>(*this);
    }

    bool function_handle_flag = false;
    std::array<uint64_t, 2> signatureWords{};
    int32_t primitiveKind = 0;
};

/// The result of one compilation: variants, or else libraries that the driver's emulation programs call.
class IntersectionProgramVariantSet {
public:
    /// The number of entries in a slot of an intersection function table.
    static constexpr size_t kMaxMembers = 8;

    bool hasFunctionHandle() const {
        return !emulationLibraries.empty() || (!variants.empty() && variants.back()->function_handle_flag);
    }
    /// A symbol that the function's code needs from a link, or empty if it needs none.
    std::string_view nameToLink() const;

    std::vector<std::shared_ptr<IntersectionProgramVariant>> variants{};

    std::vector<std::shared_ptr<DynamicLibrary>> emulationLibraries{};
    uint8_t emulationGroup = 0;
};

}  // namespace ZQV
