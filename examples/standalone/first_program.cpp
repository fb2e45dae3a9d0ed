#include <nyxel/command_buffer.h>
#include <nyxel/command_queue.h>
#include <nyxel/device.h>
#include <nyxel/error.h>

#include <iostream>

using namespace nyxel;

int main() {
    Ref<NYQError> error;
    const Ref<NYQDevice> device = NYQCreateSystemDefaultDevice(&error);
    if (!device) {
        std::cerr << error->localizedDescription() << '\n';
        return 1;
    }
    const Ref<NYQCommandBuffer> commands = device->newCommandQueue()->commandBuffer();
    commands->commit();
    commands->waitUntilCompleted();
    std::cout << "Committed on " << device->name() << '\n';
}
