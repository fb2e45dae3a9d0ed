// Digests of the keys of shader stages. Binary archives are indexed by them, so the ids, sizes and order of the fields
// must not change. A digest leaves out the fields that have their default values.
#include <array>
#include <cstring>

#include "compiler/keys/zqvs_user_keys.h"

namespace ZQV {

namespace {

// Ids of flags that the compiler's stage descriptors lack. The id of any other field is its offset in the descriptor.
constexpr uint16_t kFirstExtraFlag = 32768;
constexpr uint16_t kSecondExtraFlag = 32769;

struct DigestRow {
    uint16_t id;
    uint8_t bytes;
    uint64_t value;
    uint64_t defaultValue = 0;
};

/// Collects a key's fields, and adds them to the digest in one piece when destroyed.
class DigestWriter {
public:
    explicit DigestWriter(sys::Sha256& digest) : digest_(digest) {}
    ~DigestWriter() { digest_.update(buffer_.data(), size_); }

    void rows(std::initializer_list<DigestRow> rows) {
        for (const DigestRow& row : rows) {
            if (row.value != row.defaultValue) {
                record(row.id, &row.value, row.bytes);
            }
        }
    }

    template <typename Value>
    void record(uint16_t id, const Value& value) {
        record(id, &value, sizeof value);
    }

    void renderTargets(const _ZQKDrawBufferState& ds, uint16_t targetsId, uint16_t samplesId, uint16_t colorSamplesId) {
        if (const uint8_t enabled = ds.state.enabledBits) {
            record(targetsId, ds.encoded);
            record(targetsId, enabled);
        }
        rows({{samplesId, 1, 1u << ds.state.sampleCountPOT, 1},
              {colorSamplesId, 1, 1u << ds.state.colorSampleCountPOT}});
    }

private:
    void record(uint16_t id, const void* value, size_t bytes) {
        std::memcpy(&buffer_[size_], &id, sizeof id);
        std::memcpy(&buffer_[size_ + sizeof id], value, bytes);
        size_ += sizeof id + bytes;
    }

    sys::Sha256& digest_;
    std::array<uint8_t, 256> buffer_;  ///< The longest contribution, a fragment key's, has 210 bytes.
    size_t size_ = 0;
};

void addVaryings(sys::Sha256& digest, const FragmentProgramVaryings& varyings) {
    digest.update(varyings.varying_semantics.data(), varyings.varying_semantics.size());
    digest.update(varyings.varying_types.data(), varyings.varying_types.size());
}

/// Adds what object and mesh keys have in common. Only the id of the border colours differs.
template <typename State>
void addMeshPipelineStage(DigestWriter& writer, const GeometrySharedKey<State>& key, uint16_t borderColorId) {
    const State& cs = key.cs;
    writer.rows({
        {20, 1, key.getSupportIndirectCommandBuffers()},
        {22, 4, cs.common.mayLinkBinaryFunctions},
        {18, 8, cs.mutableBuffers},
        {borderColorId, 4, cs.customBorderColor},
        {14, 4, cs.maxVertexAmplificationCount, 1},
        {6, 4, cs.maxTotalThreadsPerThreadgroup},
        {8, 4, cs.payloadMemoryLength},
    });
}

}  // namespace

void VertexProgramKey::addToDigest(sys::Sha256& digest) const {
    DigestWriter(digest).rows({
        {20, 8, cs.step_function},
        {24, 8, cs.partition_mode},
        {30, 8, cs.mutableBuffers},
        {32, 4, supportIndirectCommandBuffers},
        {28, 8, cs.vertex_amplification_mode},
        {26, 8, cs.max_vertex_amplification_count, 1},
        {42, 8, cs.customBorderColor},
        {8, 8, cs.addDefaultPointSize},
        {16, 8, cs.tessFactorFormat},
        {34, 8, cs.supportExternalVisibleFunctions},
    });
    addVaryings(digest, fv);
}

void MeshProgramKey::addToDigest(sys::Sha256& digest) const {
    {
        DigestWriter writer(digest);
        addMeshPipelineStage(writer, *this, 28);
        writer.rows({{kFirstExtraFlag, 4, cs.runAnalysis}, {kSecondExtraFlag, 4, cs.noObjectShader}});
    }
    addVaryings(digest, fv);
}

void ObjectProgramKey::addToDigest(sys::Sha256& digest) const {
    DigestWriter writer(digest);
    addMeshPipelineStage(writer, *this, 26);
    // `meshNeedsTGCounts` is only written along with `meshNeedsOSGridPosition`, as in existing archives.
    if (cs.meshNeedsOSGridPosition) {
        writer.record<uint32_t>(kFirstExtraFlag, cs.meshNeedsTGCounts);
        writer.record<uint32_t>(kSecondExtraFlag, 1);
    }
}

void FragmentProgramKey::addToDigest(sys::Sha256& digest) const {
    constexpr uint16_t kColorAttachmentsId = 22;
    DigestWriter writer(digest);
    for (uint32_t index = 0; index < cs.blendState.size(); ++index) {
        if (const uint32_t blend = cs.blendState[index].word()) {
            writer.record(kColorAttachmentsId, index);
            writer.record(kColorAttachmentsId, blend);
        }
    }
    writer.rows({
        {kColorAttachmentsId, 8, std::bit_cast<uint64_t>(cs.colorMaskState)},
        {38, 4, cs.fragmentState.logicOpState, logicOperationCode(0)},
        {42, 4, cs.fragmentState.alphaTestFunc, alphaTestCode(0)},
        {8, 4, cs.fragmentState.alphaToCoverage},
        {10, 4, cs.fragmentState.alphaToOne},
        {18, 4, cs.fragmentState.sampleCoverage, 1},
        {28, 8, cs.mutableBuffers},
        {30, 1, supportIndirectCommandBuffers},
        {50, 4, cs.customBorderColor},
        {32, 4, cs.supportExternalVisibleFunctions},
    });
    writer.renderTargets(ds, kColorAttachmentsId, 12, 14);
    writer.rows({{kFirstExtraFlag, 4, cs.usesMeshShader}});
}

void TileProgramKey::addToDigest(sys::Sha256& digest) const {
    constexpr uint16_t kColorAttachmentsId = 14;
    DigestWriter writer(digest);
    writer.rows({
        {kColorAttachmentsId, 8, std::bit_cast<uint64_t>(cs.colorMaskState)},
        {4, 4, ts.dispatchSizeMatchesTileSize},
        {6, 4, ts.maxTotalThreadsPerThreadgroup},
        {16, 8, cs.mutableBuffers},
        {18, 4, cs.supportExternalVisibleFunctions},
    });
    writer.renderTargets(ds, kColorAttachmentsId, 10, 12);
}

void ComputeProgramKey::addToDigest(sys::Sha256& digest) const {
    DigestWriter(digest).rows({
        {12, 8, cs.mutableBuffers},
        {6, 4, cs.maxTotalThreadsPerThreadgroup},
        {4, 4, cs.wgSizeMultipleOfSIMDWidth},
        {20, 4, cs.customBorderColor},
        {14, 1, supportIndirectCommandBuffers},
        {16, 4, cs.supportExternalVisibleFunctions},
    });
}

}  // namespace ZQV
