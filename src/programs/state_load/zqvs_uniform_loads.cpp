/*
 * Works out where a program's uniform registers get their values, and later emits the instructions
 * that load them. A planner walks the load records of the compiler's reply, splits table lookups
 * into runs that are consecutive in memory, and returns the loads sorted by destination. One
 * planner serves ordinary commands, the other indirect command buffers: they share the walk but
 * differ in how they reach an argument. UniformLoads keeps the sorted list, along with the
 * register halves that the constant calculation reads. The data addresses only come in with
 * emit(), so one plan can be emitted again for data in another place.
 */
#include "programs/state_load/zqvs_uniform_loads.h"

#include "compiler/reply/zqvs_program_binding_lists.h"
#include "hardware/zqvs_reply_metadata.h"
#include "programs/arguments/zqvs_binding_layout.h"
#include "programs/state_load/zqvs_state_load_builder.h"
#include "support/zqvs_diagnostics.h"

#include <algorithm>

namespace ZQV {
namespace {

using Load = ProgramBindingsAndDMAList::DMA;
using enum UniformSource;

/// Uniform registers are written in whole groups of this size.
constexpr uint32_t kRegisterGroup = 4;

// An indirect command passes the address of each table of arguments in one of these general registers.
constexpr uint32_t kCommandArguments = 2;
constexpr uint32_t kInheritedArguments = 4;
constexpr uint32_t kCommandBuffers = 6;
constexpr uint32_t kPipelineArguments = 8;
constexpr uint32_t kThreadgroupOffsets = 12;
constexpr uint32_t kAttributeStrides = 14;

constexpr uint32_t indexOf(uint32_t remapWord) {
    return BindingWord::kIndex.get(remapWord);
}

/// If the binding is in an argument buffer, returns a value that isn't named in RemapClass. So a `switch` needs a
/// default case.
constexpr RemapClass classOf(uint32_t remapWord) {
    return static_cast<RemapClass>(remapWord >> BindingWord::kClass.shift);
}

// GlobalBindings shares the register of CommandBuffers. An empty result means that no register
// leads to the value, which makes the whole plan fail.
std::optional<uint32_t> abiBufferOf(RemapClass remapClass) {
    switch (remapClass) {
        case RemapClass::CommandBuffers:
        case RemapClass::GlobalBindings: return kCommandBuffers;
        case RemapClass::PerCommand: return kCommandArguments;
        case RemapClass::PerPipeline: return kPipelineArguments;
        case RemapClass::Inherited: return kInheritedArguments;
        case RemapClass::ThreadgroupOffsets: return kThreadgroupOffsets;
        case RemapClass::AttributeStrides: return kAttributeStrides;
        default: return std::nullopt;
    }
}

/// Decides from where each uniform register of a program is loaded. Derived classes know where the arguments are.
class LoadPlanner {
public:
    LoadPlanner(const ProgramRow& row, const ZQKDeserializedReply& reply, const ProgramBindingRemap& remap)
        : row_(row), reply_(reply), remap_(remap) {}
    virtual ~LoadPlanner() = default;

    /// Empty if the program needs a value that an indirect command can't load.
    std::optional<std::vector<UniformData>> plan() {
        const ProgramBindingsAndDMAList lists(reply_, row_.type == ProgramVariantType::DeferredAttributes);
        for (const Load& load : lists.dmaList) {
            planRecord(load);
        }
        if (outOfReach_) {
            return std::nullopt;
        }
        // emitPass() goes through the register halves only once and tracks the gaps between loads,
        // so it relies on ascending destinations. The list is moved out afterwards, so a planner
        // can plan only once.
        std::ranges::stable_sort(loads_, {}, &UniformData::destination);
        return std::move(loads_);
    }

protected:
    // The two handlers get the first remap word of a run. `count` is in registers, not table
    // entries, so a run of three buffer addresses has a count of 6.
    virtual void loadDriverConstants(uint32_t remapWord, uint32_t destination, uint32_t count) = 0;
    virtual void loadBufferAddresses(uint32_t remapWord, uint32_t destination, uint32_t count) = 0;
    // Leaves `destination` and `count` unset, as add() fills them in.
    virtual UniformData bufferData(uint32_t bindPoint, uint32_t byteOffset) const = 0;

