// Writes references to symbols into a placed image.
#pragma once

#include "compiler/linker/zqvs_link_info.h"

namespace ZQV::DynamicLoader {

/// The value to write for a reference to a symbol that has this value and address.
uint64_t referenceTo(const RelocationRule& rule, uint64_t value, GpuAddress address);

enum class Patch { Test, Write };

/// Returns whether the image's value at this place differs from `value`. If so, `Patch::Write` replaces it. Ignores GOT
/// slots, as they are not part of the image.
bool patchImage(const ImageSections& sections, RelocationRule::Place place, uint32_t offset, uint64_t value,
                Patch patch);

}  // namespace ZQV::DynamicLoader
