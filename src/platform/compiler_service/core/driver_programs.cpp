#include "platform/compiler_service/core/driver_programs.h"

#include "hardware/blit/zqvs_blit_records.h"
#include "platform/system/log.h"

namespace nyxel::core {
namespace {

using enum ZQV::_ZQKStreamToken;

// Each description must declare all arguments of its program, as the driver passes no others.

constexpr char kBlitBindings[] =
    "buffers: [0, 2, 3], written_buffers: [1], samplers: [0], "
    "textures: [{slot: 0}, {slot: 1}, {slot: 0, written: true}]";

/// For kernels that store to textures, which need an image block element for each thread.
constexpr char kStoresThroughImageblock[] = ", arch: {compute: {imageblock_bytes_per_thread: 16}}";

std::string blitCompute(const char* name, const char* bindings = kBlitBindings, uint32_t spillBytes = 0) {
    return sys::format(R"({name: "%s", program: {spill_bytes: %u, base_spill_bytes: %u}, %s,
        constants: [{kind: 13}, {kind: 35}, {kind: 36}, {kind: 37}, {kind: 43}, {kind: 51, words: 2},
                    {kind: 52, words: 2}, {kind: 67}, {kind: 69}, {kind: 71}, {kind: 77}, {kind: 86}, {kind: 87},
                    {kind: 88}, {kind: 89}, {kind: 90}, {kind: 91}, {kind: 101}, {kind: 102}, {kind: 111}]})",
                       name, spillBytes, spillBytes, bindings);
}

std::string blitFastClear(uint32_t configuration) {
    constexpr uint32_t kCopiesHeaders = 1u << 11;
    return blitCompute("blit_fast_clear", (configuration & kCopiesHeaders) != 0
                                              ? "buffers: [0, 2], written_buffers: [1]"
                                              : "buffers: [0], written_buffers: [1]");
}

std::string uberBlit(ZQV::UberBlitKind kind) {
    const auto bindings = [kind] {
        using enum ZQV::UberBlitKind;
        switch (kind) {
            case ToBuffer:
                return "buffers: [0, 2], written_buffers: [1], textures: [{slot: 0}, {slot: 1}, {slot: 2}, {slot: 3}]";
            case BufferToIntegerTexture:
            case BufferToFloatTexture:
                return "buffers: [0, 1], textures: [{slot: 0, written: true}, {slot: 1, written: true}]";
            case SparseMiptail: return "buffers: [0, 2], written_buffers: [1]";
            case IndirectCommands: return "buffers: [1, 2], written_buffers: [0]";
            default:
                return "buffers: [1], samplers: [0], "
                       "textures: [{slot: 0, written: true}, {slot: 1, written: true}, {slot: 2}, {slot: 3}]";
        }
    };
    const bool storesToTexture =
        kind >= ZQV::UberBlitKind::BufferToIntegerTexture && kind <= ZQV::UberBlitKind::ScaledTextureToTexture;
    return sys::format(R"({name: "uber_blit", %s%s})", bindings(), storesToTexture ? kStoresThroughImageblock : "");
}

/// The program stores eight colour attachments, but only four resolve targets, as it has no registers for more.
std::string endOfTile() {
    constexpr uint32_t kTargets = 12;
    std::string otherTargets;
    for (uint32_t slot = 1; slot < kTargets; ++slot) {
        otherTargets += sys::format(", {kind: 3, slot: %u, words: 8}", slot);
    }
    return R"({name: "end_of_tile", type: Fragment,
        buffers: [49, 50, 53], textures: [{slot: 0, written: true}],
        constants: [{kind: 1}, {kind: 2, words: 6}, {kind: 3, words: 8}, {kind: 5}, {kind: 63}, {kind: 64, words: 2},
                    {kind: 99, words: 2}, {kind: 100, words: 2}, {kind: 105, words: 2}, {kind: 106}, {kind: 107},
                    {kind: 122, words: 16}, {kind: 126, words: 16}, {kind: 127, words: 16}, {kind: 128, words: 16},
                    {kind: 129, words: 20}, {kind: 132}, {kind: 133}, {kind: 134}, {kind: 135}, {kind: 136},
                    {kind: 137, words: 2}, {kind: 138}, {kind: 140}, {kind: 141}, {kind: 142, words: 16})" +
           otherTargets + R"(],
        program: {spill_bytes: 32, base_spill_bytes: 32},
        linker: {gathered_textures_low: 1, gathered_write_textures_low: 1, gathered_samplers: 1}})";
}

