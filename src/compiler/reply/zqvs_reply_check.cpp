#include "compiler/reply/zqvs_reply_check.h"

#include "compiler/remap/zqvs_binding_remap.h"
#include "compiler/reply/zqvs_relocation_kinds.h"
#include "hardware/isa/zqvs_flow_instructions.h"
#include "hardware/isa/zqvs_move_instructions.h"
#include "hardware/raster/zqvs_stage_words.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "hardware/texture/zqvs_constant_sampler.h"
#include "hardware/zqvs_reply_metadata.h"
#include "support/zqvs_math.h"

#include <algorithm>
#include <bitset>

namespace ZQV {
namespace {

using namespace metadata;

constexpr uint32_t kMaxTableBytes = 65535;
/// The number of registers that a COPY instruction can address.
constexpr uint32_t kUniformRegisters = 256;
constexpr uint32_t kMaxVaryings = 127;
/// The highest word offset at which a load may begin, so that the byte offsets of all its words fit in 32 bits.
constexpr uint32_t kMaxLoadOffset = (1u << 30) - kUniformRegisters;
/// The number of 64-bit slots in the shader constant space, whose byte offsets have 16 bits.
constexpr uint32_t kConstantSpaceSlots = (1u << 16) / sizeof(uint64_t);

template <class T, class Predicate>
bool allOf(const flatbuffers::Vector<T>* list, Predicate holds) {
    for (const auto item : items(list)) {
        if (!holds(*item)) {
            return false;
        }
    }
    return true;
}

bool bindingsFit(const ProgramInfo& program, bool isIntersection) {
    if (std::max({program.buffer_table_bytes(), program.texture_table_bytes(), program.sampler_table_bytes(),
                  program.driver_constant_bytes(), program.constant_sampler_bytes()}) > kMaxTableBytes) {
        return false;
    }
    const BindingTableSizes sizes = bindingTableSizes(program);
    uint32_t threadgroupBuffers = 0;
    const auto bufferFits = [&](const Binding& buffer) {
        const uint32_t slot = buffer.slot();
        // One load may read this and all later buffer addresses, so all must be within the shader constant space.
        const bool isInConstantSpace =
            isIntersection && BindingWord::kClass.get<RemapClass>(slot) == RemapClass::ConstantSpace &&
            BindingWord::kIndex.get(slot) + sizes.buffers - buffer.index() / 2 <= kConstantSpaceSlots;
        return buffer.index() / 2 < sizes.buffers &&
               (BindingWord::isInArgumentBuffer(slot) || isInConstantSpace || slot <= BindingWord::kIndex.max);
    };
    const auto constantFits = [&](const Binding& constant) {
        const auto kind = static_cast<ConstantKind>(constant.kind());
        threadgroupBuffers += kind == ConstantKind::ThreadgroupBufferOffset;
        const uint32_t words = kind == ConstantKind::ConstantsSelfAddress ? 2 : 1;
        return kind == ConstantKind::BufferUse || rangeFits(constant.index(), words, sizes.driverConstants);
    };
    return allOf(program.textures(),
                 [&](const Binding& texture) { return texture.index() < sizes.textures / kTextureEntries; }) &&
           allOf(program.samplers(), [&](const Binding& sampler) { return sampler.index() < sizes.samplers; }) &&
           allOf(program.buffers(), bufferFits) && allOf(program.driver_constants(), constantFits) &&
           threadgroupBuffers <= kMaxThreadgroupBuffers;
}

/// Checks the list of register halves that the program's constant calculations read. All must be in `loaded` registers.
/// Their order must be ascending, as the driver would miss a half that follows a higher one.
bool halvesFit(const ProgramInfo& program, const std::bitset<kUniformRegisters>& loaded) {
    if (items(program.constant_calculations()).size() == 0) {
        return true;
    }
    const auto& halves = items(program.constant_calculations()->Get(0)->register_halves());
    return std::is_sorted(halves.begin(), halves.end()) &&
           std::all_of(halves.begin(), halves.end(),
                       [&](uint32_t half) { return half / 2 < kUniformRegisters && loaded[half / 2]; });
}

bool loadsFit(const ProgramInfo& program) {
    const BindingTableSizes sizes = bindingTableSizes(program);
    std::bitset<kUniformRegisters> loaded;
    const auto loadFits = [&](const LoadRecord& load) {
        if (!rangeFits(load.destination(), load.count(), kUniformRegisters) || load.offset() > kMaxLoadOffset) {
            return false;
        }
        for (uint32_t i = 0; i < load.count(); ++i) {
            loaded.set(load.destination() + i);
        }
        switch (static_cast<LoadKind>(load.kind())) {
            case LoadKind::DriverConstants: return rangeFits(load.offset(), load.count(), sizes.driverConstants);
            case LoadKind::BufferAddresses:  // Loads both words of an address, even if `count` is odd.
                return rangeFits(load.offset(), load.count(), 2 * sizes.buffers) &&
                       rangeFits(load.destination(), alignUp(load.count(), 2u), kUniformRegisters);
            default: return true;
        }
    };
    return allOf(program.loads(), loadFits) && halvesFit(program, loaded);
}

bool constantSamplersFit(const ProgramInfo& program, const LinkerInfo& linker) {
    return allOf(program.constant_sampler_bindings(), [&](const ConstantSamplerBinding& binding) {
        const auto kind = static_cast<ConstantSamplerKind>(binding.kind());
        if (kind != ConstantSamplerKind::Inline && kind != ConstantSamplerKind::Bindless) {
            return true;
        }
        const uint32_t slotBytes = kind == ConstantSamplerKind::Inline ? sizeof(uint64_t) : sizeof(uint32_t);
        return binding.sampler() < items(linker.constant_samplers()).size() &&
               binding.slot() < program.constant_sampler_bytes() / slotBytes;
    });
}

/// Whether slots, locations and the sum of all components fit in the 7 bits that the varying table has for each.
template <class Info>
bool varyingsFit(const Info* info) {
    constexpr uint32_t kMostComponents = 4;
    uint32_t components = 0;
    const auto* iterations = orEmpty(info).iterations();
    return items(iterations).size() <= kMaxVaryings &&
           allOf(iterations, [&](const metadata::FragmentShaderIteration& iteration) {
               const auto kind = static_cast<IterationKind>(iteration.kind());
               const bool isVarying = kind == IterationKind::Varying || kind == IterationKind::LinearVarying ||
                                      kind == IterationKind::PerspectiveVarying;
               const uint32_t count = isVarying ? iteration.component_count() : 1;
               components += count;
               return count >= 1 && count <= kMostComponents && components <= kMaxVaryings &&
                      iteration.slot() <= kMaxVaryings && iteration.source() < kMaxVaryings;
           });
}

bool rayFiguresFit(const LinkerRoot& root) {
    const LinkerInfo& linker = orEmpty(root.linker());
    return linker.ifb_payload_variants() <= UINT8_MAX && rayPayloadOf(linker).fit() &&
           rayPayloadOf(orEmpty(root.intersection())).fit();
}

}  // namespace

template <class Root>
bool ReplyCheck::verifies(std::span<const uint8_t> buffer) const {
    return buffer.empty() ||
           (isAligned(static_cast<uint64_t>(buffer.data() - reply_.image().data()), kImageSectionAlignment) &&
            flatbuffers::Verifier(buffer.data(), buffer.size()).VerifyBuffer<Root>(nullptr));
}

bool ReplyCheck::buffersVerify() const {
    const auto functionVerifies = [this](const ZQKDeserializedReply::Symbol& symbol) {
        return !symbol.isFunctionMetadata() ||
               (symbol.value < reply_.image().size() && verifies<ProgramRoot>(reply_.image().subspan(symbol.value)));
    };
    const std::span<const uint8_t> arch = reply_.bytes(ReplySection::ArchMetadata);
    return verifies<ProgramRoot>(reply_.bytes(ReplySection::Metadata)) &&
           verifies<ProgramRoot>(reply_.extraMetadata()) &&
           verifies<LoadShaderRoot>(reply_.bytes(ReplySection::LoadShaderMetadata)) &&
           verifies<LinkerRoot>(reply_.bytes(ReplySection::LinkerMetadata)) &&
           (reply_.isVertexProgram() ? verifies<VertexArchRoot>(arch) : verifies<ArchRoot>(arch)) &&
           verifies<Counters>(reply_.bytes(ReplySection::Counters)) &&
           verifies<Telemetry>(reply_.bytes(ReplySection::Telemetry)) &&
           verifies<CompileTime>(reply_.bytes(ReplySection::CompileTime)) &&
           std::ranges::all_of(reply_.symbols(), functionVerifies);
}

bool ReplyCheck::symbolsFit() const {
    if (!rangeFits(reply_.firstExternal_, reply_.externalCount_, reply_.symbols().size())) {
        return false;
    }
    return std::ranges::all_of(reply_.definedExternalSymbols(), [this](const ZQKDeserializedReply::Symbol& symbol) {
        const uint64_t offset = symbol.value - reply_.sectionOffset(symbol.section);
        return reply_.kindOfSection(symbol.section) != ReplySection::Text ||
               offset < reply_.section(ReplySection::Text).size;
    });
}

bool ReplyCheck::targetExists(const ImageRelocation& relocation) const {
    const uint32_t target = relocation.target();
    return relocation.isExternal() ? target < reply_.symbols().size() : target >= 1 && target <= reply_.sectionCount_;
}

bool ReplyCheck::codeRelocationFits(const ImageRelocation& relocation) const {
    const std::span<const uint8_t> code = reply_.bytes(ReplySection::Text);
    const auto offset = static_cast<uint32_t>(relocation.offset);
    if (!targetExists(relocation) || offset >= code.size()) {
        return false;
    }

    const std::optional<RelocationKind> kind = classifyCodeRelocation(reply_, relocation);
    if (!kind) {
        return true;
    }
    if (kind == RelocationKind::Call) {
        // The linker takes the target of every call as a symbol index. targetExists() checks such an index only if
        // isExternal() is set, so check it here.
        return relocation.target() < reply_.symbols().size() &&
               ZQVUvraInstruction_BL_0::decode(code.data() + offset, code.size() - offset);
    }
    const auto load = ZQVUvraInstruction_LDIMM::decode(code.data() + offset, code.size() - offset);
    return load && load->form != ZQVUvraInstruction_LDIMM::Form::Bytes2;
}

bool ReplyCheck::relocationsFit() const {
    const auto wordsFit = [this](ReplySection kind) {
        const ZQKDeserializedReply::Section& section = reply_.section(kind);
        return std::ranges::all_of(section.relocations, [&](const ImageRelocation& relocation) {
            return targetExists(relocation) &&
                   rangeFits(static_cast<uint32_t>(relocation.offset), sizeof(uint64_t), section.size);
        });
    };
    return wordsFit(ReplySection::Data) && wordsFit(ReplySection::Metadata) &&
           std::ranges::all_of(reply_.section(ReplySection::Text).relocations,
                               [this](const ImageRelocation& relocation) { return codeRelocationFits(relocation); });
}

bool ReplyCheck::codeOffsetsFit() const {
    const uint64_t codeSize = reply_.section(ReplySection::Text).size;
    const LinkerInfo& linker = reply_.linkerInfo();
    const auto& starts = items(linker.constant_calculation_offsets());
    const bool calculates = items(reply_.programInfo().constant_calculations()).size() != 0;
    return linker.entry_offset() < codeSize && (!calculates || (starts.size() != 0 && starts[0] < codeSize)) &&
           allOf(
               linker.visible_functions(),
               [&](const VisibleFunction& function) { return function.offset() < codeSize; });
}

bool ReplyCheck::metadataFits() const {
    const bool isIntersection = reply_.linkerRoot().intersection() != nullptr;
    const auto programFits = [&](const ProgramRoot& root) {
        const ProgramInfo& program = orEmpty(root.program());
        return bindingsFit(program, isIntersection) && loadsFit(program) &&
               constantSamplersFit(program, reply_.linkerInfo()) && varyingsFit(root.fragment());
    };
    return fitsStageWords(reply_.programRoot(), reply_.linkerRoot()) && rayFiguresFit(reply_.linkerRoot()) &&
           allOf(reply_.linkerInfo().constant_samplers(), fitsSamplerDescriptor) && programFits(reply_.programRoot()) &&
           programFits(rootOf<ProgramRoot>(reply_.extraMetadata())) &&
           programFits(orEmpty(reply_.getBackendMetadataFBPtr(ZQKDeserializedReply::kDeferredAttributesKey))) &&
           varyingsFit(reply_.loadShaderRoot().second_fragment()) && codeOffsetsFit();
}

}  // namespace ZQV
