// Computes a command's spill pool in 4 KiB pages: memory for register spills, thread-local storage, interface registers
// (IPR) and threadgroup memory. Arithmetic wraps at 32 bits, as in the kernel-mode driver.
#pragma once

#include "support/zqvs_bits.h"

#include <algorithm>

namespace ZQV {

/// The hardware figures and settings on which the size of the spill pool depends.
struct SpillCoreFigures {
    uint32_t enabledCoreCount = 0;
    uint32_t maxCoresInCluster = 0;
    uint32_t clusterCount = 1;  ///< Never 0.
    uint32_t corePairCount = 0;
    uint32_t coreVariant = 0;
    uint32_t extraThreadgroupPages = 4;  ///< A core's threadgroup memory beyond 64 KiB. Setting "gpu_usc_max_tgmem".
    uint32_t ptcMax = 96;                ///< The pages in a core's translation cache. Setting "ptc_max_count".
    bool preemptFormula = false;         ///< Leaves room for preemption. Setting "enable_uma_with_preempt_formula".
};

/// How many spill pages the page translation cache (PTC) and the page manager (DUPM) may hold.
struct ZQVUMASpillConfigMinOverridesRec {
    static constexpr BitField<0, 16> CR_PTC_MIN_COUNT{};
    static constexpr BitField<16, 16> CR_PTC_RELOAD_COUNT{};
    static constexpr BitField<32, 16> CR_PTC_MAX_COUNT{};
    static constexpr BitField<48, 16> CR_DUPM_MIN_COUNT{};
    uint64_t low = 0;

    static constexpr BitField<0, 22> CR_DUPM_MAX_COUNT{};
    static constexpr BitField<22, 22> DUPM_PAGE_COUNT{};
    static constexpr BitField<44, 9> CR_MAX_TGP_USAGE{};  ///< Always 0.
    uint64_t high = 0;

    bool operator==(const ZQVUMASpillConfigMinOverridesRec&) const = default;
};

/// The description of spill memory in a command record.
struct ZQVUMADescRec {
    uint64_t minimumPoolBytes;
    uint64_t idealPoolBytes;
    int64_t idealPagesRequired;
    ZQVUMASpillConfigMinOverridesRec overrides;
    uint64_t reserved40;
    uint32_t rtPrimaryPages;
    uint32_t rtSecondaryPages;
    uint32_t rtPagesPerCore;
    uint32_t rtPagesAllCores;
    uint32_t reserved64;
    uint16_t reserved68;
};
static_assert(offsetof(ZQVUMADescRec, overrides) == 24 && offsetof(ZQVUMADescRec, rtPrimaryPages) == 48);
static_assert(offsetof(ZQVUMADescRec, reserved68) == 68 && sizeof(ZQVUMADescRec) == 72);

/// The smallest spill pool with which a program can run. A command has the MinPoolInfo of its program with the most
/// `poolPages`.
struct MinPoolInfo {
    int32_t shaderPages = 0;
    int32_t poolPages = 0;
    ZQVUMASpillConfigMinOverridesRec overrides;

    bool operator==(const MinPoolInfo&) const = default;
};

struct SpillConfigNonRT {
    MinPoolInfo minPoolInfo;
    int32_t idealPrivateMemoryPagesNonRT = 0;
    int32_t idealPagesRequired = 0;  ///< The spill pages that one core needs to run at full occupancy.

    bool operator==(const SpillConfigNonRT&) const = default;
};

/// The largest spill needs among a command's programs so far.
struct SpillConfig : SpillConfigNonRT {
    int32_t idealPrivateMemoryPagesRT = 0;
    int32_t rtExtraPages = 0;
    int32_t rtShaderPages = 0;
    int32_t rtPrimaryPages = 0;  ///< The pages of each core's shader constant space. 0 if the command traces no rays.
    int32_t rtSecondaryPages = 0;

    /// Returns whether any value has grown.
    bool mergeFrom(const SpillConfig& other);

    bool operator==(const SpillConfig&) const = default;
};

/// The spill memory that a program needs, in bytes per thread.
struct SpillBytes {
    uint32_t linked = 0;   ///< Thread-local storage and spills of the linked pipeline.
    uint32_t variant = 0;  ///< Spills of the code that computes the program's constants before it runs.
    uint32_t ipr = 0;
};

struct SpillThreadgroup {
    uint32_t memoryBytes = 0;
    uint32_t imageblockBytes = 0;  ///< 0 for object and mesh functions.
    uint32_t threads = 0;          ///< 0 if not yet known.
};

struct SpillParamsVertex {
    SpillConfigNonRT config;

