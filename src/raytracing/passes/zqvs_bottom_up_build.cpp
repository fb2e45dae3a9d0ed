/*
 * Records the GPU work that turns prepared BottomUpBuild objects into finished structures. Both
 * entry points encode triangle pairing first, then the kernels that build the tree, then the
 * shared final passes for leaves, compaction metadata and primitive data. Several small builds go
 * through one launch fed with a list of their parameter addresses, while a medium build runs
 * cluster passes before it builds subtrees and joins them. The builder kernels take their
 * parameters through one slot, so it must hold the right record before they are launched.
 */
#include "raytracing/passes/zqvs_bottom_up_build.h"

#include "raytracing/dispatch/zqvs_utility_passes.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

constexpr uint32_t kBottomUpParamsSlot = 7;
constexpr uint32_t kSmallBuildThreadgroupSize = 512;

constexpr PlannedPass kWriteLeaves{BuilderKernel::WriteLeaves, 0};
constexpr PlannedPass kWriteCompactionMetadata{BuilderKernel::WriteCompactionMetadata, 1};
constexpr PlannedPass kSeedClusters{BuilderKernel::MediumSeed, 2};
// Listed in run order, which differs from the order of the second numbers. ClusterRebin must stay
// first, because the first iteration drops it by skipping one element.
constexpr PlannedPass kClusterIteration[] = {{BuilderKernel::ClusterRebin, 4},
                                             {BuilderKernel::ClusterSearch, 3},
                                             {BuilderKernel::ClusterMerge, 5},
                                             {BuilderKernel::ClusterCommit, 6},
                                             {BuilderKernel::ClusterEndIteration, 7}};
constexpr PlannedPass kCloseGroups[] = {{BuilderKernel::MediumCloseGroups, 10},
                                        {BuilderKernel::MediumLinkGroups, 9},
                                        {BuilderKernel::MediumPrepareSubtrees, 13}};
constexpr PlannedPass kJoinSubtrees{BuilderKernel::MediumJoinSubtrees, 11};
constexpr uint32_t kSubtreeBuildBlock = 12;

void runPass(BuilderDispatcher& gpu, const BottomUpBuild& build, PlannedPass pass) {
    gpu.runPlanned(pass, build.params->indirectArguments.address);
}

// The barrier also follows the last pass, so the launch after this call needs none of its own.
void runEachWithBarrier(BuilderDispatcher& gpu, const BottomUpBuild& build, std::span<const PlannedPass> passes) {
    for (const PlannedPass pass : passes) {
        runPass(gpu, build, pass);
        gpu.barrier();
    }
}

void encodePairing(BuilderDispatcher& gpu, const BottomUpBuild& build) {
    encodeTrianglePairingForBvh(gpu, build.descriptor, build.resourceBuffer, build.pairing);
}

// Expects the parameter slot to hold this build's record and the tree kernels to be encoded
// already. The leading barrier separates them from the leaf pass, so callers add none.
void encodeFinalPasses(BuilderDispatcher& gpu, const BottomUpBuild& build) {
    const HeldResources::Scope held = gpu.beginLaunches();
    gpu.setThreadgroupMemory(0, build.params->threadgroupMemoryLength);
    gpu.barrier();
    runPass(gpu, build, kWriteLeaves);
    if (build.params->needsCompactionMetadata) {
        gpu.barrier();
        runPass(gpu, build, kWriteCompactionMetadata);
    }
    if (build.descriptor.primitiveDataBytes != 0) {
        gpu.barrier();
        encodeCopyPPD(gpu, build.descriptor, build.resourceBuffer, build.accelerationStructure->gpuAddress());
    }
}

