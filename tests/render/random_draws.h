// Random sequences of draws, and of the state that changes between them.
#pragma once

#include "bindings/zqvs_render_stage.h"
#include "hardware/shader/zqvs_buffer_slots.h"
#include "platform/system/log.h"
#include "support/zqvs_bits.h"

#include <array>
#include <map>
#include <random>
#include <string>
#include <vector>

namespace ZQV {

/// The first two have the same functions, and the third their vertex function.
enum PipelineKind : uint32_t {
    kReader,
    kHalfCovered,
    kFragmentWriter,
    kVertexWriter,
    kTextureReader,
    kTextureWriter,
    kPatches,
    kMeshes,
    kMeshesAlone,  ///< Without an object function.
    kTexturedMeshes,
    kTiles,
    kPipelineKinds
};

/// The pipelines of one kind share their functions, or all but the vertex function, and differ in one thing.
enum PipelineTwist : uint32_t {
    kPlain,
    kWithoutRasterization,
    kOtherOutputs,   ///< Of the vertex function.
    kOtherSettings,  ///< Of what no function is compiled for.
    kPipelineTwists
};

/// Indirect commands can inherit these, which therefore have no textures and samplers.
constexpr bool supportsIndirectCommands(PipelineKind kind) {
    return kind < kTextureReader || kind == kMeshes || kind == kMeshesAlone;
}

/// What each stage has bound.
enum StageBinding : uint32_t { kBuffer0, kBuffer1, kTexture, kSampler, kStageBindings };

/// Each takes its value from a number, so the model of an encoder is one number for each.
enum Setting : uint32_t {
    kPipeline,
    kViewports,
    kScissors,
    kCullMode,
    kWinding,
    kDepthClipMode,
    kFillMode,
    kLineWidth,
    kDepthStencil,
    kStencilReference,
    kDepthBias,
    kVisibility,
    kBlendColor,
    kViews,
    kObjectMemory,
    kThreadgroupOffset,  ///< Of buffer 2 of fragment and tile functions.
    kDeclaration,        ///< Of a texture that programs reach through a handle.
    kFactors,
    kFactorOffset,
    kFactorScale,
    kPointSize,  ///< This and the next three exist for another interface, which sits on top of this one.
    kAlphaReference,
    kViewportTransform,
    kProvokingVertex,
    kFirstBinding,  ///< The bindings of one stage after the other.
    kSettings = kFirstBinding + 5 * kStageBindings,
};
using Model = std::array<uint32_t, kSettings>;

/// The first four name the forms of a vertex draw. Patches and meshes have four as well, in about the same order.
enum Work : uint32_t {
    kDirect,
    kIndexed,
    kIndirect,
    kIndexedIndirect,
    kInheriting,
    kOwnPipeline,
    kRangeInBuffer,
    kWorks
};

inline constexpr uint32_t kSources = 60;

struct Step {
    Model model;
    std::vector<Setting> changes;
    Work work;
    uint32_t variation = 0;
    uint32_t source = 0;  ///< Of the draw's indices and counts.

    PipelineKind pipeline() const { return PipelineKind{model[kPipeline] % kPipelineKinds}; }
    PipelineTwist twist() const { return PipelineTwist{model[kPipeline] / kPipelineKinds % kPipelineTwists}; }
    bool drawsVertices() const { return pipeline() < kPatches; }
    bool drawsMeshes() const { return pipeline() >= kMeshes && pipeline() < kTiles; }
};

/// Half of the draws differ from the one before in a single thing.
inline std::vector<Step> randomSteps(uint32_t seed, size_t count) {
    std::mt19937 random(seed);
    std::vector<Step> steps(count);
    Model model{};
    uint32_t meshes = 0;  // Still to draw, of a scene that has one state and a source for each.
    for (Step& step : steps) {
        meshes = meshes ? meshes - 1 : random() % 16 ? 0 : 12;
        const Step* like = &step != steps.data() && (meshes || random() % 2) ? &step - 1 : nullptr;
        const bool keepsState = like && (meshes || random() % 4 == 0);
        for (uint32_t left = keepsState ? 0 : like ? 1 : random() % 4; left > 0; --left) {
            const Setting setting = step.changes.emplace_back(random() % 4 ? Setting(random() % kSettings) : kPipeline);
            const bool keepsFunctions = setting == kPipeline && random() % 2;
            model[setting] =
                keepsFunctions ? model[setting] + kPipelineKinds * (1 + random() % 3) : uint32_t(random() % 720);
        }
        step.model = model;
        step.variation = like ? like->variation : random() % 60;
        step.source = like && !keepsState ? like->source : random() % kSources;
        step.work = like ? like->work : Work(random() % 3 ? random() % kInheriting : random() % kWorks);
        if (step.work == kInheriting && !supportsIndirectCommands(step.pipeline())) {
            step.work = kOwnPipeline;
        }
    }
    return steps;
}

/// One of the test's functions. It reads its buffers 0 and 1, and then some of what the driver supplies.
struct Program {
    bool writes = false;                               ///< To buffer 1, and to its texture.
    std::vector<RenderSlot> records{};                 ///< The driver's buffers.
    std::vector<std::array<uint32_t, 3>> constants{};  ///< Their kinds, slots and words.
    const char* more = "";
    bool isDrivers = false;  ///< Then it has no buffer of the application's.
    bool samples = false;    ///< It has texture 1 and sampler 1, and reads of them what comes last.

