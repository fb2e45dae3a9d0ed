// The reflection that the compiler has returned for one function, so that it is asked for only once.
#pragma once

#include "compiler/keys/zqvs_user_keys.h"
#include "platform/system/per_thread.h"

#include <map>

namespace ZQV {

class ReflectionCache {
public:
    /// Replaces the reflection bits of a compile's options: by none if the stored reflection has all that they ask for,
    /// and otherwise by all that was ever asked for, since the new reflection replaces the stored one.
    NYQPipelineOptions getOrCreateCompileOptions(NYQPipelineOptions options, const ReflectionKey& key);

    /// Stores the reflection from a compile with these options. `data` is null after a failure: the next compile then
    /// asks again.
    void signalPending(NYQPipelineOptions options, NYQData data, const ReflectionKey& key);

    NYQData getReflectionData(const ReflectionKey& key);

private:
    struct ReflectionEntry {
        NYQPipelineOptions requested_options = 0;
        NYQPipelineOptions completed_options = 0;
        NYQData reflection_data;
    };

    sys::UnfairLock lock_;
    std::map<ReflectionKey, ReflectionEntry> reflections_;
    /// Each thread's copy of the options that the stored reflection covers. Erased when a new reflection covers less.
    sys::PerThread<std::map<ReflectionKey, NYQPipelineOptions>> ownCompleted_;
};

}  // namespace ZQV
