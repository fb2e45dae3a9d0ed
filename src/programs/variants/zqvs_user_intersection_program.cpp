/*
 * Compiles, caches and links the variants of a user's intersection function. findOrCreateEntry()
 * returns a cached entry, or a new one that the caller must complete. signalPending() builds the
 * variants from the compiler's replies, stores the result and leaves the entry's work group, which
 * releases those who wait in waitOrNotify(). Pipeline sets are then made from a finished variant
 * set, and a global one is kept and copied for each request. m_lock guards the map of entries, the
 * stored results and the global set.
 */
#include "programs/variants/zqvs_user_intersection_program.h"

#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_driver_intersection_functions.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "hardware/zqvs_reply_metadata.h"
#include "programs/driver/zqvs_emulation_table.h"

namespace ZQV {
namespace {

constexpr char kInternalError[] = "Internal error during function compilation.";
constexpr char kStackError[] = "Intersection function exceeds available stack space";
constexpr char kAllocationError[] = "Resource allocation failure";

// Good for one build(), which moves the set out. After a null result, `failure` holds the message
// to report.
class VariantSetBuilder {
public:
    VariantSetBuilder(Device& device, const NYQFunction& function, NYQData debugData)
        : device_(device), function_(function), debugData_(std::move(debugData)) {}

