// The newer interface's compilers, and archives of what they compiled. Both are thread-safe.
#pragma once

#include <nyxel/pipeline_descriptor4.h>

#include <functional>

#include <nyxel/macros_aside.inc>

namespace nyxel {

/// Pipelines and binary functions that were compiled earlier. An archive never compiles anything itself.
class NYQ4Archive : public NYQDeviceObject {
public:
    // `dynamicLinking` may be null, which is what the shorter overload below passes. This is the
    // form that an archive implements, and the shorter one ends up here.
    virtual Ref<NYQComputePipelineState> newComputePipelineStateWithDescriptor(
        const NYQ4ComputePipelineDescriptor& descriptor,
        const NYQ4PipelineStageDynamicLinkingDescriptor* dynamicLinking, Ref<NYQError>* error) = 0;
    virtual Ref<NYQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        const NYQ4PipelineDescriptor& descriptor, const NYQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinking,
        Ref<NYQError>* error) = 0;
    // Not virtual, so an archive implements only the form with `dynamicLinking`. A derived class
    // that overrides that form hides this overload from callers who use the derived type, unless
    // it repeats the name with a using-declaration.
    Ref<NYQComputePipelineState> newComputePipelineStateWithDescriptor(const NYQ4ComputePipelineDescriptor& descriptor,
                                                                       Ref<NYQError>* error) {
        // The explicit null makes three arguments, which selects the virtual overload. Without it
        // the call would be this function again, without end.
        return newComputePipelineStateWithDescriptor(descriptor, nullptr, error);
    }
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithDescriptor(const NYQ4PipelineDescriptor& descriptor,
                                                                     Ref<NYQError>* error) {
        return newRenderPipelineStateWithDescriptor(descriptor, nullptr, error);
    }
    // Binary functions have no form with dynamic linking, so there is only this one overload.
    virtual Ref<NYQ4BinaryFunction> newBinaryFunctionWithDescriptor(const NYQ4BinaryFunctionDescriptor& descriptor,
                                                                    Ref<NYQError>* error) = 0;

    // Not supported: these calls return an empty Ref, without an error.
    virtual Ref<NYQComputePipelineState> newComputePipelineStateWithName(std::string_view name,
                                                                         Ref<NYQError>* error) = 0;
    virtual Ref<NYQRenderPipelineState> newRenderPipelineStateWithName(std::string_view name, Ref<NYQError>* error) = 0;
};

/// Lets a tool record what a compiler is asked for. Called on the requesting thread, before the work starts.
class NYQ4PipelineDataSetSerializer : public NYQObject {
public:
    // The descriptor is a reference to something that the requester may change once its own call
    // has returned. A serializer that wants to write it out later has to copy what it needs here.
    virtual void addPipelineWithDescriptor(const NYQ4PipelineDescriptor& descriptor) = 0;
    virtual void addBinaryFunctionWithDescriptor(const NYQ4BinaryFunctionDescriptor& descriptor) = 0;
};

// These settings hold for the whole life of a compiler, unlike NYQ4CompilerTaskOptions, which come
// with each request. By default both references are empty.
struct NYQ4CompilerDescriptor {
    std::string label{};
    Ref<NYQ4PipelineDataSetSerializer> pipelineDataSetSerializer{};
    /// Receives the functions of all pipelines and binary functions that the compiler creates.
    Ref<NYQBinaryArchive> destinationBinaryArchive{};
};

// Belongs to one request, so two requests to the same compiler can search different archives. With
// archives A and B in the list, A is asked first, then B, and compilation starts only if neither
// has the result. The list is empty by default, and then there is nothing to search.
struct NYQ4CompilerTaskOptions {
    /// Searched in this order before anything is compiled.
    std::vector<Ref<NYQ4Archive>> lookupArchives{};
};

// There is no value for failure: `Finished` says only that the work is over, and the error goes to
// the completion handler. Whoever polls and reads `Finished` can't assume that the handler has
// run; waitUntilCompleted() gives that guarantee.
enum class NYQ4CompilerTaskStatus { None, Scheduled, Compiling, Finished };

/// An asynchronous request. It keeps its compiler alive.
class NYQ4CompilerTask : public NYQObject {
public:
    // A plain reference, which the task keeps valid. To use the compiler after letting go of the
    // task, hold a Ref to it.
    virtual NYQ4Compiler& compiler() const = 0;
    /// Becomes `Finished` just before the completion handler is called.
    virtual NYQ4CompilerTaskStatus status() const = 0;
    /// Returns after the completion handler has returned.
    virtual void waitUntilCompleted() = 0;
};

// Gets the new object and the error by value, so it may keep either. As a std::function, it takes
// only callables that can be copied. It must not call waitUntilCompleted() on its own task,
// because that returns only after the handler has returned.
template <class Object>
using NYQ4CompletionHandler = std::function<void(Ref<Object>, Ref<NYQError>)>;

/// Completion handlers are called once, usually on another thread. You may change a descriptor as soon as the call that
/// takes it has returned.
class NYQ4Compiler : public NYQDeviceObject {
public:
    using Task = Ref<NYQ4CompilerTask>;
    using StageLinking = NYQ4PipelineStageDynamicLinkingDescriptor;
    using RenderLinking = NYQ4RenderPipelineDynamicLinkingDescriptor;

