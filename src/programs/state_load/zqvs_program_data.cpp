/*
 * Builds the block of GPU memory that holds a program's constant data. The constructor computes
 * all offsets first, allocates the block once, and then fills it in order: constants, sampler
 * words, binding-remap table and sampler table. Positions of hardware sampler words are collected
 * while writing and registered with the device at the end. They are kept as offsets, so that a
 * copy can register the same words in its own memory.
 */
#include "programs/state_load/zqvs_program_data.h"

#include "compiler/remap/zqvs_binding_remap.h"
#include "device/zqvs_device.h"
#include "hardware/texture/zqvs_constant_sampler.h"
#include "hardware/zqvs_reply_metadata.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

using metadata::items;

constexpr uint32_t kSamplerAlignment = ArgumentLayout::kConstantSamplerStride;

using RemapTableHeader = std::array<uint16_t, 4>;

// The header has 8 bytes, each word 4 and each half 2: with 3 words and 3 halves in total, the
// table has 8 + 12 + 6 = 26 bytes. It has to match what writeBindingRemapTable() appends, or that
// would run into the sampler table.
uint32_t byteSizeOf(const ProgramBindingRemap::BindingTable& table) {
    return narrow<uint32_t>(sizeof(RemapTableHeader) + 4 * (table.firstWords.size() + table.secondWords.size()) +
                            2 * (table.firstHalves.size() + table.secondHalves.size()));
}

}  // namespace

ProgramData::ProgramData(Device& device, const ZQKDeserializedReply& reply, const ProgramBindingRemap& remap,
                         bool supportIndirectCommandBuffers)
    : device_(&device) {
    const metadata::ProgramInfo& program = reply.programInfo();
    const auto& constants = items(program.constants());
    const uint32_t samplerWordBytes = program.constant_sampler_bytes();
    const uint32_t samplerTableBytes = 8 * remap.constantSamplerEntries;

    // Only sampler words need the alignment. For a stride of 8, say, 20 bytes of constants would
    // put the words at 24; without samplers the offset stays 20.
    samplerWordsOffset_ = samplerWordBytes ? alignUp(constants.size(), kSamplerAlignment) : constants.size();
    // Includes the padding up to the sampler words. A size of 0 makes constantsAddress() return 0.
    constantsSize_ = constants.size() ? samplerWordsOffset_ : 0;
    remapTableOffset_ = samplerWordsOffset_ + samplerWordBytes;
    samplerTableOffset_ = remapTableOffset_ + (remap.bindingTable ? byteSizeOf(*remap.bindingTable) : 0);
    if (samplerTableBytes != 0) {
        samplerTableOffset_ = alignUp(samplerTableOffset_, kSamplerAlignment);
    }

    Heap& heap = supportIndirectCommandBuffers ? device.heaps.indirectCode : device.heaps.generic;
    block_ = ProgramBlock(device.heaps, heap, samplerTableOffset_ + samplerTableBytes);
    // A new block isn't initialised. Clearing it before the writes gives padding and slots that
    // nothing fills a defined value of 0.
    block_.clear();
    std::copy_n(constants.data(), constants.size(), block_.data());
    if (samplerWordBytes != 0) {
        writeSamplerBindings(reply);
    }
    writeBindingRemapTable(remap);
    writeSamplerTable(reply);
    // Has to come last, since both sampler writers above add to the offsets that are registered
    // here.
    registerSamplerWords();
}

// The block's copy has memory of its own, so the words in it need their own registration. Bindless
// samplers are shared instead: the copied memory holds their indices, which stay the same.
ProgramData::ProgramData(const ProgramData& other)
    : device_(other.device_),
      constantsSize_(other.constantsSize_),
      samplerWordsOffset_(other.samplerWordsOffset_),
      remapTableOffset_(other.remapTableOffset_),
      samplerTableOffset_(other.samplerTableOffset_),
      block_(other.block_),
      bindlessConstantSamplers_(other.bindlessConstantSamplers_),
      samplerWordOffsets_(other.samplerWordOffsets_) {
    registerSamplerWords();
}

// Leaves `constantSamplerList_` empty, because the lender has already registered these words. The
// offsets are passed on, since the copy constructor registers from them.
ProgramData ProgramData::borrow() const {
    ProgramData borrower;
    borrower.device_ = device_;
    borrower.constantsSize_ = constantsSize_;
    borrower.samplerWordsOffset_ = samplerWordsOffset_;
    borrower.remapTableOffset_ = remapTableOffset_;
    borrower.samplerTableOffset_ = samplerTableOffset_;
    borrower.block_ = block_.borrow();
    borrower.bindlessConstantSamplers_ = bindlessConstantSamplers_;
    borrower.samplerWordOffsets_ = samplerWordOffsets_;
    return borrower;
}

