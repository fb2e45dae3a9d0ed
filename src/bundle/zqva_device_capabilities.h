// The device object's fixed answers about what this GPU generation supports.
#pragma once

#include "bindings/zqvs_user_slots.h"
#include "device/zqvs_process_settings.h"
#include "hardware/raster/zqvs_ppp_records.h"
#include "hardware/raster/zqvs_warp_tables.h"

namespace ZQV {

// Answers questions about what one GPU family can do, mostly with constants and otherwise from
// slot tables, hardware record ranges, the caller's arguments or the memory pools. The class adds
// no fields of its own to ZQVDeviceBase, so the constant answers hold from the moment the object
// exists, while the pool and depth-stencil answers depend on state kept elsewhere. Apart from
// supportsPrimitiveType(), each method is final, so a derived device can't change the answer. Code
// that asks will act on it, so a value may change only together with the code that carries out the
// feature or enforces the limit.
class ZQVQ7TFamilyCapabilities : public ZQVDeviceBase {
public:
    // Rendering features.
    bool supportsFragmentOnlyEncoders() const final { return true; }
    bool supportsMemorylessRenderTargets() const final { return true; }
    bool supportsLargeFramebufferConfigs() const final { return true; }
    bool supportsRenderMemoryBarrier() const final { return true; }
    bool supportsPartialRenderMemoryBarrier() const final { return true; }
    bool supportsVertexAmplification() const final { return true; }
    bool supportsMeshShaders() const final { return true; }
    bool supportsExplicitVisibilityGroups() const final { return true; }
    bool isFramebufferReadSupported() const final { return true; }
    bool isFixedLinePointFillDepthGradientSupported() const final { return true; }
    bool areProgrammableSamplePositionsSupported() const final { return true; }
    bool isTileSizeIndependentVaryingsSupported() const final { return false; }
    // The sense is reversed here compared with the "supports" methods: false is the good answer,
    // because it means that no substitute path is needed.
    bool requiresMeshShaderEmulation() const final { return false; }

    // Features of textures and pixel formats.
    bool supports32bpcMSAATextures() const final { return true; }
    bool supportsTexture2DMultisampleArray() const final { return true; }
    bool supportsBCTextureCompression() const final { return true; }
    bool supportsComputeCompressedTextureWrite() const final { return true; }
    bool supportsPerPlaneCompression() const final { return true; }
    bool supportsBGR10A2() const final { return true; }
    bool isFloat32FilteringSupported() const final { return true; }
    bool isMsaa32bSupported() const final { return true; }
    bool isASTCPixelFormatsSupported() const final { return true; }
    bool isRGB10A2GammaSupported() const final { return true; }
    bool isRTZRoundingSupported() const final { return true; }
    bool supportsBufferlessClientStorageTexture() const final { return false; }
    bool isMagicMipmapSupported() const final { return false; }
    bool supportsStreamingCodecSignaling() const final { return false; }

    // Sampler features.
    bool supportsBlackOrWhiteSamplerBorderColors() const final { return true; }
    bool supportsMirrorClampToEdgeSamplerMode() const final { return true; }
    bool supportsCustomBorderColor() const final { return true; }
    bool supportsSamplerAddressModeClampToHalfBorder() const final { return true; }
    bool isAnisoSampleFixSupported() const final { return true; }
    bool supportsExtendedSamplerLODBiasRange() const final { return false; }

    // Shader features.
    bool supportsShaderBarycentricCoordinates() const final { return true; }
    bool supportsQueryTextureLOD() const final { return true; }
    bool supportsShaderMinLODClamp() const final { return true; }
    bool supportsBufferBoundsChecking() const final { return true; }
    bool supportsAtomicUlongVoidMinMax() const final { return true; }
    bool supportsAtomicFloat() const final { return true; }
    bool supportsDynamicLibraries() const final { return true; }
    bool supportsTLS() const final { return true; }
    bool supportsGlobalVariableRelocation() const final { return true; }
    bool supportsGlobalVariableRelocationRender() const final { return true; }
    bool supportsMXU() const final { return false; }

    // Features of memory and submission.
    bool supportsBufferWithAddressRanges() const final { return true; }
    bool supportsHeapWithAddressRanges() const final { return true; }
    bool supportsPlacementSparse() const final { return true; }
    bool supportsDeadlineProfile() const final { return true; }
    bool supportsLateEvalEvent() const final { return true; }
    bool supportsVirtualSubstreams() const final { return true; }
    bool supportsCommandQueueBarriers() const final { return true; }

    // Ray-tracing features.
    bool buildBVHForRIA() const final { return true; }
    bool requiresRaytracingEmulation() const final { return false; }

