// The reflection that the compiler has returned for one function, so that it is asked for only once.
#pragma once

#include "compiler/keys/zqvs_user_keys.h"
#include "platform/system/per_thread.h"

#include <map>

namespace ZQV {

class ReflectionCache {
public:
    /// The options with their reflection bits replaced: by none when the stored reflection answers them, and otherwise
    /// by all that anybody has asked for, so that the new reflection can take the place of the old.
    NYQPipelineOptions getOrCreateCompileOptions(NYQPipelineOptions options, const ReflectionKey& key);

    /// Records the answer to such options. After a failure, which is null data, the next request asks again.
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
    /// What the calling thread has seen answered. It is forgotten when a later answer lacks some of it.
    sys::PerThread<std::map<ReflectionKey, NYQPipelineOptions>> ownCompleted_;
};

}  // namespace ZQV
