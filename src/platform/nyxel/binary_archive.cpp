#include "platform/nyxel/binary_archive.h"

#include "platform/compiler_service/function_reflection.h"
#include "platform/system/digest.h"

namespace nyxel {

ProgramStore::Key archiveKey(const NYQFunction& function, const NYQLinkedFunctions::Functions& visibleFunctions,
                             const NYQLinkedFunctions::Functions& privateFunctions, std::span<const uint8_t> stateId,
                             const NYQData& driverKey) {
    sys::Sha256 digest;
    digest.update(function.bitCodeHash().data(), sizeof(NYQHash));
    for (const auto* list : {&visibleFunctions, &privateFunctions}) {
        const uint64_t count = list->size();
        digest.update(&count, sizeof count);
        for (const Ref<NYQFunction>& linked : *list) {
            digest.update(linked->bitCodeHash().data(), sizeof(NYQHash));
        }
    }
    digest.update(stateId.data(), stateId.size());
    const NYQHash identifier = digest.finish();
    return {{identifier.begin(), identifier.end()}, driverKey ? *driverKey : std::vector<uint8_t>()};
}

NYQArchiveReply _NYQBinaryArchive::newArchiveReplyForPipelineFunction(const NYQStageView& stage,
                                                                      const NYQHash& functionId,
                                                                      const NYQData& driverKey) const {
    const NYQLinkedFunctions& linked = stage.linkedFunctions;
    const auto program =
        store_.find(archiveKey(*stage.function, linked.functions, linked.privateFunctions, functionId, driverKey));
    if (!program) {
        return {.isError = true, .errorMessage = kArchiveMissMessage};
    }
    return {
        .type = program->type,
        .binary = program->image,
        .reflectionBlock = NYQFunctionReflectionInternal::newData(*stage.function, NYQPipelineOption::kReflectionMask)};
}

}  // namespace nyxel
