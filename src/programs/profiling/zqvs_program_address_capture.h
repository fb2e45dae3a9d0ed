// Collects, for a profiling tool, the programs of everything that an encoder runs, grouped by the call that ran it.
#pragma once

#include "programs/profiling/zqvs_programs_tracker.h"

#include <nyxel/program_address_table.h>

#include <unordered_set>

namespace ZQV {

class ComputePipeline;
class ProgramVariant;
class RenderPipeline;

class ProgramAddressCapture {
public:
    explicit ProgramAddressCapture(Device& device) : tracker(device), device_(device) {}

    /// Call it after each dispatch. It also adds the state-load programs.
    void appendProgramAddressTables(const ComputePipeline& pipeline);
    /// Call it after each draw.
    void appendProgramAddressTables(const RenderPipeline& pipeline);
    /// Adds a program of the driver's own that has no pipeline.
    void appendProgram(const ProgramVariant& variant, std::string_view type);
    /// Adds the state-load programs that have been written since the last call.
    void appendStateLoads();
    /// Adds the device's profile-control program, which every state-load program calls.
    void appendProfileControl();
    /// Adds the driver's intersection functions. Later calls do nothing.
    void appendDriverIntersectionTable();

    /// The table to which every captured program is added, also after this call.
    const Ref<_NYQProgramAddressTable>& programAddressTable() const { return table_; }
    Ref<_NYQProgramAddressTable> copyProgramAddressTable() const;

    void openScope(std::string_view scopeLabel);
    void closeScope();

    StateLoaderProgramsTracker tracker;
    /// The name of the driver's own command that is being encoded, as a string literal. Empty for the application's.
    std::string_view label;

private:
    void keepBinary(const std::string& kind, _NYQPipelineStateBinary binary);
    NYQMappedBinaries& openMappings() { return scopeDepth_ != 0 ? scopeMappings_ : table_->encoderMappings; }

    Device& device_;
    const Ref<_NYQProgramAddressTable> table_ = makeRef<_NYQProgramAddressTable>();
    std::unordered_set<uint64_t> listedBinaries_;
    NYQMappedBinaries scopeMappings_;
    uint64_t scopeDepth_ = 0;
    bool hasDriverIntersectionTable_ = false;
};

/// Groups the programs that are captured during its lifetime as those of one command. Nested scopes have no effect.
class UserCommandScope {
public:
    /// `capture` is null if the encoder captures no programs. The scope then does nothing.
    explicit UserCommandScope(ProgramAddressCapture* capture, std::string_view label = {}) : capture_(capture) {
        if (capture_) [[unlikely]] {
            capture_->openScope(label);
        }
    }
    UserCommandScope(const UserCommandScope&) = delete;
    ~UserCommandScope() {
        if (capture_) [[unlikely]] {
            capture_->closeScope();
        }
    }

private:
    ProgramAddressCapture* const capture_;
};

}  // namespace ZQV
