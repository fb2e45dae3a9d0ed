// The primitive of a fast render blit, and the control stream that refers to it.
#pragma once

#include "hardware/raster/zqvs_primitive_block.h"
#include "hardware/raster/zqvs_stage_words.h"
#include "hardware/texture/zqvs_morton.h"
#include "support/zqvs_static_vector.h"

namespace ZQV {

class BlitPrimitive {
public:
    /// No primitive is larger than this. So if it is aligned to this, it never crosses a 32 KiB boundary.
    static constexpr size_t kAlignment = 256;

    struct Coordinates {
        float left = 0;
        float top = 0;
        float right = 1;
        float bottom = 1;
        float depth = 0;
    };

    static BlitPrimitive rectangle(Rect area);
    static BlitPrimitive rectangle(Rect area, const Coordinates& coordinates);
    /// A right triangle with legs of these lengths along the axes. It covers a rectangle of half the width and height.
    static BlitPrimitive coveringTriangle(uint32_t width, uint32_t height);

    size_t byteSize() const;
    /// `passWord` is the program's FragmentControlBits.
    IPFEncoderGen4::CSPrimitive emit(uint8_t* destination, GpuAddress address, const FragmentStateWords& program,
                                     uint64_t passWord, bool isMultisampled) const;

private:
    struct Vertex {
        uint32_t x;
        uint32_t y;
    };

    ISPPFEncoderGen2::PrimitiveBlock block() const;
    bool isTriangle() const { return vertices_.size() == 3; }

    StaticVector<Vertex, 4> vertices_;
    StaticVector<float, 20> varyings_;
    uint32_t varyingsPerVertex_ = 1;
};

struct FastRenderControlStream {
    static constexpr size_t kAlignment = 128;
    static constexpr uint8_t kEnd = 0xA8;
    static constexpr BitField<0, 24> kControl{};
    static constexpr BitField<24, 40> kLocation{};

    static FastRenderControlStream of(IPFEncoderGen4::CSPrimitive primitive) {
        // If a primitive crossed a 32 KiB boundary, its location would not fit.
        return {kControl(primitive.control) | kLocation(primitive.location)};
    }

    uint64_t primitive = 0;
    uint8_t end = kEnd;
    std::array<uint8_t, 7> padding{};
};

}  // namespace ZQV
