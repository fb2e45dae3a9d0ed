// Makes a variant of every kind of program from one compiler reply, and binds arguments to it as an encoder would.
#pragma once

#include "programs/variants/zqvs_program_variant.h"

namespace nyxel::test {

struct VariantKind {
    const char* name;
    const ZQV::ProgramRow& row;
    /// Variants that are not linked ignore the VariantOptions.
    std::unique_ptr<ZQV::ProgramVariant> (*make)(ZQV::Device&, const ZQV::ZQKDeserializedReply&,
                                                 const ZQV::VariantOptions&);
};

std::span<const VariantKind> everyVariantKind();
/// The kinds of program that indirect command buffers can run.
std::span<const VariantKind> indirectVariantKinds();

/// A program with test arguments: the words of `driverTable` are 0, 1, 2 and so on, and `otherTable` continues this.
class BoundProgram {
public:
    static constexpr ZQV::GpuAddress kBlockAddress = 0x7000000000;

    explicit BoundProgram(const ZQV::ProgramVariant& variant);

    /// Writes the argument block and the state-load program. Needed after a change to the argument tables.
    void emit();

    /// The index of the word in the argument tables to which `entry`, a DriverArgumentOffset, refers.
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
