#include "compiler/linker/zqva_dynamic_library.h"

#include "device/zqvs_device.h"

namespace ZQV {

using Library = ZQVQ7TFamilyDynamicLibrary;

Library::Result Library::create(NYQDevice& device) {
    return Result::adopt(new Library(device));
}

bool Library::initializeFromOwnData(Ref<NYQError>* error) {
    _impl = DynamicLibrary::initialize(Device::of(*device()), bytesOf(binaryData()),
                                       installName().empty() ? label() : installName());
    if (!_impl) {
        setError(error, kBundleName, 1, "The dynamic library's binary data is not a usable image");
    }
    return _impl != nullptr;
}

Library::Result Library::initWithLibrary(const NYQLibrary& source, NYQData binaryData, NYQDevice& device,
                                         Ref<NYQError>* error) {
    Result library = create(device);
    library->_NYQDynamicLibrary::initWithLibrary(source, std::move(binaryData));
    return library->initializeFromOwnData(error) ? library : nullptr;
}

Library::Result Library::initWithURL(const std::string& path, NYQDevice& device, Ref<NYQError>* error) {
    Result library = create(device);
    return library->_NYQDynamicLibrary::initWithURL(path, error) && library->initializeFromOwnData(error) ? library
                                                                                                          : nullptr;
}

Library::Result Library::initWithBinaryData(const NYQData& binaryData, std::string name, NYQDevice& device) {
    Result library = create(device);
    library->_impl = DynamicLibrary::initialize(Device::of(device), bytesOf(binaryData), std::move(name));
    return library->_impl ? library : nullptr;
}

Library::Result Library::initWithCompilerReply(const ZQKDeserializedReply& reply, std::string name, NYQDevice& device) {
    Result library = create(device);
    library->_impl = std::make_shared<DynamicLibrary>(Device::of(device), reply, std::move(name));
    return library;
}

const std::shared_ptr<DynamicLibrary>& DynamicLibrary::of(const NYQDynamicLibrary& library) {
    return static_cast<const Library&>(library).impl();
}

std::vector<Ref<NYQDynamicLibrary>> DynamicLoader::DynamicLibraryFilter::newFilteredLinkedDynamicLibraries(
    std::span<const Ref<NYQDynamicLibrary>> libraries) const {
    std::vector<Ref<NYQDynamicLibrary>> used;
    std::ranges::copy_if(libraries, std::back_inserter(used), [this](const Ref<NYQDynamicLibrary>& library) {
        return contains(DynamicLibrary::of(*library)->linkInfo());
    });
    return used;
}

}  // namespace ZQV
