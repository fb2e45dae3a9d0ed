// What a GPU can do. The queries are cheap and thread-safe.
#pragma once

#include <nyxel/pixel_format.h>
#include <nyxel/resource.h>

#include <map>
#include <string>

#include <nyxel/macros_aside.inc>

namespace nyxel {

// Answers questions about a GPU's features and limits through one abstract class. A derived class
// supplies the facts that differ between devices by implementing the pure virtual queries. The
// non-virtual methods near the end either return a fixed value or work out their answer from other
// queries, so they follow whatever the derived class reports. The class has no data members of its
// own, its queries are const, and none has to be called before another. The enums serve as
// arguments and results of the queries about counter sampling and resource patching.
enum class NYQCounterSamplingPoint : uint64_t { AtStageBoundary, AtDrawBoundary, AtDispatchBoundary, AtBlitBoundary };

/// The kinds of object that shaders can reach by an index.
enum class NYQResourceType : uint64_t {
    // Values count up from 0 in this order, so Texture is 0 and IntersectionPipelineSet is 10.
    // Inserting an enumerator anywhere but at the end shifts the numbers of those after it.
    Texture,
    Sampler,
    Buffer,
    Heap,
    Pipeline,
    IndirectCommandBuffer,
    VisibleFunctionTable,
    IntersectionFunctionTable,
    AccelerationStructure,
    Tensor,
    IntersectionPipelineSet,
};

/// Whether a tool that replays recorded work must reserve the resource indices of a type of object.
enum class NYQResourcePatchingType : uint64_t { None, ByIndex };

// A concrete subclass must implement every pure virtual query, so adding one here breaks the build
// of each such subclass until it gives an answer.
class NYQDeviceCapabilities : public NYQObject {
public:
    // Rendering.
    virtual bool supportsFragmentOnlyEncoders() const = 0;
    virtual bool supportsMemorylessRenderTargets() const = 0;
    virtual bool supportsLargeFramebufferConfigs() const = 0;
    virtual bool supportsRenderMemoryBarrier() const = 0;
    virtual bool supportsPartialRenderMemoryBarrier() const = 0;
    virtual bool supportsVertexAmplification() const = 0;
    virtual bool supportsMeshShaders() const = 0;
    virtual bool supportsExplicitVisibilityGroups() const = 0;
    virtual bool isFramebufferReadSupported() const = 0;
    virtual bool isFixedLinePointFillDepthGradientSupported() const = 0;
    virtual bool areProgrammableSamplePositionsSupported() const = 0;
    virtual bool isTileSizeIndependentVaryingsSupported() const = 0;
    virtual bool requiresMeshShaderEmulation() const = 0;

    // Textures and pixel formats.
    virtual bool supports32bpcMSAATextures() const = 0;
    virtual bool supportsTexture2DMultisampleArray() const = 0;
    virtual bool supportsBCTextureCompression() const = 0;
    virtual bool supportsComputeCompressedTextureWrite() const = 0;
    virtual bool supportsPerPlaneCompression() const = 0;
    virtual bool supportsBGR10A2() const = 0;
    virtual bool isFloat32FilteringSupported() const = 0;
    virtual bool isMsaa32bSupported() const = 0;
    virtual bool isASTCPixelFormatsSupported() const = 0;
    virtual bool isRGB10A2GammaSupported() const = 0;
    virtual bool isRTZRoundingSupported() const = 0;
    virtual bool supportsBufferlessClientStorageTexture() const = 0;
    virtual bool isMagicMipmapSupported() const = 0;
    virtual bool supportsStreamingCodecSignaling() const = 0;

    // Samplers.
    virtual bool supportsBlackOrWhiteSamplerBorderColors() const = 0;
    virtual bool supportsMirrorClampToEdgeSamplerMode() const = 0;
    virtual bool supportsCustomBorderColor() const = 0;
    virtual bool supportsSamplerAddressModeClampToHalfBorder() const = 0;
    virtual bool isAnisoSampleFixSupported() const = 0;
    virtual bool supportsExtendedSamplerLODBiasRange() const = 0;

    // Shaders.
    virtual bool supportsShaderBarycentricCoordinates() const = 0;
    virtual bool supportsQueryTextureLOD() const = 0;
    virtual bool supportsShaderMinLODClamp() const = 0;
    virtual bool supportsBufferBoundsChecking() const = 0;
    virtual bool supportsAtomicUlongVoidMinMax() const = 0;
    virtual bool supportsAtomicFloat() const = 0;
    virtual bool supportsDynamicLibraries() const = 0;
    virtual bool supportsTLS() const = 0;
    virtual bool supportsGlobalVariableRelocation() const = 0;
    virtual bool supportsGlobalVariableRelocationRender() const = 0;
    virtual bool supportsMXU() const = 0;

    // Memory and submission.
    virtual bool supportsBufferWithAddressRanges() const = 0;
    virtual bool supportsHeapWithAddressRanges() const = 0;
    virtual bool supportsPlacementSparse() const = 0;
    virtual bool supportsDeadlineProfile() const = 0;
    virtual bool supportsLateEvalEvent() const = 0;
    virtual bool supportsVirtualSubstreams() const = 0;
    virtual bool supportsCommandQueueBarriers() const = 0;

    // Ray tracing.
    virtual bool buildBVHForRIA() const = 0;
    virtual bool requiresRaytracingEmulation() const = 0;

