// A hash table that gives the position of a key's element in a list. It is cleared in constant time.
#pragma once

#include <cstdint>
#include <vector>

namespace nyxel {

class KeyIndex {
public:
    static constexpr uint32_t kAbsent = 0xFFFFFFFF;

    uint32_t find(uint64_t key) const {
        for (uint32_t index = homeOf(key); slots_[index].generation == generation_; index = (index + 1) & mask_) {
            if (slots_[index].key == key) [[likely]] {
                return slots_[index].position;
            }
        }
        return kAbsent;
    }

    /// The key must be absent.
    void insert(uint64_t key, uint32_t position);
    void clear();

private:
    /// A slot is free unless its `generation` equals `generation_`. clear() increments `generation_`, which frees all
    /// slots.
    struct Slot {
        uint64_t key = 0;
        uint32_t position = 0;
        uint32_t generation = 0;
    };

    uint32_t homeOf(uint64_t key) const { return static_cast<uint32_t>((key * 0x9E3779B97F4A7C15) >> 32) & mask_; }
    uint32_t freeSlotFor(uint64_t key) const {
        uint32_t index = homeOf(key);
        while (slots_[index].generation == generation_) {
            index = (index + 1) & mask_;
        }
        return index;
    }

    uint32_t mask_ = 127;
    uint32_t count_ = 0;
    uint32_t generation_ = 1;
    std::vector<Slot> slots_ = std::vector<Slot>(mask_ + 1);
};

}  // namespace nyxel
