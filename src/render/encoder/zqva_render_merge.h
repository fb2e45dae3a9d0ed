// In the newer interface one pass may run through several command buffers. Each keeps its part open until they are
// committed together, and the parts then become as few hardware passes as they can.
#pragma once

#include "submission/zqva_command_buffer_next.h"
#include "submission/zqva_command_queue_next.h"

namespace ZQV {

/// Commits those command buffers that no other has absorbed. False, with nothing submitted, when a pass is still open
/// at the last of several. One that comes alone is always submitted: its part becomes a hardware pass of its own.
bool mergeRenderEncoders(std::span<NYQ4CommandBuffer* const> commandBuffers, TravikCommitFeedback* feedback,
                         ZQVQ7TFamilyCommandQueue_nyqnext& queue);

/// Only a command buffer's last command can stay open. Before another, its part of a pass becomes a hardware pass of
/// its own.
void endMergeableRender(ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer);

}  // namespace ZQV
