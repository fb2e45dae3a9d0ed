// The device: it stands for a GPU, says what the GPU can do, and creates all other objects.
#pragma once

#include <nyxel/architecture.h>
#include <nyxel/data.h>
#include <nyxel/device_capabilities.h>
#include <nyxel/error.h>
#include <nyxel/forward.h>
#include <nyxel/performance_state.h>
#include <nyxel/ref.h>
#include <nyxel/texture_types.h>

#include <map>
#include <optional>
#include <span>
#include <typeinfo>

#include <functional>

namespace nyxel {

class NYQStatistics;

using NYQComputePipelineHandler = std::function<void(Ref<NYQComputePipelineState>, Ref<NYQError>)>;
using NYQComputePipelineReflectionHandler =
    std::function<void(Ref<NYQComputePipelineState>, Ref<NYQComputePipelineReflection>, Ref<NYQError>)>;
using NYQRenderPipelineHandler = std::function<void(Ref<NYQRenderPipelineState>, Ref<NYQError>)>;
using NYQRenderPipelineReflectionHandler =
    std::function<void(Ref<NYQRenderPipelineState>, Ref<NYQRenderPipelineReflection>, Ref<NYQError>)>;

class NYQDevice : public NYQDeviceCapabilities {
    static auto withoutReflection(auto handler) {
        return [handler = std::move(handler)](auto pipeline, auto, auto error) {
            if (handler) {
                handler(std::move(pipeline), std::move(error));
            }
        };
    }

public:
    virtual std::string name() const = 0;
    virtual std::string vendorName() const = 0;
    virtual std::string productName() const = 0;
    virtual std::string familyName() const = 0;
    virtual std::string gpuRevisionName() const = 0;
    virtual uint32_t gpuCoreCount() const = 0;
    virtual uint64_t registryID() const = 0;
    /// The bytes of GPU memory that the device and its objects hold.
    virtual uint64_t currentAllocatedSize() const = 0;

    virtual NYQArchitecture architecture() const = 0;
    virtual NYQTargetDeviceArchitecture targetDeviceArchitecture() const = 0;
    virtual const NYQTargetDeviceInfo& targetDeviceInfo() const = 0;
    virtual NYQCompiler& compiler() const = 0;
    virtual uint64_t indirectArgumentBufferCapabilities() const = 0;
    /// The most capable candidate whose code this device can run, or NYQArchitecture{} if there is none.
    virtual NYQArchitecture getMostCompatibleArchitecture(std::span<const NYQArchitecture> candidates) const = 0;
    /// Whether code compiled ahead of time for these versions of operating system and compiler runs on this device.
    virtual bool isVendorSliceCompatibleWithDeploymentTarget(uint32_t deploymentTarget, uint32_t platform,
                                                             uint32_t sdkVersion,
                                                             uint32_t compilerPluginVersion) const = 0;

    // All functions that create objects return an empty Ref on failure.

    virtual Ref<NYQBuffer> newBufferWithLength(uint64_t length, NYQResourceOptions options = 0) = 0;
    /// A sparse buffer. It has addresses but no memory until a queue maps pages of placement heaps to it.
    virtual Ref<NYQBuffer> newBufferWithLength(uint64_t length, NYQResourceOptions options,
                                               NYQSparsePageSize placementSparsePageSize) = 0;
    /// Fails for private memory, which the CPU cannot write.
    virtual Ref<NYQBuffer> newBufferWithBytes(std::span<const std::byte> bytes, NYQResourceOptions options = 0) = 0;
    virtual Ref<NYQBuffer> newBufferWithBytesNoCopy(std::span<std::byte> bytes, NYQResourceOptions options = 0,
                                                    NYQDeallocator deallocator = {}) = 0;
    virtual Ref<NYQBuffer> newBufferWithPaneo(PaneoSurface& surface) = 0;
    virtual Ref<NYQBuffer> newBufferWithDescriptor(const NYQBufferDescriptor& descriptor) = 0;
    virtual Ref<NYQResidencySet> newResidencySetWithDescriptor(const NYQResidencySetDescriptor& descriptor,
                                                               Ref<NYQError>* error = nullptr) = 0;
    /// A device has at most 256 resource groups at a time.
    virtual Ref<NYQResourceGroup> newResourceGroupFromResources(std::span<NYQResource* const> resources) = 0;

