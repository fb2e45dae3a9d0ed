// Builds a state-load program, which fills a shader's uniform registers before the shader runs. Memory is read in
// rounds. A round loads values into general registers (the staging slots), waits once, and copies the values to uniform
// registers.
#pragma once

#include <map>

#include "programs/state_load/zqvs_state_load_encoder.h"

namespace ZQV {

/// Says which 16-bit halves of loaded words are also copied for the program that calculates the shader's constants.
struct ConstantProgramCopy {
    uint8_t mask = 0;    ///< The 16-bit halves to copy: two bits for each loaded word.
    uint16_t index = 0;  ///< The byte offset of the copied data in the input of the program that calculates constants.
};

/// In all methods, `dst` is the first uniform register to fill, and `count` is the number of registers. A load from
/// memory fills at most 4.
class ESLStateLoadEncoderGen2::EslBuilder {
public:
    static constexpr uint32_t kMaxLoadWords = 4;

    /// With `suppressWaits`, there is no separate wait for loaded values if the instructions that copy them can wait.
    EslBuilder(ESLStateLoadEncoderGen2& encoder, const ProfileControlProgram& globalProfileControl,
               const USCProfileControlGen1* profileControl = nullptr, bool suppressWaits = false);

    // Appends its instructions at once, unlike memory loads, which are queued until finishRound().
    void loadImmediate(uint32_t dst, uint32_t count, uint64_t value);
    // Loads a buffer's address as an immediate operand, which each draw or dispatch patches.
    void loadImmediateUserBuffer(uint32_t dst, uint32_t index, ConstantProgramCopy cprog = {});
    void loadImmediateDriverArgument(uint32_t dst, uint32_t argIndex, ConstantProgramCopy cprog = {});
    void loadABIBufferBase(uint32_t dst, uint32_t abi);
    /// Writes an arbitrary value to an unused register, as registers must be written in whole groups of four.
    void fillRegister(uint32_t dst);

    // Queued until finishRound(). Indirect loads first read an address at `offset`. Then they load the values that are
    // `indirectOffset` bytes after this address.
    void loadAbsolute(uint32_t dst, uint32_t count, uint64_t address, ConstantProgramCopy cprog = {});
    void loadFromGatherBuffer(uint32_t dst, uint32_t count, uint16_t offset, ConstantProgramCopy cprog = {});
    void loadFromUserBuffer(uint32_t dst, uint32_t count, uint32_t offset, uint32_t index,
                            ConstantProgramCopy cprog = {});
    void loadFromIndirectUserBuffer(uint32_t dst, uint32_t count, uint32_t offset, uint32_t indirectOffset,
                                    uint32_t index, ConstantProgramCopy cprog = {});
    void loadFromABIBuffer(uint32_t dst, uint32_t count, uint32_t offset, uint32_t abi, ConstantProgramCopy cprog = {});
    void loadFromIndirectBuffer(uint32_t dst, uint32_t count, uint32_t offset, uint32_t indirectOffset, uint32_t abi,
                                ConstantProgramCopy cprog = {});
    void loadFromSCS(uint32_t dst, uint32_t count, uint16_t offset, ConstantProgramCopy cprog = {});
    void loadFromIndirectSCS(uint32_t dst, uint32_t count, uint16_t offset, uint32_t indirectOffset,
                             ConstantProgramCopy cprog = {});

    /// Emits the queued loads. With `continueAfter`, also emits the instructions that wait for the loaded values and
    /// copy them to the shader's registers. Without it, the next call with `continueAfter` emits these instructions.
    void finishRound(bool continueAfter);
    /// Finishes all queued loads. Appends the instruction that loads the shader, unless finishRound() already has.
    void drain();

private:
    static constexpr uint32_t kFirstStagingSlot = 18;
    static constexpr uint32_t kStagingSlotsEnd = 96;

    struct Source {
        Register base;
        int32_t offset = 0;
        MemoryLoadInstruction::Space space = MemoryLoadInstruction::Space::Memory;
    };

    struct InflightLoad {
        Register staging;
        Source source;
        uint32_t count;
        Register destination;
        std::optional<uint32_t> indirectOffset;
        ConstantProgramCopy cprog;
        bool issued = false;
    };

    /// Finishes queued loads until `count` more words fit into the staging slots. Returns the first free pair of slots.
    Register makeRoom(uint32_t count);
    void enqueue(uint32_t dst, uint32_t count, const Source& source, ConstantProgramCopy cprog,
                 std::optional<uint32_t> indirectOffset = {});

    Source absoluteSource(Register spare, uint64_t address);
    Source loadBufferPointer(Register spare, uint32_t offset, uint32_t index);
    Source abiSource(Register base, uint32_t offset);
    Source constantSpaceSource(uint16_t offset);

    void issueLoads();
    void appendShaderStart();
    uint32_t appendWait();
    void copyWords(Register destination, Register source, uint32_t count, ConstantProgramCopy cprog);
    uint32_t copyGprToCprog(Register gpr, uint32_t mask, uint32_t cprogIndex);

    ESLStateLoadEncoderGen2& encoder_;
    ProfileControlProgram globalProfileControl_;
    const USCProfileControlGen1* profileControl_;
    bool suppressWaits_;

    std::vector<InflightLoad> loads_;
    uint32_t usedSlots_ = kFirstStagingSlot;
    std::map<uint32_t, Register> bufferPointers_;
    std::map<uint64_t, Register> absoluteBases_;
    bool constantSpaceBaseLoaded_ = false;
    bool shaderStartAppended_ = false;
};

using EslBuilder = ESLStateLoadEncoderGen2::EslBuilder;

}  // namespace ZQV
