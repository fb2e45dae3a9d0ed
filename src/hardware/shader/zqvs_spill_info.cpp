/*
 * Works out how many 4 KiB pages the GPU's spill memory needs and turns them into pool sizes.
 * Helpers convert bytes into data and translation pages for one clique or threadgroup. The stage
 * methods combine these into a minimal and a typical need per core, and configFor() scales both to
 * a set of cores. Ray-tracing needs skip configFor() and go straight into `config`.
 * allocateUSCSpillBuffer() fills a descriptor from `config`, so it sees only the needs that were
 * checked before the call.
 */
#include "hardware/shader/zqvs_spill_info.h"

#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {
namespace {

constexpr uint32_t kPageBytes = 4096;
constexpr uint32_t kLargePageBytes = 65536;
constexpr uint32_t kThreadsPerClique = 32;
constexpr uint32_t kCliquesPerCore = 96;
constexpr uint32_t kCliquesPerThreadgroup = 32;
// A core holds the address translations of at most this many threadgroups at a time. The translations for each 64 KiB
// of a threadgroup's memory take a page.
constexpr uint32_t kLargePageGroups = 8;
constexpr uint32_t kMeshGroupsPerCore = 16;
constexpr uint32_t kIntersectionCliquesPerCore = 48;
constexpr uint32_t kGuardPages = 64;
constexpr uint32_t kClusterBasePages = 1056;
// From this many extra pages on, the compute check no longer limits the number of threadgroups by
// their memory.
constexpr uint32_t kUnlimitedThreadgroupPages = 63;
constexpr uint32_t kSmallCoreVariant = 21;
constexpr uint32_t kBlockHeaderBytes = 64;

// Bytes that the hardware adds to the spill memory of each clique (32 threads) or threadgroup.
constexpr uint32_t kSpillOverheadBytes = 13184;
constexpr uint32_t kIprOverheadBytes = 2048;
constexpr uint32_t kIntersectionIprOverheadBytes = 65536;
constexpr uint32_t kThreadgroupOverheadBytes = 4096;

// The 4 KiB pages that a spill region takes: `data` for the region itself, and `translation` for its address
// translations, which take one page for each 64 KiB of the region.
struct Pages {
    uint32_t data = 0;
    uint32_t translation = 0;

    Pages operator+(const Pages& other) const { return {data + other.data, translation + other.translation}; }
    uint32_t total() const { return data + translation; }

