// Small and medium builds, which cluster primitives bottom-up. One threadgroup builds a small structure. A medium one
// is split into groups, each of which is built like a small one.
#pragma once

#include "raytracing/passes/zqvs_bottom_up_records.h"

namespace ZQV {

/// A build whose records are written and whose kernels are still to be launched.
struct BottomUpBuild {
    BottomUpBuild(BuilderDispatcher& gpu, const BuildInputs& inputs, const PLOCScratchInfo& entries);

    BVHDescriptor descriptor;
    Ref<NYQAccelerationStructure> accelerationStructure;
    GeometryRecords resourceBuffer;
    BuilderBuffer<BVHSmallBuildParams> params;
    TrianglePairingAddresses pairing;
};

/// The builds must be independent and have the same size class, since they share a launch.
void encodeBuildSmallBVHs(BuilderDispatcher& gpu, std::span<const BottomUpBuild> builds);
void encodeBuildMediumBVH(BuilderDispatcher& gpu, const BottomUpBuild& build);

}  // namespace ZQV
