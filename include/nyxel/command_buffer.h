// Command buffers of the classic interface: encoded once, committed once, and then observed until they complete.
#pragma once

#include <nyxel/device_object.h>

#include <functional>
#include <span>

namespace nyxel {

class NYQBlitCommandEncoder;
class NYQComputeCommandEncoder;
class NYQResourceStateCommandEncoder;
struct NYQBlitPassDescriptor;
struct NYQResourceStatePassDescriptor;

class NYQParallelRenderCommandEncoder;
class NYQRenderCommandEncoder;
struct NYQComputePassDescriptor;
struct NYQRenderPassDescriptor;
enum class NYQDispatchType : uint32_t;

enum class NYQCommandBufferStatus : uint32_t { NotEnqueued = 0, Committed = 2, Completed = 4 };

using NYQCommandBufferErrorOptions = uint64_t;
/// Records the state of each encoder for `encoderInfos()`.
inline constexpr NYQCommandBufferErrorOptions NYQCommandBufferErrorOptionEncoderExecutionStatus = 1;

enum class NYQCommandEncoderErrorState : uint8_t { Unknown = 0, Completed = 1, Affected = 2, Pending = 3, Faulted = 4 };

struct NYQCommandBufferEncoderInfo {
    std::string label{};
    uint64_t uniqueID = 0;
    NYQCommandEncoderErrorState errorState = NYQCommandEncoderErrorState::Unknown;
};

/// What the operating system's GPU scheduler is told about command buffers that are committed with a deadline.
class NYQDeadlineProfile : public NYQDeviceObject {
public:
    virtual uint64_t executionSize() const = 0;
};

/// Whether the GPU's caches keep the resources of an NYQResourceGroup.
enum class NYQCacheHint : uint64_t { Keep = 0, Drop = 1 };

struct NYQCommandBufferDescriptor {
    /// If false, the application must keep all objects alive that the commands use, until the command buffer completes.
    bool retainedReferences = true;
    NYQCommandBufferErrorOptions errorOptions = 0;

    // Not for applications, but for tools and the Nyxel framework.
    Ref<NYQDeadlineProfile> deadlineProfile{};
    bool captureProgramAddressTable = false;
    bool cloneIntersectionFunctionTablesPerDispatch = false;
    bool disableFineGrainedComputePreemption = false;  ///< Has no effect on this GPU.
    uint32_t protectionOptions = 0;
};

class NYQCommandBuffer : public NYQDeviceObject {
public:
    using Handler = std::function<void(NYQCommandBuffer&)>;

    virtual NYQCommandQueue* commandQueue() const = 0;
    virtual bool retainedReferences() const = 0;
    virtual NYQCommandBufferErrorOptions errorOptions() const = 0;

    /// Empty if the pass is invalid or another encoder is open (both are reported), or if memory runs out.
    virtual Ref<NYQRenderCommandEncoder> renderCommandEncoderWithDescriptor(const NYQRenderPassDescriptor&) = 0;
    virtual Ref<NYQParallelRenderCommandEncoder> parallelRenderCommandEncoderWithDescriptor(
        const NYQRenderPassDescriptor&) = 0;

    // These calls return no encoder if another one is open, or if memory runs out.

    virtual Ref<NYQComputeCommandEncoder> computeCommandEncoder() = 0;
    virtual Ref<NYQComputeCommandEncoder> computeCommandEncoderWithDispatchType(NYQDispatchType type,
                                                                                uint32_t substreamCount = 0) = 0;
    virtual Ref<NYQComputeCommandEncoder> computeCommandEncoderWithDescriptor(const NYQComputePassDescriptor&) = 0;

    virtual Ref<NYQBlitCommandEncoder> blitCommandEncoder() = 0;
    virtual Ref<NYQBlitCommandEncoder> blitCommandEncoderWithDescriptor(const NYQBlitPassDescriptor&) = 0;
    virtual Ref<NYQResourceStateCommandEncoder> resourceStateCommandEncoder() = 0;
    virtual Ref<NYQResourceStateCommandEncoder> resourceStateCommandEncoderWithDescriptor(
        const NYQResourceStatePassDescriptor&) = 0;

    virtual Ref<NYQAccelerationStructureCommandEncoder> accelerationStructureCommandEncoder() = 0;
    virtual Ref<NYQAccelerationStructureCommandEncoder> accelerationStructureCommandEncoderWithDescriptor(
        const NYQAccelerationStructurePassDescriptor& descriptor) = 0;

