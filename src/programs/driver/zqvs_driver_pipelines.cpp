/*
 * Finds or compiles the driver's compute kernels. Each public function turns its key or token into
 * a slot number and asks one of the device's kernel caches, which compiles on the first request
 * and returns the same pipeline afterwards. Common keys have a fixed slot and are found without a
 * lock on the cache; the others go through a locked map. Returned references stay valid for as
 * long as the device's slot data.
 */
#include "programs/driver/zqvs_driver_pipelines.h"

#include "device/zqvs_device.h"
#include "programs/driver/zqvs_driver_compile.h"
#include "programs/pipelines/zqvs_compute_pipeline.h"
#include "programs/variants/zqvs_compute_variant.h"
#include "support/zqvs_diagnostics.h"

#include <map>

namespace ZQV {
namespace {

using Token = _ZQKStreamToken;

// The callback stores the variant before `compileDriverProgram()` returns, so it can be moved into
// the pipeline at the end. A bare key's failure report includes the key; for other keys it has the
// message alone.
std::unique_ptr<ComputePipeline> compileKernel(Device& device, const ProgramKey& key) {
    const bool isBare = dynamic_cast<const BareProgramKey*>(&key) != nullptr;
    std::unique_ptr<ComputeProgramVariant> variant;
    const auto build = [&](const ZQKDeserializedReply& reply) {
        variant = std::make_unique<ComputeProgramVariant>(device, reply);
        // Only uber blits have their imageblock properties read from the reply, which must happen
        // here, while the reply is at hand.
        if (key.streamType() == Token::UberBlit) {
            variant->readImageblockProperties(reply);
        }
    };
    compileDriverProgram(device, key, build, isBare ? FailureReport::MessageAndKey : FailureReport::MessageOnly);
    return std::make_unique<ComputePipeline>(std::move(variant));
}

/// The driver's kernels of one kind, such as blits. Threads wait for each other only if they need the same kernel.
template <size_t SlotCount>
class KernelCache {
public:
    /// Ignores `key` if the slot already has a kernel. With kNoSlot, each key has a kernel of its own.
    const ComputePipeline& findOrCreate(Device& device, const ProgramKey& key, size_t slot) {
        // Any slot number of `SlotCount` or more goes to the map, not just `kNoSlot`, so an
        // unexpected configuration can't index past the array.
        Kernel& kernel = slot < SlotCount ? slots_[slot] : kernelWithoutSlot(key);
        // The first thread compiles while others that want this kernel wait in `run()`. `lock_` is
        // not held by now, so a long compile doesn't block lookups of other keys.
        kernel.compiled.run([&] { kernel.pipeline = compileKernel(device, key); });
        return *kernel.pipeline;
    }

private:
    // Must stay at one address, since threads use it after `lock_` is released. Array elements and
    // map nodes both do, as nothing is erased from the map.
    struct Kernel {
        sys::Once compiled;
        std::unique_ptr<ComputePipeline> pipeline;
    };

    Kernel& kernelWithoutSlot(const ProgramKey& key) {
        const std::lock_guard guard(lock_);
        // Creates an empty kernel if the key is new. The compile is left to `findOrCreate()`,
        // outside the lock.
        return others_[key.serialize()];
    }

    std::array<Kernel, SlotCount> slots_;
    sys::UnfairLock lock_;
    std::map<std::vector<uint32_t>, Kernel> others_;
};

constexpr size_t kNoSlot = SIZE_MAX;
constexpr std::array kBareKernels = {Token::ComputeProgressMarker, Token::ComputePatchExecution,
                                     Token::ComputeRangeExecution, Token::ThreadgroupSizeOptimization};

struct DriverPipelines {
    static constexpr auto kSlot = DeviceSlot::DriverPipelines;

