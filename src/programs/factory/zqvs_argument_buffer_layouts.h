// The layouts of a function's argument buffers, by bind point, as its reflection describes them.
#pragma once

#include "hardware/shader/zqvs_argument_layout.h"

#include <nyxel/data.h>

#include <array>
#include <memory>
#include <span>
#include <vector>

namespace ZQV {

class ArgumentBufferLayouts {
public:
    static constexpr size_t kBindPoints = 128;

    ArgumentBufferLayouts() = default;
    explicit ArgumentBufferLayouts(const NYQData& reflectionData);

    /// The layouts of the argument buffers, by bind point. Null for a bind point without an argument buffer.
    std::span<const IndirectArgumentLayout* const> byBindPoint() const { return byBindPoint_; }

private:
    std::vector<std::unique_ptr<IndirectArgumentLayout>> owned_;
    std::array<const IndirectArgumentLayout*, kBindPoints> byBindPoint_{};
};

}  // namespace ZQV
