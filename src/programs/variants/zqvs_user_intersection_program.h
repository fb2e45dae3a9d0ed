// An application's intersection function, with a set of compiled variants for each UserIntersectionProgramKey.
// Pipelines share these sets.
#pragma once

#include "compiler/keys/zqvs_user_keys.h"
#include "compiler/zqva_compiler.h"
#include "platform/system/work_queue.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"

namespace ZQV {

class UserIntersectionProgram {
public:
    /// The compilation for one key. The UserIntersectionProgram must exist until signalPending() has stored the result.
    class VariantSetEntry : public std::enable_shared_from_this<VariantSetEntry> {
    public:
        /// The set is null after a failure, or if the compiler returned nothing.
        using Completion = std::function<void(const IntersectionProgramVariantSet* set, NYQCompilerError error,
                                              const std::string& message)>;

        VariantSetEntry(UserIntersectionProgram& program, const UserIntersectionProgramKey& key)
            : program_(program), key_(key) {}

        /// Stores the compiled variants, or keeps those of an earlier compilation for the key, which may be in use.
        void signalPending(Device& device, const NYQFunction& function, const ZQKReplyArray& replies,
                           const CompileFunctionReplyMetadata& metadata);
        /// Calls `completion` after the compilation: on a work queue if `asynchronous`, or else before this returns.
        void waitOrNotify(bool asynchronous, Completion completion);

    private:
        friend class UserIntersectionProgram;

        UserIntersectionProgram& program_;
        const UserIntersectionProgramKey key_;
        const Ref<sys::WorkGroup> group_ = makeRef<sys::WorkGroup>();

        // The compilation's result. Read it under `program_.m_lock`, or after waiting for `group_`.
        bool ended_ = false;
        std::shared_ptr<const IntersectionProgramVariantSet> variantSet_;
        NYQCompilerError error_ = NYQCompilerError::NoError;
        std::string message_;
    };

    struct Lookup {
        std::shared_ptr<VariantSetEntry> entry;
        /// If set, the caller must compile the function and call `entry->signalPending()`.
        bool mustCompile;
    };

    /// Returns a new entry if the key has none, if its compilation has failed, or if `forceRecompilation` is set.
    Lookup findOrCreateEntry(const UserIntersectionProgramKey& key, bool forceRecompilation = false);

    /// Returns a set of the function's compiled variants. Null if there is none. Prefers one for pipelines that support
    /// indirect command buffers, since it suits all others, too.
    std::shared_ptr<const IntersectionProgramVariantSet> firstVariantSet();
    /// Returns a new pipeline set on every call. Null if nothing has been compiled, or if memory runs out.
    std::shared_ptr<IntersectionPipelineSet> getOrCreatePipelineSet(Device& device, uint32_t maxCallStackDepth,
                                                                    uint32_t emulationSlot,
                                                                    const std::vector<NYQRelocation>& relocations = {});
    /// Lets later pipeline sets share one function handle, if the function can be called through a handle.
    void makeGlobal();

private:
    sys::UnfairLock m_lock;
    std::map<UserIntersectionProgramKey, std::shared_ptr<VariantSetEntry>> m_variantSetEntries;
    bool m_isGlobal = false;
    /// Owns the slot of `Device::intersectionPipelineSetTable` that later pipeline sets share after makeGlobal().
    std::shared_ptr<IntersectionPipelineSet> m_globalPipelineSet;
};

/// What NYQFunction::vendorPrivate() returns for an intersection function.
struct ZQVQ7TFamilyIntersectionProgram final : NYQObject {
    UserIntersectionProgram _impl;
};

inline bool isIntersectionFunction(const Ref<NYQFunction>& function) {
    return function->functionType() == NYQFunctionType::Intersection;
}

}  // namespace ZQV
