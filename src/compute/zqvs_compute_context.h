// Binds the arguments of kernels and encodes their dispatches, for every encoder that runs kernels.
#pragma once

#include "bindings/zqvs_device_pool_bindings.h"
#include "bindings/zqvs_stage_bindings.h"
#include "compute/pass/zqvs_compute_pass_context.h"
#include "compute/zqvs_coalescing_tracker.h"
#include "compute/zqvs_compute_arguments.h"
#include "compute/zqvs_control_flow.h"
#include "compute/zqvs_held_resources.h"
#include "hardware/zqvs_extent.h"
#include "programs/pipelines/zqvs_compute_pipeline.h"
#include "submission/zqvs_buffer_position.h"

namespace ZQV {

class ZQVQ7TFamilyIndirectCommandBuffer;
struct EmulationTable;

class ComputeContext final : public ComputePassContext, private ResidencyObserver {
public:
    ComputeContext(const EncoderLinks& links, const DataBufferConfigs& poolConfigs, const ComputeContextConfig& config);
    ~ComputeContext();

    // These functions open a pass's first command to the kernel-mode driver, close its last command, or close one
    // command and open the next.
    void beginComputePass();
    void endComputePass();
    bool tryRestart() override;
    /// Closes the command to the kernel-mode driver. resumeComputePass() opens the next one. All other commands that
    /// are encoded in between must list getProxyResourceForRestart() with write access, so that the GPU runs them after
    /// the closed command and before the next one.
    void suspendComputePass();
    void resumeComputePass();

    const ComputePipeline* pipeline() const { return pipeline_; }
    void setPipelineCommon(const ComputePipeline& pipeline);

    // The driver's own bindings. With CommandEncoding::Newer, the application's kernels see them only in slots that the
    // application can't bind. For all other slots, these kernels read the application's argument table.

    /// Dispatches that use the slot make `resource` resident, unless it is null.
    void bindAddress(uint32_t slot, GpuAddress address, const TravikNyxelResource* resource) {
        if (slot < kUserTableBuffers) {
            bindings_.ownTable();
        }
        bindings_.placeMemory(slot, address, resource);
        dirtySlots_.residencyBuffers.set(slot);
    }
    /// Copies the value into the pool of arguments, and binds the copy.
    template <class T>
    void bindRecord(uint32_t slot, const T& value, size_t alignment = 16) {
        const GpuAddress address = pools.put(Pool::Arguments, value, alignment);
        bindAddress(slot, address, dataBufferResource());
    }
    void setTextureInternal(uint32_t slot, const TextureArgument& argument, const TravikNyxelResource* resource,
                            bool isCompressed) {
        bindings_.ownTable();
        bindings_.setTextureArgument(slot, argument, resource, isCompressed);
    }
    /// Binds a sampler by its hardware word, for samplers without a sampler object.
    void setSamplerWord(uint32_t slot, uint64_t word) { bindings_.ownTable().samplers[slot].word = word; }

    void setThreadgroupMemoryLength(uint32_t length, uint32_t index) { arguments_.threadgroupLengths[index] = length; }
    /// A depth of 0 counts as 1.
    void setImageblockSize(uint32_t width, uint32_t height, uint32_t depth = 0);
    void setToolsDispatchBuffer(GpuAddress address, int32_t index);

    /// The application's bindings.
    StageBindings& bindings() { return bindings_; }
    void setBytes(std::span<const std::byte> bytes, uint32_t slot, uint32_t attributeStride = 0);
    void setStageInRegion(const NYQRegion& region);
    /// Binds a buffer from which the GPU reads a parameter of dispatches, such as the stage-in region.
    void encodeIndirectComputeParameters(const NYQBuffer& buffer, uint64_t offset, uint32_t slot);
    void declareResource(const TravikNyxelResource& resource, NYQResourceUsage usage);
    void declareHeap(const NYQHeap& heap);

    // Dispatches for the application, which profiling tools can identify. Return false if the dispatch is dropped.
    bool dispatchThreadgroups(const NYQSize& threadgroups, const NYQSize& threadsPerThreadgroup);
    bool dispatchThreads(const NYQSize& threads, const NYQSize& threadsPerThreadgroup);
    bool dispatchThreadgroupsIndirect(BufferPosition threadgroups, const NYQSize& threadsPerThreadgroup);
    bool dispatchThreadsIndirect(BufferPosition threads);

    void executeCommandsInBuffer(const NYQIndirectCommandBuffer& buffer, const IndirectExecutionRange& range);

