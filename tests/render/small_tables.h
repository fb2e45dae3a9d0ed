// For tests of many small passes, whose time would else go to filling the tables that each pass may need.
#pragma once

#include "platform/travik/control.h"
#include "submission/zqvs_data_buffer_pools.h"

namespace ZQV {

inline void useSmallPassTables() {
    for (const Pool pool : {Pool::Scissor, Pool::DepthBias}) {
        travikControl().poolBufferSize[toUnderlying(pool)] = 64 * KiB;
    }
}

}  // namespace ZQV
