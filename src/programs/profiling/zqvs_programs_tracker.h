// Remembers the state-load programs that an encoder has written, for tools that match sampled addresses to code.
#pragma once

#include "programs/state_load/zqvs_state_load_encoder.h"

#include <nyxel/pipeline_binaries.h>

namespace ZQV {

class Device;

class StateLoaderProgramsTracker {
public:
    // The types that no variant has.
    static constexpr ProgramVariantType kTile{3};
    static constexpr ProgramVariantType kSoftwareObject{5};
    static constexpr ProgramVariantType kSoftwareMesh{7};
    static constexpr ProgramVariantType kSoftwareEndOfTile{11};

    struct Entry {
        ProgramVariantType type;
        GpuAddress address;
        std::span<const uint8_t> bytes;  ///< They must stay until they are listed.
        uint32_t debugIdentifier;
    };

    explicit StateLoaderProgramsTracker(Device& device) : device_(device) { entries_.reserve(8); }

    [[gnu::noinline]] void record(const Entry& entry) { entries_.push_back(entry); }
    std::span<const Entry> entries() const { return entries_; }

    /// Lists each recorded program, under `name` or else that of its type, and forgets it.
    void appendProgramAddressTables(NYQMappedBinaries& tables, NYQPipelineBinaries& binaries,
                                    std::string_view name = {});

private:
    Device& device_;
    std::vector<Entry> entries_;
};

}  // namespace ZQV
