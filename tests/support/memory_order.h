// Finds launches that conflict: one writes what another reads or writes, without a barrier between them.
#pragma once

#include "blit/zqvs_overlap_tracker.h"
#include "support/zqvs_bits.h"

#include <string>
#include <vector>

namespace nyxel::test {

struct MemoryAccess {
    /// For an image, all bytes that the accessed level may occupy.
    ZQV::GPUVirtualAddressRange range{};
    bool writes = false;

    /// The texels of an image's level that are accessed. In a compressed level, whole macroblocks.
    struct Texels {
        /// Identifies the level. Accesses to the same one conflict only where their rectangles overlap.
        uint64_t image = 0;
        uint32_t left = 0, top = 0, right = 0, bottom = 0;
    } texels{};

    bool overlaps(const MemoryAccess& other) const;
};

class MemoryOrder {
public:
    /// Throws DecodeError if the launch conflicts with another launch since the last barrier.
    void launch(std::string name, std::vector<MemoryAccess> accesses);
    void barrier() { launches_.clear(); }

private:
    struct Launch {
        std::string name;
        std::vector<MemoryAccess> accesses;
    };
    std::vector<Launch> launches_;
};

}  // namespace nyxel::test
