// Which arguments a program uses, and how.
#pragma once

#include "hardware/shader/zqvs_argument_mask.h"

namespace ZQV {

struct ProgramBindingRemap;
struct ProgramRow;
class ZQKDeserializedReply;

ArgumentGroups argumentGroupsOf(const ProgramRow& row, const ZQKDeserializedReply& reply,
                                const ProgramBindingRemap& remap);

}  // namespace ZQV
