// Writes references to symbols into a placed image.
#pragma once

#include "compiler/linker/zqvs_link_info.h"

namespace ZQV::DynamicLoader {

/// What the linker writes where an image refers to a symbol with this value and address.
uint64_t referenceTo(const RelocationRule& rule, uint64_t value, GpuAddress address);

enum class Patch { Test, Write };

/// Returns true if the reference at `offset` in the image differs from `value`. With `Patch::Write`, also writes
/// `value` there. Always returns false for GOT slots, which are not in the image.
bool patchImage(const ImageSections& sections, RelocationRule::Place place, uint32_t offset, uint64_t value,
                Patch patch);

}  // namespace ZQV::DynamicLoader
