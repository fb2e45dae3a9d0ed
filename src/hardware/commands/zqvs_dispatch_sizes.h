// The size of a dispatch's grid and threadgroups, as the driver passes them to compute programs.
#pragma once

#include "hardware/commands/zqvs_cdm_words.h"
#include "hardware/zqvs_fast_division.h"

namespace ZQV {

struct DispatchSizes {
    void setThreadgroup(CDM::Extent size) {
        threadsPerThreadgroup = size;
        threadsPerLayer = narrow<uint16_t>(size[0] * size[1]);
        totalThreads = narrow<uint16_t>(threadsPerLayer * size[2]);
        divideByLayer = FastDivisor::of(threadsPerLayer);
        divideByRow = FastDivisor::of(narrow<uint16_t>(size[0]));
    }

    CDM::Extent threadgroupsPerGrid;  ///< 0 if the size of the grid is given in threads, or read from a buffer.
    CDM::Extent threadsPerThreadgroup;
    uint16_t totalThreads;
    uint16_t threadsPerLayer;
    FastDivisor divideByLayer;
    FastDivisor divideByRow;
    CDM::Extent threadsPerGrid;  ///< 0 if the GPU reads the size of the grid from a buffer.
};
static_assert(offsetof(DispatchSizes, totalThreads) == 24 && sizeof(DispatchSizes) == 48);

}  // namespace ZQV
