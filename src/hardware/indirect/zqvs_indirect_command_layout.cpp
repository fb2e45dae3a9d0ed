/*
 * Works out where each part of an indirect command buffer lies, from the application's descriptor
 * and the number of commands. The parts are arrays with one element per command, and they follow
 * the space for the layout structure itself. Both entry points first fill in the flags and counts,
 * and the sizes that depend on them, and then move a SectionCursor over the sections in a fixed
 * order. The cursor merely remembers that something has grown too large; the entry points ask it
 * once at the end and then return no layout.
 */
#include "hardware/indirect/zqvs_indirect_command_layout.h"

#include "hardware/commands/zqvs_stream_prefetch.h"
#include "hardware/isa/zqvs_abi_state_load.h"
#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {
namespace {

using IndirectDescriptor = NYQIndirectCommandBufferDescriptor;

/// Places the sections of an indirect command buffer one after the other.
class SectionCursor {
public:
    SectionCursor(uint64_t start, uint64_t commandCount) : end_(start), commandCount_(commandCount) {}

    // An absent section is left as it was, so a caller that needs a certain value there must set
    // it itself. With `end_` at 64, 10 commands and a stride of 40, the section starts at 64 and
    // `end_` moves to 464.
    template <class Element>
    void place(IndirectSection<Element>& section, bool present, CheckedSize stride = sizeof(Element)) {
        if (present) {
            section = {low(end_), low(stride)};
            // Strides are checked on their own because with no commands the product is 0, which
            // would hide a stride that is too large.
            stridesFit_ &= stride.fitsIn(kLimit);
            end_ += stride * commandCount_;
        }
    }
    template <class Element>
    void placeTables(IndirectSection<Element>& section, bool present, uint64_t slots) {
        // `slots` becomes a CheckedSize before the multiplication so that fits() learns of an
        // overflow.
        place(section, present, CheckedSize(slots) * sizeof(Element));
    }
    void skip(uint64_t bytes) { end_ += bytes; }
    void align(uint64_t alignment) { end_ = end_.alignedUp(alignment); }

    // Ask this before relying on the offsets or end(). They keep just the lower 32 bits, so they
    // mean something only if this returns true.
    bool fits() const { return stridesFit_ && end_.fitsIn(kLimit); }
    uint64_t end() const { return low(end_); }

private:
    // One less than the mark for a missing offset, so that no offset in an accepted layout can be
    // mistaken for it.
    static constexpr uint64_t kLimit = kAbsentInLayout - 1;
    /// Returns 0 if `size` has overflowed. The layout is then refused, as fits() returns false.
    static uint32_t low(CheckedSize size) { return static_cast<uint32_t>(size.value().value_or(0)); }

