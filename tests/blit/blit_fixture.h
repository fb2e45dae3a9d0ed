// Encodes blits through the interface, and decodes what the kernel receives.
#pragma once

#include "tests/support/blit_decoder.h"
#include "tests/support/full_heap.h"
#include "tests/support/texture_fixture.h"

#include <nyxel/command_queue.h>
#include <nyxel/command_queue4.h>
#include <nyxel/compute_encoder4.h>
#include <nyxel/residency_set.h>

#include <gmock/gmock.h>

namespace ZQV {

template <class Member>
auto each(const DecodedBlits& blits, Member member) {
    std::vector<std::decay_t<std::invoke_result_t<Member, const DecodedBlit&>>> values;
    for (const DecodedBlit& blit : blits) {
        values.push_back(std::invoke(member, blit));
    }
    return values;
}

class BlitTest : public TextureTest {
protected:
    /// The classic encoder has the legacy back end, unless the process has asked for the other.
    enum class Generation { Classic, Newer };

    template <class Encode>
    DecodedBlits classic(Encode encode, const NYQBlitPassDescriptor& descriptor = {}) {
        const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
        const Ref<NYQBlitCommandEncoder> encoder = commandBuffer->blitCommandEncoderWithDescriptor(descriptor);
        encode(*encoder);
        encoder->endEncoding();
        commandBuffer->commit();
        expectCommandsInOrder();
        return decodeLast();
    }
    template <class Encode>
    DecodedBlits newer(Encode encode) {
        const DecodedBlits blits = newerCommands([&](NYQ4CommandBuffer& commandBuffer) {
            const Ref<NYQ4ComputeCommandEncoder> encoder = commandBuffer.computeCommandEncoder();
            encode(*encoder);
            encoder->endEncoding();
        });
        expectCommandsInOrder();
        return blits;
    }
    template <class Encode>
    DecodedBlits on(Generation generation, Encode encode) {
        return generation == Generation::Classic ? classic(encode) : newer(encode);
    }
    DecodedBlits newerCommands(sys::FunctionRef<void(NYQ4CommandBuffer&)> encode);

    /// Fails where a barrier is missing. In the newer interface the application orders the blits of plain memory.
    DecodedBlits decode(const TravikSubmission& submission, bool withPlainMemory = true);
    DecodedBlits decodeLast() { return decode(submissions.last()); }
    std::vector<test::KernelCommand> segments() const { return test::segmentsOf(submissions.last()); }

    Ref<NYQTexture> newTexture(const NYQTextureDescriptor& descriptor) {
        return device->newTextureWithDescriptor(descriptor);
    }
    Ref<NYQTexture> newMultisampled(NYQPixelFormat format, uint64_t samples, bool compressed);
    static NYQTextureDescriptor compressedTexture(uint64_t width, uint64_t height, bool mipmapped = false,
                                                  NYQPixelFormat format = NYQPixelFormat::RGBA8) {
        return NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(format, width, height, mipmapped);
    }

    /// Every command lists the heap's first chunk. The blits' programs lie in later ones, so that a command which
    /// forgets to list a program is found out.
    test::FullHeap firstCode{core.heaps.code};
    CompilerProbe probe;
    test::SubmissionRecorder submissions;
    const Ref<NYQCommandQueue> queue = device->newCommandQueue();
    const Ref<NYQ4CommandQueue> newerQueue = device->newNYQ4CommandQueue();
    /// What command buffers of the newer generation can use. They see what has been added when they begin.
    const Ref<NYQResidencySet> residency = device->newResidencySetWithDescriptor({});
    const Ref<NYQBuffer> buffer = device->newBufferWithLength(1 * MiB);
    const GpuAddress base = buffer->gpuAddress();

private:
    /// Those of one encoder run one after the other, whichever back end they come from.
    void expectCommandsInOrder() const;

    BlitDecoder decoder_{*device, probe};
};

}  // namespace ZQV
