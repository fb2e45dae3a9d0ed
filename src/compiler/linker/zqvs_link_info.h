// What the linker knows of one machine-code image: the symbols it defines, the places it wants patched, its slots in
// the global offset table (GOT), and what its functions need of the program that calls them.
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

/// Bytes that lie in GPU memory.
struct BufferView {
    GpuAddress gpuAddress = 0;
    uint8_t* data = nullptr;
    uint64_t size = 0;

    /// Null unless all `length` bytes lie in the view.
    uint8_t* at(uint64_t offset, uint64_t length) const {
        return data && rangeFits(offset, length, size) ? data + offset : nullptr;
    }
    /// Writes all the bytes, or, if they do not fit, none.
    void write(uint64_t offset, const void* bytes, uint64_t length) const {
        if (uint8_t* destination = at(offset, length); destination && length != 0) {
            std::memcpy(destination, bytes, length);
        }
    }
};

namespace DynamicLoader {

/// What a function needs of its caller's program.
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
    /// Its caller must allow for more than registers.
    bool takesMemory() const { return (spillBytes | iprBytes | lmSpillBytes | sgprLmBytes) != 0 || usesBuiltinState; }
};

struct ExternalSymbolInfo {
    enum class SectionClass : uint32_t { Code, Constants, Data, Common, DataArea, Binding };

    uint64_t value = 0;  ///< The offset in its section. A binding's depends on the link.
    SectionClass sectionClass = SectionClass::Code;
    FunctionRequirements requirements{};
    GlobalBindingTableLayout bindings{};
};

/// Where an image's sections have been placed. A program's `data` is its constants, a library's its data section.
struct ImageSections {
    BufferView code{};
    BufferView constants{};
    BufferView strings{};
    BufferView data{};
    BufferView common{};

    /// Of a symbol with that value, as other images refer to it. One in the data area is placed by the link.
    GpuAddress addressOf(ExternalSymbolInfo::SectionClass section, uint64_t value) const;
};

/// The symbol's name in a reference to it, which may be marked as one through a table of visible functions.
std::string_view symbolNameOf(std::string_view reference);

/// An image's own slots, by the index of the symbol's name.
class GOTEntryLayout {
public:
    /// A name keeps the slot that it got first. A slot is aligned to its size.
    void insert(uint32_t name, uint32_t entrySize);
    uint32_t getOffset(uint32_t name) const { return offsets_.at(name).value(); }
    uint32_t size() const { return size_; }

private:
    uint32_t size_ = 0;
    std::vector<std::optional<uint32_t>> offsets_;
};

/// Filled once; after that the image only gets its slots' places in the GOT, when it is first placed.
class LinkInfo {
public:
    static constexpr uint64_t kNoAddress = ~uint64_t{0};
    static constexpr uint32_t kNoSymbol = UINT32_MAX;

    struct Relocation {
        RelocationKind kind;
        uint32_t symbol;  ///< An index into `referencedNames`, or `kNoSymbol`.
        uint32_t offset;  ///< In the code or the data; not used for a GOT slot.
        uint32_t originalImmediate = 0;
    };

    struct GlobalConstructor {
        uint64_t offset;
        FunctionRequirements requirements;
    };

    void initialize(const ZQKDeserializedReply& reply, Device& device, std::string_view imageName,
                    bool isDynamicLibrary);

    /// Writes the sections' addresses, the GOT slots' indices and the image's own symbols into the placed image.
    void applyInternalRelocations(const ImageSections& sections, ImageRole role,
                                  GOTOffsets& offsets = GOTOffsets::shared());
    /// The same for a copy of the image.
    void relocate(const ImageSections& sections) const;
    /// Takes the addresses out of `sections` again, whose code address must be the one that was applied.
    void revertInternalRelocations(const ImageSections& sections) const;

    // These write nothing for a name that the image does not define in its constant or common data.
    void applySPIConstantRelocation(std::string_view symbol, std::span<const uint8_t> bytes,
                                    const ImageSections& sections) const;
    void applySPIRelocations(std::span<const NYQRelocation> relocations, const ImageSections& sections) const;
    /// Whether the sections lack one of the values.
    bool isChangedBy(std::span<const NYQRelocation> relocations, const ImageSections& sections) const;

    /// `base` plus the offset of an exported symbol, or `kNoAddress`.
    uint64_t addressForSymbol(std::string_view symbol, uint64_t base) const;

    /// The first name for which the image needs a link, be it only for the memory that the function of that name needs.
    /// Empty for an image that can run as it is placed.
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
    /// Beside them: the position in `exportedSymbols` of what the image itself supplies, or `kNoSymbol`.
    std::vector<uint32_t> ownSymbols;
    std::vector<Relocation> externalRelocations;
    std::vector<Relocation> internalRelocations;
    GOTEntryLayout gotLayout;

    /// The maxima of the functions that tables call, and of those that read the pipeline's built-in state.
    FunctionRequirements visibleFunctionMaxima;
    FunctionRequirements builtinFunctionMaxima;
    bool usesBuiltinState = false;
    GlobalBindingTableLayout bindings;
    RayPayloadSizeAlignImpl rayPayload;
    uint32_t emulationMask = 0;
    uint32_t threadgroupLimit = 0;  ///< 0 for none.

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
    /// Null for a name that the image lacks, and for a binding, whose value depends on the link.
    const ExternalSymbolInfo* ownSymbol(const Relocation& relocation) const;
    /// Where an application's value belongs. Empty when the image has no such place, or one that is too small.
    std::span<uint8_t> placeOf(std::string_view symbol, size_t bytes, const ImageSections& sections) const;

    std::optional<GOTOffsets::Range> gotRange_;
};

}  // namespace DynamicLoader
}  // namespace ZQV
