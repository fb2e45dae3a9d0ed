/*
 * Checks which memory a residency set makes resident by reading the identifiers in its group after
 * a commit. Additions and removals are gathered first, and commit() carries them over. One
 * allocation can stand for several resources, which a pipeline lists through enumResources(), or
 * for the memory of the buffer, texture or heap that it lies in. Memory with several users must
 * stay until the last of them is removed.
 */
#include "memory/zqva_residency_set.h"

#include "memory/zqva_buffer.h"
#include "platform/travik/device.h"
#include "tests/support/device_fixture.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/heap.h>
#include <nyxel/texture.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using testing::ElementsAre;

// Stands in for a pipeline with internal buffers. The type is up to the test, because the set
// decides by it whether to ask for the resources.
class FakePipeline : public NYQAllocation, public InternalResourceOwner {
public:
    FakePipeline(NYQAllocationType type, std::vector<Ref<ZQVBuffer>> resources)
        : type_(type), resources_(std::move(resources)) {}

    uint64_t allocatedSize() const override { return 0; }
    NYQAllocationType allocationType() const override { return type_; }
    void enumResources(ResourceVisitor visit) const override {
        std::ranges::for_each(resources_, [&](const auto& resource) { visit(*resource); });
    }

private:
    NYQAllocationType type_;
    std::vector<Ref<ZQVBuffer>> resources_;
};

// Members are built in the order of declaration: the device before all that is made from it, and
// the buffers before the pipelines that list them.
class ResidencySetTest : public testing::Test {
protected:
    Ref<ZQVBuffer> newBuffer() { return ZQVBuffer::newTableBuffer(device, TravikResourceArgs::linear(16, 0)); }
    std::vector<uint32_t> resident() const { return set->_groupRef.resourceIDs(); }

    TravikDevice device;
    Ref<ZQVQ7TFamilyResidencySet> set = ZQVQ7TFamilyResidencySet::create(device, {});
    Ref<ZQVBuffer> shared = newBuffer();
    Ref<ZQVBuffer> own = newBuffer();
    Ref<FakePipeline> render = makeRef<FakePipeline>(NYQAllocationType::RenderPipeline, std::vector{shared, own});
    Ref<FakePipeline> compute = makeRef<FakePipeline>(NYQAllocationType::ComputePipeline, std::vector{shared});
};

TEST_F(ResidencySetTest, SharedMemoryStaysUntilItsLastUserGoes) {
    set->addAllocation(render.get());
    set->addAllocation(compute.get());
    // The type Other does not bring internal resources with it, so this buffer must be missing
    // from the identifiers below.
    set->addAllocation(makeRef<FakePipeline>(NYQAllocationType::Other, std::vector{newBuffer()}).get());
    ASSERT_TRUE(set->commit());
    EXPECT_THAT(resident(), ElementsAre(shared->resourceID(), own->resourceID()));
    // The buffer own goes with its only user, while compute still needs shared.
    set->removeAllocation(render.get());
    ASSERT_TRUE(set->commit());
    EXPECT_THAT(resident(), ElementsAre(shared->resourceID()));
    set->removeAllocation(compute.get());
    ASSERT_TRUE(set->commit());
    EXPECT_THAT(resident(), ElementsAre());
}

TEST_F(ResidencySetTest, ACommitThatFailedCanBeRepeated) {
    // Only the first group update fails. The second commit() gets no new calls in between, so it
    // succeeds only if the set has kept its pending changes.
    const auto commitAtSecondTry = [&] {
        travikControl().fault(TravikFailure::GroupUpdate).failNth(1);
        return !set->commit() && set->commit();
    };
    set->addAllocation(render.get());
    ASSERT_TRUE(commitAtSecondTry());
    EXPECT_THAT(resident(), ElementsAre(shared->resourceID(), own->resourceID()));
    set->addAllocation(compute.get());
    // An addition and a removal wait for the same commit. Together they leave shared with one user
    // and own with none.
    set->removeAllocation(render.get());
    ASSERT_TRUE(commitAtSecondTry());
    EXPECT_THAT(resident(), ElementsAre(shared->resourceID()));
}

