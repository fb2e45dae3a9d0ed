// The framework's libraries and functions, and the base of the driver's dynamic libraries.
#pragma once

#include "platform/system/lock.h"

#include <nyxel/library.h>

#include <atomic>
#include <optional>
#include <unordered_map>

namespace nyxel {

/// A thread-safe property.
template <class T>
class Guarded {
public:
    T get() const {
        const std::lock_guard guard(mutex_);
        return value_;
    }
    void set(T value) {
        const std::lock_guard guard(mutex_);
        std::swap(value_, value);
    }

private:
    mutable sys::UnfairLock mutex_;
    T value_{};
};

template <class Interface>
class WithDebugInstrumentation : public Interface {
public:
    Ref<NYQDebugInstrumentationData> debugInstrumentationData() const final { return debugData_.get(); }
    void setDebugInstrumentationData(Ref<NYQDebugInstrumentationData> data) final { debugData_.set(std::move(data)); }

private:
    Guarded<Ref<NYQDebugInstrumentationData>> debugData_;
};

class _NYQFunction final : public WithDebugInstrumentation<NYQFunction> {
public:
    _NYQFunction(NYQDevice* device, NYQData description);
    static const _NYQFunction& of(const NYQFunction& function) { return static_cast<const _NYQFunction&>(function); }

    const std::string& name() const override { return name_; }
    NYQFunctionType functionType() const override;
    const NYQHash& bitCodeHash() const override { return hash_; }
    Ref<NYQObject> vendorPrivate() const override { return vendorPrivate_.get(); }
    void setVendorPrivate(Ref<NYQObject> object) override { vendorPrivate_.set(std::move(object)); }
    /// Keeps `object` as long as this NYQFunction exists. Only the first call has an effect.
    void keepVendorPrivate(Ref<NYQObject> object);
    /// Null before keepVendorPrivate(). Callers need no reference, as this NYQFunction keeps the object.
    NYQObject* keptVendorPrivate() const { return keptPointer_.load(std::memory_order_acquire); }
    NYQData precompiledOutput() const override { return precompiledOutput_.get(); }
    void setPrecompiledOutput(NYQData output) override { precompiledOutput_.set(std::move(output)); }

    const NYQData& description() const { return description_; }

private:
    const NYQData description_;
    const std::string name_;
    const NYQHash hash_;
    Guarded<Ref<NYQObject>> vendorPrivate_;
    sys::Once keeping_;
    Ref<NYQObject> kept_;
    std::atomic<NYQObject*> keptPointer_ = nullptr;
    Guarded<NYQData> precompiledOutput_;
};

class _NYQLibrary final : public NYQLibrary {
public:
    /// `device` may be null. Otherwise, the library and each of its functions keep the device alive.
    static Ref<NYQLibrary> initWithSource(NYQDevice* device, const std::string& source, Ref<NYQError>* error);
    static Ref<NYQLibrary> initWithData(NYQDevice* device, NYQData data, Ref<NYQError>* error);
    static Ref<NYQLibrary> initWithStitchedDescriptor(NYQDevice* device, const NYQStitchedLibraryDescriptor& descriptor,
                                                      NYQBinaryArchive* destinationArchive, Ref<NYQError>* error);

    Ref<NYQFunction> newFunctionWithName(std::string_view name) override;
    Ref<NYQFunction> newFunctionWithDescriptor(const NYQFunctionDescriptor& descriptor,
                                               NYQBinaryArchive* destinationArchive, Ref<NYQError>* error) override;
    std::vector<std::string> functionNames() const override { return names_; }
    std::string installName() const override;
    NYQData libraryData() const override { return data_; }

    const std::vector<NYQData>& descriptions() const { return descriptions_; }

private:
    _NYQLibrary(NYQDevice* device, NYQData data);

    /// Returns null, without logging an error, if there is no such function.
    Ref<NYQFunction> find(std::string_view name) const;
    static std::string lacksFunction(std::string_view name) {
        return "The library has no function " + std::string(name);
    }

    const NYQData data_;
    std::vector<std::string> names_;
    std::unordered_map<std::string_view, size_t> positions_;  ///< The first index of each name in `names_`.
    std::vector<NYQData> descriptions_;
};

/// Initialisers of derived classes must call setDevice().
class _NYQDynamicLibrary : public WithDebugInstrumentation<NYQDynamicLibrary> {
public:
    const std::string& installName() const final { return installName_; }
    bool serializeToURL(const std::string& path, Ref<NYQError>* error) const final;
    const NYQHash& libraryUUID() const final { return uuid_; }
    NYQData binaryData() const final { return binaryData_; }

protected:
    void initWithLibrary(const NYQLibrary& library, NYQData binaryData);
    bool initWithURL(const std::string& path, Ref<NYQError>* error);

private:
    void adopt(std::string installName, NYQData binaryData);

    std::string installName_;
    NYQData binaryData_;
    NYQHash uuid_{};
};

/// Reports an error if the library has no install name, which a dynamic library needs.
bool validateDynamicLibrary(const NYQLibrary& library, Ref<NYQError>* error);

using DynamicLibraryOpener = sys::FunctionRef<Ref<NYQDynamicLibrary>(const std::string& path, Ref<NYQError>* error)>;

/// Returns `insertLibraries` and the libraries that `function` names, or nothing if a library can't be opened.
std::optional<std::vector<Ref<NYQDynamicLibrary>>> loadDynamicLibrariesForFunction(
    const NYQFunction& function, std::vector<Ref<NYQDynamicLibrary>> insertLibraries, DynamicLibraryOpener open,
    Ref<NYQError>* error);

}  // namespace nyxel
