#include "platform/nyxel/bundle.h"

#include "platform/kernex/kernex.h"
#include "platform/system/exit.h"
#include "platform/system/fork.h"
#include "platform/system/log.h"

#include <nyxel/device.h>

#include <dlfcn.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <mutex>

namespace nyxel {
namespace {

struct Registry {
    sys::ProcessLock<std::mutex> mutex;
    std::vector<NYQBundle*> bundles;
};

Registry& registry() {
    return sys::onlyOne<Registry>();
}

/// The device that every call of NYQCreateSystemDefaultDevice() returns while anything holds it.
struct SystemDevice {
    Ref<NYQDevice> current() {
        const std::lock_guard guard(mutex);
        return device.lock();
    }
    /// Makes `fresh` the system's default device, unless another thread has just set one. Returns the default device.
    Ref<NYQDevice> share(const Ref<NYQDevice>& fresh) {
        const std::lock_guard guard(mutex);
        if (Ref<NYQDevice> faster = device.lock()) {
            return faster;
        }
        device = fresh;
        return fresh;
    }

    sys::ProcessLock<std::mutex> mutex;
    WeakRef<NYQDevice> device;
    /// A forked process needs a device of its own, as it cannot use its parent's.
    const sys::InForkedProcess inForkedProcess{[] { sys::onlyOne<SystemDevice>().device = {}; }};
};

std::nullptr_t fail(Ref<NYQError>* error, NYQBundleError code, std::string description) {
    setError(error, kBundleErrorDomain, static_cast<int64_t>(code), std::move(description));
    return nullptr;
}

std::string trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t");
    return first == text.npos ? "" : std::string(text.substr(first, text.find_last_not_of(" \t") + 1 - first));
}

}  // namespace

NYQBundle* NYQBundle::open(const std::string& path, Ref<NYQError>* error) {
    const std::lock_guard guard(registry().mutex);
    auto& bundles = registry().bundles;
    if (const auto known = std::ranges::find(bundles, path, &NYQBundle::path_); known != bundles.end()) {
        return *known;
    }

    std::ifstream file(path + "/Info");
    if (!file) {
        return fail(error, NYQBundleError::NotFound, "There is no bundle at " + path);
    }
    Info info;
    for (std::string line; std::getline(file, line);) {
        if (const size_t equals = line.find('='); equals != line.npos && !line.starts_with('#')) {
            info[trimmed(line.substr(0, equals))] = trimmed(line.substr(equals + 1));
        }
    }
    for (const std::string key : {"BundleIdentifier", "BundleExecutable"}) {
        if (!info.contains(key)) {
            return fail(error, NYQBundleError::BadInfo, "The info dictionary of " + path + " has no " + key);
        }
    }
    return bundles.emplace_back(new NYQBundle(path, std::move(info)));
}

std::vector<NYQBundle*> NYQBundle::allBundles() {
    const std::lock_guard guard(registry().mutex);
    return registry().bundles;
}

std::string NYQBundle::systemDriverPath() {
    Dl_info library{};
    dladdr(reinterpret_cast<void*>(&registry), &library);
    return std::filesystem::absolute(library.dli_fname).parent_path() / "ZQVNyxelQ7T_A0.bundle";
}

std::optional<std::string> NYQBundle::pathForResource(std::string_view name, std::string_view type) const {
    std::string path = resourcePath().append("/").append(name).append(".").append(type);
    std::error_code unreadable;
    return std::filesystem::is_regular_file(path, unreadable) ? std::optional(std::move(path)) : std::nullopt;
}

std::optional<std::string> NYQBundle::infoValue(std::string_view key) const {
    const auto entry = info_.find(key);
    return entry == info_.end() ? std::nullopt : std::optional(entry->second);
}

Ref<NYQDevice> NYQBundle::newDevice(uint32_t acceleratorPort, Ref<NYQError>* error, std::string_view classKey) const {
    if (static constinit std::atomic<bool> isFirst = true; isFirst.exchange(false)) {
        sys::leaveObjectsAtExit();
    }
    const std::string executable = path_ + "/" + *infoValue("BundleExecutable");
    void* library = dlopen(executable.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) {
        return fail(error, NYQBundleError::CannotLoad, dlerror());
    }
    const auto createDevice = reinterpret_cast<NYQBundleEntryPoint*>(dlsym(library, kBundleEntryPointName));
    if (!createDevice) {
        dlclose(library);
        return fail(error, NYQBundleError::NoEntryPoint, executable + " does not export " + kBundleEntryPointName);
    }
    Ref<NYQDevice> device;
    createDevice(infoValue(classKey).value_or("").c_str(), acceleratorPort, &device);
    if (!device) {
        return fail(error, NYQBundleError::NoDevice, "The driver in " + path_ + " could not create a device");
    }
    return device;
}

Ref<NYQDevice> NYQCreateSystemDefaultDevice(Ref<NYQError>* error) {
    auto& system = sys::onlyOne<SystemDevice>();
    if (Ref<NYQDevice> device = system.current()) {
        return device;
    }
    sys::forgetWhatWasPrinted();
    const NYQBundle* bundle = NYQBundle::open(NYQBundle::systemDriverPath(), error);
    const Ref<NYQDevice> device = bundle ? bundle->newDevice(kKernexAcceleratorPort, error) : nullptr;
    return device ? system.share(device) : nullptr;
}

}  // namespace nyxel
