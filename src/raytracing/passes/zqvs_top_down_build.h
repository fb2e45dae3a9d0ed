// Top-down builds, which split the primitives by surface area, level by level. A wide build makes a binary tree, and
// then regroups its nodes into wide ones. A narrow build, for motion and curves, makes the final tree at once, and then
// encodes it.
#pragma once

#include "raytracing/passes/zqvs_top_down_records.h"

namespace ZQV {

/// A top-down build whose kernel parameters are written, but whose kernels are not launched yet.
struct TopDownBuild {
    TopDownBuild(BuilderDispatcher& gpu, const BuildInputs& inputs, const TopDownScratchInfo& entries);

    BVHDescriptor descriptor;
    Ref<NYQAccelerationStructure> accelerationStructure;
    TopDownCounts counts;
    TrianglePairingAddresses pairing;
    GeometryRecords resourceBuffer;
    BuilderBuffer<GBVHBindings> bindings;
    BuilderBuffer<TopDownInstanceRecord> instanceParams;
    GpuAddress uninitializedScratch;  ///< 0 once initializeScratch() has been encoded.

    BuilderBuffer<WideBuildParams> wideParams;
    BuilderBuffer<EncodeParams> headerTemplate;
    std::array<GpuAddress, 2> prefixSumScratch{};
};

/// Call this after all earlier work in the same scratch memory. Has an effect only once for each build.
void initializeScratch(BuilderDispatcher& gpu, TopDownBuild& build);
void encodeTopDownBuild(BuilderDispatcher& gpu, TopDownBuild& build);

/// The final part of encodeTopDownBuild() for builds without motion and curves.
void encodeBuildSAHAwareBVH8(BuilderDispatcher& gpu, const TopDownBuild& build, uint32_t levelCount);
/// The final part of encodeTopDownBuild() for builds with motion or curves.
void encodeEncodeRiaBvh(BuilderDispatcher& gpu, const TopDownBuild& build);

/// Selects the form of a kernel for moving instances: 1 if instances refer to structures by resource identifier, plus 2
/// if their transforms are given as components.
uint32_t motionInstanceFormOf(const BVHDescriptor& bvh);

}  // namespace ZQV
