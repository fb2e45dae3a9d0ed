/*
 * Runs the compiles behind a cache of driver program variants. The first claim on an entry creates
 * its work group, and that claimant must compile, either at once or through a handler that may run
 * later. The finished variant is published through an atomic pointer and the group is left, which
 * wakes the threads in `await()`.
 */
#include "programs/driver/zqvs_driver_program_cache.h"

#include "device/zqvs_device.h"
#include "platform/travik/trace.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {

// A background compile may still write to this entry, so its memory must not go before the handler
// has left the group.
DriverProgramCacheBase::Entry::~Entry() {
    if (group) {
        group->wait();
    }
}

// Takes no lock, so the caller must keep claims on one entry from running at the same time. If
// `isNew` is true, the caller has to start the compile, or those who wait on the group never wake.
DriverProgramCacheBase::Claim DriverProgramCacheBase::getOrCreateVariantEntry(Entry& entry) {
    const bool isNew = !entry.group;
    if (isNew) {
        entry.group = makeRef<sys::WorkGroup>();
        entry.group->enter();
    }
    return {entry, entry.group, isNew};
}

// A failed compile ends the process inside `compileDriverProgram()`, so the group is left only
// after the variant is published.
void DriverProgramCacheBase::compileNow(const Claim& claim, const ProgramKey& key, BinaryArchives archives,
                                        const Builder& build) const {
    trace(0, claim.entry, false);
    compileDriverProgram(
        device_, key, [&](const ZQKDeserializedReply& reply) { publish(claim.entry, reply, build); }, options_.report,
        archives);
    claim.group->leave();
}

void DriverProgramCacheBase::startCompile(const Claim& claim, std::shared_ptr<const ProgramKey> key,
                                          BinaryArchives archives, Builder build) const {
    const bool asynchronous = compilesInBackground(*key);
    trace(0, claim.entry, asynchronous);
    // Leaving the work group must be the handler's last step, as the cache's destructor waits for nothing else.
    auto handler = [this, claim, key, build = std::move(build)](const ZQKDeserializedReply& reply,
                                                                NYQCompilerError error, const std::string& message) {
        if (error == NYQCompilerError::NoError) {
            publish(claim.entry, reply, build);
        } else {
            // Unlike `compileNow()`, a failure here is only logged. The group is still left, so
            // waiters wake, find no variant and reach the assertion in `await()`.
            sys::log(sys::LogLevel::Fault, "ZQV: " + describeCompileFailure(*key, error, message));
        }
        claim.group->leave();
    };
    device_.slots.get<Compiler>().compileProgram(*key, archives, std::move(handler), asynchronous);
}

const ProgramVariant& DriverProgramCacheBase::await(const Claim& claim) {
    // A published variant is returned without touching the group. Otherwise the pointer is read
    // again after the wait, as the first value is out of date.
    const ProgramVariant* returnVariant = claim.entry.variant.load(std::memory_order_acquire);
    if (!returnVariant) {
        claim.group->wait();
        returnVariant = claim.entry.variant.load(std::memory_order_acquire);
    }
    ZQV_ASSERT(returnVariant != nullptr);
    return *returnVariant;
}

void DriverProgramCacheBase::publish(Entry& entry, const ZQKDeserializedReply& reply, const Builder& build) const {
    // The owner is set before the release store, so a reader that acquires the pointer sees a
    // complete variant.
    entry.owner = build(reply);
    trace(1, entry, reply.section(ReplySection::Text).size);
    entry.variant.store(entry.owner.get(), std::memory_order_release);
}

// Offset 0 marks the start of a compile, with `value` telling whether it is asynchronous; offset 1
// marks its end, with the size of the program text. The entry's address ties the two events
// together.
void DriverProgramCacheBase::trace(uint32_t codeOffset, const Entry& entry, uint64_t value) const {
    if (options_.traceCode && TravikTraceEnabled()) {
        TravikDeviceTraceEvent(&device_.deviceRef, kTravikTraceClassDriver, *options_.traceCode + codeOffset,
                               device_.traceObjectID, reinterpret_cast<uintptr_t>(&entry), value);
    }
}

}  // namespace ZQV
