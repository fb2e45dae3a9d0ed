// An indirect command buffer: a layout record, then sections with one element per command. GPU programs rely on both.
#pragma once

#include "hardware/commands/zqvs_dispatch_sizes.h"
#include "hardware/raster/zqvs_stage_words.h"

#include <nyxel/indirect_command_descriptor.h>

#include <optional>
#include <span>

namespace ZQV {

/// The offset, stride or size of a part that an indirect command buffer does not have.
inline constexpr uint32_t kAbsentInLayout = 0xFFFFFFFF;

/// A section of an indirect command buffer. Each command has one `Element` in it, or an array of `stride` bytes.
template <class Element>
struct IndirectSection {
    uint32_t offset = kAbsentInLayout;
    uint32_t stride = kAbsentInLayout;

    constexpr bool exists() const { return offset != kAbsentInLayout && offset != 0; }
    constexpr uint64_t offsetOf(uint32_t command) const { return offset + uint64_t{stride} * command; }
};

struct IndirectCommandView {
    std::byte* cpuBase = nullptr;
    GpuAddress gpuBase = 0;
    uint32_t index = 0;

    template <class Element>
    std::span<Element> table(IndirectSection<Element> section) const {
        return section.exists() ? std::span(&at(section), section.stride / sizeof(Element)) : std::span<Element>();
    }
    template <class Element>
    Element* find(IndirectSection<Element> section) const {
        return section.exists() ? &at(section) : nullptr;
    }
    /// The indirect command buffer must have this section.
    template <class Element>
    Element& at(IndirectSection<Element> section) const {
        return *reinterpret_cast<Element*>(cpuBase + section.offsetOf(index));
    }
    template <class Element>
    GpuAddress addressIn(IndirectSection<Element> section) const {
        return section.exists() ? gpuBase + section.offsetOf(index) : 0;
    }

    // Access to one element of the command's array in a section. Beyond the array, writes do nothing.
    template <class Element>
    void setSlot(IndirectSection<Element> section, uint64_t slot, std::type_identity_t<Element> value) const {
        if (const std::span<Element> slots = table(section); slot < slots.size()) {
            slots[slot] = value;
        }
    }
    template <class Element>
    Element slot(IndirectSection<Element> section, uint64_t slot, std::type_identity_t<Element> missing = 0) const {
        const std::span<Element> slots = table(section);
        return slot < slots.size() ? slots[slot] : missing;
    }

    template <class Element>
    void clear(IndirectSection<Element> section) const {
        if (section.exists()) {
            std::memset(cpuBase + section.offsetOf(index), 0, section.stride);
        }
    }
};

/// The first word of a ComputeIndirectLayout or RenderIndirectLayout.
struct IndirectLayoutFlags {
    static constexpr BitField<0> kCompute{};
    static constexpr BitField<1> kInheritsPipeline{};
    static constexpr BitField<2> kInheritsBuffers{};
    static constexpr BitField<3> kDynamicStrides{};

    uint32_t word = 0;

    constexpr bool inheritsPipeline() const { return kInheritsPipeline.get(word); }
    constexpr bool inheritsBuffers() const { return kInheritsBuffers.get(word); }
    constexpr bool hasDynamicStrides() const { return kDynamicStrides.get(word); }
};

/// An attribute stride with this value stands for the stride with which the pipeline was created.
inline constexpr uint32_t kStaticAttributeStride = 0xFFFFFFFF;

/// Addresses that a command's program takes from its pipeline; 0 if the pipeline lacks them.
struct IndirectPipelineResources {
    GpuAddress got;
    GpuAddress globalConstructors;
    GpuAddress scsConfigTable;
};

// Compute commands

/// A dispatch: a barrier, then the words that CDM::writeLaunch() writes for a direct dispatch, then another barrier.
struct CDMCommandEntry {
    static constexpr uint32_t kBarrier = CDM::BarrierWord::make(/*needsFlush=*/true);

