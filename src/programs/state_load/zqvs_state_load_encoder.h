// A variant's state-load program, which fills the shader's registers, loads its code and calculates its constants.
// Built once, as a template. Each draw or dispatch copies it, and patches in the addresses of its own arguments.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "hardware/isa/zqvs_flow_instructions.h"
#include "hardware/isa/zqvs_profile_control.h"
#include "hardware/isa/zqvs_state_instructions.h"
#include "programs/arguments/zqvs_program_row.h"
#include "programs/state_load/zqvs_state_load_register.h"

namespace ZQV {

/// What a draw or dispatch changes in the instructions that set up local memory (SPECLM) and load the shader.
struct LdShdrTransform {
    std::optional<ShaderAllocation> allocation{};
    std::optional<uint64_t> specLM{};  ///< The result of SpecLM::encode().
};

LdShdrTransform LdShdrTransformFragment(uint32_t imageBlockBytes, uint32_t samples, uint32_t tileWidth,
                                        uint32_t tileHeight, uint32_t localBytes);

class ESLStateLoadEncoderGen2 {
public:
    class EslBuilder;
    using Register = ESLInstructionEncoderGen3::Register;

    /// Added to a buffer's index if its address is in the application's buffer table, and not in the driver's.
    static constexpr uint32_t kUserTable = 0x20000000;
    static constexpr size_t constCalcInlineThreshold = 256;

    /// Two 8-byte instructions at `offset` load the halves of an address: that of buffer `index`, plus `addend`.
    struct BufferPointer {
        uint32_t addend;
        uint32_t index;
        uint32_t offset;
    };
    /// The 8-byte instruction at `offset` loads the 32-bit word `index` of the driver's argument table.
    struct DriverArgumentPatch {
        uint32_t index;
        uint32_t offset;
    };

    explicit ESLStateLoadEncoderGen2(ProgramVariantType type);

    // Set `loadShaderForm` before the first appendLdshdr(), and `loadShader` and `trailerValue` before finish().
    LoadShaderEmitType loadShaderForm = LoadShaderEmitType::WithSpecLM;
    LoadShader loadShader;
    uint16_t trailerValue = 0;

    /// Appends nothing if no form of the instruction can hold its operands.
    template <typename Instruction>
    void appendInstruction(const Instruction& instruction) {
        uint8_t scratch[sizeof(InstructionBits)];
        if (uint8_t* end = instruction.emit(scratch)) {
            bytes_.insert(bytes_.end(), scratch, end);
        }
    }
    void appendLdshdr();
    void appendStateLoaderInstructions(const ProfileControlProgram& global, const USCProfileControlGen1* perProgram);
    void addBufferPointerLoad(Register reg, uint32_t addend, uint32_t index);
    void addDriverArgumentLoad(Register reg, uint32_t index);
    void addGatherAddressLoad(Register reg);

    /// The program is `code[start, end)`, or the rest of `code` when `end` is not above `start`.
    void setConstantCalculationProgramInfo(uint32_t start, uint32_t end, uint64_t address,
                                           std::span<const uint8_t> code, bool neverInline);
    void finish();

    /// Keeps emitUscStateLoad() from reading beyond tables of these sizes. Registers for values beyond them receive 0.
    void dropPatchesOutside(size_t userBufferBytes, size_t driverTableBytes);
    /// Writes the changed `loadShader` into the finished program. Before finish(), this does nothing.
    void reemitLoadShader();

    /// Writes the program of one draw or dispatch and returns its end. Registers for values of a null table receive 0.
    uint8_t* emitUscStateLoad(uint8_t* dst, uint64_t gatherAddress, const void* userBuffers, const void* driverTable,
                              const LdShdrTransform& transform = {}) const;

    ProgramVariantType type() const { return type_; }
    /// How many bytes of `userBuffers` emitUscStateLoad() may read.
    uint32_t userBufferBytes() const { return userBufferBytes_; }
    std::span<const uint8_t> bytes() const { return bytes_; }
    uint32_t size() const { return narrow<uint32_t>(bytes_.size()); }
    std::optional<uint32_t> loadShaderOffset() const { return loadShaderOffset_; }
    std::optional<uint32_t> gatherPatchOffset() const { return gatherPatchOffset_; }
    std::optional<uint32_t> inlineCodeOffset() const { return inlineCodeOffset_; }

private:
    void appendAddressPlaceholder(Register reg);
    void appendEnding();

    ProgramVariantType type_;
    bool finished_ = false;
    std::vector<uint8_t> bytes_;

    std::vector<BufferPointer> userBufferPointers_;
    uint32_t userBufferBytes_ = 0;
    std::vector<BufferPointer> driverBufferPointers_;
    std::vector<DriverArgumentPatch> driverArguments_;
    std::optional<uint32_t> gatherPatchOffset_;
    std::optional<uint32_t> loadShaderOffset_;

    std::vector<uint8_t> inlineCode_;
    std::optional<uint32_t> inlineCodeOffset_;
    uint64_t continuationAddress_ = kNoContinuation;
};

}  // namespace ZQV
