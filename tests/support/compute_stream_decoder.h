// Walks a compute command's control stream as the GPU would, through its jumps, calls and links, to the closing word.
// It fails on an unknown word, a target that was never patched, and an address that the command does not list.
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
    /// Of both kinds of launch. Every direct launch has the dispatch kind `Threads`, since their words are the same.
    ZQV::CDM::Launch launch;
    /// Of jumps and calls.
    ZQV::GpuAddress target = 0;

    bool isLaunch() const { return kind == Kind::Launch; }
};

using ComputeSteps = std::vector<ComputeStep>;

/// Plays a kernel's part, by changing memory that later conditions read. Without one, no loop runs more than once.
using LaunchPlayer = std::function<void(const ComputeStep&)>;
/// Gives a condition its word, in place of the memory at that address.
using ConditionReader = std::function<uint32_t(ZQV::GpuAddress)>;

/// A call to address 0, which a driver kernel has yet to fill in, is listed and not followed.
ComputeSteps decodeComputeStream(const KernelCommand& command, const LaunchPlayer& player = {},
                                 const ConditionReader& readCondition = {});

/// The words of the steps but for plain jumps, so that the same work reads the same wherever a pool changed buffers.
std::vector<uint32_t> wordsOf(const ComputeSteps& steps);
ComputeSteps launchesOf(const ComputeSteps& steps);

void printComputeCommand(const WordPrinter& printer, const KernelCommand& command);

}  // namespace nyxel::test