// Never destroyed: a compile in the background can outlast the exit handlers.
const std::map<Token, std::string>& kSources = *new std::map<Token, std::string>{
    {BackgroundObject, R"({name: "background_object", type: Fragment,
        buffers: [49, 53, 62], samplers: [0],
        textures: [{slot: 0}, {slot: 1}, {slot: 2}, {slot: 3}, {slot: 4}, {slot: 5}, {slot: 6}, {slot: 7}],
        constants: [{kind: 0, words: 4}, {kind: 1}, {kind: 2, words: 6}, {kind: 64, words: 2}, {kind: 105, words: 2},
                    {kind: 106}, {kind: 107}, {kind: 121, words: 32}, {kind: 122, words: 8}, {kind: 123, words: 48},
                    {kind: 124, words: 10}, {kind: 125, words: 2}, {kind: 140}],
        program: {spill_bytes: 16, base_spill_bytes: 16},
        linker: {gathered_textures_low: 255, gathered_samplers: 1}})"},
    {EndOfTile, endOfTile()},
    {TileDispatchVertex, R"({name: "tile_dispatch_vertex", type: Vertex,
        constants: [{kind: 53}, {kind: 54, words: 2}, {kind: 55, words: 2}, {kind: 56, words: 2}, {kind: 57, words: 2},
                    {kind: 64, words: 2}, {kind: 95}, {kind: 96}, {kind: 115, words: 2}, {kind: 116, words: 2},
                    {kind: 117}]})"},
    {PassthroughVertex,
     R"({name: "passthrough_vertex", type: Vertex, buffers: [0], constants: [{kind: 64, words: 2}]})"},
    {DummyFeedbackFragment, R"({name: "dummy_feedback_fragment", type: Fragment, fragment: {pass_kind: 1}})"},

    {ClearVisibilityVertex, R"({name: "clear_visibility", type: Vertex, written_buffers: [0]})"},
    {RateMapPatchVertex, R"({name: "rate_map_patch", type: Vertex, buffers: [0, 1]})"},
    {RenderPatchExecution, R"({name: "render_patch_execution", type: Vertex, buffers: [0, 1, 2, 3]})"},
    {RenderRangeExecution, R"({name: "render_range_execution", type: Vertex, buffers: [0, 1, 2, 3]})"},
    {PassthroughObject, R"({name: "passthrough_object", type: Object, buffers: [35],
                            object: {threads_per_threadgroup: {x: 1, y: 1, z: 1}}})"},
    {TessellationObject, R"({name: "tessellation_object", type: Object})"},

    {ComputeRangeExecution, R"({name: "compute_range_execution", buffers: [52, 53]})"},
    {ComputePatchExecution, R"({name: "compute_patch_execution", buffers: [52, 53]})"},
    // Buffer 37 is a table of multipliers that replace integer division.
    {ThreadgroupSizeOptimization, R"({name: "threadgroup_size_optimization", buffers: [37, 38, 39]})"},
    {ComputeProgressMarker, R"({name: "progress_marker", written_buffers: [57]})"},
    {ComputeControlFlowPredicate, R"({name: "control_flow_predicate", buffers: [0, 1, 2, 3, 4]})"},

    {BlitFragment, R"({name: "blit_fragment", type: Fragment,
        buffers: [0], textures: [{slot: 0}, {slot: 0, written: true}], samplers: [0],
        varyings: [{name: "coordinates", components: 2}],
        constants: [{kind: 65}, {kind: 66}, {kind: 67}, {kind: 68}, {kind: 69}, {kind: 70}, {kind: 77}, {kind: 78},
                    {kind: 79}, {kind: 79, slot: 1}, {kind: 80}, {kind: 81}, {kind: 82}],
        program: {spill_bytes: 1024, base_spill_bytes: 1024}})"},
    {BlitVertex, R"({name: "blit_vertex", type: Vertex, textures: [{slot: 0}], samplers: [0],
        constants: [{kind: 51, words: 2}, {kind: 52, words: 2}, {kind: 67}, {kind: 69}, {kind: 71}, {kind: 103},
                    {kind: 104}],
        program: {spill_bytes: 64, base_spill_bytes: 64}})"},
    {BlitVertexFastClear, R"({name: "blit_vertex_fast_clear", type: Vertex, buffers: [0, 1],
        constants: [{kind: 22, words: 2}]})"},
    {BlitCompute,
     blitCompute("blit_compute", sys::format("%s%s", kBlitBindings, kStoresThroughImageblock).c_str(), 64)},
    {BlitSparse, blitCompute("blit_sparse", kBlitBindings, 64)},
    {TensorBlit, R"({name: "tensor_blit", buffers: [0, 2], written_buffers: [1]})"},

    {BVHBuilder, R"({name: "bvh_builder",
        buffers: [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21],
        constants: [{kind: 43, slot: 0}, {kind: 43, slot: 1}, {kind: 43, slot: 2}, {kind: 43, slot: 3},
                    {kind: 43, slot: 4}, {kind: 43, slot: 5}, {kind: 43, slot: 6}, {kind: 43, slot: 7},
                    {kind: 43, slot: 8}, {kind: 43, slot: 9}, {kind: 43, slot: 10}]})"},
    {DriverIntersection, R"({name: "driver_intersection", type: Intersection, constants: [{kind: 64, words: 2}]})"},
    {DriverIFBEmulation, R"({name: "ifb_emulation", type: Intersection, constants: [{kind: 64, words: 2}]})"},
};

description::Bytes parse(const std::string& source) {
    std::string message;
    auto bytes = description::parseJson(description::Function::GetFullyQualifiedName(), source, message);
    if (!bytes) {
        sys::crash("Malformed driver program: %s", message.c_str());
    }
    return std::move(*bytes);
}

}  // namespace

std::optional<description::Bytes> driverProgramDescription(const Key& key) {
    if (key.program() == StatelessPSODynamicLibrary) {
        return parse(
            framebufferFunctionSource(key.record<ZQV::_ZQKStatelessPSODynamicLibraryStateVAV>(StatelessPSOConfig)));
    }
    if (key.program() == UberBlit) {
        return parse(uberBlit(key.record<ZQV::UberBlitKind>(UberBlitConfig)));
    }
    if (key.program() == BlitFastClear) {
        return parse(blitFastClear(key.record<uint32_t>(FastClearConfig)));
    }
    const auto source = kSources.find(key.program());
    return source == kSources.end() ? std::nullopt : std::optional(parse(source->second));
}

}  // namespace nyxel::core
