// A vector with a fixed capacity and no allocation, for short lists on hot paths.
#pragma once

#include "support/zqvs_diagnostics.h"

#include <array>
#include <utility>

namespace ZQV {

/// Unused elements hold a default-constructed T. Pushing past the capacity ends the process.
template <class T, size_t Capacity>
class StaticVector {
public:
    T& push_back(T value) {
        ZQV_ASSERT(size_ < Capacity);
        return items_[size_++] = std::move(value);
    }
    void pop_back() { items_[--size_] = T(); }
    void clear() {
        while (size_ != 0) {
            pop_back();
        }
    }

    size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }

    T* data() { return items_.data(); }
    const T* data() const { return items_.data(); }
    T* begin() { return data(); }
    const T* begin() const { return data(); }
    T* end() { return data() + size_; }
    const T* end() const { return data() + size_; }
    T& operator[](size_t index) { return items_[index]; }
    const T& operator[](size_t index) const { return items_[index]; }
    T& back() { return items_[size_ - 1]; }
    const T& back() const { return items_[size_ - 1]; }

private:
    std::array<T, Capacity> items_{};
    size_t size_ = 0;
};

}  // namespace ZQV
