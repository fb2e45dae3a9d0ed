// A file of programs that were compiled ahead of time for one GPU.
#pragma once

#include "platform/compiler_service/program_store.h"

#include <nyxel/architecture.h>

namespace nyxel {

class _NYQPipelineCache final : public NYQObject {
public:
    /// If `readOnly` is set, reads the file, and returns null if that fails. Otherwise, the cache starts empty, and
    /// save() replaces the file.
    static Ref<_NYQPipelineCache> initWithFilePath(const std::string& path, bool readOnly,
                                                   const NYQTargetDeviceInfo& deviceInfo,
                                                   Ref<NYQError>* error = nullptr) {
        auto cache = Ref<_NYQPipelineCache>::adopt(new _NYQPipelineCache(path, readOnly, deviceInfo));
        return !readOnly || cache->store.read(path, error) ? cache : nullptr;
    }

    bool save(Ref<NYQError>* error) const { return store.write(path, error); }

    const std::string path;
    const bool readOnly;
    ProgramStore store;

private:
    _NYQPipelineCache(const std::string& path, bool readOnly, const NYQTargetDeviceInfo& deviceInfo)
        : path(path), readOnly(readOnly), store(ProgramStore::Kind::PipelineCache, deviceInfo.targetArchitecture) {}
};

}  // namespace nyxel
