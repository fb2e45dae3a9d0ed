/*
 * Puts a compiled program into GPU memory and prepares what encoders need to launch it. The
 * constructor uploads the reply's sections, derives the argument layout and the state-load state
 * from one shared remap, and reports the new variant. publish() then adds the needs of linked code
 * and builds the view that encoders read. A copy borrows the memory of its source until
 * copyImage() gives it its own, and needs its own publish(). The state-load state refers to the
 * sections' resources, so code that replaces the sections must claim them again.
 */
#include "programs/variants/zqvs_program_variant.h"

#include "device/zqvs_device.h"
#include "hardware/texture/zqvs_constant_sampler.h"
#include "hardware/zqvs_reply_metadata.h"

namespace ZQV {
namespace {

// Separates the fields of the format below, where the compiler joins adjacent literals into one
// string. The conversions there must match the arguments of emitSignpost() in
// reportCompiledEvent() in order and type.
#define ZQV_NEXT_FIELD " \t\t\t\t\t\t\t\t  "
// clang-format off
constexpr char kCompiledEventFormat[] =
    "Name=%{public,signpost.description:attribute}s" ZQV_NEXT_FIELD
    "Label=%{public,signpost.description:attribute}s" ZQV_NEXT_FIELD
    "Type=%{public,signpost.description:attribute}s" ZQV_NEXT_FIELD
    "ID=%{public,signpost.description:attribute}u" ZQV_NEXT_FIELD
    "UniqueID=%{public,signpost.description:attribute}llu" ZQV_NEXT_FIELD
    "RequestHash=%{public,signpost.description:attribute}s" ZQV_NEXT_FIELD
    "Addr=%{public,signpost.description:attribute}llu" ZQV_NEXT_FIELD
    "Size=%{public,signpost.description:attribute}zu";
// clang-format on
#undef ZQV_NEXT_FIELD

// Intersection programs get their own remap style; the other types use the direct one.
ProgramBindingRemap remapOf(const ProgramRow& row, const ZQKDeserializedReply& reply, const VariantOptions& options) {
    const bool intersects = row.type == ProgramVariantType::Intersection;
    return {reply,
            row.remapType(),
            {.extendedSamplers = options.extendedSamplers,
             .layouts = options.argumentLayouts,
             .style = intersects ? RemapStyle::Intersection : RemapStyle::Direct}};
}

}  // namespace

uint8_t* ProgramView::emitStateLoadWithin(const SectionSizes& sizes, void* program, GpuAddress argumentBlock,
                                          const ArgumentSections& sections, const LdShdrTransform& transform) const {
    constexpr size_t kBuffers = toUnderlying(SectionType::Buffers);
    // Zeroed at the full fixed size, so that the encoder can read past the buffers that the caller
    // supplied. If the caller has 16 bytes and the program reads 32, bytes 16 to 31 come out as
    // zero. The caller's size must not exceed the array, as memcpy doesn't check it.
    std::array<uint8_t, FixedLayoutSections::kSizes[kBuffers]> buffers{};
    std::memcpy(buffers.data(), sections.base(SectionType::Buffers), sizes[kBuffers]);
    return encoder.emitUscStateLoad(static_cast<uint8_t*>(program), argumentBlock, buffers.data(),
                                    sections.base(SectionType::Driver), transform);
}

ProgramVariant::Sections::Sections(const ProgramRow& row, HeapSet& heaps, const ZQKDeserializedReply& reply,
                                   bool useIndirectHeaps)
    : code(heaps, heaps.codeFor(useIndirectHeaps), reply.bytes(ReplySection::Text)),
      constants(heaps, heaps.dataFor(useIndirectHeaps), reply.bytes(ReplySection::Constants)) {
    // End-of-tile programs get only code and constants. Their other two blocks stay
    // default-constructed.
    if (row.isEndOfTile) {
        return;
    }
    strings = ProgramBlock(heaps, heaps.dataFor(useIndirectHeaps), reply.bytes(ReplySection::Strings));
    // Only the size of this section is taken from the reply. There are no bytes to copy, so
    // clear() gives the block its initial contents.
    commonData = ProgramBlock(heaps, heaps.dataFor(useIndirectHeaps), reply.section(ReplySection::Common).size);
    commonData.clear();
}

// Goes block by block, so a section added to the struct must be added here too, or copies of a
// variant will have it empty.
ProgramVariant::Sections ProgramVariant::Sections::borrow() const {
    Sections borrower;
    borrower.code = code.borrow();
    borrower.constants = constants.borrow();
    borrower.strings = strings.borrow();
    borrower.commonData = commonData.borrow();
    return borrower;
}

// Builds the remap once and delegates, so that layout_ and esl_state are derived from the same
// one.
ProgramVariant::ProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                               const VariantOptions& options, const StageSetup& stage)
    : ProgramVariant(row, device, reply, remapOf(row, reply, options), options, stage) {}