    uint32_t barrier;
    uint32_t header;
    std::array<uint32_t, 2> program;
    uint32_t distribution;
    CDM::Extent threadsPerGrid;  ///< This and `threadsPerThreadgroup` are 0 if the command holds no dispatch.
    CDM::Extent threadsPerThreadgroup;
    uint32_t trailingBarrier;
};
static_assert(offsetof(CDMCommandEntry, threadsPerGrid) == 20 && sizeof(CDMCommandEntry) == 48);

inline constexpr size_t kIndirectKernelThreadgroupSlots = 34;

struct IndirectKernelArguments {
    uint64_t toolsBuffer;
    GpuAddress threadgroupsPerGridAddress;
    GpuAddress threadsPerThreadgroupAddress;
    GpuAddress stageInRegionAddress;
    GpuAddress ownAddress;
    uint64_t reserved40;
    CDM::Extent stageInOrigin;
    CDM::Extent stageInSize;
    DispatchSizes dispatch;
    // `constantN` is the value that programs get for the ConstantKind with the number N.
    uint32_t constant44[2];
    uint32_t constant42;
    uint32_t constant94;
    /// Where each threadgroup buffer begins in threadgroup memory, and where the last one ends.
    std::array<uint32_t, kIndirectKernelThreadgroupSlots + 1> threadgroupOffsets;
    uint32_t threadgroupMemoryBytes;
};
static_assert(offsetof(IndirectKernelArguments, stageInOrigin) == 48);
static_assert(offsetof(IndirectKernelArguments, dispatch) == 72);
static_assert(offsetof(IndirectKernelArguments, threadgroupOffsets) == 136 && sizeof(IndirectKernelArguments) == 280);

struct IndirectKernelThreadgroupMemory {
    std::array<uint32_t, kIndirectKernelThreadgroupSlots> lengths;
    uint32_t spillBytesPerThread;
    uint32_t spillBytesOfSimdGroups;
    uint32_t staticBytes;
    uint32_t imageblockWords;  ///< The size of one thread's part of the imageblock.
};
static_assert(offsetof(IndirectKernelThreadgroupMemory, staticBytes) == 144);
static_assert(sizeof(IndirectKernelThreadgroupMemory) == 152);

struct IndirectDispatchArguments {
    CDM::Extent threadgroupsPerGrid;  ///< In threads if the application gave the size in threads.
    CDM::Extent threadsPerThreadgroup;
    uint32_t imageblockWidth;
    uint32_t imageblockHeight;
};
static_assert(offsetof(IndirectDispatchArguments, imageblockWidth) == 24 && sizeof(IndirectDispatchArguments) == 32);

struct ComputeIndirectLayout {
    static constexpr uint32_t kProgramStride = 192;
    static constexpr BitField<0> kDispatchesThreads{};  ///< A field in the elements of `commandFlags`.

    IndirectLayoutFlags flags;
    uint32_t commandCount = 0;
    uint32_t bufferCount = 0;
    uint32_t commandTypes = 0;
    uint32_t branchOffset = kAbsentInLayout;  ///< Where the program that starts a command branches to the pipeline's.
    uint32_t fixed20 = 44;
    IndirectSection<CDMCommandEntry> entries;  ///< Followed by CDM::kReturnWord.
    IndirectSection<GpuAddress> buffers;
    IndirectSection<IndirectKernelArguments> driverArguments;
    IndirectSection<IndirectPipelineResources> pipelineResources;
    IndirectSection<uint8_t> programs;
    IndirectSection<IndirectKernelThreadgroupMemory> threadgroupMemory;
    IndirectSection<uint64_t> pipelineIdentities;
    IndirectSection<IndirectDispatchArguments> dispatchArguments;
    IndirectSection<uint8_t> commandFlags;
    IndirectSection<uint32_t> attributeStrides;
};
static_assert(offsetof(ComputeIndirectLayout, entries) == 24 && offsetof(ComputeIndirectLayout, programs) == 56);
static_assert(sizeof(ComputeIndirectLayout) == 104);

// Render commands

/// What the driver passes to the vertex, object, mesh or fragment program of an indirect command.
struct IndirectStageArguments {
    static constexpr GpuAddress kNoBuffer = 0x1EEEE1111;  ///< For a patch draw without an index buffer.

    uint64_t toolsBuffer;
    // Arguments of the vertex stage.
    GpuAddress baseVertexAddress;
    GpuAddress baseInstanceAddress;
    uint64_t baseInstance;
    GpuAddress patchIndexBuffer;
    GpuAddress controlPointIndexBuffer;
    uint64_t reserved48;

