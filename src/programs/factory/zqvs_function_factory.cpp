// Functions and libraries that are compiled apart from the pipelines that call them.

#include "compiler/linker/zqva_dynamic_library.h"
#include "device/zqvs_device.h"
#include "programs/factory/zqva_user_shader_factory.h"
#include "programs/variants/zqvs_user_intersection_program.h"

#include <nyxel/pipeline_reflection.h>

namespace ZQV {
namespace {

using Metadata = CompileFunctionReplyMetadata;
using Option = NYQPipelineOption;

// For use once a request is known to have failed, even if the reply doesn't say so. A reply with
// NoError but no binary, or one whose binary could not be loaded, becomes a CompilationError, and
// an empty message becomes the internal one. The caller thus gets an error in each case.
Ref<NYQError> errorOf(const NYQCompiledRequestReply& reply) {
    return errorForCompilerError(
        reply.error == NYQCompilerError::NoError ? NYQCompilerError::CompilationError : reply.error,
        reply.message.empty() ? kInternalCompilationError : reply.message);
}

bool hasBinary(const NYQCompiledRequestReply& reply) {
    return reply.error == NYQCompilerError::NoError && reply.binary;
}

void keepDebugInstrumentation(auto& target, const NYQBinaryRequestReply& reply) {
    if (reply.debugInstrumentationData) {
        target.setDebugInstrumentationData(
            makeRef<NYQDebugInstrumentationData>(reply.debugInstrumentationData, DynamicLibraryList()));
    }
}

// Requests that add to an archive, must fail on an archive miss or must not use the cache set the
// second argument; an ordinary lookup passes false. If the result says `mustCompile`, it falls to
// the caller to complete the entry through signalPending().
UserIntersectionProgram::Lookup findVariantSetEntry(UserIntersectionProgram& program,
                                                    const UserIntersectionProgramKey& key, NYQPipelineOptions options,
                                                    bool addsToArchive) {
    return program.findOrCreateEntry(
        key, addsToArchive || (options & (Option::kFailOnBinaryArchiveMiss | Option::kForceUncached)) != 0);
}

}  // namespace

DynamicLibraryKey UserShaderFactory::libraryKey(const NYQCompilerOptions& driverCompilerOptions,
                                                NYQPipelineOptions options) const {
    return DynamicLibraryKey(compileSwitches(descriptorSwitches(driverCompilerOptions, true), 0), options);
}

// Compiles a library and wraps the binary in a dynamic library object. `done` is called once, with
// either the library or an error. The callback holds a reference to `library`, so the address that
// the two trace calls share stays valid until the reply arrives.
void UserShaderFactory::createDynamicLibrary(Ref<NYQLibrary> library, const NYQCompilerOptions& driverCompilerOptions,
                                             const PipelineRequest& request, DynamicLibraryHandler done) const {
    traceCompileStart(CompileTraceCode::Library, library.get(), request.asynchronous);
    NYQCompileLibraryRequestData data{
        .sync = !request.asynchronous,
        .library = library,
        .pipelineOptions = request.options,
        .driverKeyData = driverKeyData(libraryKey(driverCompilerOptions, request.options)),
        .useVIRNTInterfaces = useVIRNTInterfaces};
    const auto receive = [this, library, done = std::move(done)](const NYQBinaryRequestReply& reply) {
        // Traced before the reply is looked at, so that a failed compile also ends the interval
        // that traceCompileStart() opened.
        traceCompileEnd(CompileTraceCode::Library, library.get());
        const auto result = hasBinary(reply) ? holdingDevice(ZQVQ7TFamilyDynamicLibrary::initWithLibrary(
                                                   *library, reply.binary, device.object, nullptr))
                                             : nullptr;
        // Covers two failures: the reply has no usable binary, or no library could be made from
        // it. errorOf() gives an error for both.
        if (!result) {
            return done(nullptr, errorOf(reply));
        }
        device.telemetry.mark(Usage::DynamicLibraryCompile);
        keepDebugInstrumentation(*result, reply);
        done(result, nullptr);
    };
    compiler.service().compileLibraryRequest(std::move(data), request.task, receive);
}

// The common part of the requests for visible and for intersection functions. Callers add what
// differs: the visible path has the request prepared with a library key, the intersection path
// sets kCompileToBinary beforehand.
NYQCompileFunctionRequestData UserShaderFactory::functionRequest(const Ref<NYQFunction>& function,
                                                                 const NYQFunctionDescriptor& descriptor,
                                                                 const PipelineRequest& request) const {
    auto data = NYQCompileFunctionRequestData::newVisibleRequestWithFunction(function, descriptor);
    data.useVIRNTInterfaces = useVIRNTInterfaces;
    data.sync = !request.asynchronous;
    data.destinationBinaryArchive = request.destinationArchive;
    return data;
}

// With `keepLibrary`, the binary is turned into a dynamic library that is attached to the
// function. Without it, a reply with a binary is enough for success and no library is attached.
void UserShaderFactory::compileVisibleFunction(const Ref<NYQFunction>& function,
                                               const NYQFunctionDescriptor& descriptor, const PipelineRequest& request,
                                               bool keepLibrary, ErrorHandler done) const {
    traceCompileStart(CompileTraceCode::Library, function.get(), request.asynchronous);
    NYQCompileFunctionRequestData data = functionRequest(function, descriptor, request);
    // The key is made with empty driver compiler options, so only the descriptor's pipeline
    // options tell such requests apart.
    compiler.prepareRequest(libraryKey({}, descriptor.pipelineOptions), data);
    const auto receive = [this, function, keepLibrary, done = std::move(done)](const NYQBinaryRequestReply& reply) {
        traceCompileEnd(CompileTraceCode::Library, function.get());
        if (hasBinary(reply) && keepLibrary && !createDynamicLibraryForFunction(*function, reply.binary)) {
            return done(errorForCompilerError(NYQCompilerError::CompilationError, kInternalCompilationError));
        }
        keepDebugInstrumentation(*function, reply);
        // The test is repeated because a reply without a binary skips the branch above and also
        // ends up here.
        done(hasBinary(reply) ? nullptr : errorOf(reply));
    };
    compiler.service().compileFunctionRequest(std::move(data), request.task, receive);
}

// Changes the function only after the library exists, so on failure it keeps what it had.
bool UserShaderFactory::createDynamicLibraryForFunction(NYQFunction& function, const NYQData& binary) const {
    auto library =
        holdingDevice(ZQVQ7TFamilyDynamicLibrary::initWithBinaryData(binary, function.name(), device.object));
    if (!library) {
        return false;
    }
    function.setVendorPrivate(std::move(library));
    function.setPrecompiledOutput(makeData({}));
    device.telemetry.mark(Usage::DynamicLibraryCompile);
    return true;
}

// Gets the intersection program that belongs to the function, looks up the entry for the key, and
// compiles only if the lookup asks for it. In either case the outcome is taken from the entry, so
// a request that finds an existing entry reports through the same path as the one that compiles.
void UserShaderFactory::createBinaryLinkedIntersectionProgramVariants(const Ref<NYQFunction>& function,
                                                                      NYQFunctionDescriptor descriptor,
                                                                      const PipelineRequest& request,
                                                                      ErrorHandler done) const {
    const bool independent = (descriptor.options & NYQFunctionDescriptor::kPipelineIndependent) != 0;
    const auto holder = programOf<ZQVQ7TFamilyIntersectionProgram>(*function, [&](auto& created) {
        if (independent) {
            created._impl.makeGlobal();
        }
    });
    function->setPrecompiledOutput(makeData({}));

    const NYQPipelineOptions options = descriptor.pipelineOptions;
    // Any pipeline may link the function, so it must suit those that support indirect command buffers.
    const UserIntersectionProgramKey key(true, false, {}, options, {});
    const auto lookup = findVariantSetEntry(holder->_impl, key, options, static_cast<bool>(request.destinationArchive));
    if (lookup.mustCompile) {
        traceCompileStart(CompileTraceCode::Intersection, function.get(), request.asynchronous);
        // `descriptor` is a copy, so this doesn't reach the caller's descriptor.
        descriptor.options |= NYQFunctionDescriptor::kCompileToBinary;
        compiler.compileProgram<ZQKReplyArray>(
            key, functionRequest(function, descriptor, request), request.task,
            [this, function, holder, entry = lookup.entry](const ZQKReplyArray& replies, const Metadata& metadata) {
                traceCompileEnd(CompileTraceCode::Intersection, function.get());
                entry->signalPending(device, *function, replies, metadata);
            });
    }
    // Must follow the compile request, since a synchronous caller waits here for the result. An
    // asynchronous one leaves its handler with the entry, and the captured `holder` keeps the
    // program alive until then.
    lookup.entry->waitOrNotify(
        request.asynchronous,
        [function, holder, done = std::move(done)](const auto*, NYQCompilerError error, const std::string& message) {
            done(error == NYQCompilerError::NoError ? nullptr : errorForCompilerError(error, message));
        });
}

// Sends the function down the path for its kind. `archiveOnly` matters only for visible functions,
// where it becomes the opposite of `keepLibrary`; intersection functions go by the request's
// destination archive.
void UserShaderFactory::compileBinaryFunction(const Ref<NYQFunction>& function, const NYQFunctionDescriptor& descriptor,
                                              const PipelineRequest& request, bool archiveOnly,
                                              ErrorHandler done) const {
    // Checked before anything is compiled or attached to the function. The refusal reaches `done`
    // within this call, even for an asynchronous request.
    if (function->device() != &device.object) {
        done(errorForRefusal("The function belongs to another device"));
    } else if (isIntersectionFunction(function)) {
        createBinaryLinkedIntersectionProgramVariants(function, descriptor, request, std::move(done));
    } else {
        compileVisibleFunction(function, descriptor, request, !archiveOnly, std::move(done));
    }
}

// Takes the intersection functions that were compiled along with a pipeline out of the reply,
// where each has a member under its own name. The sets follow the order of the public functions
// and then the private ones, with other functions skipped. Public functions A (visible) and B
// (intersection) and a private intersection function C give the sets of B and C, at positions 0
// and 1. The first failure ends the walk and drops the sets found so far.
std::variant<IntersectionVariantSets, CompileFailure> UserShaderFactory::createVirLinkedIntersectionVariantSets(
    const ZQKReplyArray& replies, const StageRequest& stage, NYQPipelineOptions options,
    const Metadata& metadata) const {
    CompileFailure internalFailure{NYQCompilerError::CompilationError, kInternalLinkedCompilationError};
    const UserIntersectionProgramKey key(stage.descriptor.supportIndirectCommandBuffers,
                                         stage.stage.supportAddingBinaryFunctions, stage.libraries, options,
                                         stage.descriptor.gpuCompilerSPIOptions);
    IntersectionVariantSets sets;
    const NYQLinkedFunctions& linked = stage.stage.linkedFunctions;
    for (const auto* functions : {&linked.functions, &linked.privateFunctions}) {
        for (const Ref<NYQFunction>& function : *functions) {
            if (!isIntersectionFunction(function)) {
                continue;
            }
            ZQKReplyArray members;
            if (const auto image = replies.memberWithName(function->name()); !image || !members.deserialize(*image)) {
                // Don't store this failure with the function, as only this reply of the compiler is damaged.
                return internalFailure;
            }
            const auto holder = programOf<ZQVQ7TFamilyIntersectionProgram>(*function);
            const auto lookup = findVariantSetEntry(holder->_impl, key, options, false);
            // The compiled images are already at hand, so the entry is completed on the spot and
            // no request is sent. If the entry belongs to another request, the wait below is for
            // that one.
            if (lookup.mustCompile) {
                lookup.entry->signalPending(device, *function, members, metadata);
            }
            CompileFailure failure;
            // Passing false makes this wait, so the callback has run by the time the call returns.
            // The captured references and the use of `sets.back()` below depend on that.
            lookup.entry->waitOrNotify(false, [&](const IntersectionProgramVariantSet* set, NYQCompilerError error,
                                                  const std::string& message) {
                sets.push_back(set);
                failure = {error, message};
            });
            // A missing set is a failure even if the entry reports NoError; the internal failure
            // then stands in, so that the caller doesn't receive a failure without an error.
            if (!sets.back()) {
                return failure.error != NYQCompilerError::NoError ? failure : internalFailure;
            }
        }
    }
    return sets;
}

}  // namespace ZQV
