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

    /// Empty if the object has no label. label() and setLabel() are thread-safe, as traces read the labels of all live
    /// objects on their own thread.
    virtual std::string label() const;
    virtual void setLabel(std::string_view label);

    // For the framework and the driver.

    /// Keeps the device alive as long as this object. Objects that the device itself owns must not do so, or neither
    /// would ever be destroyed.
    void holdDevice();
    /// Like holdDevice(), through an object that holds the device and has less contention for its reference count.
    void holdDeviceThrough(const NYQObject& holder);
    /// Undoes holdDevice(), for an object that the device has created for itself.
    void disownDevice() { heldDevice_ = {}; }

protected:
    void setDevice(NYQDevice* device) { device_ = device; }

private:
    /// Locks the label while it is copied. Each object has its own lock, so threads rarely contend.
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