    void add(UniformData load, uint32_t destination, uint32_t count) {
        load.destination = destination;
        load.count = count;
        loads_.push_back(load);
    }

    // The planner only refers to its inputs, so they must outlive it. Both callers plan with a
    // temporary within one expression.
    const ProgramRow& row_;
    const ZQKDeserializedReply& reply_;
    const ProgramBindingRemap& remap_;
    bool outOfReach_ = false;

private:
    using RunHandler = void (LoadPlanner::*)(uint32_t, uint32_t, uint32_t);

    void planRecord(const Load& load) {
        // Records count their offset in 4-byte words, while UniformData counts bytes.
        const uint32_t bytes = 4 * load.offset;
        const auto whole = [&](const UniformData& data) { add(data, load.destination, load.count); };
        switch (static_cast<LoadKind>(load.kind)) {
            case LoadKind::DriverConstants:
                return forEachRun(load, remap_.driverConstantWords, 1, &LoadPlanner::loadDriverConstants);
            case LoadKind::BufferAddresses:
                return forEachRun(load, remap_.bufferWords, 2, &LoadPlanner::loadBufferAddresses);
            case LoadKind::BufferData: return whole(bufferData(load.buffer, bytes));
            case LoadKind::Constants: return whole({.source = Data, .offset = bytes});
            case LoadKind::ConstantSamplerWords:
                return whole({.source = Data, .offset = bytes, .region = DataRegion::SamplerWords});
            case LoadKind::ConstantsAddress: return whole({.source = DataAddress, .addressTag = constantsAddressTag()});
        }
    }

    /// Calls `handle` for each run of registers whose values, according to `words`, are consecutive in memory.
    void forEachRun(const Load& load, std::span<const uint32_t> words, uint32_t registersPerEntry, RunHandler handle) {
        constexpr uint32_t kAnywhere = ~0u;
        // The offset and count of the record are in registers. With two registers per entry,
        // offset 4 and count 6 cover entries 2 to 4, so endEntry is 5. Entries past the end of the
        // table get no load.
        const size_t endEntry = std::min<size_t>((load.offset + load.count) / registersPerEntry, words.size());
        for (uint32_t done = 0; done < load.count;) {
            const size_t first = (load.offset + done) / registersPerEntry;
            if (first >= words.size()) {
                return;
            }
            uint32_t length = 1;
            // To continue a run, an entry needs the class of the first word and an index that is
            // higher by its distance from it. Suppose entries 2, 3 and 4 have one class and the
            // indices 7, 8 and 3. Then entries 2 and 3 form a run of four registers, and entry 4
            // gets a run of its own.
            const auto next = [&] {  // What words[first + length] must be to continue the run.
                return BindingWord::kIndex.with(
                    words[first], BindingWord::kIndex.low(BindingWord::kIndex.get(words[first]) + length));
            };
            // An entry of kAnywhere fits any run, since its value doesn't matter. Joining it
            // avoids splitting one load into two. The bounds check must come first, as it protects
            // the accesses to `words`.
            while (first + length < endEntry &&
                   (words[first + length] == kAnywhere || words[first + length] == next())) {
                ++length;
            }
            (this->*handle)(words[first], load.destination + done, length * registersPerEntry);
            done += length * registersPerEntry;
        }
    }

    // Both tags leave the low 40 bits clear, because emitChunk() puts the address there. 0 means
    // that the address is loaded unchanged.
    uint64_t constantsAddressTag() const {
        const metadata::LinkerInfo& linker = reply_.linkerInfo();
        if (!linker.tags_constants_address()) {
            return 0;
        }
        return linker.tags_constants_address_high() ? 0x9000FF0000000000 : 0xFF0000000000;
    }

    std::vector<UniformData> loads_;
};

// Finds arguments in the gather buffer, in constant space, or through the argument table entries
// that the program's row assigns. It doesn't set outOfReach_, so its plan always has a value.
class DirectPlanner final : public LoadPlanner {
public:
    using LoadPlanner::LoadPlanner;

private:
    void loadDriverConstants(uint32_t remapWord, uint32_t destination, uint32_t count) override {
        add({GatherBuffer, places_.driverConstantsOffset() + 4 * indexOf(remapWord)}, destination, count);
    }

