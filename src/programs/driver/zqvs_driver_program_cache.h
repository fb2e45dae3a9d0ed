// A cache for one kind of driver program. Each key is compiled only once, and the cache isn't locked meanwhile.
#pragma once

#include "platform/system/lock.h"
#include "platform/system/work_queue.h"
#include "programs/driver/zqvs_driver_compile.h"
#include "programs/variants/zqvs_program_variant.h"

#include <unordered_map>

namespace ZQV {

class DriverProgramCacheBase {
public:
    struct Options {
        /// The code of the trace event at a compile's start, if any. The event at its end has this code plus 1.
        std::optional<uint32_t> traceCode{};
        FailureReport report = FailureReport::MessageAndKey;
    };

protected:
    using Builder = std::function<std::unique_ptr<ProgramVariant>(const ZQKDeserializedReply&)>;

    /// The program of one key. Entries never move in memory. If the compile fails, the entry stays without a variant.
    struct Entry {
        /// Waits if the program is still being compiled.
        ~Entry();

        /// Its wait() returns when the program's compile is over. Null before the first request for the program.
        Ref<sys::WorkGroup> group;
        std::unique_ptr<ProgramVariant> owner;
        std::atomic<const ProgramVariant*> variant = nullptr;
    };

    struct Claim {
        Entry& entry;
        Ref<sys::WorkGroup> group;
        bool mustCompile;
    };

    DriverProgramCacheBase(Device& device, Options options) : device_(device), options_(options) {}

    /// Call this with the cache's `lock_` held.
    static Claim getOrCreateVariantEntry(Entry& entry);
    void compileNow(const Claim& claim, const ProgramKey& key, BinaryArchives archives, const Builder& build) const;
    static bool compilesInBackground(const ProgramKey& key) {
        return !key.isPrecompiledToPipelineCache() && !key.isPrecompiledToBinaryArchive();
    }
    /// Compiles in the background, unless the program is precompiled. A failure is logged.
    void startCompile(const Claim& claim, std::shared_ptr<const ProgramKey> key, BinaryArchives archives,
                      Builder build) const;
    static const ProgramVariant& await(const Claim& claim);

    Device& device_;
    sys::ReadMostlyLock lock_;

private:
    void publish(Entry& entry, const ZQKDeserializedReply& reply, const Builder& build) const;
    void trace(uint32_t codeOffset, const Entry& entry, uint64_t value) const;

    const Options options_;
};

template <CacheableKey Key, class Variant>
class DriverProgramCache : public DriverProgramCacheBase {
public:
    explicit DriverProgramCache(Device& device, Options options = {}) : DriverProgramCacheBase(device, options) {}

    const Variant& findOrCreate(const Key& key, BinaryArchives archives = {}) {
        if (const Variant* variant = find(key)) {
            return *variant;
        }
        const Claim claim = claimFor(key);
        if (claim.mustCompile) {
            compileNow(claim, key, archives, builderFor(key));
        }
        return static_cast<const Variant&>(await(claim));
    }

    /// Null while the program is being compiled. Stays null if the compile fails.
    const Variant* tryFindOrCreate(const Key& key, BinaryArchives archives) {
        if (const Variant* variant = find(key)) {
            return variant;
        }
        const Claim claim = claimFor(key);
        if (claim.mustCompile) {
            startCompile(claim, std::make_shared<const Key>(key), archives, builderFor(key));
            if (compilesInBackground(key)) {
                return nullptr;  // A first request always gets null, however fast the compile is.
            }
        }
        return static_cast<const Variant*>(claim.entry.variant.load(std::memory_order_acquire));
    }

    /// Destroys the keys' variants unless `areInUse()`, which must be true from a variant's look-up until its last use.
    void prune(std::span<const Key> keys, sys::FunctionRef<bool()> areInUse) {
        std::vector<typename Entries::node_type> pruned;  // Destroyed after unlocking, as ~Entry() can wait.
        const std::lock_guard guard(lock_);
        if (!areInUse()) {
            std::ranges::transform(keys, std::back_inserter(pruned),
                                   [this](const Key& key) { return entries_.extract(key); });
        }
    }

private:
    using Entries = std::unordered_map<Key, Entry, ProgramKeyHash>;

    /// Null unless the key's program has been compiled.
    const Variant* find(const Key& key) {
        const std::shared_lock guard(lock_);
        const auto found = entries_.find(key);
        return found != entries_.end()
                   ? static_cast<const Variant*>(found->second.variant.load(std::memory_order_acquire))
                   : nullptr;
    }

    Claim claimFor(const Key& key) {
        const std::lock_guard guard(lock_);
        return getOrCreateVariantEntry(entries_[key]);
    }

    Builder builderFor(const Key& key) const {
        return [&device = device_, key](const ZQKDeserializedReply& reply) {
            return makeDriverVariant<Variant>(device, reply, key);
        };
    }

    Entries entries_;
};

}  // namespace ZQV