TEST_F(ResidencySetTest, WhoeverIsCalledAtTheEndOfABufferMayUseTheSet) {
    std::array<std::byte, 16> bytes;
    std::optional<uint64_t> left;
    auto buffer = makeRef<ZQVBuffer>();
    // The callback asks the set itself, which works only if the set lets go of buffers outside any
    // lock that allocationCount() needs.
    ASSERT_TRUE(buffer->initWithBytes(device, bytes.data(), {.length = bytes.size()},
                                      [&](void*, uint64_t) { left = set->allocationCount(); }));
    set->addAllocation(buffer.get());
    ASSERT_TRUE(set->commit());
    set->removeAllocation(buffer.get());
    // If the set still holds the buffer now, the callback runs inside the commit() that follows.
    buffer.reset();
    ASSERT_TRUE(set->commit());
    // A value at all shows that the callback ran, and 0 that the set no longer counted the buffer.
    EXPECT_EQ(left, 0u);
}

TEST(DeviceResidency, AnAllocationBringsTheMemoryOfWhateverLiesInIt) {
    const Ref<ZQVDeviceBase> device = newTestDevice();
    const NYQTextureDescriptor image{.width = 64, .height = 64};
    const auto buffer = device->newBufferWithLength(MiB);
    const auto texture = device->newTextureWithDescriptor(image);
    const auto heap = device->newHeapWithDescriptor({MiB});
    const auto placementHeap = device->newHeapWithDescriptor({MiB, NYQHeapType::Placement});
    const auto sparseHeap = device->newHeapWithDescriptor({MiB, NYQHeapType::Sparse});
    const auto structure = device->newAccelerationStructureWithSize(4096);
    // Each pair names an allocation and a resource that lies in its memory. The raw pointers stay
    // valid because the variables above own the allocations.
    const std::pair<NYQAllocation*, Ref<NYQResource>> cases[] = {
        {buffer.get(), buffer->newTextureWithDescriptor(image, 4096, 256)},
        {texture.get(), texture->newTextureViewWithPixelFormat(NYQPixelFormat::sRGBA8)},
        {heap.get(), heap->newBufferWithLength(100, 0)},
        {heap.get(), heap->newTextureWithDescriptor(image)},
        {placementHeap.get(), placementHeap->newTextureWithDescriptor(image, 16384)},
        {sparseHeap.get(), sparseHeap->backingResource()},
        {structure.get(), &structure->buffer()},
    };
    for (int number = 0; const auto& [allocation, resource] : cases) {
        SCOPED_TRACE(number++);
        // Either one, added alone to a new set, must bring the identifier of the same memory, and
        // its removal must take that away again.
        for (NYQAllocation* added : {allocation, static_cast<NYQAllocation*>(resource.get())}) {
            const auto set = staticRefCast<ZQVQ7TFamilyResidencySet>(device->newResidencySetWithDescriptor({}));
            set->addAllocation(added);
            ASSERT_TRUE(set->commit());
            EXPECT_THAT(set->_groupRef.resourceIDs(), ElementsAre(resource->res().info.resourceID));
            set->removeAllocation(added);
            ASSERT_TRUE(set->commit());
            EXPECT_THAT(set->_groupRef.resourceIDs(), ElementsAre());
        }
    }
}

TEST_F(ResidencySetTest, TakesMoreResourcesThanItsInlineRoomButNoMemorylessTexture) {
    for (int i = 0; i < 300; ++i) {
        // The test's reference ends with this statement, so the set needs one of its own until the
        // commit.
        set->addAllocation(newBuffer().get());
    }
    // The fields of a plain buffer are rewritten so that the set takes it for a memoryless
    // texture. It must add no identifier, which leaves 300 and not 301.
    own->_res.kind = TravikResourceKind::Texture;
    own->_res.options = NYQResourceStorageModeMemoryless;
    set->addAllocation(own.get());
    ASSERT_TRUE(set->commit());
    EXPECT_EQ(resident().size(), 300u);
}

}  // namespace
}  // namespace ZQV
