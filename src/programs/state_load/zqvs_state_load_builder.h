// Builds a state-load program from what each uniform register must hold. The builder groups the memory loads into
// rounds. A round loads into general registers (its staging slots), waits once, and copies the values to their
// destinations.
#pragma once

#include <map>

#include "programs/state_load/zqvs_state_load_encoder.h"

namespace ZQV {

/// Says which 16-bit halves of loaded words are also copied to the constant calculation's registers.
struct ConstantProgramCopy {
    uint8_t mask = 0;    ///< Two bits for each word, word 0 lowest.
    uint16_t index = 0;  ///< The byte offset of the first copy in the constant calculation's registers.
};

/// `dst` is the first uniform register of a request, and `count` its number of words: 1 to 4 for a memory load.
class ESLStateLoadEncoderGen2::EslBuilder {
public:
    static constexpr uint32_t kMaxLoadWords = 4;

    /// With `suppressWaits`, each copy waits for its own load. Only a round that loads pointers still waits for all.
    EslBuilder(ESLStateLoadEncoderGen2& encoder, const ProfileControlProgram& globalProfileControl,
               const USCProfileControlGen1* profileControl = nullptr, bool suppressWaits = false);

    // Appended to the program immediately.
    void loadImmediate(uint32_t dst, uint32_t count, uint64_t value);
    // Loads a buffer's address, or a word of the driver's argument table, as a constant. No program asks for this yet.
    void loadImmediateUserBuffer(uint32_t dst, uint32_t index, ConstantProgramCopy cprog = {});
    void loadImmediateDriverArgument(uint32_t dst, uint32_t argIndex, ConstantProgramCopy cprog = {});
    void loadABIBufferBase(uint32_t dst, uint32_t abi);
    /// Writes any value to a register that no load covers, as registers must be written in whole groups of four.
    void fillRegister(uint32_t dst);

    // Loads that are queued for the current round. An indirect load reads a pointer at `offset`, then its words at
    // `indirectOffset`.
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

    /// Issues the queued loads. With `continueAfter` it also waits for them, copies the values and begins a new round.
    void finishRound(bool continueAfter);
    /// Finishes all rounds, and appends the load-shader slot and the profile-control step if they are missing.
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

    /// Finishes rounds until the load fits. Returns the double register at which its slots will begin.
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
