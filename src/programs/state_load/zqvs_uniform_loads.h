// What a program's uniform registers must hold, as the compiler's load records say. The program's own data is named by
// region and not by address, so that a copy of the program can build its state-load programs from the same loads.
#pragma once

#include "compiler/remap/zqvs_bind_points.h"
#include "programs/arguments/zqvs_program_row.h"
#include "programs/state_load/zqvs_state_load_encoder.h"

#include <array>
#include <vector>

namespace ZQV {

struct ProgramBindingRemap;
class ZQKDeserializedReply;

enum class DataRegion : uint8_t { Constants, SamplerWords, SamplerTable };
using DataAddresses = std::array<GpuAddress, 3>;

enum class UniformSource : uint8_t {
    Data,
    DataAddress,  ///< The address of a DataRegion, not its contents.
    GatherBuffer,
    UserBuffer,
    IndirectUserBuffer,
    ConstantSpace,
    IndirectConstantSpace,
    ABIBuffer,
    IndirectABIBuffer,
    ABIBufferBase,
};

/// `count` registers from `destination` on. An indirect source reads a pointer at `pointerOffset` first.
struct UniformData {
    UniformSource source;
    uint32_t offset = 0;  ///< In bytes.
    uint32_t buffer = 0;  ///< A bind-point word, or the number of an ABI buffer.
    uint32_t pointerOffset = 0;
    DataRegion region = DataRegion::Constants;
    uint64_t addressTag = 0;  ///< If not 0, replaces the address's bits from 40 up.
    uint32_t destination = 0;
    uint32_t count = 0;
};

class UniformLoads {
public:
    /// For draws and dispatches, which have an argument block.
    static UniformLoads direct(const ProgramRow& row, const ZQKDeserializedReply& reply,
                               const ProgramBindingRemap& remap);

    /// For the commands of an indirect command buffer. Empty, after a message, when a value is out of their reach.
    static std::optional<UniformLoads> executeIndirect(const ProgramRow& row, const ZQKDeserializedReply& reply,
                                                       const ProgramBindingRemap& remap);

    /// Writes all loads, the load-shader slot and the profile-control step.
    void emit(ESLStateLoadEncoderGen2::EslBuilder& builder, const DataAddresses& addresses) const;

private:
    UniformLoads(std::vector<UniformData> loads, const ZQKDeserializedReply& reply, ConstantMapping mapping);

    enum class Pass { All, MemoryLoads, Immediates };
    void emitPass(ESLStateLoadEncoderGen2::EslBuilder& builder, const DataAddresses& addresses, Pass pass) const;

    std::vector<UniformData> loads_;
    /// The register halves that the constant calculation reads, sorted.
    std::vector<uint32_t> halves_;
    ConstantMapping mapping_;
};

}  // namespace ZQV
