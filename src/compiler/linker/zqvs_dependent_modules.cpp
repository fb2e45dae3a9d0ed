#include "compiler/linker/zqvs_dependent_modules.h"

#include <algorithm>

namespace ZQV::DynamicLoader {
namespace {

using SectionClass = ExternalSymbolInfo::SectionClass;

constexpr uint32_t kDataAreaAlignment = 16;

struct BindingKind {
    ArgumentMask own;
    ArgumentMask all;
    uint32_t entryBytes;
};

/// Lists the kinds of bindings in the order in which appendGlobalBindings() writes them.
std::array<BindingKind, 4> kindsOf(const GlobalBindingTableLayout& own, const GlobalBindingTableLayout& all) {
    return {{{{own.global_binding_buffers},
              ArgumentMask::first(static_cast<uint32_t>(std::bit_width(all.global_binding_buffers))),
              8},
             {own.global_binding_textures, all.global_binding_textures, 8},
             {{own.global_binding_samplers}, {all.global_binding_samplers}, 8},
             {{own.global_binding_tgbuffers}, {all.global_binding_tgbuffers}, 4}}};
}

/// Looks for the single binding `own` in the block `all`. Returns true and the binding's byte offset or, if the block
/// lacks the binding, false and the block's size.
std::pair<bool, uint64_t> findBinding(const GlobalBindingTableLayout& own, const GlobalBindingTableLayout& all) {
    uint64_t offset = 0;
    for (const BindingKind& kind : kindsOf(own, all)) {
        if ((kind.own & kind.all).any()) {
            return {true, offset + kind.entryBytes * (kind.all & ArgumentMask::first(*kind.own.begin())).count()};
        }
        offset += kind.entryBytes * kind.all.count();
    }
    return {false, offset};
}

uint64_t offsetOfBinding(const GlobalBindingTableLayout& own, const GlobalBindingBlock& all) {
    auto [found, offset] = findBinding(own, all);
    for (auto part = all.added.begin(); !found && part != all.added.end(); ++part) {
        const uint64_t start = alignUp(offset, sizeof(uint64_t));
        std::tie(found, offset) = findBinding(own, *part);
        offset += start;
    }
    return found ? offset : 0;
}

GpuAddress addressOf(const DependentModuleDetails::Definition& definition, uint64_t value) {
    const SectionClass section = definition.symbol->sectionClass;
    return section == SectionClass::DataArea ? definition.dataAreaOffset + value
                                             : definition.module->sections.addressOf(section, value);
}

}  // namespace

DependentModuleDetails::DependentModuleDetails(std::span<const ModuleInfo> modules, const SymbolAliases* aliases)
    : modules_(modules.begin(), modules.end()), aliases_(aliases) {
    size_t symbolCount = 0;
    for (const ModuleInfo& module : modules_) {
        symbolCount += module.linkInfo->exportedSymbols.size();
    }
    definitions_.reserve(symbolCount);

    uint32_t dataAreaEnd = 0;
    for (const ModuleInfo& module : modules_) {
        const LinkInfo& image = *module.linkInfo;
        const uint32_t dataAreaOffset = alignUp(dataAreaEnd, image.dataAreaAlignment);
        dataAreaEnd = dataAreaOffset + image.dataAreaBytes;
        dataAreaSize_ = std::max(dataAreaSize_, image.minimumDataAreaBytes);
        definitions_.forEachName(
            image.exportedSymbols, [](const auto& exported) { return std::string_view(exported.first); },
            [&](const auto& exported, HashedName name) {
                definitions_.emplace(name, Definition{&exported.second, &module, dataAreaOffset});
            });
        if (image.usesGOT()) {
            gotSize_ = std::max(gotSize_, uint64_t{image.gotBase()} + image.gotLayout.size());
        }
    }
    dataAreaSize_ = alignUp(std::max(dataAreaSize_, dataAreaEnd), kDataAreaAlignment);
}

void DependentModuleDetails::moveModule(const ModuleInfo& module, const ImageSections& sections) {
    if (modulesOfImages_.empty()) {
        for (ModuleInfo& known : modules_) {
            modulesOfImages_.emplace(&*known.linkInfo, &known);
        }
    }
    const auto [first, last] = modulesOfImages_.equal_range(&*module.linkInfo);
    for (auto known = first; known != last; ++known) {
        if (known->second->sections.code.gpuAddress == module.sections.code.gpuAddress) {
            known->second->sections = sections;
        }
    }
}

const DependentModuleDetails::Definition* DependentModuleDetails::resolve(HashedName name) const {
    // Aliases can form a cycle, so the loop takes no more steps than there are aliases.
    for (size_t steps = 0;; ++steps) {
        if (const auto found = definitions_.find(name); found != definitions_.end()) {
            return &found->second;
        }
        if (!aliases_ || steps == aliases_->size()) {
            return nullptr;
        }
        const auto alias = aliases_->find(name.text);
        if (alias == aliases_->end()) {
            return nullptr;
        }
        name = alias->second;
    }
}

const DependentModuleDetails::References& DependentModuleDetails::referencesOf(const LinkInfo& image) {
    const auto [entry, isNew] = references_.try_emplace(&image);
    if (isNew) {
        References& references = entry->second;
        references.reserve(image.referencedNames.size());
        definitions_.forEachName(image.referencedNames, symbolNameOf,
                                 [&](std::string_view, HashedName name) { references.push_back(resolve(name)); });
    }
    return entry->second;
}

std::string DependentModuleDetails::createErrorString(std::span<const ModuleInfo> images) const {
    std::string text = "Undefined symbols:\n";
    for (const ModuleInfo& module : images) {
        for (const LinkInfo::Relocation& relocation : module.linkInfo->externalRelocations) {
            const std::string_view name = module.linkInfo->symbolOf(relocation);
            if (definitions_.contains(name)) {
                continue;
            }
            text.append("  ").append(name).append(", referenced from: ").append(module.linkInfo->name).append("\n");
        }
    }
    return text;
}

std::vector<DependentModuleDetails::Target> DependentModuleDetails::targetsOf(const LinkInfo& image,
                                                                              const GlobalBindingBlock& bindings) {
    std::vector<Target> targets;
    targets.reserve(image.referencedNames.size());
    for (const Definition* definition : referencesOf(image)) {
        const ExternalSymbolInfo& symbol = *definition->symbol;
        const uint64_t value =
            symbol.sectionClass == SectionClass::Binding ? offsetOfBinding(symbol.bindings, bindings) : symbol.value;
        targets.push_back({value, addressOf(*definition, value)});
    }
    return targets;
}

}  // namespace ZQV::DynamicLoader