    CheckedSize end_;
    uint64_t commandCount_;
    bool stridesFit_ = true;
};

constexpr uint64_t kIndirectRecordAlignment = 32;

// Dynamic strides count only if the commands have their own buffers. With inherited ones
// bindCountOf() gives 0, which leaves no slots for a table of strides.
IndirectLayoutFlags layoutFlagsOf(const IndirectDescriptor& descriptor, bool compute) {
    using Flags = IndirectLayoutFlags;
    return {Flags::kCompute(compute) | Flags::kInheritsPipeline(descriptor.inheritPipelineState) |
            Flags::kInheritsBuffers(descriptor.inheritBuffers) |
            Flags::kDynamicStrides(descriptor.supportDynamicAttributeStride && !descriptor.inheritBuffers)};
}

uint32_t bindCountOf(IndirectLayoutFlags flags, uint32_t count) {
    return flags.inheritsBuffers() ? 0 : count;
}

/// The offset of the branch to the pipeline's program, in the program that starts an indirect command.
uint32_t branchOffsetOf(IndirectLayoutFlags flags, size_t furtherAddresses, bool hasLocalMemory) {
    if (flags.inheritsPipeline()) {
        return kAbsentInLayout;
    }
    // Two addresses are counted in any case, one more if the command has its own buffers, and then
    // the further ones of the stage. With own buffers and one further address that makes 4.
    return narrow<uint32_t>(IndirectExecutionCommonGen4::paddedProgramSize(
        2 + !flags.inheritsBuffers() + furtherAddresses, hasLocalMemory));
}

uint16_t ownStateMaskOf(const IndirectDescriptor& descriptor) {
    // In the order of the bits in `ownStateMask`.
    const bool inherits[] = {descriptor.inheritDepthStencilState,  descriptor.inheritDepthBias,
                             descriptor.inheritDepthTestBounds,    descriptor.inheritDepthClipMode,
                             descriptor.inheritCullMode,           descriptor.inheritStencilReferenceValues,
                             descriptor.inheritFrontFacingWinding, descriptor.inheritTriangleFillMode,
                             descriptor.inheritBlendColor,         descriptor.inheritScissorRects,
                             descriptor.inheritViewports};
    uint64_t mask = 0;
    for (size_t state = 0; state < std::size(inherits); ++state) {
        // A set bit means that the command has its own state. If just the depth-stencil state and
        // the viewports aren't inherited, bits 0 and 10 make 0x401.
        mask |= inherits[state] ? 0 : bit(state);
    }
    return static_cast<uint16_t>(mask);
}

/// Reserves as many control-stream words for each indirect command as the largest of these types needs.
void sizeEntryBlocks(RenderIndirectLayout& layout, NYQIndirectCommandType types) {
    // All sizes are in bytes. The draw column holds the sizes of the direct commands, which are
    // larger than the indirect ones: Draw, IndexedDraw, PatchDraw and MeshDraw.
    static constexpr struct {
        NYQIndirectCommandType types;
        uint32_t ownState, inheritedState, draw;
    } kBlockBytes[] = {
        {NYQIndirectCommandTypeDraw, 24, 12, 16},
        {NYQIndirectCommandTypeDrawIndexed, 32, 20, 28},
        {NYQIndirectCommandTypesOfPatches, 44, 20, 36},
        {NYQIndirectCommandTypesOfMeshes, 52, 36, 28},
    };
    uint32_t state = 0, draw = 0;
    for (const auto& row : kBlockBytes) {
        if (types & row.types) {
            // The two maxima are taken separately since the draw block starts at the same offset
            // in every command. Patches and meshes with their own pipelines together get 52 + 36 =
            // 88 bytes, though either alone needs 80.
            state = std::max(state, layout.flags.inheritsPipeline() ? row.inheritedState : row.ownState);
            draw = std::max(draw, row.draw);
        }
    }
    layout.drawBlockOffset = layout.stateBlockOffset + state;
    layout.drawBlockEnd = layout.drawBlockOffset + draw;
}

void describeStagePrograms(RenderIndirectLayout& layout) {
    constexpr uint32_t kProgramBytes = 156, kProgramBytesWithoutBranch = 112;
    const IndirectLayoutFlags flags = layout.flags;
    layout.fragmentProgramSize = flags.inheritsPipeline() ? kProgramBytesWithoutBranch : kProgramBytes;
    layout.fragmentBranchOffset = branchOffsetOf(flags, 0, false);
    if (layout.hasVertexDraws()) {
        layout.vertexProgramSize = layout.fragmentProgramSize;
        layout.vertexBranchOffset = branchOffsetOf(flags, flags.hasDynamicStrides(), false);
    }
    if (layout.hasMeshDraws()) {
        layout.objectProgramSize = layout.meshProgramSize = layout.fragmentProgramSize;
        // The object program has local memory and one address more than the fragment program. The
        // mesh program has neither, so it shares the fragment program's offset.
        layout.objectBranchOffset = branchOffsetOf(flags, 1, true);
        layout.meshBranchOffset = layout.fragmentBranchOffset;
        layout.objectThreadgroupSlots = kIndirectObjectThreadgroupSlots;
    }
}

void placeRenderSections(RenderIndirectLayout& layout, SectionCursor& cursor) {
    constexpr uint32_t kOwnStateBytes = 84, kInheritedStateBytes = 28, kResourcesStride = 40;
    const bool vertex = layout.hasVertexDraws(), mesh = layout.hasMeshDraws();
    const bool ownPipeline = !layout.flags.inheritsPipeline();

    // Each command ends with a padding word. The space of one more command holds the final VDM::kReturnWord.
    cursor.place(layout.entries, true, layout.drawBlockEnd + sizeof(uint32_t));
    cursor.skip(layout.entries.stride);
    cursor.place(layout.pipelineState, true, ownPipeline ? kOwnStateBytes : kInheritedStateBytes);

    // With a stride that is a multiple of the code alignment, a single align() before the first
    // array keeps the programs of all commands and stages aligned.
    const uint32_t programStride = alignUp(layout.fragmentProgramSize, LoadShader::kCodeAlignment);
    cursor.align(LoadShader::kCodeAlignment);
    cursor.place(layout.fragmentPrograms, true, programStride);
    cursor.place(layout.vertexPrograms, vertex, programStride);
    cursor.place(layout.objectPrograms, mesh, programStride);
    cursor.place(layout.meshPrograms, mesh, programStride);

    if (layout.flags.inheritsBuffers()) {
        layout.vertexBuffers = layout.objectBuffers = layout.meshBuffers = layout.fragmentBuffers = {0, 0};
    } else {
        cursor.placeTables(layout.vertexBuffers, vertex, layout.vertexBufferCount);
        cursor.placeTables(layout.objectBuffers, mesh, layout.objectBufferCount);
        cursor.placeTables(layout.meshBuffers, mesh, layout.meshBufferCount);
        cursor.placeTables(layout.fragmentBuffers, true, layout.fragmentBufferCount);
    }

    cursor.place(layout.vertexArguments, vertex);
    cursor.place(layout.vertexResources, vertex && ownPipeline, kResourcesStride);
    cursor.place(layout.objectArguments, mesh);
    cursor.place(layout.meshArguments, mesh);
    cursor.place(layout.objectResources, mesh && ownPipeline, kResourcesStride);
    cursor.place(layout.meshResources, mesh && ownPipeline, kResourcesStride);
    cursor.place(layout.fragmentArguments, true);
    cursor.place(layout.fragmentResources, ownPipeline, kResourcesStride);

    cursor.place(layout.drawArguments, vertex);
    cursor.place(layout.meshDispatches, mesh);
    if (layout.flags.hasDynamicStrides()) {
        cursor.align(sizeof(uint64_t));
        cursor.placeTables(layout.attributeStrides, true, layout.vertexBufferCount);
    }
    cursor.place(layout.tessellation, layout.hasPatchDraws());
    cursor.place(layout.pipelineIdentities, true);
    cursor.place(layout.objectThreadgroupMemory, mesh);
    cursor.placeTables(layout.objectThreadgroupOffsets, mesh, kIndirectObjectThreadgroupSlots);
}

}  // namespace

