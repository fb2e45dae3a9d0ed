// A function's variants for one stage. Each key is compiled once. The lock is never held during a compile or a wait.
#pragma once

#include "platform/compiler_service/backend.h"
#include "platform/system/per_thread.h"
#include "platform/system/work_queue.h"
#include "programs/factory/zqvs_reflection_cache.h"
#include "programs/variants/zqvs_linked_variant.h"

#include <unordered_map>

namespace ZQV {

/// One compile and its outcome, which is written once, before a wait for `ve_group` returns. A retry gets a new entry,
/// so every request sees the result of the compile that it has waited for.
struct ProgramVariantEntry {
    const Ref<sys::WorkGroup> ve_group = makeRef<sys::WorkGroup>();
    std::shared_ptr<const LinkedProgramVariant> variant;
    NYQCompilerError error = NYQCompilerError::NoError;
    std::string message;
    NYQData pipeline_archiver_id;
    /// The compile has failed, but a later request should try again.
    std::atomic<bool> needsReattempt = false;
    /// The entry serves one request, and is not in the cache until consolidate() adds it.
    bool candidate_entry = false;
    /// The entry is one thread's alias of a cached entry, which the thread finds without the cache's lock.
    bool isThreadsOwn = false;
};

class ProgramCache : public NYQObject {
public:
    using Entry = std::shared_ptr<ProgramVariantEntry>;

    struct Claim {
        Entry entry;
        /// Whether the entry is new. The caller must then compile, fill the entry and leave its `ve_group`.
        bool created;
    };

    Claim getOrCreateVariantEntry(const ProgramKey& key, NYQPipelineOptions options, bool forceUncached);

    /// Stores an alias of a finished entry for the calling thread, to spare it the lock and a shared reference count.
    void remember(const ProgramKey& key, const Entry& entry);

    /// Adds a finished entry to the cache, and returns it. If the key already has an entry, first waits for this old
    /// entry. If the old entry has a variant, adds nothing, and returns the old entry.
    Entry consolidate(Entry entry, const ProgramKey& key);

    ReflectionCache reflections;

private:
    /// The key's place in the cache, which never moves. Null if the program has linked code, and so is not shared.
    virtual Entry* slotFor(const ProgramKey& key) = 0;
    // findOwn() and keepOwn() access the calling thread's aliases of cache entries.
    virtual Entry findOwn(const ProgramKey& key) = 0;
    virtual void keepOwn(const ProgramKey& key, Entry entry) = 0;

    sys::UnfairLock lock_;
};

/// The cache of a stage whose keys are all of type `Key`.
template <CacheableKey Key>
class Program final : public ProgramCache {
    Entry* slotFor(const ProgramKey& anyKey) override {
        const Key& key = static_cast<const Key&>(anyKey);
        return canMatch(key) ? &variants_[key] : nullptr;
    }
    Entry findOwn(const ProgramKey& key) override {
        return ownVariants_.withOwn([&](const Variants& variants) {
            const auto found = variants.find(static_cast<const Key&>(key));
            return found != variants.end() ? found->second : nullptr;
        });
    }
    void keepOwn(const ProgramKey& anyKey, Entry entry) override {
        if (const Key& key = static_cast<const Key&>(anyKey); canMatch(key)) {
            ownVariants_.withOwn([&](Variants& variants) { variants.insert_or_assign(key, std::move(entry)); });
        }
    }

    using Variants = std::unordered_map<Key, Entry, ProgramKeyHash>;
    Variants variants_;
    sys::PerThread<Variants> ownVariants_;
};

using ZQVQ7TFamilyVertexProgram = Program<VertexProgramKey>;
using ZQVQ7TFamilyObjectProgram = Program<ObjectProgramKey>;
using ZQVQ7TFamilyMeshProgram = Program<MeshProgramKey>;
using ZQVQ7TFamilyFragmentProgram = Program<FragmentProgramKey>;
using ZQVQ7TFamilyComputeProgram = Program<ComputeProgramKey>;
using ZQVQ7TFamilyTileProgram = Program<TileProgramKey>;

/// The variant caches of a kernel or a fragment function, which can also serve as a tile function.
struct ZQVQ7TFamilyComputeOrFragmentOrTileProgram final : NYQObject {
    const Ref<ZQVQ7TFamilyComputeProgram> _compute = makeRef<ZQVQ7TFamilyComputeProgram>();
    const Ref<ZQVQ7TFamilyFragmentProgram> _frag = makeRef<ZQVQ7TFamilyFragmentProgram>();
    const Ref<ZQVQ7TFamilyTileProgram> _tile = makeRef<ZQVQ7TFamilyTileProgram>();
};

}  // namespace ZQV
