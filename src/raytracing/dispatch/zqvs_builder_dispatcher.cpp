/*
 * Turns requests to run builder kernels into dispatches on a ComputeContext. Callers first
 * allocate and bind arguments. A launch then finds the kernel's pipeline, readies the context and
 * dispatches with whatever is bound at that moment. Direct launches go through KernelScope, whose
 * destructor adds a barrier in a concurrent pass, while indirect ones hand their pipeline straight
 * to the context. Allocations and used resources are also entered in the context's
 * `heldResources`.
 */
#include "raytracing/dispatch/zqvs_builder_dispatcher.h"

#include "compute/zqvs_compute_context.h"
#include "programs/driver/zqvs_driver_pipelines.h"
#include "raytracing/dispatch/zqvs_qtb_tables.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

// Pasting the suffix makes each element unsigned, so that 168 becomes `168u,`. The list must
// therefore give plain literals: a named constant would be pasted into a different name.
#define ZQV_KERNEL_INDEX(name, index) index##u,
// Only the listed indices are compared, of which 182 is the largest. Those that kernelForm()
// reaches by addition are not.
static_assert(std::max({ZQV_BUILDER_KERNELS(ZQV_KERNEL_INDEX)}) < BVHKernelWord::kKernelCount,
              "the driver-shader file would lack a kernel");
#undef ZQV_KERNEL_INDEX

/// Arrays of at least this many bytes get a buffer of their own, and not memory from a pool.
constexpr size_t kPrivateBufferThreshold = 4096;

// The buffer indices at which WriteThreadCount gets its arguments.
enum ThreadCountSlot : uint32_t { kCountSource, kCountRule, kCountShape, kCountSecondSource };

// One record that is bound twice: from its start as the sizes to write, and from `hasSecondCount`
// on as the rule to read.
struct ThreadCountArgs {
    IndirectThreads shape{};
    uint8_t hasSecondCount;
    uint8_t reserved[3]{};
    ThreadCountRule rule;
};
// Six 32-bit sizes take 24 bytes. The flag with its padding takes 4 and the rule 12, which makes
// 40.
static_assert(offsetof(ThreadCountArgs, hasSecondCount) == 24 && sizeof(ThreadCountArgs) == 40);

constexpr ResourceUsage usageFor(KernelAccess access) {
    return access == KernelAccess::ReadWrite ? kUsageReadWrite : kUsageRead;
}

constexpr NYQSize rowOf(uint32_t width) {
    return {width, 1, 1};
}

// Must precede each dispatch, direct or indirect. The stage is added with |= so that stages
// already noted for the next barrier remain.
void prepareLaunch(ComputeContext& context) {
    context.restartIfListIsNearlyFull();
    context.barriers.stages.work |= kStageAccelerationStructure;
}

}  // namespace

/// Binds a kernel for one launch, and restores what was bound before.
class BuilderDispatcher::KernelScope {
public:
    KernelScope(BuilderDispatcher& gpu, KernelChoice kernel)
        : context_(gpu.context_), scope_(context_, gpu.getOrCreatePipeline(kernel)) {
        prepareLaunch(context_);
    }

    // The body runs before `scope_` is destroyed, so the barrier is encoded before the earlier
    // bindings return.
    ~KernelScope() {
        if (context_.isConcurrent()) {
            context_.encodeBarrier();
        }
    }

private:
    // Must stay declared before `scope_`, whose initializer uses it.
    ComputeContext& context_;
    const ComputeContext::DriverKernelScope scope_;
};

BuilderDispatcher::BuilderDispatcher(ComputeContext& context)
    : context_(context), qtbTablesBuffer_(QtbTables::of(context.device)) {}

Device& BuilderDispatcher::device() const {
    return context_.device;
}

// Takes memory from a pool that the context manages. The pool's buffer is queried after the
// allocation, so that the record is not paired with an earlier buffer if allocating switches to a
// new one.
BuilderBuffer<std::byte> BuilderDispatcher::allocateInline(size_t size, KernelAccess access) {
    const Pool pool = access == KernelAccess::ReadWrite ? Pool::ComputeState : Pool::Arguments;
    const auto record = context_.allocateDataBuffer<std::byte>(size, pool);
    const NYQResource* buffer = context_.dataBufferResource(pool);
    context_.heldResources.add({buffer, usageFor(access), /*isTracked=*/false});
    return {record.gpu, record.cpu, buffer};
}

// A size of 4095 bytes still comes from a pool, while 4096 gets a buffer. Shared storage lets the
// CPU fill it through contents(). The local Ref ends on return and the result holds plain pointers
// only, so the buffer's further life rests on what the context keeps.
BuilderBuffer<std::byte> BuilderDispatcher::BuilderBufferForPrivateAllocation(size_t size, KernelAccess access) {
    if (size < kPrivateBufferThreshold) {
        return allocateInline(size, access);
    }
    const Ref<NYQBuffer> buffer = device().object.newBufferWithLength(size, NYQResourceStorageModeShared);
    if (!buffer) {
        // Callers such as newArray() write through `cpu` at once, so a null buffer cannot be
        // passed on.
        ZQV_FATAL("Failed to allocate %zu bytes for the acceleration-structure builder", size);
    }
    use(buffer.get(), usageFor(access));
    context_.addDriverResource(*buffer, kUsageRead);
    return {buffer->gpuAddress(), static_cast<std::byte*>(buffer->contents()), buffer.get()};
}

