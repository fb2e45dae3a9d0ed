// A variant of every kind of program from one reply, and a stand-in for the encoder that binds it.
#pragma once

#include "programs/variants/zqvs_program_variant.h"

namespace nyxel::test {

struct VariantKind {
    const char* name;
    const ZQV::ProgramRow& row;
    /// Only linked variants take the options.
    std::unique_ptr<ZQV::ProgramVariant> (*make)(ZQV::Device&, const ZQV::ZQKDeserializedReply&,
                                                 const ZQV::VariantOptions&);
};

std::span<const VariantKind> everyVariantKind();
/// The five that indirect command buffers can run.
std::span<const VariantKind> indirectVariantKinds();

/// The tables of one program, no larger than its row says, and what a draw makes of them. The driver table and the
/// other one are numbered as one array: each 32-bit word holds its own index.
class BoundProgram {
public:
    static constexpr ZQV::GpuAddress kBlockAddress = 0x7000000000;

    explicit BoundProgram(const ZQV::ProgramVariant& variant);

    /// Assembles the block and emits the state-load program again.
    void emit();

    /// The index of the word that a gather entry names.
    uint32_t indexOf(uint32_t entry, uint32_t wordBytes) const;

    const ZQV::ProgramView& view;
    std::vector<uint32_t> driverTable;
    std::vector<uint32_t> otherTable;
    std::vector<uint32_t> block;
    std::vector<uint8_t> program;

private:
    ZQV::ArgumentSections sections();

    const ZQV::ProgramRow& row_;
};

}  // namespace nyxel::test
