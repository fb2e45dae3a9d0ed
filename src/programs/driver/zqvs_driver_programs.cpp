#include "programs/driver/zqvs_driver_programs.h"

#include "device/zqvs_device.h"
#include "device/zqvs_process_settings.h"
#include "platform/travik/trace.h"
#include "programs/driver/zqvs_driver_program_cache.h"
#include "programs/variants/zqvs_compute_variant.h"
#include "programs/variants/zqvs_driver_variants.h"

namespace ZQV {
namespace {

struct ProgramCaches {
    static constexpr auto kSlot = DeviceSlot::ProgramCaches;

    explicit ProgramCaches(Device& owner) : device(owner) {}

    Device& device;
    DriverProgramCache<BackgroundObjectProgramKey, BackgroundObjectProgramVariant> backgroundObject{
        device, {toUnderlying(DriverProgramTrace::BackgroundObjectCompile)}};
    DriverProgramCache<EndOfTileProgramKey, EndOfTileProgramVariant> endOfTile{
        device, {toUnderlying(DriverProgramTrace::EndOfTileCompile)}};
    DriverProgramCache<EndOfTileProgramKey, SWEndOfTileProgramVariant> softwareEndOfTile{
        device, {toUnderlying(DriverProgramTrace::EndOfTileCompile)}};
    DriverProgramCache<BlitFragmentProgramKey, BlitFragmentProgramVariant> blitFragment{device};
    DriverProgramCache<BlitVertexProgramKey, BlitVertexProgramVariant> blitVertex{device};
    DriverProgramCache<BlitComputeProgramKey, BlitComputeProgramVariant> blitCompute{device};
    DriverProgramCache<BlitSparseProgramKey, BlitComputeProgramVariant> blitSparse{device};
    DriverProgramCache<BlitFastClearProgramKey, BlitComputeProgramVariant> blitFastClear{device};
    DriverProgramCache<BlitVertexFastClearProgramKey, BlitVertexFastClearProgramVariant> blitVertexFastClear{device};
    DriverProgramCache<TileDispatchVertexProgramKey, TileDispatchVertexProgramVariant> tileDispatchVertex{
        device, {.report = FailureReport::MessageOnly}};
    DriverProgramCache<ComputeControlFlowPredicateProgramKey, ComputeProgramVariant> controlFlowPredicate{device};
};

ProgramCaches& cachesOf(Device& device) {
    return device.slots.get<ProgramCaches>();
}

template <class Key, class Variant>
void purgeUberVariantsOf(DriverProgramCache<Key, Variant>& cache, UberVariants& family) {
    family.setPurge(
        [&cache, &family] { cache.prune(Key::enumerateUberKeys(), [&] { return family.liveUses() != 0; }); });
}

/// Returns the variant for partial renders. If `key` needs no second variant, this is `main`, which may be null.
/// Otherwise, it is `main->secondVariant` or, if there is none, the result of `find`.
const EndOfTileProgramVariant* secondVariantOf(const EndOfTileProgramVariant* main, const EndOfTileProgramKey& key,
                                               sys::FunctionRef<const EndOfTileProgramVariant*()> find) {
    if (!key.needsSecondVariant()) {
        return main;
    }
    if (const EndOfTileProgramVariant* linked = main ? main->secondVariant.load(std::memory_order_acquire) : nullptr) {
        return linked;
    }
    const EndOfTileProgramVariant* second = find();
    // Uber programs are deleted together, and before all others. So `main` must not point to an uber program unless
    // `main` is one itself.
    if (main && second && main->is_uber == second->is_uber) {
        main->secondVariant.store(second, std::memory_order_release);
    }
    return second;
}

}  // namespace

void setupDriverProgramCaches(Device& device) {
    ProgramCaches& caches = device.slots.emplace<ProgramCaches>(device);
    purgeUberVariantsOf(caches.backgroundObject, device.decay.backgroundObjectVariants);
    purgeUberVariantsOf(caches.endOfTile, device.decay.endOfTileVariants);
}

void DriverProgramLookupTrace::emit(uint32_t codeOffset) const {
    if (TravikTraceEnabled()) {
        TravikDeviceTraceEvent(&device_.deviceRef, kTravikTraceClassDriver, toUnderlying(code_) + codeOffset,
                               device_.traceObjectID, tag_);
    }
}

const BackgroundObjectProgramVariant& findOrCreateDriverProgramVariant(Device& device,
                                                                       const BackgroundObjectProgramKey& key,
                                                                       BinaryArchives archives) {
    return cachesOf(device).backgroundObject.findOrCreate(key, archives);
}

const BackgroundObjectProgramVariant* tryFindOrCreateDriverProgramVariant(Device& device,
                                                                          const BackgroundObjectProgramKey& key,
                                                                          BinaryArchives archives) {
    return cachesOf(device).backgroundObject.tryFindOrCreate(key, archives);
}

const EndOfTileProgramVariant& findOrCreateDriverProgramVariant(Device& device, const EndOfTileProgramKey& key,
                                                                BinaryArchives archives) {
    return cachesOf(device).endOfTile.findOrCreate(key, archives);
}

EndOfTileVariants populateEndOfTileProgramVariants(Device& device, const EndOfTileProgramKey& key,
                                                   BinaryArchives archives, uint64_t tag) {
    const DriverProgramLookupTrace trace(device, DriverProgramTrace::EndOfTileLookup, tag);
    auto& cache = cachesOf(device).endOfTile;
    const bool canStandIn = !areDriverUberShadersDisabled() && key.allowsUber() && !key.isUber();

    EndOfTileVariants found{};
    if (canStandIn) {
        found.main = cache.tryFindOrCreate(key, archives);
        found.second =
            secondVariantOf(found.main, key, [&] { return cache.tryFindOrCreate(key.secondKey(), archives); });
        if (found.main && found.second) {
            return found;
        }
    }

    const EndOfTileProgramKey chosen = canStandIn ? key.uberKey() : key;
    found.usesUber = chosen.isUber();
    if (found.usesUber) {
        device.decay.endOfTileVariants.addUse();
    }
    if (!found.main) {
        found.main = &cache.findOrCreate(chosen, archives);
    }
    if (!found.second) {
        found.second = secondVariantOf(
            found.main, key, [&] { return &cache.findOrCreate(canStandIn ? chosen : key.secondKey(), archives); });
    }
    return found;
}

const SWEndOfTileProgramVariant& findOrCreateSWEndOfTileProgramVariant(Device& device, const EndOfTileProgramKey& key,
                                                                       BinaryArchives archives) {
    return cachesOf(device).softwareEndOfTile.findOrCreate(key, archives);
}

const BlitFragmentProgramVariant& findOrCreateBlitProgramVariant(Device& device, const BlitFragmentProgramKey& key) {
    return cachesOf(device).blitFragment.findOrCreate(key);
}

const BlitVertexProgramVariant& findOrCreateBlitProgramVariant(Device& device, const BlitVertexProgramKey& key) {
    return cachesOf(device).blitVertex.findOrCreate(key);
}

const BlitComputeProgramVariant& findOrCreateBlitProgramVariant(Device& device, const BlitComputeProgramKey& key) {
    return cachesOf(device).blitCompute.findOrCreate(key);
}

const BlitComputeProgramVariant& findOrCreateBlitProgramVariant(Device& device, const BlitSparseProgramKey& key) {
    return cachesOf(device).blitSparse.findOrCreate(key);
}

const BlitComputeProgramVariant& findOrCreateBlitProgramVariant(Device& device, const BlitFastClearProgramKey& key) {
    return cachesOf(device).blitFastClear.findOrCreate(key);
}

const BlitVertexFastClearProgramVariant& findOrCreateBlitProgramVariant(Device& device,
                                                                        const BlitVertexFastClearProgramKey& key) {
    return cachesOf(device).blitVertexFastClear.findOrCreate(key);
}

const TileDispatchVertexProgramVariant& findOrCreateTileDispatchVertexProgram(Device& device,
                                                                              const TileDispatchVertexProgramKey& key) {
    return cachesOf(device).tileDispatchVertex.findOrCreate(key);
}

const ComputeProgramVariant& findOrCreateComputeControlFlowPredicateProgram(
    Device& device, const ComputeControlFlowPredicateProgramKey& key) {
    return cachesOf(device).controlFlowPredicate.findOrCreate(key);
}

}  // namespace ZQV
