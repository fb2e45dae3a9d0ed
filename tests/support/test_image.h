// Compiler replies written by hand: metadata as JSON, and code made of the instructions that relocations patch.
#pragma once

#include "platform/compiler_service/image_builder.h"

namespace nyxel::test {

/// The buffer of a table of hardware/zqvs_reply_metadata.fbs, such as "ProgramRoot", from its JSON form.
std::vector<uint8_t> metadataFromJson(const std::string& table, const std::string& json);

/// Begins as the smallest usable reply: an entry function and its metadata.
class TestImage : public ImageBuilder {
public:
    /// The fields of a ProgramInfo and of a LinkerInfo, and further ones of the LinkerRoot, without braces.
    explicit TestImage(const std::string& program = "", const std::string& linker = "",
                       const std::string& linkerRoot = "");

    // These append to the code and return the offset of what they appended.
    uint32_t function(const std::string& name, const std::string& program = "", Visibility = Visibility::Exported);
    uint32_t call(const std::string& symbol);
    /// An LDIMM with a relocation against a symbol or a section.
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

/// An image with every kind of section, symbol, relocation and binding. It links against itself.
std::vector<uint8_t> completeTestImage();

}  // namespace nyxel::test
