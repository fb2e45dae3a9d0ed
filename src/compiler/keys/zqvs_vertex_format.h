// The identifier by which binary archives find a compiled function. It includes the pipeline's vertex format.
#pragma once

#include <nyxel/data.h>

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "compiler/keys/zqvs_program_key.h"

namespace ZQV {

/// The packed attributes and layouts of a pipeline's active vertex buffers, if any. `script` describes the pipeline.
std::optional<std::vector<uint8_t>> GetSerializedVertexFormat(std::span<const uint8_t> script,
                                                              std::string* errorText = nullptr);

/// The digest of the key and of the vertex format in `script`, which describes the pipeline and may be null.
NYQHash functionIdentifier(const ProgramKey& key, const NYQData& script);

}  // namespace ZQV
