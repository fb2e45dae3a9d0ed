// The NYQ4 interface's compiler. It has a queue for asynchronous pipeline requests, and one for binary functions.
#pragma once

#include "platform/nyxel/compiler4.h"
#include "programs/factory/newer/zqva_user_pipeline_factory.h"

namespace ZQV {

// Creates libraries, binary functions and pipelines, each through a pair of overloads: one returns
// the object and stores an error, the other returns a task and reports to a handler. The two forms
// forward their arguments to createNow and createInTask, which add a PipelineRequest and a
// completion handler and call the private `create` overload that the argument types select.
// Handling of a descriptor thus belongs in `create`, where it serves both forms. Both requests
// carry the destination archive, but only the asynchronous one carries a task.
class ZQVQ7TFamilyCompiler final : public _NYQ4Compiler {
public:
    /// Empty if a work queue can't be created.
    static Ref<ZQVQ7TFamilyCompiler> initWithDevice(Device& device, const NYQ4CompilerDescriptor& descriptor);

    // The template argument has to be named, as createNow gets no handler from which the object
    // type could be deduced.
    Ref<NYQDynamicLibrary> newDynamicLibrary(NYQLibrary& library, Ref<NYQError>* error) override {
        return createNow<NYQDynamicLibrary>(error, library);
    }
    // Here the handler's type gives createInTask the object type. The handler may be empty, and
    // the task is completed all the same.
    Task newDynamicLibrary(NYQLibrary& library, NYQ4CompletionHandler<NYQDynamicLibrary> handler) override {
        return createInTask(std::move(handler), library);
    }

    Ref<NYQ4BinaryFunction> newBinaryFunctionWithDescriptor(const NYQ4BinaryFunctionDescriptor& descriptor,
                                                            const NYQ4CompilerTaskOptions& options,
                                                            Ref<NYQError>* error) override {
        return createNow<NYQ4BinaryFunction>(error, descriptor, options);
    }
    Task newBinaryFunctionWithDescriptor(const NYQ4BinaryFunctionDescriptor& descriptor,
                                         const NYQ4CompilerTaskOptions& options,
                                         NYQ4CompletionHandler<NYQ4BinaryFunction> handler) override {
        return createInTask(std::move(handler), descriptor, options);
    }

    Ref<NYQComputePipelineState> newComputePipelineStateWithDescriptor(const NYQ4ComputePipelineDescriptor& descriptor,
                                                                       const StageLinking* dynamicLinking,
                                                                       const NYQ4CompilerTaskOptions& options,
                                                                       Ref<NYQError>* error) override {
        return createNow<NYQComputePipelineState>(error, descriptor, dynamicLinking, options);
    }
    Task newComputePipelineStateWithDescriptor(const NYQ4ComputePipelineDescriptor& descriptor,
                                               const StageLinking* dynamicLinking,
                                               const NYQ4CompilerTaskOptions& options,
                                               NYQ4CompletionHandler<NYQComputePipelineState> handler) override {
        return createInTask(std::move(handler), descriptor, dynamicLinking, options);
    }

    Ref<NYQRenderPipelineState> newRenderPipelineStateWithDescriptor(const NYQ4PipelineDescriptor& descriptor,
                                                                     const RenderLinking* dynamicLinking,
                                                                     const NYQ4CompilerTaskOptions& options,
                                                                     Ref<NYQError>* error) override {
        return createNow<NYQRenderPipelineState>(error, descriptor, dynamicLinking, options);
    }
    Task newRenderPipelineStateWithDescriptor(const NYQ4PipelineDescriptor& descriptor,
                                              const RenderLinking* dynamicLinking,
                                              const NYQ4CompilerTaskOptions& options,
                                              NYQ4CompletionHandler<NYQRenderPipelineState> handler) override {
        return createInTask(std::move(handler), descriptor, dynamicLinking, options);
    }

