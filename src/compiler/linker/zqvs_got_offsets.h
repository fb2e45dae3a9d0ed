// Assigns slots in the global offset table (GOT) to images. The offsets are part of the code, so images that can be
// linked together must have different ones. A link's table ends after the last slot that it uses.
#pragma once

#include "memory/zqvs_free_interval_list.h"
#include "platform/system/fork.h"
#include "platform/system/lock.h"
#include "support/zqvs_base.h"

namespace ZQV::DynamicLoader {

/// Whose code an image holds. A link has one program and any number of callees.
enum class ImageRole { Program, Callee };

class GOTOffsets {
public:
    /// The size of the pipeline's built-in state, with which each table begins.
    static constexpr uint32_t kFirstOffset = 152;

    /// The GOT slots of one image. All programs use the same slots. A callee's slots are reserved until this is
    /// destroyed.
    class Range {
    public:
        Range(GOTOffsets& offsets, ImageRole role, uint32_t size);
        ~Range();
        Range(const Range&) = delete;

        uint32_t first() const { return first_; }

    private:
        GOTOffsets* const owner_;  ///< Null for slots that need not be given back.
        const uint32_t first_;
        const uint32_t size_;
    };

    GOTOffsets();
    /// The single instance of the process.
    static GOTOffsets& shared();

private:
    uint32_t getNextGOTOffset(uint32_t size);

    sys::ProcessLock<sys::UnfairLock> lock_;
    FreeIntervalList free_;  ///< The free slots for callees, in units of eight bytes.
};

}  // namespace ZQV::DynamicLoader
