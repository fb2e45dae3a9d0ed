// The base of everything that a device makes.
#pragma once

#include <nyxel/forward.h>
#include <nyxel/ref.h>

#include <string>
#include <string_view>

namespace nyxel {

class NYQDeviceObject : public NYQObject {
public:
    NYQDevice* device() const { return device_; }

    /// Empty when the object has no label. A trace that starts reads the labels of all live objects on a thread of its
    /// own, so any thread may call these two at any time.
    virtual std::string label() const;
    virtual void setLabel(std::string_view label);

    // For the framework and the driver.

    /// Keeps the device alive for as long as this object. What an application receives holds its device; what a
    /// device makes for itself must not.
    void holdDevice();
    /// The same, by way of something that holds the device and is used by fewer threads.
    void holdDeviceThrough(const NYQObject& holder);
    /// For an object that the device took from one of its own factories.
    void disownDevice() { heldDevice_ = {}; }

protected:
    void setDevice(NYQDevice* device) { device_ = device; }

private:
    /// Held while the label is copied. Each object has its own, as threads name and release objects all the time.
    class LabelGuard;

    Hold heldDevice_;
    NYQDevice* device_ = nullptr;
    std::string label_;
    mutable std::atomic<bool> labelIsGuarded_{false};
};

/// The last step of a factory: an object that exists holds its device.
template <class Object>
Ref<Object> holdingDevice(Ref<Object> object) {
    if (object) {
        object->holdDevice();
    }
    return object;
}

}  // namespace nyxel
