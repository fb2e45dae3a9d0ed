#include <nyxel/device.h>
#include <nyxel/device_object.h>

#include "platform/system/lock.h"

#include <array>

namespace nyxel {
namespace {

/// Labels are short and seldom change, so all objects share a few locks.
sys::UnfairLock& labelLockOf(const NYQDeviceObject& object) {
    static auto& locks = *new std::array<sys::UnfairLock, 64>;
    return locks[reinterpret_cast<uintptr_t>(&object) / 64 % locks.size()];
}

}  // namespace

std::string NYQDeviceObject::label() const {
    const std::lock_guard guard(labelLockOf(*this));
    return label_;
}

void NYQDeviceObject::setLabel(std::string_view label) {
    std::string replacement(label);
    const std::lock_guard guard(labelLockOf(*this));
    label_.swap(replacement);
}

void NYQDeviceObject::holdDevice() {
    heldDevice_.set(device_);
}

namespace detail {

// A count that leaves 0 takes its reference before anybody can need it: until then, whatever let the caller reach the
// device keeps it alive.
void DeviceHold::set(NYQDevice* device) {
    if (device == device_) {
        return;
    }
    reset();
    device_ = device;
    count_ = &device->holds_[sys::threadNumber() % device->holds_.size()];
    if (count_->holds.fetch_add(1, std::memory_order_relaxed) == 0) {
        Ref<NYQDevice>(device).leak();
    }
}

void DeviceHold::reset() {
    if (device_ && count_->holds.fetch_sub(1, std::memory_order_acq_rel) == 1) {
        Ref<NYQDevice>::adopt(device_);
    }
    device_ = nullptr;
}

}  // namespace detail

}  // namespace nyxel
