/*
 * Recognises the launches of acceleration-structure kernels by shader address. A table from entry
 * address to kernel word is filled from the given device's pipelines; each launch's state-load
 * program is then traced and the address it yields is looked up there. The printed listing builds
 * on that decoding, so the device must be the one the command was encoded for, or addresses won't
 * match.
 */
#include "tests/support/builder_decoder.h"

#include "device/zqvs_device.h"
#include "programs/driver/zqvs_driver_pipelines.h"
#include "programs/pipelines/zqvs_compute_pipeline.h"
#include "raytracing/dispatch/zqvs_builder_kernels.h"
#include "tests/support/state_load_decoder.h"

namespace nyxel::test {
namespace {

using ZQV::BVHKernelWord;

/// Maps the address of each kernel that builds acceleration structures to its BVHKernelWord.
std::map<uint64_t, uint32_t> builderKernelsOf(NYQDevice& device) {
    std::map<uint64_t, uint32_t> words;
    const auto add = [&](uint32_t word) {
        const auto& pipeline = findOrCreateBVHBuilderPipeline(ZQV::Device::of(device), ZQV::BVHBuilderProgramKey(word));
        // The key must include the entry offset to equal the traced shader address. If two words
        // share an address, the later one wins.
        words[pipeline.variant().program_address() + pipeline.variant().esl_state.entryOffset()] = word;
    };
    for (uint32_t kernel = 0; kernel < BVHKernelWord::kKernelCount; ++kernel) {
        add(kernel);
    }
    // Unlike the loop above, this range includes its last index.
    for (uint32_t kernel = BVHKernelWord::kFirstAlternative; kernel <= BVHKernelWord::kLastAlternative; ++kernel) {
        add(kernel | BVHKernelWord::kAlternative);
    }
    return words;
}

}  // namespace

BuilderLaunches decodeBuilderLaunches(NYQDevice& device, const KernelCommand& command) {
    const auto kernels = builderKernelsOf(device);
    BuilderLaunches launches;
    for (const ComputeStep& step : launchesOf(decodeComputeStream(command))) {
        const StateLoadTrace trace =
            traceStateLoad(command.memoryFrom(step.launch.stateLoadProgram),
                           {.readMemory = [&](uint64_t address) { return command.read<uint32_t>(address); }});
        BuilderLaunch& launch = launches.emplace_back();
        launch.launch = step.launch;
        launch.threadgroupMemoryBytes =
            trace.localMemory ? trace.localMemory->localGranules * ZQV::SpecLM::kGranuleBytes : 0;
        // A launch without a traced shader address looks up 0. Without a match, it keeps the
        // defaults: `kForeign` and null buffers.
        if (const auto found = kernels.find(trace.shaderAddress.value_or(0)); found != kernels.end()) {
            launch.kernel = found->second & BVHKernelWord::kIndexMask;
            launch.alternative = found->second & BVHKernelWord::kAlternative;
            for (uint32_t index = 0; index < launch.buffers.size(); ++index) {
                // Pointers are two slots apart, so buffer 3 is read from slot 6.
                launch.buffers[index] = trace.pointer(2 * index);
            }
        }
    }
    return launches;
}

std::string builderKernelName(uint32_t kernel) {
#define ZQV_KERNEL_NAME(name, index) {index, #name},
    static const std::map<uint32_t, std::string> kNames = {ZQV_BUILDER_KERNELS(ZQV_KERNEL_NAME)};
#undef ZQV_KERNEL_NAME
    // Must precede the lookup, which would name `kForeign` as a variant of the last kernel.
    if (kernel == BuilderLaunch::kForeign) {
        return "another kernel";
    }
    // Finds the last named index not above `kernel`, so one must exist. With names at 4 and 7,
    // kernel 6 gives the name at 4 plus "+2".
    const auto& [first, name] = *std::prev(kNames.upper_bound(kernel));
    return kernel == first ? name : name + '+' + std::to_string(kernel - first);
}

bool printBuilderPasses(const WordPrinter& printer, NYQDevice& device, const TravikSubmission& submission) {
    bool found = false;
    for (const KernelCommand& command : segmentsOf(submission)) {
        // The kind is tested first so that only compute segments are read as compute records.
        if (command.head().kind != ZQV::SegmentKind::Compute ||
            !command.record<ZQV::ZQVComputeCommandRec>().isBuilderPass) {
            continue;
        }
        // Set before decoding, so a pass without launches still counts.
        found = true;
        printer.line("builder pass \"" + command.label() + '"');
        for (const BuilderLaunch& launch : decodeBuilderLaunches(device, command)) {
            const std::string name = builderKernelName(launch.kernel);
            if (isIndirect(launch.launch.kind)) {
                printer.nested().line(name, {{"grid at", launch.launch.indirectAddress}});
            } else {
                printer.nested().line(name, {{"threads", launch.threads()}, {"threadgroup", launch.threadgroupSize()}});
            }
        }
    }
    return found;
}

}  // namespace nyxel::test
