// The device object, which creates all others. Each family of objects has its factories in zqva_*_factories.cpp.
#pragma once

#include "bundle/zqva_device_capabilities.h"
#include "device/zqvs_device.h"
#include "hardware/zqvs_target_arch.h"
#include "support/zqva_trace_event.h"

namespace ZQV {

// Holds what the devices of the family share. Creation has two phases, because a constructor can't
// report failure: makeRef builds an empty object, then initWithAcceleratorPort() creates the
// Device behind core(), and setupCompiler() follows. Costly parts, such as the driver shaders,
// wait for setupDeferred(). Most inline methods below only forward to core(), so they need a
// device whose initialisation has got that far.
class ZQVQ7TFamilyDevice : public ZQVQ7TFamilyCapabilities {
public:
    // The cast is unchecked. It holds because initWithAcceleratorPort() points `memory_` at the
    // Device that `_impl` owns. Don't call this before that assignment or after the destructor has
    // reset `_impl`. Though const, it returns a mutable Device, which is what lets const methods
    // reach state that changes.
    Device& core() const { return static_cast<Device&>(memory()); }
    // May be called repeatedly: `deferredSetup_` lets the work through once, so the index pools,
    // driver shaders and null texture aren't built again.
    void setupDeferred() final {
        deferredSetup_.run([this] { performDeferredSetup(); });
    }

    std::string name() const final;
    std::string vendorName() const final;
    std::string productName() const final { return {}; }
    // Also the name under which initWithAcceleratorPort() starts the telemetry.
    std::string familyName() const final { return "Q7T"; }
    std::string gpuRevisionName() const final;
    uint32_t gpuCoreCount() const final { return core().coreConfig.reportedCoreCount(); }

    // The compiler and its target.
    NYQArchitecture architecture() const final;
    NYQTargetDeviceArchitecture targetDeviceArchitecture() const final;
    // The reference points into this object, so it is valid only as long as the device lives.
    const NYQTargetDeviceInfo& targetDeviceInfo() const final { return targetDeviceInfo_; }
    NYQCompiler& compiler() const final;
    uint64_t indirectArgumentBufferCapabilities() const final;
    NYQArchitecture getMostCompatibleArchitecture(std::span<const NYQArchitecture> candidates) const final;
    bool isVendorSliceCompatibleWithDeploymentTarget(uint32_t deploymentTarget, uint32_t platform, uint32_t sdkVersion,
                                                     uint32_t compilerPluginVersion) const final;

    Ref<NYQBuffer> newBufferWithLength(uint64_t length, NYQResourceOptions options) final;
    Ref<NYQBuffer> newBufferWithLength(uint64_t length, NYQResourceOptions options, NYQSparsePageSize pageSize) final;
    Ref<NYQBuffer> newBufferWithBytes(std::span<const std::byte> bytes, NYQResourceOptions options) final;
    Ref<NYQBuffer> newBufferWithBytesNoCopy(std::span<std::byte> bytes, NYQResourceOptions options,
                                            NYQDeallocator deallocator) final;
    Ref<NYQBuffer> newBufferWithPaneo(PaneoSurface& surface) final;
    Ref<NYQBuffer> newBufferWithDescriptor(const NYQBufferDescriptor& descriptor) final;
    Ref<NYQResidencySet> newResidencySetWithDescriptor(const NYQResidencySetDescriptor& descriptor,
                                                       Ref<NYQError>* error) final;
    Ref<NYQResourceGroup> newResourceGroupFromResources(std::span<NYQResource* const> resources) final;

