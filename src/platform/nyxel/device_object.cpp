#include <nyxel/device.h>
#include <nyxel/device_object.h>

#include <thread>

namespace nyxel {

class NYQDeviceObject::LabelGuard {
public:
    explicit LabelGuard(const NYQDeviceObject& object) : isGuarded_(object.labelIsGuarded_) {
        // Only a trace that starts reads other threads' labels. Sleeping lets their owners go on, whatever their
        // priority. A shorter sleep might not.
        while (isGuarded_.exchange(true, std::memory_order_acquire)) {
            std::this_thread::sleep_for(std::chrono::microseconds(20));
        }
    }
    ~LabelGuard() { isGuarded_.store(false, std::memory_order_release); }
    LabelGuard(const LabelGuard&) = delete;

private:
    std::atomic<bool>& isGuarded_;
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
