// Interfaces of encoders that leave their pass open at endEncoding(), so that the next encoder can continue it.
#pragma once

#include "submission/zqva_nyq_counters.h"

#include <nyxel/command_encoder.h>

namespace nyxel {
struct NYQRenderPassDescriptor;
}

namespace ZQV {

/// A compute or blit encoder whose pass the next encoder may continue.
class CoalescingEncoder {
public:
    virtual void deferredEndEncoding() = 0;
    /// False if the pass has ended, will be skipped, has updated a fence, or uses substreams.
    virtual bool canBeContinued() const = 0;
    virtual EncoderCounterSamplingContext& counterSampling() = 0;

protected:
    ~CoalescingEncoder() = default;
};

class DeferringRenderEncoder {
public:
    /// `nextPass` is the render pass that follows, or null. Undecided store actions depend on it.
    virtual void deferredEndEncoding(const NYQRenderPassDescriptor* nextPass) = 0;

protected:
    ~DeferringRenderEncoder() = default;
};

/// Owns a command encoder, or is empty. `->` calls functions of the encoder's base class `View`.
template <class View>
class Parked {
public:
    Parked() = default;
    Parked(std::nullptr_t) {}
    template <std::derived_from<View> Encoder>
    Parked(Encoder* encoder) : object_(encoder), view_(encoder) {}

    explicit operator bool() const { return view_ != nullptr; }
    View* operator->() const { return view_; }
    const Ref<NYQCommandEncoder>& object() const { return object_; }

private:
    Ref<NYQCommandEncoder> object_;
    View* view_ = nullptr;
};

}  // namespace ZQV
