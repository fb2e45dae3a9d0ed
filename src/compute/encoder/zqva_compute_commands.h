// The methods that the compute encoders of both application interfaces share. They check the arguments and call a
// ComputeContext, which encodes the commands.
#pragma once

#include "bindings/zqvs_user_slots.h"
#include "compute/zqvs_compute_context.h"
#include "hardware/shader/zqvs_dispatch_checks.h"
#include "indirect/zqva_indirect_command_buffer.h"
#include "programs/pipelines/zqva_compute_pipeline.h"

namespace ZQV {

/// `Platform` is the encoder class that applications see, and `Owned` the smart pointer that owns the context.
template <class Platform, template <class> class Owned>
class ComputeCommandsBase : public Platform {
public:
    /// Call this only until the encoder's pass has ended.
    ComputeContext& context() const { return *_impl; }

    void setComputePipelineState(const NYQComputePipelineState* pipeline) final {
        if (this->acceptsPipeline(pipeline)) {
            _impl->retainObject(pipeline);
            _impl->setPipelineCommon(ZQVQ7TFamilyComputePipeline::implOf(*pipeline));
        }
    }
    void setThreadgroupMemoryLength(uint64_t length, uint32_t index) final {
        if (this->isEncoding() && checkSlot(kThreadgroupMemorySlots, index) &&
            checkByteCount(length, SpecLM::kMaxLocalMemory)) {
            _impl->setThreadgroupMemoryLength(narrow<uint32_t>(length), index);
        }
    }
    void setImageblockWidth(uint32_t width, uint32_t height) final {
        if (this->isEncoding() && checkImageblock(width, height)) {
            _impl->setImageblockSize(width, height);
        }
    }

    void filterCounterRangeWithFirstBatch(uint32_t firstBatch, uint32_t lastBatch, uint32_t) final {
        this->whileEncoding([&] { _impl->filterCounters(firstBatch, lastBatch); });
    }
    bool commandBatchIdRangeMin(uint32_t* min, uint32_t* max) final {
        return _impl && _impl->userDrawTokenIndex(min, max);
    }

protected:
    Owned<ComputeContext> _impl;  ///< Null once the encoder's pass has ended.
};

}  // namespace ZQV
