// A device, replies from function descriptions, and what the state loader makes of a variant's programs.
#pragma once

#include "hardware/zqvs_reply_metadata.h"
#include "platform/travik/memory/address_space.h"
#include "programs/variants/zqvs_driver_variants.h"
#include "programs/variants/zqvs_geometry_variants.h"
#include "tests/support/compiled_function.h"
#include "tests/support/device_fixture.h"
#include "tests/support/every_variant.h"
#include "tests/support/record_words.h"
#include "tests/support/state_load_decoder.h"

#include <gmock/gmock.h>

#include <deque>

namespace ZQV {

using test::BoundProgram;
using test::StateLoadTrace;
using test::VariantKind;
using testing::ElementsAre;

class VariantTest : public DeviceTest {
protected:
    /// The reply to a description with these fields. A variant of any kind can be built from it.
    const ZQKDeserializedReply& compile(const std::string& fields) {
        return compiled_.emplace_back(ComputeProgramKey(), "{name: \"f\", " + fields + "}").reply();
    }

    template <class Variant>
    std::unique_ptr<Variant> make(const ProgramRow& row, const ZQKDeserializedReply& reply,
                                  const VariantOptions& options = {}) {
        const auto kind = std::ranges::find(test::everyVariantKind(), &row, [](const auto& each) { return &each.row; });
        return std::unique_ptr<Variant>(static_cast<Variant*>(kind->make(core, reply, options).release()));
    }

    /// The memory from there to the end of its allocation. Empty where nothing is mapped.
    std::span<const uint8_t> bytesAt(GpuAddress address) {
        const std::optional<TravikMappedRange> range = core.deviceRef.addressSpace().resolve(address);
        return range ? std::span<const uint8_t>(range->bytes, range->size) : std::span<const uint8_t>();
    }

    template <class T = uint32_t>
    T read(GpuAddress address) {
        return bytesAt(address).size() >= sizeof(T) ? loadUnaligned<T>(bytesAt(address).data()) : T{};
    }

    StateLoadTrace trace(const BoundProgram& bound) {
        const auto readMemory = [&](GpuAddress address) {
            const uint64_t word = (address - BoundProgram::kBlockAddress) / 4;
            return word < bound.block.size() ? bound.block[word] : read(address);
        };
        return test::traceStateLoad(
            bound.program, {.readMemory = readMemory, .inlineCodeOffset = bound.view.encoder.inlineCodeOffset()});
    }

    static constexpr GpuAddress abiBuffer(uint32_t number) { return 0x7100000000 + (uint64_t{number} << 20); }

    /// Every word of an ABI buffer reads as the low half of its own address.
    StateLoadTrace traceIndirect(const ProgramVariant& variant) {
        test::StateLoadInputs inputs{.readMemory = [&](GpuAddress address) {
            return address >= abiBuffer(0) && address < abiBuffer(16) ? static_cast<uint32_t>(address) : read(address);
        }};
        for (const uint32_t number : {2, 4, 6, 8, 12, 14}) {
            inputs.abiBuffers[number] = abiBuffer(number);
        }
        return test::traceStateLoad(bytesAt(variant.esl_state.indirectProgramAddress()), inputs);
    }

    const VariantOptions indirect{.supportIndirectCommandBuffers = true};

private:
    std::deque<test::CompiledFunction> compiled_;
};

using test::wordsOf;

}  // namespace ZQV