// Members are initialized in the order of their declaration, not of this list. writtenBuffers
// reads layout_, so it must stay declared after it.
ProgramVariant::ProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply,
                               const ProgramBindingRemap& remap, const VariantOptions& options, const StageSetup& stage)
    : ProgramFacts(reply),
      row_(row),
      device_(&device),
      sections_(row, device.heaps, reply, options.supportIndirectCommandBuffers),
      layout_(row, reply, remap, stage.sampleCount),
      esl_state(row, device, reply, remap, options, stage),
      writtenBuffers(layout_.writtenBuffers) {
    // The ID and the label are part of the compiled event, so they must be set before
    // reportCompiledEvent().
    unique_id = device.nextUniqueId();
    label = options.label;
    if (row.isEndOfTile) {
        // Drops the reply's request for an event. An internal build still reports one, as
        // reportCompiledEvent() also checks that switch.
        report_compiled_event = false;
    } else {
        keepDebugImage(reply);
        allocateConstantSamplers(reply);
    }
    claimSectionResources();
    reportCompiledEvent();
}

// view_ isn't copied, so view() and use() must not be called on the copy before publish(). The
// constant samplers are shared with the source, and the copied facts include its unique_id.
ProgramVariant::ProgramVariant(const ProgramVariant& other)
    : ProgramFacts(other),
      row_(other.row_),
      device_(other.device_),
      sections_(other.sections_.borrow()),
      layout_(other.layout_),
      esl_state(other.esl_state),
      writtenBuffers(other.writtenBuffers),
      constantSamplers_(other.constantSamplers_) {
    claimSectionResources();
}

void ProgramVariant::copyImage() {
    // The new blocks are built from the current ones before those are replaced. The code may get a
    // new address, so this must come before publish(), which builds the state-load program from
    // code().
    sections_ = Sections(sections_);
    esl_state.copyData();
    claimSectionResources();
}

ProgramVariant::~ProgramVariant() {
    // The device is null in a variant that only describes outputs, and there is nothing to
    // unregister then.
    if (device_) {
        device_->variantEvents.unregisterVariantEventInfo(this);
    }
}

uint32_t ProgramVariant::allocatedBytes() const {
    return sections_.code.size() + sections_.constants.size() + sections_.strings.size() + sections_.commonData.size() +
           esl_state.allocatedBytes();
}

void ProgramVariant::keepDebugImage(const ZQKDeserializedReply& reply) {
    if (!reply.linkerInfo().has_debug_info() || !device_->settings.shaderDebugInfoCaching) {
        return;
    }
    debug_image.assign(reply.image().begin(), reply.image().end());
    // The text lies inside the image, so the pointer difference is its offset, and it holds in the
    // copied image too. Text that starts 256 bytes into the reply starts at byte 256 of
    // debug_image.
    debug_text_offset = static_cast<uint64_t>(reply.bytes(ReplySection::Text).data() - reply.image().data());
}

void ProgramVariant::allocateConstantSamplers(const ZQKDeserializedReply& reply) {
    for (const metadata::ConstantSampler* sampler : metadata::items(reply.linkerInfo().constant_samplers())) {
        // Holding the shared pointer keeps the sampler alive while its heap index is in use. Both
        // lists follow the order of the reply.
        constantSamplers_.push_back(device_->samplers.allocateBindlessConstantSampler(samplerDescriptorFrom(*sampler)));
        constant_sampler_heap_indices.push_back(constantSamplers_.back()->index());
    }
}

// Must run again whenever sections_ is replaced, or the slots would still name the resources of
// the earlier blocks.
void ProgramVariant::claimSectionResources() {
    using Slot = ProgramVariantESLState::ResourceSlot;
    esl_state.setResource(Slot::Code, sections_.code.resource());
    esl_state.setResource(Slot::Constants, sections_.constants.resource());
    esl_state.setResource(Slot::Strings, sections_.strings.resource());
    esl_state.setResource(Slot::CommonData, sections_.commonData.resource());
}

void ProgramVariant::reportCompiledEvent() {
    if (!report_compiled_event && !device_->switches.internalBuild) {
        return;
    }
    // The event points into this variant's strings and doesn't own copies. The destructor's body
    // unregisters it before those strings are destroyed.
    const FunctionCompiledEventInfo event{function_name.c_str(), label.c_str(), function_type.c_str(),
                                          request_hash.c_str(),  function_id,   unique_id,
                                          program_address(),     code().size(), report_compiled_event};
    // The signpost depends on logging being enabled, but the registration below happens either
    // way.
    if (signpostEnabled(kShaderTimelineLog)) {
        sys::emitSignpost(kShaderTimelineLog, "FunctionCompiled", kCompiledEventFormat, event.name, event.label,
                          event.type, event.id, event.uniqueId, event.requestHash, event.address, size_t{event.size});
    }
    device_->variantEvents.registerVariantEventInfo(this, event);
}

void ProgramVariant::publish(const ProgramNeeds& needs) {
    esl_state.addFinalDirtyBits();
    esl_state.addGlobalBindings(needs.global_binding_table_layout.all());
    // Adds to the program's own written buffers, so use() also reports those that linked code may
    // write.
    writtenBuffers |= needs.writtenGlobalBuffers;
    ESLStateLoadEncoderGen2 encoder = esl_state.buildDirectProgram(code(), needs.allocation());
    // Works on a copy, because layout_ must keep describing the program alone: writesTextures()
    // and compiledNeeds() read it without linked code.
    BindingLayout layout = layout_;
    layout.updateGlobalBindingTableInfo(row_, needs.global_binding_table_layout);
    if (!row_.isEndOfTile) {
        layout.arguments.constantSamplers = esl_state.data().samplerTable();
    }
    view_.emplace(ProgramView{needs, std::move(encoder), std::move(layout.arguments),
                              std::move(layout.threadgroupBuffers), esl_state.indirectLoadShader()});
}

}  // namespace ZQV
