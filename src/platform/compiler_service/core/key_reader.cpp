#include "platform/compiler_service/core/key_reader.h"

#include <algorithm>
#include <vector>

namespace nyxel::core {
namespace {

using enum ZQV::_ZQKStreamToken;

struct Record {
    /// The value of `bytes` for a record that holds text. Such a record can have any length, and can be missing.
    static constexpr size_t kText = 0;

    Token token;
    size_t bytes = sizeof(uint32_t);
};

constexpr Record kTargets{DrawBufferState, 40};
constexpr Record kSemantics{VaryingSemantics, Record::kText};
constexpr Record kTypes{VaryingTypes, Record::kText};

// Never destroyed: a compile in the background can outlast the exit handlers.
const std::map<Token, std::vector<Record>>& kGrammar = *new std::map<Token, std::vector<Record>>{
    {Vertex, {{VertexState, 24}, kSemantics, kTypes}},
    {Fragment, {{FragmentState, 72}, kTargets, kSemantics, kTypes}},
    {Tile, {{FragmentState, 72}, kTargets, {TileState, 8}}},
    {Compute, {{ComputeState, 24}}},
    {UserIntersection, {{UserIntersectionConfig}}},
    {DynamicLibrary, {{DynamicLibraryConfig, 8}}},
    {Object, {{ObjectState, 32}}},
    {Mesh, {{MeshState, 32}, kSemantics, kTypes}},
    {BackgroundObject, {{BackgroundObjectConfig, 8}, kTargets}},
    {BlitFragment, {kTargets, {BlitFragmentConfig}}},
    {BlitVertex, {{BlitVertexConfig}}},
    {BlitCompute, {kTargets, {BlitComputeConfig}}},
    {BlitSparse, {{BlitSparseConfig}}},
    {BlitFastClear, {{FastClearConfig}}},
    {EndOfTile, {{EndOfTileConfig, 80}}},
    {RenderPatchExecution, {}},
    {RenderRangeExecution, {}},
    {ComputeRangeExecution, {}},
    {ComputePatchExecution, {}},
    {BVHBuilder, {{BVHBuilderConfig}}},
    {TileDispatchVertex, {{TileDispatchVertexConfig}}},
    {PassthroughObject, {{PassthroughObjectConfig}}},
    {ClearVisibilityVertex, {}},
    {PassthroughVertex, {}},
    {ThreadgroupSizeOptimization, {}},
    {ComputeProgressMarker, {}},
    {ComputeControlFlowPredicate, {{ControlFlowPredicateConfig}}},
    {DummyFeedbackFragment, {}},
    {DriverIntersection, {{DriverIntersectionConfig}}},
    {RateMapPatchVertex, {}},
    {BlitVertexFastClear, {{FastClearConfig}}},
    {StatelessPSODynamicLibrary, {{StatelessPSOConfig, 24}}},
    {UberBlit, {{UberBlitConfig}}},
    {TensorBlit, {{TensorBlitConfig}}},
    {TessellationObject, {{TessellationObjectConfig}}},
    {DriverIFBEmulation, {{IFBEmulationConfig}}},
};

constexpr size_t kWord = sizeof(uint32_t);

ZQV::KeyStreamHeader headerAt(std::span<const uint8_t> stream, size_t word) {
    return ZQV::loadUnaligned<ZQV::KeyStreamHeader>(&stream[word * kWord]);
}

bool payloadFits(const Record& record, std::span<const uint8_t> padded) {
    const size_t words = 1 + padded.size() / kWord;
    if (record.bytes == Record::kText) {
        return words % 2 == 0;
    }
    return words == ZQV::keyRecordWords(record.bytes) &&
           std::ranges::all_of(padded.subspan(record.bytes), [](uint8_t byte) { return byte == 0; });
}

template <class State>
KeySettings meshPipelineSettings(const State& state) {
    return {state.common, state.customBorderColor != 0, state.maxTotalThreadsPerThreadgroup, state.payloadMemoryLength};
}

constexpr uint32_t kAllComponents = 0xF;

uint32_t writtenComponents(const ZQV::_ZQKColorMaskState& masks, unsigned target) {
    const auto bitOf = [target](uint8_t mask) { return uint32_t{ZQV::testBit(mask, target)}; };
    return bitOf(masks.maskUnknown) ? kAllComponents
                                    : bitOf(masks.redEnableBits) | bitOf(masks.greenEnableBits) << 1 |
                                          bitOf(masks.blueEnableBits) << 2 | bitOf(masks.alphaEnableBits) << 3;
}

}  // namespace

std::optional<Key> Key::read(std::span<const uint8_t> stream) {
    if (stream.size() % kWord != 0 || stream.size() < 2 * kWord) {
        return std::nullopt;
    }
    const size_t endWord = stream.size() / kWord - 1;
    const auto grammar = kGrammar.find(headerAt(stream, 0).token);
    if (grammar == kGrammar.end() || headerAt(stream, 0).streamWords != 1 || headerAt(stream, endWord).token != End ||
        headerAt(stream, endWord).streamWords != 0) {
        return std::nullopt;
    }

    Key key;
    key.program_ = grammar->first;
    size_t position = 1;
    for (const Record& record : grammar->second) {
        const ZQV::KeyStreamHeader header = headerAt(stream, position);
        if (header.token != record.token && record.bytes == Record::kText) {
            continue;
        }
        const size_t next = header.streamWords;
        if (header.token != record.token || next <= position || next > endWord) {
            return std::nullopt;
        }
        const auto payload = stream.subspan((position + 1) * kWord, (next - position - 1) * kWord);
        if (!payloadFits(record, payload)) {
            return std::nullopt;
        }
        key.payloads_[record.token] = payload;
        position = next;
    }
    return position == endWord ? std::optional(key) : std::nullopt;
}

KeySettings Key::settings() const {
    const uint32_t targets = record<ZQV::_ZQKDrawBufferState>(DrawBufferState).state.enabledBits;
    switch (program_) {
        case Vertex: {
            const auto state = record<ZQV::_ZQKVertexContextStateZQP>(VertexState);
            return {state.common, state.customBorderColor != 0};
        }
        case Fragment:
        case Tile: {
            const auto state = record<ZQV::_ZQKFragmentContextStateZQP>(FragmentState);
            const uint32_t maxThreads = record<ZQV::_ZQKTileState>(TileState).maxTotalThreadsPerThreadgroup;
            KeySettings settings{state.common, state.customBorderColor != 0, maxThreads};
            for (const unsigned target : ZQV::SetBits(targets)) {
                const uint32_t written = writtenComponents(state.colorMaskState, target) << 4 * target;
                settings.writtenComponents |= written;
                const bool readsTarget = state.fragmentState.logicOp || state.blendState[target].enable;
                settings.combinedComponents |= readsTarget ? written : 0;
            }
            return settings;
        }
        case Compute: {
            const auto state = record<ZQV::_ZQKComputeContextStateZQP>(ComputeState);
            return {state.common, state.customBorderColor != 0, state.maxTotalThreadsPerThreadgroup};
        }
        case Object: return meshPipelineSettings(record<ZQV::_ZQKObjectContextStateZQP>(ObjectState));
        case Mesh: return meshPipelineSettings(record<ZQV::_ZQKMeshContextStateZQP>(MeshState));
        case DynamicLibrary: return {record<ZQV::_ZQKDynamicLibraryState>(DynamicLibraryConfig).common};
        default: {
            KeySettings settings;
            for (const unsigned target : ZQV::SetBits(targets)) {
                settings.writtenComponents |= kAllComponents << 4 * target;
            }
            return settings;
        }
    }
}

}  // namespace nyxel::core
