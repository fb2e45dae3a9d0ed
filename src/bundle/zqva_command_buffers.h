// The command buffers and queues that applications receive: those of the submission layer, completed by the
// factories that name each class of encoder.
#pragma once

#include "submission/zqva_command_buffer.h"
#include "submission/zqva_command_buffer_next.h"
#include "submission/zqva_command_queue_next.h"

namespace ZQV {

class ZQVQ7TCommandBuffer final : public ZQVQ7TFamilyCommandBuffer {};

class ZQVQ7TCommandBuffer_nyqnext final : public ZQVQ7TFamilyCommandBuffer_nyqnext {};

class ZQVQ7TCommandQueue final : public ZQVQ7TFamilyCommandQueue {
protected:
    Ref<ZQVQ7TFamilyCommandBuffer> allocCommandBuffer() const override { return makeRef<ZQVQ7TCommandBuffer>(); }
};

class ZQVQ7TCommandQueue_nyqnext final : public ZQVQ7TFamilyCommandQueue_nyqnext {
public:
    void updateTextureMappings(NYQTexture* texture, NYQHeap* heap,
                               std::span<const NYQ4UpdateSparseTextureMappingOperation> operations) override;
    void copyTextureMappingsFromTexture(NYQTexture* source, NYQTexture* destination,
                                        std::span<const NYQ4CopySparseTextureMappingOperation> operations) override;

private:
    // Under the mapping lock.

    /// Null when no command buffer can be made.
    ZQVQ7TCommandBuffer_nyqnext* beginMapping();
    /// Writes nothing without runs.
    void writeMappingCommand(KernelCommandType type, const NYQResource* source, const NYQResource& destination,
                             std::span<const SparseMappingCommand::Entry> runs);
};

}  // namespace ZQV
