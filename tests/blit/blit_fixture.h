// Encodes blits through the interface, and turns what the kernel receives back into the programs that run, each with
// its key, its grid and the tables that its arguments were gathered from.
#pragma once

#include "hardware/blit/zqvs_blit_programs.h"
#include "hardware/blit/zqvs_blit_records.h"
#include "platform/compiler_service/probe.h"
#include "programs/variants/zqvs_program_variant.h"
#include "tests/support/fast_render_decoder.h"
#include "tests/support/texture_fixture.h"

#include <nyxel/command_queue.h>
#include <nyxel/command_queue4.h>
#include <nyxel/compute_encoder4.h>

#include <gmock/gmock.h>

namespace ZQV {

using Program = _ZQKStreamToken;

struct DecodedBlit {
    template <class Table>
    Table driver() const {
        return test::readAt<Table>(tables[toUnderlying(SectionType::Driver)], 0);
    }
    /// Of a program of the hardware back end.
    template <class Table>
    Table arguments() const {
        return test::readAt<Table>(tables[toUnderlying(SectionType::Buffers)], 0);
    }
    GpuAddress buffer(uint32_t slot) const;
    template <class Record>
    Record recordAt(uint32_t slot) const {
        return command.read<Record>(buffer(slot));
    }

    test::KernelCommand command;
    Program program = Program::End;  ///< End for a command that draws nothing.
    uint32_t key = 0;
    CDM::Extent grid{};
    CDM::Extent threadgroup{};
    /// The barrier words since the last blit, of its own command.
    std::vector<uint32_t> barriersBefore{};
    std::vector<uint32_t> barriersAfter{};  ///< Only for the last blit of a command.
    test::FastRenderPrimitive primitive{};
    bool isPipeline = false;
    std::array<std::vector<uint8_t>, kSectionCount> tables{};
};
using DecodedBlits = std::vector<DecodedBlit>;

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
    /// The classic encoder has the hardware back end, unless the process has asked for the other.
    enum class Generation { Classic, Newer };

    template <class Encode>
    DecodedBlits classic(Encode encode, const NYQBlitPassDescriptor& descriptor = {}) {
        const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
        const Ref<NYQBlitCommandEncoder> encoder = commandBuffer->blitCommandEncoderWithDescriptor(descriptor);
        encode(*encoder);
        encoder->endEncoding();
        commandBuffer->commit();
        return decodeLast();
    }
    template <class Encode>
    DecodedBlits newer(Encode encode) {
        return newerCommands([&](NYQ4CommandBuffer& commandBuffer) {
            const Ref<NYQ4ComputeCommandEncoder> encoder = commandBuffer.computeCommandEncoder();
            encode(*encoder);
            encoder->endEncoding();
        });
    }
    template <class Encode>
    DecodedBlits on(Generation generation, Encode encode) {
        return generation == Generation::Classic ? classic(encode) : newer(encode);
    }
    DecodedBlits newerCommands(sys::FunctionRef<void(NYQ4CommandBuffer&)> encode);

    DecodedBlits decode(const TravikSubmission& submission);
    DecodedBlits decodeLast() { return decode(submissions.last()); }
    std::vector<test::KernelCommand> segments() const { return test::segmentsOf(submissions.last()); }

    Ref<NYQTexture> newTexture(const NYQTextureDescriptor& descriptor) {
        return device->newTextureWithDescriptor(descriptor);
    }
    Ref<NYQTexture> newMultisampled(NYQPixelFormat format, uint64_t samples, bool compressed);
    static NYQTextureDescriptor compressedTexture(uint64_t width, uint64_t height, bool mipmapped = false) {
        return NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, width, height,
                                                                        mipmapped);
    }

    CompilerProbe probe;
    test::SubmissionRecorder submissions;
    const Ref<NYQCommandQueue> queue = device->newCommandQueue();
    const Ref<NYQ4CommandQueue> newerQueue = device->newNYQ4CommandQueue();
    const Ref<NYQBuffer> buffer = device->newBufferWithLength(1 * MiB);
    const GpuAddress base = buffer->gpuAddress();

private:
    struct KnownProgram {
        Program program;
        uint32_t key;
        const ProgramVariant* variant;
        bool isPipeline;
    };

    void learnPrograms();
    DecodedBlit decodeProgram(const test::KernelCommand& command, GpuAddress stateLoad) const;
    void decodeKernels(const test::KernelCommand& command, DecodedBlits& blits) const;

    std::map<GpuAddress, KnownProgram> programs_;
};

}  // namespace ZQV