    void loadBufferAddresses(uint32_t remapWord, uint32_t destination, uint32_t count) override {
        const uint32_t offset = 8 * indexOf(remapWord);
        switch (classOf(remapWord)) {
            case RemapClass::Gathered: {
                // A load can begin at table entries without a buffer, whose values the program ignores. Leave out the
                // registers for entries before `buffers.first`, as the argument block doesn't have these entries.
                const uint32_t entry = std::max(remapWord, places_.buffers.first);
                // Each entry takes two registers. If the run starts at entry 3 with 8 registers
                // and the first buffer is entry 5, leftOut is 4: entries 5 and 6 go to the last
                // four registers. A run that lies wholly before the first buffer adds no load.
                const uint32_t leftOut = 2 * (entry - remapWord);
                if (leftOut < count) {
                    add({GatherBuffer, 8 * places_.ofBuffer(entry)}, destination + leftOut, count - leftOut);
                }
                return;
            }
            case RemapClass::ConstantSpace: return add({ConstantSpace, offset}, destination, count);
            default:
                // For a binding in an argument buffer, the class field holds the buffer's bind
                // point and the index counts 8-byte addresses within it.
                return add({UserBuffer, offset, bindPointWord(BindingWord::kClass.get(remapWord))}, destination, count);
        }
    }

    UniformData bufferData(uint32_t bindPoint, uint32_t byteOffset) const override {
        // An ordinary program reaches the buffer directly through its argument table. With an
        // intersection remap there is one more step: the buffer's address is itself read from
        // memory, either from a slot in constant space or from the table bound at
        // kIntersectionBuffers, where bind point 3 has its pointer at byte 24.
        if (!remap_.intersection) {
            return {UserBuffer, byteOffset, bindPointWord(bindPoint)};
        }
        if (const auto slot = IntersectionArgumentTable::remapIntersectionBindPointToScs(bindPoint)) {
            return {.source = IndirectConstantSpace, .offset = byteOffset, .pointerOffset = 8 * *slot};
        }
        return {IndirectUserBuffer, byteOffset, bindPointWord(kIntersectionBuffers), 8 * (bindPoint & 0xFF)};
    }

    uint32_t bindPointWord(uint32_t bindPoint) const { return row_.bufferEntry(bindPoint & 0xFF); }

    // Initialised from the base's remap_, which is already set because bases are constructed
    // before members.
    const BindingEntries places_{remap_};
};

// Reaches arguments through the tables whose addresses are in general registers.
class ExecuteIndirectPlanner final : public LoadPlanner {
public:
    using LoadPlanner::LoadPlanner;

private:
    void loadDriverConstants(uint32_t remapWord, uint32_t destination, uint32_t count) override {
        // Constants get no load here, and they don't make the plan fail.
        if (classOf(remapWord) != RemapClass::Constant) {
            loadFromABIBuffer(remapWord, 4, destination, count);
        }
    }

    void loadBufferAddresses(uint32_t remapWord, uint32_t destination, uint32_t count) override {
        // This test must come before the comparisons of classes, since the class field of such a
        // word is a bind point and not a RemapClass.
        if (BindingWord::isInArgumentBuffer(remapWord)) {
            add(bufferData(BindingWord::kClass.get(remapWord), 8 * indexOf(remapWord)), destination, count);
        } else if (classOf(remapWord) == RemapClass::Gathered) {
            // The address of the sampler table in the program's own data takes the place of a
            // gathered one. It fills two registers.
            add({.source = DataAddress, .region = DataRegion::SamplerTable}, destination, 2);
        } else if (classOf(remapWord) == RemapClass::GlobalBindings) {
            // The program wants the address of the table itself, so the register's value is loaded
            // and not the memory behind it.
            add({.source = ABIBufferBase, .buffer = kCommandBuffers}, destination, count);
        } else {
            loadFromABIBuffer(remapWord, 8, destination, count);
        }
    }

