#include <nyxel/device.h>
#include <nyxel/device_object.h>

#include <chrono>
#include <thread>

namespace nyxel {

/// A minimal lock for the label. It is rarely contended: only the start of a trace reads labels on another thread.
class NYQDeviceObject::LabelGuard {
public:
    explicit LabelGuard(const NYQDeviceObject& object) : isTaken_(object.labelIsGuarded_) {
        while (isTaken_.exchange(true, std::memory_order_acquire)) {
            std::this_thread::sleep_for(std::chrono::microseconds(20));  // Lets a lock owner of lower priority run.
        }
    }
    ~LabelGuard() { isTaken_.store(false, std::memory_order_release); }
    LabelGuard(const LabelGuard&) = delete;

private:
    std::atomic<bool>& isTaken_;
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
