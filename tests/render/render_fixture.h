// Encodes render passes through the interface, and reads back what the kernel received.
#pragma once

#include "programs/pipelines/render/zqvs_render_pipeline.h"
#include "submission/zqvs_data_buffer_pools.h"
#include "tests/render/pass_fixture.h"
#include "tests/support/compiled_function.h"
#include "tests/support/render_stream_walker.h"
#include "tests/support/state_load_decoder.h"

#include <nyxel/pipeline_descriptor.h>
#include <nyxel/render_encoder.h>
#include <nyxel/render_pipeline.h>

namespace ZQV {

using test::KernelCommand;
using test::RenderStep;
using test::Words;

/// The registers that the state-load program at this address fills.
inline test::StateLoadTrace registersAt(const KernelCommand& command, GpuAddress program) {
    // The program's words come from the command's memory, and whatever it loads on the way is read
    // through the callback, 32 bits at a time, from that same command.
    return test::traceStateLoad(command.memoryFrom(program),
                                {.readMemory = [&](uint64_t address) { return command.read<uint32_t>(address); }});
}

// Nothing here looks at the segment's kind, so a caller that may hold another kind must check
// head().kind first, as drawsTiles() does.
inline ZQVRenderCommandRec recordOf(const KernelCommand& command) {
    return command.record<ZQVRenderCommandRec>();
}

/// The table entry that a draw has selected for a viewport.
inline ScissorBits scissorOf(const KernelCommand& command, const RenderStep& draw, uint32_t viewport = 0) {
    // The draw's state names the entry of viewport 0, and the other viewports follow it in the
    // table. With a scissor index of 5, viewport 2 uses entry 7, which starts 7 *
    // sizeof(ScissorBits) bytes into the table.
    const uint32_t index = draw.state->record<TableIndexRecord>().scissor + viewport;
    return command.read<ScissorBits>(recordOf(command).render.common.scissorTable + index * sizeof(ScissorBits));
}

/// The driver's draw, as opposed to one without indices.
inline bool clearsVisibility(const RenderStep& draw) {
    // Only the length of the draw's words is compared, so this relies on tests whose own draws
    // have no indices, such as those of drawTriangle().
    return draw.words.size() * sizeof(uint32_t) == sizeof(VDM::IndexedDraw);
}

/// Twice the index of every visibility result that the command clears, in order.
inline std::vector<uint16_t> clearedResultsOf(const KernelCommand& command) {
    std::vector<uint16_t> results;
    for (const RenderStep& draw : test::drawsOf(command)) {
        if (clearsVisibility(draw)) {
            const auto clear = draw.as<VDM::IndexedDraw>();
            EXPECT_GE(clear.indexCount, 2u);  // It draws lines.
            // The address is split over three fields: bits 0 to 31, bits 32 to 39 in the header's
            // low byte, and the rest from bit 40 up. High 0x1, header byte 0x02 and low 0x3000
            // give 0x10200003000. The upper parts are widened before the shift, which would
            // otherwise push them out of a 32-bit word.
            const GpuAddress list =
                GpuAddress{clear.indicesHigh} << 40 | GpuAddress{clear.header & 0xFF} << 32 | clear.indicesLow;
            // Values are appended as they come and repeats are kept, so a result that is cleared
            // twice shows up twice.
            std::ranges::copy(test::readArrayAt<uint16_t>(command.memoryFrom(list), 0, clear.indexCount),
                              std::back_inserter(results));
        }
    }
    return results;
}

// Base for tests that encode a pass and look at what reached the kernel. A test makes a pipeline,
// hands a body to encode(), and gets back the segments of the submission. Pipeline creation writes
// its failure to `error`, which made() turns into an exception.
class RenderTest : public PassTest {
public:
    using Encoder = NYQRenderCommandEncoder;
    using Pipeline = Ref<NYQRenderPipelineState>;
    using Commands = std::vector<KernelCommand>;
    /// A function description's fields, or null for no such stage.
    using Fields = const char*;

    static constexpr uint32_t kSize = 256;

    // This body runs before the inherited members are destroyed, so work in flight ends while the
    // device and the queue still exist.
    ~RenderTest() override { sys::waitUntilIdle(); }

    // Null gives no function, so the descriptor's stage stays empty. Other text is spliced in
    // behind the type: "a: 1" for a vertex function becomes {name: "main", type: Vertex, a: 1}.
    Ref<NYQFunction> function(const std::string& type, Fields fields) {
        return fields ? test::newFunction("{name: \"main\", type: " + type + ", " + fields + "}", device.get())
                      : nullptr;
    }

    // The two functions, the first color format and the depth format are overwritten in the
    // descriptor, so a caller can choose only the other fields, for example the sample count
    // through withSamples(). The descriptor is a copy, and the caller's own stays as it was.
    Pipeline pipeline(Fields vertex = "", Fields fragment = "", NYQRenderPipelineDescriptor descriptor = {}) {
        descriptor.vertexFunction = function("Vertex", vertex);
        descriptor.fragmentFunction = function("Fragment", fragment);
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        descriptor.depthAttachmentPixelFormat = kDepthFormatOfPass;
        return made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
    }

