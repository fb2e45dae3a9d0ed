/*
 * Turns requests to fill uniform registers into instructions for the encoder. Immediates and
 * register copies are appended at once, while memory loads collect in loads_, each with its own
 * staging slots, until finishRound() is called or the slots run out. A round issues the loads,
 * appends the shader start if it is still due, waits, and copies the values on. An indirect load
 * takes two rounds: the first fetches a pointer, the second the values behind it. Callers end with
 * drain(), because queued loads reach the uniform registers only through a finished round.
 */
#include "programs/state_load/zqvs_state_load_builder.h"

#include <algorithm>
#include <utility>

namespace ZQV {
namespace {

using namespace ESLInstructionEncoderGen3;

// loadImmediateUserBuffer() also uses the register after this one, so general registers 0 and 1
// both serve as scratch.
constexpr Register kScratch = Register::general(0);
constexpr Register kGatherBase = Register::general(2, kSize64);
/// The register with the base of loads from the constant space. When an indirect command starts a state-load program,
/// the register instead holds the address of an argument table.
constexpr Register kConstantSpaceBase = Register::general(4);
/// A load from the shader constant space has a byte offset relative to this position in that space.
constexpr uint32_t kConstantSpaceOrigin = 24576;
// In bytes, added to a ConstantProgramCopy index before halving gives the number of a 16-bit
// register. Index 0 becomes register 8.
constexpr uint32_t kConstantProgramOrigin = 16;

constexpr uint32_t kLoadWaitClass = 1;
constexpr uint32_t kNopsAfterWait = 3;
/// A load's offset can be up to this many bytes below or above its base address. To use both halves of this range, the
/// loads from one buffer share a base address that is this many bytes into the buffer.
constexpr uint32_t kBaseReach = 0x8000;

// Even a one-word load gets two slots, as they may first have to hold a 64-bit address: the load's
// own base, or the pointer of an indirect load.
constexpr uint32_t stagingSlots(uint32_t count) {
    return std::max(count, 2u);
}

/// `abi` is the number of the register in which indirect commands pass the address of a table of arguments.
constexpr Register abiBase(uint32_t abi) {
    const bool known = abi == 4 || abi == 6 || abi == 8 || abi == 12 || abi == 14 || abi == 16;
    // 2 needs no entry in the list, as it is also the fallback.
    return Register::general(known ? abi : 2, kSize64);
}

constexpr Register indirectAbiBase(uint32_t abi) {
    // This list differs from the one in abiBase(): it has 2 but not 12 or 14, so the two functions
    // aren't interchangeable.
    const bool known = abi == 2 || abi == 4 || abi == 6 || abi == 8 || abi == 16;
    return known ? Register::general(abi, kSize64) : kScratch;
}

}  // namespace

EslBuilder::EslBuilder(ESLStateLoadEncoderGen2& encoder, const ProfileControlProgram& globalProfileControl,
                       const USCProfileControlGen1* profileControl, bool suppressWaits)
    : encoder_(encoder),
      globalProfileControl_(globalProfileControl),
      profileControl_(profileControl),
      suppressWaits_(suppressWaits) {}

// Writes the low word first: 0x100000002 with a count of 2 puts 2 in `dst` and 1 in `dst + 1`.
// Words past the second are 0.
void EslBuilder::loadImmediate(uint32_t dst, uint32_t count, uint64_t value) {
    for (uint32_t word = 0; word < count; ++word, value >>= 32) {
        encoder_.appendInstruction(LoadImmediate(kScratch, static_cast<uint32_t>(value)));
        encoder_.appendInstruction(Copy(Register::uniform(dst + word), kScratch));
    }
}

void EslBuilder::loadImmediateUserBuffer(uint32_t dst, uint32_t index, ConstantProgramCopy cprog) {
    encoder_.addBufferPointerLoad(kScratch, 0, index);
    copyWords(Register::uniform(dst), kScratch, 2, {});
    // The low two mask bits belong to the low word of the address, the next two to the high word.
    // `written` keeps the second copy directly behind the first.
    const uint32_t written = copyGprToCprog(kScratch, cprog.mask, cprog.index);
    copyGprToCprog(kScratch.next(), cprog.mask >> 2, cprog.index + written);
}

void EslBuilder::loadImmediateDriverArgument(uint32_t dst, uint32_t argIndex, ConstantProgramCopy cprog) {
    encoder_.addDriverArgumentLoad(kScratch, argIndex);
    copyWords(Register::uniform(dst), kScratch, 1, cprog);
}

void EslBuilder::loadABIBufferBase(uint32_t dst, uint32_t abi) {
    copyWords(Register::uniform(dst), abiBase(abi).resized(kSize32), 2, {});
}

void EslBuilder::fillRegister(uint32_t dst) {
    encoder_.appendInstruction(Copy(Register::uniform(dst), kScratch));
}

void EslBuilder::loadAbsolute(uint32_t dst, uint32_t count, uint64_t address, ConstantProgramCopy cprog) {
    // makeRoom() must run before the lookup, since a round that it finishes clears absoluteBases_.
    // The slots it returns are the ones that enqueue() then assigns to this load.
    enqueue(dst, count, absoluteSource(makeRoom(count), address), cprog);
}

void EslBuilder::loadFromGatherBuffer(uint32_t dst, uint32_t count, uint16_t offset, ConstantProgramCopy cprog) {
    makeRoom(count);
    if (!encoder_.gatherPatchOffset()) {
        encoder_.addGatherAddressLoad(kGatherBase.resized(kSize32));
    }
    enqueue(dst, count, {kGatherBase, offset}, cprog);
}

void EslBuilder::loadFromUserBuffer(uint32_t dst, uint32_t count, uint32_t offset, uint32_t index,
                                    ConstantProgramCopy cprog) {
    enqueue(dst, count, loadBufferPointer(makeRoom(count), offset, index), cprog);
}

void EslBuilder::loadFromIndirectUserBuffer(uint32_t dst, uint32_t count, uint32_t offset, uint32_t indirectOffset,
                                            uint32_t index, ConstantProgramCopy cprog) {
    enqueue(dst, count, loadBufferPointer(makeRoom(count), offset, index), cprog, indirectOffset);
}

void EslBuilder::loadFromABIBuffer(uint32_t dst, uint32_t count, uint32_t offset, uint32_t abi,
                                   ConstantProgramCopy cprog) {
    makeRoom(count);
    enqueue(dst, count, abiSource(abiBase(abi), offset), cprog);
}

void EslBuilder::loadFromIndirectBuffer(uint32_t dst, uint32_t count, uint32_t offset, uint32_t indirectOffset,
                                        uint32_t abi, ConstantProgramCopy cprog) {
    makeRoom(count);
    enqueue(dst, count, abiSource(indirectAbiBase(abi), offset), cprog, indirectOffset);
}

void EslBuilder::loadFromSCS(uint32_t dst, uint32_t count, uint16_t offset, ConstantProgramCopy cprog) {
    makeRoom(count);
    enqueue(dst, count, constantSpaceSource(offset), cprog);
}

void EslBuilder::loadFromIndirectSCS(uint32_t dst, uint32_t count, uint16_t offset, uint32_t indirectOffset,
                                     ConstantProgramCopy cprog) {
    makeRoom(count);
    enqueue(dst, count, constantSpaceSource(offset), cprog, indirectOffset);
}

// Slots 18 to 95 hold 19 loads of four words, which brings usedSlots_ to 94. A 20th would end at
// 98, past the limit of 96, so a round is finished first. One round may not be enough, because
// indirect loads keep their slots for a second one.
Register EslBuilder::makeRoom(uint32_t count) {
    while (!loads_.empty() && usedSlots_ + stagingSlots(count) > kStagingSlotsEnd) {
        finishRound(true);
    }
    return Register::general(usedSlots_, kSize64);
}

// Doesn't check for space: the caller must have called makeRoom() with the same count.
void EslBuilder::enqueue(uint32_t dst, uint32_t count, const Source& source, ConstantProgramCopy cprog,
                         std::optional<uint32_t> indirectOffset) {
    const Register staging = Register::general(usedSlots_).waitingFor(kLoadWaitClass);
    loads_.push_back({staging, source, count, Register::uniform(dst), indirectOffset, cprog});
    usedSlots_ += stagingSlots(count);
}

// Reuses a base less than kBaseReach away, trying the nearest one at or above the address first,
// then the one below. With a base at 0x10000, address 0xF000 gets offset -0x1000 and 0x14000 gets
// 0x4000, but 0x18000 needs a new base. A new base goes into `spare`, the staging slots of the
// load itself, where later loads can share it until the round is issued.
EslBuilder::Source EslBuilder::absoluteSource(Register spare, uint64_t address) {
    auto base = absoluteBases_.lower_bound(address);
    if (base != absoluteBases_.end() && base->first - address < kBaseReach) {
        return {base->second, -static_cast<int32_t>(base->first - address)};
    }
    if (base != absoluteBases_.begin() && address - (--base)->first < kBaseReach) {
        return {base->second, static_cast<int32_t>(address - base->first)};
    }
    const Register low = spare.resized(kSize32);
    encoder_.appendInstruction(LoadImmediate(low, static_cast<uint32_t>(address)));
    encoder_.appendInstruction(LoadImmediate(low.next(), static_cast<uint32_t>(address >> 32)));
    absoluteBases_.emplace(address, spare);
    return {spare};
}

EslBuilder::Source EslBuilder::loadBufferPointer(Register spare, uint32_t offset, uint32_t index) {
    // Out of reach of the shared pointer, so this load gets its own pointer with the whole offset
    // already added.
    if (offset >= 2 * kBaseReach) {
        encoder_.addBufferPointerLoad(spare.resized(kSize32), offset, index);
        return {spare};
    }
    const auto [pointer, isNew] = bufferPointers_.try_emplace(index, spare);
    if (isNew) {
        encoder_.addBufferPointerLoad(spare.resized(kSize32), kBaseReach, index);
    }
    // The subtraction wraps for offsets below kBaseReach, and the cast makes the result negative:
    // offset 0 becomes -0x8000, and 0xFFFF becomes 0x7FFF.
    return {pointer->second, static_cast<int32_t>(offset - kBaseReach)};
}

EslBuilder::Source EslBuilder::abiSource(Register base, uint32_t offset) {
    if (base.number == kConstantSpaceBase.number) {
        constantSpaceBaseLoaded_ = false;
    }
    return {base, static_cast<int32_t>(offset)};
}

EslBuilder::Source EslBuilder::constantSpaceSource(uint16_t offset) {
    // The base is written once and then reused by later loads from the constant space, until
    // abiSource() resets the flag.
    if (!std::exchange(constantSpaceBaseLoaded_, true)) {
        encoder_.appendInstruction(LoadImmediate(kConstantSpaceBase, kConstantSpaceOrigin));
    }
    return {kConstantSpaceBase, offset, MemoryLoadInstruction::Space::ShaderConstants};
}

void EslBuilder::finishRound(bool continueAfter) {
    issueLoads();
    appendShaderStart();
    if (!continueAfter) {
        return;
    }

    // An instruction that copies a loaded value can itself wait for the value. An instruction that loads through a
    // loaded pointer can't wait for the pointer, and needs a separate wait instruction.
    const bool loadsPointer = std::ranges::any_of(loads_, [](auto& load) { return load.indirectOffset.has_value(); });
    // A result of 0 means that no wait was appended, so the copies below keep the wait class of
    // their staging registers and wait themselves.
    const uint32_t waitedFor = suppressWaits_ && !loadsPointer ? 0 : appendWait();
    usedSlots_ = kFirstStagingSlot;
    // Takes the list out of loads_, because the loop puts indirect loads back into it for their
    // second round.
    for (InflightLoad& load : std::exchange(loads_, {})) {
        const Register arrived = load.staging.waitingFor(kNoWaitClass);
        if (load.indirectOffset) {
            // The second load reads through the pointer in its own staging slots and overwrites it
            // with the values. Its space falls back to Memory, even if the pointer came from the
            // shader constant space.
            load.source = {arrived.resized(kSize64), static_cast<int32_t>(*load.indirectOffset)};
            load.indirectOffset.reset();
            load.issued = false;
            // New loads must go behind the slots still in use. An indirect load of four words at
            // slot 30 moves the first free slot to 34. Register numbers count 16-bit halves, hence
            // the division by 2.
            usedSlots_ = std::max(usedSlots_, load.staging.number / 2 + stagingSlots(load.count));
            loads_.push_back(load);
        } else {
            const bool waited = (waitedFor & waitMaskOf(load.staging.waitClass)) != 0;
            copyWords(load.destination, waited ? arrived : load.staging, load.count, load.cprog);
        }
    }
}

// Direct loads need one pass and indirect loads two. The last call matters when nothing was queued
// and no round has run.
void EslBuilder::drain() {
    while (!loads_.empty()) {
        finishRound(true);
    }
    appendShaderStart();
}

void EslBuilder::issueLoads() {
    // Several loads can read their base address from the same register. If one of them also writes its result to this
    // register, it must come last.
    std::ranges::sort(loads_, [](const InflightLoad& a, const InflightLoad& b) {
        // Swapping the staging registers sorts them in descending order within one base. The load
        // that owns the base's slots was queued first and has the lowest ones: with the base in
        // slot 18, loads at 18, 22 and 26 are issued as 26, 22, 18.
        return std::tie(a.source.base, b.staging) < std::tie(b.source.base, a.staging);
    });
    for (auto load = loads_.begin(); load != loads_.end(); ++load) {
        // finishRound(false) leaves issued loads in the queue, and they must not be issued again.
        if (std::exchange(load->issued, true)) {
            continue;
        }
        const Register base = load->source.base;
        // Sorting made loads with the same base neighbours, so looking at the next one is enough.
        // Bases below the staging slots are never marked as last used, since later rounds may read
        // them again.
        const bool readAgain = load + 1 != loads_.end() && load[1].source.base.isSameRegister(base);
        // The first pass of an indirect load fetches a 64-bit pointer, whatever the count.
        const uint32_t words = load->indirectOffset ? 2 : load->count;
        encoder_.appendInstruction(
            MemoryLoadInstruction{.space = load->source.space,
                                  .reg = load->staging.number,
                                  .base = base.number,
                                  .baseSize = base.size,
                                  .offset = load->source.offset,
                                  .writeMask = (1u << words) - 1,
                                  .waitClass = load->staging.waitClass,
                                  .lastUseOfBase = !readAgain && base.number >= 2 * kFirstStagingSlot});
    }
    // The loads have overwritten the registers that held these addresses.
    bufferPointers_.clear();
    absoluteBases_.clear();
}

void EslBuilder::appendShaderStart() {
    if (std::exchange(shaderStartAppended_, true)) {
        return;
    }
    encoder_.appendLdshdr();
    encoder_.appendStateLoaderInstructions(globalProfileControl_, profileControl_);
}

uint32_t EslBuilder::appendWait() {
    uint32_t waitMask = 0;
    for (const InflightLoad& load : loads_) {
        waitMask |= waitMaskOf(load.staging.waitClass);
    }
    encoder_.appendInstruction(ZQVUvraInstruction_NOP_0{.waitMask = waitMask});
    for (uint32_t i = 0; i < kNopsAfterWait; ++i) {
        encoder_.appendInstruction(ZQVUvraInstruction_NOP_0{});
    }
    return waitMask;
}

// Selected halves are packed without gaps. With mask 0b1101 and index 0, the low half of word 0
// goes to byte 0, and both halves of word 1 go to bytes 2 and 4.
void EslBuilder::copyWords(Register destination, Register source, uint32_t count, ConstantProgramCopy cprog) {
    uint32_t cprogIndex = cprog.index;
    for (uint32_t word = 0; word < count; ++word) {
        encoder_.appendInstruction(Copy(destination.next(word), source.next(word)));
        cprogIndex += copyGprToCprog(source.next(word), cprog.mask >> (2 * word), cprogIndex);
    }
}

// Looks only at the two lowest mask bits and returns the number of bytes written, which is 0 if
// neither is set.
uint32_t EslBuilder::copyGprToCprog(Register gpr, uint32_t mask, uint32_t cprogIndex) {
    constexpr uint32_t kBothHalves = 0b11;
    const Register first{(cprogIndex + kConstantProgramOrigin) / 2, kConstantProgramFile, kSize16};
    // A single 32-bit copy needs a destination aligned to 4 bytes. Otherwise the halves are copied
    // one by one.
    if ((mask & kBothHalves) == kBothHalves && cprogIndex % 4 == 0) {
        encoder_.appendInstruction(Copy(first.resized(kSize32), gpr));
        return 4;
    }
    uint32_t halves = 0;
    for (uint32_t half = 0; half < 2; ++half) {
        if (mask >> half & 1) {
            encoder_.appendInstruction(Copy(first.next(halves++), gpr.resized(kSize16).next(half)));
        }
    }
    return 2 * halves;
}

}  // namespace ZQV
