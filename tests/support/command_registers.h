// The registers that the programs of an indirect command start with.
#pragma once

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

}  // namespace nyxel::test
