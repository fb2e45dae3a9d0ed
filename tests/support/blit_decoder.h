// Turns what the kernel receives back into the blit programs that run, each with its key, its grid and the tables that
// its arguments were gathered from.
#pragma once

#include "hardware/blit/zqvs_blit_programs.h"
#include "hardware/blit/zqvs_blit_records.h"
#include "platform/compiler_service/probe.h"
#include "programs/variants/zqvs_program_variant.h"
#include "tests/support/device_fixture.h"
#include "tests/support/fast_render_decoder.h"

namespace ZQV {

using Program = _ZQKStreamToken;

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
    /// The barrier words since the last blit, of its own command.
    std::vector<uint32_t> barriersBefore{};
    std::vector<uint32_t> barriersAfter{};  ///< Only for the last blit of a command.
    test::FastRenderPrimitive primitive{};
    bool isPipeline = false;
    std::array<std::vector<uint8_t>, kSectionCount> tables{};
};
using DecodedBlits = std::vector<DecodedBlit>;

class BlitDecoder {
public:
    /// The probe must have seen all of the device's requests.
    BlitDecoder(ZQVDeviceBase& device, CompilerProbe& probe) : device_(device), probe_(probe) {}

    /// Fails on a program that is no blit's.
    DecodedBlits decode(const TravikSubmission& submission);
    /// Asks the device again for each blit program that it has had compiled.
    void learnPrograms();
    /// Nothing for another program. The grid and the barriers are the caller's to add.
    std::optional<DecodedBlit> decodeProgram(const test::KernelCommand& command, GpuAddress stateLoad) const;

private:
    struct KnownProgram {
        Program program;
        uint32_t key;
        const ProgramVariant* variant;
        bool isPipeline;
    };

    DecodedBlit decodeBlit(const test::KernelCommand& command, GpuAddress stateLoad) const;
    void decodeKernels(const test::KernelCommand& command, DecodedBlits& blits) const;

    ZQVDeviceBase& device_;
    CompilerProbe& probe_;
    std::map<GpuAddress, KnownProgram> programs_;
};

}  // namespace ZQV
