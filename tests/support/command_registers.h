// The registers that the programs of an indirect command start with, and what any program is handed beside them.
#pragma once

#include "device/objects/zqva_sampler.h"
#include "tests/support/state_load_decoder.h"
#include "tests/support/submission_decoder.h"

namespace nyxel::test {

/// `prologue` is that of the execution: it has left addresses for the command, and names the pipeline's program if the
/// command has none of its own. `program` is the command's. Without a prologue, it may be that of any draw or dispatch.
inline StateLoadTrace registersBehind(const StateLoadTrace& prologue, const KernelCommand& command, uint64_t program) {
    StateLoadTrace trace;
    trace.abiBuffers = prologue.abiBuffers;
    while (!trace.shaderAddress) {
        trace = traceStateLoad(command.memoryFrom(program),
                               {.readMemory = [&](uint64_t address) { return command.read<uint32_t>(address); },
                                .abiBuffers = trace.abiBuffers,
                                .mayBeUnfinished = prologue.branchTarget != 0});
        program = trace.branchTarget != 0 ? trace.branchTarget : prologue.branchTarget;
    }
    return trace;
}

/// Whether a program gets its only sampler, whose words lie in front of the address of buffer 0. The sampler has a
/// custom border colour, which comes along if the program was compiled for such.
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
