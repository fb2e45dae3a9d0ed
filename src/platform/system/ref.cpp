#include <nyxel/ref.h>

#include "platform/system/exit.h"
#include "platform/system/fork.h"
#include "platform/system/hold_counts.h"
#include "platform/system/lock.h"

#include <cstdlib>

/// Only exists in a process with the leak sanitizer, which must not report objects that are left at exit.
extern "C" [[gnu::weak]] void __lsan_ignore_object(const void* object);

namespace nyxel {
namespace {

constinit std::atomic<bool> exitHasBegun = false;

}  // namespace

void sys::leaveObjectsAtExit() {
    std::atexit([] { exitHasBegun = true; });
}

namespace detail {

struct WeakAnchor {
    explicit WeakAnchor(const NYQObject* object) : object(object) {}

    void addShare() { shares.fetch_add(1, std::memory_order_relaxed); }
    void dropShare() {
        if (shares.fetch_sub(1, std::memory_order_acq_rel) == 1) {
            delete this;
        }
    }

    sys::UnfairLock mutex;
    const NYQObject* object;          ///< Null once it is being destroyed. Guarded by `mutex`.
    std::atomic<uint32_t> shares{1};  ///< The owners of this anchor: the object and each WeakLink.
};

WeakLink::WeakLink(const NYQObject* object) {
    if (!object || object->retainCount() == 0) {
        return;
    }
    anchor_ = object->weakAnchor_.load(std::memory_order_acquire);
    if (!anchor_) {
        auto* fresh = new WeakAnchor(object);
        if (object->weakAnchor_.compare_exchange_strong(anchor_, fresh, std::memory_order_acq_rel)) {
            anchor_ = fresh;
        } else {
            delete fresh;
        }
    }
    anchor_->addShare();
}

WeakLink::WeakLink(const WeakLink& other) : anchor_(other.anchor_) {
    if (anchor_) {
        anchor_->addShare();
    }
}

WeakLink::~WeakLink() {
    if (anchor_) {
        anchor_->dropShare();
    }
}

bool WeakLink::retainObject() const {
    if (!anchor_) {
        return false;
    }
    const std::lock_guard guard(anchor_->mutex);
    return anchor_->object && anchor_->object->retainUnlessDying();
}

bool WeakLink::expired() const {
    if (!anchor_) {
        return true;
    }
    const std::lock_guard guard(anchor_->mutex);
    return !anchor_->object || anchor_->object->retainCount() == 0;
}

}  // namespace detail

// The caller must hold a reference to the object until this returns. Only from then on does the new Hold keep the
// object alive.
void Hold::takeOnThisThread() {
    detail::HoldCount* counts = object_->holdCounts_.load(std::memory_order_acquire);
    if (!counts) {
        const bool isShared = object_->isShared_.load(std::memory_order_relaxed);
        auto& store = sys::onlyOne<detail::HoldCountStore>();
        detail::HoldCount* const fresh = store.take(isShared ? kShared : kOneForAll);
        if (object_->holdCounts_.compare_exchange_strong(counts, fresh, std::memory_order_acq_rel)) {
            counts = fresh;
        } else {
            store.giveBack(*fresh);
        }
    }
    count_ = &detail::HoldCountStore::ownOf(*counts);
    if (needsReference(count_->fetch_add(1, std::memory_order_relaxed))) {
        object_->retain();
    }
}

void NYQObject::releaseShared() const {
    // `references_` may leave out threads that own the object by Holds. So before it can reach 0, gatherHolds() adds 1
    // for each of these threads.
    uint32_t references = references_.load(std::memory_order_acquire);
    while (references != 1) {
        if (references_.compare_exchange_weak(references, references - 1, std::memory_order_acq_rel)) {
            return;
        }
    }
    const bool canBeReached =
        holdCounts_.load(std::memory_order_acquire) || weakAnchor_.load(std::memory_order_acquire);
    if (canBeReached && isShared_.load(std::memory_order_relaxed)) {
        gatherHolds();
    }
    if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) {
        lastReferenceDropped();
    }
}

/// Adds 1 to `references_` for each thread whose Holds on the object have only been counted in `holdCounts_`.
void NYQObject::gatherHolds() const {
    // If no thread has counted its Holds on this object yet, there is nothing to add to `references_`. From now on,
    // each new Hold takes a reference.
    detail::HoldCount* counts = nullptr;
    if (holdCounts_.compare_exchange_strong(counts, &countsWithReferences(), std::memory_order_acq_rel)) {
        isShared_.store(false, std::memory_order_relaxed);
        return;
    }
    // Extra references, which keep the object alive until the loop below has counted the threads that own it by Holds.
    constexpr uint32_t kAhead = 1u << 30;
    references_.fetch_add(kAhead, std::memory_order_relaxed);
    isShared_.store(false, std::memory_order_relaxed);
    uint32_t holders = 0;
    detail::HoldCountStore::forEachOf(*counts, [&](detail::HoldCount& count) {
        holders += count.fetch_sub(Hold::kShared - Hold::kOneForAll, std::memory_order_acq_rel) != Hold::kShared;
    });
    references_.fetch_sub(kAhead - holders, std::memory_order_acq_rel);
}

detail::HoldCount& NYQObject::countsWithReferences() {
    alignas(64) static constinit detail::HoldCountStore::Counts counts{};
    return counts.front();
}

void NYQObject::giveBackHoldCounts() {
    if (detail::HoldCount* counts = holdCounts_.load(std::memory_order_relaxed); counts != &countsWithReferences()) {
        sys::onlyOne<detail::HoldCountStore>().giveBack(*counts);
    }
}

bool NYQObject::retainUnlessDying() const {
    uint32_t count = references_.load(std::memory_order_relaxed);
    while (count != 0 && !references_.compare_exchange_weak(count, count + 1, std::memory_order_acquire)) {
    }
    return count != 0;
}

void NYQObject::lastReferenceDropped() const {
    if (exitHasBegun.load(std::memory_order_relaxed)) [[unlikely]] {
        if (__lsan_ignore_object) {
            __lsan_ignore_object(this);
        }
        return;
    }
    if (detail::WeakAnchor* anchor = weakAnchor_.load(std::memory_order_acquire)) {
        {
            const std::lock_guard guard(anchor->mutex);
            anchor->object = nullptr;
        }
        anchor->dropShare();
        // An override of destroy() may keep the object alive. New weak references to it then need a new anchor.
        weakAnchor_.store(nullptr, std::memory_order_relaxed);
    }
    const_cast<NYQObject*>(this)->destroy();
}

}  // namespace nyxel