    KernelCache<kUberBlitKindCount> uberBlit;
    // The extra slot is for metadata-only clears; see `fastClearSlot()`.
    KernelCache<FastClearWord::kUsualTexelSizes.size() + 1> fastClear;
    // Four forms of each kernel: plain, alternative, verifying, and both together.
    KernelCache<4 * BVHKernelWord::kKernelCount> bvhBuilder;
    KernelCache<kTensorBlitKindCount> tensorBlit;
    KernelCache<kBareKernels.size()> bare;
};

DriverPipelines& pipelinesOf(Device& device) {
    return device.slots.getOrCreate<DriverPipelines>();
}

const ComputePipeline& bareKernel(Device& device, Token program) {
    // The slot is the token's position in `kBareKernels`. A token that isn't in the list gets the
    // list's size, which sends it to the map.
    const size_t slot = std::ranges::find(kBareKernels, program) - kBareKernels.begin();
    return pipelinesOf(device).bare.findOrCreate(device, BareProgramKey(program), slot);
}

// Two words with the same slot share whichever kernel is compiled first, so a slot must stand for
// one program. Metadata-only words all take the slot after the sizes, and a texel size outside the
// usual ones gets `kNoSlot`.
size_t fastClearSlot(uint32_t word) {
    constexpr auto& kSizes = FastClearWord::kUsualTexelSizes;
    if (word & FastClearWord::kMetadataOnly) {
        return kSizes.size();
    }
    // The shift binds tighter than the mask, so the field is moved down first and then masked.
    const auto size = std::ranges::find(kSizes, word >> FastClearWord::kTexelSizeShift & FastClearWord::kTexelSizeMask);
    return size == kSizes.end() ? kNoSlot : size - kSizes.begin();
}

// Slots are grouped by form, each group `kKernelCount` long. With n kernels, kernel 2 is at slot 2
// when plain, 2 + n as the alternative, 2 + 2n when verifying and 2 + 3n when both bits are set.
// An index out of range gets `kNoSlot`, or it would run into the next group.
size_t bvhBuilderSlot(uint32_t word) {
    const uint32_t kernel = word & BVHKernelWord::kIndexMask;
    const uint32_t form = (word & BVHKernelWord::kAlternative ? 1 : 0) + (word & BVHKernelWord::kVerify ? 2 : 0);
    return kernel < BVHKernelWord::kKernelCount ? kernel + form * BVHKernelWord::kKernelCount : kNoSlot;
}

}  // namespace

const ComputePipeline& findOrCreateUberBlitPipeline(Device& device, const UberBlitProgramKey& key) {
    // The configuration word is itself the slot, as uber blit kinds are numbered from zero.
    return pipelinesOf(device).uberBlit.findOrCreate(device, key, key.config);
}

const ComputePipeline& findOrCreateComputeFastClearPipeline(Device& device, const BlitFastClearProgramKey& key) {
    return pipelinesOf(device).fastClear.findOrCreate(device, key, fastClearSlot(key.config));
}

const ComputePipeline& findOrCreateBVHBuilderPipeline(Device& device, const BVHBuilderProgramKey& key) {
    return pipelinesOf(device).bvhBuilder.findOrCreate(device, key, bvhBuilderSlot(key.config));
}

const ComputePipeline& findOrCreateTensorBlitPipeline(Device& device, const TensorBlitProgramKey& key) {
    return pipelinesOf(device).tensorBlit.findOrCreate(device, key, key.config);
}

const ComputePipeline& createComputeProgressMarkerDriverShaderIfNeeded(Device& device) {
    return bareKernel(device, Token::ComputeProgressMarker);
}

const ComputePipeline& getComputePatchExecutionShader(Device& device) {
    return bareKernel(device, Token::ComputePatchExecution);
}

const ComputePipeline& getComputeRangeExecutionShader(Device& device) {
    return bareKernel(device, Token::ComputeRangeExecution);
}

const ComputePipeline& createTGOptimizationDriverShaderAndBufferIfNeeded(Device& device) {
    const ComputePipeline& pipeline = bareKernel(device, Token::ThreadgroupSizeOptimization);
    // The kernel must be compiled first, since only its variant tells whether it reads the table.
    // The table must then exist before the kernel is run.
    if (pipeline.variant().usesFastIntegerDivide() && !createFastIntegerDivideBufferIfNeeded(device)) {
        failAssertion(ZQV_CALL_SITE,
                      "!fastDivBufferCreateFailed && tg_size_opt_pipeline && "
                      "tg_size_opt_pipeline->getComputeVariant() != nullptr");
    }
    return pipeline;
}

}  // namespace ZQV
