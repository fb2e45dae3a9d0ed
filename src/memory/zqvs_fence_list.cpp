/*
 * Keeps sets of 16-bit fence indices as bitmaps, whose 1,024-bit groups are borrowed from a shared
 * pool on first use. Inserting and merging both go through attach(), which marks each borrowed
 * group in a mask that the other loops follow. The destructor returns the groups to the pool.
 */
#include "memory/zqvs_fence_list.h"

#include <bit>
#include <mutex>

#include "support/zqvs_bits.h"

namespace ZQV {
namespace {

constexpr uint32_t kFencesPerWord = 64;
constexpr uint32_t kFencesPerGroup = kFencesPerWord * FenceGroupPool::kWordsPerGroup;

}  // namespace

FenceGroupPool::Group* FenceGroupPool::take() {
    Group* group = free_.take().value_or(nullptr);
    if (!group) {
        const std::lock_guard guard(slabsLock_);
        Slab& slab = slabs_.emplace_front();
        // The caller gets the slab's first group, and the stock the other seven. List elements
        // never move, so these pointers stay valid while the pool lives.
        std::for_each(slab.begin() + 1, slab.end(), [this](Group& spare) { free_.give(&spare); });
        group = &slab.front();
    }
    *group = {};
    return group;
}

void FenceGroupPool::giveBack(Group* group) {
    free_.give(group);
}

FenceList::~FenceList() {
    for (const uint32_t group : SetBits(attached_)) {
        pool_.giveBack(groups_[group]);
    }
}

FenceGroupPool::Group& FenceList::attach(uint32_t groupIndex) {
    if (!groups_[groupIndex]) {
        groups_[groupIndex] = pool_.take();
        attached_ |= uint64_t{1} << groupIndex;
    }
    return *groups_[groupIndex];
}

void FenceList::insertFence(uint16_t index) {
    // Index 2245 lands in group 2, word 3, bit 5: 2 * 1024 + 3 * 64 + 5.
    uint64_t& word = attach(index / kFencesPerGroup).words[index % kFencesPerGroup / kFencesPerWord];
    const uint64_t bit = uint64_t{1} << index % kFencesPerWord;
    count_ += (word & bit) == 0;
    word |= bit;
}

void FenceList::merge(const FenceList& other) {
    for (const uint32_t group : SetBits(other.attached_)) {
        auto& words = attach(group).words;
        for (size_t word = 0; word < words.size(); ++word) {
            // Only bits new to this list are counted, so fences in both lists count once.
            const uint64_t added = other.groups_[group]->words[word] & ~words[word];
            count_ += std::popcount(added);
            words[word] |= added;
        }
    }
}

void FenceList::copyFences(uint16_t* output) const {
    for (const uint32_t group : SetBits(attached_)) {
        uint32_t first = group * kFencesPerGroup;
        for (const uint64_t word : groups_[group]->words) {
            for (const uint32_t bit : SetBits(word)) {
                *output++ = narrow<uint16_t>(first + bit);
            }
            first += kFencesPerWord;
        }
    }
}

void FenceList::clear() {
    // The groups stay attached, so a later insertion needs no pool access.
    for (const uint32_t group : SetBits(attached_)) {
        *groups_[group] = {};
    }
    count_ = 0;
}

}  // namespace ZQV