    void loadFromABIBuffer(uint32_t remapWord, uint32_t entryBytes, uint32_t destination, uint32_t count) {
        const std::optional<uint32_t> buffer = abiBufferOf(classOf(remapWord));
        // Planning goes on after a failure, and plan() discards the result at the end. For a value
        // that is in reach, a PerPipeline word with index 3 and 8-byte entries reads byte 24 of
        // the table whose address is in register 8.
        outOfReach_ |= !buffer;
        if (buffer) {
            add({ABIBuffer, entryBytes * indexOf(remapWord), *buffer}, destination, count);
        }
    }

    UniformData bufferData(uint32_t bindPoint, uint32_t byteOffset) const override {
        // Bind points below this limit index the command's buffer table directly, so bind point 3
        // has its pointer at byte 24. The others are first mapped to a table and a slot in it.
        if (bindPoint < kFirstDriverBindPoint) {
            return {IndirectABIBuffer, byteOffset, kCommandBuffers, 8 * bindPoint};
        }
        // Indexed by ZQVBindPointUpdateFrequency.
        constexpr uint32_t kBuffers[] = {kCommandArguments, kPipelineArguments, kInheritedArguments, kCommandBuffers};
        const BindPointSlot place = ArgumentTable::remapBindPoint(bindPoint, row_.remapType());
        return {IndirectABIBuffer, byteOffset, kBuffers[toUnderlying(place.frequency)], 8 * place.slot};
    }
};

/// Emits the part of `load` that fills `count` registers, beginning `first` registers after `load.destination`.
void emitChunk(EslBuilder& builder, const DataAddresses& addresses, const UniformData& load, uint32_t first,
               uint32_t count, ConstantProgramCopy copy) {
    constexpr uint64_t kUntaggedBits = lowBits(40);
    const uint32_t destination = load.destination + first;
    // Only the offset of the values moves with the chunk. A chunk that begins 4 registers in reads
    // 16 bytes further on, but an indirect load still goes through the same pointer.
    const uint32_t offset = load.offset + 4 * first;
    const GpuAddress region = addresses[toUnderlying(load.region)];
    switch (load.source) {
        case Data: return builder.loadAbsolute(destination, count, region + offset, copy);
        case DataAddress:
            // The tag replaces the upper bits before the offset is added. The tag 0xFF0000000000
            // and the region 0x1234500000 give 0xFF1234500000.
            return builder.loadImmediate(
                destination, count, (load.addressTag ? load.addressTag | (region & kUntaggedBits) : region) + offset);
        case GatherBuffer: return builder.loadFromGatherBuffer(destination, count, narrow<uint16_t>(offset), copy);
        case UserBuffer: return builder.loadFromUserBuffer(destination, count, offset, load.buffer, copy);
        case IndirectUserBuffer:
            return builder.loadFromIndirectUserBuffer(destination, count, load.pointerOffset, offset, load.buffer,
                                                      copy);
        case ConstantSpace: return builder.loadFromSCS(destination, count, narrow<uint16_t>(offset), copy);
        case IndirectConstantSpace:
            return builder.loadFromIndirectSCS(destination, count, narrow<uint16_t>(load.pointerOffset), offset, copy);
        case ABIBuffer: return builder.loadFromABIBuffer(destination, count, offset, load.buffer, copy);
        case IndirectABIBuffer:
            return builder.loadFromIndirectBuffer(destination, count, load.pointerOffset, offset, load.buffer, copy);
        case ABIBufferBase: return builder.loadABIBufferBase(destination, load.buffer);
    }
}

/// Fills unused registers from `from` up to `to` if their group of four is partly used, as groups are written whole.
void fillGap(EslBuilder& builder, uint32_t from, uint32_t to) {
    for (uint32_t target = from; target < to; ++target) {
        // From 5 up to 14 this fills 5 to 7 and 12 to 13. The group 8 to 11 is wholly unused, so
        // it is left alone. If `from` is not less than `to`, there is no gap and nothing is
        // filled.
        if (target < alignUp(from, kRegisterGroup) || target >= alignDown(to, kRegisterGroup)) {
            builder.fillRegister(target);
        }
    }
}

}  // namespace

UniformLoads::UniformLoads(std::vector<UniformData> loads, const ZQKDeserializedReply& reply, ConstantMapping mapping)
    : loads_(std::move(loads)), mapping_(mapping) {
    // Without a constant calculation, halves_ stays empty and no load copies anything to the
    // constant program.
    if (const auto& calculations = metadata::items(reply.programInfo().constant_calculations()); calculations.size()) {
        const auto& halves = metadata::items(calculations[0]->register_halves());
        halves_.assign(halves.begin(), halves.end());
    }
}

UniformLoads UniformLoads::direct(const ProgramRow& row, const ZQKDeserializedReply& reply,
                                  const ProgramBindingRemap& remap) {
    // value() can't fail, because the direct planner has no case that puts a value out of reach.
    return {DirectPlanner(row, reply, remap).plan().value(), reply, ConstantMapping::Direct};
}

std::optional<UniformLoads> UniformLoads::executeIndirect(const ProgramRow& row, const ZQKDeserializedReply& reply,
                                                          const ProgramBindingRemap& remap) {
    std::optional<std::vector<UniformData>> loads = ExecuteIndirectPlanner(row, reply, remap).plan();
    if (!loads) {
        printNotice("ZQV: second-level indirections not handled in EI uniform ABI\n");
        return std::nullopt;
    }
    return UniformLoads(std::move(*loads), reply, ConstantMapping::ExecuteIndirect);
}

void UniformLoads::emit(EslBuilder& builder, const DataAddresses& addresses) const {
    if (mapping_ == ConstantMapping::Direct) {
        // The immediates are written while the memory loads are in flight.
        emitPass(builder, addresses, Pass::MemoryLoads);
        builder.finishRound(false);
        emitPass(builder, addresses, Pass::Immediates);
    } else {
        emitPass(builder, addresses, Pass::All);
    }
    builder.drain();
}

// Walks the whole list in every pass, including loads that the pass doesn't emit. Both passes of a
// direct program therefore compute the same copy index for a load.
void UniformLoads::emitPass(EslBuilder& builder, const DataAddresses& addresses, Pass pass) const {
    auto half = halves_.begin();
    uint32_t copiedBytes = 0;
    uint32_t nextRegister = 0;
    for (const UniformData& load : loads_) {
        if (pass == Pass::Immediates) {
            // Done in the immediates pass only, so that a gap isn't filled twice. Pass::All fills
            // no gaps.
            fillGap(builder, nextRegister, load.destination);
        }
        const bool emits = pass == Pass::All || (pass == Pass::Immediates) == (load.source == DataAddress);
        for (uint32_t first = 0; first < load.count; first += EslBuilder::kMaxLoadWords) {
            const uint32_t count = std::min(load.count - first, EslBuilder::kMaxLoadWords);
            const uint32_t firstHalf = 2 * (load.destination + first);
            ConstantProgramCopy copy{.index = narrow<uint16_t>(copiedBytes)};
            // Sets a mask bit for each half that lies in this chunk. For registers 8 to 11,
            // firstHalf is 16, so halves 17 and 20 set bits 1 and 4, a mask of 0x12. Halves in
            // registers that no load fills are passed over. The cast keeps 8 bits, so a chunk must
            // not exceed 4 registers.
            for (; half != halves_.end() && *half < firstHalf + 2 * count; ++half) {
                if (*half >= firstHalf) {
                    copy.mask |= static_cast<uint8_t>(bit(*half - firstHalf));
                }
            }
            if (emits) {
                emitChunk(builder, addresses, load, first, count, copy);
            }
            // A copied half takes two bytes, and the next chunk's copies follow directly. After a
            // mask of 0x12 the index is 4 higher.
            copiedBytes += 2 * static_cast<uint32_t>(std::popcount(copy.mask));
        }
        // The maximum matters when loads overlap: after registers 0 to 7, a load of 2 to 3 must
        // not move the mark back, or registers already loaded would be filled as a gap.
        nextRegister = std::max(nextRegister, load.destination + load.count);
    }
    if (pass == Pass::Immediates) {
        // Completes the last group. If the loads end before register 14, registers 14 and 15 are
        // filled.
        fillGap(builder, nextRegister, alignUp(nextRegister, kRegisterGroup));
    }
}

}  // namespace ZQV
