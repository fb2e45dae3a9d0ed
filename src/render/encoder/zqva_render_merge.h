// Joins the parts of render passes that run through several command buffers, when these are committed together.
#pragma once

#include "submission/zqva_newer_command_buffer.h"
#include "submission/zqva_newer_command_queue.h"

namespace ZQV {

/// Joins the parts of render passes in `commandBuffers`, and commits the command buffers that still have work. A pass
/// that continues in a later commit becomes several hardware passes.
void mergeRenderEncoders(std::span<NYQ4CommandBuffer* const> commandBuffers, TravikCommitFeedback* feedback,
                         ZQVQ7TFamilyCommandQueue_nyqnext& queue);

}  // namespace ZQV
