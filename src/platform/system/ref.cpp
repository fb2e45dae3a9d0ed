#include <nyxel/ref.h>

#include "platform/system/lock.h"

#include <array>
#include <ctime>

namespace nyxel {
namespace detail {

struct HoldCounts {
    struct alignas(64) Count {
        std::atomic<uint64_t> holds;
    };

    constexpr explicit HoldCounts(uint64_t start) {
        for (Count& count : ofThreads) {
            std::construct_at(&count.holds, start);
        }
    }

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
        if (!object_->isOftenMetAt()) {
            return object_->retain();
        }
        const bool isShared = object_->isShared_.load(std::memory_order_relaxed);
        auto fresh = std::make_unique<detail::HoldCounts>(isShared ? kShared : 0);
        if (object_->holdCounts_.compare_exchange_strong(counts, fresh.get(), std::memory_order_acq_rel)) {
            counts = fresh.release();
        }
    }
    count_ = &counts->ofThreads[sys::threadNumber() % counts->ofThreads.size()].holds;
    if (const uint64_t before = count_->fetch_add(1, std::memory_order_relaxed); before == 0 || isGathered(before)) {
        object_->retain();
    }
}

/// Told of each meeting. Sooner or later threads have met any number of times at any object, but only where they do so
/// within a moment are counts worth their memory.
bool NYQObject::isOftenMetAt() const {
    constexpr uint16_t kOften = 16;
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    // The number of the moment, with room for a count. Each has four milliseconds.
    const auto moment = static_cast<uint16_t>((now.tv_sec * 250 + now.tv_nsec / 4'000'000) * 2 * kOften);
    const auto earlier = static_cast<uint16_t>(meetings_.load(std::memory_order_relaxed) - moment);
    const auto count = static_cast<uint16_t>(earlier < kOften ? earlier + 1 : 1);
    meetings_.store(moment + count, std::memory_order_relaxed);
    return count == kOften;
}

void NYQObject::releaseShared() const {
    // Who has the only reference keeps it for as long as it takes to find out who holds the object without one.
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

/// Turns what threads hold into references. From now on every hold needs one.
void NYQObject::gatherHolds() const {
    // Where no counts have been needed, nobody may make them any more: a weak reference can still bring holders.
    detail::HoldCounts* counts = nullptr;
    if (holdCounts_.compare_exchange_strong(counts, &gatheredCounts(), std::memory_order_acq_rel)) {
        isShared_.store(false, std::memory_order_relaxed);
        return;
    }
    // More than anybody can let go of meanwhile. What it leaves over goes again below.
    constexpr uint32_t kAhead = 1u << 30;
    references_.fetch_add(kAhead, std::memory_order_relaxed);
    isShared_.store(false, std::memory_order_relaxed);
    uint64_t holds = 0;
    for (auto& count : counts->ofThreads) {
        holds += count.holds.exchange(Hold::kGathered, std::memory_order_acq_rel) - Hold::kShared;
    }
    references_.fetch_sub(kAhead - static_cast<uint32_t>(holds), std::memory_order_acq_rel);
}

detail::HoldCounts& NYQObject::gatheredCounts() {
    static constinit detail::HoldCounts counts(Hold::kGathered);
    return counts;
}

void NYQObject::deleteHoldCounts() {
    if (detail::HoldCounts* counts = holdCounts_.load(std::memory_order_relaxed); counts != &gatheredCounts()) {
        delete counts;
    }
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
