// Containers with a part for each thread, so that threads do not compete for locks or cache lines.
#pragma once

#include "platform/system/lock.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

namespace nyxel::sys {

/// One T for each thread, created on first use. If there are more than kPlaces threads, some of them share a T. Each T
/// has a lock, as other threads may also use it, but is mostly used by its own thread.
template <class T, class Lock = UnfairLock>
class PerThread {
public:
    static constexpr size_t kPlaces = 32;

    PerThread() = default;
    PerThread(const PerThread&) = delete;
    PerThread& operator=(const PerThread&) = delete;
    ~PerThread() {
        for (const std::atomic<Place*>& place : places_) {
            delete place.load(std::memory_order_relaxed);
        }
    }

    /// Calls `use` with the calling thread's T and returns the result. `use` must not call this container again.
    template <class F>
    decltype(auto) withOwn(F&& use) {
        Place& own = ownPlace();
        const std::lock_guard guard(own.lock);
        return use(own.value);
    }

    template <class F>
    void forEach(F&& use) {
        for (size_t place = 0; place < kPlaces; ++place) {
            with(place, use);
        }
    }

    /// Calls `use` with the T of the threads whose ownIndex() is `place`, if it exists.
    template <class F>
    void with(size_t place, F&& use) {
        if (Place* const found = places_[place].load()) {
            const std::lock_guard guard(found->lock);
            use(found->value);
        }
    }

    /// unguardedOwn() and unguarded() take no lock, so use only the atomic members of the T that they return.
    T& unguardedOwn() { return ownPlace().value; }
    T* unguarded(size_t place) {
        Place* const found = places_[place].load(std::memory_order_acquire);
        return found ? &found->value : nullptr;
    }

    static size_t ownIndex() { return threadNumber() % kPlaces; }

private:
    struct alignas(64) Place {
        Lock lock;
        T value{};
    };

    Place& ownPlace() {
        std::atomic<Place*>& own = places_[ownIndex()];
        Place* place = own.load();
        if (!place) [[unlikely]] {
            auto fresh = std::make_unique<Place>();
            if (own.compare_exchange_strong(place, fresh.get())) {
                place = fresh.release();
            }
        }
        return *place;
    }

    std::array<std::atomic<Place*>, kPlaces> places_{};
};

/// Objects to be reused, in a list for each thread. An object returns to the list of the thread that took it, whichever
/// thread gives it back. A thread whose list is empty takes objects from another thread's list, but only from a long
/// one.
template <class T, class Lock = UnfairLock>
class Stock {
public:
    /// How many objects stay in a list when other threads take from it.
    static constexpr size_t kLeftToOthers = 4;

    explicit Stock(size_t mostPerThread = SIZE_MAX) : mostPerThread_(mostPerThread) {}

    /// Identifies the calling thread's list for give(). Store it with an object that another thread may give back.
    static size_t ownPlace() { return Places::ownIndex(); }

    /// Takes the object that was given back last. Empty if the caller has to make a new one. Leaves `leftToOthers`
    /// objects in the list of every other thread, as that thread may soon need them. Pass 0 if only one thread at a
    /// time uses the stock.
    std::optional<T> take(size_t leftToOthers = kLeftToOthers) {
        if (std::optional<T> item = takeFrom(Places::ownIndex(), 0)) {
            return item;
        }
        // Begin with the thread that supplied the last object, as it most likely has more.
        std::atomic<size_t>& supplier = places_.unguardedOwn().supplier;
        const size_t first = supplier.load(std::memory_order_relaxed);
        for (size_t i = 0; i < Places::kPlaces; ++i) {
            const size_t place = (first + i) % Places::kPlaces;
            if (std::optional<T> item = takeFrom(place, leftToOthers)) {
                supplier.store(place, std::memory_order_relaxed);
                return item;
            }
        }
        return std::nullopt;
    }

