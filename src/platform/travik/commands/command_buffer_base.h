// What the driver's NYQCommandBuffer and NYQ4CommandBuffer have in common: kernel commands and the open encoder.
#pragma once

#include "platform/system/log.h"
#include "platform/travik/commands/submission.h"
#include "support/zqvs_misuse.h"

#include <nyxel/command_encoder.h>

namespace nyxel {

template <class Interface>
class TravikCommandBufferBase : public Interface {
public:
    TravikNyxelCommandBufferStorage& commandBufferStorage() const { return *storage_; }
    uint64_t globalTraceObjectID() const { return globalTraceObjectID_; }

    uint32_t protectionOptions() const { return protectionOptions_; }
    bool skipRender() const { return skipRender_; }
    void setSkipRender(bool skip) final { skipRender_ = skip; }

    /// Returns false, with a report, if no commands can be encoded now. Call this before encoding anything.
    virtual bool checkIsOpen() const = 0;

    void setPrivateData(NYQBuffer* buffer, uint64_t offset) final {
        if (checkIsOpen()) {
            storage_->objectList.add(buffer);
            storage_->privateData = {buffer, offset};
        }
    }

    NYQCommandEncoder* currentCommandEncoder() const { return currentEncoder_; }
    void setCurrentCommandEncoder(NYQCommandEncoder* encoder) { currentEncoder_ = encoder; }
    /// Ends an encoder that the application has forgotten to end, with a report.
    void endForgottenEncoder() {
        if (const Ref<NYQCommandEncoder> encoder = currentEncoder_) {
            sys::reportFailure("A command buffer ends while a command encoder is encoding");
            encoder->endEncoding();
        }
    }

    void useResidencySet(NYQResidencySet* set) final {
        if (checkIsOpen() && ZQV::checkObject(set, "set")) {
            storage_->residencySets.add(set);
        }
    }
    void useInternalResidencySet(NYQResidencySet* set) { storage_->residencySets.add(set); }

    TravikSharedBuffer& kernelCommandWindow() const { return storage_->kernelCommands; }
    void beginSegment(const void* segment) { TravikNyxelCommandBufferStorageBeginSegment(*storage_, segment); }
    void endCurrentSegment() { TravikNyxelCommandBufferStorageEndSegment(*storage_); }

    /// Completes commands that an ended encoder left open for the next one. Call this before writing other commands.
    virtual void commitEncoder() = 0;

    /// Overrides set further fields, and must also call this.
    virtual void fillCommandBufferArgs(TravikCommandBufferArgs& args) const {
        args.protectionOptions = protectionOptions_;
        args.globalTraceObjectID = globalTraceObjectID_;
    }

protected:
    Ref<TravikNyxelCommandBufferStorage> storage_;
    uint64_t globalTraceObjectID_ = 0;
    uint32_t protectionOptions_ = 0;

private:
    NYQCommandEncoder* currentEncoder_ = nullptr;
    bool skipRender_ = false;
};

}  // namespace nyxel
