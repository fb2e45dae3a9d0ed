// Derives a part of a program's metadata: binding tables, register loads and a fragment program's inputs.
#include "hardware/shader/zqvs_buffer_slots.h"
#include "hardware/zqvs_reply_metadata.h"
#include "platform/compiler_service/core/derived_metadata.h"

namespace nyxel::core {
namespace {

using namespace ZQV::metadata;
using flatbuffers::FlatBufferBuilder;
using flatbuffers::Offset;
using ZQV::BindingWord;
using ZQV::LoadKind;

constexpr uint32_t kTemporaryRegisters = 8;
constexpr uint32_t kInstructionCount = 16;
constexpr uint32_t kWordBytes = 4;
constexpr uint32_t kAddressWords = 2;
constexpr uint32_t kTextureBytes = 32;
constexpr uint32_t kSamplerBytes = 8;
/// How many table entries a sampler takes in programs with custom border colours: its own, and two for the colour.
constexpr uint32_t kExtendedSamplerEntries = 3;

/// Where the driver binds the global offset table, the constructor table and the global binding table.
constexpr std::array<uint32_t, 3> kComputeLinkingBindPoints = {
    ZQV::kComputeSlotGlobalOffsetTable, ZQV::kComputeSlotConstructorTable, ZQV::kComputeSlotGlobalBindings};
constexpr std::array<uint32_t, 3> kRenderLinkingBindPoints = {
    ZQV::kRenderSlotGlobalOffsetTable, ZQV::kRenderSlotConstructorTable, ZQV::kRenderSlotGlobalBindings};

uint64_t maskOf(const flatbuffers::Vector<uint8_t>* bits, unsigned first = 0) {
    uint64_t mask = 0;
    for (const unsigned bit : items(bits)) {
        mask |= bit - first < 64 ? uint64_t{1} << (bit - first) : 0;
    }
    return mask;
}

uint32_t count(const auto& list) {
    return ZQV::narrow<uint32_t>(list.size());
}

class ProgramInfoWriter {
public:
    ProgramInfoWriter(FlatBufferBuilder& builder, const Program& program)
        : builder_(builder),
          program_(program),
          function_(program.function),
          samplerEntries_(program.settings.customBorderColor ? kExtendedSamplerEntries : 1) {}

    Offset<ProgramInfo> write() {
        addPlainBindings();
        addLinkingBuffers();
        addArgumentBufferMembers();
        addDriverConstants();
        addConstantSamplers();

        addLoad(LoadKind::BufferAddresses, kAddressWords * count(buffers_));
        addLoad(LoadKind::DriverConstants, constantWords_);
        addLoad(LoadKind::ConstantSamplerWords, constantSamplerWords_);
        return table();
    }

private:
    void addBuffer(uint32_t slot, bool written = false) {
        buffers_.push_back(CreateBinding(builder_, 0, slot, kAddressWords * count(buffers_), written));
        writesBuffers_ |= written;
    }
    void addTexture(uint32_t slot, bool written = false) {
        const uint8_t kind = written ? ZQV::kWritableTextureBinding : 0;
        textures_.push_back(CreateBinding(builder_, kind, slot, count(textures_), written));
        writesTextures_ |= written;
    }
    void addSampler(uint32_t slot) { samplers_.push_back(CreateBinding(builder_, 0, slot, count(samplers_))); }

    void addPlainBindings() {
        for (const uint32_t slot : items(function_.buffers())) {
            addBuffer(slot);
        }
        for (const uint32_t slot : items(function_.written_buffers())) {
            addBuffer(slot, true);
        }
        for (const description::Texture* texture : items(function_.textures())) {
            addTexture(texture->slot(), texture->written());
        }
        for (const uint32_t slot : items(function_.samplers())) {
            addSampler(slot);
        }
    }

    void addLinkingBuffers() {
        if (!program_.needsLinking || program_.stage == Stage::Callable || program_.stage == Stage::Intersection) {
            return;
        }
        for (const uint32_t slot :
             program_.stage == Stage::Compute ? kComputeLinkingBindPoints : kRenderLinkingBindPoints) {
            addBuffer(slot);
        }
    }

    void addArgumentBufferMembers() {
        for (const description::ArgumentBuffer* buffer : items(function_.argument_buffers())) {
            for (const description::Argument* member : items(buffer->members())) {
                const uint32_t word = BindingWord::kInArgumentBuffer(true) | BindingWord::kClass(buffer->slot()) |
                                      BindingWord::kIndex(member->id());
                switch (member->kind()) {
                    case description::ArgumentKind::Buffer: addBuffer(word); break;
                    case description::ArgumentKind::Texture: addTexture(word); break;
                    case description::ArgumentKind::Sampler: addSampler(word); break;
                    case description::ArgumentKind::Data: break;
                }
            }
        }
    }

