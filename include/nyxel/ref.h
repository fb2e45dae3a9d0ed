// Reference counting. Every object of the interface derives from NYQObject and is owned through Ref<T>.
#pragma once

#include <nyxel/standard_library.h>

#include <atomic>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace nyxel {

template <class T>
class Ref;

namespace detail {
using HoldCount = std::atomic<uint32_t>;
struct WeakAnchor;
class WeakLink;
}  // namespace detail

/// The base of all reference-counted objects. A new one has a reference, which makeRef() or Ref::adopt() takes over.
class NYQObject {
public:
    NYQObject(const NYQObject&) = delete;
    NYQObject& operator=(const NYQObject&) = delete;

    /// If an owner of the object gets 1, it is the only owner, and sees all writes of earlier owners. Any other result
    /// may be outdated at once, as other threads can change the count. Commands can hold resources, heaps and pipelines
    /// without being counted here.
    uint32_t retainCount() const { return references_.load(std::memory_order_acquire); }

protected:
    NYQObject() = default;
    virtual ~NYQObject() {
        if (holdCounts_.load(std::memory_order_relaxed)) [[unlikely]] {
            giveBackHoldCounts();
        }
    }

    /// Called when the last reference is released. An override may revive the object, and is then called again later.
    virtual void destroy() { delete this; }

private:
    template <class T>
    friend class Ref;
    friend class Hold;
    friend class detail::WeakLink;

    void giveBackHoldCounts();
    void gatherHolds() const;
    static detail::HoldCount& countsWithReferences();
    void retain() const { references_.fetch_add(1, std::memory_order_relaxed); }
    void release() const {
        if (isShared_.load(std::memory_order_relaxed)) [[unlikely]] {
            releaseShared();
        } else if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) {
            lastReferenceDropped();
        }
    }
    void releaseShared() const;
    bool retainUnlessDying() const;
    void lastReferenceDropped() const;

    mutable std::atomic<uint32_t> references_{1};
    mutable std::atomic<bool> isShared_{false};  ///< If set, `references_` excludes Holds counted in `holdCounts_`.
    mutable std::atomic<detail::WeakAnchor*> weakAnchor_{nullptr};
    /// How many Hold objects each thread has for this object. Null while `references_` alone counts them.
    mutable std::atomic<detail::HoldCount*> holdCounts_{nullptr};
};

/// An owning pointer. T may be incomplete wherever a Ref is only copied, moved or destroyed.
template <class T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    /// Adds a reference to an object that already has an owner.
    Ref(T* object) : Ref(object, object) { retain(); }
    Ref(const Ref& other) : Ref(other.object_, other.counted_) { retain(); }
    Ref(Ref&& other) noexcept { swap(other); }

    template <class U>
        requires std::convertible_to<U*, T*>
    Ref(Ref<U> other) : Ref(other.object_, std::exchange(other.counted_, nullptr)) {}

    ~Ref() {
        if (counted_) {
            counted_->release();
        }
    }

    Ref& operator=(Ref other) noexcept {
        swap(other);
        return *this;
    }

    /// Keeps `object` alive by a reference to its owner `keeper`. Threads that use different keepers don't contend for
    /// the object's reference count.
    Ref(T* object, Ref<NYQObject> keeper) : Ref(object, std::exchange(keeper.counted_, nullptr)) {}

    /// Takes over the first reference of a new object.
    static Ref adopt(T* object) { return Ref(object, object); }

    T* get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }

    void reset() { Ref().swap(*this); }
    void swap(Ref& other) noexcept {
        std::swap(object_, other.object_);
        std::swap(counted_, other.counted_);
    }

    template <class U>
    bool operator==(const Ref<U>& other) const {
        return object_ == other.object_;
    }
    bool operator==(const T* other) const { return object_ == other; }
    bool operator==(std::nullptr_t) const { return object_ == nullptr; }

private:
    template <class U>
    friend class Ref;

    Ref(T* object, const NYQObject* counted) : object_(object), counted_(counted) {}

    void retain() const {
        if (counted_) {
            counted_->retain();
        }
    }

    T* object_ = nullptr;
    /// The object whose references this Ref counts: `object_`, or another object that owns it.
    const NYQObject* counted_ = nullptr;
};

