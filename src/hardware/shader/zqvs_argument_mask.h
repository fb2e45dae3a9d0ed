// Which arguments a program uses, which ones an encoder has changed, and what a draw must therefore emit again.
#pragma once

#include "support/zqvs_bits.h"

#include <array>
#include <vector>

namespace ZQV {

/// A set of indices from 0 to 127.
struct ArgumentMask {
    uint64_t low = 0;
    uint64_t high = 0;

    static constexpr ArgumentMask all() { return {~uint64_t{0}, ~uint64_t{0}}; }
    static constexpr ArgumentMask of(uint32_t index) {
        return index < 64 ? ArgumentMask{bit(index), 0} : ArgumentMask{0, bit(index % 64)};
    }
    /// The indices below `count`.
    static constexpr ArgumentMask first(uint32_t count) {
        return {lowBits(count), count > 64 ? lowBits(count - 64) : 0};
    }

    constexpr void set(uint32_t index) { (index < 64 ? low : high) |= bit(index % 64); }
    constexpr void clear(uint32_t index) { *this &= ~of(index); }
    constexpr bool test(uint32_t index) const { return testBit(index < 64 ? low : high, index % 64); }
    constexpr bool any() const { return (low | high) != 0; }
    constexpr uint32_t count() const { return static_cast<uint32_t>(std::popcount(low) + std::popcount(high)); }
    /// One more than the highest index, or 0 if the set is empty.
    constexpr uint32_t width() const {
        return narrow<uint32_t>(high ? 64 + std::bit_width(high) : std::bit_width(low));
    }

    constexpr ArgumentMask operator|(ArgumentMask other) const { return {low | other.low, high | other.high}; }
    constexpr ArgumentMask operator&(ArgumentMask other) const { return {low & other.low, high & other.high}; }
    constexpr ArgumentMask operator~() const { return {~low, ~high}; }
    constexpr ArgumentMask& operator|=(ArgumentMask other) { return *this = *this | other; }
    constexpr ArgumentMask& operator&=(ArgumentMask other) { return *this = *this & other; }
    constexpr bool operator==(const ArgumentMask&) const = default;

    // A mask is its own iterator, lowest index first: `for (uint32_t slot : dirty & used)`.
    constexpr ArgumentMask begin() const { return *this; }
    constexpr ArgumentMask end() const { return {}; }
    constexpr uint32_t operator*() const {
        return static_cast<uint32_t>(low ? std::countr_zero(low) : 64 + std::countr_zero(high));
    }
    constexpr ArgumentMask& operator++() {
        return *this = low ? ArgumentMask{low & (low - 1), high} : ArgumentMask{0, high & (high - 1)};
    }
};

/// State of an encoder that programs can read, such as the blend colour. ArgumentSet::renderState has a bit for each.
enum class RenderStateValue : uint32_t {
    BlendColor,
    SampleCoverage,
    Reserved2,
    AlphaTestReference,
    TextureBindings,
    DrawValues,
    SamplePositions,
    Amplification,
    ViewMappings,
    LocalMemoryBytes,
    ProvokingVertex,
    Reserved11,
    Reserved12,
    Reserved13,
};

struct ArgumentSet {
    ArgumentMask buffers{};
    ArgumentMask textures{};
    ArgumentMask samplers{};
    ArgumentMask renderState{};

    static constexpr ArgumentSet all() {
        return {ArgumentMask::all(), ArgumentMask::all(), ArgumentMask::all(), ArgumentMask::all()};
    }

    constexpr bool intersects(const ArgumentSet& other) const {
        return ((buffers & other.buffers) | (textures & other.textures) | (samplers & other.samplers) |
                (renderState & other.renderState))
            .any();
    }
};

/// The resources that a program uses. Its buffers and textures must be made resident; samplers always are.
struct ProgramUse {
    ArgumentMask buffers;  ///< Includes `writtenBuffers`, as `textures` includes `writtenTextures`.
    ArgumentMask writtenBuffers;
    ArgumentMask textures;
    ArgumentMask writtenTextures;
    ArgumentMask samplers;
    uint32_t textureCount = 0;  ///< The program reads only texture slots below this number.
};

/// A program's arguments, grouped by how it reads them.
struct ArgumentGroups {
    ArgumentSet direct;  ///< Buffers, textures and samplers that the program itself accesses.
    ArgumentSet used;    ///< All buffers, textures and samplers that the program needs in any way.
    ArgumentSet loaded;  ///< Arguments from which the driver derives constants, such as a buffer's size.
    ArgumentSet remapDirect;
    ArgumentSet remapLoaded;