    GpuAddress ownAddress;
    uint64_t reserved64;
    // Arguments of the object stage.
    GpuAddress gridAddress;
    GpuAddress threadsPerThreadgroupAddress;
    uint64_t reserved88[4];
    // Arguments of the vertex stage.
    uint32_t hasPatchIndexBuffer;
    uint32_t patchControlPoints;
    uint64_t reserved128[2];
    // Arguments of the mesh stage.
    uint32_t staticThreadgroupBytes;
    uint32_t reserved148;
};
static_assert(offsetof(IndirectStageArguments, ownAddress) == 56 &&
              offsetof(IndirectStageArguments, gridAddress) == 72);
static_assert(offsetof(IndirectStageArguments, hasPatchIndexBuffer) == 120 && sizeof(IndirectStageArguments) == 152);

struct IndirectDrawArguments {
    uint64_t baseVertex;
    uint64_t baseInstance;
};

struct IndirectMeshDispatch {
    CDM::Extent grid;  ///< In threads if `drawsThreads` is set, and otherwise in threadgroups.
    CDM::Extent threadsPerObjectThreadgroup;
    CDM::Extent threadsPerMeshThreadgroup;
    CDM::Extent meshThreadgroups;
    // The pipeline determines these three members.
    uint8_t primitiveType;
    uint8_t objectType;
    uint8_t objectIsPassThrough;

    uint8_t drawsThreads;
};
static_assert(offsetof(IndirectMeshDispatch, threadsPerObjectThreadgroup) == 12);
static_assert(offsetof(IndirectMeshDispatch, meshThreadgroups) == 36);
static_assert(offsetof(IndirectMeshDispatch, drawsThreads) == 51 && sizeof(IndirectMeshDispatch) == 52);

struct IndirectTessellation {
    uint8_t factorLayout;  ///< The patch type, and the tessellation factors' step function and format.
    uint8_t reserved1[3];
    uint16_t scale;  ///< The scale of the tessellation factors, in half precision.
    uint16_t reserved6;
};
static_assert(offsetof(IndirectTessellation, scale) == 4 && sizeof(IndirectTessellation) == 8);

/// Packed because its section is only aligned to 4 bytes.
struct [[gnu::packed, gnu::aligned(4)]] IndirectRenderIdentity {
    uint64_t pipeline;
    /// Set if the hardware's merging of triangles is off only because the command draws lines or points. Changing the
    /// command to draw triangles then turns merging on again. Not updated if a shader sets the pipeline.
    uint32_t drawForbidsMerging;
    uint32_t reserved12;
};

inline constexpr size_t kIndirectObjectThreadgroupSlots = 31;

struct IndirectObjectThreadgroupMemory {
    uint32_t staticBytes;
    std::array<uint32_t, kIndirectObjectThreadgroupSlots> lengths;
};

enum class IndirectStage : uint8_t { Vertex, Object, Mesh, Fragment };
inline constexpr IndirectStage kIndirectStages[] = {IndirectStage::Vertex, IndirectStage::Object, IndirectStage::Mesh,
                                                    IndirectStage::Fragment};

struct IndirectStageSections {
    IndirectSection<uint8_t> programs;
    IndirectSection<GpuAddress> buffers;
    IndirectSection<IndirectStageArguments> driverArguments;
    IndirectSection<IndirectPipelineResources> pipelineResources;
    uint32_t branchOffset;  ///< Where the program that starts a command branches to the pipeline's program.
};

struct RenderIndirectLayout {
    // Fields of `stageMask`.
    static constexpr BitField<0> kInheritsPipeline{};
    static constexpr BitField<1> kTessellation{};
    static constexpr BitField<3> kVertex{};
    static constexpr BitField<4> kMesh{};

    IndirectLayoutFlags flags;
    uint32_t commandCount = 0;
    uint32_t vertexBufferCount = 0;
    uint32_t fragmentBufferCount = 0;
    uint32_t fragmentProgramSize = kAbsentInLayout;
    uint32_t vertexProgramSize = kAbsentInLayout;
    uint32_t fragmentBranchOffset = kAbsentInLayout;
    uint32_t vertexBranchOffset = kAbsentInLayout;
    uint32_t reserved32[10]{};
    uint32_t stageMask = 0;
    uint32_t reserved76 = 0;
    uint32_t objectBufferCount = 0;
    uint32_t objectProgramSize = kAbsentInLayout;
    uint32_t objectBranchOffset = kAbsentInLayout;
    uint32_t objectThreadgroupSlots = 0;
    uint32_t meshBufferCount = 0;
    uint32_t meshProgramSize = kAbsentInLayout;
    uint32_t meshBranchOffset = kAbsentInLayout;

