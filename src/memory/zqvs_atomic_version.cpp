/*
 * Caches one snapshot of the pools' buffers for each version. Readers share the lock while the
 * snapshot is current; otherwise one thread builds a new one under the exclusive lock.
 */
#include "memory/zqvs_atomic_version.h"

#include "memory/zqvs_pool_snapshot.h"

#include <shared_mutex>

namespace ZQV {

AtomicVersion::AtomicVersion() = default;
AtomicVersion::~AtomicVersion() = default;

const PoolSnapshot& AtomicVersion::snapshot(NYQResourceList& holder, sys::FunctionRef<Ref<PoolSnapshot>()> make) {
    const auto isCurrent = [this] { return snapshot_ && snapshot_->version == load(); };
    {
        const std::shared_lock guard(snapshotLock_);
        if (isCurrent()) [[likely]] {
            holder.add(snapshot_.get());
            return *snapshot_;
        }
    }
    Ref<PoolSnapshot> old;  // Destroyed without the lock, so that no thread waits for it.
    const std::lock_guard guard(snapshotLock_);
    // Checked again, since another thread may have built the snapshot between the two locks.
    if (!isCurrent()) {
        old = std::exchange(snapshot_, make());
        Hold::share(*snapshot_);
    }
    holder.add(snapshot_.get());
    return *snapshot_;
}

void AtomicVersion::dropSnapshot() {
    Ref<PoolSnapshot> old;
    const std::lock_guard guard(snapshotLock_);
    snapshot_.swap(old);
}

}  // namespace ZQV