    /// Ask again whenever the number of instances changes: fewer of them can need more scratch memory.
    virtual NYQAccelerationStructureSizes accelerationStructureSizesWithDescriptor(
        const NYQAccelerationStructureDescriptor& descriptor) const = 0;
    virtual NYQSizeAndAlign heapAccelerationStructureSizeAndAlignWithDescriptor(
        const NYQAccelerationStructureDescriptor& descriptor) const = 0;
    virtual Ref<NYQAccelerationStructure> newAccelerationStructureWithSize(uint64_t size,
                                                                           uint32_t resourceIndex = 0) = 0;
    virtual Ref<NYQAccelerationStructure> newAccelerationStructureWithSize(
        uint64_t size, const NYQAccelerationStructureAllocationDescriptor& descriptor) = 0;
    /// On a GPU that reads acceleration structures in hardware, this call is not supported and ends the process.
    virtual Ref<NYQAccelerationStructure> newAccelerationStructureWithBuffer(NYQBuffer& buffer, uint64_t offset,
                                                                             uint32_t resourceIndex = 0) = 0;
    /// `identity` is the first eight bytes of a serialized structure.
    virtual bool isCompatibleWithAccelerationStructure(uint64_t identity) const = 0;
    // Deserialization on the CPU. Malformed bytes give an empty Ref or false, and leave an existing structure as it is.
    virtual Ref<NYQAccelerationStructure> deserializePrimitiveAccelerationStructureFromBytes(
        std::span<const std::byte> bytes, const NYQAccelerationStructureDescriptor& descriptor) = 0;
    virtual Ref<NYQAccelerationStructure> deserializeInstanceAccelerationStructureFromBytes(
        std::span<const std::byte> bytes, std::span<NYQAccelerationStructure* const> primitives,
        const NYQAccelerationStructureDescriptor& descriptor) = 0;
    virtual bool deserializePrimitiveAccelerationStructure(NYQAccelerationStructure& structure,
                                                           std::span<const std::byte> bytes,
                                                           const NYQAccelerationStructureDescriptor& descriptor) = 0;
    virtual bool deserializeInstanceAccelerationStructure(NYQAccelerationStructure& structure,
                                                          std::span<const std::byte> bytes,
                                                          std::span<NYQAccelerationStructure* const> primitives,
                                                          const NYQAccelerationStructureDescriptor& descriptor) = 0;

    virtual Ref<NYQTensor> newTensorWithDescriptor(const NYQTensorDescriptor& descriptor,
                                                   Ref<NYQError>* error = nullptr) = 0;
    /// `offset` is in bytes, and `strides` replaces the descriptor's strides.
    virtual Ref<NYQTensor> newTensorWithBuffer(NYQBuffer& buffer, NYQTensorDescriptor descriptor, uint64_t offset,
                                               const NYQTensorExtents& strides, Ref<NYQError>* error = nullptr) = 0;
    virtual NYQSizeAndAlign tensorSizeAndAlignWithDescriptor(const NYQTensorDescriptor& descriptor) const = 0;
    /// Empty when no live tensor has that identifier.
    virtual Ref<NYQTensor> nyqTensorFromGpuResourceID(uint64_t resourceID) = 0;

    /// Equal descriptors give the same object while it is alive.
    virtual Ref<NYQDepthStencilState> newDepthStencilStateWithDescriptor(
        const NYQDepthStencilDescriptor& descriptor) = 0;
    virtual Ref<NYQRasterizationRateMap> newRasterizationRateMapWithDescriptor(
        const NYQRasterizationRateMapDescriptor& descriptor) = 0;

