// The base of every encoder: its link to the command buffer, from the beginning of encoding to its end.
#pragma once

#include "platform/system/log.h"
#include "platform/travik/commands/command_queue4.h"
#include "platform/travik/trace.h"

namespace nyxel {

// Out of line, and here because templates call them.
void TravikReportLateCall(const char* call);
void TravikReportNullPipeline(const char* call);
void TravikReportReleasedEncoder();

/// `Interface` is an encoder interface, and `CommandBuffer` the platform's command buffer of the same generation.
template <class Interface, class CommandBuffer>
class TravikCommandEncoder : public Interface {
public:
    /// Null once encoding has ended.
    CommandBuffer* commandBuffer() const { return commandBuffer_.get(); }

    /// Every call of the application's begins with this, or runs in whileEncoding(). It then does nothing when it comes
    /// too late, which has been reported.
    bool isEncoding(const char* call = __builtin_FUNCTION()) const {
        if (!commandBuffer_) [[unlikely]] {
            return const_cast<TravikCommandEncoder*>(this)->beginsNow(call);
        }
        return true;
    }
    /// Gives what `work` does, or nothing, 0 or false.
    template <class Work>
    [[gnu::always_inline]] auto whileEncoding(Work work, const char* call = __builtin_FUNCTION()) const {
        return isEncoding(call) ? work() : decltype(work())();
    }

    /// The same for a call that binds a pipeline, which is null when nobody has looked at its creation's error.
    bool acceptsPipeline(const NYQObject* pipeline, const char* call = __builtin_FUNCTION()) const {
        if (!isEncoding(call)) {
            return false;
        }
        if (!pipeline) [[unlikely]] {
            TravikReportNullPipeline(call);
        }
        return pipeline != nullptr;
    }

    /// Passes on whether a blit can be done. encoderInfos() tells of an encoder that was given one that cannot.
    bool accepts(bool canBeDone) {
        hasRefusedBlit_ |= !canBeDone;
        return canBeDone;
    }

    uint64_t globalTraceObjectID() const final { return globalTraceObjectID_; }
    bool skipRender() const final { return commandBuffer_ ? commandBuffer_->skipRender() : skippedRender_; }

    /// An override calls this last: it may drop the last reference to the command buffer.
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
    /// For an override that begins an encoder with its first call, which setCommandBuffer() then allows.
    virtual bool beginsNow(const char* call) {
        TravikReportLateCall(call);
        return false;
    }

    ~TravikCommandEncoder() override {
        if (commandBuffer_) {
            leaveCommandBuffer();
        }
    }

    /// An encoder that the application has let go of ends as it should have, and lives on if that parks it.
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

    /// Makes this the command buffer's current encoder, for the first time or again.
    void setCommandBuffer(CommandBuffer& commandBuffer) {
        commandBuffer_ = &commandBuffer;
        hasRefusedBlit_ = false;
        commandBuffer.setCurrentCommandEncoder(this);
    }

    /// Lets go of the command buffer without reporting an end of encoding.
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
