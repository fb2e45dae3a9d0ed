// Where the images' slots lie in the global offset table (GOT). Code has their places built in, so images that can be
// linked together have different ones. A link's table ends with the last slot of its images, whatever else is alive.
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
    /// In front of the slots lies the pipeline's built-in state.
    static constexpr uint32_t kFirstOffset = 152;

    /// The slots of one image. Programs share theirs, and a callee's go to other callees after it.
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
    /// Those of the process.
    static GOTOffsets& shared();

private:
    uint32_t getNextGOTOffset(uint32_t size);

    sys::ProcessLock<sys::UnfairLock> lock_;
    FreeIntervalList free_;  ///< For callees, in slots of eight bytes.
};

}  // namespace ZQV::DynamicLoader
