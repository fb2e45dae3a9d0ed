// Sizing of the shader cores' spill pool: the memory for register spills, thread-local storage, interface registers
// (IPR) and threadgroup memory that the kernel provides per command. Needs are counted in 4 KiB pages; all arithmetic
// wraps at 32 bits, as the kernel's does.
#pragma once

#include "support/zqvs_bits.h"

#include <algorithm>

namespace ZQV {

/// What the sizing needs to know of the device.
struct SpillCoreFigures {
    uint32_t enabledCoreCount = 0;
    uint32_t maxCoresInCluster = 0;
    uint32_t clusterCount = 1;  ///< never 0
    uint32_t corePairCount = 0;
    uint32_t coreVariant = 0;
    uint32_t extraThreadgroupPages = 4;  ///< "gpu_usc_max_tgmem", 0 to 63: threadgroup memory of a core beyond 64 KiB
    uint32_t ptcMax = 96;                ///< "ptc_max_count": pages that a core's translation cache holds
    bool preemptFormula = false;         ///< "enable_uma_with_preempt_formula"
};

/// Minimum and maximum counts for the page translation cache (PTC) and the page manager (DUPM).
struct ZQVUMASpillConfigMinOverridesRec {
    static constexpr BitField<0, 16> CR_PTC_MIN_COUNT{};
    static constexpr BitField<16, 16> CR_PTC_RELOAD_COUNT{};
    static constexpr BitField<32, 16> CR_PTC_MAX_COUNT{};
    static constexpr BitField<48, 16> CR_DUPM_MIN_COUNT{};
    uint64_t low = 0;

    static constexpr BitField<0, 22> CR_DUPM_MAX_COUNT{};
    static constexpr BitField<22, 22> DUPM_PAGE_COUNT{};
    static constexpr BitField<44, 9> CR_MAX_TGP_USAGE{};  ///< the driver leaves it 0
    uint64_t high = 0;

    bool operator==(const ZQVUMASpillConfigMinOverridesRec&) const = default;
};

/// The spill-memory descriptor inside a command record.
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

/// The least pool that lets a program run. Of two, the one with more `poolPages` serves both.
struct MinPoolInfo {
    int32_t shaderPages = 0;
    int32_t poolPages = 0;
    ZQVUMASpillConfigMinOverridesRec overrides;

    bool operator==(const MinPoolInfo&) const = default;
};

struct SpillConfigNonRT {
    MinPoolInfo minPoolInfo;
    int32_t idealPrivateMemoryPagesNonRT = 0;
    int32_t idealPagesRequired = 0;  ///< what one core needs to run at full occupancy

    bool operator==(const SpillConfigNonRT&) const = default;
};

/// The largest needs seen so far. It only grows.
struct SpillConfig : SpillConfigNonRT {
    int32_t idealPrivateMemoryPagesRT = 0;
    int32_t rtExtraPages = 0;
    int32_t rtShaderPages = 0;
    int32_t rtPrimaryPages = 0;  ///< a positive value switches the ray-tracing terms of the descriptor on
    int32_t rtSecondaryPages = 0;

    /// Returns whether anything grew.
    bool mergeFrom(const SpillConfig& other);

    bool operator==(const SpillConfig&) const = default;
};

/// A program's needs in bytes per thread.
struct SpillBytes {
    uint32_t linked = 0;   ///< thread-local storage and spills of the linked pipeline
    uint32_t variant = 0;  ///< spills of the variant's own state-load code
    uint32_t ipr = 0;
};

/// A program's needs per threadgroup.
struct SpillThreadgroup {
    uint32_t memoryBytes = 0;
    uint32_t imageblockBytes = 0;  ///< compute only
    uint32_t threads = 0;          ///< 0 when not known yet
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

/// What the tile memory of a pass needs.
struct SpillParamsTile {
    uint32_t tile_pages_typical = 0;
    uint32_t tile_pages_required_minimal = 0;
    uint32_t tile_xlate_pages_required_minimal = 0;

    bool operator==(const SpillParamsTile&) const = default;
};

/// The spill needs of one command, or of whatever else collects them. Every check merges a program's needs into
/// `config` and returns whether it grew, in which case the owner writes its descriptor again.
class SpillInfoGen3 {
public:
    using SpillConfig = ZQV::SpillConfig;

    explicit SpillInfoGen3(const SpillCoreFigures& cores);

    SpillParamsVertex getSpillParamsForVertex(const SpillBytes& bytes) const;
    SpillParamsFragment getSpillParamsForFragment(const SpillBytes& bytes, uint32_t coefficientCount = 0) const;
    /// For tile functions and the software end of tile, of which a whole threadgroup must fit at once.
    SpillParamsFragment getSpillParamsForTileProgram(const SpillBytes& bytes) const;
    SpillParamsTile getSpillParamsForTileMemory(uint32_t threadgroupBytes, uint32_t imageblockBytes,
                                                uint32_t extraBytes) const;

    bool checkSpillParamsForVertex(const SpillParamsVertex& params);
    bool checkSpillParamsForFragment(const SpillParamsFragment& params, const SpillParamsTile& tile);
    bool checkSpillParamsForCompute(const SpillBytes& bytes, const SpillThreadgroup& group);
    bool checkSpillParamsForObject(const SpillBytes& bytes, const SpillThreadgroup& group);
    bool checkSpillParamsForMesh(const SpillBytes& bytes, const SpillThreadgroup& group);
    /// `bytes.linked` and `bytes.ipr` are the linked function's; `variantIprBytes` goes with `bytes.variant`.
    bool checkSpillParamsForIntersection(const SpillBytes& bytes, uint32_t variantIprBytes);
    /// Makes room for a ray-tracing region of `RayPayloadSizeAlignImpl::totalScsSize` bytes on every core.
    bool checkSpillParamsForScs(uint32_t totalScsBytes);

    /// `limit` counts only the cores that geometry work runs on.
    void allocateUSCSpillBuffer(ZQVUMADescRec& descriptor, bool limit) const;

    SpillConfig config;

private:
    /// The cores that a stage runs on: all of them, or those that take geometry work.
    struct CoreSet {
        uint32_t count;
        uint32_t pageBase;
    };

    struct StageNeeds {
        uint32_t minimalPages;      ///< of one core, for the least work that must fit at once
        uint32_t translationPages;  ///< the part of them that holds 64 KiB translations
        uint32_t typicalPages;      ///< of one core at full occupancy
    };

    CoreSet makeCoreSet(uint32_t count, uint32_t coresPerCluster) const;
    ZQVUMASpillConfigMinOverridesRec overridesFor(uint32_t minimalPages) const;
    uint32_t idealPagesFor(const CoreSet& set, uint32_t typicalPages) const;
    SpillConfigNonRT configFor(const CoreSet& set, const StageNeeds& needs) const;
    uint32_t groupsThatFit(uint32_t memoryBytes) const;
    uint32_t geometryGroupsPerCore(const SpillThreadgroup& group) const;
    bool merge(const SpillConfigNonRT& needs) { return config.mergeFrom({needs}); }

    SpillCoreFigures cores_;
    uint32_t largePageCliques_;  ///< cliques of a core whose 64 KiB translations are resident at once
    CoreSet full_;
    CoreSet limited_;
};

}  // namespace ZQV