    virtual Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor& descriptor) = 0;
    /// A texture over one plane of a shared surface. `slice` is the surface's slice at which the texture begins.
    virtual Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor& descriptor, PaneoSurface& surface,
                                                     uint32_t plane, uint32_t slice = 0) = 0;
    /// `bytes` must be page-aligned and laid out by an NYQTextureLayout. Fails unless the OS is an internal build.
    virtual Ref<NYQTexture> newTextureWithBytesNoCopy(std::span<std::byte> bytes,
                                                      const NYQTextureDescriptor& descriptor,
                                                      NYQDeallocator deallocator = {}) = 0;
    virtual Ref<NYQTextureLayout> newTextureLayoutWithDescriptor(const NYQTextureDescriptor& descriptor,
                                                                 bool isHeapOrBufferBacked) = 0;
    virtual Ref<NYQTextureViewPool> newTextureViewPoolWithDescriptor(const NYQResourceViewPoolDescriptor& descriptor,
                                                                     Ref<NYQError>* error = nullptr) = 0;
    virtual Ref<NYQHeap> newHeapWithDescriptor(const NYQHeapDescriptor& descriptor) = 0;

    /// Size and alignment are 0 if the texture cannot be created.
    virtual NYQSizeAndAlign heapTextureSizeAndAlignWithDescriptor(const NYQTextureDescriptor& descriptor) const = 0;
    /// The size in pixels of a sparse texture's page. The width is 0 if no texture has that format or sample count.
    virtual NYQSize tileSizeWithSparsePageSize(NYQSparsePageSize pageSize, NYQTextureType type, NYQPixelFormat format,
                                               uint64_t sampleCount) const = 0;
    NYQSize sparseTileSizeWithTextureType(NYQTextureType type, NYQPixelFormat format, uint64_t sampleCount,
                                          NYQSparsePageSize pageSize = NYQSparsePageSize::Size16K) const {
        return tileSizeWithSparsePageSize(pageSize, type, format, sampleCount);
    }
    /// The properties of a shared surface that can hold a texture with this descriptor.
    virtual std::map<std::string, uint64_t> copyPaneoSharedTextureProperties(
        const NYQTextureDescriptor& descriptor) = 0;

    virtual Ref<NYQ4ArgumentTable> newArgumentTableWithDescriptor(const NYQ4ArgumentTableDescriptor& descriptor,
                                                                  Ref<NYQError>* error = nullptr) = 0;
    virtual Ref<NYQIndirectArgumentBufferLayout> newIndirectArgumentBufferLayoutWithStructType(
        const NYQStructType& type) = 0;
    virtual Ref<NYQArgumentEncoder> newArgumentEncoderWithLayout(const NYQIndirectArgumentBufferLayout& layout) = 0;
    virtual Ref<NYQIndirectCommandBuffer> newIndirectCommandBufferWithDescriptor(
        const NYQIndirectCommandBufferDescriptor& descriptor, uint64_t maxCommandCount,
        NYQResourceOptions options = 0) = 0;
    /// Empty for any resource but an indirect command buffer.
    virtual Ref<NYQIndirectRenderCommandEncoder> newIndirectRenderCommandEncoderWithBuffer(NYQResource& buffer) = 0;
    // Obsolete: drivers may return an empty Ref.
    virtual Ref<NYQIndirectCommandBuffer> newIndirectCommandBufferWithDescriptorAndMaxCount(
        const NYQIndirectCommandBufferDescriptor& descriptor, uint64_t maxCount, NYQResourceOptions options) = 0;
    virtual Ref<NYQObject> newIndirectComputeCommandEncoderWithBuffer(NYQResource& buffer) = 0;
    virtual Ref<NYQVisibleFunctionTable> newVisibleFunctionTableWithDescriptor(
        const NYQVisibleFunctionTableDescriptor& descriptor) = 0;

    /// Equal descriptors give the same object while it is alive.
    virtual Ref<NYQSamplerState> newSamplerStateWithDescriptor(const NYQSamplerDescriptor& descriptor) = 0;

    /// function-descriptions.md, which is installed in share/doc/nyxel, gives the form of the source.
    virtual Ref<NYQLibrary> newLibraryWithSource(const std::string& source, Ref<NYQError>* error) = 0;
    using NewLibraryHandler = std::function<void(Ref<NYQLibrary> library, Ref<NYQError> error)>;
    /// Returns at once, and calls the handler on another thread.
    virtual void newLibraryWithSource(std::string source, NewLibraryHandler completionHandler) = 0;
    virtual Ref<NYQLibrary> newLibraryWithData(NYQData data, Ref<NYQError>* error) = 0;
    virtual Ref<NYQLibrary> newLibraryWithFile(const std::string& path, Ref<NYQError>* error) = 0;
    /// Loads default.nyxellib from the program's bundle.
    virtual Ref<NYQLibrary> newDefaultLibrary() = 0;
    /// A library with one visible function for each of the descriptor's stitching graphs.
    virtual Ref<NYQLibrary> newLibraryWithStitchedDescriptor(const NYQStitchedLibraryDescriptor& descriptor,
                                                             NYQBinaryArchive* destinationBinaryArchive,
                                                             Ref<NYQError>* error) = 0;
    virtual Ref<NYQDynamicLibrary> newDynamicLibrary(NYQLibrary& library, Ref<NYQError>* error) = 0;
    /// Compiles the library with the compiler options of `computeDescriptor`.
    virtual Ref<NYQDynamicLibrary> newDynamicLibrary(NYQLibrary& library,
                                                     const NYQComputePipelineDescriptor& computeDescriptor,
                                                     Ref<NYQError>* error) = 0;
    virtual Ref<NYQDynamicLibrary> newDynamicLibraryWithURL(const std::string& path, Ref<NYQError>* error) = 0;
    virtual Ref<NYQDynamicLibrary> newDynamicLibraryWithURL(const std::string& path, NYQPipelineOptions options,
                                                            Ref<NYQError>* error) = 0;
    virtual Ref<NYQDynamicLibrary> newDynamicLibraryWithDescriptor(const NYQDynamicLibraryDescriptor& descriptor,
                                                                   Ref<NYQError>* error) = 0;

    /// Compiles a visible or an intersection function on its own, so that pipelines can link it as a binary function.
    virtual bool compileVisibleFunction(NYQFunction& function, const NYQFunctionDescriptor& descriptor,
                                        Ref<NYQError>* error) = 0;
    virtual void compileVisibleFunction(NYQFunction& function, const NYQFunctionDescriptor& descriptor,
                                        std::function<void(Ref<NYQError>)> handler) = 0;
    virtual bool compileVisibleFunction(NYQFunction& function, const NYQFunctionDescriptor& descriptor,
                                        NYQBinaryArchive& destination, Ref<NYQError>* error) = 0;
    /// For intersection function buffers. The function must be a compiled intersection function that is described with
    /// `emulation: {}`, and have no external symbols, since only a pipeline can link such symbols.
    virtual Ref<NYQFunctionHandle> functionHandleWithFunction(const NYQFunction& function,
                                                              uint64_t resourceIndex = 0) = 0;
    virtual Ref<NYQFunctionHandle> functionHandleWithBinaryFunction(const NYQ4BinaryFunction& function) = 0;

    virtual Ref<NYQComputePipelineState> newComputePipelineStateWithDescriptor(
        const NYQComputePipelineDescriptor& descriptor, NYQPipelineOptions options,
        Ref<NYQComputePipelineReflection>* reflection, Ref<NYQError>* error) = 0;
    /// The handler is called once, usually on another thread. The descriptor may be changed as soon as this returns.
    virtual void newComputePipelineStateWithDescriptor(const NYQComputePipelineDescriptor& descriptor,
                                                       NYQPipelineOptions options,
                                                       NYQComputePipelineReflectionHandler handler) = 0;
    Ref<NYQComputePipelineState> newComputePipelineStateWithDescriptor(const NYQComputePipelineDescriptor& descriptor,
                                                                       Ref<NYQError>* error) {
        return newComputePipelineStateWithDescriptor(descriptor, 0, nullptr, error);
    }
    void newComputePipelineStateWithDescriptor(const NYQComputePipelineDescriptor& descriptor,
                                               NYQComputePipelineHandler handler) {
        newComputePipelineStateWithDescriptor(descriptor, 0, withoutReflection(std::move(handler)));
    }

    virtual Ref<NYQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        const NYQRenderPipelineDescriptor& descriptor, NYQPipelineOptions options,
        Ref<NYQRenderPipelineReflection>* reflection, Ref<NYQError>* error) = 0;
    virtual void newRenderPipelineStateWithDescriptor(const NYQRenderPipelineDescriptor& descriptor,
                                                      NYQPipelineOptions options,
                                                      NYQRenderPipelineReflectionHandler handler) = 0;
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithDescriptor(const NYQRenderPipelineDescriptor& descriptor,
                                                                     Ref<NYQError>* error) {
        return newRenderPipelineStateWithDescriptor(descriptor, 0, nullptr, error);
    }
    void newRenderPipelineStateWithDescriptor(const NYQRenderPipelineDescriptor& descriptor,
                                              NYQRenderPipelineHandler handler) {
        newRenderPipelineStateWithDescriptor(descriptor, 0, withoutReflection(std::move(handler)));
    }

    virtual Ref<NYQRenderPipelineState> newRenderPipelineStateWithMeshDescriptor(
        const NYQMeshRenderPipelineDescriptor& descriptor, NYQPipelineOptions options,
        Ref<NYQRenderPipelineReflection>* reflection, Ref<NYQError>* error) = 0;
    virtual void newRenderPipelineStateWithMeshDescriptor(const NYQMeshRenderPipelineDescriptor& descriptor,
                                                          NYQPipelineOptions options,
                                                          NYQRenderPipelineReflectionHandler handler) = 0;
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithMeshDescriptor(
        const NYQMeshRenderPipelineDescriptor& descriptor, Ref<NYQError>* error) {
        return newRenderPipelineStateWithMeshDescriptor(descriptor, 0, nullptr, error);
    }
    void newRenderPipelineStateWithMeshDescriptor(const NYQMeshRenderPipelineDescriptor& descriptor,
                                                  NYQRenderPipelineHandler handler) {
        newRenderPipelineStateWithMeshDescriptor(descriptor, 0, withoutReflection(std::move(handler)));
    }

    virtual Ref<NYQRenderPipelineState> newRenderPipelineStateWithTileDescriptor(
        const NYQTileRenderPipelineDescriptor& descriptor, NYQPipelineOptions options,
        Ref<NYQRenderPipelineReflection>* reflection, Ref<NYQError>* error) = 0;
    virtual void newRenderPipelineStateWithTileDescriptor(const NYQTileRenderPipelineDescriptor& descriptor,
                                                          NYQPipelineOptions options,
                                                          NYQRenderPipelineReflectionHandler handler) = 0;
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithTileDescriptor(
        const NYQTileRenderPipelineDescriptor& descriptor, Ref<NYQError>* error) {
        return newRenderPipelineStateWithTileDescriptor(descriptor, 0, nullptr, error);
    }
    void newRenderPipelineStateWithTileDescriptor(const NYQTileRenderPipelineDescriptor& descriptor,
                                                  NYQRenderPipelineHandler handler) {
        newRenderPipelineStateWithTileDescriptor(descriptor, 0, withoutReflection(std::move(handler)));
    }

    virtual Ref<NYQBinaryArchive> newBinaryArchiveWithDescriptor(const NYQBinaryArchiveDescriptor& descriptor,
                                                                 Ref<NYQError>* error) = 0;
    virtual Ref<NYQ4Compiler> newCompilerWithDescriptor(const NYQ4CompilerDescriptor& descriptor,
                                                        Ref<NYQError>* error) = 0;
    virtual Ref<NYQ4Archive> newArchiveWithURL(const std::string& path, Ref<NYQError>* error) = 0;

    /// Empty when 65,536 fences exist already.
    virtual Ref<NYQFence> newFence() = 0;
    virtual Ref<NYQSharedEvent> newSharedEvent() = 0;

    virtual Ref<NYQCommandQueue> newCommandQueue() = 0;
    virtual Ref<NYQCommandQueue> newCommandQueueWithDescriptor(const NYQCommandQueueDescriptor& descriptor) = 0;
    virtual Ref<NYQ4CommandQueue> newNYQ4CommandQueue() = 0;
    virtual Ref<NYQ4CommandQueue> newNYQ4CommandQueueWithDescriptor(const NYQ4CommandQueueDescriptor& descriptor,
                                                                    Ref<NYQError>* error = nullptr) = 0;
    virtual Ref<NYQ4CommandBuffer> newCommandBuffer() = 0;
    virtual Ref<NYQ4CommandAllocator> newCommandAllocator() = 0;
    virtual Ref<NYQ4CommandAllocator> newCommandAllocatorWithDescriptor(
        const NYQ4CommandAllocatorDescriptor& descriptor, Ref<NYQError>* error = nullptr) = 0;
    /// The allocator shares the device's memory pools, which every NYQCommandBuffer uses.
    virtual Ref<NYQ4CommandAllocator> newDevicePoolAliasedCommandAllocator() = 0;
    virtual Ref<NYQIOCommandQueue> newIOCommandQueueWithDescriptor(const NYQIOCommandQueueDescriptor& descriptor,
                                                                   Ref<NYQError>* error = nullptr) = 0;
    virtual Ref<NYQSharedEvent> newLateEvalEvent() = 0;
    virtual Ref<NYQDeadlineProfile> newProfileWithExecutionSize(uint64_t executionSize) = 0;

    virtual std::vector<NYQCounterSet> counterSets() const = 0;
    /// The size of an entry in bytes, or 0 if the device lacks that type of heap.
    virtual uint64_t sizeOfCounterHeapEntry(NYQ4CounterHeapType type) const = 0;
    virtual Ref<NYQCounterSampleBuffer> newCounterSampleBufferWithDescriptor(
        const NYQCounterSampleBufferDescriptor& descriptor, Ref<NYQError>* error = nullptr) = 0;
    virtual Ref<NYQCounterSampleBuffer> newCounterSampleBufferWithLength(uint64_t length, std::string_view label,
                                                                         Ref<NYQError>* error = nullptr) = 0;
    virtual Ref<NYQ4CounterHeap> newCounterHeapWithDescriptor(const NYQ4CounterHeapDescriptor& descriptor,
                                                              Ref<NYQError>* error = nullptr) = 0;

    virtual Ref<NYQPerformanceStateAssertion> newPerformanceStateAssertion(NYQDevicePerformanceState level,
                                                                           Ref<NYQError>* error = nullptr) = 0;
    virtual NYQDevicePerformanceState currentPerformanceState() = 0;
    virtual bool enableConsistentPerfState(NYQDevicePerformanceState level) = 0;
    virtual bool disableConsistentPerfState() = 0;
    /// Keys: "level" (the GPU's performance level), "is_enabled" (whether the GPU is to stay at one level),
    /// "was_consistent" (whether the GPU has stayed at one level since the last call with `reset`).
    virtual std::optional<NYQPerformanceStateInfo> getConsistentPerfStateInfoAndReset(bool reset) = 0;
    /// The result's keys are "min_pstate", "mid_pstate" and "max_pstate".
    virtual std::optional<NYQPerformanceStateInfo> getConsistentPerfStateMappingTable() = 0;

    // For debuggers and profilers.

    /// Reads the CPU's and the GPU's clock at the same moment, in nanoseconds.
    virtual void sampleTimestamps(uint64_t& cpuTimestamp, uint64_t& gpuTimestamp) const = 0;
    /// Lets a tool replay recorded work with the same indices. Call this before any object of that type is created.
    virtual void reserveResourceIndicesForResourceType(NYQResourceType type, std::span<const uint64_t> indices) = 0;
    /// Starts to sample GPU counters for a shader profiler. unmapShaderSampleBuffer() stores the samples in `buffer`.
    virtual bool mapShaderSampleBufferWithBuffer(std::span<std::byte> buffer) = 0;
    virtual void unmapShaderSampleBuffer() = 0;
    virtual bool isShaderSampleBufferMapped() const = 0;
    virtual uint64_t deviceCreationFlags() const = 0;
    virtual NYQData indirectArgumentBufferDecodingData() const = 0;
    virtual void setIndirectArgumentBufferDecodingData(NYQData data) = 0;

    // Not for applications, but for the Nyxel framework.
    virtual const std::type_info& blitContextClass() const = 0;
    virtual const std::type_info& renderContextClass() const = 0;
    virtual const std::type_info& computeContextClass() const = 0;
    virtual const std::type_info& threadedRenderPassClass() const = 0;
    /// Adds the compile times in `data`, a reply of the compiler service, to `dictionary`.
    virtual void deserializeCompileTimeStats(const NYQData& data, NYQStatistics& dictionary) const = 0;

    // Settings for tools. Don't change them while other threads do work that depends on them.

    virtual bool shaderDebugInfoCaching() const = 0;
    virtual void setShaderDebugInfoCaching(bool enabled) = 0;
    virtual bool nyxelAssertionsEnabled() const = 0;
    virtual void setNyxelAssertionsEnabled(bool enabled) = 0;
    virtual bool disableComputeEncoderCoalescing() const = 0;
    virtual void setDisableComputeEncoderCoalescing(bool disabled) = 0;
    virtual bool disableBlitEncoderCoalescing() const = 0;
    virtual void setDisableBlitEncoderCoalescing(bool disabled) = 0;
    virtual bool disableEncoderCoalescing() const = 0;
    virtual void setDisableEncoderCoalescing(bool disabled) = 0;
};

/// All calls return the same device while it, or anything that it has created, is alive.
Ref<NYQDevice> NYQCreateSystemDefaultDevice(Ref<NYQError>* error = nullptr);

}  // namespace nyxel
