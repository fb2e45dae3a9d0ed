#include "platform/system/per_thread.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

#include <barrier>
#include <numeric>

namespace nyxel::sys {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Optional;
using testing::UnorderedElementsAre;

template <class F>
void onAnotherThread(F&& work) {
    std::thread(std::forward<F>(work)).join();
}

TEST(ThreadNumber, IsUniqueAmongLivingThreadsAndGivenAgain) {
    std::array<uint32_t, 8> numbers{};
    std::atomic<int> running = 8;
    test::runOnThreads(8, [&](unsigned thread) {
        numbers[thread] = threadNumber();
        for (--running; running != 0;) {
            std::this_thread::yield();
        }
        EXPECT_EQ(threadNumber(), numbers[thread]);
    });
    EXPECT_EQ(std::set(numbers.begin(), numbers.end()).size(), 8u);
    for (int i = 0; i < 100; ++i) {
        onAnotherThread([&] { EXPECT_LE(threadNumber(), *std::ranges::max_element(numbers)); });
    }
}

TEST(ReadMostlyLock, ThreadsReadTogetherAndWriteAlone) {
    ReadMostlyLock lock;
    int first = 0;
    int second = 0;
    test::runOnThreads(8, [&](unsigned thread) {
        for (int i = 0; i < 20000; ++i) {
            if (thread < 2 && i % 16 == 0) {
                const std::lock_guard guard(lock);
                ++first;
                ++second;
            } else {
                const std::shared_lock guard(lock);
                EXPECT_EQ(first, second);
            }
        }
    });
    EXPECT_EQ(first, 2500);

    const std::shared_lock reader(lock);
    onAnotherThread([&] { const std::shared_lock guard(lock); });
}

TEST(Stock, AThreadGetsBackItsOwnFirstAndThenWhatOthersHaveInPlenty) {
    Stock<int> stock(6);
    onAnotherThread([&] {
        for (const int item : {1, 2, 3, 4, 5, 6}) {
            EXPECT_EQ(stock.give(item), std::nullopt);
        }
        EXPECT_THAT(stock.give(7), Optional(7));
        stock.take();
    });
    stock.give(8);
    EXPECT_EQ(stock.count(), 6u);
    EXPECT_THAT(stock.take(), Optional(8));
    EXPECT_THAT(stock.take(), Optional(5));
    EXPECT_EQ(stock.take(), std::nullopt);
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
                each = {kept ? *kept : ++made, stock.ownPlace()};
                own.insert(each.item);
            }
            meeting.arrive_and_wait();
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
    EXPECT_THAT(stock.takeUnneeded(), IsEmpty());
    stock.give(*stock.take());
    EXPECT_THAT(stock.takeUnneeded(), UnorderedElementsAre(1, 2, 3, 5));
    stock.give(6);
    EXPECT_THAT(stock.takeAll(), ElementsAre(4, 6));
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
                owners[*item].fetch_sub(1);
                stock.give(*item);
            }
            for (const int item : thread == 0 && i % 100 == 0 ? stock.takeUnneeded() : std::vector<int>()) {
                stock.give(item);
            }
        }
    });
    EXPECT_EQ(stock.count(), owners.size());
}

TEST(Numbers, DifferBetweenThreads) {
    Numbers<> numbers;
    EXPECT_EQ(numbers.next(), 1u);
    EXPECT_EQ(numbers.next(), 2u);
    std::array<std::vector<uint64_t>, 8> drawn;
    test::runOnThreads(8, [&](unsigned thread) {
        for (int i = 0; i < 1000; ++i) {
            drawn[thread].push_back(numbers.next());
        }
    });
    std::set<uint64_t> all;
    for (const auto& some : drawn) {
        all.insert(some.begin(), some.end());
    }
    EXPECT_EQ(all.size(), 8000u);
    EXPECT_GT(*all.begin(), 2u);
}

}  // namespace
}  // namespace nyxel::sys
