// The base of the driver's binary archives. The compiler service fills it and searches it.
#pragma once

#include "platform/compiler_service/program_store.h"

#include <nyxel/binary_archive.h>

namespace nyxel {

inline constexpr char kArchiveMissMessage[] = "The function is in none of the binary archives";

/// Where an archive keeps a function, compiled with these linked functions for the state that `stateId` stands for. A
/// `stateId` that leaves out part of what changes the code needs the `driverKey`, which has all of that and nothing
/// else.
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

/// Answers for pipelines that are looked up and never compiled.
class NYQArchiveSource {
public:
    /// The caller checks the type of the reply.
    virtual NYQArchiveReply newArchiveReplyForPipelineFunction(const NYQStageView& stage, const NYQHash& functionId,
                                                               const NYQData& driverKey) const = 0;

protected:
    ~NYQArchiveSource() = default;
};

class _NYQBinaryArchive : public NYQBinaryArchive, public NYQArchiveSource {
public:
    static _NYQBinaryArchive& of(NYQBinaryArchive& archive) { return static_cast<_NYQBinaryArchive&>(archive); }

    /// False when the descriptor names a file that is missing or damaged.
    bool initWithDescriptor(const NYQBinaryArchiveDescriptor& descriptor, Ref<NYQError>* error) {
        return descriptor.url.empty() || store_.read(descriptor.url, error);
    }
    bool serializeToURL(const std::string& path, Ref<NYQError>* error) const final { return store_.write(path, error); }
    NYQArchiveReply newArchiveReplyForPipelineFunction(const NYQStageView& stage, const NYQHash& functionId,
                                                       const NYQData& driverKey) const final;

    ProgramStore& store() { return store_; }

    using StoredDescriptor = std::variant<NYQComputePipelineDescriptor, NYQRenderPipelineDescriptor,
                                          NYQMeshRenderPipelineDescriptor, NYQTileRenderPipelineDescriptor>;
    /// For tools: every descriptor that the archive was asked to add, in order, without its archives.
    std::vector<StoredDescriptor> pipelineDescriptors() const {
        const std::lock_guard guard(mutex_);
        return descriptors_;
    }

protected:
    template <class Descriptor>
    void storePipelineDescriptor(Descriptor descriptor) {
        // They may include this one, which would then hold itself.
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
