// How a compute pass orders its dispatches, and where it takes timestamps.
#pragma once

#include <nyxel/counters.h>

namespace nyxel {

enum class NYQDispatchType : uint32_t {
    Serial = 0,      ///< Each dispatch waits for the previous one.
    Concurrent = 1,  ///< Dispatches wait only at barriers.
};

struct NYQComputePassDescriptor {
    NYQDispatchType dispatchType = NYQDispatchType::Serial;
    NYQPassSampleBufferAttachments sampleBufferAttachments{};

    // Not for applications, but for tools and the Nyxel framework.
    uint32_t substreamCount = 0;
    bool allowCommandEncoderCoalescing = true;
};

}  // namespace nyxel
