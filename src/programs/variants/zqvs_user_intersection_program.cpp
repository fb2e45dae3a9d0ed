#include "programs/variants/zqvs_user_intersection_program.h"

#include "device/zqvs_device.h"
#include "hardware/zqvs_reply_metadata.h"
#include "programs/zqvs_stack_limit.h"

namespace ZQV {
namespace {

constexpr char kInternalError[] = "Internal error during function compilation.";
constexpr char kStackError[] = "Intersection function exceeds available stack space";

class VariantSetBuilder {
public:
    VariantSetBuilder(const UserIntersectionProgram::Request& request,
                      std::span<const IndirectArgumentLayout* const> layouts, NYQData debugData)
        : request_(request), layouts_(layouts), debugData_(std::move(debugData)) {}

    /// Null, with `failure` set, when any member cannot be built.
    std::unique_ptr<IntersectionProgramVariantSet> build(const ZQKReplyArray& replies) {
        if (replies.members().size() > IntersectionProgramVariantSet::kMaxMembers) {
            return nullptr;
        }
        std::optional<bool> emulated;
        for (const std::span<const uint8_t> image : replies.members()) {
            ZQKDeserializedReply reply;
            if (!reply.deserialize(image)) {
                return nullptr;
            }
            if (!emulated) {
                emulated = reply.linkerRoot().intersection() == nullptr;
                if (*emulated && !chooseEmulationGroup(reply)) {
                    return nullptr;
                }
            }
            if (*emulated) {
                set_->emulationLibraries.push_back(newIntersectionEmulationVariant(reply));
            } else if (!addVariant(reply)) {
                return nullptr;
            }
        }
        return std::move(set_);
    }

    const char* failure = kInternalError;

private:
    bool chooseEmulationGroup(const ZQKDeserializedReply& reply) {
        constexpr uint8_t kAnyGroup = IntersectionEmulationPrograms::kAllVariants;
        const metadata::EmulationInfo* emulation = reply.linkerRoot().emulation();
        set_->emulationGroup = emulation ? emulation->group() : kAnyGroup;
        return set_->emulationGroup <= kAnyGroup && IntersectionEmulationPrograms::of(request_.device);
    }

    std::shared_ptr<DynamicLibrary> newIntersectionEmulationVariant(const ZQKDeserializedReply& reply) const {
        return std::make_shared<DynamicLibrary>(request_.device, reply, request_.function.name());
    }

    bool addVariant(const ZQKDeserializedReply& reply) {
        const ProgramBindingRemap remap(reply, ProgramType::Intersection,
                                        {.layouts = layouts_, .style = RemapStyle::Intersection});
        auto variant = std::make_shared<IntersectionProgramVariant>(request_.device, reply, remap,
                                                                    request_.supportIndirectCommandBuffers, debugData_);
        if (exceedsStackLimit(variant->total_spill_buffer_bytes, variant->allowsLargeStack)) {
            failure = kStackError;
            return false;
        }
        request_.device.telemetry.mark(variant->telemetry_flag ? Usage::SimdgroupMatrix : Usage::Unreported);
        set_->variants.push_back(std::move(variant));
        return true;
    }

    const UserIntersectionProgram::Request& request_;
    std::span<const IndirectArgumentLayout* const> layouts_;
    NYQData debugData_;
    std::unique_ptr<IntersectionProgramVariantSet> set_ = std::make_unique<IntersectionProgramVariantSet>();
};

}  // namespace

void UserIntersectionProgram::VariantSetEntry::signalPending(const Request& request, const ZQKReplyArray* replies,
                                                             const CompileFunctionReplyMetadata& metadata) {
    program_.recordReflection(request, metadata.reflectionData);
    if (!signalled_.exchange(true)) {
        error_ = metadata.error;
        message_ = metadata.message;
        if (error_ == NYQCompilerError::NoError && replies && !replies->members().empty()) {
            VariantSetBuilder builder(request, program_.argumentLayouts(), metadata.debugInstrumentationData);
            std::unique_ptr<IntersectionProgramVariantSet> set = builder.build(*replies);
            if (!set) {
                error_ = NYQCompilerError::CompilationError;
                message_ = builder.failure;
            }
            const std::lock_guard guard(program_.m_lock);
            variantSet_ = std::move(set);
        }
    }
    // A waiter may destroy the program as soon as the group is empty.
    const Ref<sys::WorkGroup> group = group_;
    group->leave();
}

void UserIntersectionProgram::VariantSetEntry::waitOrNotify(bool asynchronous, Completion completion) {
    auto complete = [this, completion = std::move(completion)] { completion(variantSet_.get(), error_, message_); };
    if (asynchronous) {
        group_->notify(sys::WorkQueue::global(), std::move(complete));
    } else {
        group_->wait();
        complete();
    }
}

UserIntersectionProgram::Lookup UserIntersectionProgram::findOrCreateEntry(const UserIntersectionProgramKey& key,
                                                                           bool forceRecompilation) {
    const std::lock_guard guard(m_lock);
    const auto [place, created] = m_variantSetEntries.try_emplace(key, *this);
    const bool mustCompile = created || forceRecompilation;
    if (mustCompile) {
        place->second.group_->enter();
    }
    return {place->second, mustCompile};
}

std::shared_ptr<IntersectionPipelineSet> UserIntersectionProgram::getOrCreatePipelineSet(
    Device& device, uint32_t maxCallStackDepth, uint32_t emulationSlot, const std::vector<NYQRelocation>& relocations) {
    const std::lock_guard guard(m_lock);
    std::shared_ptr<IntersectionPipelineSet> set;
    if (!m_globalPipelineSet) {
        if (m_variantSetEntries.empty() || !m_variantSetEntries.begin()->second.variantSet_) {
            return nullptr;
        }
        set = std::make_shared<IntersectionPipelineSet>(*m_variantSetEntries.begin()->second.variantSet_, device,
                                                        maxCallStackDepth, emulationSlot, m_isGlobal);
        set->applySPIRelocations(relocations);
        if (!m_isGlobal) {
            return set;
        }
        set->finishLink();
        m_globalPipelineSet = std::move(set);
    }
    set = std::make_shared<IntersectionPipelineSet>(*m_globalPipelineSet, maxCallStackDepth);
    set->applySPIRelocations(relocations);
    return set;
}

void UserIntersectionProgram::makeGlobal() {
    const std::lock_guard guard(m_lock);
    m_isGlobal = true;
}

void UserIntersectionProgram::recordReflection(const Request& request, const NYQData& data) {
    reflections.signalPending(request.reflectionOptions, data, request.reflectionKey);
    if (!data || (request.reflectionOptions & NYQPipelineOption::kReflectionMask) == 0) {
        return;
    }
    const std::lock_guard guard(m_lock);
    if (!m_argumentLayouts) {
        m_argumentLayouts.emplace(data);
    }
}

std::span<const IndirectArgumentLayout* const> UserIntersectionProgram::argumentLayouts() {
    const std::lock_guard guard(m_lock);
    return m_argumentLayouts ? m_argumentLayouts->byBindPoint() : std::span<const IndirectArgumentLayout* const>();
}

}  // namespace ZQV
