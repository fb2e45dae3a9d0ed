// The base of the driver's binary archives. The compiler service adds and looks up programs there.
#pragma once

#include "platform/compiler_service/program_store.h"

#include <nyxel/binary_archive.h>

namespace nyxel {

inline constexpr char kArchiveMissMessage[] = "The function is in none of the binary archives";

/// The key of a compiled function. `stateId` identifies the state of the pipeline for which it was compiled.
/// `driverKey` must contain everything else that changes the compiled code, and nothing more.
ProgramStore::Key archiveKey(const NYQFunction& function, const NYQLinkedFunctions::Functions& visibleFunctions,
                             const NYQLinkedFunctions::Functions& privateFunctions, std::span<const uint8_t> stateId,
                             const NYQData& driverKey);

struct NYQArchiveReply {
    bool isError = false;
    std::string errorMessage{};
    NYQFunctionType type{};
    NYQData binary{};
    NYQData reflectionBlock{};
};

/// A source of compiled functions for pipelines that must not compile any.
class NYQArchiveSource {
public:
    /// The caller must check that the function type in the reply suits `stage`.
    virtual NYQArchiveReply newArchiveReplyForPipelineFunction(const NYQStageView& stage, const NYQHash& functionId,
                                                               const NYQData& driverKey) const = 0;

protected:
    ~NYQArchiveSource() = default;
};

class _NYQBinaryArchive : public NYQBinaryArchive, public NYQArchiveSource {
public:
    static _NYQBinaryArchive& of(NYQBinaryArchive& archive) { return static_cast<_NYQBinaryArchive&>(archive); }

    /// Returns false if the descriptor names a file that is missing or damaged.
    bool initWithDescriptor(const NYQBinaryArchiveDescriptor& descriptor, Ref<NYQError>* error) {
        return descriptor.url.empty() || store_.read(descriptor.url, error);
    }
    bool serializeToURL(const std::string& path, Ref<NYQError>* error) const final { return store_.write(path, error); }
    NYQArchiveReply newArchiveReplyForPipelineFunction(const NYQStageView& stage, const NYQHash& functionId,
                                                       const NYQData& driverKey) const final;

    ProgramStore& store() { return store_; }

    using StoredDescriptor = std::variant<NYQComputePipelineDescriptor, NYQRenderPipelineDescriptor,
                                          NYQMeshRenderPipelineDescriptor, NYQTileRenderPipelineDescriptor>;
    /// For tools: all descriptors that were added, in order, without their lists of archives.
    std::vector<StoredDescriptor> pipelineDescriptors() const {
        const std::lock_guard guard(mutex_);
        return descriptors_;
    }

protected:
    template <class Descriptor>
    void storePipelineDescriptor(Descriptor descriptor) {
        // Don't keep the descriptor's list of archives: if it contained this archive, the archive would keep itself
        // alive.
        descriptor.binaryArchives.clear();
        const std::lock_guard guard(mutex_);
        descriptors_.emplace_back(std::move(descriptor));
    }

private:
    ProgramStore store_{ProgramStore::Kind::BinaryArchive};
    mutable std::mutex mutex_;
    std::vector<StoredDescriptor> descriptors_;
};

}  // namespace nyxel
