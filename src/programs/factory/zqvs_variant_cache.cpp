/*
 * Gives each request an entry to wait for, and tells it whether it must compile. An uncached
 * request gets a candidate outside the cache, which consolidate() may add once the compile has
 * succeeded; other requests share the key's slot, if it has one. After remember(), the thread's
 * next cached lookup ends at findOwn(), before the lock.
 */
#include "programs/factory/zqvs_variant_cache.h"

namespace ZQV {
namespace {

ProgramCache::Entry newPendingEntry(bool candidate) {
    auto entry = std::make_shared<ProgramVariantEntry>();
    entry->candidate_entry = candidate;
    // Entered before the entry is shared, so that no waiter gets through until the creator leaves
    // the group.
    entry->ve_group->enter();
    return entry;
}

}  // namespace

ProgramCache::Claim ProgramCache::getOrCreateVariantEntry(const ProgramKey& key, NYQPipelineOptions options,
                                                          bool forceUncached) {
    constexpr auto kUncached = NYQPipelineOption::kFailOnBinaryArchiveMiss | NYQPipelineOption::kForceUncached;
    if (forceUncached || (options & kUncached) != 0) {
        return {newPendingEntry(true), true};
    }
    if (Entry known = findOwn(key)) {
        return {std::move(known), false};
    }
    const std::lock_guard guard(lock_);
    Entry* const slot = slotFor(key);
    if (!slot) {
        return {newPendingEntry(false), true};
    }
    const bool created = !*slot || (*slot)->needsReattempt;
    if (created) {
        *slot = newPendingEntry(false);
    }
    return {*slot, created};
}

void ProgramCache::remember(const ProgramKey& key, const Entry& entry) {
    if (!entry->variant || entry->isThreadsOwn) {
        return;
    }
    // The aliases below share ownership of `keeper`, so copying them counts on its control block
    // and not on that of the cached variant.
    const auto keeper = std::make_shared<Entry>(entry);
    auto own = std::make_shared<ProgramVariantEntry>();
    own->isThreadsOwn = true;
    own->variant = {keeper, entry->variant.get()};
    own->message = entry->message;
    if (entry->pipeline_archiver_id) {
        own->pipeline_archiver_id = {keeper, entry->pipeline_archiver_id.get()};
    }
    keepOwn(key, std::move(own));
}

ProgramCache::Entry ProgramCache::consolidate(Entry entry, const ProgramKey& key) {
    if (!entry->candidate_entry || !entry->variant) {
        return entry;
    }
    std::unique_lock guard(lock_);
    Entry* const place = slotFor(key);
    if (!place) {
        return entry;
    }
    Entry& slot = *place;
    // Replace the cached entry only if its compile has failed and no retry has replaced it in the meantime.
    for (Entry failed; slot != failed;) {
        // The wait needs the lock released, so the slot is compared again afterwards. If a retry
        // has put B in place of the failed A, the loop goes on to wait for B.
        const Entry cached = slot;
        guard.unlock();
        cached->ve_group->wait();
        if (cached->variant) {
            return cached;
        }
        failed = cached;
        guard.lock();
    }
    entry->candidate_entry = false;
    entry->pipeline_archiver_id = nullptr;
    slot = entry;
    return entry;
}

}  // namespace ZQV
