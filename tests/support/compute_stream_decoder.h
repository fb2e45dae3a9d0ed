// Follows a compute command's control stream as the GPU would, through jumps, calls and links. Fails on unknown words,
// on targets that were never patched, and on addresses that the command does not list.
#pragma once

#include "hardware/commands/zqvs_cdm_words.h"
#include "hardware/commands/zqvs_compute_command.h"
#include "tests/support/submission_printer.h"

namespace nyxel::test {

struct ComputeStep {
    enum class Kind { Launch, StateLoadLaunch, Barrier, Substream, Jump, ConditionalJump, Call, Return, End };

    Kind kind = Kind::End;
    ZQV::GpuAddress address = 0;
    std::vector<uint32_t> words{};
    /// The DispatchKind of direct launches is always `Threads`, as their words don't tell the kinds apart.
    ZQV::CDM::Launch launch;
    ZQV::GpuAddress target = 0;

    bool isLaunch() const { return kind == Kind::Launch; }
};

using ComputeSteps = std::vector<ComputeStep>;

/// Does a kernel's work, by changing memory that later conditions read. Without a player, loops run only once.
using LaunchPlayer = std::function<void(const ComputeStep&)>;
/// Supplies a condition's value, in place of the memory at its address.
using ConditionReader = std::function<uint32_t(ZQV::GpuAddress)>;

/// A call to address 0, which a driver kernel has yet to patch, is included but not followed.
ComputeSteps decodeComputeStream(const KernelCommand& command, const LaunchPlayer& player = {},
                                 const ConditionReader& readCondition = {});

/// The words of all steps except plain jumps, which depend on where a memory pool began a new buffer.
std::vector<uint32_t> wordsOf(const ComputeSteps& steps);
ComputeSteps launchesOf(const ComputeSteps& steps);

void printComputeCommand(const WordPrinter& printer, const KernelCommand& command);

}  // namespace nyxel::test
