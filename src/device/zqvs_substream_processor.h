// Fences between compute launches. Unused on this GPU, which orders launches by barriers in the control stream.
#pragma once

#include "device/zqvs_device_slots.h"
#include "platform/system/work_queue.h"
#include "support/zqvs_base.h"

#include <nyxel/forward.h>

#include <vector>

namespace ZQV {

struct EncoderComputeServiceCDMSubstreamProcessor {
    static constexpr auto kSlot = DeviceSlot::SubstreamProcessor;

    const Ref<sys::WorkQueue> fenceQueue = sys::WorkQueue::serial("zqv.compute.substream-fences");
    std::vector<Ref<NYQFence>> fences;  ///< Only access it on `fenceQueue`.
};

}  // namespace ZQV
