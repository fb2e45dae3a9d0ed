#include <nyxel/device.h>
#include <nyxel/device_object.h>

#include "platform/system/lock.h"

#include <array>

namespace nyxel {
namespace {

/// Labels are short and seldom change, so all objects share a few locks.
sys::UnfairLock& labelLockOf(const NYQDeviceObject& object) {
    struct alignas(64) Lock {
        sys::UnfairLock lock;
    };
    static auto& locks = *new std::array<Lock, 64>;
    return locks[reinterpret_cast<uintptr_t>(&object) / 64 % locks.size()].lock;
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

void NYQDeviceObject::holdDeviceThrough(const NYQObject& holder) {
    heldDevice_ = Hold(&holder);
}

}  // namespace nyxel