    NYQAccelerationStructureSizes accelerationStructureSizesWithDescriptor(
        const NYQAccelerationStructureDescriptor& descriptor) const final;
    NYQSizeAndAlign heapAccelerationStructureSizeAndAlignWithDescriptor(
        const NYQAccelerationStructureDescriptor& descriptor) const final;
    Ref<NYQAccelerationStructure> newAccelerationStructureWithSize(uint64_t size, uint32_t resourceIndex) final;
    Ref<NYQAccelerationStructure> newAccelerationStructureWithSize(
        uint64_t size, const NYQAccelerationStructureAllocationDescriptor& descriptor) final;
    Ref<NYQAccelerationStructure> newAccelerationStructureWithBuffer(NYQBuffer& buffer, uint64_t offset,
                                                                     uint32_t resourceIndex) final;
    bool isCompatibleWithAccelerationStructure(uint64_t identity) const final;
    Ref<NYQAccelerationStructure> deserializePrimitiveAccelerationStructureFromBytes(
        std::span<const std::byte> bytes, const NYQAccelerationStructureDescriptor& descriptor) final;
    Ref<NYQAccelerationStructure> deserializeInstanceAccelerationStructureFromBytes(
        std::span<const std::byte> bytes, std::span<NYQAccelerationStructure* const> primitives,
        const NYQAccelerationStructureDescriptor& descriptor) final;
    // Fills a structure that the caller already has and reports success as a bool, whereas
    // deserializePrimitiveAccelerationStructureFromBytes() returns a new one.
    bool deserializePrimitiveAccelerationStructure(NYQAccelerationStructure& structure,
                                                   std::span<const std::byte> bytes,
                                                   const NYQAccelerationStructureDescriptor& descriptor) final;
    bool deserializeInstanceAccelerationStructure(NYQAccelerationStructure& structure, std::span<const std::byte> bytes,
                                                  std::span<NYQAccelerationStructure* const> primitives,
                                                  const NYQAccelerationStructureDescriptor& descriptor) final;

    Ref<NYQTensor> newTensorWithDescriptor(const NYQTensorDescriptor& descriptor, Ref<NYQError>* error) final;
    // Takes the descriptor by value, unlike newTensorWithDescriptor(), so changes made to it
    // during creation don't reach the caller's copy.
    Ref<NYQTensor> newTensorWithBuffer(NYQBuffer& buffer, NYQTensorDescriptor descriptor, uint64_t offset,
                                       const NYQTensorExtents& strides, Ref<NYQError>* error) final;
    NYQSizeAndAlign tensorSizeAndAlignWithDescriptor(const NYQTensorDescriptor& descriptor) const final;
    Ref<NYQTensor> nyqTensorFromGpuResourceID(uint64_t resourceID) final;

