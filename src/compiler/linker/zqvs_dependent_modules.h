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

    DependentModuleDetails(std::span<const ModuleInfo> modules, const SymbolAliases* aliases);

    /// Resolves each of the image's names the first time it is asked.
    const References& referencesOf(const LinkInfo& image);
    /// The report of every reference of these images whose name no image exports.
    std::string createErrorString(std::span<const ModuleInfo> images) const;

    uint64_t gotSize() const { return gotSize_; }
    uint32_t dataAreaSize() const { return dataAreaSize_; }

private:
    const Definition* resolve(std::string_view name) const;

    const SymbolAliases* aliases_;
    StringMap<Definition, std::string_view> definitions_;
    std::unordered_map<const LinkInfo*, References> references_;
    uint64_t gotSize_ = 0;
    uint32_t dataAreaSize_ = 0;
};

/// A symbol's value. That of a binding is its byte offset in the block of all `bindings` of the link.
uint64_t valueOf(const DependentModuleDetails::Definition& definition, const GlobalBindingTableLayout& bindings);
uint64_t addressOf(const DependentModuleDetails::Definition& definition, const GlobalBindingTableLayout& bindings);

}  // namespace ZQV::DynamicLoader
