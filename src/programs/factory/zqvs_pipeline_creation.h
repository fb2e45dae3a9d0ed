// The course of every pipeline's creation.
#pragma once

#include "programs/factory/zqva_user_shader_factory.h"

namespace ZQV {

/// A creation that is under way. Its `Descriptor` is a reference to the caller's if the call lasts as long.
template <class Creation, class Descriptor, class Handler>
struct PendingCreation {
    PendingCreation(const UserShaderFactory& factory, Descriptor& original, PipelineRequest request, Handler done)
        : descriptor(original), done(std::move(done)), creation(factory, descriptor, std::move(request)) {}

    /// First, and so destroyed last: its functions may be all that holds the device, which the variants need.
    Descriptor descriptor;
    const Handler done;
    Creation creation;
};

/// A `Creation` is made for a descriptor that outlives it. It has the steps `prepare`, which gives an error or nothing;
/// `createVariants`; and `constructPipeline`, which takes what that gives. `done` is called once.
template <class Creation, class Descriptor, class Handler>
void createPipeline(const UserShaderFactory& factory, const Descriptor& descriptor, PipelineRequest request,
                    Handler done) {
    const auto run = [](const auto& pending) {
        if (Ref<NYQError> error = pending->creation.prepare()) {
            return pending->done({.error = std::move(error)});
        }
        pending->creation.createVariants([pending](auto&& outcome) {
            pending->done(pending->creation.constructPipeline(std::forward<decltype(outcome)>(outcome)));
        });
    };
    request = withEffectiveOptions(std::move(request));
    if (request.asynchronous) {
        run(std::make_shared<PendingCreation<Creation, const Descriptor, Handler>>(
            factory, descriptor, std::move(request), std::move(done)));
    } else {
        PendingCreation<Creation, const Descriptor&, Handler> pending(factory, descriptor, std::move(request),
                                                                      std::move(done));
        run(&pending);
    }
}

}  // namespace ZQV
