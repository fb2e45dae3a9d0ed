// Turns what the kernel receives back into the blit programs that run, each with its key, its grid and the tables that
// its arguments were gathered from.
#pragma once

#include "blit/zqvs_range_tree.h"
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
/// The tables from which a program's arguments were gathered, as far as the program reads them.
using ArgumentTables = std::array<std::vector<uint8_t>, kSectionCount>;

/// What a pass without draws, or a drawn blit, does to its attachments besides drawing.
struct DecodedTiles {
    bool isCleared(uint32_t attachment = 0) const { return (clearMask >> attachment & 1) != 0; }
    bool isStored(uint32_t slot = 0) const { return (storeMask >> slot & 1) != 0; }

    /// The colour attachments and then their resolve targets, as the pixel back end is told.
    std::array<TextureWords, 2 * kMaxDrawBuffers> targets{};
    uint32_t storeMask = 0;
    uint32_t clearMask = 0;
    uint32_t loadMask = 0;
    std::array<TextureWords, kMaxDrawBuffers> sources{};  ///< What is loaded.
    std::array<ClearWords, kMaxDrawBuffers> clearValues{};
    std::array<ZQKDrawBuffer, kMaxDrawBuffers> drawBuffers{};
    DepthStencilWords depthStencil{};
    std::array<uint32_t, 2> clearDepthAndStencil{};
    RenderTargetRec area{};
    uint32_t layerCount = 1;
    uint32_t resolvedLayerCount = 1;  ///< A command without draws has no other count.
};

struct DecodedBlit {
    template <class Table>
    Table driver() const {
        return test::readAt<Table>(tables[toUnderlying(SectionType::Driver)], 0);
    }
    /// Of a program of the legacy back end.
    template <class Table>
    Table arguments() const {
        return test::readAt<Table>(tables[toUnderlying(SectionType::Buffers)], 0);
    }
    /// Of a kernel of the legacy back end, whose key says how memory holds it.
    uint32_t elementBytes() const;
    GpuAddress buffer(uint32_t slot) const;
    template <class Record>
    Record recordAt(uint32_t slot) const {
        return command.read<Record>(buffer(slot));
    }

    test::KernelCommand command;
    Program program = Program::End;  ///< End for a command that draws nothing.
    uint32_t key = 0;
    CDM::Extent grid{};
    CDM::Extent threadgroup{};
    /// Empty without one.
    ImageBlockData imageblock{};
    /// The barrier words since the last blit, of its own command.
    std::vector<uint32_t> barriersBefore{};
    std::vector<uint32_t> barriersAfter{};  ///< Only for the last blit of a command.
    test::FastRenderPrimitive primitive{};
    /// Of a drawn blit that has a fragment side.
    std::optional<DecodedTiles> tiles{};
    bool isPipeline = false;
    ArgumentTables tables{};
    const ProgramVariant* variant = nullptr;
};
using DecodedBlits = std::vector<DecodedBlit>;

/// What a kernel does that knows only plain memory.
struct PlainBlit {
    /// Throws for a kernel that uses a texture.
    explicit PlainBlit(const DecodedBlit& blit);

    GPUVirtualAddressRange to;
    GPUVirtualAddressRange from;     ///< Of a fill, the pattern.
    std::optional<uint64_t> filled;  ///< Of a fill, where in the pattern it begins.
};

class BlitDecoder {
public:
    /// The probe must have seen all of the device's requests.
    BlitDecoder(ZQVDeviceBase& device, CompilerProbe& probe);

    /// Fails on a kernel that is no blit's, unless those are passed over.
    DecodedBlits decode(const TravikSubmission& submission, bool skipsOthers = false);
    /// Asks the device again for each blit program that it has had compiled.
    void learnPrograms();
    /// Nothing for another program. The grid and the barriers are the caller's to add.
    std::optional<DecodedBlit> decodeProgram(const test::KernelCommand& command, GpuAddress stateLoad) const;
    /// The programs with which a command loads and stores its tiles.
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

    /// A pass without other draws can end with one that stores what the end-of-tile program cannot.
    uint32_t storeMaskOfTileProgram(const test::KernelCommand& command, GpuAddress stateLoad) const;
    DecodedBlit decodeBlit(const test::KernelCommand& command, GpuAddress stateLoad) const;
    void decodeKernels(const test::KernelCommand& command, bool skipsOthers, DecodedBlits& blits) const;
    void decodeRender(const test::KernelCommand& command, DecodedBlits& blits) const;

    ZQVDeviceBase& device_;
    CompilerProbe& probe_;
    /// Programs are known by their addresses. One that was purged would leave its own to another, before a command that
    /// uses it is decoded.
    const UberVariantUse loadProgramsStay_;
    std::map<GpuAddress, KnownProgram> programs_;
    /// Those that have their actions compiled in.
    std::map<GpuAddress, LoadProgram> loadPrograms_;
};

}  // namespace ZQV