    // The pages for `count` spill regions of this size. A core holds the address translations of at most `resident`
    // regions at a time, so further regions take no pages for translations.
    Pages times(uint32_t count, uint32_t resident) const {
        // {5, 2} for 96 regions with 14 resident gives 480 data pages and 28 translation pages.
        return {count * data, std::min(count, resident) * translation};
    }
};

// Both counts round up, and 0 bytes take no pages. 13,184 bytes take 4 data pages and 1
// translation page.
Pages pagesOf(uint32_t bytes) {
    return {(bytes + kPageBytes - 1) / kPageBytes, (bytes + kLargePageBytes - 1) / kLargePageBytes};
}

// The two regions are rounded to pages separately, so their bytes must not be added first. With no
// bytes per thread and the usual overheads, a clique still takes {4, 1} + {1, 1} = {5, 2}. Up to
// 100 spill bytes per thread fit in the same pages, since 3,200 + 13,184 is exactly 16,384.
Pages cliquePages(uint32_t spillBytes, uint32_t iprBytes, uint32_t iprOverheadBytes) {
    return pagesOf(kThreadsPerClique * spillBytes + kSpillOverheadBytes) +
           pagesOf(kThreadsPerClique * iprBytes + iprOverheadBytes);
}

// One region serves both the linked and the variant program here, so the larger of them decides.
// The intersection check sizes them separately instead.
Pages cliquePages(const SpillBytes& bytes) {
    return cliquePages(std::max(bytes.linked, bytes.variant), bytes.ipr, kIprOverheadBytes);
}

// A threadgroup without memory still takes {1, 1} for the overhead. An imageblock of 0 bytes adds
// nothing, not even its header.
Pages threadgroupPages(uint32_t memoryBytes, uint32_t imageblockBytes = 0) {
    return pagesOf(memoryBytes + kThreadgroupOverheadBytes) +
           pagesOf(imageblockBytes != 0 ? imageblockBytes + kBlockHeaderBytes : 0);
}

// Zero threads means that the size is unknown. The caller picks the substitute: 32 cliques for the
// largest threadgroup, or 1 to put the most threadgroups on a core.
uint32_t cliquesOf(uint32_t threads, uint32_t whenUnknown) {
    return threads != 0 ? divideRoundingUp(threads, kThreadsPerClique) : whenUnknown;
}

// The result is from 1 to 32, so it can serve as a divisor in geometryGroupsPerCore().
uint32_t geometryCliquesOf(const SpillThreadgroup& group) {
    return std::min(cliquesOf(group.threads, kCliquesPerThreadgroup), kCliquesPerThreadgroup);
}

int32_t asSigned(uint32_t value) {
    return static_cast<int32_t>(value);
}

uint32_t asUnsigned(int32_t value) {
    return static_cast<uint32_t>(value);
}

// Page counts are compared as signed numbers, so a difference that went below zero sorts below the
// others. For example, 0 - 1 counts as -1 here and not as 4,294,967,295.
uint32_t signedMin(uint32_t a, uint32_t b) {
    return asSigned(a) < asSigned(b) ? a : b;
}

uint32_t signedMax(uint32_t a, uint32_t b) {
    return asSigned(a) > asSigned(b) ? a : b;
}

// Rounds up to 8 pages, or 32 KiB, so 1,001 pages become 1,008. The product has 64 bits because
// pools of 4 GiB or more don't fit in 32.
uint64_t poolBytes(uint32_t pages) {
    return static_cast<uint64_t>(int64_t{asSigned(alignUp(pages, 8))}) * kPageBytes;
}

}  // namespace

bool SpillConfig::mergeFrom(const SpillConfig& other) {
    // minPoolInfo is replaced as a whole, because its shader pages and overrides were computed
    // together with its pool size. Mixing the largest of each would describe a pool that no stage
    // asked for.
    bool grew = other.minPoolInfo.poolPages > minPoolInfo.poolPages;
    if (grew) {
        minPoolInfo = other.minPoolInfo;
    }
    // `|=` evaluates its right side in any case. With `||`, the first growth would keep the later
    // fields from being raised.
    grew |= raiseTo(idealPrivateMemoryPagesNonRT, other.idealPrivateMemoryPagesNonRT);
    grew |= raiseTo(idealPrivateMemoryPagesRT, other.idealPrivateMemoryPagesRT);
    grew |= raiseTo(idealPagesRequired, other.idealPagesRequired);
    grew |= raiseTo(rtExtraPages, other.rtExtraPages);
    grew |= raiseTo(rtShaderPages, other.rtShaderPages);
    grew |= raiseTo(rtPrimaryPages, other.rtPrimaryPages);
    grew |= raiseTo(rtSecondaryPages, other.rtSecondaryPages);
    return grew;
}

// Builds two sets of cores: `full_` for fragment, compute and intersection work, and `limited_`
// for vertex, object and mesh work. The division rounds down, so 9 core pairs in 4 clusters give 4
// geometry cores per cluster and at most 16 in total. clusterCount must not be 0.
SpillInfoGen3::SpillInfoGen3(const SpillCoreFigures& cores)
    : cores_(cores), largePageCliques_(cores.coreVariant == kSmallCoreVariant ? 10 : 14) {
    const uint32_t geometryCoresPerCluster = 2 * cores.corePairCount / cores.clusterCount;
    full_ = makeCoreSet(cores.enabledCoreCount, cores.maxCoresInCluster);
    limited_ = makeCoreSet(std::min(geometryCoresPerCluster * cores.clusterCount, cores.enabledCoreCount),
                           signedMin(geometryCoresPerCluster, cores.maxCoresInCluster));
}