    void addDriverConstants() {
        for (const description::Constant* constant : items(function_.constants())) {
            constants_.push_back(
                CreateBinding(builder_, constant->kind(), constant->slot(), constantWords_, constant->written()));
            constantWords_ += constant->words();
        }
    }

    void addConstantSamplers() {
        const bool bindless = function_.bindless_constant_samplers();
        const auto kind = bindless ? ZQV::ConstantSamplerKind::Bindless : ZQV::ConstantSamplerKind::Inline;
        const uint32_t slotsEach = bindless ? 1 : samplerEntries_;
        const uint32_t count = items(function_.constant_samplers()).size();
        for (uint32_t index = 0; index < count; ++index) {
            constantSamplers_.push_back(
                CreateConstantSamplerBinding(builder_, ZQV::toUnderlying(kind), index, index * slotsEach));
        }
        constantSamplerWords_ = count * slotsEach * (bindless ? 1 : kSamplerBytes / kWordBytes);
    }

    void addLoad(LoadKind kind, uint32_t registers) {
        if (registers != 0) {
            loads_.push_back(CreateLoadRecord(builder_, ZQV::toUnderlying(kind), 0, registers, registers_));
            registers_ += registers;
        }
    }

    Offset<ProgramInfo> table() {
        const auto loads = builder_.CreateVector(loads_);
        const auto buffers = builder_.CreateVector(buffers_);
        const auto textures = builder_.CreateVector(textures_);
        const auto samplers = builder_.CreateVector(samplers_);
        const auto constants = builder_.CreateVector(constants_);
        const auto constantSamplers = builder_.CreateVector(constantSamplers_);

        ProgramInfoBuilder info(builder_);
        info.add_temporary_registers(kTemporaryRegisters);
        info.add_instruction_count(kInstructionCount);
        info.add_uniform_registers(registers_);
        info.add_loads(loads);
        info.add_buffers(buffers);
        info.add_buffer_table_bytes(count(buffers_) * kAddressWords * kWordBytes);
        info.add_textures(textures);
        info.add_texture_table_bytes(count(textures_) * kTextureBytes);
        info.add_samplers(samplers);
        info.add_sampler_table_bytes(count(samplers_) * samplerEntries_ * kSamplerBytes);
        info.add_driver_constants(constants);
        info.add_driver_constant_bytes(constantWords_ * kWordBytes);
        info.add_constant_sampler_bindings(constantSamplers);
        info.add_constant_sampler_bytes(constantSamplerWords_ * kWordBytes);
        info.add_has_buffer_stores(writesBuffers_);
        info.add_has_texture_stores(writesTextures_);
        info.add_global_buffers(maskOf(function_.global_buffers()));
        info.add_global_textures_low(maskOf(function_.global_textures()));
        info.add_global_textures_high(maskOf(function_.global_textures(), 64));
        info.add_global_samplers(maskOf(function_.global_samplers()));
        info.add_global_threadgroup_buffers(maskOf(function_.global_threadgroup_buffers()));
        return info.Finish();
    }

    FlatBufferBuilder& builder_;
    const Program& program_;
    const Function& function_;
    const uint32_t samplerEntries_;

    std::vector<Offset<Binding>> buffers_, textures_, samplers_, constants_;
    std::vector<Offset<ConstantSamplerBinding>> constantSamplers_;
    std::vector<Offset<LoadRecord>> loads_;
    uint32_t constantWords_ = 0;
    uint32_t constantSamplerWords_ = 0;
    uint32_t registers_ = 0;
    bool writesBuffers_ = false;
    bool writesTextures_ = false;
};

Offset<FragmentShaderInfo> fragmentInputs(FlatBufferBuilder& builder, const Function& function) {
    std::vector<Offset<FragmentShaderIteration>> iterations;
    uint32_t slot = 0;
    for (const description::Varying* varying : items(function.varyings())) {
        iterations.push_back(CreateFragmentShaderIteration(builder, ZQV::toUnderlying(ZQV::IterationKind::Varying),
                                                           count(iterations), varying->components(), slot));
        slot += varying->components();
    }
    return CreateFragmentShaderInfoDirect(builder, slot, 0, &iterations);
}

}  // namespace

Bytes programMetadata(const Program& program) {
    FlatBufferBuilder builder;
    const auto info = ProgramInfoWriter(builder, program).write();
    const auto fragment = program.stage == Stage::Fragment ? fragmentInputs(builder, program.function) : 0;
    return finishWith(builder, CreateProgramRoot(builder, info, fragment), &program.function);
}

Bytes counters(const Program& program) {
    FlatBufferBuilder builder;
    CountersBuilder table(builder);
    table.add_instructions(kInstructionCount);
    table.add_alu(kInstructionCount);
    table.add_device_loads(items(program.function.buffers()).size());
    table.add_device_stores(items(program.function.written_buffers()).size());
    table.add_texture_reads(items(program.function.textures()).size());
    return finishWith(builder, table.Finish(), program.function.counters());
}

}  // namespace nyxel::core
