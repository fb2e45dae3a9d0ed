#include <nyxel/ref.h>

#include <mutex>

namespace nyxel {
namespace detail {

struct WeakAnchor {
    explicit WeakAnchor(const NYQObject* object) : object(object) {}

    void addShare() { shares.fetch_add(1, std::memory_order_relaxed); }
    void dropShare() {
        if (shares.fetch_sub(1, std::memory_order_acq_rel) == 1) {
            delete this;
        }
    }

    std::mutex mutex;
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
