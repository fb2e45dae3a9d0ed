// Render encoders for profiling tools. They encode as other render encoders do, and report the programs of each draw.
#pragma once

#include "render/encoder/zqva_newer_render_encoder.h"
#include "render/encoder/zqva_render_encoder.h"

namespace ZQV {

/// Adds the reports for profiling tools to `Encoder`, the render encoder of either application interface.
template <class Encoder>
class SampledRenderEncoder : public Encoder {
public:
    Ref<_NYQProgramAddressTable> endEncodingAndRetrieveProgramAddressTable() final {
        this->endEncoding();
        return this->_sampled_impl->programAddressTable();
    }

protected:
    void beginSampling(ProgramInfoRing ring, bool clonesIntersectionTables) {
        this->_sampled_impl = std::make_shared<SampledRenderContext>(*this->_impl, ring, clonesIntersectionTables);
        this->_impl->setEndHandler([sampling = this->_sampled_impl] { sampling->finish(); });
    }
};

class ZQVQ7TFamilySampledRenderContext final : public SampledRenderEncoder<ZQVQ7TFamilyRenderContext> {
public:
    bool initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer, const NYQRenderPassDescriptor& descriptor,
                               uint64_t subEncoderIndex, Framebuffer* framebuffer, ProgramInfoRing ring) {
        if (!ZQVQ7TFamilyRenderContext::initWithCommandBuffer(commandBuffer, descriptor, subEncoderIndex,
                                                              framebuffer)) {
            return false;
        }
        beginSampling(ring, commandBuffer.clonesIntersectionFunctionTablesPerDispatch());
        return true;
    }
};

/// Reports programs in the program address table that a tool retrieves at the end, but in no ring buffer.
class ZQVQ7TFamilySampledRenderContext_nyqnext final : public SampledRenderEncoder<ZQVQ7TFamilyRenderContext_nyqnext> {
public:
    bool initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer,
                               const NYQRenderPassDescriptor& descriptor, NYQ4RenderEncoderOptions options) {
        if (!ZQVQ7TFamilyRenderContext_nyqnext::initWithCommandBuffer(commandBuffer, descriptor, options,
                                                                      /*captureProgramAddressTable=*/true)) {
            return false;
        }
        beginSampling({}, /*clonesIntersectionTables=*/false);
        return true;
    }
};

}  // namespace ZQV
