// The base class of everything that a device creates.
#pragma once

#include <nyxel/forward.h>
#include <nyxel/ref.h>

#include <string>
#include <string_view>

namespace nyxel {

class NYQDeviceObject : public NYQObject {
public:
    NYQDevice* device() const { return device_; }

    /// Thread-safe, like setLabel(), since a profiler that starts a trace reads the labels of all live objects.
    virtual std::string label() const;
    virtual void setLabel(std::string_view label);

    // Not for applications, but for the Nyxel framework and the driver.

    /// Keeps the device alive. Not for an object that the device owns: the object and the device would both leak.
    void holdDevice();
    /// Keeps the device alive through `holder`, which must itself hold the device. This avoids contention for the
    /// device's reference count.
    void holdDeviceThrough(const NYQObject& holder);
    /// No longer keeps the device alive. For objects that the device owns.
    void disownDevice() { heldDevice_ = {}; }

protected:
    void setDevice(NYQDevice* device) { device_ = device; }

private:
    /// Locks the label while it is copied.
    class LabelGuard;

    Hold heldDevice_;
    NYQDevice* device_ = nullptr;
    std::string label_;
    mutable std::atomic<bool> labelIsGuarded_{false};
};

/// The last step of a factory: makes the new object hold its device.
template <class Object>
Ref<Object> holdingDevice(Ref<Object> object) {
    if (object) {
        object->holdDevice();
    }
    return object;
}

}  // namespace nyxel
