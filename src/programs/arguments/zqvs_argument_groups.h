// Which of its stage's arguments a program uses, and whether it reads them in memory or loads them into registers.
#pragma once

#include "hardware/shader/zqvs_argument_mask.h"

namespace ZQV {

struct ProgramBindingRemap;
struct ProgramRow;
class ZQKDeserializedReply;

ArgumentGroups argumentGroupsOf(const ProgramRow& row, const ZQKDeserializedReply& reply,
                                const ProgramBindingRemap& remap);

}  // namespace ZQV
