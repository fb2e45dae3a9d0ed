#include "platform/nyxel/key_index.h"

#include <algorithm>
#include <utility>

namespace nyxel {

void KeyIndex::insert(uint64_t key, uint32_t position) {
    if (++count_ > mask_ / 2) {
        mask_ = 2 * mask_ + 1;
        for (const Slot& slot : std::exchange(slots_, std::vector<Slot>(mask_ + 1))) {
            if (slot.generation == generation_) {
                slots_[freeSlotFor(slot.key)] = slot;
            }
        }
    }
    slots_[freeSlotFor(key)] = {key, position, generation_};
}

void KeyIndex::clear() {
    count_ = 0;
    if (++generation_ == 0) {
        std::ranges::fill(slots_, Slot{});
        generation_ = 1;
    }
}

}  // namespace nyxel
