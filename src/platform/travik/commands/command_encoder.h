// The base of every encoder, with its link to the command buffer.
#pragma once

#include "platform/system/log.h"
#include "platform/travik/commands/command_buffer.h"
#include "platform/travik/commands/command_queue4.h"
#include "platform/travik/trace.h"

namespace nyxel {

// Declared here because templates call them.
void TravikReportLateCall(const char* call);
void TravikReportNullPipeline(const char* call);
void TravikReportReleasedEncoder();

/// `Interface` is an encoder interface, and `CommandBuffer` the platform's command buffer of the same generation.
template <class Interface, class CommandBuffer>
class TravikCommandEncoder : public Interface {
public:
    /// Null once encoding has ended.
    CommandBuffer* commandBuffer() const { return commandBuffer_.get(); }

    /// Whether encoding hasn't ended yet, with a report if it has. Every method for applications must check this first.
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

    /// Like isEncoding(), for a method that binds a pipeline. Null pipelines, from a failed creation, are reported too.
    bool acceptsPipeline(const NYQObject* pipeline, const char* call = __builtin_FUNCTION()) const {
        if (!isEncoding(call)) {
            return false;
        }
        if (!pipeline) [[unlikely]] {
            TravikReportNullPipeline(call);
        }
        return pipeline != nullptr;
    }

    /// Call this with whether a blit can be encoded, which it returns. If not, encoderInfos() reports the encoder.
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
    /// Called when a method of an encoder is used that isn't encoding. Reports that, but an override can start encoding
    /// instead, by setCommandBuffer(), and return true.
    virtual bool beginsNow(const char* call) {
        TravikReportLateCall(call);
        return false;
    }

    ~TravikCommandEncoder() override {
        if (commandBuffer_) {
            leaveCommandBuffer();
        }
    }

    /// Ends an encoder that the application has released while encoding. The encoder lives on if the command buffer
    /// keeps it to continue its pass later.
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

    /// Makes this the command buffer's current encoder, initially or again.
    void setCommandBuffer(CommandBuffer& commandBuffer) {
        commandBuffer_ = &commandBuffer;
        hasRefusedBlit_ = false;
        commandBuffer.setCurrentCommandEncoder(this);
    }

    /// Releases the command buffer without reporting an end of encoding.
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
