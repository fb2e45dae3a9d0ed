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
    /// Whether the caller must provide more than registers.
    bool takesMemory() const { return (spillBytes | iprBytes | lmSpillBytes | sgprLmBytes) != 0 || usesBuiltinState; }
};

struct ExternalSymbolInfo {
    enum class SectionClass : uint32_t { Code, Constants, Data, Common, DataArea, Binding };

    uint64_t value = 0;  ///< The offset in the section. Not used for bindings, whose offset depends on the link.
    SectionClass sectionClass = SectionClass::Code;
    FunctionRequirements requirements{};
    GlobalBindingTableLayout bindings{};
};

/// The placed sections of an image. `data` is a program's constants, or a library's data section.
struct ImageSections {
    BufferView code{};
    BufferView constants{};
    BufferView strings{};
    BufferView data{};
    BufferView common{};

    /// The address of a symbol as other images refer to it.
    GpuAddress addressOf(ExternalSymbolInfo::SectionClass section, uint64_t value) const;
};

/// Removes the suffix that marks a reference through a table of visible functions.
std::string_view symbolNameOf(std::string_view reference);

/// The image's GOT slots, indexed by the symbol's name.
class GOTEntryLayout {
public:
    /// Adds a slot, aligned to its size, unless the name has one.
    void insert(uint32_t name, uint32_t entrySize);
    uint32_t getOffset(uint32_t name) const { return offsets_.at(name).value(); }
    uint32_t size() const { return size_; }

private:
    uint32_t size_ = 0;
    std::vector<std::optional<uint32_t>> offsets_;
};

/// What the linker knows about an image. Doesn't change once it is filled, except that the image's first placement sets
/// the place of its GOT slots.
class LinkInfo {
public:
    static constexpr uint64_t kNoAddress = ~uint64_t{0};
    static constexpr uint32_t kNoSymbol = UINT32_MAX;

    struct Relocation {
        RelocationKind kind;
        uint32_t symbol;  ///< An index into `referencedNames`, or `kNoSymbol`.
        uint32_t offset;  ///< The offset in the code or data. Not used for GOT slots.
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
    /// Applies the internal relocations to a copy of an image that has been placed before.
    void relocate(const ImageSections& sections) const;
    /// Undoes applyInternalRelocations(). The code must still have the same address.
    void revertInternalRelocations(const ImageSections& sections) const;

    // Write an application's values into the image's constant or common data. Names that it doesn't define there are
    // ignored.
    void applySPIConstantRelocation(std::string_view symbol, std::span<const uint8_t> bytes,
                                    const ImageSections& sections) const;
    void applySPIRelocations(std::span<const NYQRelocation> relocations, const ImageSections& sections) const;
    /// Whether applySPIRelocations() would change the sections.
    bool isChangedBy(std::span<const NYQRelocation> relocations, const ImageSections& sections) const;

    /// `base` plus the offset of an exported symbol, or `kNoAddress`.
    uint64_t addressForSymbol(std::string_view symbol, uint64_t base) const;

    /// The first name that needs a link, if only for memory that its function needs. Empty if the image can run.
    std::string_view nameToLink() const;
    /// The name that a relocation refers to, or the label of its section.
    std::string_view symbolOf(const Relocation& relocation) const;
    bool usesGOT() const { return gotLayout.size() != 0 || usesBuiltinState; }
    uint32_t gotBase() const { return gotRange_.value().first(); }
    uint32_t gotSlotOffset(uint32_t symbol) const { return gotBase() + gotLayout.getOffset(symbol); }

    std::string name;
    uint32_t functionId = 0;

    StringMap<ExternalSymbolInfo> exportedSymbols;
    StringMap<ExternalSymbolInfo> localSymbols;
    std::optional<GlobalConstructor> globalConstructor;
    /// Keeps alive the samplers whose heap indices are among the symbols.
    std::vector<std::shared_ptr<SamplerGen3>> constantSamplers;

    /// The names that the external relocations use, each once, so that a link resolves each once.
    std::vector<std::string> referencedNames;
    /// Parallel to `referencedNames`: the position in `exportedSymbols`, or `kNoSymbol` if it isn't the image's own.
    std::vector<uint32_t> ownSymbols;
    std::vector<Relocation> externalRelocations;
    std::vector<Relocation> internalRelocations;
    GOTEntryLayout gotLayout;

    /// The largest needs of functions called through tables, and of functions that read the pipeline's built-in state.
    FunctionRequirements visibleFunctionMaxima;
    FunctionRequirements builtinFunctionMaxima;
    bool usesBuiltinState = false;
    GlobalBindingTableLayout bindings;
    RayPayloadSizeAlignImpl rayPayload;
    uint32_t emulationMask = 0;
    uint32_t threadgroupLimit = 0;  ///< 0 if there is no limit.

    // The image's part of the data area that linked images share.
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
    /// Null if the image doesn't define the name, and for bindings, whose value depends on the link.
    const ExternalSymbolInfo* ownSymbol(const Relocation& relocation) const;
    /// The memory of a constant that an application sets. Empty if the image doesn't have the constant, or if that is
    /// smaller than `bytes`.
    std::span<uint8_t> placeOf(std::string_view symbol, size_t bytes, const ImageSections& sections) const;

    std::optional<GOTOffsets::Range> gotRange_;
};

}  // namespace DynamicLoader
}  // namespace ZQV
