// Builds compiler replies by hand, from metadata in JSON and the instructions that relocations patch.
#pragma once

#include "platform/compiler_service/image_builder.h"

namespace nyxel::test {

/// Converts a table of hardware/zqvs_reply_metadata.fbs, such as "ProgramRoot", from JSON to binary.
std::vector<uint8_t> metadataFromJson(const std::string& table, const std::string& json);

/// Builds a compiler reply, which begins as the smallest valid one: an entry function and its metadata.
class TestImage : public ImageBuilder {
public:
    /// The arguments are JSON fields, without braces, of a ProgramInfo, a LinkerInfo and the LinkerRoot.
    explicit TestImage(const std::string& program = "", const std::string& linker = "",
                       const std::string& linkerRoot = "");

    /// Appends a function that does nothing, and returns its offset in the code.
    uint32_t function(const std::string& name, const std::string& program = "", Visibility = Visibility::Exported);
    uint32_t call(const std::string& symbol);
    /// Appends an LDIMM instruction with a relocation to a symbol or section, and returns its offset in the code.
    template <class Target>
    uint32_t load(RelocationType type, const Target& target, uint32_t immediate = 0) {
        const uint32_t offset = appendLoad(immediate);
        addRelocation(Section::Text, offset, type, target);
        return offset;
    }

    const Bytes& code() const { return code_; }
    Bytes build();

private:
    uint32_t appendLoad(uint32_t immediate);
    template <class Instruction>
    uint32_t append(const Instruction& instruction);

    Bytes code_;
};

/// A compiler reply with every kind of section, symbol, relocation and binding, but no undefined symbol.
std::vector<uint8_t> completeTestImage();

}  // namespace nyxel::test
