// Puts a compiled GPU program into host memory, at invented GPU addresses, to test the linker without a GPU heap.
#pragma once

#include "compiler/linker/zqvs_link_info.h"
#include "hardware/isa/zqvs_move_instructions.h"

namespace nyxel::test {

class PlacedImage {
public:
    /// Treats the program as a dynamic library. The caller must call `linkInfo.applyInternalRelocations()`.
    PlacedImage(const ZQV::ZQKDeserializedReply& reply, ZQV::Device& device, std::string_view name, uint64_t address) {
        constexpr uint64_t kSectionDistance = 0x1'00001000;
        linkInfo.initialize(reply, device, name, true);
        ZQV::BufferView* const views[] = {&sections.code, &sections.constants, &sections.strings, &sections.data,
                                          &sections.common};
        for (size_t i = 0; i < bytes_.size(); ++i) {
            const auto& section = reply.section(static_cast<ZQV::ReplySection>(i));
            bytes_[i].assign(section.bytes.begin(), section.bytes.end());
            bytes_[i].resize(section.size);
            *views[i] = {address + i * kSectionDistance, bytes_[i].data(), section.size};
        }
    }
    PlacedImage(const PlacedImage&) = delete;

    uint32_t immediate(uint32_t codeOffset) const { return ZQV::readImmediate(sections.code.data + codeOffset); }

    ZQV::DynamicLoader::LinkInfo linkInfo;
    ZQV::DynamicLoader::ImageSections sections;

private:
    std::array<std::vector<uint8_t>, 5> bytes_;
};

}  // namespace nyxel::test
