// The default debug-marker methods of NYQBuffer, which only report an error. The buffers that applications get from a
// driver override them.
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
