// Links a program: resolves the external references of placed images against what all of them export, patches them in
// place, and works out what each entry point needs at run time. The caller keeps other threads away from the images
// and states of one link.
#pragma once

#include "compiler/linker/zqvs_link_info.h"
#include "compiler/linker/zqvs_runtime_state.h"
#include "device/zqvs_device_slots.h"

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
    /// What the entry point had before this link. With `state` itself, the link works in place and counts every module.
    const RuntimeState* base;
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

using SymbolAliases = std::map<std::string, std::string, std::less<>>;

struct LoadRequest {
    /// Every image whose symbols are visible. Of two that export one name, the first supplies it.
    std::span<const ModuleInfo> modules;
    /// Those of them whose references this link patches.
    std::span<const ModuleInfo> modulesToLink;
    /// At least one. The first gets the merged bindings, and the tables that all share.
    std::span<const EntryPointInfo> entryPoints;
    /// The entry program's own thread-local storage.
    uint32_t extraDataAreaBytes = 0;
    DynamicLibraryFilter* filter = nullptr;
    bool useIndirectHeaps = false;
    const DylibBuiltinState::MainBuiltinPsoState* mainBuiltinPsoState = nullptr;
    /// Tried for a name that no image exports.
    const SymbolAliases* symbolAliases = nullptr;
};

/// A failed link patches nothing and, if asked, says why.
bool load(Device& device, const LoadRequest& request, std::string* error = nullptr);

/// Told which payload variants the linked code needs of the table that emulates intersection-function buffers.
class EmulationTableSelector {
public:
    static constexpr auto kSlot = DeviceSlot::EmulationTableSelector;
    /// The set that serves every variant.
    static constexpr uint8_t kAllVariants = 8;

    virtual ~EmulationTableSelector() = default;
    virtual void select(uint8_t variant) = 0;
};

}  // namespace ZQV::DynamicLoader
