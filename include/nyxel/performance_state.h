// Holding the GPU at a fixed performance level, so that measurements can be compared.
#pragma once

#include <nyxel/ref.h>

#include <map>
#include <string>

namespace nyxel {

inline constexpr char NYQPerformanceStateAssertionDomain[] = "NYQPerformanceStateAssertionDomain";
enum class NYQPerformanceStateError { Incompatible = 2, Refused = 3 };

enum class NYQDevicePerformanceState : uint32_t { Minimum, Medium, Maximum, Unknown = 255 };

using NYQPerformanceStateInfo = std::map<std::string, uint8_t>;

/// Holds the GPU at a performance level as long as this object lives.
class NYQPerformanceStateAssertion : public NYQObject {
public:
    virtual NYQDevicePerformanceState requestedPerformanceState() const = 0;
    virtual bool wasPerformanceStateAssertionMaintained() const = 0;
};

}  // namespace nyxel