    // Events and residency sets. Call these only while no encoder is open.

    virtual void encodeSignalEvent(NYQEvent* event, uint64_t value) = 0;
    virtual void encodeWaitForEvent(NYQEvent* event, uint64_t value) = 0;
    virtual void useResidencySet(NYQResidencySet* set) = 0;

    /// The handler runs on a thread of the driver, perhaps before commit() has returned.
    virtual void addCompletedHandler(Handler handler) = 0;
    virtual void commit() = 0;
    /// Also waits for the completion handlers of this command buffer and of the queue's earlier command buffers. But a
    /// call from a completion handler of the same queue, or from a deallocator that the driver calls, does not wait for
    /// handlers.
    virtual void waitUntilCompleted() = 0;
    virtual NYQCommandBufferStatus status() const = 0;
    /// One entry for each encoder, valid after completion. Empty unless the command buffer's `errorOptions` include
    /// NYQCommandBufferErrorOptionEncoderExecutionStatus.
    virtual std::span<const NYQCommandBufferEncoderInfo> encoderInfos() const = 0;

    // Not for applications, but for tools and the Nyxel framework.

    virtual void encodeSignalEvent(NYQEvent* event, uint64_t value, uint32_t agentMask) = 0;
    virtual void encodeWaitForEvent(NYQEvent* event, uint64_t value, uint32_t timeout) = 0;
    virtual void setProtectionOptions(uint32_t options) = 0;
    virtual void setSkipRender(bool skip) = 0;
    /// Makes endEncoding() end the encoder's pass, too, so that the next encoder cannot continue the pass.
    virtual void setDisableDeferredEndEncoding(bool disable) = 0;
    virtual void commitWithDeadline(uint64_t deadline) = 0;
    virtual Ref<NYQDebugCommandEncoder> debugCommandEncoder() = 0;
    /// Memory that the programs of later passes can reach without a binding.
    virtual void setPrivateData(NYQBuffer* buffer, uint64_t offset) = 0;

    // For profiling. `programInfoBuffer` is a ring of `capacity` 24-byte records, one for each program that runs.
    virtual Ref<NYQRenderCommandEncoder> sampledRenderCommandEncoderWithDescriptor(const NYQRenderPassDescriptor&,
                                                                                   void* programInfoBuffer,
                                                                                   uint32_t capacity) = 0;
    virtual Ref<NYQComputeCommandEncoder> sampledComputeCommandEncoderWithProgramInfoBuffer(void* programInfoBuffer,
                                                                                            uint32_t capacity) = 0;
    virtual Ref<NYQComputeCommandEncoder> sampledComputeCommandEncoderWithDispatchType(NYQDispatchType type,
                                                                                       void* programInfoBuffer,
                                                                                       uint32_t capacity) = 0;
    virtual Ref<NYQComputeCommandEncoder> sampledComputeCommandEncoderWithDescriptor(
        const NYQComputePassDescriptor& descriptor, void* programInfoBuffer, uint32_t capacity) = 0;

    // Resource groups. Later passes report to the operating system which groups they use.

    using ResourceGroups = std::span<NYQResourceGroup* const>;
    virtual void setResourceGroups(ResourceGroups groups) = 0;
    virtual void dropResourceGroups(ResourceGroups groups) = 0;
    virtual void encodeCacheHintTag(NYQCacheHint hint, ResourceGroups groups) = 0;
    virtual void encodeCacheHintFinalize(NYQCacheHint hint, ResourceGroups groups) = 0;
    virtual void encodeDashboardTagForResourceGroup(NYQResourceGroup* group) = 0;
    virtual void encodeDashboardFinalizeForResourceGroup(NYQResourceGroup* group, uint64_t dashboard, uint64_t value,
                                                         uint64_t index) = 0;
    /// Passes the first four `values`, each with its index from `indices`, to the operating system. Only the system
    /// knows their meaning. Further values are ignored, as is `dashboard`.
    virtual void encodeDashboardFinalizeForResourceGroup(NYQResourceGroup* group, uint64_t dashboard,
                                                         std::span<const uint64_t> values,
                                                         std::span<const uint64_t> indices) = 0;
};

}  // namespace nyxel
