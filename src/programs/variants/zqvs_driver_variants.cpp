/*
 * Turns a deserialized compiler reply into the hardware words with which the driver's own programs
 * run. In each constructor, the base class sets up `esl_state` first, and the words are then made
 * from the sizes that it reports. The vertex programs also place a varying record in `esl_state`,
 * and the blit fragment program gives it a varying table. Background objects leave one step for
 * later: their words are completed for a pass with a load address and a pass mask, which an uber
 * variant must work out from that pass.
 */
#include "programs/variants/zqvs_driver_variants.h"

#include "compiler/reply/zqvs_compiler_reply.h"
#include "device/zqvs_device.h"
#include "hardware/zqvs_reply_metadata.h"

namespace ZQV {

using metadata::orEmpty;

DriverVertexProgramVariant::DriverVertexProgramVariant(const ProgramRow& row, Device& device,
                                                       const ZQKDeserializedReply& reply, Output output,
                                                       Varyings varyings)
    : DriverProgramVariant(row, device, reply),
      spill_params(SpillInfoGen3(device.spillFigures).getSpillParamsForVertex(spillBytes())) {
    const VsStateConfig config(reply);
    vertex_state_words = VertexShaderWords::make(config, esl_state.invariantSizes(), output == Output::Rasterized);
    output_state = OutputState::make(config);
    // The reply may lack a vertex table, in which case orEmpty() supplies an empty one. With
    // Varyings::None the counts are ignored, but a record is still placed, made from null.
    const metadata::VaryingCounts* counts = orEmpty(reply.linkerRoot().vertex()).varyings();
    esl_state.placeStateRecord(VaryingStateRecord::make(varyings == Varyings::FromReply ? counts : nullptr, nullptr));
}

BlitFragmentProgramVariant::BlitFragmentProgramVariant(Device& device, const ZQKDeserializedReply& reply,
                                                       const BlitFragmentProgramKey& key)
    : DriverProgramVariant(kBlitFragmentRow, device, reply),
      spill_params(SpillInfoGen3(device.spillFigures).getSpillParamsForFragment(spillBytes())) {
    // The state words need the table's counts and block address, so they must be made before the
    // move below, which leaves `table` null.
    std::unique_ptr<ProgramVaryingTable> table = ProgramVaryingTable::forBlit(device.heaps, reply);
    state_words = FragmentStateWords::make(esl_state.invariantSizes(), reply.programInfo().launch_flags(),
                                           table->firstCount(), table->secondCount())
                      .withAddresses(table->blockAddress(0), 0);
    esl_state.setVaryingTable(std::move(table));

    const metadata::FragmentShaderInfo* shader = reply.programRoot().fragment();
    const metadata::FragmentPassInfo* components = reply.linkerRoot().fragment_pass();
    // The control bits need both tables. Without them `pass_word` keeps its initial 0.
    if (!shader || !components) {
        return;
    }
    // Leave `has_explicit_lib_info` false. If it were true, the low bits of the pass control mask would be only for
    // image-block slots. But in blit programs, these slots share all bits with the render targets.
    const FragmentPassProperties pass{.passKind = shader->pass_kind(),
                                      .passFeedbackFlag = orEmpty(reply.linkerRoot().fragment_link()).pass_feedback(),
                                      .libMask = explicitLIBMask(reply, 0)};
    pass_word = pass.controlBits(key.ds, components->shared_components(), components->pass_components());
}

// This program gets no varying table, so its state words are made without varying counts.
DummyFeedbackFragmentProgramVariant::DummyFeedbackFragmentProgramVariant(Device& device,
                                                                         const ZQKDeserializedReply& reply)
    : DriverProgramVariant(kDummyFeedbackFragmentRow, device, reply),
      state_words(FragmentStateWords::make(esl_state.invariantSizes(), reply.programInfo().launch_flags())) {}

// The first mask leaves no low bits aside, the second reserves the low `kExplicitLIBBits` bits for
// image block slots, and the third is 0. The order must match PassControlMaskType, whose value is
// the index.
BackgroundObjectProgramVariant::BackgroundObjectProgramVariant(Device& device, const ZQKDeserializedReply& reply,
                                                               const BackgroundObjectProgramKey& key)
    : DriverProgramVariant(kBackgroundObjectRow, device, reply),
      program_words(TileProgramWords::make(esl_state.invariantSizes())),
      passControlMasks{getShaderPassInfo(key.ds, reply, 0).bits,
                       getShaderPassInfo(key.ds, reply, kExplicitLIBBits).bits, 0},
      is_uber_variant(key.isUber()) {}

TileProgramWords BackgroundObjectProgramVariant::calculateBackgroundObjectBits(
    GpuAddress stateLoad, PassControlMaskType type, const BackgroundObjectProgramKey& passKey) const {
    // Variants that aren't uber had their masks fixed at construction, so `passKey` isn't read for
    // them.
    if (!is_uber_variant || type == PassControlMaskType::None) {
        return program_words.with(stateLoad, passControlMasks[toUnderlying(type)]);
    }

    // Each target that the pass clears or loads gets four component bits. With target 0 cleared
    // and target 2 loaded, `written` is 0xF0F. Targets must be below 16, or the shift would exceed
    // 64 bits.
    uint64_t written = 0;
    for (const unsigned target : SetBits(passKey.config.clearMask | passKey.config.loadMask)) {
        written |= uint64_t{0xF} << 4 * target;
    }
    // The mask is made narrower by `lowBits` and then shifted up by as much, so it still fits in
    // `kPassMaskBits` and its low bits stay 0.
    const unsigned lowBits = type == PassControlMaskType::AboveExplicitLIB ? kExplicitLIBBits : 0;
    const PassMask mask = zqvsGetShaderPassInfo(kPassMaskBits - lowBits, passKey.ds, 0, written);
    return program_words.with(stateLoad, mask.bits << lowBits);
}

EndOfTileProgramVariant::EndOfTileProgramVariant(Device& device, const ZQKDeserializedReply& reply,
                                                 const EndOfTileProgramKey& key)
    : DriverProgramVariant(kEndOfTileRow, device, reply),
      program_words(TileProgramWords::make(esl_state.invariantSizes())),
      is_uber(key.isUber()) {}

// FragmentStageState uses `esl_state`, so DriverProgramVariant must remain the first base class.
// The pass mask is derived from a default draw buffer state, as none is passed.
SWEndOfTileProgramVariant::SWEndOfTileProgramVariant(Device& device, const ZQKDeserializedReply& reply,
                                                     const EndOfTileProgramKey& key)
    : DriverProgramVariant(kSoftwareEndOfTileRow, device, reply),
      FragmentStageState(esl_state, device.heaps, reply),
      storeMask(key.storeMask),
      undecidedMask(key.undecidedMask) {}

}  // namespace ZQV
