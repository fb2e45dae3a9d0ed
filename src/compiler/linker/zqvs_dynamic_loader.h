// Links a program: resolves and patches the references between machine-code images in GPU memory, and calculates what
// each entry point needs at run time. Before it changes an image that other programs use too, it makes a copy.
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

/// A machine-code image in GPU memory. Modules with the same `linkInfo` are copies of one image.
struct ModuleInfo {
    const LinkInfo* linkInfo = nullptr;
    ImageSections sections{};
};

struct EntryPointInfo {
    RuntimeState* state;
    /// The result of an earlier link, to which this link adds its modules. Null for the entry point's first link.
    const RuntimeState* base = nullptr;
};

/// Collects the images whose symbols a link has used, so that a pipeline can list only the libraries that it needs.
class DynamicLibraryFilter {
public:
    void add(const LinkInfo& image) { images_.insert(&image); }
    bool contains(const LinkInfo& image) const { return images_.contains(&image); }
    std::vector<Ref<NYQDynamicLibrary>> newFilteredLinkedDynamicLibraries(
        std::span<const Ref<NYQDynamicLibrary>> libraries) const;

private:
    std::unordered_set<const LinkInfo*> images_;
};

/// Replaces LoadRequest::modulesToLink[module] by a copy that the link may modify. Returns the copy's sections.
using ImageCopier = std::function<ImageSections(size_t module)>;

using SymbolAliases = std::map<std::string, std::string, std::less<>>;

struct LoadRequest {
    /// The images in which the link looks for symbols. If two images export a name, the symbol of the first one is
    /// used.
    std::span<const ModuleInfo> modules{};
    /// The modules whose references this link patches.
    std::span<const ModuleInfo> modulesToLink{};
    /// A program, then its intersection functions. The program's RuntimeState gets the global bindings of them all.
    std::span<const EntryPointInfo> entryPoints{};
    /// The size of the entry program's own thread-local storage.
    uint32_t extraDataAreaBytes = 0;
    DynamicLibraryFilter* filter = nullptr;
    bool useIndirectHeaps = false;
    const DylibBuiltinState::MainBuiltinPsoState* mainBuiltinPsoState = nullptr;
    /// Other names to try if no image exports a name.
    const SymbolAliases* symbolAliases = nullptr;
    /// If empty, the link modifies the images themselves, so nothing else may use them.
    ImageCopier copyImage{};
};

/// Whether a launch can provide `total_ipr_buffer_bytes`, the memory for interface registers. If not, `error` says so.
bool fitsLaunch(const RuntimeState& state, std::string* error);

/// Returns false if the link fails. Then it has patched nothing, and `error` says why.
bool load(Device& device, const LoadRequest& request, std::string* error = nullptr);

}  // namespace ZQV::DynamicLoader
