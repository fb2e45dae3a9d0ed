/*
 * Times two kinds of writes that prepare work for the GPU: setting a buffer in an argument buffer,
 * and encoding an indexed draw into an indirect command. All objects are created before the loops,
 * so an iteration is a single call, and nothing is committed. Each benchmark runs with 16 and with
 * 4096 entries, which shows whether the cost depends on their number.
 */
#include "bench/loaded_device.h"
#include "bench/yardstick.h"

#include <nyxel/argument_encoder.h>
#include <nyxel/buffer.h>
#include <nyxel/indirect_command.h>

namespace bench {
namespace {

using namespace nyxel;

/// Sets one of `state.range(0)` buffers in an argument buffer.
void encodeArgument(benchmark::State& state) {
    const auto fields = static_cast<uint32_t>(state.range(0));
    const auto device = loadDevice();
    const auto pointers = std::make_shared<NYQArrayType>(NYQArrayType{{NYQDataType::Pointer}, fields, 8});
    const auto encoder = device->newArgumentEncoderWithLayout(*device->newIndirectArgumentBufferLayoutWithStructType(
        {{{0, 0, {.dataType = NYQDataType::Array, .arrayType = pointers}}}}));
    // Serves both as the memory that is written and as the buffer that the arguments refer to.
    const auto buffer = device->newBufferWithLength(encoder->encodedLength());
    encoder->setArgumentBuffer(buffer.get(), 0);
    uint32_t index = 0;
    for (auto _ : state) {
        // The mask replaces a division but needs a power of two: with 16 fields, index 15 is
        // followed by 0.
        encoder->setBuffer(buffer.get(), 16, index++ & (fields - 1));
    }
    reportCostInMemcpyBytes(state);
}
BENCHMARK(encodeArgument)->Name("indirect/encode_argument")->Arg(16)->Arg(4096);

/// Encodes an indexed draw as the last of `state.range(0)` indirect commands.
void encodeDraw(benchmark::State& state) {
    const auto count = static_cast<uint32_t>(state.range(0));
    const auto device = loadDevice();
    const auto indices = device->newBufferWithLength(4096);
    const auto command =
        device
            ->newIndirectCommandBufferWithDescriptor(
                {.commandTypes = NYQIndirectCommandTypeDrawIndexed, .inheritPipelineState = true}, count)
            ->indirectRenderCommandAtIndex(count - 1);
    for (auto _ : state) {
        // Reads 36 indices of 2 bytes from offset 64, so they end at byte 136 of 4096.
        command->drawIndexedPrimitives(NYQPrimitiveType::Triangle, 36, NYQIndexType::UInt16, *indices, 64, 1, 0, 0);
    }
    reportCostInMemcpyBytes(state);
}
BENCHMARK(encodeDraw)->Name("indirect/encode_draw")->Arg(16)->Arg(4096);

}  // namespace
}  // namespace bench
