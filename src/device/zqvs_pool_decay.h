// Frees a device's cached memory: gradually while the device is idle, and immediately under memory pressure. Also frees
// the programs that stand in while others compile, a second after their last use. All of it runs on one serial queue.
#pragma once

#include "platform/system/event_source.h"
#include "platform/system/per_thread.h"
#include "support/zqvs_base.h"

#include <nyxel/ref.h>

#include <optional>

namespace ZQV {

/// The general-purpose variants of one program family, which stand in while specialised ones compile.
class UberVariants {
public:
    /// Call this before the first use. `purge` must do nothing if liveUses() is no longer 0.
    void setPurge(std::function<void()> purge) { purge_ = std::move(purge); }
    /// Call this before looking a variant up, so that no purge frees it. Destroying an UberVariantUse ends the use.
    void addUse() { ++liveUses_; }
    /// The end of the last use starts the delay after which the variants are purged.
    void removeUse();
    int64_t liveUses() const { return liveUses_; }

private:
    friend class PoolDecay;
    void purgeIfUnused();

    std::atomic<int64_t> liveUses_ = 0;
    std::function<void()> purge_;
    std::optional<sys::Timer> timer_;
};

/// The destructor ends a use that addUse() has begun. Submissions hold the object until the GPU is done.
class UberVariantUse final : public NYQObject {
public:
    explicit UberVariantUse(UberVariants& variants) : variants_(variants) {}
    ~UberVariantUse() override { variants_.removeUse(); }

private:
    UberVariants& variants_;
};

class PoolDecay {
public:
    /// `purge` must free the given fraction of the device's cached memory.
    explicit PoolDecay(std::function<void(float)> purge) : purge_(std::move(purge)) {}
    ~PoolDecay() { stop(); }

    void start();
    /// Once this has returned, no timer and no memory-pressure event frees memory any more.
    void stop();

    void alertCommandBufferActivityStart();
    void alertCommandBufferActivityComplete();
    int64_t activityCount();

    UberVariants backgroundObjectVariants;
    UberVariants endOfTileVariants;

private:
    void tick();
    uint64_t lastActivityMicroseconds();
    void answer(sys::MemoryPressure level);

    const std::function<void(float)> purge_;

    /// How many command buffers one thread has reported as begun, and how many as ended.
    struct Activity {
        std::atomic<int64_t> begun{0};
        std::atomic<int64_t> ended{0};
        std::atomic<uint64_t> lastEndMicroseconds{0};
    };

    sys::PerThread<Activity> activities_;
    uint64_t startMicroseconds_ = 0;
    std::atomic<bool> fullyPurged_ = false;

    std::optional<sys::Timer> timer_;
    std::optional<sys::MemoryPressureSource> pressure_;
};

}  // namespace ZQV
