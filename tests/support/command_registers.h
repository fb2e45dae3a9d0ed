// Finds the registers with which a shader starts, and the sampler among its arguments.
#pragma once

#include "device/objects/zqva_sampler.h"
#include "tests/support/state_load_decoder.h"
#include "tests/support/submission_decoder.h"

namespace nyxel::test {

/// The registers with which a shader starts, after its state-load program at `program`. For a command in an indirect
/// command buffer, `prologue` traces the state-load program that ran once, before the buffer's first command. The
/// shader has the local memory that was set up last.
inline StateLoadTrace registersBehind(const StateLoadTrace& prologue, const KernelCommand& command, uint64_t program) {
    StateLoadTrace trace;
    trace.abiBuffers = prologue.abiBuffers;
    trace.localMemory = prologue.localMemory;
    while (!trace.shaderAddress) {
        const auto localMemory = trace.localMemory;
        trace = traceStateLoad(command.memoryFrom(program),
                               {.readMemory = [&](uint64_t address) { return command.read<uint32_t>(address); },
                                .abiBuffers = trace.abiBuffers,
                                .mayBeUnfinished = prologue.branchTarget != 0});
        trace.localMemory = trace.localMemory ? trace.localMemory : localMemory;
        program = trace.branchTarget != 0 ? trace.branchTarget : prologue.branchTarget;
    }
    return trace;
}

/// Whether a shader's arguments contain the sampler, and with `takesBorderColor` also its custom border colour.
inline bool findsSampler(const KernelCommand& command, const StateLoadTrace& registers, const NYQSamplerState* sampler,
                         bool takesBorderColor) {
    const size_t size = takesBorderColor ? sizeof(ZQV::SamplerEntry) : sizeof(uint64_t);
    const auto found = command.read<ZQV::SamplerEntry>(registers.uniforms.at(0).address - size);
    if (!sampler) {
        return found.word == 0;
    }
    const ZQV::SamplerGen3& bound = ZQV::ZQVQ7TFamilySampler::implOf(*sampler);
    return found.word == bound.word() && (!takesBorderColor || found.borderColor == bound.borderColor());
}

}  // namespace nyxel::test
