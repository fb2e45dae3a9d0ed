// The reflection that the compiler has returned for one function. It is kept so that the compiler is asked only once.
#pragma once

#include "compiler/keys/zqvs_user_keys.h"
#include "platform/system/per_thread.h"

#include <map>

namespace ZQV {

class ReflectionCache {
public:
    /// Returns the options for a compile. Leaves out the reflection bits if the stored reflection covers them.
    /// Otherwise, adds the bits of earlier calls, since the compile's reflection will replace the stored one.
    NYQPipelineOptions getOrCreateCompileOptions(NYQPipelineOptions options, const ReflectionKey& key);

    /// Stores the reflection from a compile with these options. Pass null if the compile has failed: the next compile
    /// then asks for the reflection again.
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
