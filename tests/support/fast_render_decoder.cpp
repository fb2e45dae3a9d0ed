/*
 * Follows a fast render command from its record to the control stream and on to the draw's state,
 * then reads the vertices behind that state and the varyings in front of it. A record without a
 * control stream gives an empty result, while a misaligned or wrongly terminated stream fails the
 * decoding. The printing function shows counters and target in either case, but corners only if
 * there is a primitive.
 */
#include "tests/support/fast_render_decoder.h"

#include "hardware/blit/zqvs_blit_primitive.h"

namespace nyxel::test {

std::optional<FastRenderPrimitive> decodeFastRender(const KernelCommand& command) {
    using namespace ZQV;
    constexpr uint32_t kPadding = 0x88888888;
    constexpr uint32_t kVaryings = 5;
    const GpuAddress address = command.record<ZQVFastRenderCommandRec>().controlStream;
    if (address == 0) {
        return std::nullopt;
    }
    const auto stream = command.read<FastRenderControlStream>(address);
    if (stream.end != 0xA8 || address % 128 != 0) {
        failDecoding("no control stream at 0x%lx", address);
    }

    // The stream stores the location in 32-bit words, hence the factor of 4.
    FastRenderPrimitive primitive{.stateStart = 4 * FastRenderControlStream::kLocation.get(stream.primitive)};
    // Padding in the second word marks a draw with coordinates. Its later fields lie 8 bytes
    // further on, which `state` absorbs, so the offsets below suit both forms.
    const bool hasCoordinates = command.read<uint32_t>(primitive.stateStart + 4) == kPadding;
    const GpuAddress state = primitive.stateStart + (hasCoordinates ? 12 : 4);
    primitive.stateLoadProgram = command.read<StageProgramWords>(state + 12).address();
    const uint32_t lastVertex = ISPPFEncoderGen2::PrimitiveBlock::kLastVertex.get(command.read<uint64_t>(state + 40));
    // The vertices follow three bytes for each triangle.
    const uint32_t triangles = IPFEncoderGen4::CSPrimitive::kLastTriangle.get(stream.primitive) + 1;
    // Two triangles take 6 bytes, rounded up to 8, so their vertices start at `state` + 56.
    const GpuAddress vertices = state + 48 + alignUp(3 * triangles, 4u);
    // `lastVertex` is an index, not a count, so the loop includes it.
    for (uint32_t index = 0; index <= lastVertex; ++index) {
        // Vertices are 10 bytes apart, of which 8 are read. Positions are stored with 4096 added:
        // 4100 means pixel 4.
        const auto packed = command.read<uint64_t>(vertices + 10 * index);
        primitive.vertices.push_back({BitField<8, 16>::get(packed) - 4096, BitField<32, 16>::get(packed) - 4096});
        if (hasCoordinates) {
            // The varyings end at `stateStart`, five words for each vertex. With four vertices,
            // the first one's begin 20 words before it and the last one's 5 words before it.
            const uint32_t behind = kVaryings * (lastVertex + 1 - index);
            const auto varying = [&](uint32_t word) {
                const auto stored = command.read<uint32_t>(primitive.stateStart - sizeof(uint32_t) * (behind - word));
                // Floats are stored rotated left by one bit: 1.0, or 0x3F800000, is stored as
                // 0x7F000000.
                return std::bit_cast<float>(std::rotr(stored, 1));
            };
            primitive.coordinates.push_back({varying(1), varying(2), varying(3)});
        }
    }
    return primitive;
}

void printFastRenderCommand(const WordPrinter& printer, const KernelCommand& command) {
    const auto record = command.record<ZQV::ZQVFastRenderCommandRec>();
    printCounterSamples(printer, "fragment", record.common.counters);
    const ZQV::RenderTargetRec& target = record.target;
    printer.line("target", {{"x", target.originX},
                            {"y", target.originY},
                            {"width", target.width},
                            {"height", target.height},
                            {"samples", target.sampleCount}});
    if (const std::optional<FastRenderPrimitive> primitive = decodeFastRender(command)) {
        std::string corners;
        for (const auto [x, y] : primitive->vertices) {
            corners += '(' + std::to_string(x) + ',' + std::to_string(y) + ')';
        }
        printer.line("primitive", {{"corners", corners}, {"state load", primitive->stateLoadProgram}});
    }
}

}  // namespace nyxel::test
