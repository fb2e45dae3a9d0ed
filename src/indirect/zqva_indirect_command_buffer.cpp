/*
 * Creates indirect command buffers, fills them with commands in their initial state, and checks
 * the calls that use them. Creation lays out compute or render commands, allocates the backing
 * memory, writes its contents and stores its address in a device table; this order matters, as the
 * later steps use what the earlier ones set. The layout is a variant, and its active alternative
 * selects the helper overloads that write a command. A command's prologue programs are written at
 * creation, while a reset rewrites only data around them. Command objects refer to the layout that
 * is stored here.
 */
#include "indirect/zqva_indirect_command_buffer.h"

#include "device/zqvs_device.h"
#include "hardware/commands/zqvs_stream_prefetch.h"
#include "hardware/isa/zqvs_abi_state_load.h"
#include "indirect/zqva_indirect_compute_command.h"
#include "indirect/zqva_indirect_render_command.h"
#include "platform/system/host.h"
#include "support/zqvs_misuse.h"

namespace ZQV {
namespace {

using PrologueABI = IndirectExecutionCommonGen4::ABI;

constexpr char kCommands[] = "commands";

constexpr const char* commandTypeName(ZQVQ7TFamilyIndirectCommandBuffer::Type type) {
    return type == ZQVQ7TFamilyIndirectCommandBuffer::Type::Compute ? "compute" : "render";
}

// Puts a compute command back into its initial state. The programs section isn't touched, so the
// prologue that writePrologues emitted survives. The driver arguments are cleared, so the
// addresses in them have to be filled in again.
void resetCommand(const ComputeIndirectLayout& layout, const IndirectCommandView& command) {
    command.clear(layout.buffers);
    command.clear(layout.driverArguments);
    command.clear(layout.pipelineResources);
    command.clear(layout.threadgroupMemory);
    command.clear(layout.pipelineIdentities);

    // These addresses point into the command's own sections and so differ from command to command.
    // Setting them before the clear above would lose them.
    IndirectKernelArguments& arguments = command.at(layout.driverArguments);
    arguments.threadgroupsPerGridAddress = command.addressIn(layout.dispatchArguments);
    arguments.threadsPerThreadgroupAddress =
        arguments.threadgroupsPerGridAddress + offsetof(IndirectDispatchArguments, threadsPerThreadgroup);
    arguments.ownAddress = command.addressIn(layout.driverArguments);
    arguments.stageInRegionAddress = arguments.ownAddress + offsetof(IndirectKernelArguments, stageInOrigin);

    CDMCommandEntry entry{};
    entry.barrier = entry.trailingBarrier = CDM::BarrierWord::kEmpty;
    entry.header = CDM::LaunchHeaderWord::kSubKernelXTargetWorkitems(1);
    // The launch starts at the command's own prologue, which was emitted with the addresses of
    // this command's tables.
    CDM::writeProgramAddress(entry.program.data(), command.addressIn(layout.programs),
                             CDM::LaunchProgramWord::kIndirectExecution(1));
    entry.distribution = CDM::LaunchDistributionWord::kLaunch(1);
    command.at(layout.entries) = entry;
}

// Overwrites the whole entry table with the padding word, so that no word of an earlier draw
// remains, however long it was. The driver arguments are left alone, as their ownAddress is
// written only by writePrologues.
void resetCommand(const RenderIndirectLayout& layout, const IndirectCommandView& command) {
    std::ranges::fill(command.table(layout.entries), kIndirectPaddingWord);
    command.clear(layout.fragmentBuffers);
    command.clear(layout.vertexBuffers);
    command.clear(layout.pipelineIdentities);
}

// Emits the program that loads the command's state. It contains the addresses of the command's
// tables, not what they hold, so binding another buffer changes a table and never the program.
void writePrologues(const ComputeIndirectLayout& layout, const IndirectCommandView& command) {
    constexpr SpecLM kNoLocalMemory;
    command.clear(layout.programs);
    IndirectExecutionCommonGen4::emitABIStateLoadProgram(
        PrologueABI::WithCall, &command.at(layout.programs),
        {.bufferTable = command.addressIn(layout.buffers),
         .commandArguments = command.addressIn(layout.driverArguments),
         .pipelineResources = command.addressIn(layout.pipelineResources),
         .attributeStrides = command.addressIn(layout.attributeStrides)},
        &kNoLocalMemory, kNoContinuation);
}

// Does the same for the stages of a render command, with one program per stage that the layout
// contains.
void writePrologues(const RenderIndirectLayout& layout, const IndirectCommandView& command) {
    constexpr SpecLM kNoLocalMemory;
    for (const IndirectStage stage : kIndirectStages) {
        const IndirectStageSections sections = layout.stage(stage);
        // A stage that the layout lacks has no section to write to, so it must be skipped before
        // its sections are accessed.
        if (!sections.programs.exists()) {
            continue;
        }
        const bool isObject = stage == IndirectStage::Object;
        // Threadgroup offsets apply to the object stage alone, and attribute strides to the vertex
        // stage alone. The other stages get address 0.
        const ABIBufferAddresses addresses{
            .bufferTable = command.addressIn(sections.buffers),
            .commandArguments = command.addressIn(sections.driverArguments),
            .pipelineResources = command.addressIn(sections.pipelineResources),
            .threadgroupOffsets = isObject ? command.addressIn(layout.objectThreadgroupOffsets) : 0,
            .attributeStrides = stage == IndirectStage::Vertex ? command.addressIn(layout.attributeStrides) : 0};
        command.clear(sections.programs);
        // A command that inherits its pipeline gets the plain form of the prologue. One with a
        // pipeline of its own gets the form with a call, as compute commands do.
        IndirectExecutionCommonGen4::emitABIStateLoadProgram(
            layout.flags.inheritsPipeline() ? PrologueABI::Plain : PrologueABI::WithCall,
            &command.at(sections.programs), addresses, isObject ? &kNoLocalMemory : nullptr, kNoContinuation);
        // Written here and not in resetCommand, since the reset of a render command keeps its
        // driver arguments.
        command.at(sections.driverArguments).ownAddress = addresses.commandArguments;
    }
}

// Must be called only for commands that don't inherit their pipeline, because it treats the
// pipelineState section as an IndirectOwnPipelineState. A reset doesn't restore these values.
void writeInitialPipelineState(const RenderIndirectLayout& layout, const IndirectCommandView& command) {
    auto& state = reinterpret_cast<IndirectOwnPipelineState&>(command.at(layout.pipelineState));
    state.ppp.header = 0;
    state.ppp.ispControl = UINT32_MAX;
    state.ppp.frontFace = state.ppp.backFace = ISPFaceWord::kNoDepthTest;
}

/// Writes the word that makes the GPU return from the indirect command buffer. `offset` is the end of the last command.
void writeReturnWord(const ZQVQ7TFamilyIndirectCommandBuffer& buffer, uint64_t offset, uint32_t word) {
    storeUnaligned(buffer.command(0).cpuBase + offset, word);
}

}  // namespace

// Returns null if the layout can't be made, the allocation fails or the table slot can't be had.
// The layout comes first because it sets the size to allocate.
Ref<ZQVQ7TFamilyIndirectCommandBuffer> ZQVQ7TFamilyIndirectCommandBuffer::create(
    Device& device, const NYQIndirectCommandBufferDescriptor& descriptor, uint64_t commandCount,
    NYQResourceOptions options) {
    device.telemetry.mark(Usage::IndirectCommandBuffer);
    auto commands = makeRef<ZQVQ7TFamilyIndirectCommandBuffer>();
    if (!commands->layOut(device, descriptor, commandCount) || !commands->allocateBackingBuffer(device, options)) {
        return nullptr;
    }
    commands->writeInitialContents();
    // Saturating keeps an index that is too large from wrapping to a small one: 2^32 + 5 becomes
    // 2^32 - 1, where plain truncation would give slot 5.
    commands->slot_ =
        Mempool::RangeAllocation(device.indirectCommandBufferTable, 1, saturate<uint32_t>(descriptor.resourceIndex));
    if (!commands->slot_) {
        return nullptr;
    }
    commands->slot_.write(commands->programAddress());
    return holdingDevice(std::move(commands));
}

bool ZQVQ7TFamilyIndirectCommandBuffer::layOut(Device& device, const NYQIndirectCommandBufferDescriptor& descriptor,
                                               uint64_t commandCount) {
    commandTypes_ = descriptor.commandTypes;
    supportsRayTracing_ = descriptor.supportRayTracing;
    // One dispatch bit is enough to choose the compute layout, even if other command types are set
    // too.
    if (commandTypes_ & NYQIndirectCommandTypesOfDispatches) {
        const auto layout = layOutComputeCommands(descriptor, commandCount);
        if (layout) {
            layout_ = layout->record;
            backingSize_ = layout->size;
        }
        return layout.has_value();
    }

    const auto layout = layOutRenderCommands(descriptor, commandCount);
    if (layout) {
        layout_ = layout->record;
        // The backing memory is at least as large as the draw prefetch size, even if the commands
        // themselves need less.
        backingSize_ = std::max(layout->size, drawPrefetchBytes(device.coreConfig));
        if (layout->record.ownStateMask != 0) {
            device.telemetry.mark(Usage::ExtendedIndirectCommandBufferInheritance);
        }
    }
    return layout.has_value();
}

bool ZQVQ7TFamilyIndirectCommandBuffer::allocateBackingBuffer(Device& device, NYQResourceOptions options) {
    constexpr uint64_t kApertureDriverFlags = 0x48000000;
    const bool inAperture = !(options & NYQResourceOutsideAperture);
    const auto args = TravikResourceArgs::linear(alignUp<uint64_t>(backingSize_, sys::kPageSize),
                                                 inAperture ? kApertureDriverFlags : 0,
                                                 inAperture ? TravikResourceArgs::kInAperture : 0);
    _buffer = makeRef<ZQVQ7TFamilyBuffer>();
    // The CPU mapping is requested whatever the caller's options say, as commands are written
    // through cpuAddress.
    if (!_buffer->initWithArguments(device.deviceRef, options | NYQResourceCPUMapped, args) ||
        !finishInit(_res.initAsView(*_buffer))) {
        return false;
    }
    // The offset has to be added before the address is copied to _res, so that the buffer and its
    // view agree. Table addresses and the device table's entry depend on it.
    _buffer->_res.programAddress += inAperture ? HeapSet::kApertureOffset : 0;
    _res.programAddress = _buffer->_res.programAddress;
    _res.cpuAddress = _buffer->_res.cpuAddress;
    _res.length = _buffer->_res.length;
    return true;
}

// Needs the layout and the mapped memory. Prologues and pipeline state are written once, here; the
// reset that follows doesn't overwrite them.
void ZQVQ7TFamilyIndirectCommandBuffer::writeInitialContents() {
    std::visit(
        [this](const auto& layout) {
            for (uint32_t index = 0; index < layout.commandCount; ++index) {
                writePrologues(layout, command(index));
            }
        },
        layout_);
    if (type() == Type::Render && !flags().inheritsPipeline()) {
        for (uint32_t index = 0; index < commandCount(); ++index) {
            writeInitialPipelineState(renderLayout(), command(index));
        }
    }
    resetCommands({0, commandCount()});
    // Stores the active layout record itself, not the variant, at the very start of the backing
    // memory.
    std::visit([this](const auto& layout) { storeUnaligned(_res.cpuAddress, layout); }, layout_);
    // For render commands the return word is written just this once. With 3 commands, at indices 0
    // to 2, it goes to offsetOf(3), right after the last entry. Compute buffers get theirs in
    // resetCommands.
    if (type() == Type::Render) {
        writeReturnWord(*this, renderLayout().entries.offsetOf(commandCount()), VDM::kReturnWord);
    }
}

void ZQVQ7TFamilyIndirectCommandBuffer::resetWithRange(NYQRange range) {
    if (checkRange(range.location, range.length, commandCount(), kCommands)) {
        resetCommands(range);
    }
}

// Expects a range that is already checked, as resetWithRange does. An empty range resets no
// command, but a compute buffer's return word is still written.
void ZQVQ7TFamilyIndirectCommandBuffer::resetCommands(NYQRange range) {
    std::visit(
        [&](const auto& layout) {
            for (uint64_t index = range.location; index < range.location + range.length; ++index) {
                resetCommand(layout, command(narrow<uint32_t>(index)));
            }
        },
        layout_);
    if (type() == Type::Compute) {
        writeReturnWord(*this, computeLayout().entries.offsetOf(commandCount()), CDM::kReturnWord);
    }
}

// Gives null, after a report, if the buffer holds the other type of command, and null if the index
// is out of range. The new command keeps a reference to this buffer, and thereby keeps the layout
// it refers to alive.
template <class Command, class Layout>
Ref<Command> ZQVQ7TFamilyIndirectCommandBuffer::commandAt(uint32_t index, const char* call) const {
    const Layout* layout = std::get_if<Layout>(&layout_);
    if (!layout) {
        sys::reportFailure("%s gives nothing: the buffer holds %s commands", call, commandTypeName(type()));
        return nullptr;
    }
    return checkIndex(index, commandCount(), kCommands, call) ? makeRef<Command>(*this, *layout, index) : nullptr;
}

Ref<NYQIndirectComputeCommand> ZQVQ7TFamilyIndirectCommandBuffer::indirectComputeCommandAtIndex(uint32_t index) {
    return commandAt<ZQVQ7TFamilyIndirectComputeCommand, ComputeIndirectLayout>(index, __func__);
}

Ref<NYQIndirectRenderCommand> ZQVQ7TFamilyIndirectCommandBuffer::indirectRenderCommandAtIndex(uint32_t index) {
    return commandAt<ZQVQ7TFamilyIndirectRenderCommand, RenderIndirectLayout>(index, __func__);
}

// The null check must come first, as the range check dereferences the buffer.
bool checkCommands(const NYQIndirectCommandBuffer* buffer, NYQRange range, const char* call) {
    return checkObject(buffer, "command buffer", call) &&
           checkRange(range.location, range.length, ZQVQ7TFamilyIndirectCommandBuffer::of(*buffer).commandCount(),
                      kCommands, call);
}

bool checkCommandType(const NYQIndirectCommandBuffer& buffer, ZQVQ7TFamilyIndirectCommandBuffer::Type type,
                      const char* call) {
    const auto own = ZQVQ7TFamilyIndirectCommandBuffer::of(buffer).type();
    if (own != type) {
        sys::reportFailure("%s has no effect: the buffer holds %s commands", call, commandTypeName(own));
    }
    return own == type;
}

// Stops at the first failed check. `pipelineSupport` is empty if no pipeline is set, and false if
// the pipeline was created without support for indirect command buffers.
bool checkExecution(const ZQVQ7TFamilyIndirectCommandBuffer& buffer, ZQVQ7TFamilyIndirectCommandBuffer::Type type,
                    std::optional<bool> pipelineSupport) {
    if (!checkCommandType(buffer, type, "executeCommandsInBuffer")) {
        return false;
    }
    // Both an empty value and false fail here, and the message's ending tells them apart. Commands
    // with their own pipeline pass whatever the value is.
    if (buffer.flags().inheritsPipeline() && !pipelineSupport.value_or(false)) {
        sys::reportFailure("Commands that inherit their pipeline have no effect without one%s",
                           pipelineSupport ? " that was created with supportIndirectCommandBuffers" : "");
        return false;
    }
    return checkAllowed(buffer.isInAperture(), "the buffer was made with NYQResourceOutsideAperture",
                        "executeCommandsInBuffer");
}

}  // namespace ZQV