std::optional<SizedLayout<ComputeIndirectLayout>> layOutComputeCommands(const IndirectDescriptor& descriptor,
                                                                        uint64_t commandCount) {
    const IndirectLayoutFlags flags = layoutFlagsOf(descriptor, true);
    const bool ownPipeline = !flags.inheritsPipeline();

    ComputeIndirectLayout layout;
    layout.flags = flags;
    layout.commandCount = saturate<uint32_t>(commandCount);  // Larger counts are refused below.
    layout.bufferCount = bindCountOf(flags, descriptor.maxKernelBufferBindCount);
    layout.commandTypes = static_cast<uint32_t>(descriptor.commandTypes);
    layout.branchOffset = branchOffsetOf(flags, flags.hasDynamicStrides(), true);
    // place() skips absent sections, so these two stay at offset 0 and stride 0 if the buffers or
    // the pipeline are inherited.
    layout.buffers = {0, 0};
    layout.pipelineIdentities = {0, 0};

    SectionCursor cursor(sizeof layout, commandCount);
    cursor.place(layout.entries, true);
    cursor.skip(sizeof CDM::kReturnWord);
    // Taken before the alignment, as the prefetch distance counts from the end of the stream
    // itself.
    const uint64_t streamEnd = cursor.end();
    cursor.align(kIndirectRecordAlignment);
    cursor.placeTables(layout.buffers, !flags.inheritsBuffers(), layout.bufferCount);
    cursor.align(kIndirectRecordAlignment);
    cursor.place(layout.driverArguments, true);
    cursor.align(ownPipeline ? kIndirectRecordAlignment : 1);
    cursor.place(layout.pipelineResources, ownPipeline);
    cursor.placeTables(layout.attributeStrides, flags.hasDynamicStrides(), layout.bufferCount);
    cursor.align(LoadShader::kCodeAlignment);
    cursor.place(layout.programs, true, ComputeIndirectLayout::kProgramStride);
    cursor.place(layout.threadgroupMemory, true);
    cursor.place(layout.pipelineIdentities, ownPipeline);
    cursor.align(kIndirectRecordAlignment);
    cursor.place(layout.dispatchArguments, true);
    cursor.place(layout.commandFlags, true);
    if (!cursor.fits()) {
        return std::nullopt;
    }
    // The GPU prefetches past the stream, so a small buffer is enlarged: if the stream ends at 700
    // and the sections at 1000, the size is 1212. With many commands the later sections cover the
    // distance by themselves.
    return {{layout, std::max(streamEnd + kComputePrefetchBytes, cursor.end())}};
}

