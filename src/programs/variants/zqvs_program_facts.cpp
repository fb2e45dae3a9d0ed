/*
 * Turns a deserialized compiler reply into plain values that the rest of the program can read
 * without the reply's metadata tables. ProgramFacts first builds its CompileStatistics from the
 * same reply, then takes identity from the linker metadata, and sizes and flags from both the
 * program and the linker metadata. Optional parts of the reply are read only if present; otherwise
 * the fields keep the defaults from their declarations. Values that the reply doesn't supply, such
 * as unique_id and label, are set later by ProgramVariant.
 */
#include "programs/variants/zqvs_program_facts.h"

#include "compiler/reply/zqvs_compiler_reply.h"
#include "hardware/zqvs_reply_metadata.h"
#include "platform/system/clock.h"

namespace ZQV {
namespace {

using metadata::cString;
using metadata::itemOrZero;
using metadata::items;

void readCounters(CompileStatistics& statistics, const metadata::Counters& counters) {
    statistics.instructionCount = counters.instructions();
    statistics.uniformRegisterCount = counters.uniform_registers();
    statistics.aluCount = counters.alu();
    statistics.threadgroupAtomicCount = counters.threadgroup_atomics();
    statistics.threadgroupLoadCount = counters.threadgroup_loads();
    statistics.threadgroupStoreCount = counters.threadgroup_stores();
    statistics.deviceAtomicCount = counters.device_atomics();
    statistics.deviceLoadCount = counters.device_loads();
    statistics.deviceStoreCount = counters.device_stores();
    statistics.branchCount = counters.branches();
    statistics.textureReadCount = counters.texture_reads();
    statistics.textureWriteCount = counters.texture_writes();
    statistics.waitCount = counters.waits();
    statistics.fp16InstructionCount = counters.fp16_instructions();
    statistics.fp32InstructionCount = counters.fp32_instructions();
    statistics.int16InstructionCount = counters.int16_instructions();
    statistics.int32InstructionCount = counters.int32_instructions();
    statistics.spillsCount = counters.spills();
    statistics.threadgroupMemory = counters.threadgroup_memory();
}

}  // namespace

CompileStatistics::CompileStatistics(const ZQKDeserializedReply& reply) {
    const metadata::ProgramInfo& program = reply.programInfo();
    temporaryRegisterCount = program.temporary_registers();
    instructionCount = program.instruction_count();
    branchCount = program.branch_count();
    // This holds bytes, not a number of spills: ProgramFacts::invariantSpillBytes is read from the
    // same metadata field.
    threadInvariantSpillsCount = program.invariant_spill_bytes();
    // The counters section is optional. If present, its instruction and branch counts replace the
    // two just taken from the program info, so this step must come after them.
    if (const auto counters = reply.bytes(ReplySection::Counters); !counters.empty()) {
        readCounters(*this, metadata::rootOf<metadata::Counters>(counters));
    }

    // A non-empty list is what marks the phase as present, and only its first entry supplies the
    // register count.
    if (const auto& calculations = items(program.constant_calculations()); calculations.size() != 0) {
        constantCalculationPhasePresent = true;
        constantCalculationTemporaryRegisterCount = calculations[0]->temporary_registers();
    }

    const auto& named = metadata::rootOf<metadata::Telemetry>(reply.bytes(ReplySection::Telemetry));
    // Names and values are parallel lists, paired by index. The shorter one ends the loop: 3 names
    // with 2 values give 2 entries, and the last name is dropped.
    for (uint32_t index = 0; index < std::min(items(named.names()).size(), items(named.values()).size()); ++index) {
        telemetry.emplace_back(cString(items(named.names())[index]), itemOrZero(named.values(), index));
    }

    const uint64_t ticks = metadata::rootOf<metadata::CompileTime>(reply.bytes(ReplySection::CompileTime)).ticks();
    const sys::TimebaseInfo timebase = sys::timebaseInfo();
    // The timebase fraction turns ticks into nanoseconds, and 1e6 turns those into milliseconds.
    // With a timebase of 125/3, 24,000 ticks are 1,000,000 ns, so 1 ms. Working in double keeps
    // the fraction that integer division would cut off.
    compilationTime = static_cast<float>(static_cast<double>(ticks) * timebase.numer / timebase.denom / 1e6);

    const std::span<const uint8_t> text = reply.bytes(ReplySection::Remarks);
    // Copies up to the first zero byte, or the whole section if it has none, so trailing padding
    // doesn't end up in the string.
    remarks.assign(text.begin(), std::ranges::find(text, 0));
}

ProgramFacts::ProgramFacts(const ZQKDeserializedReply& reply) : compile_statistics(reply) {
    const metadata::ProgramInfo& program = reply.programInfo();
    const metadata::LinkerInfo& linker = reply.linkerInfo();

    function_id = linker.function_id();
    function_name = cString(linker.function_name());
    function_type = cString(linker.function_type());
    request_hash = cString(linker.request_hash());
    report_compiled_event = linker.reports_compiled_event();

    max_temporary_register_count = program.temporary_registers();
    total_spill_buffer_bytes = program.spill_bytes();
    base_spill_buffer_bytes = program.base_spill_bytes();
    invariantSpillBytes = program.invariant_spill_bytes();
    total_ipr_buffer_bytes = program.ipr_bytes();
    base_ipr_buffer_bytes = program.base_ipr_bytes();
    invariantIprBytes = program.invariant_ipr_bytes();
    lmSpillBytes = program.lm_spill_bytes();
    sgprLmBytes = program.sgpr_lm_bytes();
    threadLocalBytes = linker.thread_local_bytes();
    allowsLargeStack = linker.allows_large_stack();

    // Programs that don't trace rays keep the default payload and zero variants.
    if (program.traces_rays()) {
        ray_payload_size_align = metadata::rayPayloadOf(linker).record();
        ray_ifb_payload_variants = linker.ifb_payload_variants();
    }

    has_side_effects = metadata::hasSideEffects(program);
    has_texture_stores = program.has_texture_stores();
    reads_tgsrs = metadata::readsThreadgroupRegisters(program);
    // Any single reason is enough, so a program with one buffer and no side effects still counts.
    // The spill sizes and has_side_effects are read from this object and must be assigned before
    // this line.
    accessesMemory = total_spill_buffer_bytes != 0 || invariantSpillBytes != 0 || has_side_effects ||
                     items(program.buffers()).size() != 0 || program.accesses_memory();
    firstCommandFlag = program.sets_command_flag();
    secondCommandFlag = linker.sets_second_command_flag();

    writableTextures = metadata::writableTextures(linker);
    for (const uint32_t slot : items(program.promoted_buffers())) {
        // A slot that the index field of a binding word can't hold is skipped and never reaches
        // set().
        if (BindingWord::kIndex.fits(slot)) {
            promotedBuffers.set(slot);
        }
    }
    // Each 128-bit key is split over two lists, low half first. The list of low halves sets the
    // count, so 2 low halves with 1 high half give a second key whose high half is 0.
    for (uint32_t index = 0; index < items(linker.constant_sampler_keys()).size(); ++index) {
        constantSamplerKeys.push_back({itemOrZero(linker.constant_sampler_keys(), index),
                                       itemOrZero(linker.constant_sampler_keys_high(), index)});
    }
}

}  // namespace ZQV
