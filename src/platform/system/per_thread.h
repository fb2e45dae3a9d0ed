// What threads need all the time, kept so that they do not meet: each has a place of its own for it.
#pragma once

#include "platform/system/lock.h"

#include <optional>
#include <vector>

namespace nyxel::sys {

/// One T for each thread. A place has a lock, since others visit it now and then, and since threads share places where
/// there are more than 32 of them; its own thread hardly ever waits there.
template <class T>
class PerThread {
public:
    static constexpr size_t kPlaces = 32;

    /// Calls `use` with the calling thread's own, and returns what that returns. `use` must not come back here.
    template <class F>
    decltype(auto) withOwn(F&& use) {
        return with(ownPlace(), std::forward<F>(use));
    }

    /// Calls `use` with each of them, one after the other.
    template <class F>
    void forEach(F&& use) {
        for (size_t place = 0; place < kPlaces; ++place) {
            with(place, use);
        }
    }

    template <class F>
    decltype(auto) with(size_t place, F&& use) {
        const std::lock_guard guard(places_[place].lock);
        return use(places_[place].value);
    }

    /// Without the lock, for members that are atomic.
    T& unguarded(size_t place) { return places_[place].value; }

    static size_t ownPlace() { return threadNumber() % kPlaces; }

private:
    struct alignas(64) Place {
        UnfairLock lock;
        T value{};
    };

    std::array<Place, kPlaces> places_;
};

/// Things that are kept for their next use. What a thread gives is there for that thread first; another one looks for
/// it only when its own place is empty, before it makes something new.
template <class T>
class Stock {
public:
    explicit Stock(size_t mostPerThread = SIZE_MAX) : mostPerThread_(mostPerThread) {}

    /// The last that came in. Empty when nobody has one.
    std::optional<T> take() {
        const size_t own = Places::ownPlace();
        if (std::optional<T> item = takeFrom(own)) {
            return item;
        }
        // Most often the same thread gives what this one takes.
        std::atomic<size_t>& supplier = places_.unguarded(own).supplier;
        const size_t first = supplier.load(std::memory_order_relaxed);
        for (size_t i = 0; i < Places::kPlaces; ++i) {
            const size_t place = (first + i) % Places::kPlaces;
            if (std::optional<T> item = takeFrom(place)) {
                supplier.store(place, std::memory_order_relaxed);
                return item;
            }
        }
        return std::nullopt;
    }

    /// Returns the item if there is no room for it, so that it goes after the lock.
    std::optional<T> give(T item) {
        return places_.withOwn([&](Items& items) -> std::optional<T> {
            if (items.kept.size() >= mostPerThread_) {
                return std::move(item);
            }
            items.kept.push_back(std::move(item));
            items.count.store(items.kept.size(), std::memory_order_relaxed);
            return std::nullopt;
        });
    }

    /// What nobody has needed since the last call. The caller lets go of it without a lock.
    std::vector<T> takeUnneeded() {
        return takeFromAll([](const Items& items) { return items.fewest; });
    }
    std::vector<T> takeAll() {
        return takeFromAll([](const Items& items) { return items.kept.size(); });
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
    using Places = PerThread<Items>;

    std::optional<T> takeFrom(size_t place) {
        if (places_.unguarded(place).count.load(std::memory_order_relaxed) == 0) {
            return std::nullopt;
        }
        return places_.with(place, [](Items& items) -> std::optional<T> {
            if (items.kept.empty()) {
                return std::nullopt;
            }
            std::optional<T> item = std::move(items.kept.back());
            items.kept.pop_back();
            items.count.store(items.kept.size(), std::memory_order_relaxed);
            items.fewest = std::min(items.fewest, items.kept.size());
            return item;
        });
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

/// Gives numbers that differ from one another. Each thread draws from a run of its own, so they do not ascend between
/// threads.
class Numbers {
public:
    explicit Numbers(uint64_t first = 1) : nextRun_(first) {}

    uint64_t next() {
        return runs_.withOwn([this](Run& run) {
            if (run.next == run.end) {
                run.next = nextRun_.fetch_add(kRunLength, std::memory_order_relaxed);
                run.end = run.next + kRunLength;
            }
            return run.next++;
        });
    }

private:
    static constexpr uint64_t kRunLength = 256;
    struct Run {
        uint64_t next = 0;
        uint64_t end = 0;
    };

    std::atomic<uint64_t> nextRun_;
    PerThread<Run> runs_;
};

}  // namespace nyxel::sys
