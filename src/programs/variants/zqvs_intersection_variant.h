// The variants of an intersection function, which together take one slot of an intersection function table.
#pragma once

#include "compiler/linker/zqvs_dynamic_library.h"
#include "programs/variants/zqvs_linked_variant.h"

namespace ZQV {

/// Knows only the function's own memory needs. An IntersectionPipelineSet adds what linked functions need. The function
/// is always placed in the heap for indirect commands, as a pipeline that supports them may link it later.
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

/// A compiled intersection function. It consists of variants or, if the driver emulates intersection function buffers,
/// of libraries, which the driver's own intersection programs call.
class IntersectionProgramVariantSet {
public:
    /// A slot of an intersection function table has room for this many variants.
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