    bool operator==(const SpillParamsVertex&) const = default;
};

struct SpillParamsFragment {
    uint32_t clique_plus_coeff_pages_typical = 0;
    uint32_t clique_pages_required_minimal = 0;
    uint32_t clique_xlate_pages_required_minimal = 0;
    uint32_t coeff_pages_required_minimal = 0;

    void mergeFrom(const SpillParamsFragment& other) {
        for (const auto pages : {&SpillParamsFragment::clique_plus_coeff_pages_typical,
                                 &SpillParamsFragment::clique_pages_required_minimal,
                                 &SpillParamsFragment::clique_xlate_pages_required_minimal,
                                 &SpillParamsFragment::coeff_pages_required_minimal}) {
            this->*pages = std::max(this->*pages, other.*pages);
        }
    }
    bool operator==(const SpillParamsFragment&) const = default;
};

/// The spill pages that the tile memory of a render pass needs.
struct SpillParamsTile {
    uint32_t tile_pages_typical = 0;
    uint32_t tile_pages_required_minimal = 0;
    uint32_t tile_xlate_pages_required_minimal = 0;

    bool operator==(const SpillParamsTile&) const = default;
};

/// Collects a command's spill needs. Each check...() merges a program's needs into `config`, and returns whether
/// `config` has grown. If so, the command's ZQVUMADescRec must be written again.
class SpillInfoGen3 {
public:
    using SpillConfig = ZQV::SpillConfig;

    explicit SpillInfoGen3(const SpillCoreFigures& cores);

    SpillParamsVertex getSpillParamsForVertex(const SpillBytes& bytes) const;
    SpillParamsFragment getSpillParamsForFragment(const SpillBytes& bytes, uint32_t coefficientCount = 0) const;
    /// A program that is dispatched on a tile needs spill memory for a whole threadgroup.
    SpillParamsFragment getSpillParamsForTileProgram(const SpillBytes& bytes) const;
    SpillParamsTile getSpillParamsForTileMemory(uint32_t threadgroupBytes, uint32_t imageblockBytes,
                                                uint32_t extraBytes) const;

    bool checkSpillParamsForVertex(const SpillParamsVertex& params);
    bool checkSpillParamsForFragment(const SpillParamsFragment& params, const SpillParamsTile& tile);
    bool checkSpillParamsForCompute(const SpillBytes& bytes, const SpillThreadgroup& group);
    bool checkSpillParamsForObject(const SpillBytes& bytes, const SpillThreadgroup& group);
    bool checkSpillParamsForMesh(const SpillBytes& bytes, const SpillThreadgroup& group);
    /// `variantIprBytes` is for the code that computes the function's constants, and `bytes.ipr` for the function.
    bool checkSpillParamsForIntersection(const SpillBytes& bytes, uint32_t variantIprBytes);
    /// Makes room for each core's shader constant space (SCS), which holds the state of its rays.
    bool checkSpillParamsForScs(uint32_t totalScsBytes);

    /// Writes `config` to `descriptor`. With `limit`, only cores that can run geometry work get pages for ray tracing.
    void allocateUSCSpillBuffer(ZQVUMADescRec& descriptor, bool limit) const;

    SpillConfig config;

private:
    /// The cores that can run a stage: all, or only those for geometry work.
    struct CoreSet {
        uint32_t count;
        uint32_t pageBase;
    };

    struct StageNeeds {
        uint32_t minimalPages;      ///< What one core needs to run the stage at all.
        uint32_t translationPages;  ///< The part of `minimalPages` that holds address translations.
        uint32_t typicalPages;      ///< What one core needs at full occupancy.
    };

    CoreSet makeCoreSet(uint32_t count, uint32_t coresPerCluster) const;
    ZQVUMASpillConfigMinOverridesRec overridesFor(uint32_t minimalPages) const;
    uint32_t idealPagesFor(const CoreSet& set, uint32_t typicalPages) const;
    SpillConfigNonRT configFor(const CoreSet& set, const StageNeeds& needs) const;
    uint32_t groupsThatFit(uint32_t memoryBytes) const;
    uint32_t geometryGroupsPerCore(const SpillThreadgroup& group) const;
    bool merge(const SpillConfigNonRT& needs) { return config.mergeFrom({needs}); }

    SpillCoreFigures cores_;
    /// A core holds the address translations of at most this many cliques (32 threads) at a time. The translations for
    /// each 64 KiB of a clique's spill memory take a page.
    uint32_t largePageCliques_;
    CoreSet full_;
    CoreSet limited_;
};

}  // namespace ZQV
