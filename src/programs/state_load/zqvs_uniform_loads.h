// From where a program's uniform registers are loaded. Holds no addresses, so it also serves copies of the program.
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

/// Where `count` uniform registers get their values. An indirect source doesn't hold the values, but has a pointer to
/// them at `pointerOffset`.
struct UniformData {
    UniformSource source;
    uint32_t offset = 0;  ///< The byte offset of the first value in the source buffer or DataRegion.
    /// The index of the buffer's address in an argument table. For an ABIBuffer, the register that holds the address.
    uint32_t buffer = 0;
    uint32_t pointerOffset = 0;
    DataRegion region = DataRegion::Constants;
    uint64_t addressTag = 0;  ///< If not 0, replaces bits 40 to 63 of a loaded address.
    uint32_t destination = 0;
    uint32_t count = 0;
};

class UniformLoads {
public:
    /// For draws and dispatches that are not in an indirect command buffer.
    static UniformLoads direct(const ProgramRow& row, const ZQKDeserializedReply& reply,
                               const ProgramBindingRemap& remap);

    /// For commands of an indirect command buffer. Empty if the program needs a value that they can't load.
    static std::optional<UniformLoads> executeIndirect(const ProgramRow& row, const ZQKDeserializedReply& reply,
                                                       const ProgramBindingRemap& remap);

    /// Appends the instructions that fill the uniform registers and load the shader.
    void emit(ESLStateLoadEncoderGen2::EslBuilder& builder, const DataAddresses& addresses) const;

private:
    UniformLoads(std::vector<UniformData> loads, const ZQKDeserializedReply& reply, ConstantMapping mapping);

    enum class Pass { All, MemoryLoads, Immediates };
    void emitPass(ESLStateLoadEncoderGen2::EslBuilder& builder, const DataAddresses& addresses, Pass pass) const;

    std::vector<UniformData> loads_;
    /// The 16-bit halves of uniform registers that the calculation of the shader's constants reads, in ascending order.
    std::vector<uint32_t> halves_;
    ConstantMapping mapping_;
};

}  // namespace ZQV