    /// Whether the pipeline can run the threadgroups. If not, tells the application why.
    bool canDispatch(const NYQSize& threadsPerThreadgroup) const;
    // These functions return the launch's words in the control stream, or null if the dispatch is dropped. They don't
    // report threadgroups that the pipeline can't run: canDispatch() does.
    uint32_t* executeKernelCommonImpl(const NYQSize& threadsPerThreadgroup, const NYQSize& threadgroups);
    uint32_t* executeKernelThreadsInternal(const NYQSize& threads, const NYQSize& threadsPerThreadgroup,
                                           Pool stream = Pool::ComputeStream);
    /// `sizes` is a uint32_t[6]: threads per grid, then per threadgroup. With the default `stream`, later kernels wait
    /// for this one.
    void executeKernelThreadsIndirectWithPipelineInternal(const ComputePipeline& kernel, BufferPosition sizes,
                                                          Pool stream = Pool::ComputeStream);
    /// Encodes a kernel that records the encoder's progress, so that a failed command buffer can report how far it got.
    void issueProgressMarkerDispatch(uint64_t traceID, uint64_t markerID);

    /// A scope for the driver's own kernels. Its end binds the application's pipeline and local-memory sizes again.
    class DriverKernelScope;

    /// Also runs the threadgroup optimiser again, as work before the barrier may have written indirect arguments.
    void encodeMemoryBarrier(eZQVBarrierVisibility visibility = eZQVBarrierVisibility::Device) {
        encodeLastingBarrier(visibility);
        if (isConcurrent() && !usesSubstreams()) {
            insertIndirectTGOptKernel();
        }
    }

    ControlFlowContext controlFlow{*this};

    bool canBeContinued() const;
    /// Call this at the end of an encoder that has continued another's pass. Removes the barrier between the two
    /// encoders if neither writes a resource that the other uses.
    void eraseSeamUnlessNeeded();
    /// Begins another encoder in the open pass.
    void continueWith(const ComputeContextConfig& next);

    uint32_t distribution = CDM::LaunchDistributionWord::make();

    /// Memory that driver kernels reach without a binding. Before adding memory, create a HeldResources::Scope that
    /// lives until the kernels are encoded.
    HeldResources heldResources;

private:
    friend class ControlFlowContext;

    struct Dispatch {
        CDM::DispatchKind kind;
        CDM::Extent threadsPerThreadgroup;
        CDM::Extent grid{};  ///< In threads or threadgroups, as `kind` says.
        BufferPosition indirect{};
    };

    /// A dispatch's share of a core's local memory.
    struct LocalMemory {
        uint32_t threadgroupBytes = 0;
        uint32_t threads = 0;
        CDM::Extent imageblock{};

        bool operator==(const LocalMemory& other) const {
            return threadgroupBytes == other.threadgroupBytes && threads == other.threads &&
                   sameExtent(imageblock, other.imageblock);
        }
    };

    /// A pass whose resource list is full usually goes on in a new command to the kernel-mode driver. While this object
    /// lives, the pass drops its open command instead.
    class RestartsBlocked {
    public:
        explicit RestartsBlocked(ComputeContext& context)
            : context_(context), wasBlocked_(std::exchange(context.restartsBlocked_, true)) {}
        RestartsBlocked(const RestartsBlocked&) = delete;
        ~RestartsBlocked() { context_.restartsBlocked_ = wasBlocked_; }

    private:
        ComputeContext& context_;
        const bool wasBlocked_;
    };

    /// Opens a command to the kernel-mode driver, and makes resident what any compute kernel may use.
    void openCommand();
    /// Prepares a new command to the kernel-mode driver: binds the driver's tables, and makes everything resident that
    /// is still bound from the last command.
    void prepareCommand();
    void bindPassRecords();
    void restartComputePass();
    void suspendBefore(const TravikNyxelResource& proxy);
    void resumeAfter(const TravikNyxelResource& proxy);

    void bindFastDivideBuffer();
    void bindEmulationTable(uint32_t groups);
    void prepareForEnqueue();
    void bindPipelineToCommand();
    void bindDirtyResources();
    void trackForSeam(const TravikNyxelResource& resource, ResourceUsage usage) {
        if (tracksSeams()) {
            noteResident(resource, usage);
        }
    }
    bool tracksSeams() const { return isConcurrent() && encoding() == CommandEncoding::Classic; }
    void noteResident(const TravikNyxelResource& resource, ResourceUsage usage) override;
    void unbindAll();
    /// Whether kernels may write to compressed textures whose handles they read from memory. With
    /// CommandEncoding::Classic, the application must declare such writes.
    bool mayWriteCompressedHandles() const {
        return (encoding() == CommandEncoding::Newer && driverScopeDepth_ == 0) || declaresCompressedWrites;
    }
    bool writesCompressedTextures() const;

