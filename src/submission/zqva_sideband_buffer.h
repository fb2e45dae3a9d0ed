// The sideband buffer, which holds the variable-length records of kernel commands: fences and timestamps.
#pragma once

#include "hardware/commands/zqvs_kernel_command.h"
#include "platform/travik/memory/storage.h"

namespace ZQV {

class FenceList;

class SidebandBufferAllocator {
public:
    struct Block {
        uint8_t* bytes;  ///< Valid until the next allocation, which may move the buffer.
        uint32_t offset;
    };

    explicit SidebandBufferAllocator(TravikNyxelCommandBufferStorage& storage) : storage_(storage) {}

    /// Ends the process if there is no memory.
    Block allocate(uint32_t size, uint32_t alignment = 1);

private:
    TravikNyxelCommandBufferStorage& storage_;
};

struct FenceEncoder {
    enum class AfterEncoding : bool { Keep, Clear };

    /// Returns false if there are no fences. `secondWaits` and `secondUpdates` are for a render's fragment phase.
    static bool encode(SidebandBufferAllocator& sideband, AfterEncoding after, ZQVStreamHardwareCommandRec& command,
                       FenceList* waits, FenceList* updates, FenceList* secondWaits = nullptr,
                       FenceList* secondUpdates = nullptr);
};

}  // namespace ZQV
