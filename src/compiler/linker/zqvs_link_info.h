// What the linker knows about a machine-code image: the symbols that it defines, its relocations, its slots in the
// global offset table (GOT), and what its functions need from the program that calls them.
#pragma once

#include "compiler/linker/zqvs_got_offsets.h"
#include "compiler/reply/zqvs_relocation_kinds.h"
#include "hardware/shader/zqvs_argument_mask.h"
#include "hardware/shader/zqvs_ray_payload.h"
#include "support/zqvs_math.h"
#include "support/zqvs_string_map.h"

#include <nyxel/relocation.h>

#include <memory>

namespace ZQV {

class Device;
class SamplerGen3;

/// GPU memory that the CPU can access.
struct BufferView {
    GpuAddress gpuAddress = 0;
    uint8_t* data = nullptr;
    uint64_t size = 0;

    /// Null if the range exceeds the view.
    uint8_t* at(uint64_t offset, uint64_t length) const {
        return data && rangeFits(offset, length, size) ? data + offset : nullptr;
    }
    /// Writes nothing if the bytes don't fit.
    void write(uint64_t offset, const void* bytes, uint64_t length) const {
        if (uint8_t* destination = at(offset, length); destination && length != 0) {
            std::memcpy(destination, bytes, length);
        }
    }
};

namespace DynamicLoader {

/// What a function needs from the program that calls it.
struct FunctionRequirements {
    uint32_t temporaryRegisters = 0;
    uint32_t spillBytes = 0;
    uint32_t iprBytes = 0;
    uint32_t lmSpillBytes = 0;
    uint32_t sgprLmBytes = 0;
    bool hasSideEffects = false;
    bool readsTgsrs = false;
    bool usesBuiltinState = false;
    bool hasTextureStores = false;

    void merge(const FunctionRequirements& other);
    /// Whether the function needs memory or pipeline state from its caller, and not only registers.
    bool takesMemory() const { return (spillBytes | iprBytes | lmSpillBytes | sgprLmBytes) != 0 || usesBuiltinState; }
};

struct ExternalSymbolInfo {
    enum class SectionClass : uint32_t { Code, Constants, Data, Common, DataArea, Binding };

    /// The symbol's offset in its section, or a constant sampler's heap index. Not set for global bindings.
    uint64_t value = 0;
    SectionClass sectionClass = SectionClass::Code;
    FunctionRequirements requirements{};
    GlobalBindingTableLayout bindings{};
};

/// An image's sections in GPU memory. `data` is a library's data section, or the constants in a program's metadata.
struct ImageSections {
    BufferView code{};
    BufferView constants{};
    BufferView strings{};
    BufferView data{};
    BufferView common{};

    /// Returns 0 for common data, to which other images can't refer.
    GpuAddress addressOf(ExternalSymbolInfo::SectionClass section, uint64_t value) const;
};

/// Removes the suffix that marks a reference through a table of visible functions.
std::string_view symbolNameOf(std::string_view reference);

/// The layout of an image's slots in the global offset table.
class GOTEntryLayout {
public:
    /// Adds a slot, aligned to its size, unless the symbol has one. `name` is an index into LinkInfo::referencedNames.
    void insert(uint32_t name, uint32_t entrySize);
    uint32_t getOffset(uint32_t name) const { return offsets_.at(name).value(); }
    uint32_t size() const { return size_; }

private:
    uint32_t size_ = 0;
    std::vector<std::optional<uint32_t>> offsets_;
};

/// What the linker knows about a machine-code image. Doesn't change after the first applyInternalRelocations().
class LinkInfo {
public:
    static constexpr uint64_t kNoAddress = ~uint64_t{0};
    static constexpr uint32_t kNoSymbol = UINT32_MAX;

    struct Relocation {
        RelocationKind kind;
        uint32_t symbol;  ///< An index into `referencedNames`, or `kNoSymbol`.
        uint32_t offset;  ///< The offset in the code or data. Relocations of GOT slots don't use it.
        uint32_t originalImmediate = 0;
    };

    struct GlobalConstructor {
        uint64_t offset;
        FunctionRequirements requirements;
    };

    void initialize(const ZQKDeserializedReply& reply, Device& device, std::string_view imageName,
                    bool isDynamicLibrary);

