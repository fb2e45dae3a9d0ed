// Each member of a pipeline's descriptor, changed alone, changes the key or the words that it is for, and nothing else.
#include "tests/programs/pipeline_work.h"

namespace ZQV {
namespace {

using Work = PipelineWork;
using Mask = NYQColorWriteMask;
using Tessellation = VDM::TessellationState;

/// The addresses of the tables through which functions that are linked later are called.
constexpr uint32_t kLinkTableBytes = 4 * 8;

/// The draws keep what the pass's other attachments hold, so the pass may have any.
void allowMoreTargets(Work& work) {
    // Starts at slot 1 and covers kMaxDrawBuffers - 1 slots, so the first attachment keeps the
    // format that the row or the plain pipeline gave it.
    std::fill_n(&work.settings.formats[1], kMaxDrawBuffers - 1, NYQPixelFormatUnspecialized);
}

// One row of a table. `change` edits a descriptor before its pipeline is made, and `apply` edits a
// copy of the unchanged pipeline's work into what should come out. Both are plain function
// pointers, so the lambdas in the tables must not capture anything.
template <class Descriptor>
struct Member {
    // Goes into the trace of a failed comparison, so it should tell the rows of a table apart.
    const char* name;
    void (*change)(Descriptor&);
    void (*apply)(Work&);
};

// Rows for render, mesh and compute pipelines alike. They name the base descriptor, which a
// derived one can be passed as. Each `apply` writes to the keys of stages that a given kind may
// lack, and dropAbsentStages takes those writes back before the comparison.
constexpr Member<NYQPipelineDescriptor> kCommon[] = {
    {"needsCustomBorderColorSamplers", [](auto& descriptor) { descriptor.needsCustomBorderColorSamplers = true; },
     [](Work& work) {
         // The object key is left out here, just as the object stage is left out of the loads
         // below.
         work.vertexKey.customBorderColor = work.meshKey.customBorderColor = work.fragmentKey.customBorderColor =
             work.computeKey.customBorderColor = 1;
         // With its colour, a sampler takes three entries of eight bytes instead of one. Object functions do without.
         for (const RenderStage which : {RenderStage::Vertex, RenderStage::Fragment, RenderStage::Mesh}) {
             // Each of the four samplers grows from 8 to 24 bytes, which is 16 more, so a stage's
             // arguments grow by 64 bytes.
             work.loads[which].argumentBytes += 4 * 16;
         }
         // The kernel's load is held apart from the array of loads by stage, so the loop above
         // does not reach it.
         work.kernelLoad.argumentBytes += 4 * 16;
     }},
    {"textureWriteRoundingMode",
     [](auto& descriptor) { descriptor.textureWriteRoundingMode = NYQTextureWriteRoundingMode::ToNearestEven; },
     [](Work& work) { work.fragmentKey.textureWriteFPRoundingMode = work.computeKey.textureWriteFPRoundingMode = 2; }},
    {"maxNumRegisters", [](auto& descriptor) { descriptor.driverCompilerOptions["maxNumRegisters"] = int64_t{48}; },
     [](Work& work) {
         // The limit is expected in the common part of all five keys. The option is given as an
         // int64_t in a map looked up by name, so the name in `change` has to match exactly.
         for (auto* common : {&work.vertexKey.common, &work.objectKey.common, &work.meshKey.common,
                              &work.fragmentKey.common, &work.computeKey.common}) {
             common->maxTempRegisters = 48;
         }
     }},
    {"disableTextureRWBoundsCheck",
     [](auto& descriptor) { descriptor.driverCompilerOptions["disableTextureRWBoundsCheck"] = true; },
     [](Work& work) {
         // As with the register limit, the option belongs to the common part, so each stage that
         // the pipeline has must show it.
         for (auto* common : {&work.vertexKey.common, &work.objectKey.common, &work.meshKey.common,
                              &work.fragmentKey.common, &work.computeKey.common}) {
             common->disableTextureRWBoundsCheck = 1;
         }
     }},
};

// Rows for what render and mesh pipelines share. Mutable buffers form a mask with one bit for each
// index: buffer 3 alone gives 1 << 3 = 8, here and in the rows for the other stages' buffers.
constexpr Member<NYQDrawPipelineDescriptor> kDraw[] = {
    {"fragmentBuffers", [](auto& draw) { draw.fragmentBuffers[3].mutability = NYQMutability::Mutable; },
     [](Work& work) { work.fragmentKey.mutableBuffers = 8; }},
    {"maxVertexAmplificationCount", [](auto& draw) { draw.maxVertexAmplificationCount = 2; },
     [](Work& work) {
         // The fragment key is not among these: the count concerns the stages before
         // rasterization, and the settings carry it once more as the number of views.
         work.vertexKey.max_vertex_amplification_count = work.objectKey.maxVertexAmplificationCount =
             work.meshKey.maxVertexAmplificationCount = 2;
         work.settings.views = 2;
     }},
    {"rasterSampleCount", [](auto& draw) { draw.rasterSampleCount = 4; },
     [](Work& work) {
         // The target state holds counts as powers of two, so 4 samples are stored as 2. With no
         // colour count given, the colour samples follow the raster samples. The settings keep the
         // plain number.
         work.targets.state.sampleCountPOT = work.targets.state.colorSampleCountPOT = 2;
         work.settings.samples = 4;
     }},
    {"colorSampleCount",
     [](auto& draw) {
         // The two counts differ on purpose: if one were taken for the other, the exponents
         // expected below would not match.
         draw.rasterSampleCount = 4;
         draw.colorSampleCount = 2;
     },
     [](Work& work) {
         // 4 raster samples give the exponent 2 and 2 colour samples give 1. The settings' count
         // follows the raster samples, not the colour samples.
         work.targets.state.sampleCountPOT = 2;
         work.targets.state.colorSampleCountPOT = 1;
         work.settings.samples = 4;
     }},
    {"isRasterizationEnabled", [](auto& draw) { draw.isRasterizationEnabled = false; },
     [](Work& work) {
         // Added with |= because the other bits of the word must stay as they were in the plain
         // pipeline.
         work.raster.control |= PipelineRasterRecord::RasterizerDiscard(1);
         // Fills every slot, the first attachment's included, whereas allowMoreTargets spares that
         // one. No key changes in this row, so the functions are expected to be compiled as
         // before.
         work.settings.formats.fill(NYQPixelFormatUnspecialized);
     }},
    {"isAlphaToCoverageEnabled", [](auto& draw) { draw.isAlphaToCoverageEnabled = true; },
     [](Work& work) { work.fragmentKey.fragmentState.alphaToCoverage = 1; }},
    {"isAlphaToOneEnabled", [](auto& draw) { draw.isAlphaToOneEnabled = true; },
     [](Work& work) { work.fragmentKey.fragmentState.alphaToOne = 1; }},
    {"openGLModeEnabled", [](auto& draw) { draw.openGLModeEnabled = true; },
     [](Work& work) { work.fragmentKey.openglMode = 1; }},
    {"sampleMask", [](auto& draw) { draw.sampleMask = 1; },
     [](Work& work) {
         // The key only says that coverage is changed in some way; the mask itself is in the
         // settings. Two pipelines with different masks can therefore agree in this part of the
         // key.
         work.fragmentKey.fragmentState.sampleCoverage = 1;
         work.settings.sampleMask = 1;
     }},
    {"sampleCoverage", [](auto& draw) { draw.sampleCoverage = 0.5f; },
     [](Work& work) {
         // The same flag as for a sample mask, while the fraction goes to its own setting.
         work.fragmentKey.fragmentState.sampleCoverage = 1;
         work.settings.sampleCoverage = 0.5f;
     }},
    {"depthAttachmentPixelFormat", [](auto& draw) { draw.depthAttachmentPixelFormat = NYQPixelFormat::D32; },
     [](Work& work) { work.settings.formats[kDepthAttachment] = NYQPixelFormat::D32; }},
    {"stencilAttachmentPixelFormat", [](auto& draw) { draw.stencilAttachmentPixelFormat = NYQPixelFormat::S8; },
     [](Work& work) { work.settings.formats[kStencilAttachment] = NYQPixelFormat::S8; }},
    {"isLogicOperationEnabled", [](auto& draw) { draw.isLogicOperationEnabled = true; },
     [](Work& work) {
         // The key numbers the operations in its own way: the descriptor's default gives the state
         // 1 here, and the descriptor's 6 gives 2 in the next row.
         work.fragmentKey.fragmentState.logicOp = 1;
         work.fragmentKey.fragmentState.logicOpState = 1;
         // The result now depends on what the target already holds, so the pass type is
         // translucent, as it is for blending.
         work.fragments.control |= FragmentControlBits::kPasstype(PassType::Translucent);
         allowMoreTargets(work);
     }},
    {"logicOperation",
     [](auto& draw) {
         // The operation is tried with logic operations switched on, so the expectation repeats
         // all of the previous row and differs from it only in the state.
         draw.isLogicOperationEnabled = true;
         draw.logicOperation = 6;
     },
     [](Work& work) {
         work.fragmentKey.fragmentState.logicOp = 1;
         work.fragmentKey.fragmentState.logicOpState = 2;
         work.fragments.control |= FragmentControlBits::kPasstype(PassType::Translucent);
         allowMoreTargets(work);
     }},
    {"alphaTestFunction",
     [](auto& draw) {
         // The test is switched on together with its function, and both the switch and the number
         // have to arrive in the key.
         draw.isAlphaTestEnabled = true;
         draw.alphaTestFunction = 4;
     },
     [](Work& work) {
         // Unlike the logic operation, the comparison function reaches the key with its number
         // unchanged: 4 stays 4.
         work.fragmentKey.fragmentState.alphaTest = 1;
         work.fragmentKey.fragmentState.alphaTestFunc = 4;
     }},
    {"sampleCoverageInvert",
     [](auto& draw) {
         // The inversion is tried in OpenGL mode, so the effect of that mode is part of the
         // expectation too.
         draw.openGLModeEnabled = true;
         draw.sampleCoverageInvert = true;
     },
     [](Work& work) {
         // Inversion sets the coverage flag as well, although neither a mask nor a fraction was
         // given, and so the settings for those two stay as they were.
         work.fragmentKey.openglMode = 1;
         work.fragmentKey.fragmentState.sampleCoverage = work.fragmentKey.fragmentState.sampleCoverageInvert = 1;
     }},
    {"supportAddingFragmentBinaryFunctions", [](auto& draw) { draw.supportAddingFragmentBinaryFunctions = true; },
     [](Work& work) {
         // The fragment, vertex and compute keys have a second field for visible functions, which
         // must agree with the common one. The object and mesh rows expect the common field alone.
         work.fragmentKey.common.mayLinkBinaryFunctions = work.fragmentKey.supportExternalVisibleFunctions = 1;
         // Adds 4 * 8 = 32 bytes to the arguments of this stage alone; the other stages' loads
         // must not move.
         work.loads[RenderStage::Fragment].argumentBytes += kLinkTableBytes;
     }},
    {"isPointSmoothEnabled", [](auto& draw) { draw.isPointSmoothEnabled = true; },
     [](Work& work) {
         // Smooth points bring the output of the point size with them, so one member sets two
         // fields.
         work.fragmentKey.fragmentState.smoothPoints = work.fragmentKey.fragmentState.outputPointSize = 1;
     }},
    {"fragmentDepthCompareClampMask", [](auto& draw) { draw.fragmentDepthCompareClampMask = 5; },
     [](Work& work) { work.fragmentKey.pcf.depthCompareClampMask = 5; }},
    {"explicitVisibilityGroupID", [](auto& draw) { draw.explicitVisibilityGroupID = 5; },
     [](Work& work) { work.fragments.passMask = 5; }},

    // The first attachment, of RGBA8.
    {"red", [](auto& draw) { draw.colorAttachments[0].writeMask = Mask::kAll ^ Mask::kRed; },
     [](Work& work) {
         // In the rows for red, green and blue, the pass mask is 0x1FFFF without one bit: bit 0
         // gives 0x1FFFE, bit 1 gives 0x1FFFD and bit 2 gives 0x1FFFB.
         work.fragmentKey.colorMaskState.redEnableBits = 0;
         work.fragments.passMask = 0x1FFFE;
     }},
    {"green", [](auto& draw) { draw.colorAttachments[0].writeMask = Mask::kAll ^ Mask::kGreen; },
     [](Work& work) {
         work.fragmentKey.colorMaskState.greenEnableBits = 0;
         work.fragments.passMask = 0x1FFFD;
     }},
    {"blue", [](auto& draw) { draw.colorAttachments[0].writeMask = Mask::kAll ^ Mask::kBlue; },
     [](Work& work) {
         work.fragmentKey.colorMaskState.blueEnableBits = 0;
         work.fragments.passMask = 0x1FFFB;
     }},
    {"alpha", [](auto& draw) { draw.colorAttachments[0].writeMask = Mask::kAll ^ Mask::kAlpha; },
     [](Work& work) {
         work.fragmentKey.colorMaskState.alphaEnableBits = 0;
         // Not 0x1FFFF without bit 3, as the three rows above might suggest: bits 0 to 2 are all
         // that is left. This row also frees the other targets' formats, which the rows for red,
         // green and blue do not.
         work.fragments.passMask = 7;
         allowMoreTargets(work);
     }},
    {"blending",
     [](auto& draw) {
         // Replaces the whole attachment, so the pixel format is copied from the old one to keep
         // it. The four factors and the two operations all differ, so that exchanging colour with
         // alpha, or source with destination, would show in the key.
         draw.colorAttachments[0] = {draw.colorAttachments[0].pixelFormat, NYQBlendingState::Enabled,
                                     NYQBlendFactor::SourceColor,          NYQBlendFactor::SourceAlpha,
                                     NYQBlendFactor::DestinationColor,     NYQBlendFactor::DestinationAlpha,
                                     NYQBlendOperation::Subtract,          NYQBlendOperation::Max};
     },
     [](Work& work) {
         // The key's numbers are written out rather than computed from the descriptor's
         // enumerators, so this row also pins down the translation of these factors and
         // operations.
         work.fragmentKey.blendState[0] = {
             .enable = 1, .src = 3, .dst = 5, .srcA = 7, .dstA = 9, .equation = 4, .equationA = 2};
         work.fragments.control |= FragmentControlBits::kPasstype(PassType::Translucent);
         allowMoreTargets(work);
     }},
    {"sRGB", [](auto& draw) { draw.colorAttachments[0].pixelFormat = NYQPixelFormat::sRGBA8; },
     [](Work& work) {
         // Only the gamma flag of the encoded target changes. The rest of its encoding is that of
         // the plain RGBA8 target, since the components and their sizes are the same.
         work.targets.encoded[0].gammaCorrection = 1;
         work.settings.formats[0] = NYQPixelFormat::sRGBA8;
     }},
    {"signed integers", [](auto& draw) { draw.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8I; },
     [](Work& work) {
         // The components keep their size and number, so only the format of the draw buffer and
         // the setting change. The colour mask and the pass mask stay.
         work.targets.encoded[0].setFormat(DrawBufferFormat::Sint8);
         work.settings.formats[0] = NYQPixelFormat::RGBA8I;
     }},
    {"no attachment", [](auto& draw) { draw.colorAttachments[0].pixelFormat = {}; },
     [](Work& work) {
         // With the only target gone, its encoding, its enabled bit, its colour mask and the pass
         // mask all go to zero together. One of them left behind would describe a target that does
         // not exist.
         work.targets.encoded[0] = {};
         work.targets.state.enabledBits = 0;
         work.fragmentKey.colorMaskState = {};
         work.fragments.passMask = 0;
         // The empty format says that there is no attachment; it is not the unspecialized format
         // that allowMoreTargets writes.
         work.settings.formats[0] = {};
     }},
};

// Rows for pipelines with a vertex stage. Some tessellation members go to the vertex key and to
// the control word of the settings, others to the settings alone: the winding, the largest factor
// and the scaling are not expected in any key.
constexpr Member<NYQRenderPipelineDescriptor> kRender[] = {
    {"vertexBuffers", [](auto& render) { render.vertexBuffers[3].mutability = NYQMutability::Mutable; },
     [](Work& work) { work.vertexKey.mutableBuffers = 8; }},
    {"supportAddingVertexBinaryFunctions", [](auto& render) { render.supportAddingVertexBinaryFunctions = true; },
     [](Work& work) {
         work.vertexKey.common.mayLinkBinaryFunctions = work.vertexKey.supportExternalVisibleFunctions = 1;
         work.loads[RenderStage::Vertex].argumentBytes += kLinkTableBytes;
     }},
    {"inputPrimitiveTopology", [](auto& render) { render.inputPrimitiveTopology = NYQPrimitiveTopologyClass::Point; },
     [](Work& work) { work.vertexKey.addDefaultPointSize = 1; }},
    {"tessellationPartitionMode", [](auto& render) { render.tessellationPartitionMode = 2; },
     [](Work& work) {
         // The mode is needed twice, in the key and in the control word, and the two must agree.
         work.vertexKey.partition_mode = 2;
         // An odd partition has one segment less.
         Tessellation::kPartitionMode.set(work.settings.tessellation.control, 2);
         // The field holds the factor less one. One segment less than 16 leaves 15, which is
         // stored as 14; in the same way, a largest factor of 8 is stored as 7 in the row below.
         Tessellation::kMaxFactorLessOne.set(work.settings.tessellation.control, 14);
     }},
    {"tessellationFactorStepFunction", [](auto& render) { render.tessellationFactorStepFunction = 2; },
     [](Work& work) {
         // Like the partition mode, the step function is expected with the same number in the key
         // and in the control word.
         work.vertexKey.step_function = 2;
         Tessellation::kStepFunction.set(work.settings.tessellation.control, 2);
     }},
    {"tessellationFactorFormat", [](auto& render) { render.tessellationFactorFormat = 1; },
     [](Work& work) {
         // The factor format also goes to both places, unlike the winding order that follows.
         work.vertexKey.tessFactorFormat = 1;
         Tessellation::kFactorFormat.set(work.settings.tessellation.control, 1);
     }},
    {"tessellationOutputWindingOrder", [](auto& render) { render.tessellationOutputWindingOrder = 1; },
     [](Work& work) { Tessellation::kWinding.set(work.settings.tessellation.control, 1); }},
    {"maxTessellationFactor", [](auto& render) { render.maxTessellationFactor = 8; },
     [](Work& work) { Tessellation::kMaxFactorLessOne.set(work.settings.tessellation.control, 7); }},
    {"isTessellationFactorScaleEnabled", [](auto& render) { render.isTessellationFactorScaleEnabled = true; },
     [](Work& work) { work.settings.scalesTessellationFactors = 1; }},
    {"vertexAmplificationMode", [](auto& render) { render.vertexAmplificationMode = 1; },
     [](Work& work) { work.vertexKey.vertex_amplification_mode = 1; }},
    {"clipDistanceEnableMask", [](auto& render) { render.clipDistanceEnableMask = 5; },
     [](Work& work) { work.vertexKey.clipDistanceEnableMask = 5; }},
    {"vertexDepthCompareClampMask", [](auto& render) { render.vertexDepthCompareClampMask = 5; },
     [](Work& work) { work.vertexKey.pcf.depthCompareClampMask = 5; }},
};

// Rows for the object and mesh stages. Sizes and limits go mainly to the geometry part of the
// settings, and some of them also to the keys or the answers.
constexpr Member<NYQMeshRenderPipelineDescriptor> kMesh[] = {
    {"objectBuffers", [](auto& mesh) { mesh.objectBuffers[3].mutability = NYQMutability::Mutable; },
     [](Work& work) { work.objectKey.mutableBuffers = 8; }},
    {"meshBuffers", [](auto& mesh) { mesh.meshBuffers[3].mutability = NYQMutability::Mutable; },
     [](Work& work) { work.meshKey.mutableBuffers = 8; }},
    {"supportAddingObjectBinaryFunctions", [](auto& mesh) { mesh.supportAddingObjectBinaryFunctions = true; },
     [](Work& work) {
         // Just the common field; this row expects nothing else in the object key.
         work.objectKey.common.mayLinkBinaryFunctions = 1;
         work.loads[RenderStage::Object].argumentBytes += kLinkTableBytes;
     }},
    {"supportAddingMeshBinaryFunctions", [](auto& mesh) { mesh.supportAddingMeshBinaryFunctions = true; },
     [](Work& work) {
         work.meshKey.common.mayLinkBinaryFunctions = 1;
         work.loads[RenderStage::Mesh].argumentBytes += kLinkTableBytes;
     }},
    {"payloadMemoryLength", [](auto& mesh) { mesh.payloadMemoryLength = 64; },
     [](Work& work) {
         // Both stages need the length, as one writes the payload that the other reads, so the two
         // keys and the geometry settings must hold the same number.
         work.objectKey.payloadMemoryLength = work.meshKey.payloadMemoryLength = 64;
         work.settings.geometry.payload_size = 64;
     }},
    {"maxTotalThreadsPerObjectThreadgroup", [](auto& mesh) { mesh.maxTotalThreadsPerObjectThreadgroup = 64; },
     [](Work& work) {
         // The limit is expected in three places: the key of its stage, the geometry settings and
         // the answers. The mesh stage's limit must not move with it.
         work.objectKey.maxTotalThreadsPerThreadgroup = 64;
         work.settings.geometry.object_max_threads_per_tg = work.answers.maxObjectThreads = 64;
     }},
    {"maxTotalThreadsPerMeshThreadgroup", [](auto& mesh) { mesh.maxTotalThreadsPerMeshThreadgroup = 64; },
     [](Work& work) {
         // The counterpart of the object row, with the mesh stage's own fields. Since both rows
         // use 64, it is the field that changes, not the number, that tells them apart.
         work.meshKey.maxTotalThreadsPerThreadgroup = 64;
         work.settings.geometry.mesh_max_threads_per_tg = work.answers.maxMeshThreads = 64;
     }},
    {"requiredThreadsPerObjectThreadgroup", [](auto& mesh) { mesh.requiredThreadsPerObjectThreadgroup = {8, 4, 2}; },
     [](Work& work) { work.settings.geometry.object_tg_dims = {8, 4, 2}; }},
    {"requiredThreadsPerMeshThreadgroup", [](auto& mesh) { mesh.requiredThreadsPerMeshThreadgroup = {8, 4, 2}; },
     [](Work& work) { work.settings.geometry.mesh_tg_dims = {8, 4, 2}; }},
    {"maxThreadgroupsPerMeshGrid", [](auto& mesh) { mesh.maxThreadgroupsPerMeshGrid = {8, 4, 2}; },
     [](Work& work) { work.settings.geometry.max_mesh_tgs = {8, 4, 2}; }},
};

// Rows for kernels. Their argument bytes are counted in kernelLoad, and not under a stage in the
// array of loads.
constexpr Member<NYQComputePipelineDescriptor> kCompute[] = {
    {"buffers", [](auto& compute) { compute.buffers[3].mutability = NYQMutability::Mutable; },
     [](Work& work) { work.computeKey.mutableBuffers = 8; }},
    {"supportAddingBinaryFunctions", [](auto& compute) { compute.supportAddingBinaryFunctions = true; },
     [](Work& work) {
         // The same pair of fields as for vertex and fragment functions, here with the kernel's
         // load.
         work.computeKey.common.mayLinkBinaryFunctions = work.computeKey.supportExternalVisibleFunctions = 1;
         work.kernelLoad.argumentBytes += kLinkTableBytes;
     }},
    {"maxTotalThreadsPerThreadgroup", [](auto& compute) { compute.maxTotalThreadsPerThreadgroup = 64; },
     [](Work& work) { work.computeKey.maxTotalThreadsPerThreadgroup = work.answers.maxThreads = 64; }},
};

// Rows for tile pipelines, whose expectations are split: buffers, linking and colour masks are in
// the fragment key, while the thread limit and the dispatch size are in the tile key. The common
// and draw tables are not run for this kind, so the sample counts and attachments have rows of
// their own here.
constexpr Member<NYQTileRenderPipelineDescriptor> kTile[] = {
    {"tileBuffers", [](auto& tile) { tile.tileBuffers[3].mutability = NYQMutability::Mutable; },
     [](Work& work) { work.fragmentKey.mutableBuffers = 8; }},
    {"maxTotalThreadsPerThreadgroup", [](auto& tile) { tile.maxTotalThreadsPerThreadgroup = 64; },
     [](Work& work) { work.tileKey.maxTotalThreadsPerThreadgroup = work.answers.maxThreads = 64; }},
    {"threadgroupSizeMatchesTileSize", [](auto& tile) { tile.threadgroupSizeMatchesTileSize = true; },
     [](Work& work) { work.tileKey.dispatchSizeMatchesTileSize = work.answers.matchesTileSize = 1; }},
    {"colorAttachments", [](auto& tile) { tile.colorAttachments[0].pixelFormat = NYQPixelFormat::A8; },
     [](Work& work) {
         // A8 has one component where RGBA8 has four, so both the number written and the swizzle
         // before the write change.
         work.targets.encoded[0].numWrittenComponents = 1;
         work.targets.encoded[0].preEmitSwizzle = 6;
         work.settings.formats[0] = NYQPixelFormat::A8;
     }},
    {"a second attachment", [](auto& tile) { tile.colorAttachments[1].pixelFormat = NYQPixelFormat::RGBA8; },
     [](Work& work) {
         // Copies the first target's encoding, since both are RGBA8, and then corrects the one
         // field that differs. The offset of 4 matches the four bytes that a pixel of the first
         // target takes.
         work.targets.encoded[1] = work.targets.encoded[0];
         work.targets.encoded[1].outputPartitionOffset = 4;
         // One bit for each attachment: 1 for the first and 2 for the second make 3. The four
         // colour masks below count attachments in the same way.
         work.targets.state.enabledBits = 3;
         auto& masks = work.fragmentKey.colorMaskState;
         masks.redEnableBits = masks.greenEnableBits = masks.blueEnableBits = masks.alphaEnableBits = 3;
         work.settings.formats[1] = NYQPixelFormat::RGBA8;
     }},
    {"rasterSampleCount", [](auto& tile) { tile.rasterSampleCount = 4; },
     [](Work& work) {
         // 4 samples are the exponent 2, and the colour samples follow when no count of their own
         // is given.
         work.targets.state.sampleCountPOT = work.targets.state.colorSampleCountPOT = 2;
         work.settings.samples = 4;
     }},
    {"colorSampleCount",
     [](auto& tile) {
         // The same change as in the draw table, but with another result: there the raster
         // exponent stays 2, here both exponents are 1.
         tile.rasterSampleCount = 4;
         tile.colorSampleCount = 2;
     },
     [](Work& work) {
         // A kernel sees only the samples that are stored.
         work.targets.state.sampleCountPOT = work.targets.state.colorSampleCountPOT = 1;
         // The settings still name the 4 samples of the raster, although the key sees 2.
         work.settings.samples = 4;
     }},
    {"supportAddingBinaryFunctions", [](auto& tile) { tile.supportAddingBinaryFunctions = true; },
     [](Work& work) {
         // A tile function links through the fragment key, but its bytes are counted under the
         // tile stage and not in kernelLoad.
         work.fragmentKey.common.mayLinkBinaryFunctions = work.fragmentKey.supportExternalVisibleFunctions = 1;
         work.loads[RenderStage::Tile].argumentBytes += kLinkTableBytes;
     }},
};

/// Every function takes four samplers, which commands in buffers could not give it.
constexpr char kFields[] = "samplers: [0, 1, 2, 3]";

/// Makes a pipeline of the kind, which `change` may alter first.
Work workOf(const std::function<void(NYQRenderPipelineDescriptor&)>& change) {
    // The four overloads are told apart by the descriptor in the std::function. A lambda with an
    // explicit parameter type finds its own, but a callable that takes the base descriptor would
    // fit several, so expectEachMemberCounts names the type itself.
    PipelineRun run;
    auto descriptor = PipelineRun::withTarget<NYQRenderPipelineDescriptor>();
    // Has to be off, because the functions take samplers. It is set before `change` runs, as are
    // the functions, so a row may override any of these.
    descriptor.supportIndirectCommandBuffers = false;
    descriptor.vertexFunction = run.function("Vertex", kFields);
    descriptor.fragmentFunction = run.function("Fragment", kFields);
    change(descriptor);
    return run.make(descriptor);
}
Work workOf(const std::function<void(NYQMeshRenderPipelineDescriptor&)>& change) {
    PipelineRun run;
    auto descriptor = PipelineRun::withTarget<NYQMeshRenderPipelineDescriptor>();
    descriptor.supportIndirectCommandBuffers = false;
    descriptor.objectFunction = run.function("Object", kFields);
    descriptor.meshFunction = run.function("Mesh", kFields);
    descriptor.fragmentFunction = run.function("Fragment", kFields);
    change(descriptor);
    return run.make(descriptor);
}
Work workOf(const std::function<void(NYQComputePipelineDescriptor&)>& change) {
    PipelineRun run;
    // Starts from an empty descriptor and not from withTarget, as a kernel has no attachments.
    NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction = run.function("Kernel", kFields);
    change(descriptor);
    return run.make(descriptor);
}
Work workOf(const std::function<void(NYQTileRenderPipelineDescriptor&)>& change) {
    PipelineRun run;
    auto descriptor = PipelineRun::withTarget<NYQTileRenderPipelineDescriptor>();
    // A tile function is made from the same kind of source as a kernel; it is the descriptor that
    // makes it a tile pipeline.
    descriptor.tileFunction = run.function("Kernel", kFields);
    change(descriptor);
    return run.make(descriptor);
}

/// Gives the stages that the kind of pipeline lacks what they have without a pipeline.
void dropAbsentStages(Work& work, const Work& plain) {
    using Token = _ZQKStreamToken;
    // Asks the plain pipeline which keys it has and copies the rest back from it. For example, the
    // border colour row writes 1 to all of its keys; for a compute pipeline, the vertex, mesh and
    // fragment keys return to their plain values and only the compute key keeps the 1.
    const auto drop = [&](auto Work::* key, Token record) {
        if (!plain.hasKey(record)) {
            work.*key = plain.*key;
        }
    };
    // The tile key is not in this list, since only the table for tile pipelines writes to it.
    drop(&Work::vertexKey, Token::VertexState), drop(&Work::objectKey, Token::ObjectState);
    drop(&Work::meshKey, Token::MeshState), drop(&Work::fragmentKey, Token::FragmentState);
    drop(&Work::computeKey, Token::ComputeState);

    // No argument bytes in the plain pipeline means that the stage is absent. This relies on every
    // function taking samplers, for a stage without arguments would look absent too. The test must
    // be on `without`, because a row may already have added bytes to `load`.
    const auto dropLoad = [](LoadFigures& load, const LoadFigures& without) {
        if (without.argumentBytes == 0) {
            load = without;
        }
    };
    for (const RenderStage which : kRenderStages) {
        dropLoad(work.loads[which], plain.loads[which]);
    }
    dropLoad(work.kernelLoad, plain.kernelLoad);
}

// Makes one unchanged pipeline as the base, then, for each row, a pipeline with that row's change.
// The whole work is compared, so a row fails both when an expected effect is missing and when some
// other field moves.
template <class Descriptor>
void expectEachMemberCounts(const auto&... tables) {
    // Made once for all tables, since the rows only copy it.
    const Work plain = workOf(std::function<void(Descriptor&)>([](Descriptor&) {}));
    const auto check = [&](const auto& rows) {
        for (const auto& [name, change, apply] : rows) {
            SCOPED_TRACE(name);
            // A fresh copy for each row, so that the effects of one row do not carry over into the
            // next.
            Work expected = plain;
            apply(expected);
            // Must follow `apply`, whose writes to absent stages it undoes.
            dropAbsentStages(expected, plain);
            // An empty text means no differences; otherwise the text ends up in the failure
            // message, under the name of the row.
            EXPECT_EQ(differencesOf(workOf(std::function<void(Descriptor&)>(change)), expected), "");
        }
    };
    (check(tables), ...);
}

// The common and draw rows are run here and again for mesh pipelines, each time against the base
// of that kind.
TEST(DescriptorMembers, OfRenderPipelines) {
    expectEachMemberCounts<NYQRenderPipelineDescriptor>(kCommon, kDraw, kRender);
}

TEST(DescriptorMembers, OfMeshPipelines) {
    expectEachMemberCounts<NYQMeshRenderPipelineDescriptor>(kCommon, kDraw, kMesh);
}

TEST(DescriptorMembers, OfComputePipelines) {
    expectEachMemberCounts<NYQComputePipelineDescriptor>(kCommon, kCompute);
}

TEST(DescriptorMembers, OfTilePipelines) {
    expectEachMemberCounts<NYQTileRenderPipelineDescriptor>(kTile);
}

// Switches seven device options on in different combinations, makes a render and a compute
// pipeline under each, and checks one field of a key for each option. Each option has its own
// pattern over the three runs, so a field that follows the wrong option is found without a run for
// every option.
TEST(DeviceOptions, EachReachesTheKeysThatItIsFor) {
    using enum DeviceOption;
    // The order matters: `found` below lists its fields in the same order, and the position
    // decides in which runs an option is on.
    constexpr std::array kOptions{noOOBFault, computeSplitDispatch, invariant,     enableFMAFold,
                                  discard,    simdBarrier,          rtzFloatCastWA};
    // No two options are on in the same runs.
    for (const uint32_t run : {1, 2, 4}) {
        // The position plus one, read in binary, names the runs. Position 0 gives 1 and is on in
        // the first run only; position 2 gives 3 and is on in the first two; position 6 gives 7
        // and is on in all. Adding one keeps each option on at least once. An eighth option would
        // give 8 and need a run of that number.
        const auto isOn = [run](uint32_t option) { return ((option + 1) & run) != 0; };
        // The options are set in state that belongs to the whole process, so each combination gets
        // a process of its own and leaves the other tests as they were.
        test::runInChildProcess([&] {
            uint64_t options = 0;
            for (uint32_t each = 0; each < kOptions.size(); ++each) {
                options |= isOn(each) ? bit(kOptions[each]) : 0;
            }
            // Comes before the first pipeline is made, so that both pipelines are made under these
            // options.
            sys::host().overriddenDeviceCreationFlags = options;
            const Work drawn = workOf([](NYQRenderPipelineDescriptor&) {});
            const auto kernel = workOf([](NYQComputePipelineDescriptor&) {}).computeKey;
            // The first entry is negated, because its field disables something: the option is on
            // when the field is 0. The others are on when their field is not 0.
            const std::array<bool, kOptions.size()> found{!kernel.common.disableSoftFaultOptimization,
                                                          kernel.supportComputeSplitDispatch != 0,
                                                          drawn.vertexKey.positionInvariance != 0,
                                                          drawn.vertexKey.enableFMAFold != 0,
                                                          drawn.fragmentKey.enableHLSLDiscardSemantics != 0,
                                                          kernel.enableConservativeLMFencing != 0,
                                                          kernel.enableRTZFloatCastWA != 0};
            // Checks options that are off as well, so a field that is set regardless of its option
            // fails in a run without it.
            for (uint32_t each = 0; each < found.size(); ++each) {
                EXPECT_EQ(found[each], isOn(each)) << "option " << toUnderlying(kOptions[each]);
            }
        });
    }
}

}  // namespace
}  // namespace ZQV