    // Limits and versions.
    virtual uint64_t maxVertexTextures() const = 0;
    virtual uint64_t maxFragmentTextures() const = 0;
    virtual uint64_t maxComputeTextures() const = 0;
    virtual uint64_t maxIndirectTextures() const = 0;
    virtual uint64_t maxIndirectBuffers() const = 0;
    virtual uint64_t maxVisibilityQueryOffset() const = 0;
    virtual uint64_t maxAccelerationStructureTraversalDepth() const = 0;
    virtual uint64_t maxThreadgroupMemoryLength() const = 0;
    virtual uint64_t maxRasterizationRateLayerCount() const = 0;
    virtual uint64_t maximumComputeSubstreams() const = 0;
    // The single source for linearTextureAlignmentBytes() and both per-format alignment queries
    // below. Changing its result changes all three.
    virtual uint64_t deviceLinearTextureAlignmentBytes() const = 0;
    // Separate from the general alignment above: none of the forwarding methods below return this
    // value.
    virtual uint64_t deviceLinearReadOnlyTextureAlignmentBytes() const = 0;
    /// In hertz. Not needed to read counter samples, which are in nanoseconds.
    virtual uint64_t queryTimestampFrequency() const = 0;
    virtual uint64_t cmdBufArgsSize() const = 0;
    virtual NYQSize maxThreadsPerThreadgroup() const = 0;
    virtual uint32_t featureProfile() const = 0;
    virtual uint32_t llvmVersion() const = 0;
    virtual uint32_t latestSupportedGenericBVHVersion() const = 0;
    virtual uint32_t samplerReductionModeSupport() const = 0;
    virtual uint64_t halfFPConfig() const = 0;
    virtual uint64_t singleFPConfig() const = 0;
    virtual uint64_t doubleFPConfig() const = 0;
    virtual uint64_t getSupportedCommandBufferErrorOptions() const = 0;
    // Returned by value, so the caller owns the map and may keep or change it without affecting
    // the device's answer.
    virtual std::map<std::string, uint64_t> counterSampleBufferLimits() const = 0;

    // Takes a plain integer, so the compiler does not check that the argument is a primitive type.
    virtual bool supportsPrimitiveType(uint64_t type) const = 0;
    virtual bool supportsVertexAmplificationCount(uint64_t count) const = 0;
    virtual bool supportsSampleCount(uint64_t count) const = 0;
    virtual bool supportsTextureWriteRoundingMode(uint64_t mode) const = 0;
    // Answers for one point at a time. A caller that samples at several kinds of boundary must ask
    // once for each.
    virtual bool supportsCounterSampling(NYQCounterSamplingPoint point) const = 0;
    virtual bool isDepth24Stencil8PixelFormatSupported() const = 0;
    virtual NYQResourcePatchingType resourcePatchingTypeForResourceType(NYQResourceType type) const = 0;
    // A caller that chooses its own offset in a heap needs the alignment as well as the size,
    // since a heap returns an empty Ref for a misaligned offset.
    virtual NYQSizeAndAlign heapBufferSizeAndAlignWithLength(uint64_t length, NYQResourceOptions options) const = 0;
    // Takes no resource options, unlike the buffer query: heaps only create acceleration
    // structures in private storage.
    virtual NYQSizeAndAlign heapAccelerationStructureSizeAndAlignWithSize(uint64_t size) const = 0;

    // The same for every GPU.
    bool supportsMemoryOrderAtomics() const { return true; }
    bool supportsFunctionPointers() const { return true; }
    // supportsRaytracing() tests this for being nonzero, so a change to 0 would turn ray tracing
    // off there too.
    uint32_t argumentBuffersSupport() const { return 1; }
    uint64_t maxInterpolatedComponents() const { return 124; }
    // Not virtual, so a subclass cannot override this limit for callers that hold a
    // NYQDeviceCapabilities.
    uint64_t maxTotalComputeThreadsPerThreadgroup() const { return 1024; }
    // Depends only on the page size, not on the device.
    uint64_t sparseTileSizeInBytesForSparsePageSize(NYQSparsePageSize size) const {
        return NYQSparsePageSizeInBytes(size);
    }
    // The format is ignored. If the device reports an alignment of 256 bytes, the answer is 256
    // for every pixel format.
    uint64_t minimumLinearTextureAlignmentForPixelFormat(NYQPixelFormat) const {
        return deviceLinearTextureAlignmentBytes();
    }

    bool isBCTextureCompressionSupported() const { return supportsBCTextureCompression(); }
    bool isLargeMRTSupported() const { return supportsLargeFramebufferConfigs(); }
    // With the fixed answers above, this is 1 != 0 && true, hence true for every GPU.
    // requiresRaytracingEmulation() is a separate query that does not affect the result.
    bool supportsRaytracing() const { return argumentBuffersSupport() != 0 && supportsFunctionPointers(); }
    // Never below 2: bounds checking only raises the level from 2 to 3.
    uint32_t bufferRobustnessSupport() const { return supportsBufferBoundsChecking() ? 3 : 2; }
    uint64_t linearTextureAlignmentBytes() const { return deviceLinearTextureAlignmentBytes(); }
    // Another name for the same limit, so it returns 124.
    uint64_t maxInterpolants() const { return maxInterpolatedComponents(); }
    // Reaches deviceLinearTextureAlignmentBytes() in two steps. The format is passed on, but the
    // next method drops it, so texture buffers get the same alignment as linear textures.
    uint64_t minimumTextureBufferAlignmentForPixelFormat(NYQPixelFormat format) const {
        return minimumLinearTextureAlignmentForPixelFormat(format);
    }
};

}  // namespace nyxel

#include <nyxel/macros_back.inc>
