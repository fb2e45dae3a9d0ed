/*
 * Decides which reflection bits a compile must ask for, and stores the reflection that comes back.
 * A caller passes its options through getOrCreateCompileOptions(), compiles, and then gives the
 * result to signalPending() with those returned options, whose reflection bits tell what the data
 * covers.
 */
#include "programs/factory/zqvs_reflection_cache.h"

namespace ZQV {

NYQPipelineOptions ReflectionCache::getOrCreateCompileOptions(NYQPipelineOptions options, const ReflectionKey& key) {
    const NYQPipelineOptions wanted = options & NYQPipelineOption::kReflectionMask;
    const NYQPipelineOptions base = options & ~NYQPipelineOption::kReflectionMask;
    if (wanted == 0) {
        return base;
    }
    return ownCompleted_.withOwn([&](auto& ownCompleted) {
        if (const auto own = ownCompleted.find(key); own != ownCompleted.end() && (wanted & ~own->second) == 0) {
            return base;
        }
        const std::lock_guard guard(lock_);
        ReflectionEntry& entry = reflections_[key];
        if ((wanted & ~entry.completed_options) == 0) {
            ownCompleted[key] = entry.completed_options;
            return base;
        }
        entry.requested_options |= wanted;
        return base | entry.requested_options;
    });
}

void ReflectionCache::signalPending(NYQPipelineOptions options, NYQData data, const ReflectionKey& key) {
    const NYQPipelineOptions answered = options & NYQPipelineOption::kReflectionMask;
    if (answered == 0) {
        return;
    }
    NYQPipelineOptions lost = 0;
    {
        const std::lock_guard guard(lock_);
        ReflectionEntry& entry = reflections_[key];
        if (!data) {
            // Drops the bits of the failed compile, so a later compile may ask for less than one
            // that is still running.
            entry.requested_options = entry.completed_options;
        } else if ((answered & ~entry.completed_options) != 0) {
            entry.reflection_data = std::move(data);
            // Example: if 0b01 is stored and 0b10 is answered, 0b10 becomes the covered set and
            // 0b01 is lost.
            lost = std::exchange(entry.completed_options, answered) & ~answered;
        }
    }
    if (lost != 0) {
        // Runs after `lock_` is released, because getOrCreateCompileOptions() takes `lock_` inside
        // withOwn().
        ownCompleted_.forEach([&](auto& ownCompleted) { ownCompleted.erase(key); });
    }
}

NYQData ReflectionCache::getReflectionData(const ReflectionKey& key) {
    const std::lock_guard guard(lock_);
    return reflections_[key].reflection_data;
}

}  // namespace ZQV
