// For debuggers and profilers: values that the driver writes into a function's data symbols when it links the function.
#pragma once

#include <nyxel/data.h>
#include <nyxel/device_object.h>

#include <atomic>
#include <mutex>
#include <string>
#include <variant>

namespace nyxel {

/// At link time, the function's or library's data symbol `symbolName` gets the GPU address of `buffer` plus `offset`.
struct NYQBufferRelocation {
    std::string symbolName{};
    Ref<NYQBuffer> buffer{};
    uint64_t offset = 0;
};

struct NYQConstantRelocation {
    std::string symbolName{};
    NYQData data{};
};

using NYQRelocation = std::variant<NYQBufferRelocation, NYQConstantRelocation>;

class NYQRelocatable : public NYQDeviceObject {
public:
    std::vector<NYQRelocation> relocations() const {
        if (!hasRelocations_.load(std::memory_order_acquire)) {
            return {};  // Most functions have no relocations, so their users need not wait for `lock_`.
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