    virtual Ref<NYQ4PipelineDataSetSerializer> pipelineDataSetSerializer() const = 0;

    // The last argument chooses between the two forms: an error pointer gives the result directly,
    // a handler gives a task. A literal `nullptr` chooses this form, since its conversion to a
    // pointer ranks above the one to std::function.
    virtual Ref<NYQDynamicLibrary> newDynamicLibrary(NYQLibrary& library, Ref<NYQError>* error) = 0;
    virtual Task newDynamicLibrary(NYQLibrary& library, NYQ4CompletionHandler<NYQDynamicLibrary> handler) = 0;

    virtual Ref<NYQ4BinaryFunction> newBinaryFunctionWithDescriptor(const NYQ4BinaryFunctionDescriptor& descriptor,
                                                                    const NYQ4CompilerTaskOptions& options,
                                                                    Ref<NYQError>* error) = 0;
    // The work can go on after this call has returned, when the caller is free to change the
    // descriptor. An implementation therefore has to copy what it needs before it returns.
    virtual Task newBinaryFunctionWithDescriptor(const NYQ4BinaryFunctionDescriptor& descriptor,
                                                 const NYQ4CompilerTaskOptions& options,
                                                 NYQ4CompletionHandler<NYQ4BinaryFunction> handler) = 0;

    virtual Ref<NYQComputePipelineState> newComputePipelineStateWithDescriptor(
        const NYQ4ComputePipelineDescriptor& descriptor, const StageLinking* dynamicLinking,
        const NYQ4CompilerTaskOptions& options, Ref<NYQError>* error) = 0;
    // The promise about descriptors holds for `dynamicLinking` too, so the task can't rely on that
    // pointer after the call. Null means no dynamic linking information.
    virtual Task newComputePipelineStateWithDescriptor(const NYQ4ComputePipelineDescriptor& descriptor,
                                                       const StageLinking* dynamicLinking,
                                                       const NYQ4CompilerTaskOptions& options,
                                                       NYQ4CompletionHandler<NYQComputePipelineState> handler) = 0;
    // As in NYQ4Archive, the overloads without `dynamicLinking` are not virtual and forward a
    // null. An implementation overrides only the longer forms, for which the same hiding of names
    // applies.
    Ref<NYQComputePipelineState> newComputePipelineStateWithDescriptor(const NYQ4ComputePipelineDescriptor& descriptor,
                                                                       const NYQ4CompilerTaskOptions& options,
                                                                       Ref<NYQError>* error) {
        return newComputePipelineStateWithDescriptor(descriptor, nullptr, options, error);
    }
    Task newComputePipelineStateWithDescriptor(const NYQ4ComputePipelineDescriptor& descriptor,
                                               const NYQ4CompilerTaskOptions& options,
                                               NYQ4CompletionHandler<NYQComputePipelineState> handler) {
        // The handler was taken by value and isn't used again here, so moving it on saves a copy
        // of the function and all that it captured.
        return newComputePipelineStateWithDescriptor(descriptor, nullptr, options, std::move(handler));
    }

    virtual Ref<NYQRenderPipelineState> newRenderPipelineStateWithDescriptor(const NYQ4PipelineDescriptor& descriptor,
                                                                             const RenderLinking* dynamicLinking,
                                                                             const NYQ4CompilerTaskOptions& options,
                                                                             Ref<NYQError>* error) = 0;
    // Render pipelines follow the pattern of the compute ones, but take their linking in a type of
    // their own, `RenderLinking` instead of `StageLinking`.
    virtual Task newRenderPipelineStateWithDescriptor(const NYQ4PipelineDescriptor& descriptor,
                                                      const RenderLinking* dynamicLinking,
                                                      const NYQ4CompilerTaskOptions& options,
                                                      NYQ4CompletionHandler<NYQRenderPipelineState> handler) = 0;
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithDescriptor(const NYQ4PipelineDescriptor& descriptor,
                                                                     const NYQ4CompilerTaskOptions& options,
                                                                     Ref<NYQError>* error) {
        return newRenderPipelineStateWithDescriptor(descriptor, nullptr, options, error);
    }
    Task newRenderPipelineStateWithDescriptor(const NYQ4PipelineDescriptor& descriptor,
                                              const NYQ4CompilerTaskOptions& options,
                                              NYQ4CompletionHandler<NYQRenderPipelineState> handler) {
        return newRenderPipelineStateWithDescriptor(descriptor, nullptr, options, std::move(handler));
    }

    /// A copy of `pipeline` that takes its unspecialized colour state from the descriptor.
    virtual Ref<NYQRenderPipelineState> newRenderPipelineStateBySpecializationWithDescriptor(
        const NYQ4PipelineDescriptor& descriptor, NYQRenderPipelineState& pipeline, Ref<NYQError>* error) = 0;
    // Like the direct form above, it takes no NYQ4CompilerTaskOptions and no linking, so a request
    // can't name archives to search. The handler receives the new pipeline, not the one passed in.
    virtual Task newRenderPipelineStateBySpecializationWithDescriptor(
        const NYQ4PipelineDescriptor& descriptor, NYQRenderPipelineState& pipeline,
        NYQ4CompletionHandler<NYQRenderPipelineState> handler) = 0;
};

}  // namespace nyxel

#include <nyxel/macros_back.inc>