/// Keeps an object alive as Ref does, for objects that many threads hold and release all the time. Once two threads
/// have contended for an object's reference count, each thread counts its Holds on the object separately. All Holds of
/// a thread then take only one reference.
class Hold {
public:
    /// For objects that many commands hold briefly. Call this before other threads know the object. Once threads
    /// contend for the object's reference count, Holds take no references at all. In return, releasing the last Ref
    /// takes longer.
    static void share(const NYQObject& object) { object.isShared_.store(true, std::memory_order_relaxed); }

    Hold() = default;
    explicit Hold(const NYQObject* object) : object_(object) {
        if (object) {
            take();
        }
    }
    Hold(Hold&& other) noexcept
        : object_(std::exchange(other.object_, nullptr)), count_(std::exchange(other.count_, nullptr)) {}
    Hold& operator=(Hold other) noexcept {
        std::swap(object_, other.object_);
        std::swap(count_, other.count_);
        return *this;
    }
    ~Hold() {
        if (object_ && (!count_ || dropFromCount())) {
            object_->release();
        }
    }

    const NYQObject* get() const { return object_; }

private:
    /// Removes this Hold from `count_`. True if the caller must also release a reference to the object.
    bool dropFromCount() const { return needsReference(count_->fetch_sub(1, std::memory_order_acq_rel) - 1); }
    void take() {
        if (!object_->holdCounts_.load(std::memory_order_relaxed)) [[likely]] {
            uint32_t references = object_->references_.load(std::memory_order_relaxed);
            if (object_->references_.compare_exchange_strong(references, references + 1, std::memory_order_relaxed))
                [[likely]] {
                return;
            }
        }
        takeOnThisThread();
    }
    void takeOnThisThread();

    friend class NYQObject;

    // A thread's count of its Holds on an object starts at one of three values, which tells how many references these
    // Holds take. If it starts at 0, each Hold takes one reference. If it starts at kOneForAll, all of them together
    // take one. If it starts at kShared, they take none.
    static constexpr uint32_t kOneForAll = 1u << 30;
    static constexpr uint32_t kShared = 1u << 31;
    static bool needsReference(uint32_t othersInCount) { return othersInCount <= kOneForAll; }

    const NYQObject* object_ = nullptr;
    /// Counts one thread's Holds on `object_`, including this one. Null if this Hold has a reference of its own.
    detail::HoldCount* count_ = nullptr;
};

template <class T, class... Arguments>
Ref<T> makeRef(Arguments&&... arguments) {
    return Ref<T>::adopt(new T(std::forward<Arguments>(arguments)...));
}

template <class T, class U>
Ref<T> staticRefCast(const Ref<U>& object) {
    return static_cast<T*>(object.get());
}

template <class T, class U>
Ref<T> dynamicRefCast(const Ref<U>& object) {
    return dynamic_cast<T*>(object.get());
}

namespace detail {

/// The part of WeakRef that does not depend on T.
class WeakLink {
public:
    WeakLink() = default;
    explicit WeakLink(const NYQObject* object);
    WeakLink(const WeakLink& other);
    WeakLink(WeakLink&& other) noexcept : anchor_(std::exchange(other.anchor_, nullptr)) {}
    WeakLink& operator=(WeakLink other) noexcept {
        std::swap(anchor_, other.anchor_);
        return *this;
    }
    ~WeakLink();

    bool retainObject() const;
    bool expired() const;

private:
    WeakAnchor* anchor_ = nullptr;
};

}  // namespace detail

/// A weak reference, which does not keep its object alive. lock() is safe against a concurrent last release.
template <class T>
class WeakRef {
public:
    WeakRef() = default;
    WeakRef(T* object) : object_(object), link_(object) {}
    WeakRef(const Ref<T>& object) : WeakRef(object.get()) {}

    /// The object, or an empty Ref once its last owner has released it.
    Ref<T> lock() const { return link_.retainObject() ? Ref<T>::adopt(object_) : Ref<T>(); }
    bool expired() const { return link_.expired(); }

private:
    T* object_ = nullptr;
    detail::WeakLink link_;
};

}  // namespace nyxel
