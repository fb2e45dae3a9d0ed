// The sets of fences that an encoder waits for or updates: two-level bitmaps over the 16-bit fence indices.
#pragma once

#include <array>
#include <cstdint>
#include <forward_list>

#include "platform/system/per_thread.h"
#include "support/zqvs_base.h"

namespace ZQV {

class FenceGroupPool {
public:
    static constexpr uint32_t kWordsPerGroup = 16;

    struct Group {
        std::array<uint64_t, kWordsPerGroup> words;
    };

    /// Returns 1,024 bits of a fence bitmap, all clear.
    Group* take();
    void giveBack(Group* group);

private:
    using Slab = std::array<Group, 8>;

    sys::Stock<Group*> free_;
    sys::UnfairLock slabsLock_;
    std::forward_list<Slab> slabs_;
};

/// Not thread-safe: each encoder has its own lists.
class FenceList {
public:
    explicit FenceList(FenceGroupPool& pool) : pool_(pool) {}
    FenceList(const FenceList&) = delete;
    FenceList& operator=(const FenceList&) = delete;
    ~FenceList();

    uint32_t count() const { return count_; }
    bool empty() const { return count_ == 0; }

    void insertFence(uint16_t index);
    void merge(const FenceList& other);
    /// Writes the indices of the list's fences, count() of them, in ascending order.
    void copyFences(uint16_t* output) const;
    /// Removes all fences, but keeps the list's memory for the encoder's next pass.
    void clear();

private:
    FenceGroupPool::Group& attach(uint32_t groupIndex);

    std::array<FenceGroupPool::Group*, 64> groups_{};
    uint64_t attached_ = 0;
    FenceGroupPool& pool_;
    uint32_t count_ = 0;
};

}  // namespace ZQV