    /// Writes the addresses of the image's own sections and symbols, and the indices of its GOT slots, into the image.
    void applyInternalRelocations(const ImageSections& sections, ImageRole role,
                                  GOTOffsets& offsets = GOTOffsets::shared());
    /// Like applyInternalRelocations(), but for another copy of the image, which uses the same GOT slots.
    void relocate(const ImageSections& sections) const;
    /// Undoes relocate() in a copy of the image's bytes. `sections.code` must have the original's GPU address.
    void revertInternalRelocations(const ImageSections& sections) const;

    // Write an application's values for symbols in the constants and common sections. Ignore all other symbols.
    void applySPIConstantRelocation(std::string_view symbol, std::span<const uint8_t> bytes,
                                    const ImageSections& sections) const;
    void applySPIRelocations(std::span<const NYQRelocation> relocations, const ImageSections& sections) const;
    /// Whether applySPIRelocations() would change the sections.
    bool isChangedBy(std::span<const NYQRelocation> relocations, const ImageSections& sections) const;

    /// `base` plus the symbol's offset, or `kNoAddress` if the image doesn't export it.
    uint64_t addressForSymbol(std::string_view symbol, uint64_t base) const;

    /// The first referenced name for which the image must be linked before it can run. Empty if there is none.
    std::string_view nameToLink() const;
    /// Names what a relocation refers to, for error messages.
    std::string_view symbolOf(const Relocation& relocation) const;
    bool usesGOT() const { return gotLayout.size() != 0 || usesBuiltinState; }
    bool usesConstructorTable() const { return constructorBytes != 0 || globalConstructor; }
    uint32_t gotBase() const { return gotRange_.value().first(); }
    uint32_t gotSlotOffset(uint32_t symbol) const { return gotBase() + gotLayout.getOffset(symbol); }

    std::string name;
    uint32_t functionId = 0;

    StringMap<ExternalSymbolInfo> exportedSymbols;
    StringMap<ExternalSymbolInfo> localSymbols;
    std::optional<GlobalConstructor> globalConstructor;
    /// Keeps alive the samplers whose heap indices are values in `exportedSymbols`.
    std::vector<std::shared_ptr<SamplerGen3>> constantSamplers;

    /// The names that the external relocations use, each once, so that a link resolves each once.
    std::vector<std::string> referencedNames;
    /// Parallel to `referencedNames`: the position in `exportedSymbols`, or `kNoSymbol` if only a link can resolve it.
    std::vector<uint32_t> ownSymbols;
    std::vector<Relocation> externalRelocations;
    std::vector<Relocation> internalRelocations;
    GOTEntryLayout gotLayout;

    /// The maximum of each requirement among the functions that can be called through visible-function tables.
    FunctionRequirements visibleFunctionMaxima;
    /// The maximum of each requirement among the functions that read the pipeline state in the global offset table.
    FunctionRequirements builtinFunctionMaxima;
    bool usesBuiltinState = false;
    GlobalBindingTableLayout bindings;
    RayPayloadSizeAlignImpl rayPayload;
    uint32_t emulationMask = 0;
    uint32_t threadgroupLimit = 0;  ///< The most threads in a threadgroup that runs this code, or 0 for any number.

    // The image's needs of thread-local storage.
    uint32_t dataAreaBytes = 0;
    uint32_t dataAreaAlignment = 1;
    uint32_t minimumDataAreaBytes = 0;
    uint32_t constructorBytes = 0;

private:
    void readSymbols(const ZQKDeserializedReply& reply);
    void defineSymbol(const ZQKDeserializedReply& reply, const ZQKDeserializedReply::Symbol& symbol, HashedName hashed);
    void defineBindingSymbols();
    void readRelocations(const ZQKDeserializedReply& reply);
    void findOwnSymbols();
    void readFunctionMaxima(const ZQKDeserializedReply& reply);
    void defineConstantSamplers(const metadata::LinkerInfo& linker, Device& device);
    /// Null if the relocation refers to another image's symbol, or to a binding, whose value depends on the link.
    const ExternalSymbolInfo* ownSymbol(const Relocation& relocation) const;
    /// The memory of a constant that an application sets. Empty if the image has no such constant of `bytes` bytes.
    std::span<uint8_t> placeOf(std::string_view symbol, size_t bytes, const ImageSections& sections) const;

    std::optional<GOTOffsets::Range> gotRange_;
};

}  // namespace DynamicLoader
}  // namespace ZQV