// The base depends on the clusters and not on `count`. With 5 cores per cluster, a ptcMax of 256
// and 2 clusters, it is (1,280 + 1,056) * 2 = 4,672 pages.
SpillInfoGen3::CoreSet SpillInfoGen3::makeCoreSet(uint32_t count, uint32_t coresPerCluster) const {
    return {count, (coresPerCluster * cores_.ptcMax + kClusterBasePages) * cores_.clusterCount};
}

ZQVUMASpillConfigMinOverridesRec SpillInfoGen3::overridesFor(uint32_t minimalPages) const {
    using Rec = ZQVUMASpillConfigMinOverridesRec;
    // With a single cluster, the record stays empty.
    if (cores_.clusterCount < 2) {
        return {};
    }
    const uint32_t maxCount = signedMin(minimalPages - 1, cores_.ptcMax);
    const uint32_t reloadCount = signedMin(maxCount, 65) - 1;
    // Keeps the minimum below the reload count, and that below the maximum. For 20 minimal pages
    // and a ptcMax of 256, the three are 17, 18 and 19. For 200 pages they are 32, 64 and 199. At
    // a maximum of 34 the reload count is 33, so the fixed 32 is still below it.
    const uint32_t minCount = asSigned(maxCount) < 34 ? reloadCount - 1 : 32;
    const uint32_t managerMax = minimalPages + reloadCount;
    // The - 1 keeps the manager's minimum below its maximum even if the cluster has many cores.
    const uint32_t managerMin = signedMin(32 * cores_.maxCoresInCluster, managerMax - 1);

    const uint32_t clusterPages = cores_.ptcMax * cores_.maxCoresInCluster;
    // The inner minimum stops the subtraction at 0. With 1,280 cluster pages and a ptcMax of 256,
    // a need of 200 pages leaves 1,216, one of 300 leaves 916, and one of 2,000 leaves 0.
    const uint32_t slack = minimalPages <= cores_.ptcMax
                               ? clusterPages - kGuardPages
                               : clusterPages - std::min(minimalPages + kGuardPages, clusterPages);
    return {Rec::CR_PTC_MIN_COUNT(asSigned(minCount)) | Rec::CR_PTC_RELOAD_COUNT(asSigned(reloadCount)) |
                Rec::CR_PTC_MAX_COUNT(asSigned(maxCount)) | Rec::CR_DUPM_MIN_COUNT(asSigned(managerMin)),
            Rec::CR_DUPM_MAX_COUNT(asSigned(managerMax)) | Rec::DUPM_PAGE_COUNT(slack * cores_.clusterCount)};
}

// For 10 cores, 508 typical pages and a ptcMax of 256, this adds 2,520 pages to the base and guard
// pages. With the preemption formula it adds 5,080, and then 256 once for the whole set.
uint32_t SpillInfoGen3::idealPagesFor(const CoreSet& set, uint32_t typicalPages) const {
    const uint32_t wanted = set.count * typicalPages;
    const uint32_t cached = set.count * cores_.ptcMax;
    uint32_t ideal = set.pageBase + kGuardPages * set.count;
    if (asSigned(wanted) > asSigned(cached)) {
        // The pages in a core's translation cache reduce what the core needs. With preemption they don't, as a
        // preempted core loses them.
        ideal += cores_.preemptFormula ? wanted : wanted - cached;
    }
    return cores_.preemptFormula ? ideal + cores_.ptcMax : ideal;
}

// The shader pages are at least ptcMax, but overridesFor() gets the minimum as it was, since it
// makes its own comparison with ptcMax. With 256 shader pages, 2 translation pages, 2 clusters, 10
// cores and a base of 4,672, the pool has 640 + 4,672 + 2,580 = 7,892 pages.
SpillConfigNonRT SpillInfoGen3::configFor(const CoreSet& set, const StageNeeds& needs) const {
    const uint32_t shaderPages = signedMax(needs.minimalPages, cores_.ptcMax);
    const uint32_t poolPages = (shaderPages + kGuardPages) * cores_.clusterCount + set.pageBase +
                               (needs.translationPages + shaderPages) * set.count;
    return {{asSigned(shaderPages), asSigned(poolPages), overridesFor(needs.minimalPages)},
            asSigned(idealPagesFor(set, needs.typicalPages)),
            asSigned(needs.typicalPages)};
}

