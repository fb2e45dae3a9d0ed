// For tools: values that the driver writes into a function's data symbols when it links the function.
#pragma once

#include <nyxel/data.h>
#include <nyxel/device_object.h>

#include <atomic>
#include <mutex>
#include <string>
#include <variant>

namespace nyxel {

/// The symbol gets the GPU address of a place in the buffer.
struct NYQBufferRelocation {
    std::string symbolName{};
    Ref<NYQBuffer> buffer{};
    uint64_t offset = 0;
};

/// The symbol gets the bytes.
struct NYQConstantRelocation {
    std::string symbolName{};
    NYQData data{};
};

using NYQRelocation = std::variant<NYQBufferRelocation, NYQConstantRelocation>;

/// A function or a dynamic library.
class NYQRelocatable : public NYQDeviceObject {
public:
    std::vector<NYQRelocation> relocations() const {
        if (!hasRelocations_.load(std::memory_order_acquire)) {
            return {};  // As nearly always, and then pipelines on several threads do not meet here.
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
