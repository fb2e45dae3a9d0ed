// What threads need all the time, kept so that they do not meet: each has a place of its own for it.
#pragma once

#include "platform/system/lock.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

namespace nyxel::sys {

/// One T for each thread, made when the thread first comes. A place has a lock, since others visit it now and then, and
/// since threads share places where there are more threads than that; its own thread hardly ever waits there.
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

    /// Calls `use` with the calling thread's own, and returns what that returns. `use` must not come back here.
    template <class F>
    decltype(auto) withOwn(F&& use) {
        Place& own = ownPlace();
        const std::lock_guard guard(own.lock);
        return use(own.value);
    }

    /// Calls `use` with each that there is, one after the other.
    template <class F>
    void forEach(F&& use) {
        for (size_t place = 0; place < kPlaces; ++place) {
            with(place, use);
        }
    }

    /// Does nothing where no thread has been.
    template <class F>
    void with(size_t place, F&& use) {
        if (Place* const found = places_[place].load()) {
            const std::lock_guard guard(found->lock);
            use(found->value);
        }
    }

    /// Without the lock, for members that are atomic.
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

/// Things that are kept for their next use. What a thread has taken goes back to its place, whichever thread is done
/// with it; another one, whose own place is empty, takes only what is there in plenty. So each soon has what it needs
/// at a time, and things do not wander.
template <class T, class Lock = UnfairLock>
class Stock {
public:
    /// What a thread keeps while others look for the like.
    static constexpr size_t kLeftToOthers = 4;

    explicit Stock(size_t mostPerThread = SIZE_MAX) : mostPerThread_(mostPerThread) {}

    /// Of the calling thread. Remember it with what you take if another thread may give that back.
    static size_t ownPlace() { return Places::ownIndex(); }

    /// The last that came in. Empty when something new has to be made. Where threads only take turns, they need leave
    /// each other nothing.
    std::optional<T> take(size_t leftToOthers = kLeftToOthers) {
        if (std::optional<T> item = takeFrom(Places::ownIndex(), 0)) {
            return item;
        }
        // Most often the same thread gives what this one takes.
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

    /// Returns the item if there is no room for it, so that it goes after the lock.
    std::optional<T> give(T item) {
        places_.unguardedOwn();  // Makes the place.
        return give(std::move(item), ownPlace());
    }
    /// `place` is that of the thread that took the item.
    std::optional<T> give(T item, size_t place) {
        if (!places_.unguarded(place)) {  // Its thread has never come here, but has had the item from another.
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

    // The caller lets go of these without a lock.

    /// What nobody has needed since the last call.
    std::vector<T> takeUnneeded() {
        return takeFromAll([](const Items& items) { return items.fewest; });
    }
    std::vector<T> takeAll() {
        return takeFromAll([](const Items& items) { return items.kept.size(); });
    }
    /// That fraction of what each thread keeps, rounded down.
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
        size_t fewest = 0;             ///< That were here at any time since takeUnneeded().
        std::atomic<size_t> count{0};  ///< For threads that look for something without the lock.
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

/// Counters that all threads raise and hardly anybody reads.
template <size_t kCount>
class Counters {
public:
    void add(size_t counter, uint64_t amount = 1) { own(counter).fetch_add(amount, std::memory_order_relaxed); }
    /// The calling thread's part.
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
    /// The sum, from which the counter starts anew.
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