    bool fitsPipeline(const NYQSize& threadsPerThreadgroup) const;
    bool beginUserDispatch(const NYQSize& threadsPerThreadgroup);
    bool endUserDispatch(bool encoded);
    bool dispatchSlices(const NYQSize& threadgroups, const NYQSize& threadsPerThreadgroup);
    CDM::Launch planLaunch(const Dispatch& dispatch, const ProgramView& view) const;
    bool cutsGridIntoSlices() const;
    bool canResizeThreadgroup(const ProgramView& view) const;
    uint32_t* performEnqueueKernel(Pool stream, const Dispatch& dispatch);
    void bindDispatchSizes(const Dispatch& dispatch, const CDM::Launch& launch);
    void sizeLocalMemory(const ProgramView& view, const CDM::Launch& launch);
    void resizeLocalMemory(uint32_t bytes, uint32_t threads);
    void checkSpill(const SpillThreadgroup& group);
    void reserveEnqueueDatabufferSpace(Pool stream, const ProgramView& view, CDM::LaunchForm form);
    GpuAddress emitStateLoad(const ProgramVariant& variant, const ProgramView& view, const ArgumentSections& sections,
                             const LdShdrTransform& transform);
    void duplicateShaderAddresses();

    bool canUseThreadgroupOptimizer() const;
    void executeIndirectKernelWithThreadgroupOptimization(BufferPosition arguments, bool isThreadsDispatch,
                                                          const NYQSize& threadsPerThreadgroup);
    void executeKernelWithImprovedIndirectCommon(BufferPosition sizes, Pool stream = Pool::ComputeStream);
    void insertIndirectTGOptKernel();
    OptimizerTables optimizerTables();
    void listIndirectArguments(const NYQResource* resource);

    void executeCommandsInBufferCommon(const ZQVQ7TFamilyIndirectCommandBuffer& buffer,
                                       const IndirectExecutionRange& range);
    void prepareForIndirectCommands(const ZQVQ7TFamilyIndirectCommandBuffer& buffer);
    void allowForEveryIndirectPipeline(bool tracesRays);
    void bindEmulationTableOfEveryKernel();
    void listInheritedBuffers(const ArgumentMask& written);
    GpuAddress encodeExecutionKernels(const ZQVQ7TFamilyIndirectCommandBuffer& buffer,
                                      const IndirectExecutionRange& range);
    GpuAddress emitInheritedState(const ZQVQ7TFamilyIndirectCommandBuffer& buffer);

    // For ControlFlowContext, which encodes if-blocks and loops.
    void handleControlFlowFailure() { pass_.hasBrokenControlFlow = true; }
    void handleFirstControlFlowPrologue();
    void handleLastControlFlowEpilogue();
    void handleControlFlowPrologue();
    void handleControlFlowEpilogue();

    ComputeCoalescingResourceTracker& getComputeCoalescingResourceTrackerImpl();
    void insertBarrierForCoalescingImpl();

    const bool clonesIntersectionTables_;
    const Pool argumentPool_ = pools.protectionOptions() == 0 ? Pool::ComputeState : Pool::Arguments;

    bool restartsBlocked_ = false;
    /// Whether the last command to the kernel-mode driver ended within a virtual substream, which the next command then
    /// continues.
    bool sectionSuspended_ = false;
    const EmulationTable* emulationTable_ = nullptr;
    DevicePoolBindings devicePools_;

    const ComputePipeline* pipeline_ = nullptr;
    CDM::Extent imageblockSize_{};
    /// The local memory that the latest dispatch needs. `transform_` holds this in encoded form, and stays valid while
    /// later dispatches need the same.
    std::optional<LocalMemory> localMemory_;
    LdShdrTransform transform_;
    uint32_t driverScopeDepth_ = 0;
    ComputeDriverArgumentTable arguments_{};
    // Slots whose resources the open command to the kernel-mode driver has yet to make resident.
    StageDirtyState dirtySlots_;
    uint64_t dirtyBits_ = 0;
    StageBindings bindings_{*this,
                            encoding(),
                            StageBindingRules::ofCompute(encoding()),
                            {.slots = dirtySlots_, .summary = dirtyBits_, .texturesNeedResidency = 1},
                            arguments_,
                            arguments_.buffers};

    std::optional<ComputeCoalescingResourceTracker> coalescingTracker_;
    NYQDispatchType previousDispatchType_ = NYQDispatchType::Serial;
    StageMask previousStages_ = 0;
};

class ComputeContext::DriverKernelScope {
public:
    explicit DriverKernelScope(ComputeContext& context);
    DriverKernelScope(ComputeContext& context, const ComputePipeline& kernel) : DriverKernelScope(context) {
        context.setPipelineCommon(kernel);
    }
    DriverKernelScope(const DriverKernelScope&) = delete;
    ~DriverKernelScope();

private:
    ComputeContext& context_;
    const ComputePipeline* const pipeline_;
    const CDM::Extent imageblockSize_;
    const std::array<uint32_t, kMaxThreadgroupBuffers> threadgroupLengths_;
};

}  // namespace ZQV
