// What is bound to a stage is held until the work has run.
#include "platform/travik/control.h"
#include "programs/function_tables/zqva_intersection_function_table.h"
#include "tests/support/command_registers.h"
#include "tests/support/compute_fixture.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/sampler.h>
#include <nyxel/texture.h>

namespace ZQV {
namespace {

using BoundObjects = ComputeTest;

// Binds objects to which the test keeps only weak references, and holds back completion so that
// the work counts as unfinished. They must live until completions are released and be gone
// afterwards.
TEST_F(BoundObjects, OutliveTheApplicationsReferencesToThem) {
    const auto function = [&](const std::string& description) {
        return test::newFunction("{" + description + "}", device.get());
    };
    NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction =
        function("name: \"kernel\", buffers: [0, 1, 2, 3], textures: [{slot: 0}], samplers: [0]");
    descriptor.linkedFunctions.functions = {function("name: \"hit\", type: Intersection, buffers: [44]")};
    NYQComputePipelineState& pipeline = *keep(device->newComputePipelineStateWithDescriptor(descriptor, nullptr));

    std::vector<WeakRef<NYQObject>> lent;
    // Takes the object by value and returns it, so the test's only strong reference is a temporary
    // that ends with the binding statement. From then on the encoder and its command have to keep
    // the object alive.
    const auto lend = [&](auto object) {
        EXPECT_TRUE(object);
        lent.emplace_back(object.get());
        return object;
    };
    // Both addresses are noted while the table is at hand, since the test may hold no reference to
    // it after encoding.
    GpuAddress hitProgram = 0, tableBuffers = 0;
    const auto newTable = [&] {
        const auto table = staticRefCast<ZQVQ7TFamilyUserIntersectionFunctionTable>(
            pipeline.newIntersectionFunctionTableWithDescriptor({{.functionCount = 1}}));
        table->setFunction(pipeline.functionHandleWithName("hit").get(), 0);
        const IntersectionDispatchEntry& entry = table->slots()[0][0];
        hitProgram = entry.low & entry.kProgramDiv64.mask;
        tableBuffers = table->bufferBlock().gpuAddress();
        return table;
    };
    const auto gone = [&] {
        std::vector<bool> each;
        std::ranges::transform(lent, std::back_inserter(each), &WeakRef<NYQObject>::expired);
        return each;
    };
    // This has to come before the work is encoded and run, or it might complete and drop its
    // objects before the checks.
    travikControl().holdCompletions();
    const auto command = encode([&](NYQComputeCommandEncoder& encoder) {
        encoder.setComputePipelineState(&pipeline);
        encoder.setBuffer(lend(device->newBufferWithLength(1 << 20)).get(), 0, 0);
        encoder.setTexture(lend(device->newTextureWithDescriptor({.width = 512, .height = 512})).get(), 0);
        encoder.setSamplerState(lend(device->newSamplerStateWithDescriptor({.lodBias = 0.25f})).get(), 0);
        encoder.setVisibleFunctionTable(lend(pipeline.newVisibleFunctionTableWithDescriptor({{1}})).get(), 1);
        encoder.setAccelerationStructure(lend(device->newAccelerationStructureWithSize(1 << 20)).get(), 2);
        encoder.setIntersectionFunctionTable(lend(newTable()).get(), 3);
        ASSERT_THAT(gone(), testing::Each(false));
        encoder.dispatchThreads(kOne, kOne);
    })[0];
    EXPECT_THAT(gone(), testing::Each(false));
    EXPECT_TRUE(command.canReach(tableBuffers));
    // The linked function finds its buffers through the table, so the first pointer of its program
    // must be the table's own block.
    EXPECT_EQ(test::registersBehind({}, command, hitProgram).pointer(0), tableBuffers);
    travikControl().releaseCompletions();
    // Without the wait the last check could run before the completions have dropped their
    // references.
    sys::waitUntilIdle();
    EXPECT_THAT(gone(), testing::Each(true));
}

}  // namespace
}  // namespace ZQV
