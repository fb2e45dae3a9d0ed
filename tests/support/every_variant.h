// Makes a variant of every kind of program from one compiler reply, and binds arguments to it as an encoder would.
#pragma once

#include "programs/variants/zqvs_program_variant.h"

namespace nyxel::test {

struct VariantKind {
    const char* name;
    const ZQV::ProgramRow& row;
    /// Creates a variant from a compiler reply. Only linked variants use the options.
    std::unique_ptr<ZQV::ProgramVariant> (*make)(ZQV::Device&, const ZQV::ZQKDeserializedReply&,
                                                 const ZQV::VariantOptions&);
};

std::span<const VariantKind> everyVariantKind();
/// The kinds of program that indirect command buffers can run.
std::span<const VariantKind> indirectVariantKinds();

/// The argument tables of one program, and its argument block and state load. Tables are no larger than the program's
/// ProgramRow says. Each of their 32-bit words contains its own index, counted through `driverTable` and `otherTable`.
class BoundProgram {
public:
    static constexpr ZQV::GpuAddress kBlockAddress = 0x7000000000;

    explicit BoundProgram(const ZQV::ProgramVariant& variant);

    /// Assembles the argument block and emits the state-load program again.
    void emit();

    /// The index of the word to which a gather entry refers.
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
