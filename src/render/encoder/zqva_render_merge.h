// In the newer interface one pass may run through several command buffers. Each keeps its part open until they are
// committed together, and the parts then become as few hardware passes as they can.
#pragma once

#include "submission/zqva_newer_command_buffer.h"
#include "submission/zqva_newer_command_queue.h"

namespace ZQV {

/// Commits those command buffers whose part has not joined another's. Parts whose pass does not go on in the same
/// commit become a hardware pass of their own.
void mergeRenderEncoders(std::span<NYQ4CommandBuffer* const> commandBuffers, TravikCommitFeedback* feedback,
                         ZQVQ7TFamilyCommandQueue_nyqnext& queue);

}  // namespace ZQV
