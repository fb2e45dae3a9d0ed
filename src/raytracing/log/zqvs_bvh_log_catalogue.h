// What each log ID of the builder's kernels means: a label, and how to print the 64-bit values logged under it.
#pragma once

#include "support/zqvs_base.h"

#include <string>

namespace ZQV {

struct DebugLogEntryMetadata {
    uint32_t logID;
    const char* label;
    std::string (*formatter)(uint64_t value);
};

/// Null for an ID that has no record.
const DebugLogEntryMetadata* findDebugLogEntryMetadata(uint32_t logID);

/// The value with the sign of a NaN dropped, so that every NaN prints as "nan".
double printableFloat(float value);

}  // namespace ZQV
