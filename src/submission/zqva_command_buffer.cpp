/*
 * Carries a command buffer from its creation to its commit, and parks encoders so that the next
 * one of the same kind may go on in their pass. Parked encoders are really ended by commitEncoder,
 * which runs at the commit and before commands that must follow their work. Kernel commands
 * collect in the storage, while resource group use and progress markers collect in _impl. The
 * commit flushes the encoders, prepares the debug buffer for the final number of segments and
 * hands over to the base class. Encoder status is later decoded from that buffer and the markers.
 */
#include "submission/zqva_command_buffer.h"

#include "device/zqvs_process_settings.h"
#include "platform/system/fork.h"
#include "submission/zqva_sideband_buffer.h"
#include "submission/zqva_submission_objects.h"
#include "submission/zqvs_encoder_status.h"
#include "submission/zqvs_pass_continuation.h"
#include "support/zqvs_diagnostics.h"
#include "support/zqvs_misuse.h"

#include <nyxel/resource_group.h>

namespace ZQV {
namespace {

// The general switch turns off both kinds. It must stay the first member, since the initializers
// of the other two read it.
struct CoalescingPreferences {
    bool any = ZQVQ7TFamilyCommandBuffer::isEncoderCoalescingDisabled();
    bool computeDisabled = any || ZQVQ7TFamilyCommandBuffer::isComputeEncoderCoalescingDisabled();
    bool blitDisabled = any || ZQVQ7TFamilyCommandBuffer::isBlitEncoderCoalescingDisabled();
};

// Returns null if the caller must create a new encoder. The slot must not be empty, which both
// callers check. All tests come before continueWith, so a refusal leaves the parked encoder's
// sampling unchanged. On success the encoder is handed out but also stays in its slot.
Ref<NYQCommandEncoder> tryContinuing(const Parked<CoalescingEncoder>& parked,
                                     const EncoderCounterSamplingContext& nextSamples, bool nextIsSkipped) {
    if (!parked->canBeContinued() || !parked->counterSampling().canBeContinuedBy(nextSamples) ||
        parked.object()->skipRender() != nextIsSkipped) {
        return nullptr;
    }
    parked->counterSampling().continueWith(nextSamples);
    return parked.object();
}

/// The group's number in the kernel. Keeps the group alive until completion, so that no new group gets its number.
uint16_t numberOf(const NYQResourceGroup& group, TravikNyxelCommandBufferStorage& storage) {
    NYQResourceListAddResource(storage.retainedResourceList(), &group);
    return group.groupIndex();
}

}  // namespace

bool ZQVQ7TFamilyCommandBuffer::initWithQueue(ZQVQ7TFamilyCommandQueue& queue, bool retainedReferences) {
    if (!TravikNyxelCommandBuffer::initWithQueue(queue, retainedReferences)) {
        return false;
    }
    if (!createImpl(queue.core(), this, queue.currentPriority())) {
        // The base class is already set up, so its commit closes the command buffer. The call
        // names the base class because this class's commit needs the _impl that could not be
        // created.
        TravikNyxelCommandBuffer::commit();
        return false;
    }
    useDeviceResidencySet();
    // Paired with the completion call in the destructor. Nothing can fail between the creation of
    // _impl and this line, so the destructor can take _impl as the sign that a start was reported.
    core().decay.alertCommandBufferActivityStart();
    return true;
}

void ZQVQ7TFamilyCommandBuffer::configure(const NYQCommandBufferDescriptor& descriptor) {
    setErrorOptions(descriptor.errorOptions);
    deadlineProfile_ = descriptor.deadlineProfile;
    if (deadlineProfile_) {
        // _impl must exist, so initWithQueue has to succeed first. The cast is unchecked: the
        // profile must be of this driver's class.
        _impl->deadlineProfileID = static_cast<const ZQVQ7TFamilyDeadlineProfile&>(*deadlineProfile_).identifier();
    }
    _captureProgramAddressTable = descriptor.captureProgramAddressTable;
    _cloneIntersectionFunctionTablesPerDispatch = descriptor.cloneIntersectionFunctionTablesPerDispatch;
    configWithCommandBufferDescriptor(descriptor);
}

NYQCommandBufferDescriptor ZQVQ7TFamilyCommandBuffer::descriptor() const {
    NYQCommandBufferDescriptor descriptor = TravikNyxelCommandBuffer::descriptor();
    descriptor.captureProgramAddressTable = _captureProgramAddressTable;
    descriptor.cloneIntersectionFunctionTablesPerDispatch = _cloneIntersectionFunctionTablesPerDispatch;
    return descriptor;
}

ZQVQ7TFamilyCommandBuffer::~ZQVQ7TFamilyCommandBuffer() {
    // Initialization failed or never ran, so there is no activity to complete.
    if (!_impl) {
        return;
    }
    // After a commit the slots are already empty. Without one, parked compute and blit encoders
    // are dropped without deferredEndEncoding, while a render encoder is still ended. All of them
    // go before _impl does.
    previousCompute_ = previousBlit_ = nullptr;
    endPreviousRenderCommandEncoder(nullptr);
    _impl.reset();
    core().decay.alertCommandBufferActivityComplete();
}

NYQCommandBufferErrorOptions ZQVQ7TFamilyCommandBuffer::getSupportedAndEnabledErrorOptions() const {
    // An option that was asked for but that the device lacks is masked out, not reported.
    return errorOptions() & device()->getSupportedCommandBufferErrorOptions();
}

// Encoders

void ZQVQ7TFamilyCommandBuffer::commitEncoder() {
    for (Parked<CoalescingEncoder>* slot : {&previousBlit_, &previousCompute_}) {
        if (*slot) {
            // The slot is emptied before the encoder ends, so code that the end calls finds no
            // parked encoder. The temporary keeps the encoder alive during the call. Running
            // commitEncoder again does nothing.
            std::exchange(*slot, nullptr)->deferredEndEncoding();
        }
    }
    endPreviousRenderCommandEncoder(nullptr);
}

// A null `nextPass` means that no render pass is known to follow, as at a flush or in the
// destructor.
void ZQVQ7TFamilyCommandBuffer::endPreviousRenderCommandEncoder(const NYQRenderPassDescriptor* nextPass) {
    if (previousRender_) {
        std::exchange(previousRender_, nullptr)->deferredEndEncoding(nextPass);
    }
}

// Copies the finished segments of a sub command buffer to the end of this one, along with the
// residency sets, sideband records and resources that they use. The source's commands are only
// read, and changes are made to the copies.
void ZQVQ7TFamilyCommandBuffer::appendCommandsOf(TravikNyxelCommandBuffer& subCommandBuffer) {
    TravikNyxelCommandBufferStorage& source = subCommandBuffer.commandBufferStorage();
    TravikNyxelCommandBufferStorage& storage = commandBufferStorage();
    storage.residencySets.add(source.residencySets);

    uint32_t sidebandBase = 0;
    if (const std::span records = source.sideband.contents(); !records.empty()) {
        // All records move as one block. The copied commands are not rewritten, so each segment
        // gets the block's new offset as its base. Without records the base stays 0.
        const auto block =
            SidebandBufferAllocator(storage).allocate(narrow<uint32_t>(records.size()), sizeof(uint64_t));
        std::ranges::copy(records, block.bytes);
        sidebandBase = block.offset;
    }

    for (const TravikSegmentInfo& segment : source.segments()) {
        uint8_t* copy = reserveKernelCommandBufferSpace(segment.size);
        beginSegment(copy);
        std::memcpy(copy, source.kernelCommands.start + segment.offset, segment.size);
        ZQVStreamHardwareCommandRec& command = reinterpret_cast<SegmentHead*>(copy)->command;
        // A segment whose resources can't be merged is still copied, but skipped. One that was
        // already skipped stays so even if the merge succeeds.
        command.skip |=
            !TravikResourceListMerge(storage.resourceList, source.resourceList, source.resourcesOf(segment));
        // Replaces the flags copied from the source. takeCommandFlags is not called for a skipped
        // command, so what it hands out goes to a command that runs.
        command.flags = command.skip ? 0 : _impl->takeCommandFlags();
        storage.currentSegment().sidebandBase = sidebandBase;
        endCurrentSegment();
    }
}

void ZQVQ7TFamilyCommandBuffer::reportEncodersOf(std::span<const Ref<TravikNyxelCommandBuffer>> subCommandBuffers,
                                                 uint64_t kernelEncoderID, uint64_t parallelEncoderID) {
    // Render encoders write no progress markers, so this marker stands in for all of them. As it never says that the
    // work is finished, each encoder gets the status of the kernel command.
    static constexpr uint8_t kNeverReached = 0;
    const auto takeStateOfKernelEncoder = [&](uint64_t encoderID) {
        if (reportsEncoderStatus()) {
            // Only the marker's address is stored, and it is read long after this function
            // returns, so kNeverReached must be static.
            _impl->progressMarkers.push_back({&kNeverReached, encoderID, kernelEncoderID});
        }
    };
    for (const Ref<TravikNyxelCommandBuffer>& subCommandBuffer : subCommandBuffers) {
        // The identifiers are read before takeEncoderInfosOf takes the infos over.
        for (const NYQCommandBufferEncoderInfo& info : subCommandBuffer->encoderInfos()) {
            takeStateOfKernelEncoder(info.uniqueID);
        }
        takeEncoderInfosOf(*subCommandBuffer);
    }
    takeStateOfKernelEncoder(parallelEncoderID);
}

bool ZQVQ7TFamilyCommandBuffer::isComputeEncoderCoalescingDisabled() {
    return isComputeCoalescingDisabled();
}

bool ZQVQ7TFamilyCommandBuffer::isBlitEncoderCoalescingDisabled() {
    return isBlitCoalescingDisabled();
}

bool ZQVQ7TFamilyCommandBuffer::isEncoderCoalescingDisabled() {
    return isCoalescingDisabled();
}

Ref<NYQCommandEncoder> ZQVQ7TFamilyCommandBuffer::tryCoalescingPreviousComputeCommandEncoder(
    const std::type_info& nextEncoderClass, const EncoderCounterSamplingContext& nextSamples,
    bool nextAllowsCoalescing) {
    const NYQCommandEncoder* previous = previousCompute_.object().get();
    // The null test must come first, since typeid of a dereferenced null pointer throws. The types
    // must match exactly: an encoder of a derived class is not continued as its base class. Either
    // the process preferences or the device's settings can turn coalescing off.
    if (!previous || typeid(*previous) != nextEncoderClass || !nextAllowsCoalescing ||
        sys::onlyOne<CoalescingPreferences>().computeDisabled || core().settings.disableComputeEncoderCoalescing ||
        core().settings.disableEncoderCoalescing) {
        return nullptr;
    }
    return tryContinuing(previousCompute_, nextSamples, skipRender());
}

Ref<NYQCommandEncoder> ZQVQ7TFamilyCommandBuffer::tryCoalescingPreviousBlitCommandEncoder(
    const EncoderCounterSamplingContext& nextSamples) {
    // Blit encoders that report their status can't share a pass: they write no progress markers to tell them apart.
    if (sys::onlyOne<CoalescingPreferences>().blitDisabled || !previousBlit_ ||
        core().settings.disableBlitEncoderCoalescing || core().settings.disableEncoderCoalescing ||
        reportsEncoderStatus()) {
        return nullptr;
    }
    return tryContinuing(previousBlit_, nextSamples, skipRender());
}

bool ZQVQ7TFamilyCommandBuffer::checkCanBeginSampledEncoder(const char* encoderKind) const {
    // Missing sampling is only reported. Whether the encoder can begin depends on the check below
    // alone.
    if (!core().shaderSampling.isMapped() && !core().shaderSampling.isEmptyMapping()) {
        // The encoder is created all the same, but takes no samples.
        sys::reportFailure("Sampling not enabled on %sCommand.device", encoderKind);
    }
    return checkCanBeginEncoder("Already have uncommitted context");
}

Ref<NYQDebugCommandEncoder> ZQVQ7TFamilyCommandBuffer::debugCommandEncoder() {
    return checkCanBeginEncoder() ? ZQVQ7TFamilyDebugContext::create(*this) : nullptr;
}

// Resource groups

void ZQVQ7TFamilyCommandBuffer::setResourceGroups(ResourceGroups groups) {
    // This older form has no hint of its own and stands for Drop.
    encodeCacheHintTag(NYQCacheHint::Drop, groups);
}

void ZQVQ7TFamilyCommandBuffer::dropResourceGroups(ResourceGroups groups) {
    encodeCacheHintFinalize(NYQCacheHint::Drop, groups);
}

void ZQVQ7TFamilyCommandBuffer::encodeCacheHintTag(NYQCacheHint hint, ResourceGroups groups) {
    // Tagging only records usage, so unlike finalizing it asks just for an open command buffer and
    // leaves parked encoders alone. Null groups are passed over.
    if (!checkIsOpen()) {
        return;
    }
    for (const NYQResourceGroup* group : groups) {
        if (group) {
            _impl->resourceGroupUsage.setResourceGroup(numberOf(*group, commandBufferStorage()),
                                                       hint == NYQCacheHint::Drop);
        }
    }
}

void ZQVQ7TFamilyCommandBuffer::encodeCacheHintFinalize(NYQCacheHint hint, ResourceGroups groups) {
    if (!checkCanBeginEncoder()) {
        return;
    }
    // Parked encoders may still add work that uses the groups. Ending them first puts that work
    // ahead of the drop commands in the kernel's stream.
    commitEncoder();
    const bool drops = hint == NYQCacheHint::Drop;
    for (const NYQResourceGroup* group : groups) {
        if (!group) {
            continue;
        }
        const uint16_t number = numberOf(*group, commandBufferStorage());
        _impl->resourceGroupUsage.dropResourceGroup(number, drops);
        // Other hints change only the usage record and send nothing to the kernel.
        if (drops) {
            commandBufferStorage().appendKernelCommand(DropResourceGroupCommand{.group = number});
        }
    }
}

void ZQVQ7TFamilyCommandBuffer::encodeDashboardTagForResourceGroup(NYQResourceGroup* group) {
    if (checkObject(group, "group") && checkIsOpen()) {
        _impl->resourceGroupUsage.setUntaggedGroup(numberOf(*group, commandBufferStorage()));
    }
}

void ZQVQ7TFamilyCommandBuffer::encodeDashboardFinalizeForResourceGroup(NYQResourceGroup* group, uint64_t dashboard,
                                                                        uint64_t value, uint64_t index) {
    encodeDashboardFinalizeForResourceGroup(group, dashboard, {&value, 1}, {&index, 1});
}

void ZQVQ7TFamilyCommandBuffer::encodeDashboardFinalizeForResourceGroup(NYQResourceGroup* group, uint64_t,
                                                                        std::span<const uint64_t> values,
                                                                        std::span<const uint64_t> indices) {
    if (!checkObject(group, "group") || !checkCanBeginEncoder()) {
        return;
    }
    // As with cache hints, the work of parked encoders must come before the kernel command.
    commitEncoder();
    _impl->resourceGroupUsage.clearUsedGroup(group->groupIndex());

    FinalizeDashboardCommand command;
    // The shortest of the two spans and the command's array sets the limit: 5 values with 3
    // indices fill at most 3 slots. Further entries are dropped without a report.
    for (size_t slot = 0; slot < std::min({values.size(), indices.size(), std::size(command.values)}); ++slot) {
        command.values[slot] = values[slot];
        command.indices[slot] = static_cast<uint16_t>(indices[slot]);
    }
    commandBufferStorage().appendKernelCommand(command);
}

// Committing

void ZQVQ7TFamilyCommandBuffer::commit() {
    if (!takeForCommit()) {
        return;
    }
    // Must come before commitEncoder, because an encoder that is ended here may be parked instead
    // of finished.
    endForgottenEncoder();
    core().telemetry.merge(usage_);
    queue().reportCommit();
    warnOfChangedPriority();
    commitEncoder();
    if (reportsEncoderStatus()) {
        // Needs the final number of encoder segments, so it can't run before commitEncoder has
        // flushed the parked encoders.
        prepareDebugBuffer();
    }
    core().flushSparseMappings();
    // The device's first texture view pool moves all texture descriptors to sparse memory. If it was created during
    // encoding, that memory is not in this command buffer's residency sets yet.
    useDeviceResidencySet();
    _impl->resourceGroupUsage.releaseBindingBlock();
    // Passes on the window up to the last command written, so every kernel command must be in
    // place by now.
    gtpContinuePreParse({kernelCommandWindow().start, kernelCommandWindow().current});
    TravikNyxelCommandBuffer::commit();
}

void ZQVQ7TFamilyCommandBuffer::commitWithDeadline(uint64_t newDeadline) {
    // The deadline and the profile's identifier must be set before the commit, since
    // fillCommandBufferArgs copies them into the arguments for the kernel.
    deadline = newDeadline;
    deadline_namespace_id = _impl->deadlineProfileID;
    commit();
}

void ZQVQ7TFamilyCommandBuffer::warnOfChangedPriority() const {
    // _impl holds the priority that the queue had when this command buffer was created. A
    // difference only matters here once a compute encoder exists, and it leads to a message, not
    // to a failed commit.
    if (_impl->computeEncoderCreated && _impl->priority != queue().currentPriority()) {
        const std::string message = sys::format(
            "ZQV: NYQComputeEncoder encoded with priority %u, but NYQCommandQueue is currently set to priority %u, "
            "could result in suboptimal perf or higher than expected memory footprint!\n",
            _impl->priority, queue().currentPriority());
        sys::log(sys::LogLevel::Error, message);
        sys::log(sys::LogLevel::Default, message);
    }
}

void ZQVQ7TFamilyCommandBuffer::prepareDebugBuffer() {
    allocDebugBuffer();
    const uint64_t required = DebugBufferHead::bytesFor(commandBufferStorage().encoderSegmentCount());
    // A size of 0 means that there is no buffer, which is tolerated. A buffer that exists but is
    // too small must grow: with 1024 bytes and 4096 required, it grows by 3072. The size is then
    // read again, since the call's own result is not used, and the process stops if it still falls
    // short.
    if (const size_t size = getDebugBuffer().size(); size != 0 && size < required) {
        growDebugBuffer(required - size);
        if (getDebugBuffer().size() < required) {
            sys::crash("DebugBuffer Shmem's allocation (and grow) failed.");
        }
    }
}

void ZQVQ7TFamilyCommandBuffer::fillCommandBufferArgs(TravikCommandBufferArgs& args) const {
    args.deadline = deadline;
    args.deadlineNamespaceID = deadline_namespace_id;
    // The base class runs last, so its value stands for any field that both set.
    TravikNyxelCommandBuffer::fillCommandBufferArgs(args);
}

void ZQVQ7TFamilyCommandBuffer::getDriverEncoderInfoData(std::span<NYQCommandBufferEncoderInfo> infos) {
    // The markers include the fixed ones from reportEncodersOf, so encoders of sub command buffers
    // are decoded in the same way as the others.
    decodeEncoderStatus(getDebugBuffer(), _impl->progressMarkers, infos);
}

}  // namespace ZQV