std::optional<SizedLayout<RenderIndirectLayout>> layOutRenderCommands(const IndirectDescriptor& descriptor,
                                                                      uint64_t commandCount) {
    const NYQIndirectCommandType types = descriptor.commandTypes;
    RenderIndirectLayout layout;
    layout.flags = layoutFlagsOf(descriptor, false);
    layout.commandCount = saturate<uint32_t>(commandCount);  // Larger counts are refused below.
    layout.stageMask = layout.kInheritsPipeline(descriptor.inheritPipelineState) |
                       layout.kTessellation((types & NYQIndirectCommandTypesOfPatches) != 0) |
                       layout.kVertex((types & NYQIndirectCommandTypesOfVertices) != 0) |
                       layout.kMesh((types & NYQIndirectCommandTypesOfMeshes) != 0);
    layout.vertexBufferCount = bindCountOf(layout.flags, descriptor.maxVertexBufferBindCount);
    layout.fragmentBufferCount = bindCountOf(layout.flags, descriptor.maxFragmentBufferBindCount);
    layout.objectBufferCount = bindCountOf(layout.flags, descriptor.maxObjectBufferBindCount);
    layout.meshBufferCount = bindCountOf(layout.flags, descriptor.maxMeshBufferBindCount);
    layout.ownStateMask = ownStateMaskOf(descriptor);
    // Counts above 255 are stored as 255.
    layout.maxScissorRectCount = saturate<uint8_t>(descriptor.maxScissorRectCount);
    layout.maxViewportCount = saturate<uint8_t>(descriptor.maxViewportCount);
    // These two calls need the flags and stage bits set above. They in turn must come before the
    // cursor, whose strides derive from drawBlockEnd and the program sizes.
    sizeEntryBlocks(layout, types);
    describeStagePrograms(layout);

    SectionCursor cursor(sizeof layout, commandCount);
    placeRenderSections(layout, cursor);
    if (!cursor.fits()) {
        return std::nullopt;
    }
    return {{layout, cursor.end()}};
}

}  // namespace ZQV
