// Small and medium builds, which cluster primitives bottom-up. One threadgroup builds a small structure. The
// primitives of a medium one are split into groups, each of which is built like a small structure.
#pragma once

#include "raytracing/passes/zqvs_bottom_up_records.h"

namespace ZQV {

/// A small or medium build whose kernel parameters are written, but whose kernels are not launched yet.
struct BottomUpBuild {
    BottomUpBuild(BuilderDispatcher& gpu, const BuildInputs& inputs, const PLOCScratchInfo& entries);

    BVHDescriptor descriptor;
    Ref<NYQAccelerationStructure> accelerationStructure;
    GeometryRecords resourceBuffer;
    BuilderBuffer<BVHSmallBuildParams> params;
    TrianglePairingAddresses pairing;
};

/// The builds share a kernel launch, so they must be independent, and their descriptors' sizeClass() must be equal.
void encodeBuildSmallBVHs(BuilderDispatcher& gpu, std::span<const BottomUpBuild> builds);
void encodeBuildMediumBVH(BuilderDispatcher& gpu, const BottomUpBuild& build);

}  // namespace ZQV
