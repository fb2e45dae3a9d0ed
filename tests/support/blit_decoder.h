// Decodes the blits in a submission: which programs run, with which arguments, and on how many threads.
#pragma once

#include "blit/zqvs_overlap_tracker.h"
#include "hardware/blit/zqvs_blit_programs.h"
#include "hardware/blit/zqvs_blit_records.h"
#include "hardware/shader/zqvs_driver_key_records.h"
#include "hardware/texture/zqvs_clear_color.h"
#include "platform/compiler_service/probe.h"
#include "programs/variants/zqvs_program_variant.h"
#include "tests/support/device_fixture.h"
#include "tests/support/fast_render_decoder.h"

namespace ZQV {

using Program = _ZQKStreamToken;
/// The driver's argument tables, one for each SectionType. Only what the decoded program reads is filled in.
using ArgumentTables = std::array<std::vector<uint8_t>, kSectionCount>;

/// How a drawn blit, or a pass without draws, loads, clears and stores its attachments.
struct DecodedTiles {
    bool isCleared(uint32_t attachment = 0) const { return (clearMask >> attachment & 1) != 0; }
    bool isStored(uint32_t slot = 0) const { return (storeMask >> slot & 1) != 0; }

    /// The pixel back end's descriptors of the colour attachments, then of their resolve targets.
    std::array<TextureWords, 2 * kMaxDrawBuffers> targets{};
    uint32_t storeMask = 0;
    uint32_t clearMask = 0;
    uint32_t loadMask = 0;
    std::array<TextureWords, kMaxDrawBuffers> sources{};  ///< The images to load.
    std::array<ClearWords, kMaxDrawBuffers> clearValues{};
    std::array<ZQKDrawBuffer, kMaxDrawBuffers> drawBuffers{};
    DepthStencilWords depthStencil{};
    std::array<uint32_t, 2> clearDepthAndStencil{};
    RenderTargetRec area{};
    uint32_t layerCount = 1;
    uint32_t resolvedLayerCount = 1;  ///< A pass without draws resolves only its first layer.
};

struct DecodedBlit {
    template <class Table>
    Table driver() const {
        return test::readAt<Table>(tables[toUnderlying(SectionType::Driver)], 0);
    }
    /// The texture, sampler and buffer arguments. Only for programs of the legacy blit back end.
    template <class Table>
    Table arguments() const {
        return test::readAt<Table>(tables[toUnderlying(SectionType::Buffers)], 0);
    }
    /// The element size for which the program was compiled. Only programs of the legacy blit back end have one.
    uint32_t elementBytes() const;
    GpuAddress buffer(uint32_t slot) const;
    template <class Record>
    Record recordAt(uint32_t slot) const {
        return command.read<Record>(buffer(slot));
    }

    test::KernelCommand command;
    Program program = Program::End;  ///< `End` for a command that draws nothing.
    uint32_t key = 0;
    CDM::Extent grid{};
    CDM::Extent threadgroup{};
    ImageBlockData imageblock{};             ///< Zero if there is no image block.
    std::vector<uint32_t> barriersBefore{};  ///< The barrier words between the command's previous blit and this one.
    std::vector<uint32_t> barriersAfter{};   ///< For the command's last blit: the barrier words after it.
    test::FastRenderPrimitive primitive{};
    std::optional<DecodedTiles> tiles{};  ///< Empty if a compute or vertex program does the blit.
    bool isPipeline = false;
    ArgumentTables tables{};
    const ProgramVariant* variant = nullptr;
};
using DecodedBlits = std::vector<DecodedBlit>;

/// The memory that a kernel without textures reads and writes.
struct PlainBlit {
    explicit PlainBlit(const DecodedBlit& blit);

    GPUVirtualAddressRange to;
    GPUVirtualAddressRange from;     ///< The memory to read. For a fill, its pattern.
    std::optional<uint64_t> filled;  ///< The offset in the pattern at which a fill begins. Empty for a copy.
};

class BlitDecoder {
public:
    /// The probe must have recorded all of the device's compile requests.
    BlitDecoder(ZQVDeviceBase& device, CompilerProbe& probe);

    /// Fails on kernels that are not part of a blit, unless `skipsOthers`.
    DecodedBlits decode(const TravikSubmission& submission, bool skipsOthers = false);
    /// Finds the addresses of all blit programs that the device has compiled.
    void learnPrograms();
    /// Empty if the program is not a blit's. The caller must set the blit's grid and barriers.
    std::optional<DecodedBlit> decodeProgram(const test::KernelCommand& command, GpuAddress stateLoad) const;
    DecodedTiles decodeTiles(const test::KernelCommand& command, const ZQV3DCommandCommonRec& record,
                             const RenderTargetRec& area) const;

private:
    struct KnownProgram {
        Program program;
        uint32_t key;
        const ProgramVariant* variant;
        bool isPipeline;
    };

    struct LoadProgram {
        uint64_t codeSize;
        _ZQKBackgroundObjectState actions;
    };

    /// A mask of the attachments that a pass's last draw stores in place of the end-of-tile program.
    uint32_t storeMaskOfTileProgram(const test::KernelCommand& command, GpuAddress stateLoad) const;
    DecodedBlit decodeBlit(const test::KernelCommand& command, GpuAddress stateLoad) const;
    void decodeKernels(const test::KernelCommand& command, bool skipsOthers, DecodedBlits& blits) const;
    void decodeRender(const test::KernelCommand& command, DecodedBlits& blits) const;

    ZQVDeviceBase& device_;
    CompilerProbe& probe_;
    /// Keeps the programs in `loadPrograms_` from being purged, as another program could get the address of one.
    const UberVariantUse loadProgramsStay_;
    std::map<GpuAddress, KnownProgram> programs_;
    /// The programs that load and clear attachments when a pass begins, keyed by address.
    std::map<GpuAddress, LoadProgram> loadPrograms_;
};

}  // namespace ZQV
