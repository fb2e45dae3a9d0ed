// The base of every encoder, with its link to the command buffer.
#pragma once

#include "platform/system/log.h"
#include "platform/travik/commands/command_buffer.h"
#include "platform/travik/commands/command_queue4.h"
#include "platform/travik/trace.h"

namespace nyxel {

void TravikReportLateCall(const char* call);
void TravikReportNullPipeline(const char* call);
void TravikReportReleasedEncoder();

template <class Interface, class CommandBuffer>
class TravikCommandEncoder : public Interface {
public:
    /// Null once encoding has ended.
    CommandBuffer* commandBuffer() const { return commandBuffer_.get(); }

    /// Returns false, with a report, if encoding has ended. Every method for applications must check this first.
    bool isEncoding(const char* call = __builtin_FUNCTION()) const {
        if (!commandBuffer_) [[unlikely]] {
            return const_cast<TravikCommandEncoder*>(this)->beginsNow(call);
        }
        return true;
    }
    /// Returns the result of `work`, or a default value if encoding has ended.
    template <class Work>
    [[gnu::always_inline]] auto whileEncoding(Work work, const char* call = __builtin_FUNCTION()) const {
        return isEncoding(call) ? work() : decltype(work())();
    }

    /// Returns false, with a report, if encoding has ended, or the pipeline is null because its creation has failed.
    bool acceptsPipeline(const NYQObject* pipeline, const char* call = __builtin_FUNCTION()) const {
        if (!isEncoding(call)) {
            return false;
        }
        if (!pipeline) [[unlikely]] {
            TravikReportNullPipeline(call);
        }
        return pipeline != nullptr;
    }

    /// Returns `canBeDone`. If it is false, the command buffer's encoderInfos() will report this encoder as faulted.
    bool accepts(bool canBeDone) {
        hasRefusedBlit_ |= !canBeDone;
        return canBeDone;
    }

    uint64_t globalTraceObjectID() const final { return globalTraceObjectID_; }
    bool skipRender() const final { return commandBuffer_ ? commandBuffer_->skipRender() : skippedRender_; }

    /// Overrides must call this last, as it may release the last reference to the command buffer.
    void endEncoding() override {
        if (!commandBuffer_) {
            sys::reportFailure("endEncoding has already been called");
            return;
        }
        if constexpr (std::same_as<CommandBuffer, TravikNyxelCommandBuffer>) {
            commandBuffer_->didEndEncoder(*this, hasRefusedBlit_);
        }
        leaveCommandBuffer();
    }

protected:
    /// Reports that the encoder is used while it isn't encoding. Overrides can start encoding instead, and return true.
    virtual bool beginsNow(const char* call) {
        TravikReportLateCall(call);
        return false;
    }

    ~TravikCommandEncoder() override {
        if (commandBuffer_) {
            leaveCommandBuffer();
        }
    }

    /// Ends an encoder that is released while encoding.
    void destroy() override {
        if (!commandBuffer_) {
            return Interface::destroy();
        }
        const Ref<TravikCommandEncoder> self(this);
        TravikReportReleasedEncoder();
        endEncoding();
    }

    bool initWithCommandBuffer(CommandBuffer& commandBuffer) {
        if (travikControl().shouldFail(TravikFailure::BaseInit)) {
            return false;
        }
        this->setDevice(commandBuffer.device());
        globalTraceObjectID_ = TravikNextGlobalTraceObjectID();
        setCommandBuffer(commandBuffer);
        return true;
    }

    void setCommandBuffer(CommandBuffer& commandBuffer) {
        commandBuffer_ = &commandBuffer;
        hasRefusedBlit_ = false;
        commandBuffer.setCurrentCommandEncoder(this);
    }

    /// Releases the command buffer, but doesn't add this encoder to its encoderInfos().
    void leaveCommandBuffer() {
        skippedRender_ = commandBuffer_->skipRender();
        if (commandBuffer_->currentCommandEncoder() == this) {
            commandBuffer_->setCurrentCommandEncoder(nullptr);
        }
        commandBuffer_.reset();
    }

private:
    Ref<CommandBuffer> commandBuffer_;
    uint64_t globalTraceObjectID_ = 0;
    bool skippedRender_ = false;
    bool hasRefusedBlit_ = false;
};

template <class Interface>
using TravikNyxelCommandEncoder = TravikCommandEncoder<Interface, TravikNyxelCommandBuffer>;
template <class Interface>
using TravikNyxel4CommandEncoder = TravikCommandEncoder<Interface, TravikNyxel4CommandBuffer>;

}  // namespace nyxel
