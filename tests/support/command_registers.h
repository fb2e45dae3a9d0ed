// The initial registers of an indirect command's programs, and the arguments that any program gets.
#pragma once

#include "device/objects/zqva_sampler.h"
#include "tests/support/state_load_decoder.h"
#include "tests/support/submission_decoder.h"

namespace nyxel::test {

/// Returns the registers with which a draw's or dispatch's shader starts, after its state-load program at `program`.
/// For an indirect command, `prologue` is the trace of the state-load program that ran before all commands of the
/// execution.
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

/// Whether a program gets the sampler, which lies just before the buffer in slot 0. With `takesBorderColor`, the
/// sampler's custom border colour must follow its descriptor.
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
