// The debug-marker methods of NYQBuffer. Only the buffers that a driver hands to applications override them.
#include <nyxel/buffer.h>

#include "platform/system/log.h"

namespace nyxel {

void NYQBuffer::addDebugMarker(std::string_view, NYQRange) {
    sys::reportUnrecognizedSelector("NYQBuffer", __func__);
}

void NYQBuffer::removeAllDebugMarkers() {
    sys::reportUnrecognizedSelector("NYQBuffer", __func__);
}

}  // namespace nyxel
