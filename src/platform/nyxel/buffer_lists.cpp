#include "support/zqvs_misuse.h"

#include <nyxel/argument_encoder.h>
#include <nyxel/function_table.h>

namespace nyxel {
namespace {

void setEachBuffer(auto& object, std::span<const NYQBuffer* const> buffers, std::span<const uint64_t> offsets,
                   uint32_t firstIndex) {
    if (ZQV::checkRange(0, buffers.size(), offsets.size(), "offsets", "setBuffers")) {
        for (uint32_t index = 0; index < buffers.size(); ++index) {
            object.setBuffer(buffers[index], offsets[index], firstIndex + index);
        }
    }
}

}  // namespace

void NYQArgumentEncoder::setBuffers(Objects<NYQBuffer> buffers, std::span<const uint64_t> offsets, uint32_t first) {
    setEachBuffer(*this, buffers, offsets, first);
}

void NYQFunctionTable::setBuffers(std::span<const NYQBuffer* const> buffers, std::span<const uint64_t> offsets,
                                  uint32_t firstIndex) {
    setEachBuffer(*this, buffers, offsets, firstIndex);
}

}  // namespace nyxel
