/*
 * Retraces in memory what the GPU does when a shader calls through an intersection function
 * buffer. One path leads from the caller's registers to the table's first entry and the state-load
 * program of the driver's shader, the other to the function's record, its code and its constant.
 * The result joins both with the stack that the command reserves.
 */
#include "tests/support/function_buffer_call.h"

#include "hardware/isa/zqvs_flow_instructions.h"
#include "hardware/isa/zqvs_move_instructions.h"
#include "hardware/shader/zqvs_dispatch_entry.h"

namespace nyxel::test {
namespace {

using namespace ZQV;

/// In tests, a function's code only loads a hash that makes it unique, then the address of the function's constants.
uint32_t constantOfFunctionAt(const KernelCommand& command, GpuAddress code) {
    constexpr size_t kDigestWords = 8;
    std::span<const uint8_t> rest = command.memoryFrom(code);
    std::vector<uint32_t> immediates;
    // Collects immediates up to the first instruction of another kind, which must be the return.
    // The count must be exact: eight hash words, then the low and high halves of the address.
    while (const auto load = ZQVUvraInstruction_LDIMM::decode(rest.data(), rest.size())) {
        immediates.push_back(load->imm);
        rest = rest.subspan(load->encodedSize());
    }
    if (immediates.size() != kDigestWords + 2 || !kReturnInstruction.matches(rest.data(), rest.size())) {
        failDecoding("no function that returns to its caller lies at 0x%lx", code);
    }
    // The high half is widened before the shift, since shifting a 32-bit value by 32 is undefined.
    return command.read<uint32_t>(immediates[kDigestWords] | GpuAddress{immediates[kDigestWords + 1]} << 32);
}

}  // namespace

FunctionBufferCall followFunctionBufferCall(const FunctionBufferCaller& caller, uint64_t function) {
    constexpr uint32_t kThreads = 32;
    constexpr uint32_t kPageBytes = 4096;
    constexpr uint64_t kRecordBytes = 64;
    const KernelCommand& command = caller.command;

    // An intersection function table's handle contains the low half of its address. All tables share the high half.
    const GpuAddress table = (caller.rays.intersectionTable & ~GpuAddress{UINT32_MAX}) | caller.registers.pointer(2)
                                                                                             << 7;
    // The register holds the table's address in units of 128 bytes, so 0x10 there means 0x800.
    // Only the first entry is read.
    const auto entry = command.read<IntersectionDispatchEntry>(table);
    if (!entry.kValid.get(entry.high)) {
        failDecoding("the table at 0x%lx has an empty entry", table);
    }
    // The mask leaves only the program's address from the entry's low word. The trace needs
    // `readMemory` for values that the program loads from memory.
    const StateLoadTrace program =
        traceStateLoad(command.memoryFrom(entry.low & entry.kProgramDiv64.mask),
                       {.readMemory = [&](uint64_t address) { return command.read<uint32_t>(address); }});

    // `function` is an index here: function 3 has its record 192 bytes after the start of the
    // list. The record begins with the code address.
    const GpuAddress record = caller.registers.pointer(0) + kRecordBytes * function;
    // The reserve is given in pages per core, which 32 threads share: 2 pages give each thread 256
    // bytes.
    return {.driverProgram = program.shaderAddress.value_or(0),
            .stackBytes = program.spillWords * uint32_t{sizeof(uint32_t)},
            .reservedStackBytes = caller.spill.rtPagesPerCore * kPageBytes / kThreads,
            .constant = constantOfFunctionAt(command, command.read<GpuAddress>(record))};
}

}  // namespace nyxel::test