// Threadgroup memory is allocated in units of 64 bytes. `memoryBytes` must not be 0.
uint32_t SpillInfoGen3::groupsThatFit(uint32_t memoryBytes) const {
    // Without extra pages there are 1,024 units, so two threadgroups of 32 KiB fit. The result is
    // 0 for one that needs more than the whole space, so callers must not divide by it unchecked.
    const uint32_t units = divideRoundingUp(memoryBytes, 64);
    return (cores_.extraThreadgroupPages * kPageBytes + kLargePageBytes) / 64 / units;
}

// Memory decides if there is some, and otherwise the cliques do: an unknown size counts as 32
// cliques and gives 3 threadgroups. Callers cap the result, as tiny memory sizes give hundreds.
uint32_t SpillInfoGen3::geometryGroupsPerCore(const SpillThreadgroup& group) const {
    return group.memoryBytes != 0 ? groupsThatFit(group.memoryBytes) : kCliquesPerCore / geometryCliquesOf(group);
}

// One clique is enough to make progress, so it is the minimum. The typical need is that of a core
// full of cliques.
SpillParamsVertex SpillInfoGen3::getSpillParamsForVertex(const SpillBytes& bytes) const {
    const Pages clique = cliquePages(bytes);
    const uint32_t typical = clique.times(kCliquesPerCore, largePageCliques_).total();
    return {configFor(limited_, {clique.total(), clique.translation, typical})};
}

SpillParamsFragment SpillInfoGen3::getSpillParamsForFragment(const SpillBytes& bytes, uint32_t coefficientCount) const {
    const Pages clique = cliquePages(bytes);
    SpillParamsFragment params{clique.times(kCliquesPerCore, largePageCliques_).total(), clique.total(),
                               clique.translation, 0};
    if (coefficientCount != 0) {
        constexpr uint32_t kBytesPerCoefficient = 128;
        constexpr uint32_t kLeastCoefficientBytes = 16384;
        constexpr uint32_t kSetsPerCore = 64;
        constexpr uint32_t kLargePageSets = 5;
        // A set of 10 coefficients takes 1,280 bytes. With the header that is {1, 1}, and 64 sets
        // with 5 resident add 69 typical pages. The minimum uses at least 16,384 bytes plus the
        // header, which is 6 pages.
        const uint32_t setBytes = kBytesPerCoefficient * coefficientCount;
        params.clique_plus_coeff_pages_typical +=
            pagesOf(setBytes + kBlockHeaderBytes).times(kSetsPerCore, kLargePageSets).total();
        params.coeff_pages_required_minimal =
            pagesOf(std::max(setBytes, kLeastCoefficientBytes) + kBlockHeaderBytes).total();
    }
    return params;
}

// Unlike the fragment variant, the minimum covers a threadgroup of 32 cliques and not one clique:
// {5, 2} becomes {160, 28}. The result has the fragment type, so checkSpillParamsForFragment() can
// take it.
SpillParamsFragment SpillInfoGen3::getSpillParamsForTileProgram(const SpillBytes& bytes) const {
    const Pages clique = cliquePages(bytes);
    const Pages group = clique.times(kCliquesPerThreadgroup, largePageCliques_);
    return {clique.times(kCliquesPerCore, largePageCliques_).total(), group.total(), group.translation, 0};
}

SpillParamsTile SpillInfoGen3::getSpillParamsForTileMemory(uint32_t threadgroupBytes, uint32_t imageblockBytes,
                                                           uint32_t extraBytes) const {
    const Pages tile = threadgroupPages(threadgroupBytes, imageblockBytes) + pagesOf(extraBytes);
    // Of 11 tiles, only 8 take translation pages. With 6, each of them does.
    const uint32_t tilesPerCore = cores_.preemptFormula ? 11 : 6;
    return {tile.times(tilesPerCore, kLargePageGroups).total(), tile.total(), tile.translation};
}

bool SpillInfoGen3::checkSpillParamsForVertex(const SpillParamsVertex& params) {
    return merge(params.config);
}

