// All images of a link together: which one defines each name, and where, and how large the shared tables are.
#pragma once

#include "compiler/linker/zqvs_dynamic_loader.h"

namespace ZQV::DynamicLoader {

class DependentModuleDetails {
public:
    struct Definition {
        const ExternalSymbolInfo* symbol;
        const ModuleInfo* module;
        uint32_t dataAreaOffset;  ///< Where the module's part of the data area begins.
    };
    /// Parallel to an image's `referencedNames`. Null for undefined names.
    using References = std::vector<const Definition*>;

    struct Target {
        uint64_t value;  ///< For a binding, its byte offset in the block of all bindings.
        uint64_t address;
    };

    DependentModuleDetails(std::span<const ModuleInfo> modules, const SymbolAliases* aliases);

    /// Call this when the link uses its own copy of the module, which has another address.
    void moveModule(const ModuleInfo& module, const ImageSections& sections);

    /// Resolves the image's names on the first call.
    const References& referencesOf(const LinkInfo& image);
    /// Parallel to the image's `referencedNames`, all of which must be defined.
    std::vector<Target> targetsOf(const LinkInfo& image, const GlobalBindingBlock& bindings);
    /// An error message with all references of these images to undefined names.
    std::string createErrorString(std::span<const ModuleInfo> images) const;

    uint64_t gotSize() const { return gotSize_; }
    uint32_t dataAreaSize() const { return dataAreaSize_; }

private:
    const Definition* resolve(HashedName name) const;

    std::vector<ModuleInfo> modules_;
    std::unordered_multimap<const LinkInfo*, ModuleInfo*> modulesOfImages_;
    const SymbolAliases* aliases_;
    StringMap<Definition, std::string_view> definitions_;
    std::unordered_map<const LinkInfo*, References> references_;
    uint64_t gotSize_ = 0;
    uint32_t dataAreaSize_ = 0;
};

}  // namespace ZQV::DynamicLoader