    Ref<NYQDepthStencilState> newDepthStencilStateWithDescriptor(const NYQDepthStencilDescriptor& descriptor) final;
    Ref<NYQRasterizationRateMap> newRasterizationRateMapWithDescriptor(
        const NYQRasterizationRateMapDescriptor& descriptor) final;

    Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor& descriptor) final;
    Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor& descriptor, PaneoSurface& surface,
                                             uint32_t plane, uint32_t slice) final;
    Ref<NYQTexture> newTextureWithBytesNoCopy(std::span<std::byte> bytes, const NYQTextureDescriptor& descriptor,
                                              NYQDeallocator deallocator) final;
    Ref<NYQTexture> newTextureOverBuffer(NYQBuffer& buffer, const NYQTextureDescriptor& descriptor, uint64_t offset,
                                         uint64_t bytesPerRow) final;
    // An empty `offset` is distinct from 0, which is itself a position in the heap. Don't replace
    // one with the other when forwarding the argument.
    Ref<NYQTexture> newTextureInHeap(ZQVQ7TFamilyHeap& heap, const NYQTextureDescriptor& descriptor,
                                     std::optional<uint64_t> offset) final;
    Ref<NYQTexture> newTextureInSparseHeap(ZQVQ7TFamilySparseHeap& heap, const NYQTextureDescriptor& descriptor) final;
    Ref<NYQTextureLayout> newTextureLayoutWithDescriptor(const NYQTextureDescriptor& descriptor,
                                                         bool isHeapOrBufferBacked) final;
    Ref<NYQTextureViewPool> newTextureViewPoolWithDescriptor(const NYQResourceViewPoolDescriptor& descriptor,
                                                             Ref<NYQError>* error) final;
    Ref<NYQHeap> newHeapWithDescriptor(const NYQHeapDescriptor& descriptor) final;
    NYQSizeAndAlign heapTextureSizeAndAlignWithDescriptor(const NYQTextureDescriptor& descriptor) const final;
    NYQSize tileSizeWithSparsePageSize(NYQSparsePageSize pageSize, NYQTextureType type, NYQPixelFormat format,
                                       uint64_t sampleCount) const final;
    std::map<std::string, uint64_t> copyPaneoSharedTextureProperties(const NYQTextureDescriptor& descriptor) final;

    Ref<NYQ4ArgumentTable> newArgumentTableWithDescriptor(const NYQ4ArgumentTableDescriptor& descriptor,
                                                          Ref<NYQError>* error) final;
    Ref<NYQIndirectArgumentBufferLayout> newIndirectArgumentBufferLayoutWithStructType(const NYQStructType& type) final;
    Ref<NYQArgumentEncoder> newArgumentEncoderWithLayout(const NYQIndirectArgumentBufferLayout& layout) final;
    Ref<NYQIndirectCommandBuffer> newIndirectCommandBufferWithDescriptor(
        const NYQIndirectCommandBufferDescriptor& descriptor, uint64_t maxCommandCount,
        NYQResourceOptions options) final;
    Ref<NYQIndirectRenderCommandEncoder> newIndirectRenderCommandEncoderWithBuffer(NYQResource& buffer) final;
    Ref<NYQIndirectCommandBuffer> newIndirectCommandBufferWithDescriptorAndMaxCount(
        const NYQIndirectCommandBufferDescriptor& descriptor, uint64_t maxCount, NYQResourceOptions options) final;
    Ref<NYQObject> newIndirectComputeCommandEncoderWithBuffer(NYQResource& buffer) final;
    Ref<NYQVisibleFunctionTable> newVisibleFunctionTableWithDescriptor(
        const NYQVisibleFunctionTableDescriptor& descriptor) final;

    Ref<NYQSamplerState> newSamplerStateWithDescriptor(const NYQSamplerDescriptor& descriptor) final;

    Ref<NYQLibrary> newLibraryWithSource(const std::string& source, Ref<NYQError>* error) final;
    Ref<NYQLibrary> newLibraryWithData(NYQData data, Ref<NYQError>* error) final;
    // Takes the source by value, where the blocking form takes a reference: the work may outlast
    // the call, and a reference to the caller's string could then dangle.
    void newLibraryWithSource(std::string source, NewLibraryHandler completionHandler) final;
    Ref<NYQLibrary> newLibraryWithFile(const std::string& path, Ref<NYQError>* error) final;
    Ref<NYQLibrary> newDefaultLibrary() final;
    Ref<NYQDynamicLibrary> newDynamicLibrary(NYQLibrary& library, Ref<NYQError>* error) final;
    Ref<NYQDynamicLibrary> newDynamicLibrary(NYQLibrary& library, const NYQComputePipelineDescriptor& computeDescriptor,
                                             Ref<NYQError>* error) final;
    Ref<NYQDynamicLibrary> newDynamicLibraryWithURL(const std::string& path, Ref<NYQError>* error) final;
    Ref<NYQDynamicLibrary> newDynamicLibraryWithURL(const std::string& path, NYQPipelineOptions options,
                                                    Ref<NYQError>* error) final;
    Ref<NYQDynamicLibrary> newDynamicLibraryWithDescriptor(const NYQDynamicLibraryDescriptor& descriptor,
                                                           Ref<NYQError>* error) final;

    bool compileVisibleFunction(NYQFunction& function, const NYQFunctionDescriptor& descriptor,
                                Ref<NYQError>* error) final;
    // Returns nothing, so the error passed to `handler` is the only sign of how the compilation
    // went.
    void compileVisibleFunction(NYQFunction& function, const NYQFunctionDescriptor& descriptor,
                                std::function<void(Ref<NYQError>)> handler) final;
    bool compileVisibleFunction(NYQFunction& function, const NYQFunctionDescriptor& descriptor,
                                NYQBinaryArchive& destination, Ref<NYQError>* error) final;
    Ref<NYQFunctionHandle> functionHandleWithFunction(const NYQFunction& function, uint64_t resourceIndex) final;
    Ref<NYQFunctionHandle> functionHandleWithBinaryFunction(const NYQ4BinaryFunction& function) final;

    // Blocks until the pipeline is made. `reflection` may be null: the request then has
    // `wantsReflection` false, so pass a pointer only if the reflection is needed.
    Ref<NYQComputePipelineState> newComputePipelineStateWithDescriptor(const NYQComputePipelineDescriptor& descriptor,
                                                                       NYQPipelineOptions options,
                                                                       Ref<NYQComputePipelineReflection>* reflection,
                                                                       Ref<NYQError>* error) final;
    // Returns before the pipeline has to exist. Reflection is always requested, since there is no
    // pointer whose absence could show that the caller doesn't want it. The handler is taken by
    // value because it is moved into the delivery, which can outlast this call.
    void newComputePipelineStateWithDescriptor(const NYQComputePipelineDescriptor& descriptor,
                                               NYQPipelineOptions options,
                                               NYQComputePipelineReflectionHandler handler) final;

    Ref<NYQRenderPipelineState> newRenderPipelineStateWithDescriptor(const NYQRenderPipelineDescriptor& descriptor,
                                                                     NYQPipelineOptions options,
                                                                     Ref<NYQRenderPipelineReflection>* reflection,
                                                                     Ref<NYQError>* error) final;
    // Chosen by its third argument, as with compute pipelines: a handler selects this form, a
    // reflection pointer together with an error pointer the one that returns the pipeline. The
    // mesh and tile variants below are split in the same way.
    void newRenderPipelineStateWithDescriptor(const NYQRenderPipelineDescriptor& descriptor, NYQPipelineOptions options,
                                              NYQRenderPipelineReflectionHandler handler) final;
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithMeshDescriptor(
        const NYQMeshRenderPipelineDescriptor& descriptor, NYQPipelineOptions options,
        Ref<NYQRenderPipelineReflection>* reflection, Ref<NYQError>* error) final;
    void newRenderPipelineStateWithMeshDescriptor(const NYQMeshRenderPipelineDescriptor& descriptor,
                                                  NYQPipelineOptions options,
                                                  NYQRenderPipelineReflectionHandler handler) final;
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithTileDescriptor(
        const NYQTileRenderPipelineDescriptor& descriptor, NYQPipelineOptions options,
        Ref<NYQRenderPipelineReflection>* reflection, Ref<NYQError>* error) final;
    void newRenderPipelineStateWithTileDescriptor(const NYQTileRenderPipelineDescriptor& descriptor,
                                                  NYQPipelineOptions options,
                                                  NYQRenderPipelineReflectionHandler handler) final;

    Ref<NYQBinaryArchive> newBinaryArchiveWithDescriptor(const NYQBinaryArchiveDescriptor& descriptor,
                                                         Ref<NYQError>* error) final;
    Ref<NYQ4Compiler> newCompilerWithDescriptor(const NYQ4CompilerDescriptor& descriptor, Ref<NYQError>* error) final;
    Ref<NYQ4Archive> newArchiveWithURL(const std::string& path, Ref<NYQError>* error) final;

    Ref<NYQCommandQueue> newCommandQueue() final;
    Ref<NYQCommandQueue> newCommandQueueWithDescriptor(const NYQCommandQueueDescriptor& descriptor) final;
    Ref<NYQ4CommandQueue> newNYQ4CommandQueue() final;
    Ref<NYQ4CommandQueue> newNYQ4CommandQueueWithDescriptor(const NYQ4CommandQueueDescriptor& descriptor,
                                                            Ref<NYQError>* error) final;
    // Comes straight from the device, without a queue. An NYQCommandBuffer is instead allocated by
    // its queue, in ZQVQ7TCommandQueue::allocCommandBuffer().
    Ref<NYQ4CommandBuffer> newCommandBuffer() final;
    Ref<NYQ4CommandAllocator> newCommandAllocator() final;
    Ref<NYQ4CommandAllocator> newCommandAllocatorWithDescriptor(const NYQ4CommandAllocatorDescriptor& descriptor,
                                                                Ref<NYQError>* error) final;
    Ref<NYQ4CommandAllocator> newDevicePoolAliasedCommandAllocator() final;
    Ref<NYQIOCommandQueue> newIOCommandQueueWithDescriptor(const NYQIOCommandQueueDescriptor& descriptor,
                                                           Ref<NYQError>* error) final;
    Ref<NYQSharedEvent> newLateEvalEvent() final;
    Ref<NYQDeadlineProfile> newProfileWithExecutionSize(uint64_t executionSize) final;

    std::vector<NYQCounterSet> counterSets() const final;
    uint64_t sizeOfCounterHeapEntry(NYQ4CounterHeapType type) const final;
    Ref<NYQCounterSampleBuffer> newCounterSampleBufferWithDescriptor(const NYQCounterSampleBufferDescriptor& descriptor,
                                                                     Ref<NYQError>* error) final;
    Ref<NYQCounterSampleBuffer> newCounterSampleBufferWithLength(uint64_t length, std::string_view label,
                                                                 Ref<NYQError>* error) final;
    Ref<NYQ4CounterHeap> newCounterHeapWithDescriptor(const NYQ4CounterHeapDescriptor& descriptor,
                                                      Ref<NYQError>* error) final;

    Ref<NYQPerformanceStateAssertion> newPerformanceStateAssertion(NYQDevicePerformanceState level,
                                                                   Ref<NYQError>* error) final;
    NYQDevicePerformanceState currentPerformanceState() final;
    bool enableConsistentPerfState(NYQDevicePerformanceState level) final;
    bool disableConsistentPerfState() final;
    std::optional<NYQPerformanceStateInfo> getConsistentPerfStateInfoAndReset(bool reset) final;
    std::optional<NYQPerformanceStateInfo> getConsistentPerfStateMappingTable() final;

    // For profiling and debugging tools.
    void sampleTimestamps(uint64_t& cpuTimestamp, uint64_t& gpuTimestamp) const final;
    void reserveResourceIndicesForResourceType(NYQResourceType type, std::span<const uint64_t> indices) final;
    // This method and the two below act on one object in core(), so all users of the device share
    // a single mapping state.
    bool mapShaderSampleBufferWithBuffer(std::span<std::byte> buffer) final {
        return core().shaderSampling.map(buffer);
    }
    void unmapShaderSampleBuffer() final { core().shaderSampling.unmap(); }
    bool isShaderSampleBufferMapped() const final { return core().shaderSampling.isMapped(); }
    // The whole word of options that the Device was built with, not the kernelOptions() derived
    // from it, which the base class receives at initialisation.
    uint64_t deviceCreationFlags() const final { return core().options.word; }
    /// Empty, since tools can decode this GPU's argument buffers without further data.
    NYQData indirectArgumentBufferDecodingData() const final { return makeData({}); }
    // Drops its argument on purpose: indirectArgumentBufferDecodingData() stays empty whatever is
    // set here.
    void setIndirectArgumentBufferDecodingData(NYQData) final {}

    // Not for applications, but for the Nyxel framework.
    const std::type_info& blitContextClass() const final;
    const std::type_info& renderContextClass() const final;
    // A std::type_info equals only that of the very same class. Comparing it with the typeid of an
    // object of a derived class gives false, so this can't serve as an "is a kind of" test.
    const std::type_info& computeContextClass() const final;
    const std::type_info& threadedRenderPassClass() const final;
    void deserializeCompileTimeStats(const NYQData& data, NYQStatistics& dictionary) const final;

    // Settings that debugging tools can change.
    bool shaderDebugInfoCaching() const final { return settings().shaderDebugInfoCaching; }
    // Like the setters below, only stores the value in the settings of core(). Nothing that
    // already exists is revisited, so a change matters only to code that reads the setting
    // afterwards.
    void setShaderDebugInfoCaching(bool enabled) final { settings().shaderDebugInfoCaching = enabled; }
    bool nyxelAssertionsEnabled() const final { return settings().nyxelAssertionsEnabled; }
    void setNyxelAssertionsEnabled(bool enabled) final { settings().nyxelAssertionsEnabled = enabled; }
    bool disableComputeEncoderCoalescing() const final { return settings().disableComputeEncoderCoalescing; }
    // The value is stored as given, so `true` turns coalescing off and `false` permits it again.
    void setDisableComputeEncoderCoalescing(bool off) final { settings().disableComputeEncoderCoalescing = off; }
    bool disableBlitEncoderCoalescing() const final { return settings().disableBlitEncoderCoalescing; }
    void setDisableBlitEncoderCoalescing(bool off) final { settings().disableBlitEncoderCoalescing = off; }
    bool disableEncoderCoalescing() const final { return settings().disableEncoderCoalescing; }
    // Independent of the two narrower settings. After setDisableEncoderCoalescing(true),
    // disableComputeEncoderCoalescing() and disableBlitEncoderCoalescing() still return what they
    // did before, so code that honours coalescing settings has to look at this one as well.
    void setDisableEncoderCoalescing(bool off) final { settings().disableEncoderCoalescing = off; }

    // Hooks for the platform layer, not for applications.
    void _incrementCommandQueueCount() final { _telemetry.commandQueueCreated(); }
    // Informs the telemetry and does nothing else. Each call should match an earlier
    // _incrementCommandQueueCount(), or the reported creations and destructions no longer pair up.
    void _decrementCommandQueueCount() final { _telemetry.commandQueueDestroyed(); }
    // Purges core() first, then runs the purge of the base class. An override has to keep that
    // second call, or the base class's share is skipped.
    void _purgeDevice() final;
    // Narrower than _purgeDevice(): it touches only the heaps of core().
    void shrinkHeaps() final { core().heaps.shrink(); }

