#include <nyxel/indirect_command.h>

#include "platform/system/log.h"

namespace nyxel {

void NYQIndirectFixedFunctionCommand::raiseAPINotSupported() {
    sys::reportFailure("APINotSupported: API is not supported");
}

}  // namespace nyxel