// Registers the resource twice: with the context for now, and in `heldResources` for later kernel
// commands. Null is ignored.
void BuilderDispatcher::use(const NYQResource* resource, ResourceUsage usage) {
    if (resource) {
        context_.useResourceCommon(*resource, usage);
        context_.heldResources.add({resource, usage, /*isTracked=*/true});
    }
}

HeldResources::Scope BuilderDispatcher::beginLaunches() const {
    return HeldResources::Scope(context_.heldResources);
}

void BuilderDispatcher::bind(uint32_t index, BuilderView view) {
    context_.bindAddress(index, view.address, view.resource);
}

// Classic encoding binds the buffer object itself. Otherwise only an address is bound, without a
// resource, so the buffer must be made resident separately, for example with use(). A null buffer
// with offset 0 binds address 0.
void BuilderDispatcher::bindBuffer(uint32_t index, NYQBuffer* buffer, uint64_t offset) {
    if (context_.encoding() == CommandEncoding::Classic) {
        context_.bindings().setBuffer(buffer, offset, index);
    } else {
        bind(index, (buffer ? buffer->gpuAddress() : 0) + offset);
    }
}

void BuilderDispatcher::setThreadgroupMemory(uint32_t index, uint32_t bytes) {
    context_.setThreadgroupMemoryLength(bytes, index);
}

// The alternative is ignored for kernels outside the range that has one, so a caller may request
// it for a whole sequence of kernels. Inside the range, it changes the program key but not the
// kernel's index.
const ComputePipeline& BuilderDispatcher::getOrCreatePipeline(KernelChoice choice) const {
    const uint32_t index = toUnderlying(choice.kernel);
    const bool alternative =
        choice.alternative && index >= BVHKernelWord::kFirstAlternative && index <= BVHKernelWord::kLastAlternative;
    return findOrCreateBVHBuilderPipeline(
        device(), BVHBuilderProgramKey(index | (alternative ? BVHKernelWord::kAlternative : 0)));
}

// May create the pipeline, just as a launch would.
uint32_t BuilderDispatcher::maxThreadgroupSize(KernelChoice kernel) const {
    return getOrCreatePipeline(kernel).max_wg_size;
}

// `threads` is the width of the grid and `rows` its height: 1000 threads in 2 rows make 2000
// threads, in groups that are one row high.
void BuilderDispatcher::runThreads(KernelChoice kernel, uint32_t threads, uint32_t threadgroupSize, uint32_t rows) {
    const KernelScope scope(*this, kernel);
    context_.executeKernelThreadsInternal({threads, rows, 1}, rowOf(threadgroupSize));
}

// Here the context takes the group's size first and the number of groups second, unlike in
// runThreads(). With 10 groups of 32, 320 threads run.
void BuilderDispatcher::runThreadgroups(KernelChoice kernel, uint32_t threadgroups, uint32_t threadgroupSize) {
    const KernelScope scope(*this, kernel);
    context_.executeKernelCommonImpl(rowOf(threadgroupSize), rowOf(threadgroups));
}

// No KernelScope is involved, so the launch has to be prepared here. The GPU reads the sizes from
// `shape`, which must be written before this launch executes.
void BuilderDispatcher::runIndirect(KernelChoice kernel, BuilderView shape) {
    prepareLaunch(context_);
    context_.executeKernelThreadsIndirectWithPipelineInternal(getOrCreatePipeline(kernel),
                                                              {shape.address, shape.resource});
}

// Runs WriteThreadCount on one thread to fill in the sizes, then launches `kernel` with them.
// Buffers 0 to 3 still hold the arguments of WriteThreadCount at that point, so `kernel` must find
// its own at index 4 or above.
void BuilderDispatcher::dispatchWithIndirectThreadCountExtended(KernelChoice kernel, BuilderView count,
                                                                ThreadCountRule rule, BuilderView secondCount) {
    // Needs ReadWrite because the kernel writes `shape` into the same record. A second count with
    // address 0 clears the flag.
    const BuilderView arguments =
        put(ThreadCountArgs{.hasSecondCount = secondCount.address != 0, .rule = rule}, KernelAccess::ReadWrite);
    bind(kCountSource, count);
    bind(kCountSecondSource, secondCount);
    bind(kCountRule, arguments.from(offsetof(ThreadCountArgs, hasSecondCount)));
    bind(kCountShape, arguments);
    runOneThread(BuilderKernel::WriteThreadCount);
    // The indirect launch reads the sizes that the previous kernel has just written.
    barrier();
    runIndirect(kernel, arguments);
}

void BuilderDispatcher::barrier() {
    if (context_.isConcurrent()) {
        context_.encodeMemoryBarrier();
    }
}

uint32_t BuilderDispatcher::nextVirtualSubstream() {
    return context_.nextVirtualSubstream();
}

void BuilderDispatcher::waitForVirtualSubstream(uint32_t substream) {
    context_.waitForVirtualSubstream(substream);
}

}  // namespace ZQV