/// Builds all trees in one kernel launch. Pairing triangles and writing leaves takes launches for each structure.
void encodeCoalescedSmallBuilds(BuilderDispatcher& gpu, std::span<const BottomUpBuild> builds) {
    const auto count = narrow<uint32_t>(builds.size());
    const uint32_t firstPairing = gpu.nextVirtualSubstream();
    const auto list = gpu.newArray<GpuAddress>(count, KernelAccess::ReadWrite);
    for (uint32_t i = 0; i < count; ++i) {
        list[i] = builds[i].params.address;
        if (i != 0) {
            gpu.nextVirtualSubstream();
        }
        encodePairing(gpu, builds[i]);
    }

    const uint32_t shared = gpu.nextVirtualSubstream();
    // If the pairings of three builds got numbers 5, 6 and 7, `shared` is 8 and the loop waits for
    // 5 to 7. This relies on the numbers rising by one.
    for (uint32_t pairing = firstPairing; pairing < shared; ++pairing) {
        gpu.waitForVirtualSubstream(pairing);
    }
    gpu.bindValue(kBottomUpParamsSlot, GpuArray32(list.address, count));
    // Launches one threadgroup per list entry. The kernel is chosen from the first build alone,
    // which is why the size classes have to match.
    gpu.runThreadgroups(kernelForm(BuilderKernel::BuildManySmall, builds.front().descriptor.sizeClass()), count,
                        kSmallBuildThreadgroupSize);

    for (const BottomUpBuild& build : builds) {
        gpu.nextVirtualSubstream();
        gpu.waitForVirtualSubstream(shared);
        // The slot still holds the list from the shared launch, so the build's own record replaces
        // it here. The final passes wait for that launch but not for those of the other builds.
        gpu.bind(kBottomUpParamsSlot, build.params);
        encodeFinalPasses(gpu, build);
    }
}

BuilderKernel subtreeKernelOf(const BottomUpBuild& build) {
    return kernelForm(BuilderKernel::BuildSmall, build.descriptor.sizeClass());
}

}  // namespace

void encodeBuildSmallBVHs(BuilderDispatcher& gpu, std::span<const BottomUpBuild> builds) {
    if (builds.size() > 1) {
        return encodeCoalescedSmallBuilds(gpu, builds);
    }
    // The span must hold at least one build, since `front()` is undefined on an empty one.
    const BottomUpBuild& build = builds.front();
    encodePairing(gpu, build);
    gpu.bind(kBottomUpParamsSlot, build.params);
    gpu.runThreadgroups(subtreeKernelOf(build), 1, kSmallBuildThreadgroupSize);
    encodeFinalPasses(gpu, build);
}

void encodeBuildMediumBVH(BuilderDispatcher& gpu, const BottomUpBuild& build) {
    const uint32_t primitives = build.descriptor.primitiveCount;
    encodePairing(gpu, build);
    gpu.bind(kBottomUpParamsSlot, build.params);

    // 5000 primitives give 5 threadgroups, and 1000 give the minimum of 4.
    gpu.runThreadgroups(BuilderKernel::MediumBegin, std::max(divideRoundingUp(primitives, 1024), 4u), kSimdWidth);
    gpu.barrier();
    // Rounds up to whole threadgroups: 5000 primitives become 5120 threads, so the last 120 have
    // no primitive of their own.
    gpu.runThreads(BuilderKernel::MediumBound, alignUp(primitives, 256), 256);
    gpu.barrier();
    gpu.runThreads(BuilderKernel::MediumBin, alignUp(primitives, 1024), 1024);
    gpu.barrier();
    runEachWithBarrier(gpu, build, std::array{kSeedClusters});

    // The first iteration skips ClusterRebin, since MediumSeed has already binned the clusters.
    for (uint32_t iteration = 0; iteration < build.params->plocIterationCount; ++iteration) {
        // An iteration count of 2 encodes 4 passes and then 5.
        runEachWithBarrier(gpu, build, std::span(kClusterIteration).subspan(iteration == 0 ? 1 : 0));
    }

    runEachWithBarrier(gpu, build, kCloseGroups);
    // The subtrees use the same kernel as a lone small build, but launched through the indirect
    // arguments instead of as one fixed threadgroup.
    runEachWithBarrier(gpu, build, std::array{PlannedPass{subtreeKernelOf(build), kSubtreeBuildBlock}});
    // Needs no barrier after it, because encodeFinalPasses opens with one.
    runPass(gpu, build, kJoinSubtrees);
    encodeFinalPasses(gpu, build);
}

}  // namespace ZQV
