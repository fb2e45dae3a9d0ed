// A ring of records in a profiling tool's memory. An encoder writes one for each program that it runs.
#pragma once

#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_program_info_record.h"
#include "programs/variants/zqvs_program_variant.h"

namespace ZQV {

struct ProgramInfoRing {
    /// Adds a record, in place of the oldest if the ring is full.
    void write(const Device& device, ProgramInfoRecord::Tag tag, const ProgramVariant& program,
               uint32_t encoderIdentifier, uint32_t invocation) {
        if (!records || capacity == 0) {
            return;
        }
        const auto [first, second] = device.shaderSampling.isEmptyMapping() ? std::pair(invocation, encoderIdentifier)
                                                                            : std::pair(encoderIdentifier, invocation);
        const ProgramBlock& code = program.code();
        const ProgramInfoRecord record{
            ProgramInfoRecord::kTag(toUnderlying(tag)) | ProgramInfoRecord::kFirst.low(first), second, code.address(),
            code.address() + code.size()};
        storeUnaligned(static_cast<std::byte*>(records) + index * sizeof record, record);
        index = (index + 1) % capacity;
    }

    void* records = nullptr;
    uint32_t capacity = 0;
    uint32_t index = 0;
};

}  // namespace ZQV
