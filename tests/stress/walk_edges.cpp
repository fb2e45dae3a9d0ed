// Objects that are made, and calls that are made on them outside a pass, with numbers at the edges.
#include "tests/stress/walk.h"

#include <gtest/gtest.h>

namespace nyxel::test {
namespace {

// Tests one kind of limit per method. A number near the limit goes into an otherwise ordinary
// request, and the expected outcome is worked out here from the same number, then compared with
// what the call does.
class EdgeCalls {
public:
    explicit EdgeCalls(Walk& walk) : device_(walk.device), dice_(walk.dice), stock_(walk.stock) {}

    void makeAny() {
        dice_.choose([&] { texture(); }, [&] { heap(); }, [&] { counters(); }, [&] { argumentBuffer(); },
                     [&] { indirectCommands(); }, [&] { tensor(); }, [&] { views(); }, [&] { functionTable(); });
    }

private:
    uint64_t edge(uint64_t limit) { return edgeOf(dice_, limit); }

    void texture() {
        using Type = NYQTextureType;
        const Type type = dice_.pick({Type::Type2D, Type::Type3D, Type::Type2DArray});
        NYQTextureDescriptor descriptor{
            .textureType = type, .pixelFormat = NYQPixelFormat::R8, .width = 4, .height = 4};
        // A side of a 2D texture may reach 16384, so 16384 must give a texture and 16385 null. For
        // the other two types the limit is 2048.
        const uint64_t limit = type == Type::Type2D ? 16384 : 2048;
        // An array is tested by its number of layers, the other types by one side. The remaining
        // dimensions stay small, so a refusal comes from this one.
        uint64_t& extent = type == Type::Type2DArray ? descriptor.arrayLength
                           : dice_.flip()            ? descriptor.width
                                                     : descriptor.height;
        extent = edge(limit);
        const bool isAllowed = extent >= 1 && extent <= limit;
        EXPECT_EQ(device_.newTextureWithDescriptor(descriptor) != nullptr, isAllowed)
            << "type " << uint32_t(type) << ", extent " << extent;
    }

    void heap() {
        const auto heap = stock_.heap(NYQHeapType::Placement);
        const uint64_t alignment = device_.heapBufferSizeAndAlignWithLength(16, 0).align;
        // The offset is rounded down to the alignment, for example 1000 to 768 with 256, so the
        // outcome depends on the range and not on a misaligned start.
        const uint64_t offset = edge(heap->size()) / alignment * alignment, length = edge(heap->size());
        EXPECT_EQ(heap->newBufferWithLength(length, 0, offset) != nullptr, isInside({offset, length}, heap->size()))
            << length << " bytes from offset " << offset << " of " << heap->size();
    }

    void counters() {
        const NYQRange range{edge(Stock::kSampleCount), edge(Stock::kSampleCount)};
        // Resolving an empty range must fail, even one that lies inside the heap.
        const bool isAllowed = range.length != 0 && isInside(range, Stock::kSampleCount);
        EXPECT_EQ(stock_.counterHeap()->resolveCounterRange(range) != nullptr, isAllowed);
        // Invalidation gets the same range, allowed or not, and no outcome is checked.
        stock_.counterHeap()->invalidateCounterRange(range);
    }

    void argumentBuffer() {
        const Arguments arguments = stock_.arguments();
        const auto encoder = made([&] { return device_.newArgumentEncoderWithLayout(*arguments.layout); });
        const auto buffer = made([&] { return device_.newBufferWithLength(Stock::kLeastBufferBytes); });
        // The edge is the last offset at which the encoded arguments still fit. A report is
        // expected when the sampler is written, not when the offset is set.
        const uint64_t offset = edge(Stock::kLeastBufferBytes - arguments.layout->encodedLength());
        encoder->setArgumentBuffer(buffer.get(), offset);
        expectReportUnless(isInside({offset, arguments.layout->encodedLength()}, buffer->length()),
                           [&] { encoder->setSamplerState(arguments.sampler.get(), Arguments::kSampler); });
    }

    void indirectCommands() {
        constexpr uint32_t kCount = 16;
        const NYQIndirectCommandBufferDescriptor descriptor{
            .commandTypes = NYQIndirectCommandTypesOfDispatches, .inheritPipelineState = true, .inheritBuffers = true};
        const auto commands = made([&] { return device_.newIndirectCommandBufferWithDescriptor(descriptor, kCount); });
        const NYQRange range{edge(kCount), edge(kCount)};
        expectReportUnless(isInside(range, kCount), [&] { commands->resetWithRange(range); });

        const auto command = commands->indirectComputeCommandAtIndex(kCount - 1);
        // Here the limit itself is refused: 2^27 - 1 threadgroups pass and 2^27 are reported.
        const uint64_t threadgroups = edge(uint64_t{1} << 27);
        expectReportUnless(threadgroups < uint64_t{1} << 27,
                           [&] { command->concurrentDispatchThreadgroups({1, threadgroups, 1}, {1, 32, 1}); });
    }

    void tensor() {
        constexpr uint64_t kExtent = 40;
        const auto tensor = stock_.newTensor({kExtent, 9, 3});
        // Only the first axis can leave the bounds, as the others take one element at 0. From
        // origin 30, 10 elements fit the extent of 40 and 11 do not.
        const NYQTensorSlice slice{{edge(kExtent), 0, 0}, {edge(kExtent), 1, 1}};
        std::array<float, kExtent> elements;
        expectReportUnless(isInside({slice.origin[0], slice.dimensions[0]}, kExtent),
                           [&] { tensor->getBytes(elements.data(), {1, kExtent, kExtent}, slice); });
    }

    void views() {
        const auto pool = stock_.viewPool();
        const uint64_t index = edge(pool->resourceViewCount());
        // Indices start at 0, so one equal to the count is already outside.
        expectReportUnless(index < pool->resourceViewCount(), [&] { pool->setTextureView(nullptr, index); });
    }

    void functionTable() {
        constexpr uint64_t kCount = 1000;
        NYQVisibleFunctionTableDescriptor descriptor;
        descriptor.functionCount = kCount;
        const Kernel kernel = stock_.kernel();
        const auto table = made([&] { return kernel.state->newVisibleFunctionTableWithDescriptor(descriptor); });
        // Start and length are drawn apart, so their sum can pass 1000 although neither does.
        const NYQRange range{edge(kCount), edge(kCount)};
        expectReportUnless(isInside(range, kCount), [&] { table->setValue(0, range); });
    }

    NYQDevice& device_;
    Dice& dice_;
    Stock& stock_;
};

}  // namespace

void callAtTheEdges(Walk& walk) {
    EdgeCalls(walk).makeAny();
}

}  // namespace nyxel::test