    static NYQRenderPipelineDescriptor withSamples(uint32_t count) {
        NYQRenderPipelineDescriptor descriptor;
        descriptor.rasterSampleCount = count;
        return descriptor;
    }

    // An attachment without a texture yields Invalid, which pipelineFor() then sets for every slot
    // that the pass leaves empty.
    static NYQPixelFormat formatOf(const NYQRenderPassAttachmentDescriptor& attachment) {
        return attachment.texture ? attachment.texture->pixelFormat() : NYQPixelFormat::Invalid;
    }

    /// A pipeline with the formats and the sample count of the pass's attachments.
    Pipeline pipelineFor(const NYQRenderPassDescriptor& pass, Fields vertex = "", Fields fragment = "") {
        // The sample count is the one the driver itself derives from the pass, so the pipeline
        // cannot disagree with it.
        NYQRenderPipelineDescriptor descriptor =
            withSamples(FramebufferDriverConfig(pass, 0).compilerConfig.rasterSampleCount);
        descriptor.vertexFunction = function("Vertex", vertex);
        descriptor.fragmentFunction = function("Fragment", fragment);
        for (size_t index = 0; index < kColorAttachmentCount; ++index) {
            descriptor.colorAttachments[index].pixelFormat = formatOf(pass.colorAttachments[index]);
        }
        descriptor.depthAttachmentPixelFormat = formatOf(pass.depthAttachment);
        descriptor.stencilAttachmentPixelFormat = formatOf(pass.stencilAttachment);
        return made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
    }

    // Null for `object` leaves out the object stage. The fragment stage is always present and,
    // unlike in pipeline(), can't be chosen.
    Pipeline meshPipeline(Fields object = "", Fields mesh = "", NYQMeshRenderPipelineDescriptor descriptor = {}) {
        descriptor.objectFunction = function("Object", object);
        descriptor.meshFunction = function("Mesh", mesh);
        descriptor.fragmentFunction = function("Fragment", "");
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        descriptor.depthAttachmentPixelFormat = kDepthFormatOfPass;
        return made(device->newRenderPipelineStateWithMeshDescriptor(descriptor, &error));
    }

    /// A buffer in an allocation of its own, so that a resource list tells it from others.
    Ref<NYQBuffer> newBuffer(uint64_t length = 1 << 20) { return device->newBufferWithLength(length); }

    /// One cleared and stored attachment of kSize x kSize.
    NYQRenderPassDescriptor plainPass() {
        // Each call makes a new texture. A test that renders into the same image twice must keep
        // the descriptor and encode with it again.
        NYQTextureDescriptor descriptor = plainTexture(NYQPixelFormat::RGBA8, kSize, kSize);
        descriptor.usage = NYQTextureUsageRenderTarget;
        NYQRenderPassDescriptor pass;
        attachmentOf(pass, 0) = {.texture = device->newTextureWithDescriptor(descriptor),
                                 .loadAction = NYQLoadAction::Clear,
                                 .storeAction = NYQStoreAction::Store};
        return pass;
    }

    /// Commits `commandBuffer`, and replaces it by a new one.
    Commands submit() {
        // The wait comes before the recorder is read, so that the submission has arrived by then.
        // A committed command buffer takes no more encoders, hence the new one for the next pass.
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
        commandBuffer = queue->commandBuffer();
        return test::segmentsOf(recorder.last());
    }

    // The encoder has to be ended before submit() commits. Whatever the test encoded into
    // `commandBuffer` beforehand goes out together with this pass.
    Commands encode(const NYQRenderPassDescriptor& pass, sys::FunctionRef<void(Encoder&)> body) {
        const Ref<Encoder> encoder = commandBuffer->renderCommandEncoderWithDescriptor(pass);
        body(*encoder);
        encoder->endEncoding();
        return submit();
    }
    /// The plain pass, with the pipeline bound.
    Commands encode(const Pipeline& state, sys::FunctionRef<void(Encoder&)> body) {
        // Capturing by reference is enough, because the other encode() calls the body before it
        // returns.
        return encode(plainPass(), [&](Encoder& encoder) {
            encoder.setRenderPipelineState(state.get());
            body(encoder);
        });
    }

    // `start` comes back as the draw's vertexStart, so distinct values let drawnSteps() tell the
    // draws apart.
    static void drawTriangle(Encoder& encoder, uint32_t start = 0) {
        encoder.drawPrimitives(NYQPrimitiveType::Triangle, start, 3);
    }

    Ref<NYQError> error;

    // The argument is evaluated before the body runs, so `error` is already filled in when it is
    // read here. A null state must come with an error, whose description becomes the message.
    Pipeline made(Pipeline state) const {
        if (!state) {
            throw std::runtime_error("no pipeline: " + error->localizedDescription());
        }
        return state;
    }
};

}  // namespace ZQV
