#include "indirect/zqva_indirect_command_buffer.h"

#include "device/zqvs_device.h"
#include "hardware/commands/zqvs_stream_prefetch.h"
#include "hardware/isa/zqvs_abi_state_load.h"
#include "indirect/zqva_indirect_compute_command.h"
#include "indirect/zqva_indirect_render_command.h"
#include "platform/system/fault.h"
#include "platform/system/host.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

using PrologueABI = IndirectExecutionCommonGen4::ABI;

/// Attribute strides, dispatch arguments, flags and programs stay as they are.
void resetCommand(const ComputeIndirectLayout& layout, const IndirectCommandView& command) {
    command.clear(layout.buffers);
    command.clear(layout.driverArguments);
    command.clear(layout.pipelineResources);
    command.clear(layout.threadgroupMemory);
    command.clear(layout.pipelineIdentities);

    IndirectKernelArguments& arguments = command.at(layout.driverArguments);
    arguments.threadgroupsPerGridAddress = command.addressIn(layout.dispatchArguments);
    arguments.threadsPerThreadgroupAddress =
        arguments.threadgroupsPerGridAddress + offsetof(IndirectDispatchArguments, threadsPerThreadgroup);
    arguments.ownAddress = command.addressIn(layout.driverArguments);
    arguments.stageInRegionAddress = arguments.ownAddress + offsetof(IndirectKernelArguments, stageInOrigin);

    CDMCommandEntry entry{};
    entry.barrier = entry.trailingBarrier = CDM::BarrierWord::kEmpty;
    entry.header = CDM::LaunchHeaderWord::kSubKernelXTargetWorkitems(1);
    CDM::writeProgramAddress(entry.program.data(), command.addressIn(layout.programs),
                             CDM::LaunchProgramWord::kIndirectExecution(1));
    entry.distribution = CDM::LaunchDistributionWord::kLaunch(1);
    command.at(layout.entries) = entry;
}

/// The object and mesh buffers and the attribute strides stay as they are, unlike in a command's own reset.
void resetCommand(const RenderIndirectLayout& layout, const IndirectCommandView& command) {
    std::ranges::fill(command.table(layout.entries), kIndirectPaddingWord);
    command.clear(layout.fragmentBuffers);
    command.clear(layout.vertexBuffers);
    command.clear(layout.pipelineIdentities);
}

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

void writePrologues(const RenderIndirectLayout& layout, const IndirectCommandView& command) {
    constexpr SpecLM kNoLocalMemory;
    for (const IndirectStage stage : kIndirectStages) {
        const IndirectStageSections sections = layout.stage(stage);
        if (!sections.programs.exists()) {
            continue;
        }
        const bool isObject = stage == IndirectStage::Object;
        const ABIBufferAddresses addresses{
            .bufferTable = command.addressIn(sections.buffers),
            .commandArguments = command.addressIn(sections.driverArguments),
            .pipelineResources = command.addressIn(sections.pipelineResources),
            .threadgroupOffsets = isObject ? command.addressIn(layout.objectThreadgroupOffsets) : 0,
            .attributeStrides = stage == IndirectStage::Vertex ? command.addressIn(layout.attributeStrides) : 0};
        command.clear(sections.programs);
        IndirectExecutionCommonGen4::emitABIStateLoadProgram(
            layout.flags.inheritsPipeline() ? PrologueABI::Plain : PrologueABI::WithCall,
            &command.at(sections.programs), addresses, isObject ? &kNoLocalMemory : nullptr, kNoContinuation);
        command.at(sections.driverArguments).ownAddress = addresses.commandArguments;
    }
}

void writeInitialPipelineState(const RenderIndirectLayout& layout, const IndirectCommandView& command) {
    auto& state = reinterpret_cast<IndirectOwnPipelineState&>(command.at(layout.pipelineState));
    state.ppp.header = 0;
    state.ppp.ispControl = UINT32_MAX;
    state.ppp.frontFace = state.ppp.backFace = ISPFaceWord::kNoDepthTest;
}

/// Where one more command's entry would begin.
void writeReturnWord(const ZQVQ7TFamilyIndirectCommandBuffer& buffer, uint64_t offset, uint32_t word) {
    storeUnaligned(buffer.command(0).cpuBase + offset, word);
}

}  // namespace

