// Finds GPU work that runs side by side though it touches the same memory: two launches of which one writes what the
// other reads or writes, with no barrier between them.
#pragma once

#include "blit/zqvs_range_tree.h"
#include "support/zqvs_bits.h"

#include <string>
#include <vector>

namespace nyxel::test {

struct MemoryAccess {
    /// Plain memory. Of an image, all the bytes that it may lie in.
    ZQV::GPUVirtualAddressRange range{};
    bool writes = false;

    /// One level of an image, with the texels that are touched: in a compressed one, whole macroblocks.
    struct Texels {
        uint64_t image =
            0;  ///< Two accesses of one image are told apart by their rectangles, all others by their bytes.
        uint32_t left = 0, top = 0, right = 0, bottom = 0;
    } texels{};

    bool overlaps(const MemoryAccess& other) const;
};

class MemoryOrder {
public:
    /// Throws DecodeError when an earlier launch since the last barrier conflicts with these accesses.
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
