// The images of one link taken together: which of them supplies each name, where that symbol lies, and how large the
// tables are that they share.
#pragma once

#include "compiler/linker/zqvs_dynamic_loader.h"

namespace ZQV::DynamicLoader {

class DependentModuleDetails {
public:
    struct Definition {
        const ExternalSymbolInfo* symbol;
        const ModuleInfo* module;
        uint32_t dataAreaOffset;  ///< Of the module's part.
    };
    /// Beside an image's `referencedNames`; null for a name that is undefined.
    using References = std::vector<const Definition*>;

    struct Target {
        uint64_t value;  ///< A binding's is its byte offset in the block of all the link's bindings.
        uint64_t address;
    };

    DependentModuleDetails(std::span<const ModuleInfo> modules, const SymbolAliases* aliases);

    /// The link has been given its own copy of the module, which lies elsewhere.
    void moveModule(const ModuleInfo& module, const ImageSections& sections);

    /// Resolves each of the image's names the first time it is asked.
    const References& referencesOf(const LinkInfo& image);
    /// Beside the `referencedNames` of an image, all of which must be defined.
    std::vector<Target> targetsOf(const LinkInfo& image, const GlobalBindingBlock& bindings);
    /// The report of every reference of these images whose name no image exports.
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
