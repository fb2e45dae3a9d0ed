/*
 * Turns a pipeline's render-target formats into the per-pixel tile layout that the draw-buffer
 * words describe. initialize() records which targets exist and which formats are known, and
 * buildDrawBufferState() reads those masks and stores its results in the same object. If every
 * format is known, a first pass measures the layout with packed integer formats widened, and the
 * placing pass keeps the widening only if that fits. Targets that don't fit in the tile limit are
 * placed in a separate spill area.
 */
#include "programs/render_targets/zqvs_framebuffer_compiler_config.h"

#include <nyxel/pipeline_descriptor.h>

#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {
namespace {

struct TargetStorage {
    ZQKDrawBuffer word{};
    uint32_t bytes = 0;
    uint32_t alignment = 1;

    // Relies on the packed formats being neighbours in DrawBufferFormat.
    bool isPacked() const {
        return word.format() >= DrawBufferFormat::Uint1010102 && word.format() <= DrawBufferFormat::F111110;
    }
};

/// The size of a component, or of the whole pixel for a packed format. 0 for a format without storage.
uint32_t storageUnitBytes(DrawBufferFormat format) {
    // Indexed by the enum's value, so the order here has to follow DrawBufferFormat.
    constexpr uint8_t kBytes[] = {0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 4, 4, 2, 2, 2, 2, 2, 4, 4, 4, 4, 4, 2};
    return toUnderlying(format) < std::size(kBytes) ? kBytes[toUnderlying(format)] : 0;
}

// With `mayConvert`, a packed integer format is widened to one 16-bit channel per component. Four
// components of 2 bytes then take 8 bytes with an alignment of 2, while a packed pixel counts as
// one unit whatever its number of components.
TargetStorage storageOfFormat(const TextureFormat& format, bool mayConvert) {
    const bool converts = mayConvert && format.drawBufferFormat == DrawBufferFormat::Uint1010102;
    TargetStorage storage;
    storage.word.setFormat(converts ? DrawBufferFormat::Uint16 : format.drawBufferFormat);
    storage.word.numWrittenComponents = format.componentCount;
    storage.word.gammaCorrection = format.drawBufferFormat == DrawBufferFormat::Unorm8 &&
                                   format.gammaEncoding != eZQVTextureFormatGammaEncoding::Linear;
    storage.word.preEmitSwizzle = format.preEmitSwizzle;
    storage.word.packed = converts;
    const uint32_t unit = storageUnitBytes(storage.word.format());
    storage.bytes = storage.isPacked() ? unit : unit * format.componentCount;
    // A format without storage has a unit of 0, which alignUp() couldn't use as an alignment.
    storage.alignment = std::max(unit, 1u);
    return storage;
}

/// Room for the largest format.
TargetStorage storageOfUnknownFormat() {
    TargetStorage storage{.bytes = 16, .alignment = 4};
    storage.word.setFormat(DrawBufferFormat::Unknown);
    return storage;
}

struct TargetSurvey {
    bool overflows = false;
    uint32_t largestAlignment = 1;
};

// Each bit in `present` needs an entry in `colorFormats`, because the pointer is dereferenced. A
// layout of exactly kMaxBytesPerPixel still fits.
TargetSurvey surveyKnownTargets(const FramebufferCompilerConfig& config, uint8_t present) {
    TargetSurvey survey;
    uint32_t end = 0;
    for (const unsigned target : SetBits(present)) {
        const TargetStorage storage = storageOfFormat(*config.colorFormats[target], true);
        end = alignUp(end, storage.alignment) + storage.bytes;
        survey.largestAlignment = std::max(survey.largestAlignment, storage.alignment);
    }
    survey.overflows = end > FramebufferCompilerConfig::kMaxBytesPerPixel;
    return survey;
}

// The base-2 logarithm: a count of 4 has a bit width of 3 and gives code 2. Counts 0 and 1 both
// give 0.
uint32_t sampleCountCode(uint8_t count) {
    return count != 0 ? static_cast<uint32_t>(std::bit_width(count)) - 1 : 0;
}

}  // namespace

void FramebufferCompilerConfig::initialize(const PipelineRenderTargets& pipeline, _ZQKStatelessPSOOverride stateless,
                                           _LateBoundRenderTargetOverride lateBound) {
    *this = {};
    mode = lateBound == _LateBoundRenderTargetOverride::LateBound ? RenderTargetMode::LateBound : pipeline.mode;
    modeFlag = mode == RenderTargetMode::LateBound;
    rasterSampleCount = pipeline.rasterSampleCount;
    storageSampleCount = pipeline.storageSampleCount;
    // The member's default marks all formats as known. Clearing it leaves that to
    // setRenderTarget(), which sets a target's bits in both masks.
    knownFormatMask = 0;
    if (mode == RenderTargetMode::Indexed) {
        renderTargetIndexMap = pipeline.indexMap;
    }

    for (uint32_t target = 0; target < kMaxDrawBuffers; ++target) {
        const NYQPixelFormat format = pipeline.formats[target];
        // A stateless override makes every target present with an unknown format, even one that
        // the pipeline leaves Invalid.
        if (stateless != _ZQKStatelessPSOOverride::None || format == NYQPixelFormatUnspecialized) {
            renderTargetMask |= static_cast<uint16_t>(bit(target));
        } else if (format != NYQPixelFormat::Invalid) {
            setRenderTarget(target, formatForPixelFormat(format));
        }
    }
}