    /// Returns null on failure, with the reason in `failure`.
    std::unique_ptr<IntersectionProgramVariantSet> build(const ZQKReplyArray& replies) {
        // Too many replies fail before any is deserialized, with the default internal error as the
        // reason.
        if (replies.members().size() > IntersectionProgramVariantSet::kMaxMembers) {
            return nullptr;
        }
        // The first reply decides for the whole set. If it has no intersection info, all replies
        // become emulation libraries and the set gets no variants; otherwise each must become a
        // variant.
        std::optional<bool> emulated;
        for (const std::span<const uint8_t> image : replies.members()) {
            ZQKDeserializedReply reply;
            // One bad reply abandons the whole set, so callers never see a partly filled one.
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
        constexpr uint8_t kAnyGroup = RaytracingConstantsCommon::kEmulationSetOfAll;
        const metadata::EmulationInfo* emulation = reply.linkerRoot().emulation();
        // A reply without emulation info belongs to the group of all, which is also the highest
        // value accepted. A higher one fails the build.
        set_->emulationGroup = emulation ? emulation->group() : kAnyGroup;
        return set_->emulationGroup <= kAnyGroup;
    }

    std::shared_ptr<DynamicLibrary> newIntersectionEmulationVariant(const ZQKDeserializedReply& reply) const {
        return std::make_shared<DynamicLibrary>(device_, reply, function_.name());
    }

    bool addVariant(const ZQKDeserializedReply& reply) {
        // The variant is built first, because its spill size and samplers are only known
        // afterwards. A rejected one is destroyed on return.
        auto variant = std::make_shared<IntersectionProgramVariant>(device_, reply, debugData_);
        if (exceedsStackLimit(variant->total_spill_buffer_bytes, variant->allowsLargeStack)) {
            failure = kStackError;
            return false;
        }
        if (variant->lacksSamplers()) {
            failure = kAllocationError;
            return false;
        }
        // Reached only by variants that passed both checks, so rejected ones aren't counted.
        device_.telemetry.mark(variant->telemetry_flag ? Usage::SimdgroupMatrix : Usage::Unreported);
        set_->variants.push_back(std::move(variant));
        return true;
    }

    Device& device_;
    const NYQFunction& function_;
    NYQData debugData_;
    std::unique_ptr<IntersectionProgramVariantSet> set_ = std::make_unique<IntersectionProgramVariantSet>();
};

}  // namespace

void UserIntersectionProgram::VariantSetEntry::signalPending(Device& device, const NYQFunction& function,
                                                             const ZQKReplyArray& replies,
                                                             const CompileFunctionReplyMetadata& metadata) {
    std::shared_ptr<const IntersectionProgramVariantSet> built;
    NYQCompilerError error = metadata.error;
    std::string message = metadata.message;
    // If the compiler reported an error or sent no replies, nothing is built, and its error and
    // message are passed on unchanged.
    if (error == NYQCompilerError::NoError && !replies.members().empty()) {
        VariantSetBuilder builder(device, function, metadata.debugInstrumentationData);
        // Building happens before m_lock is taken, so that lookups of other variants don't wait
        // for it.
        built = builder.build(replies);
        if (!built) {
            error = NYQCompilerError::CompilationError;
            message = builder.failure;
        }
    }
    {
        const std::lock_guard guard(program_.m_lock);
        // This adds a null entry if the key is new, and it stays null if the build failed. Readers
        // of the map must expect that.
        std::shared_ptr<VariantSetEntry>& kept = program_.m_variantSetEntries[key_];
        // Two entries can compile the same key, as a forced recompilation runs beside the kept
        // one. The first to succeed wins: if A has stored its set, B drops its own and shares A's.
        // If A is still pending or has failed, B takes its place in the map.
        if (built && kept && kept->variantSet_) {
            built = kept->variantSet_;
        } else if (built) {
            kept = shared_from_this();
        }
        // Set under the same lock as the result, so that findOrCreateEntry() can't take a finished
        // entry for a failed one.
        ended_ = true;
        variantSet_ = std::move(built);
        error_ = error;
        message_ = std::move(message);
    }
    // Keep the group alive: as soon as it is empty, a waiting thread may destroy the program, and this object with it.
    const Ref<sys::WorkGroup> group = group_;
    group->leave();
}

// The result is read without m_lock. That works because signalPending() writes it before leaving
// the group, and the completion runs only after that. In the synchronous case it runs on the
// calling thread.
void UserIntersectionProgram::VariantSetEntry::waitOrNotify(bool asynchronous, Completion completion) {
    auto complete = [self = shared_from_this(), completion = std::move(completion)]() mutable {
        // The entry's programs need the device, which `completion` may own. So destroy the entry before `completion`.
        const std::shared_ptr<VariantSetEntry> entry = std::move(self);
        completion(entry->variantSet_.get(), entry->error_, entry->message_);
    };
    if (asynchronous) {
        group_->notify(sys::WorkQueue::global(), std::move(complete));
    } else {
        group_->wait();
        complete();
    }
}

// The flag in the result tells the caller whether it has to compile. If true, signalPending() must
// follow even after an error, or those who wait for the entry will never continue.
UserIntersectionProgram::Lookup UserIntersectionProgram::findOrCreateEntry(const UserIntersectionProgramKey& key,
                                                                           bool forceRecompilation) {
    const std::lock_guard guard(m_lock);
    std::shared_ptr<VariantSetEntry>& kept = m_variantSetEntries[key];
    // An entry that ended without a set isn't reused, so the next request compiles again. A
    // pending entry hasn't failed and is shared.
    const bool hasFailed = kept && kept->ended_ && !kept->variantSet_;
    if (kept && !hasFailed && !forceRecompilation) {
        return {kept, false};
    }
    auto entry = std::make_shared<VariantSetEntry>(*this, key);
    // Entered while m_lock is held, so that a thread which finds the entry in the map really waits
    // for it.
    entry->group_->enter();
    // A forced recompilation stays out of the map for now, and other requests keep using the
    // present entry. signalPending() decides whether it is stored.
    if (!forceRecompilation) {
        kept = entry;
    }
    return {std::move(entry), true};
}

// Prefers a set compiled with support for indirect command buffers, and otherwise returns the
// first finished one found. Null and unfinished entries are skipped, so the result is null if
// nothing has compiled yet.
std::shared_ptr<const IntersectionProgramVariantSet> UserIntersectionProgram::firstVariantSet() {
    const std::lock_guard guard(m_lock);
    std::shared_ptr<const IntersectionProgramVariantSet> first;
    for (const auto& [key, entry] : m_variantSetEntries) {
        if (!entry || !entry->variantSet_) {
            continue;
        }
        if (key.state.supportIndirectCommandBuffers) {
            return entry->variantSet_;
        }
        first = first ? first : entry->variantSet_;
    }
    return first;
}

std::shared_ptr<IntersectionPipelineSet> UserIntersectionProgram::getOrCreatePipelineSet(
    Device& device, uint32_t maxCallStackDepth, uint32_t emulationSlot, const std::vector<NYQRelocation>& relocations) {
    // This takes m_lock itself, so it must be called before the lock below.
    const auto variants = firstVariantSet();
    if (!variants) {
        return nullptr;
    }
    if (!variants->emulationLibraries.empty()) {
        // Call this before taking the lock, as it compiles driver programs the first time.
        getOrCreateIFBEmulationIFTable(device);
    }
    const std::lock_guard guard(m_lock);
    std::shared_ptr<IntersectionPipelineSet> set;
    if (!m_globalPipelineSet) {
        // Sharing needs both a makeGlobal() call and variants with a function handle. Otherwise
        // each request builds its own set.
        const bool isGlobal = m_isGlobal && variants->hasFunctionHandle();
        set = std::make_shared<IntersectionPipelineSet>(*variants, device, maxCallStackDepth, emulationSlot, isGlobal);
        // Returning here leaves m_globalPipelineSet empty, so a later request tries again.
        if (set->lacksEmulationRecord()) {
            return nullptr;
        }
        set->applySPIRelocations(relocations);
        if (!isGlobal) {
            return set;
        }
        // Linking is finished before the set is stored, so later requests only ever copy a linked
        // one.
        set->finishLink();
        m_globalPipelineSet = std::move(set);
    }
    // The request that created the global set also gets a copy. Each copy has its own stack depth
    // and relocations, and the stored set stays as it is.
    set = std::make_shared<IntersectionPipelineSet>(*m_globalPipelineSet, maxCallStackDepth);
    set->applySPIRelocations(relocations);
    return set;
}

void UserIntersectionProgram::makeGlobal() {
    const std::lock_guard guard(m_lock);
    // Affects only later calls of getOrCreatePipelineSet(). Sets already handed out don't change.
    m_isGlobal = true;
}

}  // namespace ZQV
