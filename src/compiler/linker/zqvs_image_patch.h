// Writing a reference to a symbol into a placed image.
#pragma once

#include "compiler/linker/zqvs_link_info.h"

namespace ZQV::DynamicLoader {

/// What a reference under the rule holds.
uint64_t referenceTo(const RelocationRule& rule, uint64_t value, GpuAddress address);

enum class Patch { Test, Write };

/// Whether the value differs from what the image has. A slot of the offset table is no part of the image.
bool patchImage(const ImageSections& sections, RelocationRule::Place place, uint32_t offset, uint64_t value,
                Patch patch);

}  // namespace ZQV::DynamicLoader
