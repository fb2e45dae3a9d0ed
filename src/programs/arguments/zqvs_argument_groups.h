// Which of a stage's arguments its program uses, and whether these are read in memory or loaded into registers.
#pragma once

#include "hardware/shader/zqvs_argument_mask.h"

namespace ZQV {

struct ProgramBindingRemap;
struct ProgramRow;
class ZQKDeserializedReply;

ArgumentGroups argumentGroupsOf(const ProgramRow& row, const ZQKDeserializedReply& reply,
                                const ProgramBindingRemap& remap);

}  // namespace ZQV
