#include "platform/nyxel/library.h"

#include "hardware/zqvs_reply_metadata.h"
#include "platform/compiler_service/description.h"
#include "platform/compiler_service/program_store.h"
#include "platform/system/digest.h"
#include "platform/system/log.h"

namespace nyxel {

using ZQV::metadata::items;
using ZQV::metadata::text;

namespace {

/// Returns the same bytes with a reference count of their own, so that threads don't compete for one count.
NYQData countedApart(NYQData data) {
    const std::vector<uint8_t>* const bytes = data.get();
    return {std::make_shared<NYQData>(std::move(data)), bytes};
}

}  // namespace

_NYQFunction::_NYQFunction(NYQDevice* device, NYQData description)
    : description_(countedApart(std::move(description))),
      name_(text(description::functionIn(*description_).name())),
      hash_(sys::Sha256::of(description_->data(), description_->size())) {
    setDevice(device);
}

void _NYQFunction::keepVendorPrivate(Ref<NYQObject> object) {
    keeping_.run([&] {
        kept_ = object;
        keptPointer_.store(object.get(), std::memory_order_release);
        setVendorPrivate(object);
    });
}

NYQFunctionType _NYQFunction::functionType() const {
    return static_cast<NYQFunctionType>(description::functionIn(*description_).type());
}

Ref<NYQLibrary> _NYQLibrary::initWithSource(NYQDevice* device, const std::string& source, Ref<NYQError>* error) {
    std::string message;
    auto bytes = description::parseJson(description::Library::GetFullyQualifiedName(), source, message);
    if (!bytes) {
        setError(
            error, NYQLibraryError::CompileFailure,
            "A library's source describes its functions, as docs/function-descriptions.md in share/doc/nyxel shows: " +
                message);
        return nullptr;
    }
    return initWithData(device, makeData(std::move(*bytes)), error);
}

Ref<NYQLibrary> _NYQLibrary::initWithData(NYQDevice* device, NYQData data, Ref<NYQError>* error) {
    flatbuffers::Verifier verifier(bytesOf(data).data(), bytesOf(data).size());
    if (!data || !description::VerifyLibraryBuffer(verifier)) {
        setError(error, NYQLibraryError::InvalidData, "The data is not a library");
        return nullptr;
    }
    return holdingDevice(Ref<NYQLibrary>::adopt(new _NYQLibrary(device, std::move(data))));
}

_NYQLibrary::_NYQLibrary(NYQDevice* device, NYQData data) : data_(std::move(data)) {
    setDevice(device);
    for (const description::Function* function : items(description::GetLibrary(data_->data())->functions())) {
        names_.emplace_back(text(function->name()));
        descriptions_.push_back(makeData(description::copyOf(*function)));
    }
    for (size_t index = 0; index < names_.size(); ++index) {
        positions_.try_emplace(names_[index], index);
    }
}

Ref<NYQFunction> _NYQLibrary::newFunctionWithName(std::string_view name) {
    Ref<NYQFunction> function = find(name);
    if (!function) {
        sys::reportFailure("%s", lacksFunction(name).c_str());
    }
    return function;
}

Ref<NYQFunction> _NYQLibrary::find(std::string_view name) const {
    const auto found = positions_.find(name);
    return found == positions_.end() ? nullptr
                                     : holdingDevice(makeRef<_NYQFunction>(device(), descriptions_[found->second]));
}

std::string _NYQLibrary::installName() const {
    return std::string(text(description::GetLibrary(data_->data())->install_name()));
}

void _NYQDynamicLibrary::initWithLibrary(const NYQLibrary& library, NYQData binaryData) {
    adopt(library.installName(), std::move(binaryData));
}

bool _NYQDynamicLibrary::initWithURL(const std::string& path, Ref<NYQError>* error) {
    ProgramStore store(ProgramStore::Kind::DynamicLibrary);
    if (!store.read(path, error)) {
        return false;
    }
    const auto programs = store.programs();
    if (programs.size() != 1) {
        setError(error, NYQLibraryError::InvalidData, path + " does not hold one library");
        return false;
    }
    const auto& [key, program] = *programs.begin();
    adopt({key.identifier.begin(), key.identifier.end()}, program.image);
    return true;
}

bool _NYQDynamicLibrary::serializeToURL(const std::string& path, Ref<NYQError>* error) const {
    if (!binaryData_) {
        setError(error, NYQLibraryError::InvalidData, "The library has no binary data");
        return false;
    }
    ProgramStore store(ProgramStore::Kind::DynamicLibrary);
    store.add({.identifier = {installName_.begin(), installName_.end()}}, {binaryData_});
    return store.write(path, error);
}

void _NYQDynamicLibrary::adopt(std::string installName, NYQData binaryData) {
    installName_ = std::move(installName);
    binaryData_ = std::move(binaryData);
    uuid_ = sys::Sha256::of(bytesOf(binaryData_).data(), bytesOf(binaryData_).size());
}

bool validateDynamicLibrary(const NYQLibrary& library, Ref<NYQError>* error) {
    if (library.installName().empty()) {
        setError(error, kNYQLibraryErrorDomain, static_cast<int64_t>(NYQLibraryError::InvalidData),
                 "A dynamic library needs an install name");
        return false;
    }
    return true;
}

std::optional<std::vector<Ref<NYQDynamicLibrary>>> loadDynamicLibrariesForFunction(
    const NYQFunction& function, std::vector<Ref<NYQDynamicLibrary>> libraries, DynamicLibraryOpener open,
    Ref<NYQError>* error) {
    for (const auto* name : items(description::functionIn(*_NYQFunction::of(function).description()).libraries())) {
        if (std::ranges::any_of(libraries, [&](const auto& library) { return library->installName() == text(name); })) {
            continue;
        }
        libraries.push_back(open(name->str(), error));
        if (!libraries.back()) {
            return std::nullopt;
        }
    }
    return libraries;
}

}  // namespace nyxel