protected:
    // Deregisters the signpost callback, then destroys `_impl` while the other members still
    // exist. By this time the derived part of the object is gone, so a virtual call from an object
    // that `_impl` owns reaches this class's version and not an override in ZQVQ7TDevice.
    // Protected, so that code outside can't delete a device directly.
    ~ZQVQ7TFamilyDevice() override;

    // Returns false at two points that leave different states. If the base class fails, `_impl` is
    // still null and core() must not be used. If the immediate setup fails, `_impl` exists and the
    // telemetry has been started, but there is no substream processor and no signpost callback. In
    // both cases create() drops the object.
    bool initWithAcceleratorPort(uint32_t port);
    // Must follow a successful initWithAcceleratorPort(), because create() chooses the argument
    // from the revision in core(): kQ7TRevisionA0 for revision A0, and 0 for others. If it returns
    // false, create() returns an empty Ref.
    bool setupCompiler(ZQKTargetArch architecture);

private:
    // Call it only through setupDeferred(), since nothing in it guards against a second run. It
    // starts `decay` last, after the pools, the driver shaders and the null texture have been set
    // up.
    void performDeferredSetup();
    // The last step of initialisation, so that a callback which arrives at once finds core()
    // complete. It takes a weak reference to `this`, so the object must already be managed by a
    // Ref.
    void _registerForSignpostEnablement();
    DeviceSettings& settings() const { return core().settings; }

    // Handed to the constructor of the Device, hence declared before `_impl`: members are
    // destroyed in reverse order, so the telemetry outlives the Device even without the explicit
    // reset in the destructor.
    ZQVATelemetry _telemetry;
    // The sole owner of the Device; `memory_` is a plain pointer to the same object. Null until
    // the base class has been initialised.
    std::unique_ptr<Device> _impl;
    NYQTargetDeviceInfo targetDeviceInfo_;
    sys::Once deferredSetup_;
    // Kept as a member because the destructor has to deregister the same callback that was
    // registered. It captures only a weak reference to the device. A strong one would form a
    // cycle, in which the device owns the callback and the callback the device, and neither would
    // ever be destroyed.
    SignpostEnablementCallback _signpostEnablementCallback;
};

// The concrete device. It adds only its creation and the range of primitive types; all else is
// final or inherited from the family class.
class ZQVQ7TDevice final : public ZQVQ7TFamilyDevice {
public:
    /// Returns an empty Ref on failure.
    static Ref<ZQVQ7TDevice> create(uint32_t acceleratorPort);

    // Accepts 0 to 8. The parameter is unsigned, so a negative value converted by the caller
    // becomes a huge number and is refused as well: -1 arrives as 2^64 - 1.
    bool supportsPrimitiveType(uint64_t type) const override { return type < 9; }
};

}  // namespace ZQV