bool SpillInfoGen3::checkSpillParamsForFragment(const SpillParamsFragment& params, const SpillParamsTile& tile) {
    // The coefficient pages count as translation pages. configFor() thus adds them for each core
    // but doesn't let them raise the shader pages or the overrides.
    const StageNeeds needs{
        .minimalPages = params.clique_pages_required_minimal + tile.tile_pages_required_minimal,
        .translationPages = params.coeff_pages_required_minimal + params.clique_xlate_pages_required_minimal +
                            tile.tile_xlate_pages_required_minimal,
        .typicalPages = params.clique_plus_coeff_pages_typical + tile.tile_pages_typical,
    };
    return merge(configFor(full_, needs));
}

bool SpillInfoGen3::checkSpillParamsForCompute(const SpillBytes& bytes, const SpillThreadgroup& group) {
    const Pages clique = cliquePages(bytes);
    const Pages memory = threadgroupPages(group.memoryBytes, group.imageblockBytes);
    // The minimum is one whole threadgroup, and an unknown size is taken as 32 cliques here,
    // unlike below.
    const Pages minimal = clique.times(cliquesOf(group.threads, kCliquesPerThreadgroup), largePageCliques_) + memory;

    // An unknown threadgroup size is taken as the one that puts the most threadgroups on a core.
    uint32_t groupCliques = cliquesOf(group.threads, 1);
    uint32_t groups = kCliquesPerCore / groupCliques;
    uint32_t cliques = 0;
    if (cores_.preemptFormula) {
        groups = std::min(groups + 1, kCliquesPerCore);
        // A threadgroup of 1,024 threads has 32 cliques, which gives 4 threadgroups and 127
        // cliques here, but 3 and 96 without preemption.
        cliques = std::min(groupCliques, kCliquesPerThreadgroup) + kCliquesPerCore - 1;
    } else {
        if (cores_.extraThreadgroupPages < kUnlimitedThreadgroupPages && group.memoryBytes != 0) {
            groups = std::min(groups, groupsThatFit(group.memoryBytes));
        }
        // If memory lowered the number of threadgroups, one clique in each would be too few. Two
        // threadgroups of unknown size are therefore taken as 48 cliques each, which fills the
        // core again. The test for 0 protects the division.
        if (group.threads == 0 && groups != 0) {
            groupCliques = divideRoundingUp(kCliquesPerCore, groups);
        }
        cliques = std::min(groupCliques * groups, kCliquesPerCore);
    }
    const Pages typical = clique.times(cliques, largePageCliques_) + memory.times(groups, kLargePageGroups);
    return merge(configFor(full_, {minimal.total(), minimal.translation, typical.total()}));
}

bool SpillInfoGen3::checkSpillParamsForObject(const SpillBytes& bytes, const SpillThreadgroup& group) {
    const Pages clique = cliquePages(bytes);
    const Pages memory = threadgroupPages(group.memoryBytes);
    const Pages minimal = clique.times(geometryCliquesOf(group), largePageCliques_) + memory;

    // Without memory and with an unknown size, this gives 3 threadgroups and 96 cliques. The caps
    // hold both counts to what a core can have.
    const uint32_t groups = std::min(geometryGroupsPerCore(group), kCliquesPerCore);
    const uint32_t cliques = std::min(geometryCliquesOf(group) * groups, kCliquesPerCore);
    const Pages typical = clique.times(cliques, largePageCliques_) + memory.times(groups, kLargePageGroups);
    return merge(configFor(limited_, {minimal.total(), minimal.translation, typical.total()}));
}

// Unlike other stages, mesh functions can't run without memory for as many threadgroups as a core can hold.
bool SpillInfoGen3::checkSpillParamsForMesh(const SpillBytes& bytes, const SpillThreadgroup& group) {
    const uint32_t groups = std::min(geometryGroupsPerCore(group), kMeshGroupsPerCore);
    const uint32_t cliques = std::min(geometryCliquesOf(group) * groups, kCliquesPerCore);
    const Pages pages = cliquePages(bytes).times(cliques, largePageCliques_) +
                        threadgroupPages(group.memoryBytes).times(groups, kLargePageGroups);
    // The same total serves as minimal and typical need. With {5, 2} per clique, no memory and an
    // unknown size, it is {480, 28} + {3, 3}, or 514 pages.
    return merge(configFor(limited_, {pages.total(), pages.translation, pages.total()}));
}

