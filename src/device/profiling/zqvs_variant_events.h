// The compile events of a device's live program variants, kept for tools that start to listen later.
#pragma once

#include "platform/system/lock.h"
#include "support/zqva_trace_event.h"

#include <unordered_map>

namespace ZQV {

/// The strings belong to the variant, which must unregister before it frees them.
struct FunctionCompiledEventInfo {
    const char* name;
    const char* label;
    const char* type;
    const char* requestHash;
    uint32_t id;
    uint64_t uniqueId;
    GpuAddress address;
    uint64_t size;
    /// If false, the variant is only reported in internal builds.
    bool alwaysReported;
};

class VariantEventRegistry {
public:
    /// From now on, emits the events of all registered variants again whenever signposts are switched on.
    explicit VariantEventRegistry(bool internalBuild);
    ~VariantEventRegistry();

    /// Adds or replaces the variant's entry. Does nothing once the entries take 1 MiB.
    void registerVariantEventInfo(const void* variant, const FunctionCompiledEventInfo& info);
    void unregisterVariantEventInfo(const void* variant);
    size_t size() const;

private:
    void reemit(bool internalBuild) const;

    mutable sys::UnfairLock lock_;
    std::unordered_map<const void*, FunctionCompiledEventInfo> events_;
    const SignpostEnablementCallback onEnablement_;
};

}  // namespace ZQV
