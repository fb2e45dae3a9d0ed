/*
 * Puts each command into the oldest batch that lies behind every batch it conflicts with.
 * getBatchForCommand() looks up these conflicts in two maps of memory runs, one for reads and one
 * for writes, and then notes the command's own ranges there for later commands. The batch numbers
 * in the runs are indices into `batches_`, so maps and batches must be cleared together.
 */
#include "raytracing/zqvs_deferred_batch.h"

namespace ZQV {

BatchesOfMemory::Runs::iterator BatchesOfMemory::splitAt(GpuAddress buffer, uint64_t offset) {
    const auto next = runs_.lower_bound({buffer, offset});
    if (next == runs_.begin()) {
        return next;
    }
    const auto run = std::prev(next);
    if (run->first.first != buffer || run->second.end <= offset) {
        return next;
    }
    const Run tail = run->second;
    run->second.end = offset;
    return runs_.emplace_hint(next, std::pair(buffer, offset), tail);
}

// Runs of newer batches stay, and only the gaps around them are filled. If 40..60 belongs to batch
// 3, noting 0..100 for batch 1 gives 0..40 and 60..100 to batch 1.
void BatchesOfMemory::note(const CommandRange& range, size_t batch) {
    const uint64_t end = range.offset + range.size;
    splitAt(range.buffer, end);
    uint64_t start = range.offset;
    for (auto next = splitAt(range.buffer, start);;) {
        const bool isInside = next != runs_.end() && next->first.first == range.buffer && next->first.second < end;
        if (isInside && next->second.batch <= batch) {
            next = runs_.erase(next);
            continue;
        }
        const uint64_t gapEnd = isInside ? next->first.second : end;
        if (start < gapEnd) {
            runs_.emplace_hint(next, std::pair(range.buffer, start), Run{gapEnd, batch});
        }
        if (!isInside) {
            return;
        }
        start = next->second.end;
        ++next;
    }
}

size_t BatchesOfMemory::firstBehind(const CommandRange& range) const {
    size_t first = 0;
    for (auto next = runs_.upper_bound({range.buffer, range.offset + range.size}); next != runs_.begin();) {
        --next;
        if (next->first.first != range.buffer || next->second.end <= range.offset) {
            break;
        }
        first = std::max(first, next->second.batch + 1);
    }
    return first;
}

DeferredBatch& DeferredBatches::getBatchForCommand(const CommandAccess& access, bool isolated) {
    if (isolated) {
        // The new batch gets the index `size()`, so later commands start one behind it. Its ranges
        // needn't be noted, since no later command can go before it.
        firstOpen_ = batches_.size() + 1;
        return batches_.emplace_back();
    }
    // A write waits for earlier reads and writes, but a read waits only for writes.
    size_t index = std::max({firstOpen_, reads_.firstBehind(access.written), writes_.firstBehind(access.written)});
    for (const std::optional<CommandRange>& range : {access.read, access.scratch}) {
        index = range ? std::max(index, writes_.firstBehind(*range)) : index;
    }
    writes_.note(access.written, index);
    if (access.read) {
        reads_.note(*access.read, index);
    }
    if (access.scratch) {
        writes_.note(*access.scratch, index);
    }
    return index < batches_.size() ? batches_[index] : batches_.emplace_back();
}

void DeferredBatches::clear() {
    batches_.clear();
    reads_.clear();
    writes_.clear();
    firstOpen_ = 0;
}

}  // namespace ZQV