    // Limits and versions.
    uint64_t maxVertexTextures() const final { return kTextureSlots.count; }
    uint64_t maxFragmentTextures() const final { return kTextureSlots.count; }
    uint64_t maxComputeTextures() const final { return kTextureSlots.count; }
    uint64_t maxIndirectTextures() const final { return 500'000; }
    uint64_t maxIndirectBuffers() const final { return 500'000; }
    // The limit is in bytes, and one result takes a uint64_t, so the largest index that the
    // record's field can hold is multiplied by 8. It is the offset of the last result, not the
    // size of the buffer: if the largest index were 100, the offset would be 800 and the buffer
    // would need 808 bytes.
    uint64_t maxVisibilityQueryOffset() const final { return ISPMainRecord::VisQueryIndex.max * sizeof(uint64_t); }
    uint64_t maxAccelerationStructureTraversalDepth() const final { return 1016; }
    uint64_t maxThreadgroupMemoryLength() const final { return kMaxThreadgroupMemory; }
    // Taken from the constant in the warp tables' header, so that the reported limit can't drift
    // away from the value the tables are built around.
    uint64_t maxRasterizationRateLayerCount() const final { return kMaxWarpLayers; }
    uint64_t maximumComputeSubstreams() const final { return 2; }
    uint64_t deviceLinearTextureAlignmentBytes() const final { return 16; }
    // Read-only textures get the same 16 bytes as writable ones, so a caller gains nothing by
    // telling the two apart: an offset of 32 fits both and an offset of 24 fits neither.
    uint64_t deviceLinearReadOnlyTextureAlignmentBytes() const final { return 16; }
    // Counted in ticks per second: 24 ticks make one microsecond, and one tick lasts about 41.67
    // nanoseconds.
    uint64_t queryTimestampFrequency() const final { return 24'000'000; }
    uint64_t cmdBufArgsSize() const final { return 64; }
    // The same bound is given for each axis by itself. The answer doesn't state a bound on the
    // product of the three, so a caller can't read it as permission to use the maximum on all axes
    // at once.
    NYQSize maxThreadsPerThreadgroup() const final {
        return {kMaxThreadsPerThreadgroup, kMaxThreadsPerThreadgroup, kMaxThreadsPerThreadgroup};
    }
    // getMostCompatibleArchitecture() uses this as its ceiling: with 11, a candidate of profile 11
    // or lower can be chosen and one of profile 12 is passed over. Raising the number therefore
    // also widens the choice of precompiled code.
    uint32_t featureProfile() const final { return 11; }
    uint32_t llvmVersion() const final { return 32023; }
    uint32_t latestSupportedGenericBVHVersion() const final { return 0x105; }
    uint32_t samplerReductionModeSupport() const final { return 0; }
    uint64_t halfFPConfig() const final { return 14; }
    uint64_t singleFPConfig() const final { return 84; }
    uint64_t doubleFPConfig() const final { return 0; }
    uint64_t getSupportedCommandBufferErrorOptions() const final { return 1; }
    // The map is built anew on each call and returned by value, so a caller may change its copy.
    // The keys are looked up as text, which makes their exact spelling part of the interface. The
    // first limit comes to 32,768.
    std::map<std::string, uint64_t> counterSampleBufferLimits() const final {
        return {{"maxBufferSize", 32 * KiB}, {"maxDeviceBufferNum", 32}, {"maxGlobalBufferNum", 1024}};
    }

    // Answers about a given type, count, mode or size.
    bool supportsPrimitiveType(uint64_t type) const override { return type < 7; }
    bool supportsVertexAmplificationCount(uint64_t count) const final { return count <= 8; }
    // The counts are listed one by one because a range test would let 3 through. A count of 0 or 8
    // is refused as well.
    bool supportsSampleCount(uint64_t count) const final { return count == 1 || count == 2 || count == 4; }
    bool supportsTextureWriteRoundingMode(uint64_t mode) const final { return mode <= 2; }
    // A test for equality with the one supported point means that a point added to the enumeration
    // later is refused until it is named here.
    bool supportsCounterSampling(NYQCounterSamplingPoint point) const final {
        return point == NYQCounterSamplingPoint::AtStageBoundary;
    }
    bool isDepth24Stencil8PixelFormatSupported() const final { return isDepth24Stencil8Supported(); }
    // A resource type is patched by index only if it has a pool to take indices from; a null pool
    // means None. reserveResourceIndicesForResourceType() draws the same line and ignores types
    // without a pool.
    NYQResourcePatchingType resourcePatchingTypeForResourceType(NYQResourceType type) const final {
        return memory().poolFor(type) ? NYQResourcePatchingType::ByIndex : NYQResourcePatchingType::None;
    }
    // The length comes back as it was given, not rounded up to the alignment, and the options
    // don't affect the result. Whoever places several buffers in a heap must round each start
    // offset up.
    NYQSizeAndAlign heapBufferSizeAndAlignWithLength(uint64_t length, NYQResourceOptions) const final {
        return {length, ZQVBuffer::kMinimumAlignment};
    }
    // As with buffers, only the start is aligned and the size stays unrounded. A structure of
    // 20,000 bytes at offset 0 ends at 20,000, and the next one can start at 32,768, the second
    // multiple of 16,384.
    NYQSizeAndAlign heapAccelerationStructureSizeAndAlignWithSize(uint64_t size) const final {
        return {size, 16 * KiB};
    }
};

}  // namespace ZQV
