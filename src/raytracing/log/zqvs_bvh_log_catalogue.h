// The meaning of each log ID: a label, and how to print the values logged under it.
#pragma once

#include "support/zqvs_base.h"

#include <string>

namespace ZQV {

struct DebugLogEntryMetadata {
    uint32_t logID;
    const char* label;
    std::string (*formatter)(uint64_t value);
};

/// Null for an unknown ID.
const DebugLogEntryMetadata* findDebugLogEntryMetadata(uint32_t logID);

/// Removes the sign of a NaN, so that every NaN prints as "nan".
double printableFloat(float value);

}  // namespace ZQV
