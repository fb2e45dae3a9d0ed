// The selectors that the compute encoders of both generations hand to their context in the same way.
#pragma once

#include "bindings/zqvs_user_slots.h"
#include "compute/zqvs_compute_context.h"
#include "indirect/zqva_indirect_command_buffer.h"
#include "programs/pipelines/zqva_compute_pipeline.h"

namespace ZQV {

/// `Platform` is the platform's compute encoder of one generation.
template <class Platform>
class ComputeCommandsBase : public Platform {
public:
    /// From the encoder's initialisation until its pass has ended.
    ComputeContext& context() const { return *context_; }

    void setComputePipelineState(const NYQComputePipelineState* pipeline) final {
        if (this->acceptsPipeline(pipeline)) {
            context_->retainObject(pipeline);
            context_->setPipelineCommon(ZQVQ7TFamilyComputePipeline::implOf(*pipeline));
        }
    }
    void setThreadgroupMemoryLength(uint64_t length, uint32_t index) final {
        if (this->isEncoding() && checkSlot(kThreadgroupMemorySlots, index)) {
            context_->setThreadgroupMemoryLength(length, index);
        }
    }
    void setImageblockWidth(uint32_t width, uint32_t height) final {
        this->whileEncoding([&] { context_->setImageblockSize(width, height); });
    }

    void filterCounterRangeWithFirstBatch(uint32_t firstBatch, uint32_t lastBatch, uint32_t) final {
        this->whileEncoding([&] {
            context_->firstCounterBatch = firstBatch;
            context_->lastCounterBatch = lastBatch;
        });
    }
    bool commandBatchIdRangeMin(uint32_t* min, uint32_t* max) final {
        return context_ && context_->userDrawTokenIndex(min, max);
    }

protected:
    ComputeContext* context_ = nullptr;
};

}  // namespace ZQV
