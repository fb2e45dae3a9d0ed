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

    /// After each dispatch. It lists the state-load programs, too.
    void appendProgramAddressTables(const ComputePipeline& pipeline);
    /// After each draw. Tools ask the pipeline for the code.
    void appendProgramAddressTables(const RenderPipeline& pipeline);
    /// For a program of the driver's that has no pipeline.
    void appendProgram(const ProgramVariant& variant, std::string_view type);
    /// Those written since the last call, or since the last dispatch.
    void appendStateLoads();
    /// The device's program that every state-load program calls.
    void appendProfileControl();
    /// Once, however often it is called.
    void appendDriverIntersectionTable();

    /// It goes on growing.
    const Ref<_NYQProgramAddressTable>& programAddressTable() const { return table_; }
    /// As it is now.
    Ref<_NYQProgramAddressTable> copyProgramAddressTable() const;

    void openScope(std::string_view scopeLabel);
    void closeScope();

    StateLoaderProgramsTracker tracker;
    /// Names the driver's own work; empty for the application's. It points to a literal.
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

/// Makes one record of all that runs while it lives. Inner scopes fold into the outermost.
class UserCommandScope {
public:
    /// `capture` is null, and the scope idle, unless the encoder captures.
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