    /// Returns the item if the list is full, so that it is destroyed without the lock.
    std::optional<T> give(T item) {
        places_.unguardedOwn();  // Creates the thread's list.
        return give(std::move(item), ownPlace());
    }
    /// `place` is what ownPlace() returned on the thread that took the item.
    std::optional<T> give(T item, size_t place) {
        if (!places_.unguarded(place)) {
            return give(std::move(item));
        }
        std::optional<T> surplus(std::move(item));
        places_.with(place, [&](Items& items) {
            if (items.kept.size() < mostPerThread_) {
                items.kept.push_back(std::move(*surplus));
                surplus.reset();
                items.count.store(items.kept.size(), std::memory_order_relaxed);
            }
        });
        return surplus;
    }

    /// Takes the objects that no thread has needed since the last call, for the caller to destroy without a lock.
    std::vector<T> takeUnneeded() {
        return takeFromAll([](const Items& items) { return items.fewest; });
    }
    std::vector<T> takeAll() {
        return takeFromAll([](const Items& items) { return items.kept.size(); });
    }
    /// Takes this fraction of the objects in each thread's list, rounded down, oldest first.
    std::vector<T> takeOldest(float fraction) {
        return takeFromAll(
            [=](const Items& items) { return static_cast<size_t>(static_cast<float>(items.kept.size()) * fraction); });
    }

    size_t count() {
        size_t sum = 0;
        places_.forEach([&](const Items& items) { sum += items.kept.size(); });
        return sum;
    }

private:
    struct Items {
        std::vector<T> kept;
        size_t fewest = 0;             ///< The smallest size of `kept` since takeUnneeded().
        std::atomic<size_t> count{0};  ///< The size of `kept`, which can be read without the lock.
        std::atomic<size_t> supplier{0};
    };
    using Places = PerThread<Items, Lock>;

    std::optional<T> takeFrom(size_t place, size_t left) {
        std::optional<T> item;
        if (const Items* seen = places_.unguarded(place);
            !seen || seen->count.load(std::memory_order_relaxed) <= left) {
            return item;
        }
        places_.with(place, [&](Items& items) {
            if (items.kept.size() > left) {
                item = std::move(items.kept.back());
                items.kept.pop_back();
                items.count.store(items.kept.size(), std::memory_order_relaxed);
                items.fewest = std::min(items.fewest, items.kept.size());
            }
        });
        return item;
    }

    template <class HowMany>
    std::vector<T> takeFromAll(HowMany howMany) {
        std::vector<T> taken;
        places_.forEach([&](Items& items) {
            const auto end = items.kept.begin() + static_cast<ptrdiff_t>(howMany(items));
            taken.insert(taken.end(), std::move_iterator(items.kept.begin()), std::move_iterator(end));
            items.kept.erase(items.kept.begin(), end);
            items.count.store(items.kept.size(), std::memory_order_relaxed);
            items.fewest = items.kept.size();
        });
        return taken;
    }

    const size_t mostPerThread_;
    Places places_;
};

/// Counters that are raised by many threads and rarely read.
template <size_t kCount>
class Counters {
public:
    void add(size_t counter, uint64_t amount = 1) { own(counter).fetch_add(amount, std::memory_order_relaxed); }
    /// A counter has a part for each thread. Returns the calling thread's part.
    std::atomic<uint64_t>& own(size_t counter) { return places_.unguardedOwn()[counter]; }
    uint64_t sum(size_t counter) const {
        uint64_t sum = 0;
        for (size_t place = 0; place < Places::kPlaces; ++place) {
            if (const Figures* figures = places_.unguarded(place)) {
                sum += (*figures)[counter].load(std::memory_order_relaxed);
            }
        }
        return sum;
    }
    /// Returns the counter's value and sets it to 0.
    uint64_t take(size_t counter) {
        uint64_t sum = 0;
        for (size_t place = 0; place < Places::kPlaces; ++place) {
            if (Figures* figures = places_.unguarded(place)) {
                sum += (*figures)[counter].exchange(0, std::memory_order_relaxed);
            }
        }
        return sum;
    }

private:
    using Figures = std::array<std::atomic<uint64_t>, kCount>;
    using Places = PerThread<Figures>;

    mutable Places places_;
};

}  // namespace nyxel::sys
