// Decodes the blits in a submission: their programs, keys, grids, and the tables from which arguments were gathered.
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
/// The tables from which a program's arguments were gathered. Only what the program reads is filled in.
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
    uint32_t resolvedLayerCount = 1;  ///< Always 1 in a command without draws.
};

struct DecodedBlit {
    template <class Table>
    Table driver() const {
        return test::readAt<Table>(tables[toUnderlying(SectionType::Driver)], 0);
    }
    /// The argument table that a program of the legacy back end gets besides `driver()`.
    template <class Table>
    Table arguments() const {
        return test::readAt<Table>(tables[toUnderlying(SectionType::Buffers)], 0);
    }
    /// The size of an element in bytes. Only for programs of the legacy back end, whose key selects it.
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
    /// Zero if there is no image block.
    ImageBlockData imageblock{};
    /// The barrier words between the last blit of the same command and this one.
    std::vector<uint32_t> barriersBefore{};
    std::vector<uint32_t> barriersAfter{};  ///< Only for the last blit of a command.
    test::FastRenderPrimitive primitive{};
    /// Only for drawn blits with a fragment stage.
    std::optional<DecodedTiles> tiles{};
    bool isPipeline = false;
    ArgumentTables tables{};
    const ProgramVariant* variant = nullptr;
};
using DecodedBlits = std::vector<DecodedBlit>;

/// The memory that a kernel without textures reads and writes.
struct PlainBlit {
    /// Throws if the kernel uses a texture.
    explicit PlainBlit(const DecodedBlit& blit);

    GPUVirtualAddressRange to;
    GPUVirtualAddressRange from;     ///< The memory to read. For a fill, its pattern.
    std::optional<uint64_t> filled;  ///< For a fill, the offset in the pattern of the first byte. Else empty.
};

class BlitDecoder {
public:
    /// The probe must have recorded all of the device's compile requests.
    BlitDecoder(ZQVDeviceBase& device, CompilerProbe& probe);

    /// Fails on kernels that are not part of a blit, unless `skipsOthers`.
    DecodedBlits decode(const TravikSubmission& submission, bool skipsOthers = false);
    /// Finds the addresses of all blit programs that the device has compiled.
    void learnPrograms();
    /// Empty if the program is not a blit's. The caller must add the grid and the barriers.
    std::optional<DecodedBlit> decodeProgram(const test::KernelCommand& command, GpuAddress stateLoad) const;
    /// Decodes the programs that load and store a command's tiles.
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

    /// The mask of the attachments that a pass's final draw stores, because the end-of-tile program cannot.
    uint32_t storeMaskOfTileProgram(const test::KernelCommand& command, GpuAddress stateLoad) const;
    DecodedBlit decodeBlit(const test::KernelCommand& command, GpuAddress stateLoad) const;
    void decodeKernels(const test::KernelCommand& command, bool skipsOthers, DecodedBlits& blits) const;
    void decodeRender(const test::KernelCommand& command, DecodedBlits& blits) const;

    ZQVDeviceBase& device_;
    CompilerProbe& probe_;
    /// Prevents that load programs are purged. They are recognised by address, and another program could get the
    /// address of a purged one.
    const UberVariantUse loadProgramsStay_;
    std::map<GpuAddress, KnownProgram> programs_;
    /// The programs that load and clear attachments when a pass begins, keyed by address.
    std::map<GpuAddress, LoadProgram> loadPrograms_;
};

}  // namespace ZQV
