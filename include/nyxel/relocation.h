// For tools: values that the driver writes into a function's data symbols when it links the function.
#pragma once

#include <nyxel/data.h>
#include <nyxel/device_object.h>

#include <atomic>
#include <mutex>
#include <string>
#include <variant>

namespace nyxel {

/// Writes the GPU address of a place in the buffer to the symbol.
struct NYQBufferRelocation {
    std::string symbolName{};
    Ref<NYQBuffer> buffer{};
    uint64_t offset = 0;
};

/// Writes the bytes to the symbol.
struct NYQConstantRelocation {
    std::string symbolName{};
    NYQData data{};
};

using NYQRelocation = std::variant<NYQBufferRelocation, NYQConstantRelocation>;

/// The base class of functions and dynamic libraries, which can have relocations.
class NYQRelocatable : public NYQDeviceObject {
public:
    std::vector<NYQRelocation> relocations() const {
        if (!hasRelocations_.load(std::memory_order_acquire)) {
            return {};  // Most functions have no relocations. Without a lock, threads do not contend here.
        }
        const std::lock_guard guard(lock_);
        return relocations_;
    }
    void setRelocations(std::vector<NYQRelocation> relocations) {
        const std::lock_guard guard(lock_);
        relocations_.swap(relocations);
        hasRelocations_.store(!relocations_.empty(), std::memory_order_release);
    }

private:
    mutable std::mutex lock_;
    std::vector<NYQRelocation> relocations_;
    std::atomic<bool> hasRelocations_ = false;
};

}  // namespace nyxel
