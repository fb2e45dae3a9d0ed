/*
 * Builds an encoder's kernel commands in the command buffer's storage. A command is opened by
 * newCommand(), gathers resources, timestamps and barriers, and is closed by endCommand(), which
 * appends the resource groups and the label. A command whose resources do not fit is not removed
 * but marked to be skipped. Declared memory outlives single commands: it is kept in a list that
 * relistDeclarations() enters again for a new command, moving what does not fit to a residency
 * set. Storage, resource list and resource-group usage are references to state of the command
 * buffer, so encoders on the same one share them.
 */
#include "submission/zqva_context.h"

#include "device/zqvs_device.h"
#include "memory/zqva_residency_set.h"
#include "platform/system/host.h"
#include "platform/travik/commands/command_buffer.h"
#include "submission/zqva_nyq_counters.h"
#include "support/zqvs_diagnostics.h"

#include <nyxel/command_encoder.h>
#include <nyxel/heap.h>

#include <ranges>
#include <set>

namespace ZQV {

// With `classic`, only one command gets the flag: the first that is not skipped. Command buffers
// owned by a parallel encoder never give it, and leave the pending state as it was. Without
// `classic`, each command is marked as first.
uint32_t CommandBuffer::takeCommandFlags() {
    if (classic && (!firstKernelCommandPending || classic->ownedByParallelEncoder())) {
        return 0;
    }
    firstKernelCommandPending = false;
    return ZQVStreamHardwareCommandRec::kFirstCommand;
}

ZQVTimestampEntry ZQVTimestampEntry::in(const NYQ4CounterHeap& heap, uint64_t index) {
    return {static_cast<const ZQVTimestampCounterHeap&>(heap).buffer(), narrow<uint32_t>(index)};
}

// Several initialisers read members set before them, such as `storage` and `commandBuffer`, and
// the default value of `trace` reads `encoderTraceID`. C++ initialises in the order of
// declaration, so the order in the class matters.
ContextCommon::ContextCommon(const EncoderLinks& links, const DataBufferConfigs& poolConfigs)
    : device(links.device),
      commandBuffer(links.commandBuffer),
      storage(links.storage),
      resourceList(storage.resourceList),
      apiResourceList(storage.retainedResourceList()),
      resourceGroupUsage(commandBuffer.resourceGroupUsage),
      pools(storage, poolConfigs, links.protectionOptions),
      sideband(storage),
      commandBufferTraceID(links.commandBufferTraceID),
      encoderTraceID(links.encoder.globalTraceObjectID()),
      encoder_(&links.encoder),
      profileControlBuffer_(links.profileControlBuffer) {}

ZQVStreamHardwareCommandRec& ContextCommon::newCommand(SegmentKind kind, uint32_t recordSize) {
    const uint32_t size = sizeof(SegmentHead) + recordSize;
    // Read before the reservation, when the used size is still the start of the new segment. An
    // offset is kept instead of a pointer because a later reservation may move the buffer.
    commandOffset_ = storage.kernelCommands.used();
    auto* segment = new (storage.reserveKernelCommandSpace(size)) SegmentHead{};
    segment->header = {KernelCommandType::Segment, size};
    TravikNyxelCommandBufferStorageBeginSegment(storage, segment);
    commandOpen_ = true;

    pools.beginCommand();
    segment->command.flags = commandBuffer.takeCommandFlags();
    segment->command.recordSize = recordSize;
    segment->command.kind = kind;
    // The resource list belongs to the open command, so this buffer has to be listed again for
    // each one.
    listWithoutHolding(profileControlBuffer_, kUsageDriver);
    return segment->command;
}

void ContextCommon::endCommand() {
    // Memory that the pools could not list would not be resident for the command, so the command
    // must not run.
    if (pools.hasUnlistedMemory()) {
        dropCommandWithoutRoom();
    }
    barriers.endCommand(command());
    // The section extends the segment in place, so it must be appended while the segment is still
    // the last thing in the buffer. This may move the command, which is why later steps call
    // command() afresh.
    if (const ResourceGroupReport report = resourceGroupUsage.getUsedResourceGroupsAndWriteRanges(); !report.empty()) {
        appendResourceGroups(report);
    }
    writeLabel();
    pools.endCommand();
    TravikNyxelCommandBufferStorageEndSegment(storage);
    commandOpen_ = false;
}

void ContextCommon::appendResourceGroups(const ResourceGroupReport& report) {
    const ResourceGroupSection section{report.groups.size(), report.rangeCount, report.ungroupedWrites, {}};
    const auto size = narrow<uint32_t>(section.paddedSize());
    uint8_t* out = storage.reserveKernelCommandSpace(size);
    // Clears the padding too, since the copies below fill only the section's head, groups and
    // ranges.
    std::memset(out, 0, size);

    // Looked up only after the reservation above, which may have moved the buffer.
    auto& segment = *reinterpret_cast<SegmentHead*>(storage.kernelCommands.start + commandOffset_);
    segment.header.size += size;
    segment.command.resourceGroupBytes = narrow<uint32_t>(section.arrayBytes());

    storeUnaligned(out, section);
    out += sizeof section;
    // Works on a copy of the group list, because erasing each stored group is what advances the
    // loop. The groups are written from the highest down, and the write ranges follow them.
    for (ResourceGroupUsageList left = report.groups; const auto group = left.highestOf(left.words);) {
        storeUnaligned(out, *group);
        out += sizeof *group;
        left.erase(*group);
    }
    std::memcpy(out, report.ranges.data(), report.rangeCount * sizeof report.ranges[0]);
}

void ContextCommon::writeLabel() {
    // copy() adds no terminator. It writes at most 127 characters, so a label of 200 is cut there
    // and the last byte keeps the value that newCommand() gave it.
    char(&field)[128] = command().label;
    (encoder_ ? encoder_->label() : detachedLabel_).copy(field, sizeof field - 1);
}

void ContextCommon::skipCommand() {
    command().skip = 1;
    // The flag must not be lost with a skipped command. If the first of three commands is skipped,
    // the second takes the flag from takeCommandFlags().
    if (command().flags & ZQVStreamHardwareCommandRec::kFirstCommand) {
        commandBuffer.firstKernelCommandPending = true;
    }
}

// A command that is already skipped does not use up the encoder's single report, because the test
// of `skip` comes first and stops the exchange.
void ContextCommon::dropCommandWithoutRoom() {
    // Report a full resource list only once: the encoder's later commands need the same resources.
    if (!command().skip && !std::exchange(hasReportedDrop_, true)) {
        ZQV_ERROR("A command needs more than the %u resources that its list can hold, and will not run",
                  resourceList.capacity());
    }
    skipCommand();
}

void ContextCommon::dropCommandOfLargeRays() {
    ZQV_ERROR("The payloads of a command leave no room for a single group of rays, and it will not run");
    skipCommand();
}

void ContextCommon::encodeTimestampLists(TimestampList first, TimestampList second, TimestampList third,
                                         TimestampList fourth) {
    // The entries of all four lists are stored in one run behind the record, and only the counts
    // tell them apart. Lists of 2, 1, 0 and 0 entries give those counts and three entries.
    const TimestampList lists[] = {first, second, third, fourth};
    TimestampRecord record;
    std::ranges::transform(lists, record.counts, [](TimestampList list) { return narrow<uint32_t>(list.size()); });

    const auto size = narrow<uint32_t>(record.size());
    auto [out, offset] = sideband.allocate(size);
    command().timestamps = {size, offset};
    storeUnaligned(out, record);
    out += sizeof record;
    for (const TimestampList list : lists) {
        for (const auto& [buffer, sampleIndex] : list) {
            storeUnaligned(out, TimestampRecord::Entry{buffer->resourceID(), sampleIndex});
            out += sizeof(TimestampRecord::Entry);
            // Lists the counter buffer with the open command and retains it if the command buffer
            // retains references.
            addResource(*buffer, kUsageCounterSamples);
        }
    }
}

void ContextCommon::retainSparseHeapOf(const TextureResidency& texture) {
    // The caller has checked that the texture has a sparse heap. The reference from lock() lasts
    // until the end of this statement, so the heap is alive while it is being retained.
    retainObject(texture.sparseHeap->lock().get());
}

uint32_t ContextCommon::bindAndAdd(const TravikNyxelResource& resource, ResourceUsage usage) {
    resourceGroupUsage.setAndBindResource(resource, usage);
    return addResource(resource, usage);
}

uint32_t ContextCommon::useResourceCommon(const TravikNyxelResource& resource, ResourceUsage usage) {
    if (const TextureResidency* texture = TextureResidency::of(resource)) {
        // A texture's auxiliary resources are used in the same way as the texture itself, so they
        // get the same usage. Empty slots are null. The returned value is that of the main
        // resource, not of these.
        for (const TravikNyxelResource* auxiliary : texture->auxiliaryResources) {
            if (auxiliary) {
                bindAndAdd(*auxiliary, usage);
            }
        }
        if ((usage & kUsageShaderWrites) && texture->isCompressed) {
            declaresCompressedWrites = true;
            // Kinds add up over all textures written through this context, and nothing here clears
            // them.
            writtenCompressionKinds |= texture->compressionKind;
        }
    }
    return bindAndAdd(resource, usage);
}

void ContextCommon::useHeaps(std::span<const NYQHeap* const> heaps, ResourceUsage usage) {
    for (const NYQHeap* heap : heaps) {
        if (!heap) {
            continue;
        }
        // The heap is retained as well as its resources. The resources go through addResource(),
        // so they do not enter `resourceGroupUsage`.
        retainObject(heap);
        heap->forEachResource([this, usage](const TravikNyxelResource& resource) { addResource(resource, usage); });
    }
}

void ContextCommon::useResidencySets(std::span<NYQResidencySet* const> sets) {
    for (NYQResidencySet* set : sets) {
        if (set) {
            storage.residencySets.add(set);
        }
    }
}

void ContextCommon::declare(const Declaration& declaration) {
    constexpr size_t kFewDeclarations = 64;
    // Removing repeats only when the list has doubled keeps the cost of each declaration low. With
    // 100 distinct entries left, the next removal comes at 200. With 10 left, it comes at 64.
    if (declarations_.size() >= std::max(2 * distinctDeclarations_, kFewDeclarations)) {
        forgetRepeatedDeclarations();
    }
    // Also lists the new entry at once, so that it holds for the open command and not just for
    // those that relistDeclarations() prepares.
    listDeclaration(declarations_.emplace_back(declaration));
}

/// Applications declare the same resources before each piece of work. Of equal declarations, only the last is kept.
void ContextCommon::forgetRepeatedDeclarations() {
    std::set<Declaration> seen;
    // Walking backwards meets the newest of equal entries first and packs the kept ones at the
    // end, in their old order. A B A C becomes B A C, with the leftover slot in front, which the
    // erase removes. The usage is part of the comparison, so one resource declared with two usages
    // stays twice.
    const auto repeats =
        std::ranges::remove_if(std::views::reverse(declarations_),
                               [&](const Declaration& declaration) { return !seen.insert(declaration).second; });
    declarations_.erase(declarations_.begin(), repeats.begin().base());
    distinctDeclarations_ = declarations_.size();
}

void ContextCommon::listDeclaration(const Declaration& declaration) {
    const auto& [resource, heap, usage] = declaration;
    // Exactly one of `heap` and `resource` is set, so past this branch the resource can be
    // dereferenced.
    if (heap) {
        return useHeaps({&heap, 1}, usage);
    }
    if (const FunctionTableResidency* table = FunctionTableResidency::of(*resource)) {
        table->bindResources(&storage.driverObjects, &resourceList, usage);
        resourceGroupUsage.setAndBindResource(table->companionResource(), usage);
    }
    useResourceCommon(*resource, usage);
}

void ContextCommon::relistDeclarations() {
    constexpr uint32_t kEntriesForWork = 1024;
    // Part of the list stays free for what the work itself binds. With 4000 entries remaining,
    // listing stops once 1024 or fewer are left. With 600 remaining, it stops at 300. A single
    // heap can take many entries, so the room left may end up smaller.
    const uint32_t room = std::min(resourceList.remaining() / 2, kEntriesForWork);
    forgetRepeatedDeclarations();
    auto oldest = declarations_.end();
    // Goes from the newest to the oldest, so the latest declarations get the places in the list.
    while (oldest != declarations_.begin() && resourceList.remaining() > room) {
        listDeclaration(*--oldest);
    }
    if (oldest == declarations_.begin()) {
        return;
    }
    // On failure the declarations stay in `declarations_`, so the next command tries them again,
    // and only this command is skipped.
    if (!keepResident({declarations_.begin(), oldest})) {
        return dropCommandWithoutRoom();
    }
    // The residency set belongs to the storage and not to one command, so these entries need no
    // listing for later commands.
    declarations_.erase(declarations_.begin(), oldest);
}

/// Keeps declared memory resident through a residency set, which takes no room in the resource list. Fails only if the
/// kernel refuses the set.
bool ContextCommon::keepResident(std::span<const Declaration> declarations) {
    const Ref<NYQResidencySet> set = ZQVQ7TFamilyResidencySet::create(device.deviceRef, {});
    if (!set) {
        return false;
    }
    const auto add = [&](const NYQResource& resource) { set->addAllocation(const_cast<NYQResource*>(&resource)); };
    for (const Declaration& declaration : declarations) {
        if (declaration.heap) {
            declaration.heap->forEachResource(add);
            continue;
        }
        add(*declaration.resource);
        // useResourceCommon() lists a texture's auxiliary resources along with it, so they have to
        // follow it into the set.
        if (const TextureResidency* texture = TextureResidency::of(*declaration.resource)) {
            for (const TravikNyxelResource* auxiliary : texture->auxiliaryResources) {
                if (auxiliary) {
                    add(*auxiliary);
                }
            }
        }
    }
    // The kernel orders commands by the resources that their lists name, and this command's list lacks these. So
    // barriers order the encoder's work with all earlier and later work of the queue.
    barriers.addBackFacingBarrier(NYQStageAll, NYQStageAll, NYQ4VisibilityOptionDevice);
    barriers.addFrontFacingBarrier(NYQStageAll, NYQStageAll, NYQ4VisibilityOptionDevice);
    // The set is registered with the storage before the commit. If the commit fails, the caller
    // skips the command.
    storage.residencySets.add(set.get());
    return set->commit();
}

ScsParameters ContextCommon::createScsParameters(Pool pool) {
    // The buffer returned below is looked up after this allocation, so that it is the one that
    // holds the record.
    const auto record = pools.allocate<ScsPerKickParameters>(pool);
    std::memset(static_cast<void*>(record.cpu), 0, sizeof *record.cpu);
    return {record, pools[pool].resource};
}

// Derives the sizes from where the layout's sections end. If the leaf pointers end at 64, the user
// payloads at 192, the traversal stacks at 256 and the driver payloads at 320, the user payloads
// span 64 to 192 and `payloadsSize` is 64. The subtraction is unsigned, so the driver payloads
// must not end before the stacks.
void ContextCommon::finalizeScsParameters(ScsPerKickParameters& record, const RayPayloadSizeAlignImpl& payload) {
    const ScsLayoutGen1& layout = payload.scs_layout;
    const uint32_t stacksEnd = layout.getSectionEnd(ScsSection::TraversalStacks);
    record = {.fixed0 = 0x6F00000000,
              .userPayloadsStart = layout.getSectionEnd(ScsSection::LeafPointers),
              .userPayloadsEnd = layout.getSectionEnd(ScsSection::UserPayloads),
              .layout = layout,
              .traversalStacksEnd = stacksEnd,
              .reserved28 = {},
              .payloadsSize = layout.getSectionEnd(ScsSection::DriverPayloads) - stacksEnd,
              .leafPointersSize = layout.getSectionSize(ScsSection::LeafPointers)};
}

void ContextCommon::takeSamplingIdentifier() {
    if (!device.shaderSampling.isEmptyMapping()) {
        // Replaces the shortened trace identifier that `trace` starts with. `encoderTraceID`,
        // which traceEvent() uses, stays the same.
        trace.encoderTraceId = device.shaderSampling.nextIdentifier();
        trace.sampled = 1;
    }
}

void ContextCommon::refuseCounterSample(const char* encoderKind) const {
    if (device.switches.programSDKVersion >= sys::makeVersion(10, 16)) {
        sys::reportFailure(
            "NYQ%sCommandEncoder:sampleCountersInBuffer:atSampleIndex:withBarrier not supported on this "
            "device",
            encoderKind);
    }
}

bool ContextCommon::userDrawTokenIndex(uint32_t* tokenIndexMin, uint32_t* tokenIndexMax) {
    if (!tokenIndexMin || !tokenIndexMax) {
        ZQV_ERROR("Invalid parameters! (tokenIndexMin = 0x%p, tokenIndexMax = 0x%p)", static_cast<void*>(tokenIndexMin),
                  static_cast<void*>(tokenIndexMax));
        return false;
    }
    // The range is half-open. If the latest call took the numbers 5 to 7, `first` is 5 and `end`
    // is 8, and the caller gets 5 and 7. The exchange then sets `first` to 8, so asking again
    // returns false, as it does after a call that encoded nothing.
    if (commandTokens.first == commandTokens.end) {
        return false;
    }
    *tokenIndexMin = std::exchange(commandTokens.first, commandTokens.end);
    *tokenIndexMax = commandTokens.end - 1;
    return true;
}

bool ContextCommon::skipRender() const {
    return encoder_ ? encoder_->skipRender() : detachedSkipRender_;
}

bool ContextCommon::hasCurrentProtection() const {
    // Without `classic` there are no options to compare with, and the answer is always true.
    return !commandBuffer.classic || pools.protectionOptions() == commandBuffer.classic->protectionOptions();
}

void ContextCommon::detachFromEncoder() {
    // A null `encoder_` marks the context as detached, and writeLabel() and skipRender() then use
    // the copies. A second call does nothing, so it cannot overwrite them.
    if (encoder_) {
        detachedLabel_ = encoder_->label();
        detachedSkipRender_ = encoder_->skipRender();
        encoder_ = nullptr;
    }
}

}  // namespace ZQV
