#include "device/zqvs_pool_decay.h"

#include "support/zqvs_diagnostics.h"

#include <mutex>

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

void UberVariants::setPurge(std::function<void()> purge) {
    const std::lock_guard guard(lock);
    purge_ = std::move(purge);
}

void UberVariants::removeUse() {
    if (--liveUses_ == 0 && timer_) {
        timer_->schedule(kUberVariantDelay);
    }
}

void UberVariants::purgeIfUnused() {
    const std::lock_guard guard(lock);
    if (liveUses_ == 0 && purge_) {
        purge_();
    }
}

void PoolDecay::start() {
    const auto queue = sys::WorkQueue::serial("zqv.pool-decay", sys::QualityOfService::Utility);
    if (!queue) {
        return;
    }
    const std::lock_guard guard(lock_);
    lastActivityMicroseconds_ = sys::wallTimeMicroseconds();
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
    const std::lock_guard guard(lock_);
    const int32_t previousValue = activity_;
    ZQV_ASSERT(previousValue < 2147483647);
    ++activity_;
    fullyPurged_ = false;
}

void PoolDecay::alertCommandBufferActivityComplete() {
    const std::lock_guard guard(lock_);
    const int32_t previousValue = activity_--;
    ZQV_ASSERT(previousValue >= 0);
    if (activity_ == 0) {
        lastActivityMicroseconds_ = sys::wallTimeMicroseconds();
    }
}

int32_t PoolDecay::activityCount() {
    const std::lock_guard guard(lock_);
    return activity_;
}

void PoolDecay::tick() {
    const std::unique_lock guard(lock_, std::try_to_lock);
    if (!guard || activity_ > 0 || fullyPurged_) {
        return;
    }
    const auto elapsed = static_cast<int64_t>(sys::wallTimeMicroseconds() - lastActivityMicroseconds_);
    const float idle = (static_cast<float>(elapsed) - kGraceSeconds * kMicrosecondsPerSecond) / kMicrosecondsPerSecond;
    if (idle > 0) {
        fullyPurged_ = idle >= kDecaySeconds;
        purge_(1 / std::max(kDecaySeconds - idle, 1.0f));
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
