// Remembers the state-load programs that an encoder has written, for tools that match sampled addresses to code.
#pragma once

#include "programs/state_load/zqvs_state_load_encoder.h"

#include <nyxel/pipeline_binaries.h>

namespace ZQV {

class Device;

class StateLoaderProgramsTracker {
public:
    // Types of state-load programs that only tools distinguish. ProgramVariantType has no names for these numbers.
    static constexpr ProgramVariantType kTile{3};
    static constexpr ProgramVariantType kSoftwareEndOfTile{11};

    struct Entry {
        ProgramVariantType type;
        GpuAddress address;
        std::span<const uint8_t> bytes;  ///< The program's code. Must stay valid until appendProgramAddressTables().
        uint32_t debugIdentifier;
    };

    explicit StateLoaderProgramsTracker(Device& device) : device_(device) { entries_.reserve(8); }

    [[gnu::noinline]] void record(const Entry& entry) { entries_.push_back(entry); }
    std::span<const Entry> entries() const { return entries_; }

    /// Moves the recorded programs to the tables. Without a `name`, each gets the name of its type.
    void appendProgramAddressTables(NYQMappedBinaries& tables, NYQPipelineBinaries& binaries,
                                    std::string_view name = {});

private:
    Device& device_;
    std::vector<Entry> entries_;
};

}  // namespace ZQV
