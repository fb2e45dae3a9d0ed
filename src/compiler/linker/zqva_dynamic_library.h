// The dynamic library object that applications get. It wraps the DynamicLibrary that pipelines link with.
#pragma once

#include "compiler/linker/zqvs_dynamic_library.h"
#include "platform/nyxel/library.h"

namespace ZQV {

/// A new object doesn't keep its device alive. Pass it to holdingDevice() unless the device owns it.
class ZQVQ7TFamilyDynamicLibrary final : public _NYQDynamicLibrary {
public:
    using Result = Ref<ZQVQ7TFamilyDynamicLibrary>;

    static Result initWithLibrary(const NYQLibrary& library, NYQData binaryData, NYQDevice& device,
                                  Ref<NYQError>* error);
    static Result initWithURL(const std::string& path, NYQDevice& device, Ref<NYQError>* error);
    static Result initWithBinaryData(const NYQData& binaryData, std::string name, NYQDevice& device);
    static Result initWithCompilerReply(const ZQKDeserializedReply& reply, std::string name, NYQDevice& device);

    uint64_t binaryUniqueId() const override { return _impl->uniqueId(); }
    const std::shared_ptr<DynamicLibrary>& impl() const { return _impl; }

private:
    explicit ZQVQ7TFamilyDynamicLibrary(NYQDevice& device) { setDevice(&device); }
    static Result create(NYQDevice& device);

    bool initializeFromOwnData(Ref<NYQError>* error);

    std::shared_ptr<DynamicLibrary> _impl;
};

}  // namespace ZQV
