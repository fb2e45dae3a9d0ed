/*
 * Remembers the compile event of each registered variant and emits the stored events whenever
 * signposts are switched on. Registering a variant just stores its event. The callback installed
 * by the constructor calls reemit(), which walks the table under the same lock that registering
 * and unregistering take.
 */
#include "device/profiling/zqvs_variant_events.h"

#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

// The size charged for an entry, whatever it really takes. With this limit, the table accepts
// entries until it holds 13108, since 13107 * 80 = 1048560 is still within 0xFFFFF.
constexpr size_t kEntryFootprint = 80;
constexpr size_t kFootprintLimit = 0xFFFFF;

#define ZQV_NEXT_FIELD " \t\t\t\t\t\t\t\t\t\t\t  "
// clang-format off
constexpr char kEventFormat[] =
    "Name=%{public,signpost.description:attribute}s" ZQV_NEXT_FIELD
    "Label=%{public,signpost.description:attribute}s" ZQV_NEXT_FIELD
    "Type=%{public,signpost.description:attribute}s" ZQV_NEXT_FIELD
    "RequestHash=%{public,signpost.description:attribute}s" ZQV_NEXT_FIELD
    "ID=%{public,signpost.description:attribute}u" ZQV_NEXT_FIELD
    "UniqueID=%{public,signpost.description:attribute}llu" ZQV_NEXT_FIELD
    "Addr=%{public,signpost.description:attribute}llu" ZQV_NEXT_FIELD
    "Size=%{public,signpost.description:attribute}llu";
// clang-format on
#undef ZQV_NEXT_FIELD

}  // namespace

VariantEventRegistry::VariantEventRegistry(bool internalBuild)
    : onEnablement_([this, internalBuild](bool enabled) {
          if (enabled) {
              reemit(internalBuild);
          }
      }) {
    zqvaSignpostInitialize();
    zqvaSignpostRegisterForEnablement(onEnablement_);
}

VariantEventRegistry::~VariantEventRegistry() {
    // Must happen before the members are destroyed, as the callback uses `this`.
    zqvaSignpostDeregisterForEnablement(onEnablement_);
}

void VariantEventRegistry::registerVariantEventInfo(const void* variant, const FunctionCompiledEventInfo& info) {
    const std::lock_guard guard(lock_);
    // Looks at the present size alone, so a full table refuses to replace an existing entry too.
    if (events_.size() * kEntryFootprint <= kFootprintLimit) {
        events_.insert_or_assign(variant, info);
        return;
    }
    // Shared by all registries, so the process prints the notice once.
    static std::atomic_flag reported;
    if (!reported.test_and_set()) {
        printNotice("ZQV: exceeded compiled variants footprint limit\n");
    }
}

void VariantEventRegistry::unregisterVariantEventInfo(const void* variant) {
    const std::lock_guard guard(lock_);
    events_.erase(variant);
}

void VariantEventRegistry::reemit(bool internalBuild) const {
    // Held while emitting, so that a variant can't unregister and free its strings while they are
    // being read.
    const std::lock_guard guard(lock_);
    for (const auto& [variant, event] : events_) {
        if (!(event.alwaysReported || internalBuild) || !signpostEnabled(kShaderTimelineLog)) {
            continue;
        }
        sys::emitSignpost(kShaderTimelineLog, "FunctionCompiled", kEventFormat, event.name, event.label, event.type,
                          event.requestHash, event.id, event.uniqueId, event.address, event.size);
    }
}

size_t VariantEventRegistry::size() const {
    const std::lock_guard guard(lock_);
    return events_.size();
}

}  // namespace ZQV
