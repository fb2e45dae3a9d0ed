/*
 * Compares each new launch with all those kept since the last barrier and fails at the first pair
 * of accesses that overlap and include a write. Rectangles decide between accesses to the same
 * image level, byte ranges in all other cases.
 */
#include "tests/support/memory_order.h"

#include "platform/system/log.h"
#include "tests/support/submission_decoder.h"

namespace nyxel::test {

bool MemoryAccess::overlaps(const MemoryAccess& other) const {
    // Image 0 means that the access has no texels. The byte range covers the whole level, so it
    // would report a conflict even for separate rectangles.
    if (texels.image != 0 && texels.image == other.texels.image) {
        // Right and bottom are exclusive: columns 0 to 16 and 16 to 32 don't overlap.
        return texels.left < other.texels.right && other.texels.left < texels.right &&
               texels.top < other.texels.bottom && other.texels.top < texels.bottom;
    }
    return range.start < other.range.end() && other.range.start < range.end();
}

namespace {

std::string describe(const MemoryAccess& access) {
    const auto& [image, left, top, right, bottom] = access.texels;
    const std::string where =
        image == 0 ? sys::format("%lu bytes at 0x%lx", access.range.length, access.range.start)
                   : sys::format("(%u, %u) to (%u, %u) of the image at 0x%lx", left, top, right, bottom, image);
    return (access.writes ? "writes " : "reads ") + where;
}

}  // namespace

void MemoryOrder::launch(std::string name, std::vector<MemoryAccess> accesses) {
    for (const Launch& earlier : launches_) {
        for (const MemoryAccess& before : earlier.accesses) {
            for (const MemoryAccess& now : accesses) {
                // Two reads never conflict. Accesses within the same launch are not compared with
                // each other.
                if ((before.writes || now.writes) && before.overlaps(now)) {
                    failDecoding("no barrier stands between %s, which %s, and %s, which %s", earlier.name.c_str(),
                                 describe(before).c_str(), name.c_str(), describe(now).c_str());
                }
            }
        }
    }
    // Stored only after the checks, which still need the name and the accesses that are moved from
    // here.
    launches_.push_back({std::move(name), std::move(accesses)});
}

}  // namespace nyxel::test
