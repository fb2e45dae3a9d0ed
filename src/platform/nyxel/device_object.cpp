#include "platform/system/sleeping_guard.h"

#include <nyxel/device.h>
#include <nyxel/device_object.h>

namespace nyxel {

/// Only a trace that starts reads other threads' labels.
class NYQDeviceObject::LabelGuard : sys::SleepingGuard {
public:
    explicit LabelGuard(const NYQDeviceObject& object) : SleepingGuard(object.labelIsGuarded_) {}
};

std::string NYQDeviceObject::label() const {
    const LabelGuard guard(*this);
    return label_;
}

void NYQDeviceObject::setLabel(std::string_view label) {
    std::string replacement(label);
    const LabelGuard guard(*this);
    label_.swap(replacement);
}

void NYQDeviceObject::holdDevice() {
    heldDevice_ = Hold(device_);
}

void NYQDeviceObject::holdDeviceThrough(const NYQObject& holder) {
    heldDevice_ = Hold(&holder);
}

}  // namespace nyxel
