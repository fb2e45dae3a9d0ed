// What the driver keeps of an application's intersection function: the result of its compilation for each key, which
// every pipeline that asks for that key shares.
#pragma once

#include "compiler/keys/zqvs_user_keys.h"
#include "compiler/zqva_compiler.h"
#include "platform/system/work_queue.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"

namespace ZQV {

class UserIntersectionProgram {
public:
    /// One compilation. Its program must outlive every pending signal and notification.
    class VariantSetEntry : public std::enable_shared_from_this<VariantSetEntry> {
    public:
        /// The set is null after a failure, and when the compiler gave nothing.
        using Completion = std::function<void(const IntersectionProgramVariantSet* set, NYQCompilerError error,
                                              const std::string& message)>;

        VariantSetEntry(UserIntersectionProgram& program, const UserIntersectionProgramKey& key)
            : program_(program), key_(key) {}

        /// Ends the compilation. The program keeps the first set that a key gives, as compiled programs refer to it.
        void signalPending(Device& device, const NYQFunction& function, const ZQKReplyArray& replies,
                           const CompileFunctionReplyMetadata& metadata);
        /// Calls `completion` when the compilation has ended: on the global queue, or before it returns.
        void waitOrNotify(bool asynchronous, Completion completion);

    private:
        friend class UserIntersectionProgram;

        UserIntersectionProgram& program_;
        const UserIntersectionProgramKey key_;
        const Ref<sys::WorkGroup> group_ = makeRef<sys::WorkGroup>();

        // The outcome, written once under the program's lock, and read after the group has been left.
        bool ended_ = false;
        std::shared_ptr<const IntersectionProgramVariantSet> variantSet_;
        NYQCompilerError error_ = NYQCompilerError::NoError;
        std::string message_;
    };

    struct Lookup {
        std::shared_ptr<VariantSetEntry> entry;
        /// The caller owes the entry its `signalPending`.
        bool mustCompile;
    };

    /// A failure is handed to those who were waiting for it, and then gives way to the next request. Nobody else shares
    /// a forced compilation's failure.
    Lookup findOrCreateEntry(const UserIntersectionProgramKey& key, bool forceRecompilation = false);

    /// Of the first key, in their order, whose compilation has succeeded; null while there is none.
    std::shared_ptr<const IntersectionProgramVariantSet> firstVariantSet();
    /// Made from that one: a set of the caller's own, with the application's values in its data. Null without it, or
    /// when there is no memory for the set's record.
    std::shared_ptr<IntersectionPipelineSet> getOrCreatePipelineSet(Device& device, uint32_t maxCallStackDepth,
                                                                    uint32_t emulationSlot,
                                                                    const std::vector<NYQRelocation>& relocations = {});
    /// From now on, all sets that are called through function handles have the first one's slot in the device's table.
    void makeGlobal();

private:
    sys::UnfairLock m_lock;
    std::map<UserIntersectionProgramKey, std::shared_ptr<VariantSetEntry>> m_variantSetEntries;
    bool m_isGlobal = false;
    /// Keeps the common slot.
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
