// One allocation of GPU memory with a program's constants, constant samplers and ProgramBindingRemap::bindingTable.
#pragma once

#include "device/zqvs_constant_samplers.h"
#include "programs/state_load/zqvs_program_block.h"
#include "programs/state_load/zqvs_uniform_loads.h"

#include <memory>
#include <vector>

namespace ZQV {

class Device;

class ProgramData {
public:
    ProgramData() = default;
    ProgramData(Device& device, const ZQKDeserializedReply& reply, const ProgramBindingRemap& remap,
                bool supportIndirectCommandBuffers);
    ProgramData(const ProgramData& other);
    ProgramData(ProgramData&&) = default;
    ProgramData& operator=(ProgramData&&) = default;

    /// Refers to this object's allocation without owning it, so this object must outlive the result.
    ProgramData borrow() const;

    bool lacksSamplers() const { return lackPlaces(bindlessConstantSamplers_); }

    const ProgramBlock& block() const { return block_; }
    GpuAddress constantsAddress() const { return constantsSize_ ? block_.address() : 0; }
    std::span<uint8_t> constantsData() const { return block_.bytes().first(constantsSize_); }
    /// 0 without a binding-remap table.
    GpuAddress bindingRemapTableAddress() const;
    std::span<const uint8_t> samplerTable() const { return block_.bytes().subspan(samplerTableOffset_); }
    DataAddresses addresses() const;

private:
    void writeSamplerBindings(const ZQKDeserializedReply& reply);
    void writeBindingRemapTable(const ProgramBindingRemap& remap);
    void writeSamplerTable(const ZQKDeserializedReply& reply);
    void writeSamplerWord(size_t offset, const SamplerDescriptor& descriptor);
    void registerSamplerWords();

    Device* device_ = nullptr;
    uint32_t constantsSize_ = 0;
    uint32_t samplerWordsOffset_ = 0;
    uint32_t remapTableOffset_ = 0;
    uint32_t samplerTableOffset_ = 0;
    ProgramBlock block_;

    std::vector<std::shared_ptr<SamplerGen3>> bindlessConstantSamplers_;
    std::vector<uint32_t> samplerWordOffsets_;
    /// Lets the device update the hardware words of samplers in `block_`, which must therefore outlive this list.
    ConstantSamplerList constantSamplerList_;
};

}  // namespace ZQV
