// Encodes passes in parts: by the sub-encoders of a parallel encoder, or over several command buffers.
#pragma once

#include "render/encoder/zqva_sampled_render_encoder.h"
#include "tests/render/render_fixture.h"

#include <nyxel/command_queue4.h>
#include <nyxel/render_encoder4.h>

namespace ZQV {

inline constexpr NYQ4RenderEncoderOptions kSuspending = NYQ4RenderEncoderOptionSuspending;
inline constexpr NYQ4RenderEncoderOptions kResuming = NYQ4RenderEncoderOptionResuming;

inline RenderContext& contextOf(NYQRenderCommandEncoder& encoder) {
    auto& driverEncoder = static_cast<ZQVQ7TFamilyRenderContext&>(encoder);
    driverEncoder.isEncoding();  // A sub-encoder begins with its first call.
    return *driverEncoder.getImpl();
}
inline RenderContext& contextOf(NYQ4RenderCommandEncoder& encoder) {
    return *static_cast<ZQVQ7TFamilyRenderContext_nyqnext&>(encoder).getImpl();
}

class PassPartsTest : public RenderTest {
public:
    /// A draw is known by its first vertex.
    void drawNumber(auto& encoder, uint32_t number) {
        // The pipeline has to match the sample count of the pass being encoded, so it is chosen
        // from the encoder's own framebuffer. A count of 4 takes the multisampled pipeline and any
        // other count the plain one.
        const bool isMultisampled = contextOf(encoder).framebuffer.rasterSampleCount == 4;
        encoder.setRenderPipelineState((isMultisampled ? multisampled : plain).get());
        encoder.drawPrimitives(NYQPrimitiveType::Triangle, number, 3);
    }

    // Gives one entry per command, in order. A command that is not a render command keeps an empty
    // entry, so the indices of the result are those of the commands. One render command with draws
    // 0 and 1 yields {{0, 1}}.
    static std::vector<Words> drawNumbersOf(const Commands& commands) {
        std::vector<Words> passes;
        for (const KernelCommand& command : commands) {
            Words& numbers = passes.emplace_back();
            if (command.head().kind == SegmentKind::Render) {
                for (const RenderStep& draw : test::drawsOf(command)) {
                    numbers.push_back(draw.as<VDM::Draw>().vertexStart);
                }
            }
        }
        return passes;
    }

    /// Adds a newer command buffer to the next commit.
    void addBuffer(sys::FunctionRef<void(NYQ4CommandBuffer&)> body) {
        NYQ4CommandBuffer& buffer = *pending.emplace_back(device->newCommandBuffer());
        // The buffers share a single allocator. Each one is begun and ended within this call, so
        // no two of them are recording from it at once.
        buffer.beginCommandBufferWithAllocator(allocator.get());
        body(buffer);
        buffer.endCommandBuffer();
    }

    void drawPart(NYQ4CommandBuffer& buffer, NYQ4RenderEncoderOptions options, uint32_t number) {
        const auto encoder = buffer.renderCommandEncoderWithDescriptor(pass, options);
        EXPECT_EQ(encoder->isMergeable(), options != 0);
        drawNumber(*encoder, number);
        encoder->endEncoding();
    }
    void addPart(NYQ4RenderEncoderOptions options, uint32_t number) {
        addBuffer([&](NYQ4CommandBuffer& buffer) { drawPart(buffer, options, number); });
    }

    Commands commitPending() {
        std::vector<NYQ4CommandBuffer*> buffers;
        std::ranges::transform(pending, std::back_inserter(buffers), [](const auto& buffer) { return buffer.get(); });
        // The recorder still holds what was submitted before, so its size is taken ahead of the
        // commit and only later entries are returned.
        const size_t earlier = recorder.all().size();
        newerQueue->commit(buffers);
        pending.clear();
        Commands commands;
        for (size_t index = earlier; index < recorder.all().size(); ++index) {
            std::ranges::copy(test::segmentsOf(recorder.all()[index]), std::back_inserter(commands));
        }
        return commands;
    }

    Commands encodeMerged(uint32_t count, auto body) {
        for (uint32_t part = 0; part < count; ++part) {
            addBuffer([&](NYQ4CommandBuffer& buffer) {
                const auto encoder = buffer.renderCommandEncoderWithDescriptor(
                    pass, (part != 0 ? kResuming : 0) | (part + 1 != count ? kSuspending : 0));
                body(*encoder, part);
                encoder->endEncoding();
            });
        }
        return commitPending();
    }

    /// The sub-encoders are used in reverse, as their order is that of their creation.
    Commands encodeParallel(uint32_t count, auto body) {
        const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
        std::vector<Ref<Encoder>> encoders(count);
        // All sub-encoders exist before the first is used, which fixes their order independently
        // of the order of the calls below.
        std::ranges::generate(encoders, [&] { return parallel->renderCommandEncoder(); });
        // The test comes before the decrement, so a count of 3 visits 2, 1, 0, and a count of 0
        // visits nothing although the index is unsigned.
        for (uint32_t part = count; part-- > 0;) {
            body(*encoders[part], part);
            encoders[part]->endEncoding();
        }
        parallel->endEncoding();
        return submit();
    }

    // Both ways of encoding read this descriptor when they create their encoders, so a test has to
    // change it before it calls them.
    NYQRenderPassDescriptor pass = plainPass();
    Pipeline plain = pipeline();
    Pipeline multisampled = pipeline("", "", withSamples(4));
    Ref<NYQ4CommandAllocator> allocator = device->newCommandAllocator();
    Ref<NYQ4CommandQueue> newerQueue = device->newNYQ4CommandQueue();
    // Owns the command buffers from addBuffer until commitPending has committed them. Their order
    // here is the order in which they are committed.
    std::vector<Ref<NYQ4CommandBuffer>> pending;
};

}  // namespace ZQV
