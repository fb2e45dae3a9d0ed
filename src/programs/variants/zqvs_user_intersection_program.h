// The driver's part of an application's intersection function: the result of its compilation for each key, which
// pipelines share.
#pragma once

#include "compiler/keys/zqvs_user_keys.h"
#include "compiler/zqva_compiler.h"
#include "platform/system/work_queue.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"

namespace ZQV {

class UserIntersectionProgram {
public:
    /// One compilation. The UserIntersectionProgram must outlive its pending calls.
    class VariantSetEntry : public std::enable_shared_from_this<VariantSetEntry> {
    public:
        /// The set is null after a failure, or if the compiler returned nothing.
        using Completion = std::function<void(const IntersectionProgramVariantSet* set, NYQCompilerError error,
                                              const std::string& message)>;

        VariantSetEntry(UserIntersectionProgram& program, const UserIntersectionProgramKey& key)
            : program_(program), key_(key) {}

        /// Stores the compilation's result. The first set of a key is kept, since compiled programs refer to it.
        void signalPending(Device& device, const NYQFunction& function, const ZQKReplyArray& replies,
                           const CompileFunctionReplyMetadata& metadata);
        /// Calls `completion` when the compilation has ended: on the global queue, or else before this returns.
        void waitOrNotify(bool asynchronous, Completion completion);

    private:
        friend class UserIntersectionProgram;

        UserIntersectionProgram& program_;
        const UserIntersectionProgramKey key_;
        const Ref<sys::WorkGroup> group_ = makeRef<sys::WorkGroup>();

        // The compilation's result. Written once, under the program's lock, and read once `group_` is empty.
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

    /// The entry of a key. After a failure, the next request compiles again. The failure of a forced compilation
    /// concerns only its caller.
    Lookup findOrCreateEntry(const UserIntersectionProgramKey& key, bool forceRecompilation = false);

    /// The set of the first key that has been compiled successfully. Null if there is none.
    std::shared_ptr<const IntersectionProgramVariantSet> firstVariantSet();
    /// Makes a new pipeline set from firstVariantSet(), with the application's relocations in its data. Null if there
    /// is no such set, or no memory for its record.
    std::shared_ptr<IntersectionPipelineSet> getOrCreatePipelineSet(Device& device, uint32_t maxCallStackDepth,
                                                                    uint32_t emulationSlot,
                                                                    const std::vector<NYQRelocation>& relocations = {});
    /// Makes all later sets that are called through function handles share one slot in the device's table.
    void makeGlobal();

private:
    sys::UnfairLock m_lock;
    std::map<UserIntersectionProgramKey, std::shared_ptr<VariantSetEntry>> m_variantSetEntries;
    bool m_isGlobal = false;
    /// Owns the slot that all sets share after makeGlobal().
    std::shared_ptr<IntersectionPipelineSet> m_globalPipelineSet;
};

/// What an intersection function's vendor-private slot holds.
struct ZQVQ7TFamilyIntersectionProgram final : NYQObject {
    UserIntersectionProgram _impl;
};

inline bool isIntersectionFunction(const Ref<NYQFunction>& function) {
    return function->functionType() == NYQFunctionType::Intersection;
}

}  // namespace ZQV
