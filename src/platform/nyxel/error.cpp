#include <nyxel/error.h>

#include "platform/nyxel/binary_archive.h"
#include "platform/system/log.h"

namespace nyxel {

void storeError(Ref<NYQError>* destination, Ref<NYQError> error) {
    if (destination) {
        *destination = std::move(error);
    } else if (error && error->localizedDescription() != kArchiveMissMessage) {  // Archive misses are expected.
        sys::printSparingly("Nyxel error: %s\n", error->localizedDescription().c_str());
    }
}

}  // namespace nyxel
