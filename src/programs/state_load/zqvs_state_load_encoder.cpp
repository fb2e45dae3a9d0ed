/*
 * Builds the machine code that runs ahead of a shader as a byte template, then stamps out copies
 * with addresses and arguments filled in. The append and add calls grow bytes_ in execution order
 * and note the offset of each instruction to be patched later. finish() fills the load-shader slot
 * and writes the trailer and the ending, so loads have to be added before it. dropPatchesOutside()
 * then removes patches whose table entries do not exist. emitUscStateLoad() copies the template
 * and patches only the copy, so one template serves many draws.
 */
#include "programs/state_load/zqvs_state_load_encoder.h"

#include <algorithm>
#include <utility>

namespace ZQV {
namespace {

using namespace ESLInstructionEncoderGen3;
using BufferPointer = ESLStateLoadEncoderGen2::BufferPointer;
using DriverArgumentPatch = ESLStateLoadEncoderGen2::DriverArgumentPatch;

constexpr size_t kInitialCapacity = 1280;
/// Must be in general register 0 when a state-load program branches to the calculation of constants. Meaning unknown.
constexpr uint32_t kContinuationArgument = 16;

/// The index in ProfileControlProgram::groupAddress for programs of this type.
uint32_t profileControlGroup(ProgramVariantType type) {
    using enum ProgramVariantType;
    // Types not listed are placed by their enum value: those above DeferredAttributes take group
    // 1, while DeferredAttributes and those below it take 0. Reordering the enum therefore changes
    // the group of a type without any change here.
    switch (type) {
        case Vertex:
        case TileDispatchVertex:
        case Intersection:
        case BlitVertex:
        case BlitFastClearVertex:
        case ClearVisibilityVertex:
        case PassthroughVertex: return 1;
        default: return type > DeferredAttributes ? 1 : 0;
    }
}

template <typename Entry>
Entry tableEntry(const void* table, uint32_t index) {
    return loadUnaligned<Entry>(static_cast<const uint8_t*>(table) + index * sizeof(Entry));
}

// Rewrites both instructions of each pointer with its table entry plus its addend: an entry of
// 0x1000 and an addend of 0x20 load 0x1020. Indices are not checked here, so dropPatchesOutside()
// has to remove those beyond the table first.
[[gnu::noinline, gnu::flatten]] void patchPointers(uint8_t* program, const uint8_t* original,
                                                   std::span<const BufferPointer> pointers, const void* table) {
    for (const BufferPointer& pointer : pointers) {
        copyWithAddress(program + pointer.offset, original + pointer.offset,
                        pointer.addend + tableEntry<uint64_t>(table, pointer.index));
    }
}

[[gnu::noinline, gnu::flatten]] void patchArguments(uint8_t* program, const uint8_t* original,
                                                    std::span<const DriverArgumentPatch> arguments, const void* table) {
    for (const DriverArgumentPatch& argument : arguments) {
        copyWithImmediate(program + argument.offset, original + argument.offset,
                          tableEntry<uint32_t>(table, argument.index));
    }
}

/// Copies blocks of a constant size. As most programs are short, this is faster than one memcpy of a variable size.
void copyProgram(uint8_t* out, std::span<const uint8_t> program) {
    constexpr size_t kBlock = 32;
    // With fewer than 32 bytes, the subtraction below would wrap around and a whole block would
    // read past the program's end.
    if (program.size() < kBlock) [[unlikely]] {
        std::ranges::copy(program, out);
        return;
    }
    // The final block ends exactly where the program ends and may overlap the one before it. For
    // 100 bytes, `last` is 68: the loop copies blocks at 0, 32 and 64, then bytes 68 to 99 are
    // copied, so nothing is written beyond the program.
    const size_t last = program.size() - kBlock;
    for (size_t offset = 0; offset < last; offset += kBlock) {
        std::memcpy(out + offset, &program[offset], kBlock);
    }
    std::memcpy(out + last, &program[last], kBlock);
}

}  // namespace

// Leaves `allocation` empty, so emitUscStateLoad() replaces only the SPECLM instruction and keeps
// the template's allocation.
LdShdrTransform LdShdrTransformFragment(uint32_t imageBlockBytes, uint32_t samples, uint32_t tileWidth,
                                        uint32_t tileHeight, uint32_t localBytes) {
    SpecLM spec;
    spec.setLocalMemory(localBytes).setImageBlock(imageBlockBytes / 4, samples, tileWidth, tileHeight);
    return {.specLM = spec.encode()};
}

ESLStateLoadEncoderGen2::ESLStateLoadEncoderGen2(ProgramVariantType type) : type_(type) {
    bytes_.reserve(kInitialCapacity);
}

void ESLStateLoadEncoderGen2::appendLdshdr() {
    if (type_ == ProgramVariantType::DeferredAttributes) {
        return;
    }
    // Reserves a zeroed slot that finish() fills. Its size comes from `loadShaderForm`, so
    // changing the form afterwards would make the instructions no longer fit their slot.
    loadShaderOffset_ = size();
    bytes_.resize(size() + LoadShader::slotSize(loadShaderForm));
}

void ESLStateLoadEncoderGen2::appendStateLoaderInstructions(const ProfileControlProgram& global,
                                                            const USCProfileControlGen1* perProgram) {
    uint8_t step[ProfileControlProgram::kMaxStepSize];
    bytes_.insert(bytes_.end(), step, global.emitStep(perProgram, profileControlGroup(type_), step));
}

void ESLStateLoadEncoderGen2::appendAddressPlaceholder(Register reg) {
    appendInstruction(LoadImmediate32(reg));
    appendInstruction(LoadImmediate32(reg.next()));
}

void ESLStateLoadEncoderGen2::addBufferPointerLoad(Register reg, uint32_t addend, uint32_t index) {
    (index >= kUserTable ? userBufferPointers_ : driverBufferPointers_).push_back({addend, index % kUserTable, size()});
    appendAddressPlaceholder(reg);
}

void ESLStateLoadEncoderGen2::addDriverArgumentLoad(Register reg, uint32_t index) {
    driverArguments_.push_back({index, size()});
    appendInstruction(LoadImmediate32(reg));
}

void ESLStateLoadEncoderGen2::addGatherAddressLoad(Register reg) {
    gatherPatchOffset_ = size();
    appendAddressPlaceholder(reg);
}

void ESLStateLoadEncoderGen2::setConstantCalculationProgramInfo(uint32_t start, uint32_t end, uint64_t address,
                                                                std::span<const uint8_t> code, bool neverInline) {
    // `end` is applied before `start` because both count from the beginning of the full code: 300
    // bytes with start 64 and end 192 leave 128. The clamps keep the span valid when an offset
    // lies beyond the code.
    if (end > start) {
        code = code.first(std::min<size_t>(end, code.size()));
    }
    code = code.subspan(std::min<size_t>(start, code.size()));
    // The size is compared before trailing NOPs are removed: 256 bytes are inlined, 257 are
    // branched to.
    if (neverInline || code.size() > constCalcInlineThreshold) {
        continuationAddress_ = address + start;
        return;
    }
    constexpr FixedInstruction kNop = ZQVUvraInstruction_NOP_0::kPlain;
    // Trailing NOPs would only lengthen the template that each emit copies. If nothing else was in
    // the code, it ends up empty and appendEnding() writes a stop instruction.
    while (code.size() >= kNop.size && kNop.matches(code.last(kNop.size).data(), kNop.size)) {
        code = code.first(code.size() - kNop.size);
    }
    inlineCode_.assign(code.begin(), code.end());
}

void ESLStateLoadEncoderGen2::finish() {
    // Has to come before reemitLoadShader(), which does nothing until this is set.
    finished_ = true;
    if (type_ == ProgramVariantType::DeferredAttributes) {
        return;
    }
    reemitLoadShader();
    // Fragment programs get the trailer even when its value is 0.
    if (type_ == ProgramVariantType::Fragment || trailerValue != 0) {
        appendInstruction(TrailerInstruction{trailerValue});
    }
    appendEnding();
}

void ESLStateLoadEncoderGen2::appendEnding() {
    // Exactly one ending is written. Nothing follows inlined code, neither a stop nor a branch, so
    // that code has to end the program itself.
    if (!inlineCode_.empty()) {
        inlineCodeOffset_ = size();
        const std::vector<uint8_t> code = std::exchange(inlineCode_, {});
        bytes_.insert(bytes_.end(), code.begin(), code.end());
    } else if (continuationAddress_ != kNoContinuation) {
        appendInstruction(LoadImmediate(Register::general(0), kContinuationArgument));
        appendInstruction(ZQVUvraInstruction_B_0{continuationAddress_});
    } else {
        appendInstruction(kStopInstruction);
    }
}

void ESLStateLoadEncoderGen2::dropPatchesOutside(size_t userBufferBytes, size_t driverTableBytes) {
    const auto dropFrom = [](auto& patches, size_t entries) {
        std::erase_if(patches, [entries](const auto& patch) { return patch.index >= entries; });
    };
    // Division rounds down, so a partly present entry counts as absent: 20 bytes hold two
    // addresses, and index 2 is dropped. The maximum is taken from the remaining patches, so if
    // only index 0 is left, userBufferBytes_ is 8.
    dropFrom(userBufferPointers_, userBufferBytes / sizeof(uint64_t));
    userBufferBytes_ = 0;
    for (const BufferPointer& pointer : userBufferPointers_) {
        userBufferBytes_ = std::max<uint32_t>(userBufferBytes_, (pointer.index + 1) * sizeof(uint64_t));
    }
    // Both lists index the same driver table, but in different units: 32 bytes hold addresses 0 to
    // 3 or words 0 to 7.
    dropFrom(driverBufferPointers_, driverTableBytes / sizeof(uint64_t));
    dropFrom(driverArguments_, driverTableBytes / sizeof(uint32_t));
}

void ESLStateLoadEncoderGen2::reemitLoadShader() {
    if (finished_ && loadShaderOffset_) {
        // Overwrites the slot in place, so the offsets of all other patches stay valid.
        loadShader.emit(loadShaderForm, bytes_.data() + *loadShaderOffset_);
    }
}

[[gnu::flatten]] uint8_t* ESLStateLoadEncoderGen2::emitUscStateLoad(uint8_t* dst, uint64_t gatherAddress,
                                                                    const void* userBuffers, const void* driverTable,
                                                                    const LdShdrTransform& transform) const {
    // Patch from the template: reading back what copyProgram() has just stored would stall.
    const uint8_t* const original = bytes_.data();
    // `dst` needs room for size() bytes. The copy comes first, as it would otherwise overwrite the
    // patched instructions.
    copyProgram(dst, bytes_);
    if (gatherPatchOffset_) {
        copyWithAddress(dst + *gatherPatchOffset_, original + *gatherPatchOffset_, gatherAddress);
    }
    if (!userBufferPointers_.empty() && userBuffers) {
        patchPointers(dst, original, userBufferPointers_, userBuffers);
    }
    if (!driverBufferPointers_.empty() && driverTable) {
        patchPointers(dst, original, driverBufferPointers_, driverTable);
    }
    if (!driverArguments_.empty() && driverTable) {
        patchArguments(dst, original, driverArguments_, driverTable);
    }
    // In the other form, or without a slot, the transform is ignored. SPECLM is the first
    // instruction of the slot, so its replacement is stored at the slot's start.
    if (loadShaderOffset_ && loadShaderForm == LoadShaderEmitType::WithSpecLM) {
        uint8_t* slot = dst + *loadShaderOffset_;
        if (transform.allocation) {
            LoadShader::patchAllocation(slot, original + *loadShaderOffset_, *transform.allocation);
        }
        if (transform.specLM) {
            storeInstruction(slot, *transform.specLM, SpecLM::kSize);
        }
    }
    return dst + bytes_.size();
}

}  // namespace ZQV