// The function and the state load are sized apart because allocateUSCSpillBuffer() adds both for
// each core. The ideal covers the larger of 48 function cliques and one state-load clique, times
// all enabled cores.
bool SpillInfoGen3::checkSpillParamsForIntersection(const SpillBytes& bytes, uint32_t variantIprBytes) {
    const Pages function = cliquePages(bytes.linked, bytes.ipr, kIntersectionIprOverheadBytes);
    const Pages stateLoad = cliquePages(bytes.variant, variantIprBytes, kIntersectionIprOverheadBytes);
    const uint32_t typical = function.times(kIntersectionCliquesPerCore, largePageCliques_).total();

    SpillConfig needs;
    needs.rtShaderPages = asSigned(function.total());
    needs.rtExtraPages = asSigned(stateLoad.total());
    needs.idealPrivateMemoryPagesRT = asSigned(signedMax(full_.count * stateLoad.total(), full_.count * typical));
    return config.mergeFrom(needs);
}

bool SpillInfoGen3::checkSpillParamsForScs(uint32_t totalScsBytes) {
    constexpr uint32_t kPagesPerTablePage = 256;
    // totalScsSize() returns whole pages, so this division loses nothing. 137 pages take 1
    // secondary page, and 257 take 2.
    const uint32_t pages = totalScsBytes / kPageBytes;

    SpillConfig needs;
    needs.rtPrimaryPages = asSigned(pages);
    needs.rtSecondaryPages = asSigned(divideRoundingUp(pages, kPagesPerTablePage));
    return config.mergeFrom(needs);
}

void SpillInfoGen3::allocateUSCSpillBuffer(ZQVUMADescRec& descriptor, bool limit) const {
    uint32_t minimum = asUnsigned(config.minPoolInfo.poolPages);
    uint32_t ideal = asUnsigned(config.idealPrivateMemoryPagesNonRT);
    descriptor.rtPagesPerCore = 0;
    descriptor.rtPagesAllCores = 0;
    // Ray tracing counts only after checkSpillParamsForScs() has recorded a size. Intersection
    // needs alone leave both pool sizes unchanged.
    if (config.rtPrimaryPages > 0) {
        const uint32_t shaderPages = asUnsigned(config.minPoolInfo.shaderPages);
        const uint32_t rtShaderPages = asUnsigned(config.rtShaderPages);
        // The pool already has the ordinary shader pages, so only the excess is added for each
        // cluster: 300 against 256 in 2 clusters adds 88 pages, and fewer than 256 adds none.
        const uint32_t shaderGrowth = (signedMax(rtShaderPages, shaderPages) - shaderPages) * cores_.clusterCount;
        descriptor.rtPagesPerCore = rtShaderPages + asUnsigned(config.rtExtraPages);
        // With 137 primary, 1 secondary and 44 other pages per core, 10 cores take 1,820 pages.
        // `limit` selects the smaller set of cores, which must match the cores that run the work.
        descriptor.rtPagesAllCores =
            (asUnsigned(config.rtPrimaryPages) + asUnsigned(config.rtSecondaryPages) + descriptor.rtPagesPerCore) *
            (limit ? limited_ : full_).count;
        minimum += descriptor.rtPagesAllCores + shaderGrowth;
        ideal += descriptor.rtPagesAllCores + asUnsigned(config.idealPrivateMemoryPagesRT);
    }
    // Rounding comes last, after the ray-tracing pages are added, so it is applied once to each
    // sum.
    descriptor.minimumPoolBytes = poolBytes(minimum);
    descriptor.idealPoolBytes = poolBytes(ideal);
    descriptor.idealPagesRequired = config.idealPagesRequired;
    descriptor.overrides = config.minPoolInfo.overrides;
    descriptor.rtPrimaryPages = asUnsigned(config.rtPrimaryPages);
    descriptor.rtSecondaryPages = asUnsigned(config.rtSecondaryPages);
    descriptor.reserved64 = 0;
    descriptor.reserved68 = 0;
}

}  // namespace ZQV