    // Byte offsets in the control-stream words of a command, which begin with a barrier.
    uint32_t statePointersOffset = 4;
    uint32_t stateBlockOffset = 20;
    uint32_t drawBlockOffset = 0;
    uint32_t drawBlockEnd = 0;

    IndirectSection<uint32_t> entries;        ///< Control-stream words, followed by VDM::kReturnWord.
    IndirectSection<uint32_t> pipelineState;  ///< An IndirectOwnPipelineState or IndirectInheritedPipelineState.
    IndirectSection<uint8_t> fragmentPrograms;
    IndirectSection<GpuAddress> fragmentBuffers;
    IndirectSection<uint8_t> vertexPrograms;
    IndirectSection<GpuAddress> vertexBuffers;
    IndirectSection<uint8_t> objectPrograms;
    IndirectSection<GpuAddress> objectBuffers;
    IndirectSection<uint8_t> meshPrograms;
    IndirectSection<GpuAddress> meshBuffers;
    IndirectSection<IndirectStageArguments> vertexArguments, objectArguments, meshArguments, fragmentArguments;
    IndirectSection<IndirectPipelineResources> vertexResources, objectResources, meshResources, fragmentResources;
    IndirectSection<IndirectDrawArguments> drawArguments;
    IndirectSection<IndirectMeshDispatch> meshDispatches;
    uint32_t reserved284[8]{};
    uint16_t ownStateMask = 0;  ///< One bit for each fixed-function state that is not inherited.
    uint16_t reserved318 = 0;
    uint8_t maxScissorRectCount = 0;
    uint8_t maxViewportCount = 0;
    uint16_t reserved322 = 0;
    IndirectSection<uint32_t> attributeStrides;
    IndirectSection<IndirectTessellation> tessellation;
    uint32_t reserved340[2]{};
    IndirectSection<IndirectRenderIdentity> pipelineIdentities;
    uint32_t reserved356[2]{};
    IndirectSection<IndirectObjectThreadgroupMemory> objectThreadgroupMemory;
    IndirectSection<uint32_t> objectThreadgroupOffsets;

    constexpr bool hasVertexDraws() const { return kVertex.get(stageMask); }
    constexpr bool hasPatchDraws() const { return kTessellation.get(stageMask); }
    constexpr bool hasMeshDraws() const { return kMesh.get(stageMask); }

    constexpr IndirectStageSections stage(IndirectStage stage) const {
        switch (stage) {
            case IndirectStage::Vertex:
                return {vertexPrograms, vertexBuffers, vertexArguments, vertexResources, vertexBranchOffset};
            case IndirectStage::Object:
                return {objectPrograms, objectBuffers, objectArguments, objectResources, objectBranchOffset};
            case IndirectStage::Mesh:
                return {meshPrograms, meshBuffers, meshArguments, meshResources, meshBranchOffset};
            default:
                return {fragmentPrograms, fragmentBuffers, fragmentArguments, fragmentResources, fragmentBranchOffset};
        }
    }
};
static_assert(offsetof(RenderIndirectLayout, stageMask) == 72 && offsetof(RenderIndirectLayout, entries) == 124);
static_assert(offsetof(RenderIndirectLayout, vertexArguments) == 204);
static_assert(offsetof(RenderIndirectLayout, ownStateMask) == 316 && sizeof(RenderIndirectLayout) == 380);

template <class Layout>
struct SizedLayout {
    Layout record;
    uint64_t size;  ///< The size of the whole buffer in bytes.
};

// Compute the layout of an indirect command buffer. Empty if it is too large for 32-bit offsets.
std::optional<SizedLayout<ComputeIndirectLayout>> layOutComputeCommands(const NYQIndirectCommandBufferDescriptor&,
                                                                        uint64_t commandCount);
std::optional<SizedLayout<RenderIndirectLayout>> layOutRenderCommands(const NYQIndirectCommandBufferDescriptor&,
                                                                      uint64_t commandCount);

}  // namespace ZQV