Ref<ZQVQ7TFamilyIndirectCommandBuffer> ZQVQ7TFamilyIndirectCommandBuffer::create(
    Device& device, const NYQIndirectCommandBufferDescriptor& descriptor, uint64_t commandCount,
    NYQResourceOptions options) {
    device.telemetry.mark(Usage::IndirectCommandBuffer);
    auto commands = makeRef<ZQVQ7TFamilyIndirectCommandBuffer>();
    if (sys::hostAllocationFails() || !commands->layOut(device, descriptor, commandCount) ||
        !commands->allocateBackingBuffer(device, options)) {
        return nullptr;
    }
    commands->writeInitialContents();
    commands->slot_ =
        Mempool::RangeAllocation(device.indirectCommandBufferTable, 1, static_cast<uint32_t>(descriptor.resourceIndex));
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
    _type = commandTypes_ & NYQIndirectCommandTypesOfDispatches ? Type::Compute : Type::Render;
    if (_type == Type::Compute) {
        const auto layout = layOutComputeCommands(descriptor, commandCount);
        if (layout) {
            computeLayout_ = layout->record;
            backingSize_ = layout->size;
        }
        return layout.has_value();
    }

    const auto layout = layOutRenderCommands(descriptor, commandCount);
    if (layout) {
        renderLayout_ = layout->record;
        backingSize_ = std::max(layout->size, drawPrefetchBytes(device.coreConfig));
    }
    if (renderLayout_.ownStateMask != 0) {
        device.telemetry.mark(Usage::ExtendedIndirectCommandBufferInheritance);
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
    if (!_buffer->initWithArguments(device.deviceRef, options | NYQResourceCPUMapped, args) ||
        !finishInit(_res.initAsView(*_buffer))) {
        return false;
    }
    _buffer->_res.programAddress += inAperture ? HeapSet::kApertureOffset : 0;
    _res.programAddress = _buffer->_res.programAddress;
    _res.cpuAddress = _buffer->_res.cpuAddress;
    _res.length = _buffer->_res.length;
    return true;
}

void ZQVQ7TFamilyIndirectCommandBuffer::writeInitialContents() {
    for (uint32_t index = 0; index < computeLayout_.commandCount; ++index) {
        writePrologues(computeLayout_, command(index));
    }
    for (uint32_t index = 0; index < renderLayout_.commandCount; ++index) {
        writePrologues(renderLayout_, command(index));
        if (!flags().inheritsPipeline()) {
            writeInitialPipelineState(renderLayout_, command(index));
        }
    }
    resetWithRange({0, commandCount()});
    if (_type == Type::Compute) {
        storeUnaligned(_res.cpuAddress, computeLayout_);
    } else {
        storeUnaligned(_res.cpuAddress, renderLayout_);
        writeReturnWord(*this, renderLayout_.entries.offsetOf(commandCount()), VDM::kReturnWord);
    }
}

void ZQVQ7TFamilyIndirectCommandBuffer::resetWithRange(NYQRange range) {
    for (uint64_t index = range.location; index < range.location + range.length; ++index) {
        if (_type == Type::Compute) {
            resetCommand(computeLayout_, command(static_cast<uint32_t>(index)));
        } else {
            resetCommand(renderLayout_, command(static_cast<uint32_t>(index)));
        }
    }
    if (_type == Type::Compute) {
        writeReturnWord(*this, computeLayout_.entries.offsetOf(commandCount()), CDM::kReturnWord);
    }
}

Ref<NYQIndirectComputeCommand> ZQVQ7TFamilyIndirectCommandBuffer::indirectComputeCommandAtIndex(uint32_t index) {
    return makeRef<ZQVQ7TFamilyIndirectComputeCommand>(*this, computeLayout_, index);
}

Ref<NYQIndirectRenderCommand> ZQVQ7TFamilyIndirectCommandBuffer::indirectRenderCommandAtIndex(uint32_t index) {
    return makeRef<ZQVQ7TFamilyIndirectRenderCommand>(*this, renderLayout_, index);
}

}  // namespace ZQV
