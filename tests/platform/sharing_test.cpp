/*
 * Puts what threads share under contention: thread numbers, locks, holds on objects, the counts
 * for holds, and stocks with a place for each thread. Numbers are given again once a thread ends,
 * so barriers often keep threads alive together to make their numbers and places differ. `Held`
 * counts its destructions, which shows an object that dies too early, twice or not at all.
 * `meetAt` prepares shared objects for the tests of holds, and `sleepAndWakeUp` makes sure that
 * threads sleep before something wakes them.
 */
#include "platform/system/hold_counts.h"
#include "platform/system/per_thread.h"
#include "platform/system/work_queue.h"
#include "tests/support/process.h"
#include "tests/support/thread_state.h"

#include <gmock/gmock.h>

#include <unistd.h>

#include <barrier>

namespace nyxel::sys {
namespace {

using nyxel::detail::HoldCount;
using nyxel::detail::HoldCountStore;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Optional;
using testing::UnorderedElementsAre;

// Joins before it returns, so `work` may use the caller's locals, and its effects are visible
// afterwards.
template <class F>
void onAnotherThread(F&& work) {
    threadNumber();  // Or the other thread might have what is the caller's later.
    std::thread(std::forward<F>(work)).join();
}

TEST(ThreadNumber, IsUniqueAmongLivingThreadsAndGivenAgain) {
    std::array<uint32_t, 8> numbers{};
    std::atomic<int> running = 8;
    test::runOnThreads(8, [&](unsigned thread) {
        numbers[thread] = threadNumber();
        // No thread may end before all eight have their numbers, or a later one could get the
        // number of an earlier one and the set would be too small.
        for (--running; running != 0;) {
            std::this_thread::yield();
        }
        EXPECT_EQ(threadNumber(), numbers[thread]);
    });
    EXPECT_EQ(std::set(numbers.begin(), numbers.end()).size(), 8u);
    // The eight threads are gone, so a new one must get a number from the range seen before.
    // Without reuse the numbers would soon exceed the maximum.
    for (int i = 0; i < 100; ++i) {
        onAnotherThread([&] { EXPECT_LE(threadNumber(), *std::ranges::max_element(numbers)); });
    }
}

TEST(ReadMostlyLock, ThreadsReadTogetherAndWriteAlone) {
    for (const uint32_t idle : {0, 20}) {  // With those in front of them, the others come to later places.
        ReadMostlyLock lock;
        std::atomic<int> writes = 0;
        int first = 0;
        int second = 0;
        std::barrier allHaveNumbers(idle + 8);
        test::runOnThreads(idle + 8, [&](unsigned) {
            const uint32_t number = threadNumber();
            allHaveNumbers.arrive_and_wait();
            // Threads with numbers up to `idle` only occupy them. The barrier above keeps these
            // threads alive until the others have theirs.
            for (int i = 0; i < 200 && number > idle; ++i) {
                if (number % 4 == 0) {
                    const std::lock_guard guard(lock);
                    ++writes;
                    ++first;
                    ++second;
                } else {
                    const std::shared_lock guard(lock);
                    const int before = first;
                    // The pause between the two reads gives a writer the chance to get in. If the
                    // lock let it, `second` would be larger than `before`.
                    std::this_thread::yield();
                    EXPECT_EQ(second, before);
                }
            }
        });
        // `writes` is atomic and `first` is not, so two writers at a time could lose an increment
        // of `first` only.
        EXPECT_EQ(first, writes);
    }
    ReadMostlyLock lock;
    const std::shared_lock reader(lock);
    // The caller still reads here. If readers excluded each other, the join would never return.
    onAnotherThread([&] { const std::shared_lock guard(lock); });
}

/// Lets three threads wait until they sleep. Then only `wakeUp` can end that.
void sleepAndWakeUp(FunctionRef<void()> wait, FunctionRef<void()> wakeUp) {
    std::array<std::atomic<pid_t>, 3> sleepers{};
    // Declared after `sleepers`, so that the threads are joined before the ids go away. That join
    // also means the function returns only when all three have woken; a thread that is left asleep
    // makes the test hang.
    std::vector<std::jthread> threads;
    for (std::atomic<pid_t>& sleeper : sleepers) {
        threads.emplace_back([&] {
            sleeper = gettid();
            wait();
        });
    }
    for (const std::atomic<pid_t>& sleeper : sleepers) {
        // Zero means that the thread has not come as far as storing its id, so there is nothing to
        // ask the system about yet.
        while (sleeper == 0 || !test::isAsleep(sleeper)) {
            std::this_thread::yield();
        }
    }
    wakeUp();
}

TEST(Locks, WakeAllThreadsThatSleep) {
    UnfairLock lock;
    // The caller holds the lock first so that all three must sleep. A single unlock then has to
    // lead to all of them getting it, one after the other.
    lock.lock();
    sleepAndWakeUp([&] { const std::lock_guard guard(lock); }, [&] { lock.unlock(); });

    ReadMostlyLock mostlyRead;
    mostlyRead.lock();
    sleepAndWakeUp([&] { const std::shared_lock guard(mostlyRead); }, [&] { mostlyRead.unlock(); });
    const std::lock_guard nobodyReads(mostlyRead);

    const auto group = makeRef<WorkGroup>();
    group->enter();
    sleepAndWakeUp([&] { group->wait(); }, [&] { group->leave(); });
}

// Counts destructions outside the object, as the object cannot be asked once it is gone. The
// counter must outlive it.
class Held final : public NYQObject {
public:
    explicit Held(std::atomic<int>& gone) : gone_(gone) {}
    ~Held() override { ++gone_; }

private:
    std::atomic<int>& gone_;
};

/// Has threads meet at shared objects, one after the other, until they hold each without a reference. Where they hardly
/// ever run at a time, that takes too long.
void meetAt(std::span<const Ref<Held>> objects) {
    // The threads start on each object together, which is what makes them collide there.
    std::barrier next(3);
    std::atomic<size_t> done = 0;
    test::runOnThreads(3, [&](unsigned) {
        for (size_t i = 0; i < objects.size(); ++i) {
            next.arrive_and_wait();
            // `done` is the number of finished objects, so `done <= i` means that object `i` is
            // still open. One thread's success ends the attempts of all three, and the limit ends
            // them where no success comes.
            for (int attempt = 0; attempt < 20'000 && done <= i; ++attempt) {
                const Hold hold(objects[i].get());
                // The owner's reference accounts for the 1, so the hold that exists here has not
                // added to the count.
                if (objects[i]->retainCount() == 1) {
                    done = i + 1;
                }
            }
        }
    });
}

/// There are more threads than counts.
TEST(Hold, KeepsAnObjectUntilTheLastThreadLetsGo) {
    constexpr unsigned kThreads = 40;
    for (const bool isShared : {false, true}) {
        std::atomic<int> gone = 0;
        auto object = makeRef<Held>(gone);
        if (isShared) {
            Hold::share(*object);
            meetAt({&object, 1});
        }
        std::array<std::array<Hold, 3>, kThreads> holds;
        // All forty threads have their three holds before the first of them ends, so none can take
        // over the number of another.
        std::barrier allHold(kThreads);
        test::runOnThreads(kThreads, [&](unsigned thread) {
            for (Hold& hold : holds[thread]) {
                hold = Hold(object.get());
            }
            allHold.arrive_and_wait();
        });
        // Taken while `object` still has its reference. After the reset below, only holds keep the
        // object alive.
        Hold last(object.get());
        object.reset();
        // Each thread drops the holds of its neighbour, and thread 39 those of thread 0, so
        // letting go must not depend on the thread that took the hold.
        test::runOnThreads(kThreads, [&](unsigned thread) { holds[(thread + 1) % kThreads] = {}; });
        EXPECT_EQ(gone, 0);
        last = {};
        EXPECT_EQ(gone, 1);
    }
}

TEST(Hold, ThreadsMayLetGoWhileTheOwnerDoes) {
    std::atomic<int> gone = 0;
    std::vector<Ref<Held>> objects(2000);
    for (Ref<Held>& object : objects) {
        object = makeRef<Held>(gone);
        Hold::share(*object);
    }
    // Half of the objects have been met at and half have not, so the race below covers both
    // states.
    meetAt(std::span(objects).first(objects.size() / 2));
    std::barrier allAreHeld(3);
    std::atomic<size_t> begun = 0;
    test::runOnThreads(3, [&](unsigned thread) {
        std::vector<Hold> holds;
        for (size_t i = 0; i < objects.size() && thread != 0; ++i) {
            holds.emplace_back(objects[i].get());
        }
        allAreHeld.arrive_and_wait();
        for (size_t i = 0; i < objects.size(); ++i) {
            if (thread == 0) {
                // Announced before the reset, so that the other two let go of the object at about
                // the moment its owner does.
                ++begun;
                objects[i].reset();
                continue;
            }
            while (begun <= i) {
                std::this_thread::yield();
            }
            holds[i] = {};
        }
    });
    EXPECT_EQ(gone, 2000);
}

/// Threads take and drop references in any order, also when the others have just dropped their last.
TEST(Hold, ThreadsMayReferToWhatTheyHold) {
    std::array<std::atomic<int>, 1000> gone{};
    std::array<std::array<Ref<Held>, gone.size()>, 4> owned;
    for (size_t i = 0; i < gone.size(); ++i) {
        owned[0][i] = makeRef<Held>(gone[i]);
        Hold::share(*owned[0][i]);
    }
    meetAt(std::span(owned[0]).first(gone.size() / 2));
    // Copied only now, because `meetAt` looks for a reference count of 1, which four owners would
    // rule out.
    std::fill(owned.begin() + 1, owned.end(), owned[0]);
    test::runOnThreads(4, [&](unsigned thread) {
        uint32_t random = thread;
        for (size_t i = 0; i < gone.size(); ++i) {
            Ref<Held>& owner = owned[thread][i];
            Held* const object = owner.get();
            std::vector<Hold> holds;
            // This first hold stays until the steps are over. It keeps `object` usable after all
            // owners have dropped their references.
            holds.emplace_back(object);
            for (int step = 0; step < 30; ++step) {
                random = random * 1664525 + 1013904223;
                // The top two bits choose one of the four steps. The generator starts from the
                // thread's index, so the threads differ but each run repeats the same choices.
                switch (random >> 30) {
                    case 0: holds.emplace_back(object); break;
                    case 1: holds.size() > 1 ? holds.pop_back() : void(); break;
                    // Makes a new reference from the bare pointer and drops it at once, perhaps
                    // when no other reference is left.
                    case 2: Ref(object).reset(); break;
                    case 3: owner.reset(); break;
                }
                ASSERT_EQ(gone[i], 0);
            }
            owner.reset();
        }
    });
    EXPECT_TRUE(std::ranges::all_of(gone, [](const std::atomic<int>& times) { return times == 1; }));
}

TEST(HoldCounts, ThreadsTakeAndGiveBackTheirOwn) {
    auto& store = onlyOne<HoldCountStore>();
    test::runOnThreads(4, [&](unsigned thread) {
        std::array<HoldCount*, 40> taken{};
        for (uint32_t i = 0; i < 2000; ++i) {
            // The number tells the thread: item 17 of thread 3 is 30017, and division by 10,000
            // gives 3 again.
            const uint32_t number = thread * 10'000 + i;
            // In the first half of each thousand this visits all 40 places, as 7 and 40 have no
            // common factor; `i` = 10 gives 70 % 40 = 30. In the second half it stays within three
            // places, so counts are also given back soon after they are taken.
            HoldCount*& counts = taken[i * 7 % (i % 1000 < 500 ? 40 : 3)];
            if (counts) {
                const uint32_t start = *counts;
                EXPECT_EQ(start / 10'000, thread);
                // All counts that were taken together must still have the value given to `take`.
                // Another value would mean that two threads had the same ones.
                HoldCountStore::forEachOf(*counts, [&](const auto& count) { EXPECT_EQ(count, start); });
                store.giveBack(*counts);
            }
            counts = store.take(number);
        }
        // The first 500 rounds have filled all forty places, so no pointer is null here.
        for (HoldCount* counts : taken) {
            store.giveBack(*counts);
        }
    });
}

TEST(Stock, AThreadGetsBackItsOwnFirstAndThenWhatOthersHaveInPlenty) {
    Stock<int> stock(6);
    onAnotherThread([&] {
        for (const int item : {1, 2, 3, 4, 5, 6}) {
            EXPECT_EQ(stock.give(item), std::nullopt);
        }
        // The place is full with six items, so the seventh comes back to the giver. The `take`
        // that follows leaves 1 to 5 there.
        EXPECT_THAT(stock.give(7), Optional(7));
        stock.take();
    });
    stock.give(8);
    EXPECT_EQ(stock.count(), 6u);
    EXPECT_THAT(stock.take(), Optional(8));
    EXPECT_THAT(stock.take(), Optional(5));
    // Four items are left in the other thread's place, but four are not plenty. The fifth was,
    // which is why 5 could be taken.
    EXPECT_EQ(stock.take(), std::nullopt);
}

TEST(Stock, AThreadFindsWhatAnyOtherHasInPlenty) {
    Stock<int> stock;
    std::array<size_t, 2> places{};
    std::barrier meeting(2);
    ASSERT_EQ(stock.take(), std::nullopt);  // The caller has a place of its own from now on.
    test::runOnThreads(2, [&](unsigned thread) {
        places[thread] = stock.ownPlace();
        // Both threads are alive until each has its place, so the places differ.
        meeting.arrive_and_wait();
        for (int i = 0; i < 4; ++i) {
            stock.give(0);
        }
    });
    // Both places have four items, one too few for others to take. Each round adds a fifth, which
    // the caller can take, and then finds nothing again. Switching between the places makes it
    // search anew.
    for (const size_t place : {places[0], places[1], places[0], places[1]}) {
        stock.give(1, place);
        EXPECT_THAT(stock.take(), Optional(1));
        EXPECT_EQ(stock.take(), std::nullopt);
    }
}

TEST(Stock, ThreadsFindAgainWhatAnotherThreadGivesBackForThem) {
    struct Used {
        int item;
        size_t place;
    };
    Stock<int> stock(2);
    std::atomic<int> made = 0;
    std::array<std::array<Used, 2>, 4> used{};
    std::barrier meeting(4);
    test::runOnThreads(4, [&](unsigned thread) {
        std::set<int> own;
        for (int round = 0; round < 10; ++round) {
            for (Used& each : used[thread]) {
                const std::optional<int> kept = stock.take();
                // The stock is empty in the first round, so four threads make two items each.
                // Later rounds must find these again, which keeps `made` at 8.
                each = {kept ? *kept : ++made, stock.ownPlace()};
                own.insert(each.item);
            }
            meeting.arrive_and_wait();
            // Thread 0 gives back everything, and the others go through an empty span. The barrier
            // before this completes `used`, and the one after it keeps the others from taking too
            // early.
            for (const auto& some : thread == 0 ? std::span(used) : std::span(used).first(0)) {
                for (const Used& each : some) {
                    EXPECT_EQ(stock.give(each.item, each.place), std::nullopt);
                }
            }
            meeting.arrive_and_wait();
        }
        EXPECT_EQ(own.size(), 2u);
    });
    EXPECT_EQ(made, 8);
}

TEST(Stock, GivesUpWhatNobodyHasNeededForAWhile) {
    Stock<int> stock;
    for (const int item : {1, 2, 3, 4}) {
        stock.give(item);
    }
    onAnotherThread([&] { stock.give(5); });
    // Nothing has been left lying from one such call to the next yet, so nothing counts as
    // unneeded.
    EXPECT_THAT(stock.takeUnneeded(), IsEmpty());
    stock.give(*stock.take());
    // Since the last call only 4 was taken and given back. The other three and the other thread's
    // 5 lay untouched.
    EXPECT_THAT(stock.takeUnneeded(), UnorderedElementsAre(1, 2, 3, 5));
    stock.give(6);
    EXPECT_THAT(stock.takeAll(), ElementsAre(4, 6));
    stock.give(7);
    // The stock was empty after `takeAll`, so 7 has not been there for the whole time between two
    // calls.
    EXPECT_THAT(stock.takeUnneeded(), IsEmpty());
    stock.takeAll();
    EXPECT_THAT(stock.takeUnneeded(), IsEmpty());
    EXPECT_EQ(stock.count(), 0u);
}

TEST(Stock, NothingIsLostOrGivenTwiceBetweenThreads) {
    Stock<int> stock;
    std::array<std::atomic<int>, 64> owners{};
    for (size_t item = 0; item < owners.size(); ++item) {
        stock.give(static_cast<int>(item));
    }
    test::runOnThreads(8, [&](unsigned thread) {
        for (int i = 0; i < 5000; ++i) {
            if (const std::optional<int> item = stock.take()) {
                EXPECT_EQ(owners[*item].fetch_add(1), 0);
                // This must come before the item is given back, as another thread may take it
                // right then and expect a 0.
                owners[*item].fetch_sub(1);
                stock.give(*item);
            }
            // One thread now and then clears out what is unneeded and gives it back, so that this
            // races with the others as well.
            for (const int item : thread == 0 && i % 100 == 0 ? stock.takeUnneeded() : std::vector<int>()) {
                stock.give(item);
            }
        }
    });
    EXPECT_EQ(stock.count(), owners.size());
}

TEST(Stock, KeepsWhatComesBackForAThreadThatHasNeverCome) {
    Stock<int> stock;
    // No thread has used this place of the stock, so the caller can take even a single item from
    // it. A place that a thread has used keeps its last four, as the tests above show.
    EXPECT_FALSE(stock.give(7, Stock<int>::ownPlace() + 1));
    EXPECT_EQ(stock.take(), 7);
}

}  // namespace
}  // namespace nyxel::sys
