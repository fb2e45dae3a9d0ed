// Assigns slots in the global offset table (GOT) to images. An image's code contains its slots' offsets, so images
// that can be linked together must not share slots.
#pragma once

#include "memory/zqvs_free_interval_list.h"
#include "platform/system/fork.h"
#include "platform/system/lock.h"
#include "support/zqvs_base.h"

namespace ZQV::DynamicLoader {

/// Whether a machine-code image contains a program, or functions that programs call.
enum class ImageRole { Program, Callee };

class GOTOffsets {
public:
    /// The size of MainBuiltinPsoState, with which each global offset table begins.
    static constexpr uint32_t kFirstOffset = 152;

    /// An image's GOT slots. Callees have slots of their own. Programs can share slots, as no two are linked together.
    class Range {
    public:
        Range(GOTOffsets& offsets, ImageRole role, uint32_t size);
        ~Range();
        Range(const Range&) = delete;

        uint32_t first() const { return first_; }

    private:
        GOTOffsets* const owner_;  ///< Null if the slots need not be freed.
        const uint32_t first_;
        const uint32_t size_;
    };

    GOTOffsets();
    static GOTOffsets& shared();

private:
    uint32_t getNextGOTOffset(uint32_t size);

    sys::ProcessLock<sys::UnfairLock> lock_;
    FreeIntervalList free_;  ///< The free slots for callees, in units of eight bytes.
};

}  // namespace ZQV::DynamicLoader
