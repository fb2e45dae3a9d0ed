// What the driver keeps of an application's intersection function: the result of its compilation for each key, which
// every pipeline that asks for that key shares, and its reflection.
#pragma once

#include "compiler/zqva_compiler.h"
#include "platform/system/work_queue.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"
#include "programs/zqvs_argument_buffer_layouts.h"
#include "programs/zqvs_reflection_cache.h"

namespace ZQV {

class UserIntersectionProgram {
public:
    /// What a compilation was asked for.
    struct Request {
        Device& device;
        const NYQFunction& function;
        NYQPipelineOptions reflectionOptions = 0;
        ReflectionKey reflectionKey{};
        bool supportIndirectCommandBuffers = false;
    };

    /// Lives as long as its program, which must outlive every pending signal and notification.
    class VariantSetEntry {
    public:
        /// The set is null after a failure, and when the compiler gave nothing.
        using Completion = std::function<void(const IntersectionProgramVariantSet* set, NYQCompilerError error,
                                              const std::string& message)>;

        explicit VariantSetEntry(UserIntersectionProgram& program) : program_(program) {}

        /// Ends one compilation. Only the first decides the result. `replies` may be null.
        void signalPending(const Request& request, const ZQKReplyArray* replies,
                           const CompileFunctionReplyMetadata& metadata);
        /// Calls `completion` when no compilation is left: on the global queue, or before it returns.
        void waitOrNotify(bool asynchronous, Completion completion);

    private:
        friend class UserIntersectionProgram;

        UserIntersectionProgram& program_;
        const Ref<sys::WorkGroup> group_ = makeRef<sys::WorkGroup>();
        std::atomic<bool> signalled_ = false;
        std::unique_ptr<IntersectionProgramVariantSet> variantSet_;  ///< Set under the program's lock.
        NYQCompilerError error_ = NYQCompilerError::NoError;
        std::string message_;
    };

    struct Lookup {
        VariantSetEntry& entry;
        /// The caller owes the entry one `signalPending`.
        bool mustCompile;
    };

    Lookup findOrCreateEntry(const UserIntersectionProgramKey& key, bool forceRecompilation = false);

    /// A set of the caller's own, with the application's values in its data. Null until the first key's compilation has
    /// succeeded.
    std::shared_ptr<IntersectionPipelineSet> getOrCreatePipelineSet(Device& device, uint32_t maxCallStackDepth,
                                                                    uint32_t emulationSlot,
                                                                    const std::vector<NYQRelocation>& relocations = {});
    /// From now on, all sets have the first one's slot in the device's table.
    void makeGlobal();

    ReflectionCache reflections;

private:
    void recordReflection(const Request& request, const NYQData& data);
    /// Not changed after it has been set.
    std::span<const IndirectArgumentLayout* const> argumentLayouts();

    sys::UnfairLock m_lock;
    std::map<UserIntersectionProgramKey, VariantSetEntry> m_variantSetEntries;
    std::optional<ArgumentBufferLayouts> m_argumentLayouts;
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
