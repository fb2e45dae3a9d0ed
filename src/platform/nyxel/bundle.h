// A driver bundle: a folder NAME.bundle that holds the info dictionary `Info`, the library that the dictionary names,
// and a folder `Resources`. Bundles stay open, and their code loaded, until the process ends.
#pragma once

#include <nyxel/error.h>

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace nyxel {

class NYQDevice;

/// The only function that a bundle exports. Leaves `device` empty if the class is unknown or the device can't be
/// created.
using NYQBundleEntryPoint = void(const char* className, uint32_t acceleratorPort, Ref<NYQDevice>* device);
inline constexpr char kBundleEntryPointName[] = "NYQBundleCreateDevice";

inline constexpr char kBundleErrorDomain[] = "NYQBundleErrorDomain";
enum class NYQBundleError { NotFound = 1, BadInfo, CannotLoad, NoEntryPoint, NoDevice };

class NYQBundle {
public:
    /// Reads the info dictionary and adds the bundle to allBundles(). Its code is not loaded yet.
    static NYQBundle* open(const std::string& path, Ref<NYQError>* error = nullptr);
    static std::vector<NYQBundle*> allBundles();
    /// The path of the driver bundle for this computer's GPU. It lies beside the platform library.
    static std::string systemDriverPath();

    const std::string& bundlePath() const { return path_; }
    std::string resourcePath() const { return path_ + "/Resources"; }
    std::string bundleIdentifier() const { return *infoValue("BundleIdentifier"); }
    /// The path of the file `name.type` among the resources, if there is one.
    std::optional<std::string> pathForResource(std::string_view name, std::string_view type) const;
    /// A value of the file `Info`, which has lines of `key = value`. The key of a nested entry is `outer.inner`.
    std::optional<std::string> infoValue(std::string_view key) const;

    /// Loads the code and creates an instance of the class that the info dictionary names under `classKey`.
    Ref<NYQDevice> newDevice(uint32_t acceleratorPort, Ref<NYQError>* error,
                             std::string_view classKey = "DeviceClass") const;

private:
    using Info = std::map<std::string, std::string, std::less<>>;

    NYQBundle(std::string path, Info info) : path_(std::move(path)), info_(std::move(info)) {}

    std::string path_;
    Info info_;
};

}  // namespace nyxel
