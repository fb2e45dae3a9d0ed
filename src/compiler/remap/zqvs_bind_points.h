// Maps the driver's bind points in compiled programs to the places where their values are.
#pragma once

#include "hardware/shader/zqvs_buffer_slots.h"

#include <optional>

namespace ZQV {

enum class ProgramType : uint32_t { Vertex = 0, Fragment = 2, Compute = 3, Intersection = 6, Object = 7, Mesh = 8 };

/// Which of an indirect command's records contains the value of a bind point.
enum class ZQVBindPointUpdateFrequency : uint8_t { PerCommand, PerPipeline, Inherited, GlobalBindings };

struct BindPointSlot {
    uint32_t slot;
    ZQVBindPointUpdateFrequency frequency;

    bool operator==(const BindPointSlot&) const = default;
};

struct SpecialBindPoints {
    uint32_t indirectTextures;
    uint32_t indirectWriteTextures;
    uint32_t indirectSamplers;
    uint32_t globalBindingTable;
    /// The word offset of the first driver constant in the record that indirect commands inherit from their encoder.
    uint32_t firstInheritedConstant;

    static constexpr SpecialBindPoints of(bool compute) {
        return compute ? SpecialBindPoints{kComputeSlotBlockTextures, kComputeSlotBlockWritableTextures,
                                           kComputeSlotBlockSamplers, kComputeSlotGlobalBindings, 68}
                       : SpecialBindPoints{kRenderSlotBlockTextures, kRenderSlotBlockWritableTextures,
                                           kRenderSlotBlockSamplers, kRenderSlotGlobalBindings, 70};
    }
};

struct ArgumentTable {
    /// Returns where an indirectly executed program finds the value of a driver bind point.
    static BindPointSlot remapBindPoint(uint32_t bindPoint, ProgramType type);
};

struct IntersectionArgumentTable {
    /// The bind point's slot in the shader constant space, if it has one.
    static std::optional<uint32_t> remapIntersectionBindPointToScs(uint32_t bindPoint);
};

}  // namespace ZQV
