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
    heldDevice_ = Hold(device_);
}

}  // namespace nyxel