void FramebufferCompilerConfig::buildDrawBufferState(uint32_t imageblockSampleLength) {
    const auto present = static_cast<uint8_t>(renderTargetMask);
    const bool allKnown = (present & ~knownFormatMask) == 0;
    // Covers Unspecialized too, which comes after LateBound in the enum; `modeFlag` doesn't.
    const bool isLateBound = mode >= RenderTargetMode::LateBound;
    const TargetSurvey survey = allKnown ? surveyKnownTargets(*this, present) : TargetSurvey{.largestAlignment = 4};

    std::array<ZQKDrawBuffer, kMaxDrawBuffers> targets{};
    uint32_t tileBytes = 0;
    bool spills = false;
    bool followsUnknown = false;
    spillBytesPerPixel = convertedFormatMask = spilledMask = 0;
    for (const unsigned target : SetBits(present)) {
        const bool isKnown = testBit(knownFormatMask, target);
        const TargetStorage storage =
            isKnown ? storageOfFormat(*colorFormats[target], !survey.overflows) : storageOfUnknownFormat();
        const uint32_t alignment = isLateBound ? survey.largestAlignment : storage.alignment;
        // Once one target doesn't fit, it and all later ones spill. With 250 bytes in use, an
        // 8-byte target aligned to 4 would end at 260, so it becomes the first in the spill area,
        // at offset 0.
        spills |= alignUp(tileBytes, alignment) + storage.bytes > kMaxBytesPerPixel;
        uint32_t& end = spills ? spillBytesPerPixel : tileBytes;
        const uint32_t offset = alignUp(end, alignment);
        end = offset + storage.bytes;

        // Updated before the test below, so an unknown target counts as following itself. Target 0
        // is exempt because it starts at 0 whatever its format is.
        followsUnknown |= !isKnown;
        const bool offsetIsUnknown = isLateBound || (followsUnknown && target != 0);
        targets[target] = storage.word;
        targets[target].outputPartitionOffset = offsetIsUnknown ? ZQKDrawBuffer::kUnknownOffset : offset;
        targets[target].knownOnLIB = 1;
        convertedFormatMask |= uint32_t{storage.word.packed} << target;
        spilledMask |= uint32_t{spills} << target;
    }

    _ZQKDrawBufferStateInternal& state = drawBufferState.state;
    state.enabledBits = 0;
    for (uint32_t buffer = 0; buffer < kMaxDrawBuffers; ++buffer) {
        const uint8_t target = renderTargetIndexMap[buffer];
        // The bound drops buffers mapped to kNoRenderTarget and keeps the index inside `targets`.
        if (target < kMaxDrawBuffers && targets[target].format() != DrawBufferFormat::Invalid) {
            drawBufferState.encoded[buffer] = targets[target];
            state.enabledBits |= 1u << buffer;
        }
    }

    constexpr uint32_t kPixelUnit = 8;
    // A widened layout that was too large counts as an overflow even if the unwidened one fits.
    const bool overflows = survey.overflows || spills;
    const uint32_t wanted = overflows ? kMaxBytesPerPixel : std::max(imageblockSampleLength, tileBytes);
    // Targets of 18 bytes give 24, and no targets at all give 8.
    bytesPerPixel = alignUp(std::clamp(wanted, kPixelUnit, kMaxBytesPerPixel), kPixelUnit);

    // After an overflow, spilling is declared as known only for late-bound draws. The partition
    // size also needs known formats and a fixed mapping.
    const bool spillingIsKnown = !overflows || modeFlag;
    state.sampleCountPOT = sampleCountCode(rasterSampleCount);
    state.colorSampleCountPOT = sampleCountCode(storageSampleCount);
    state.outputPartitionSize = allKnown && !isLateBound && spillingIsKnown
                                    ? bytesPerPixel
                                    : _ZQKDrawBufferStateInternal::kUnknownPartitionSize;
    if (spillingIsKnown) {
        state.LIBSpilling = overflows;
        state.LIBSpillingKnown = 1;
    }
    state.maxSlabIndex = state.useSlabs = 0;
}

}  // namespace ZQV
