// Finds the definitions of symbols among all program images that are linked together, and the sizes of the global
// offset table (GOT) and thread-local storage that they share.
#pragma once

#include "compiler/linker/zqvs_dynamic_loader.h"

namespace ZQV::DynamicLoader {

class DependentModuleDetails {
public:
    struct Definition {
        const ExternalSymbolInfo* symbol;
        const ModuleInfo* module;
        uint32_t dataAreaOffset;  ///< The module's offset in the linked images' thread-local storage.
    };
    /// The definitions of an image's `referencedNames`. Null for undefined names.
    using References = std::vector<const Definition*>;

    struct Target {
        uint64_t value;  ///< The symbol's value, or a global binding's byte offset in the block of all such bindings.
        uint64_t address;
    };

    DependentModuleDetails(std::span<const ModuleInfo> modules, const SymbolAliases* aliases);

    /// Call this when the link replaces the module by a copy, which has these `sections`.
    void moveModule(const ModuleInfo& module, const ImageSections& sections);

    const References& referencesOf(const LinkInfo& image);
    /// What each of the image's `referencedNames` refers to. All of them must be defined.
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