    constexpr ArgumentMask bufferUnion() const {
        return direct.buffers | used.buffers | loaded.buffers | remapDirect.buffers | remapLoaded.buffers;
    }
    constexpr ArgumentMask textureUnion() const {
        return direct.textures | used.textures | loaded.textures | remapDirect.textures | remapLoaded.textures;
    }
};

/// Tells for each set in ArgumentGroups whether one of its arguments has changed.
struct DirtyArguments {
    bool direct = false;
    bool used = false;
    bool loaded = false;
    bool remapDirect = false;
    bool remapLoaded = false;

    constexpr bool any() const { return direct || used || loaded || remapDirect || remapLoaded; }
};

constexpr DirtyArguments getDirtyArguments(const ArgumentGroups& groups,
                                           const ArgumentSet& changed = ArgumentSet::all()) {
    const auto groupsWhere = [&](auto isDirty) {
        return DirtyArguments{isDirty(groups.direct), isDirty(groups.used), isDirty(groups.loaded),
                              isDirty(groups.remapDirect), isDirty(groups.remapLoaded)};
    };
    // Usually only buffers have changed. Textures, samplers and render state then need no test.
    return (changed.textures | changed.samplers | changed.renderState).any()
               ? groupsWhere([&](const ArgumentSet& group) { return group.intersects(changed); })
               : groupsWhere([&](const ArgumentSet& group) { return (group.buffers & changed.buffers).any(); });
}

/// The bits of one shader stage in RenderDirtyBits::renderStateBits.
struct StageDirtyBits {
    unsigned firstBit;
    bool hasGeometryBits;

    constexpr uint64_t argumentsChanged() const { return bit(firstBit); }
    constexpr uint64_t buffersNeedResidency() const { return bit(firstBit + 1); }
    constexpr uint64_t texturesNeedResidency() const { return bit(firstBit + 2); }
    constexpr uint64_t bindingMask() const {
        return argumentsChanged() | buffersNeedResidency() | texturesNeedResidency();
    }
    /// The bits that ask for the program's registers to be loaded again, as some of its arguments have changed.
    constexpr uint64_t stateLoad() const { return bit(firstBit + 7) | (hasGeometryBits ? bit(firstBit + 8) : 0); }
    constexpr uint64_t stageWords() const { return hasGeometryBits ? bit(firstBit + 9) : 0; }
    /// All bits that ask for the stage's program to be emitted again.
    constexpr uint64_t reemitMask() const { return lowBits(4) << (firstBit + 3) | stateLoad() | stageWords(); }

    constexpr uint64_t reemit(const DirtyArguments& dirty) const {
        const uint64_t groups = uint64_t{dirty.direct} | uint64_t{dirty.remapDirect} << 1 |
                                uint64_t{dirty.loaded} << 2 | uint64_t{dirty.remapLoaded} << 3;
        return groups << (firstBit + 3) | (dirty.any() ? stateLoad() : 0);
    }
};

inline constexpr StageDirtyBits kVertexDirtyBits{6, true};
inline constexpr StageDirtyBits kObjectDirtyBits{16, true};
inline constexpr StageDirtyBits kMeshDirtyBits{26, true};
inline constexpr StageDirtyBits kFragmentDirtyBits{36, false};

/// The buffers, textures and samplers that a program and the functions linked to it find through one shared table.
struct GlobalBindingTableLayout {
    uint64_t global_binding_buffers = 0;
    ArgumentMask global_binding_textures{};
    uint64_t global_binding_samplers = 0;
    uint64_t global_binding_tgbuffers = 0;

    constexpr GlobalBindingTableLayout without(const GlobalBindingTableLayout& others) const {
        return {global_binding_buffers & ~others.global_binding_buffers,
                global_binding_textures & ~others.global_binding_textures,
                global_binding_samplers & ~others.global_binding_samplers,
                global_binding_tgbuffers & ~others.global_binding_tgbuffers};
    }
    constexpr void merge(const GlobalBindingTableLayout& other) {
        global_binding_buffers |= other.global_binding_buffers;
        global_binding_textures |= other.global_binding_textures;
        global_binding_samplers |= other.global_binding_samplers;
        global_binding_tgbuffers |= other.global_binding_tgbuffers;
    }
    constexpr bool operator==(const GlobalBindingTableLayout&) const = default;
};

/// A program's table of buffers, textures and samplers. It can only grow, as compiled code contains offsets into it.
struct GlobalBindingBlock : GlobalBindingTableLayout {
    void append(const GlobalBindingTableLayout& bindings) {
        if (const auto missing = bindings.without(all()); missing != GlobalBindingTableLayout()) {
            added.push_back(missing);
        }
    }
    GlobalBindingTableLayout all() const {
        GlobalBindingTableLayout bindings = *this;
        for (const GlobalBindingTableLayout& later : added) {
            bindings.merge(later);
        }
        return bindings;
    }
    using GlobalBindingTableLayout::operator==;
    bool operator==(const GlobalBindingBlock&) const = default;

    std::vector<GlobalBindingTableLayout> added{};
};

}  // namespace ZQV
