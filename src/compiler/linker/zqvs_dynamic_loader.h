// Links a program: resolves the external references of placed images against what all of them export, patches them, and
// works out what each entry point needs at run time. Images that others use too are never written to: where the link
// would change a byte of one, it asks for a copy.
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

/// An image after `applyInternalRelocations`. The address of its link information is its identity.
struct ModuleInfo {
    const LinkInfo* linkInfo = nullptr;
    ImageSections sections{};
};

struct EntryPointInfo {
    RuntimeState* state;
    /// What an earlier link has left, to which this one adds its images. Null for the entry point's first link, which
    /// goes on from `state` and counts every module.
    const RuntimeState* base = nullptr;
};

/// Learns from a link which images it took symbols from.
class DynamicLibraryFilter {
public:
    void add(const LinkInfo& image) { images_.insert(&image); }
    bool contains(const LinkInfo& image) const { return images_.contains(&image); }
    std::vector<Ref<NYQDynamicLibrary>> newFilteredLinkedDynamicLibraries(
        std::span<const Ref<NYQDynamicLibrary>> libraries) const;

private:
    std::unordered_set<const LinkInfo*> images_;
};

/// Gives the link's pipeline a copy of one of the `modulesToLink`, which may be written to, and returns its sections.
using ImageCopier = std::function<ImageSections(size_t module)>;

using SymbolAliases = std::map<std::string, std::string, std::less<>>;

struct LoadRequest {
    /// Every image whose symbols are visible. Of two that export one name, the first supplies it.
    std::span<const ModuleInfo> modules{};
    /// Those of them whose references this link patches.
    std::span<const ModuleInfo> modulesToLink{};
    /// At least one. The first gets the merged bindings, and the tables that all share. Only a table to which the link
    /// adds nothing is that of the base.
    std::span<const EntryPointInfo> entryPoints{};
    /// The entry program's own thread-local storage.
    uint32_t extraDataAreaBytes = 0;
    DynamicLibraryFilter* filter = nullptr;
    bool useIndirectHeaps = false;
    const DylibBuiltinState::MainBuiltinPsoState* mainBuiltinPsoState = nullptr;
    /// Tried for a name that no image exports.
    const SymbolAliases* symbolAliases = nullptr;
    /// Without one, nobody else uses the images.
    ImageCopier copyImage{};
};

/// Whether the totals fit the fields of a launch. Otherwise the message is that of a failed link.
bool fitsLaunch(const RuntimeState& state, std::string* error);

/// A failed link patches nothing and, if asked, says why.
bool load(Device& device, const LoadRequest& request, std::string* error = nullptr);

}  // namespace ZQV::DynamicLoader