GpuAddress ProgramData::bindingRemapTableAddress() const {
    return samplerTableOffset_ != remapTableOffset_ ? block_.address() + remapTableOffset_ : 0;
}

// The sampler table is the last part of the block, so it is absent when nothing follows its
// offset.
DataAddresses ProgramData::addresses() const {
    return {constantsAddress(), block_.address() + samplerWordsOffset_,
            samplerTable().empty() ? 0 : block_.address() + samplerTableOffset_};
}

// Inline samplers are stored as 8-byte hardware words and bindless ones as 4-byte indices, so slot
// 3 lies 24 or 12 bytes after the start of the sampler words. An index isn't a hardware word and
// doesn't go into `samplerWordOffsets_`; the shared pointer keeps its sampler alive for as long as
// this object refers to it.
void ProgramData::writeSamplerBindings(const ZQKDeserializedReply& reply) {
    const auto& samplers = items(reply.linkerInfo().constant_samplers());
    for (const metadata::ConstantSamplerBinding* binding : items(reply.programInfo().constant_sampler_bindings())) {
        const auto descriptor = [&] { return samplerDescriptorFrom(*samplers[binding->sampler()]); };
        switch (static_cast<ConstantSamplerKind>(binding->kind())) {
            case ConstantSamplerKind::Inline:
                writeSamplerWord(samplerWordsOffset_ + sizeof(uint64_t) * binding->slot(), descriptor());
                break;
            case ConstantSamplerKind::Bindless:
                bindlessConstantSamplers_.push_back(device_->samplers.allocateBindlessConstantSampler(descriptor()));
                storeUnaligned<uint32_t>(block_.data() + samplerWordsOffset_ + sizeof(uint32_t) * binding->slot(),
                                         bindlessConstantSamplers_.back()->index());
                break;
        }
    }
}

void ProgramData::writeBindingRemapTable(const ProgramBindingRemap& remap) {
    if (!remap.bindingTable) {
        return;
    }
    const ProgramBindingRemap::BindingTable& table = *remap.bindingTable;
    uint8_t* out = block_.data() + remapTableOffset_;
    const auto append = [&](const auto& values) {
        for (const auto value : values) {
            storeUnaligned(out, value);
            out += sizeof value;
        }
    };
    // An empty list of halves is recorded with the length of its list of words: 3 first words and
    // no first halves give a count of 3 for both, though no halves are appended.
    const auto countOf = [](const auto& list, size_t ifEmpty = 0) {
        return narrow<uint16_t>(list.empty() ? ifEmpty : list.size());
    };
    append(RemapTableHeader{countOf(table.firstWords), countOf(table.secondWords),
                            countOf(table.firstHalves, table.firstWords.size()),
                            countOf(table.secondHalves, table.secondWords.size())});
    append(table.firstWords);
    append(table.secondWords);
    append(table.firstHalves);
    append(table.secondHalves);
}

void ProgramData::writeSamplerTable(const ZQKDeserializedReply& reply) {
    size_t offset = samplerTableOffset_;
    for (const metadata::ConstantSampler* sampler : items(reply.linkerInfo().constant_samplers())) {
        // The linker may list more samplers than the table has entries for, so writing stops where
        // the block ends.
        if (offset >= block_.size()) {
            break;
        }
        writeSamplerWord(offset, samplerDescriptorFrom(*sampler));
        offset += ArgumentLayout::kConstantSamplerStride;
    }
}

void ProgramData::writeSamplerWord(size_t offset, const SamplerDescriptor& descriptor) {
    storeUnaligned(block_.data() + offset, SamplerStateEncoderGen4::SamplerStateFields(descriptor).word);
    samplerWordOffsets_.push_back(narrow<uint32_t>(offset));
}

// The pointers lead into the block's memory, which is why a copy needs new ones. Returning early
// also keeps a default-constructed object, whose `device_` is null, from using the device.
void ProgramData::registerSamplerWords() {
    if (samplerWordOffsets_.empty()) {
        return;
    }
    std::vector<uint64_t*> words;
    words.reserve(samplerWordOffsets_.size());
    for (const uint32_t offset : samplerWordOffsets_) {
        words.push_back(reinterpret_cast<uint64_t*>(block_.data() + offset));
    }
    constantSamplerList_ = device_->samplers.registerConstantSamplerList(std::move(words));
}

}  // namespace ZQV
