// Chooses the programs that load and store a framebuffer's tiles. Passes with the same formats and actions share them.
#include "device/zqvs_device.h"
#include "device/zqvs_process_settings.h"
#include "hardware/texture/zqvs_sampler_descriptor.h"
#include "platform/nyxel/resource_list.h"
#include "programs/driver/zqvs_driver_programs.h"
#include "programs/variants/zqvs_driver_variants.h"
#include "render/pass/zqvs_framebuffer.h"
#include "texture/zqvs_texture.h"

namespace ZQV {
namespace {

// Relies on the order of the enumerators: modes before Collapsed become Default, and modes after
// Overlap become Overlap.
uint32_t samplePatternOf(RenderTargetVariantMode mode) {
    using enum RenderTargetVariantMode;
    return toUnderlying(mode < Collapsed ? Default : std::min(mode, Overlap));
}

const uint64_t kSamplerWord = SamplerStateEncoderGen4::SamplerStateFields(SamplerDescriptor::unnormalized()).word;

}  // namespace

// Takes the maximum and not the sum, so programs that need 64 and 256 bytes give 256. Earlier
// results in `needs` are kept, which lets a caller go through several programs, starting from an
// empty value.
void raiseSpillBytes(SpillBytes& needs, const ProgramFacts& program) {
    needs.linked = std::max({needs.linked, program.total_spill_buffer_bytes, program.invariantSpillBytes});
    needs.ipr = std::max({needs.ipr, program.total_ipr_buffer_bytes, program.invariantIprBytes});
}

// Builds one key for the start of the pass and one for tiles that are loaded again, then finds a
// program for each. The masks and `drawBufferState` must be final by now, since the keys copy
// them.
void Framebuffer::selectBackgroundPrograms(NYQResourceList& submission, bool reuseMainBackground) {
    backgroundKey_.ds = drawBufferState;
    backgroundKey_.config.clearMask = masks_.clearMask & kColorAttachmentMask;
    backgroundKey_.config.loadMask = masks_.loadMask & kColorAttachmentMask;
    backgroundKey_.config.samplePattern = samplePatternOf(device.switches.renderTargetVariants.mode);
    reloadKey_.ds = drawBufferState;
    reloadKey_.config = backgroundKey_.config;
    // A reload must bring back what was already drawn, so it clears nothing and loads each enabled
    // attachment. If colour 0 is cleared and colour 1 loaded, the main key has the masks 1 and 2,
    // and the reload key has 0 and 3.
    reloadKey_.config.clearMask = 0;
    reloadKey_.config.loadMask = drawBufferState.state.enabledBits;

    backgroundArguments_.samplers.fill(kSamplerWord);
    endOfTileArguments_.sampler = kSamplerWord;
    backgroundDriverArguments_.drawBuffers = drawBufferState;
    backgroundDriverArguments_.actions = backgroundKey(reuseMainBackground).config;

    const DriverProgramLookupTrace trace(device, DriverProgramTrace::BackgroundObjectLookup,
                                         reinterpret_cast<uintptr_t>(this));
    const bool canStandIn = !areDriverUberShadersDisabled();
    // Special programs are used only as a pair. If one of them is not available, the uber variant
    // below replaces both, and whatever this call has left in the two pointers is overwritten.
    if (canStandIn && findSpecialBackgroundPrograms()) {
        return;
    }
    if (canStandIn) {
        UberVariants& family = device.decay.backgroundObjectVariants;
        family.addUse();
        submission.add(makeRef<UberVariantUse>(family).get());
        // The same variant serves as main and reload program, so what differs between the two uses
        // has to come from the arguments.
        background_ = reloadBackground_ = &findOrCreateDriverProgramVariant(device, backgroundKey_.uberKey());
    } else {
        background_ = &findOrCreateDriverProgramVariant(device, backgroundKey_);
        reloadBackground_ = &findOrCreateDriverProgramVariant(device, reloadKey_);
    }
}

bool Framebuffer::findSpecialBackgroundPrograms() {
    background_ = tryFindOrCreateDriverProgramVariant(device, backgroundKey_);
    if (!needsReloadProgram()) {
        reloadBackground_ = background_;
        return background_ != nullptr;
    }
    // The reload key is derived from the main key, so the main variant can remember its partner
    // and spare other framebuffers the lookup. Acquire here pairs with release below: a thread
    // that sees the pointer also sees the finished variant behind it.
    reloadBackground_ = background_ ? background_->reloadVariant.load(std::memory_order_acquire) : nullptr;
    if (!reloadBackground_) {
        reloadBackground_ = tryFindOrCreateDriverProgramVariant(device, reloadKey_);
        if (background_ && reloadBackground_) {
            background_->reloadVariant.store(reloadBackground_, std::memory_order_release);
        }
    }
    return background_ && reloadBackground_;
}

EndOfTileProgramKey Framebuffer::endOfTileKeyOf(uint32_t storeMask) const {
    const AttachmentMask colors = masks_.attachmentMask & kColorAttachmentMask;
    // This is wider than AttachmentMasks::undecided(): it includes attachments that have a store
    // action which can still be replaced.
    const AttachmentMask undecided = masks_.unknownStoreMask & colors;
    EndOfTileProgramKey key;
    for (const unsigned index : SetBits(colors)) {
        key.config.words[index] = drawBufferState.encoded[index].word();
        // Multisampled attachments have a second slot for the resolve target, which takes the same
        // format.
        if (storageSampleCount > 1) {
            key.config.words[resolveSlot(index)] = drawBufferState.encoded[index].word();
        }
    }
    key.config.words.back() = colors != 0 ? drawBufferState.state.word() : 0;
    key.config.options = storeMask;
    key.storeMask = static_cast<uint16_t>(storeMask);
    // Each open attachment is marked twice, for its store and for its resolve slot. Attachments 0
    // and 2 give 0x0505.
    key.undecidedMask = static_cast<uint16_t>(undecided | undecided << kColorAttachmentCount);
    return key;
}

void Framebuffer::selectEndOfTilePrograms(NYQResourceList& submission) {
    if (spillBytesPerPixel != 0 || tileStoreSelect_ != 0) {
        softwareEndOfTile_ = &findOrCreateSWEndOfTileProgramVariant(device, endOfTileKeyOf(tileStoreMaskB_));
    }

    // Where a tile program resolves an attachment, it stores it too. But an action that is still open can become a
    // plain store, which is left to this program.
    const AttachmentMask colors = masks_.attachmentMask & kColorAttachmentMask;
    const uint32_t stores = tileStoreMaskA_ | (masks_.unknownStoreMask & colors);
    endOfTileKey_ = endOfTileKeyOf(stores);
    // A partial render stores all colour attachments, whatever their store actions.
    endOfTileKey_.storeMask |= static_cast<uint16_t>(colors);
    // The exclusive or leaves the resolve slots in use and the colour attachments that are not
    // stored. With colours 0 and 1, where 0 is stored and resolved, `stores` is 0x0101 and the
    // result 0x0102.
    endOfTileKey_.resolveMask = static_cast<uint16_t>(stores ^ colors);
    const EndOfTileVariants variants =
        populateEndOfTileProgramVariants(device, endOfTileKey_, {}, reinterpret_cast<uintptr_t>(this));
    if (variants.usesUber) {
        submission.add(makeRef<UberVariantUse>(device.decay.endOfTileVariants).get());
    }
    endOfTile_ = variants.main;
    partialEndOfTile_ = variants.second;
}

const BackgroundObjectProgramVariant& Framebuffer::getBGOProgramVariant(PassProgram type) const {
    // Main and reload programs are returned through pointers that selectBackgroundPrograms() must
    // have set. The empty program does not depend on the framebuffer, so it is looked up with a
    // default key.
    if (type != PassProgram::Empty) {
        return type == PassProgram::Main ? *background_ : *reloadBackground_;
    }
    const DriverProgramLookupTrace trace(device, DriverProgramTrace::BackgroundObjectLookup,
                                         reinterpret_cast<uintptr_t>(this));
    return findOrCreateDriverProgramVariant(device, BackgroundObjectProgramKey());
}

const EndOfTileProgramVariant& Framebuffer::getEOTProgramVariant(PassProgram type) const {
    if (type != PassProgram::Empty) {
        // Needs selectEndOfTilePrograms() to have run, unless the empty program is wanted. Types
        // other than Empty and Main get the program for partial renders.
        return type == PassProgram::Main ? *endOfTile_ : *partialEndOfTile_;
    }
    const DriverProgramLookupTrace trace(device, DriverProgramTrace::EndOfTileLookup,
                                         reinterpret_cast<uintptr_t>(this));
    return findOrCreateDriverProgramVariant(device, EndOfTileProgramKey());
}

const SWEndOfTileProgramVariant* Framebuffer::neededSoftwareEndOfTile() const {
    const SWEndOfTileProgramVariant* variant = softwareEndOfTile_;
    const bool isNeeded =
        variant && ((tileStoreMaskB_ & variant->undecidedMask) | (variant->storeMask & ~variant->undecidedMask)) != 0;
    return isNeeded ? variant : nullptr;
}

/// A mask of the colour attachments that have memory and, from bit 8 on, of those that have a resolve target.
uint32_t Framebuffer::storableSlots() const {
    // With colours 0 and 1, where 1 is memoryless but has a resolve target, the result is 0x0201.
    return (masks_.attachmentMask & ~masks_.memorylessMask & kColorAttachmentMask) |
           (masks_.resolveMask & kColorAttachmentMask) << kColorAttachmentCount;
}

EndOfTileDriverArgumentTable Framebuffer::endOfTileArguments(PassProgram type) const {
    EndOfTileDriverArgumentTable table =
        type == PassProgram::Empty ? EndOfTileDriverArgumentTable() : endOfTileArguments_;
    if (type != PassProgram::Empty) {
        const bool isMain = type == PassProgram::Main;
        // The masks are read now and not when the program was chosen, so store actions that were
        // set in the meantime take effect. Slots without memory behind them are removed. A partial
        // render stores the colour attachments themselves and leaves nothing to the software
        // program.
        table.hardwareStoreMask =
            isMain ? tileStoreMaskA_ & storableSlots() : masks_.attachmentMask & kColorAttachmentMask;
        table.softwareStoreMask = isMain ? tileStoreMaskB_ & storableSlots() : 0;
        table.storeState = endOfTileKey_.config;
        // The copied options date from the choice of the program and must follow the current mask.
        table.storeState.options = table.hardwareStoreMask;
    }
    return table;
}

SpillBytes Framebuffer::programSpillBytes() const {
    SpillBytes needs;
    // The four pointers are used without a check, so both select methods must have run. The
    // software end-of-tile program is not counted.
    for (const ProgramVariant* variant :
         std::initializer_list<const ProgramVariant*>{background_, reloadBackground_, endOfTile_, partialEndOfTile_}) {
        raiseSpillBytes(needs, *variant);
    }
    return needs;
}

}  // namespace ZQV
