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

class ZQVQ7TCommandQueue_nyqnext final : public ZQVQ7TFamilyCommandQueue_nyqnext {};

}  // namespace ZQV