    uint32_t firstRecord() const { return isDrivers ? 0 : 2; }
    std::string fields() const {
        std::string text = writes ? "written_buffers: [1], buffers: [0, 1" : "buffers: [0, 1";
        for (const RenderSlot slot : records) {
            text += sys::format(", %u", toUnderlying(slot));
        }
        text += "], constants: [";
        for (const auto& [kind, slot, words] : constants) {
            text += sys::format("{kind: %u, slot: %u, words: %u}, ", kind, slot, words);
        }
        text += "], ";
        if (samples) {
            text += sys::format("textures: [{slot: 1, written: %s}], samplers: [1], ", writes ? "true" : "false");
        }
        return text + more;
    }
};
using Programs = std::map<RenderStage, Program>;

inline const std::array<Programs, kPipelineKinds>& programs() {
    using enum RenderStage;
    const Program reader{.records = {kRenderSlotViewMappings}, .constants = {{84, 0, 1}, {85, 0, 1}, {108, 0, 1}}};
    const Program shader{
        .constants = {{25, 0, 1}, {27, 0, 4}, {28, 0, 2}, {43, 2, 1}, {75, 0, 2}, {111, 0, 1}, {112, 0, 1}},
        .more = "program: {has_texture_stores: true}"};
    const std::vector tables{kRenderSlotTextureReadDescriptors, kRenderSlotSamplerHeap};
    const Program sampler{.records = tables, .constants = {{11, 1, 4}, {113, 1, 1}}, .samples = true};
    Program textureWriter = sampler;
    textureWriter.writes = true;
    textureWriter.more = "program: {spill_bytes: 4096}";
    const Program mesh{.records = {kRenderSlotViewMappings},
                       .constants = {{84, 0, 1}, {108, 0, 1}},
                       .more = "mesh: {threads_per_threadgroup: {x: 32, y: 1, z: 1}}"};
    // Whichever draw first has a mesh stage, that finds what the pass hands to all.
    const std::vector tablesOfPass{kRenderSlotTextureReadDescriptors, kRenderSlotSamplerHeap,
                                   kRenderSlotIndirectionTable};
    Program texturedMesh = sampler;
    texturedMesh.records = tablesOfPass;
    texturedMesh.more = mesh.more;
    static const std::array<Programs, kPipelineKinds> all{{
        {{Vertex, reader}, {Fragment, shader}},
        {{Vertex, reader}, {Fragment, shader}},
        {{Vertex, reader},
         {Fragment,
          {.writes = true, .records = {kRenderSlotDepthRanges}, .more = "fragment_link: {uses_depth_ranges: true}"}}},
        {{Vertex,
          {.writes = true,
           .records = {kRenderSlotBaseVertex, kRenderSlotBaseInstance, kRenderSlotBaseInstanceValue},
           .more = "program: {spill_bytes: 4096}"}}},
        {{Vertex, sampler}, {Fragment, sampler}},
        {{Vertex, textureWriter}, {Fragment, textureWriter}},
        {{Vertex,
          {.records = {kRenderSlotTessellationFactors, kRenderSlotPatchIndices, kRenderSlotControlPointIndices,
                       kRenderSlotBaseInstance},
           .constants = {{60, 3, 1}, {60, 4, 1}, {60, 5, 1}, {60, 6, 1}},
           .more = "tessellation: {post_tessellation: 1, factor_step_function: 2}"}},
         {Fragment, sampler}},
        {{Object,
          {.records = {kRenderSlotMeshGrid, kRenderSlotMeshGridScale},
           .constants = {{43, 1, 1}, {84, 0, 1}, {111, 0, 1}},
           .more = "object: {threads_per_threadgroup: {x: 4, y: 2, z: 1}}"}},
         {Mesh, mesh},
         {Fragment, {.writes = true}}},
        {{Object, {.records = {kRenderSlotMeshGrid}, .isDrivers = true}}, {Mesh, mesh}, {Fragment, shader}},
        {{Object,
          {.records = tablesOfPass,
           .constants = {{11, 1, 4}, {113, 1, 1}},
           .more = "object: {threads_per_threadgroup: {x: 4, y: 2, z: 1}}",
           .samples = true}},
         {Mesh, texturedMesh},
         {Fragment, textureWriter}},
        {{Tile,
          {.writes = true,
           .records = tables,
           .constants =
               {{54, 0, 1}, {55, 0, 1}, {56, 0, 1}, {57, 0, 1}, {43, 2, 1}, {111, 0, 1}, {11, 1, 4}, {113, 1, 1}},
           .samples = true}}},
    }};
    return all;
}

/// Each draw but the first of a kind differs from the one before in a single setting.
inline std::vector<Step> eachSettingWithEachPipeline() {
    constexpr uint32_t kOther = 7;  // It changes the value of every setting.
    std::vector<Step> steps;
    Model model{};
    for (uint32_t kind = 0; kind < kPipelineKinds; ++kind) {
        const auto addStep = [&](Setting changed) {
            steps.push_back({.model = model, .changes = {changed}, .work = Work{(kind + 3) % kInheriting}});
        };
        for (uint32_t setting = kPipeline; setting < kSettings; ++setting) {
            const auto stage = RenderStage((setting - kFirstBinding) / kStageBindings);
            if (setting < kFirstBinding || programs()[kind].contains(stage)) {
                model[setting] = setting == kPipeline ? kind : model[setting] + kOther;
                addStep(Setting{setting});
            }
        }
        for (uint32_t twist = 1; twist < kPipelineTwists; ++twist) {
            model[kPipeline] += kPipelineKinds;
            addStep(kPipeline);
        }
    }
    return steps;
}

}  // namespace ZQV