    // Passing a pipeline instead of linking and options selects the last `create` overload. The
    // object type is the same as for the other render methods, so only the arguments tell them
    // apart.
    Ref<NYQRenderPipelineState> newRenderPipelineStateBySpecializationWithDescriptor(
        const NYQ4PipelineDescriptor& descriptor, NYQRenderPipelineState& pipeline, Ref<NYQError>* error) override {
        return createNow<NYQRenderPipelineState>(error, descriptor, pipeline);
    }
    Task newRenderPipelineStateBySpecializationWithDescriptor(
        const NYQ4PipelineDescriptor& descriptor, NYQRenderPipelineState& pipeline,
        NYQ4CompletionHandler<NYQRenderPipelineState> handler) override {
        return createInTask(std::move(handler), descriptor, pipeline);
    }

private:
    // Private, so that outside callers go through initWithDevice, which can return an empty Ref
    // when a queue is missing. A constructor couldn't report that.
    ZQVQ7TFamilyCompiler(Device& device, const NYQ4CompilerDescriptor& descriptor, Ref<sys::WorkQueue> pipelineQueue,
                         Ref<sys::WorkQueue> functionQueue);

    template <class Object>
    Ref<Object> createNow(Ref<NYQError>* error, auto&... arguments) const {
        // `receiver()` captures the address of this local, so `create` must call the handler
        // before it returns. That is why the request doesn't ask for asynchronous work: a later
        // call would write to a dead stack object, after take() had already read an empty result.
        CreationResult<Object> result;
        create(arguments..., {.destinationArchive = destinationBinaryArchive()}, result.receiver());
        return std::move(result).take(error);
    }

    /// The task keeps this object and its factories alive until the request is complete.
    template <class Object>
    Task createInTask(NYQ4CompletionHandler<Object> handler, auto&... arguments) {
        // Made before the request, so that both lambdas below can hold it. The caller can then
        // drop the returned task while the work is still queued.
        const auto task = makeRef<_NYQ4CompilerTask>(*this);
        // The inner lambda captures `object` and `error` by reference, and they are parameters of
        // the outer one. task->complete must therefore run it before returning, and can't store it
        // for later.
        NYQ4CompletionHandler<Object> complete = [task, handler = std::move(handler)](auto object, auto error) {
            task->complete([&] {
                if (handler) {
                    handler(std::move(object), std::move(error));
                }
            });
        };
        // The designators must keep the order in which PipelineRequest declares its members. The
        // arguments go on as references to the caller's objects, so an overload that defers its
        // work has to copy them before it returns.
        create(arguments..., {.asynchronous = true, .destinationArchive = destinationBinaryArchive(), .task = task},
               [task, complete = sys::callLater(std::move(complete))](Ref<Object> object, Ref<NYQError> error) {
                   complete(std::move(object), std::move(error));
               });
        return task;
    }

    // Each overload has to call `done` once. Without that call, createNow would return an empty
    // object and no error, and the task of createInTask would stay incomplete.
    void create(NYQLibrary& library, PipelineRequest request, NYQ4CompletionHandler<NYQDynamicLibrary> done) const;
    void create(const NYQ4BinaryFunctionDescriptor& descriptor, const NYQ4CompilerTaskOptions& options,
                PipelineRequest request, NYQ4CompletionHandler<NYQ4BinaryFunction> done) const;
    void create(const NYQ4ComputePipelineDescriptor& descriptor, const StageLinking* dynamicLinking,
                const NYQ4CompilerTaskOptions& options, PipelineRequest request,
                NYQ4CompletionHandler<NYQComputePipelineState> done) const;
    void create(const NYQ4PipelineDescriptor& descriptor, const RenderLinking* dynamicLinking,
                const NYQ4CompilerTaskOptions& options, PipelineRequest request,
                NYQ4CompletionHandler<NYQRenderPipelineState> done) const;
    void create(const NYQ4PipelineDescriptor& descriptor, NYQRenderPipelineState& pipeline, PipelineRequest request,
                NYQ4CompletionHandler<NYQRenderPipelineState> done) const;

    // Declared before the pipeline and binary function factories, which store shader factories by
    // reference. Members are destroyed in reverse order, so the shader factories outlive those
    // that may refer to them.
    const UserCommonShaderFactory shaders_;
    const UserTileShaderFactory tileShaders_;
    const UserPipelineFactory _pipeline_factory;
    const UserBinaryFunctionFactory _binary_function_factory;
};

}  // namespace ZQV
