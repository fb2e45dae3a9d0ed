// Writes references to symbols into a placed image.
#pragma once

#include "compiler/linker/zqvs_link_info.h"

namespace ZQV::DynamicLoader {

/// The value that the rule gives a reference to a symbol.
uint64_t referenceTo(const RelocationRule& rule, uint64_t value, GpuAddress address);

enum class Patch { Test, Write };

/// Returns whether the image has another value there, which `Patch::Write` replaces. Ignores GOT slots, as they are not
/// part of the image.
bool patchImage(const ImageSections& sections, RelocationRule::Place place, uint32_t offset, uint64_t value,
                Patch patch);

}  // namespace ZQV::DynamicLoader
