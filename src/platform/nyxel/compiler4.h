// The framework's part of NYQ4Compiler, NYQ4CompilerTask and NYQ4Archive.
#pragma once

#include "platform/nyxel/binary_archive.h"
#include "platform/system/long_wait.h"
#include "platform/system/work_queue.h"

#include <nyxel/compiler4.h>
#include <nyxel/device.h>

namespace nyxel {

class _NYQ4Compiler : public NYQ4Compiler {
public:
    Ref<NYQ4PipelineDataSetSerializer> pipelineDataSetSerializer() const final { return serializer_; }
    const Ref<NYQBinaryArchive>& destinationBinaryArchive() const { return destination_; }

protected:
    _NYQ4Compiler(NYQDevice& device, const NYQ4CompilerDescriptor& descriptor)
        : serializer_(descriptor.pipelineDataSetSerializer), destination_(descriptor.destinationBinaryArchive) {
        setDevice(&device);
        setLabel(descriptor.label);
    }

private:
    const Ref<NYQ4PipelineDataSetSerializer> serializer_;
    const Ref<NYQBinaryArchive> destination_;
};

class _NYQ4CompilerTask final : public NYQ4CompilerTask {
public:
    explicit _NYQ4CompilerTask(NYQ4Compiler& compiler) : compiler_(&compiler) { pendingHandlers_->enter(); }

    NYQ4Compiler& compiler() const override { return *compiler_; }
    NYQ4CompilerTaskStatus status() const override { return status_; }
    void waitUntilCompleted() override {
        const auto describe = [this] {
            return status_ == NYQ4CompilerTaskStatus::Finished ? sys::LongWait::kForHandler : "";
        };
        const sys::LongWait longWait(describe);
        pendingHandlers_->wait();
    }

    /// Marks the task as finished, calls its handler, and then wakes waiting threads. Call this only once.
    void complete(sys::FunctionRef<void()> callHandler) {
        status_ = NYQ4CompilerTaskStatus::Finished;
        callHandler();
        pendingHandlers_->leave();
    }

private:
    const Ref<NYQ4Compiler> compiler_;
    const Ref<sys::WorkGroup> pendingHandlers_ = makeRef<sys::WorkGroup>();
    std::atomic<NYQ4CompilerTaskStatus> status_ = NYQ4CompilerTaskStatus::Scheduled;
};

/// An archive that is read from the file of a serialized binary archive.
class _NYQ4Archive : public NYQ4Archive, public NYQArchiveSource {
public:
    /// Call this only before the application gets the archive, as it is not thread-safe.
    bool loadFromURL(const std::string& path, Ref<NYQError>* error) {
        binaryArchive_ = device()->newBinaryArchiveWithDescriptor({}, error);
        return binaryArchive_ && _NYQBinaryArchive::of(*binaryArchive_).store().read(path, error);
    }
    const Ref<NYQBinaryArchive>& binaryArchive() const { return binaryArchive_; }

    NYQArchiveReply newArchiveReplyForPipelineFunction(const NYQStageView& stage, const NYQHash& functionId,
                                                       const NYQData& driverKey) const final {
        return _NYQBinaryArchive::of(*binaryArchive_).newArchiveReplyForPipelineFunction(stage, functionId, driverKey);
    }

private:
    Ref<NYQBinaryArchive> binaryArchive_;
};

}  // namespace nyxel
