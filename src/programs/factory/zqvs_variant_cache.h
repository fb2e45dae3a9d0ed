// The variants that have been compiled from one function for one stage. However many threads ask for a key, it is
// compiled once; the lock is never held across a compile or a wait.
#pragma once

#include "platform/compiler_service/backend.h"
#include "platform/system/per_thread.h"
#include "platform/system/work_queue.h"
#include "programs/factory/zqvs_reflection_cache.h"
#include "programs/variants/zqvs_linked_variant.h"

#include <unordered_map>

namespace ZQV {

/// One compile and its outcome. The outcome is written once, before the group is left; a retry is a new entry, so
/// every request gets the result of the compile that it waited for.
struct ProgramVariantEntry {
    const Ref<sys::WorkGroup> ve_group = makeRef<sys::WorkGroup>();
    std::shared_ptr<const LinkedProgramVariant> variant;
    NYQCompilerError error = NYQCompilerError::NoError;
    std::string message;
    NYQData pipeline_archiver_id;
    /// The failure does not stand for later requests.
    std::atomic<bool> needsReattempt = false;
    /// Made for one request, and not in the cache.
    bool candidate_entry = false;
    /// A thread's own way to the variant of another entry.
    bool isThreadsOwn = false;
};

/// The part of a Program that does not depend on the class of its keys.
class ProgramCache : public NYQObject {
public:
    using Entry = std::shared_ptr<ProgramVariantEntry>;

    struct Claim {
        Entry entry;
        /// The caller must compile, fill the entry and leave its group.
        bool created;
    };

    Claim getOrCreateVariantEntry(const ProgramKey& key, NYQPipelineOptions options, bool forceUncached);

    /// Lets the calling thread find the entry's variant by itself from now on, without the lock and without a reference
    /// count in common with others. For a finished entry that others have, too.
    void remember(const ProgramKey& key, const Entry& entry);

    /// The entry whose outcome a request hands on, given its own finished one. An uncached variant goes into the cache
    /// unless that has one already, for which this may wait.
    Entry consolidate(Entry entry, const ProgramKey& key);

    ReflectionCache reflections;

private:
    /// Empty for a new key. Its address never changes. Null for a key that no other equals: only those who asked keep
    /// its entry.
    virtual Entry* slotFor(const ProgramKey& key) = 0;
    // What the calling thread remembers.
    virtual Entry findOwn(const ProgramKey& key) = 0;
    virtual void keepOwn(const ProgramKey& key, Entry entry) = 0;

    sys::UnfairLock lock_;
};

/// Every key that is passed to it must be a `Key`.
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

// What a function's vendor-private slot holds.

using ZQVQ7TFamilyVertexProgram = Program<VertexProgramKey>;
using ZQVQ7TFamilyObjectProgram = Program<ObjectProgramKey>;
using ZQVQ7TFamilyMeshProgram = Program<MeshProgramKey>;
using ZQVQ7TFamilyFragmentProgram = Program<FragmentProgramKey>;
using ZQVQ7TFamilyComputeProgram = Program<ComputeProgramKey>;
using ZQVQ7TFamilyTileProgram = Program<TileProgramKey>;

/// Kernels and fragment functions can also serve as tile functions.
struct ZQVQ7TFamilyComputeOrFragmentOrTileProgram final : NYQObject {
    const Ref<ZQVQ7TFamilyComputeProgram> _compute = makeRef<ZQVQ7TFamilyComputeProgram>();
    const Ref<ZQVQ7TFamilyFragmentProgram> _frag = makeRef<ZQVQ7TFamilyFragmentProgram>();
    const Ref<ZQVQ7TFamilyTileProgram> _tile = makeRef<ZQVQ7TFamilyTileProgram>();
};

}  // namespace ZQV
