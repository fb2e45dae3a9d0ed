/*
 * Builds the block of memory that draws one blit, as a rectangle of two triangles or as a single
 * triangle. The static functions fill the lists of vertices and varyings, and block() derives the
 * fixed state from them. Both byteSize() and emit() start from block(), so the reserved size and
 * the written data follow the same counts. emit() adds the program and pass settings, writes the
 * state, then fills in varyings, corners and vertices.
 */
#include "hardware/blit/zqvs_blit_primitive.h"

#include "hardware/raster/zqvs_pass_info.h"
#include "hardware/raster/zqvs_ppp_records.h"

#include <algorithm>

namespace ZQV {
namespace {

using ISPPFEncoderGen2::PrimitiveBlock;

/// A vertex: x and y in 1/256 of a pixel, counted from the corner of the guard band, and a depth of 0.
struct PackedVertex {
    static constexpr size_t kBytes = 10;
    static constexpr BitField<0, 24> kX{};
    static constexpr BitField<24, 24> kY{};

    // Each sum must stay below 65536 to fit 24 bits after the shift. For example, x = 10 becomes
    // 4106 * 256 = 1051136.
    static constexpr uint64_t at(uint32_t x, uint32_t y) {
        constexpr uint32_t kGuardBand = 4096;
        return kX((x + kGuardBand) << 8) | kY((y + kGuardBand) << 8);
    }
};

/// Names the corners of a rectangle's two triangles, which turn the same way. A single triangle has the first three.
/// Bits 0-5 are a vertex's number. The meaning of bit 6 is unknown.
/// Assumed: the corners of a rectangle, but not those of a single triangle.
constexpr std::array<uint8_t, 6> kCorners{0x40, 0x41, 0x42, 0x42, 0x41, 0x43};

}  // namespace

BlitPrimitive BlitPrimitive::rectangle(Rect area) {
    BlitPrimitive primitive;
    // The order is left top, left bottom, right top, right bottom. kCorners relies on it: with
    // another order, its two triangles might not cover the rectangle.
    for (const uint32_t x : {area.x, area.x + area.width}) {
        for (const uint32_t y : {area.y, area.y + area.height}) {
            primitive.vertices_.push_back({x, y});
            primitive.varyings_.push_back(1);
        }
    }
    return primitive;
}

BlitPrimitive BlitPrimitive::rectangle(Rect area, const Coordinates& coordinates) {
    BlitPrimitive primitive = rectangle(area);
    primitive.varyings_.clear();
    primitive.varyingsPerVertex_ = 5;
    // Nested like the loops over x and y in the other overload, so that each vertex gets its own
    // corner's coordinates. Four vertices with five values each fill varyings_ to its capacity of
    // 20.
    for (const float u : {coordinates.left, coordinates.right}) {
        for (const float v : {coordinates.top, coordinates.bottom}) {
            for (const float value : {1.0f, u, v, coordinates.depth, 1.0f}) {
                primitive.varyings_.push_back(value);
            }
        }
    }
    return primitive;
}

BlitPrimitive BlitPrimitive::coveringTriangle(uint32_t width, uint32_t height) {
    BlitPrimitive primitive = rectangle({});
    primitive.vertices_.clear();
    for (const Vertex vertex : {Vertex{0, 0}, Vertex{width, 0}, Vertex{0, height}}) {
        primitive.vertices_.push_back(vertex);
    }
    return primitive;
}

PrimitiveBlock BlitPrimitive::block() const {
    constexpr uint32_t kFace = ISPFaceWord::kNoDepthTest | ISPFaceWord::kUnitWidth;
    constexpr uint64_t kFormatBits = 0x0000408888888888;
    // Four vertices give a last vertex of 3 and two triangles; three give 2 and one triangle. An
    // empty primitive would make the subtractions below wrap.
    const auto vertexCount = narrow<uint32_t>(vertices_.size());
    return {.control = ISPControlWord::kDefault | DepthStencilISPBits::FaceStencilPres(1) |
                       ISPControlWord::MidRenderCompute(isTriangle()),
            .frontFace = kFace,
            .frontStencil = StencilISPBits::kDisabledFace,
            .backFace = kFace,
            .backStencil = StencilISPBits::kDisabledFace,
            .layout = PrimitiveBlock::kVaryingWords(varyingsPerVertex_) |
                      PrimitiveBlock::kPaddingWords(varyingsPerVertex_ == 1 ? 1 : 3),
            .format = kFormatBits | PrimitiveBlock::kLastVertex(vertexCount - 1),
            .triangleCount = vertexCount - 2};
}

size_t BlitPrimitive::byteSize() const {
    constexpr size_t kStateBytes = 48;
    const PrimitiveBlock state = block();
    const size_t words = varyingsPerVertex_ * vertices_.size() + PrimitiveBlock::kPaddingWords.get(state.layout);
    // A rectangle with coordinates takes 4 * (5 * 4 + 3) = 92 bytes of words, 48 of state, 8 for
    // six corners and 40 for vertices: 188 in all, within kAlignment.
    return sizeof(uint32_t) * words + kStateBytes + alignUp(3 * state.triangleCount, 4u) +
           alignUp(vertices_.size() * PackedVertex::kBytes, size_t{4});
}

IPFEncoderGen4::CSPrimitive BlitPrimitive::emit(uint8_t* destination, GpuAddress address,
                                                const FragmentStateWords& program, uint64_t passWord,
                                                bool isMultisampled) const {
    constexpr BitField<48> kMultisampled{};
    const auto programWords = std::bit_cast<std::array<uint32_t, 2>>(program.program);

    PrimitiveBlock state = block();
    state.fragmentWords = {program.varyingCounts, program.varyingAddress, program.sizes, programWords[0],
                           programWords[1]};
    state.control |= static_cast<uint32_t>(passWord) & ISPControlWord::kProgramBits;
    state.passMask = FragmentControlBits::kTagsortFlushData.get(passWord);
    state.format |= kMultisampled(isMultisampled);
    ISPPFEncoderGen2::VertexEncoder out;
    // The state must be complete here, as this call writes it. It also sets the positions in `out`
    // that the code below writes to.
    const IPFEncoderGen4::CSPrimitive reference = state.emit(destination, address, out);

    for (const float varying : varyings_) {
        // The rotation moves the sign to bit 0: 1.0f, 0x3F800000, is stored as 0x7F000000.
        storeUnaligned(out.varyings, std::rotl(std::bit_cast<uint32_t>(varying), 1));
        out.varyings += sizeof varying;
    }
    std::copy_n(kCorners.begin(), 3 * state.triangleCount, out.corners);
    for (const Vertex vertex : vertices_) {
        storeUnaligned(out.vertices, PackedVertex::at(vertex.x, vertex.y));
        // With the 16 zero bits above y in the previous store, this makes up the four bytes of
        // depth.
        storeUnaligned(out.vertices + sizeof(uint64_t), uint16_t{0});
        out.vertices += PackedVertex::kBytes;
    }
    return reference;
}

}  // namespace ZQV
