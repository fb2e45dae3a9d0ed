#include <nyxel/ref.h>

#include "platform/system/lock.h"

#include <array>

namespace nyxel {
namespace detail {

struct HoldCounts {
    struct alignas(64) Count {
        std::atomic<uint64_t> holds{0};
    };
    std::array<Count, 32> ofThreads;
};

struct WeakAnchor {
    explicit WeakAnchor(const NYQObject* object) : object(object) {}

    void addShare() { shares.fetch_add(1, std::memory_order_relaxed); }
    void dropShare() {
        if (shares.fetch_sub(1, std::memory_order_acq_rel) == 1) {
            delete this;
        }
    }

    sys::UnfairLock mutex;
    const NYQObject* object;          ///< Null once it is being destroyed. Guarded by the mutex.
    std::atomic<uint32_t> shares{1};  ///< One for the object and one for each link.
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

// A count that leaves 0 takes its reference before anybody can need it: until then, whatever let the caller reach the
// object keeps it alive.
void Hold::takeOnThisThread() {
    detail::HoldCounts* counts = object_->holdCounts_.load(std::memory_order_acquire);
    if (!counts) {
        auto fresh = std::make_unique<detail::HoldCounts>();
        if (object_->holdCounts_.compare_exchange_strong(counts, fresh.get(), std::memory_order_acq_rel)) {
            counts = fresh.release();
        }
    }
    count_ = &counts->ofThreads[sys::threadNumber() % counts->ofThreads.size()].holds;
    if (const uint64_t before = count_->fetch_add(1, std::memory_order_relaxed); before == 0 || isGathered(before)) {
        object_->retain();
    }
}

void Hold::share(const NYQObject& object) {
    auto counts = std::make_unique<detail::HoldCounts>();
    for (auto& count : counts->ofThreads) {
        count.holds.store(kShared, std::memory_order_relaxed);
    }
    object.holdCounts_.store(counts.release(), std::memory_order_release);
}

void Hold::gather(const NYQObject& object) {
    // More than anybody can let go of meanwhile. What it leaves over goes again below.
    constexpr uint32_t kAhead = 1u << 30;
    object.references_.fetch_add(kAhead, std::memory_order_relaxed);
    uint64_t holds = 0;
    for (auto& count : object.holdCounts_.load(std::memory_order_acquire)->ofThreads) {
        holds += count.holds.exchange(kGathered, std::memory_order_acq_rel) - kShared;
    }
    object.references_.fetch_sub(kAhead - static_cast<uint32_t>(holds), std::memory_order_acq_rel);
}

void NYQObject::deleteHoldCounts() {
    delete holdCounts_.load(std::memory_order_relaxed);
}

bool NYQObject::retainUnlessDying() const {
    uint32_t count = references_.load(std::memory_order_relaxed);
    while (count != 0 && !references_.compare_exchange_weak(count, count + 1, std::memory_order_acquire)) {
    }
    return count != 0;
}

void NYQObject::lastReferenceDropped() const {
    if (detail::WeakAnchor* anchor = weakAnchor_.load(std::memory_order_acquire)) {
        {
            const std::lock_guard guard(anchor->mutex);
            anchor->object = nullptr;
        }
        anchor->dropShare();
        weakAnchor_.store(nullptr, std::memory_order_relaxed);  // destroy() may bring the object back.
    }
    const_cast<NYQObject*>(this)->destroy();
}

}  // namespace nyxel
