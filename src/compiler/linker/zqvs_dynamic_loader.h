// Links a program: resolves and patches the references between placed images, and calculates what each entry point
// needs at run time. Images that others use are never modified. If the link would change one, it asks for a copy.
#pragma once

#include "compiler/linker/zqvs_link_info.h"
#include "compiler/linker/zqvs_runtime_state.h"

#include <functional>
#include <map>
#include <unordered_set>

namespace nyxel {
class NYQDynamicLibrary;
}

namespace ZQV::DynamicLoader {

/// A placed image. Modules with the same `linkInfo` are copies of the same image.
struct ModuleInfo {
    const LinkInfo* linkInfo = nullptr;
    ImageSections sections{};
};

struct EntryPointInfo {
    RuntimeState* state;
    /// The result of an earlier link, to which this one adds its modules. Null for the entry point's first link, which
    /// starts from `state` and counts every module.
    const RuntimeState* base = nullptr;
};

/// Collects the images from which a link has used symbols.
class DynamicLibraryFilter {
public:
    void add(const LinkInfo& image) { images_.insert(&image); }
    bool contains(const LinkInfo& image) const { return images_.contains(&image); }
    std::vector<Ref<NYQDynamicLibrary>> newFilteredLinkedDynamicLibraries(
        std::span<const Ref<NYQDynamicLibrary>> libraries) const;

private:
    std::unordered_set<const LinkInfo*> images_;
};

/// Replaces one of the `modulesToLink` by a copy that the link may modify, and returns the copy's sections.
using ImageCopier = std::function<ImageSections(size_t module)>;

using SymbolAliases = std::map<std::string, std::string, std::less<>>;

struct LoadRequest {
    /// All images whose symbols are visible. If two of them export a name, the first one's is used.
    std::span<const ModuleInfo> modules{};
    /// The modules whose references this link patches.
    std::span<const ModuleInfo> modulesToLink{};
    /// The entry points to link, at least one. All share the tables of the first, whose state alone lists the global
    /// bindings.
    std::span<const EntryPointInfo> entryPoints{};
    /// The entry program's own thread-local storage.
    uint32_t extraDataAreaBytes = 0;
    DynamicLibraryFilter* filter = nullptr;
    bool useIndirectHeaps = false;
    const DylibBuiltinState::MainBuiltinPsoState* mainBuiltinPsoState = nullptr;
    /// Other names to try if no image exports a name.
    const SymbolAliases* symbolAliases = nullptr;
    /// Can be empty if nothing else uses the images, which the link may then modify.
    ImageCopier copyImage{};
};

/// Whether a launch can provide the interface registers (IPR) that the linked program needs. If not, `error` gets a
/// message.
bool fitsLaunch(const RuntimeState& state, std::string* error);

/// Returns false if the link fails. Then it has patched nothing, and `error` says why.
bool load(Device& device, const LoadRequest& request, std::string* error = nullptr);

}  // namespace ZQV::DynamicLoader
