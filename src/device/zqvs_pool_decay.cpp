/*
 * Purges a growing share of the cache on a repeating timer while no command buffer is in progress.
 * Threads count begun and ended command buffers in atomics of their own, which tick() sums without
 * a lock. After a full purge, fullyPurged_ makes ticks return early until a command buffer begins.
 * Memory-pressure events purge regardless of activity.
 */
#include "device/zqvs_pool_decay.h"

#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

using namespace std::chrono_literals;

constexpr auto kTickInterval = 3s;
constexpr auto kUberVariantDelay = 1s;
constexpr float kMicrosecondsPerSecond = 1e6f;
constexpr float kGraceSeconds = 3;
constexpr float kDecaySeconds = 10;
constexpr float kWarningFraction = 0.1f;

}  // namespace

void UberVariants::removeUse() {
    // Before start() and after stop() there is no timer, so the last use then schedules no purge.
    if (--liveUses_ == 0 && timer_) {
        timer_->schedule(kUberVariantDelay);
    }
}

void UberVariants::purgeIfUnused() {
    // A use may have begun during the delay, so the count is checked again.
    if (liveUses_ == 0 && purge_) {
        purge_();
    }
}

void PoolDecay::start() {
    const auto queue = sys::WorkQueue::serial("zqv.pool-decay");
    if (!queue) {
        return;
    }
    startMicroseconds_ = sys::wallTimeMicroseconds();
    timer_.emplace(queue, [this] { tick(); }).schedule(0s, kTickInterval);
    pressure_.emplace(queue, [this](sys::MemoryPressure level) { answer(level); });
    for (UberVariants* variants : {&backgroundObjectVariants, &endOfTileVariants}) {
        variants->timer_.emplace(queue, [variants] { variants->purgeIfUnused(); });
    }
}

void PoolDecay::stop() {
    timer_.reset();
    pressure_.reset();
    backgroundObjectVariants.timer_.reset();
    endOfTileVariants.timer_.reset();
}

void PoolDecay::alertCommandBufferActivityStart() {
    // Must precede the read of the flag, just as tick() sets the flag before it reads the counters
    // again. As all of these are sequentially consistent, at least one side notices the other.
    activities_.unguardedOwn().begun.fetch_add(1, std::memory_order_seq_cst);
    if (fullyPurged_.load(std::memory_order_seq_cst)) {
        fullyPurged_.store(false);
    }
}

void PoolDecay::alertCommandBufferActivityComplete() {
    Activity& own = activities_.unguardedOwn();
    // Stored before the release below, so a tick that counts this command buffer as ended also
    // sees its end time.
    own.lastEndMicroseconds.store(sys::wallTimeMicroseconds(), std::memory_order_relaxed);
    own.ended.fetch_add(1, std::memory_order_release);
}

// The number of command buffers in progress. Counts the ended ones first, and then the begun ones. If others begin or
// end in the meantime, the result can thus be too high, but never negative.
int64_t PoolDecay::activityCount() {
    int64_t count = 0;
    activities_.forEach([&](const Activity& activity) { count -= activity.ended.load(std::memory_order_acquire); });
    activities_.forEach([&](const Activity& activity) { count += activity.begun.load(std::memory_order_seq_cst); });
    ZQV_ASSERT(count >= 0);
    return count;
}

uint64_t PoolDecay::lastActivityMicroseconds() {
    uint64_t last = startMicroseconds_;
    activities_.forEach([&](const Activity& activity) {
        last = std::max(last, activity.lastEndMicroseconds.load(std::memory_order_relaxed));
    });
    return last;
}

void PoolDecay::tick() {
    if (fullyPurged_ || activityCount() > 0) {
        return;
    }
    const uint64_t lastActivity = lastActivityMicroseconds();
    // Signed, in case the clock was set back: an end time 2 s ahead gives -2 s, thus an idle time
    // of -5 s and no purge.
    const auto elapsed = static_cast<int64_t>(sys::wallTimeMicroseconds() - lastActivity);
    const float idle = (static_cast<float>(elapsed) - kGraceSeconds * kMicrosecondsPerSecond) / kMicrosecondsPerSecond;
    if (idle > 0) {
        // Ticks at idle times of 2, 5, 8 and 11 s free 1/8, 1/5, 1/2 and finally all of what is
        // cached by then.
        purge_(1 / std::max(kDecaySeconds - idle, 1.0f));
        if (idle >= kDecaySeconds) {
            // Comparing the end times below also catches a command buffer that both began and
            // ended in the meantime.
            fullyPurged_ = true;
            // Command buffers clear fullyPurged_ when they begin. If one began just before the flag was set here, its
            // clearing was lost, so clear the flag now.
            if (activityCount() != 0 || lastActivityMicroseconds() != lastActivity) {
                fullyPurged_ = false;
            }
        }
    }
}

void PoolDecay::answer(sys::MemoryPressure level) {
    if (level == sys::MemoryPressure::Warning) {
        purge_(kWarningFraction);
    } else if (level == sys::MemoryPressure::Critical) {
        purge_(1);
    }
}

}  // namespace ZQV
