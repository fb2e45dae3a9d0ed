// The structure objects, and what the CPU does with their bytes.
#include "memory/zqva_acceleration_structure.h"
#include "platform/system/recorder.h"
#include "platform/travik/control.h"
#include "raytracing/encoder/zqva_cpu_builder_encoder.h"
#include "raytracing/zqvs_bvh_serialization.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"

#include <nyxel/heap.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using Bytes = std::vector<std::byte>;

class Structures : public DeviceTest {
protected:
    Ref<NYQAccelerationStructure> sharedStructure(uint64_t size = 1000) {
        return device->newAccelerationStructureWithSize(size, {.storageMode = NYQStorageMode::Shared});
    }
    static Bytes bytesOf(const NYQAccelerationStructure& structure) {
        return {contentsOf(structure).begin(), contentsOf(structure).end()};
    }
    template <class T>
    static Bytes with(Bytes bytes, size_t offset, T value) {
        storeUnaligned(bytes.data() + offset, value);
        return bytes;
    }

    Ref<NYQAccelerationStructure> handWritten(uint64_t claimedSize = 1000) {
        const auto structure = sharedStructure();
        std::ranges::generate(contentsOf(*structure), [next = 0]() mutable { return std::byte(++next); });
        storeUnaligned(&contentsOf(*structure)[64], uint32_t{0x02001006});
        storeUnaligned(&contentsOf(*structure)[72], claimedSize);
        return structure;
    }
    Bytes stored(NYQAccelerationStructure& structure) {
        const auto buffer = device->newBufferWithLength(1024);
        cpu->serializePrimitiveAccelerationStructure(structure, *buffer, 0);
        const auto* bytes = static_cast<const std::byte*>(buffer->contents());
        return {bytes, bytes + 1024};
    }
    /// Two references, to records at 300 and 500, which name positions 1 and 0.
    Bytes storedInstances() {
        Bytes bytes = with(with(stored(*handWritten()), 152, uint64_t{800}), 144, uint64_t{832});
        bytes = with(with(bytes, 824, uint64_t{300}), 832, 1u);
        return with(with(bytes, 840, uint64_t{500}), 848, 0u);
    }

    Ref<NYQAccelerationStructureCommandEncoder> cpu = makeRef<ZQVQ7TFamilyRayTracingCPUBuilder>();
    NYQInstanceAccelerationStructureDescriptor descriptor;
};

TEST_F(Structures, OwnAnEntryOfTheirTableUnlessTheCallerChoseIt) {
    Mempool& table = core.accelerationStructureStateHeap;
    auto structure = device->newAccelerationStructureWithSize(1000);
    const uint32_t index = structure->resourceIndex();
    EXPECT_EQ(table.read<BVHStateHeapElem>(index).address, structure->accelerationStructureUniqueIdentifier());
    EXPECT_EQ(structure->gpuAddress() % 16384, 0u);
    EXPECT_EQ(structure->storageMode(), NYQStorageMode::Private);
    structure.reset();

    for (const TravikFailure failure : {TravikFailure::Resource, TravikFailure::BaseInit}) {
        const auto free = table.freeIntervals().size();
        travikControl().fault(failure).failNth(1);
        EXPECT_FALSE(device->newAccelerationStructureWithSize(1000));
        EXPECT_EQ(table.freeIntervals().size(), free);
    }
    EXPECT_EQ(device->newAccelerationStructureWithSize(1000)->resourceIndex(), index);
    EXPECT_EQ(device->newAccelerationStructureWithSize(1000, {.forceResourceIndex = true, .resourceIndex = 500})
                  ->gpuResourceID(),
              500u);
    EXPECT_NE(table.read<BVHStateHeapElem>(500).address, 0u);

    const auto buffer = device->newBufferWithLength(4096);
    const auto software = ZQVQ7TFamilyRayTracingAccelerationStructureSW::create(*buffer, 256);
    EXPECT_EQ(software->accelerationStructureUniqueIdentifier(), buffer->gpuAddress());
    EXPECT_EQ(ZQVQ7TFamilyRayTracingAccelerationStructureSW::create(*software)->gpuAddress(),
              buffer->gpuAddress() + 256);
    EXPECT_EQ(ZQVQ7TFamilyRayTracingAccelerationStructureSW::create(*device, 512, 0, NYQStorageMode::Shared)->size(),
              512u);
}

TEST_F(Structures, LieAlignedInPrivateHeaps) {
    const auto heap = device->newHeapWithDescriptor({.size = 1 << 20});
    const auto first = heap->newBufferWithLength(100, 0);
    descriptor.instanceCount = 10;
    const auto structure = heap->newAccelerationStructureWithDescriptor(descriptor);
    EXPECT_EQ(structure->size(), 2496u);
    EXPECT_EQ(structure->gpuAddress(), first->gpuAddress() + 16384);
    EXPECT_EQ(device->heapAccelerationStructureSizeAndAlignWithDescriptor(descriptor), (NYQSizeAndAlign{2496, 16384}));

    const auto placement = device->newHeapWithDescriptor({.size = 1 << 20, .type = NYQHeapType::Placement});
    EXPECT_EQ(placement->newAccelerationStructureWithSize(1000, 32768, 77)->resourceIndex(), 77u);
    EXPECT_FALSE(placement->newAccelerationStructureWithSize(1000, 256));
    EXPECT_FALSE(device->newHeapWithDescriptor({.size = 1 << 20, .resourceOptions = NYQResourceStorageModeShared})
                     ->newAccelerationStructureWithSize(1000));
}

TEST_F(Structures, ComeBackFromTheirStoredFormWithTheirOwnIdentifier) {
    const auto source = handWritten();
    const auto size = device->newBufferWithLength(8);
    cpu->writeSerializedAccelerationStructureSize(*source, *size, 0);
    EXPECT_EQ(loadUnaligned<uint64_t>(size->contents()), 1024u);

    cpu->writeCompactedAccelerationStructureSize(*source, *size, 0);
    EXPECT_EQ(loadUnaligned<uint64_t>(size->contents()), bytesOf(*source).size());

    const Bytes bytes = stored(*source);
    EXPECT_TRUE(device->isCompatibleWithAccelerationStructure(loadUnaligned<uint64_t>(bytes.data())));
    EXPECT_FALSE(device->isCompatibleWithAccelerationStructure(0x1006'00071A17));
    EXPECT_TRUE(device->isCompatibleWithAccelerationStructure(0x3005001'12345678));
    const auto restored = device->deserializePrimitiveAccelerationStructureFromBytes(bytes, descriptor);
    EXPECT_EQ(bytesOf(*restored), with(bytesOf(*source), 144, restored->gpuAddress()));

    const auto compacted = sharedStructure();
    cpu->copyAndCompactAccelerationStructure(*source, *compacted);
    EXPECT_EQ(bytesOf(*compacted), with(bytesOf(*source), 144, compacted->gpuAddress()));

    const sys::Recorder recorder;
    cpu->copyAccelerationStructure(*source, compacted.get());
    EXPECT_THAT(recorder.failures(), testing::ElementsAre(testing::HasSubstr("copyAccelerationStructure")));
}

TEST_F(Structures, RebindTheirInstancesWhenRestored) {
    const auto a = sharedStructure(), b = sharedStructure();
    const std::array primitives{a.get(), b.get()};
    const Bytes restored =
        bytesOf(*device->deserializeInstanceAccelerationStructureFromBytes(storedInstances(), primitives, descriptor));
    EXPECT_EQ(loadUnaligned<uint32_t>(&restored[300]), b->resourceIndex());
    EXPECT_EQ(loadUnaligned<uint64_t>(&restored[384]), b->gpuAddress());
    EXPECT_EQ(loadUnaligned<uint32_t>(&restored[808]), b->resourceIndex());
    EXPECT_EQ(loadUnaligned<uint64_t>(&restored[584]), a->gpuAddress());

    // Moving instances have no address.
    const Bytes moving = with(storedInstances(), 88, 0xC2001006);
    const auto noticesFor = [&](NYQAccelerationStructureInstanceDescriptorType type) {
        descriptor.instanceDescriptorType = type;
        return test::captureStandardError([&] {
            const auto structure =
                device->deserializeInstanceAccelerationStructureFromBytes(moving, primitives, descriptor);
            EXPECT_EQ(bytesOf(*structure)[384], moving[24 + 384]);
        });
    };
    EXPECT_EQ(noticesFor(NYQAccelerationStructureInstanceDescriptorType::IndirectMotion), "");
    EXPECT_THAT(noticesFor(NYQAccelerationStructureInstanceDescriptorType::Default),
                testing::StartsWith("ZQV: Unexpected instance descriptor type passed from app (ignored)"));
}

TEST_F(Structures, RefuseMalformedBytesAndStayAsTheyWere) {
    const Bytes good = storedInstances();
    std::vector<Bytes> bad = {
        with(good, 8, uint64_t{1025}),   with(good, 8, uint64_t{23}),
        with(good, 8, UINT64_MAX),       with(good, 144, uint64_t{1001}),
        with(good, 152, uint64_t{833}),  with(good, 840, uint64_t{909}),
        with(good, 96, uint64_t{1001}),  // The size that later copies go by.
        with(good, 840, UINT64_MAX - 8), with(good, 848, 2u),
    };
    for (size_t length = 0; length < good.size(); ++length) {
        bad.emplace_back(good.begin(), good.begin() + length);
    }
    const auto destination = sharedStructure(), tooSmall = sharedStructure(999);
    const std::array primitives{tooSmall.get(), tooSmall.get()};
    test::captureStandardError([&] {
        for (const Bytes& bytes : bad) {
            EXPECT_FALSE(device->deserializeInstanceAccelerationStructure(*destination, bytes, primitives, descriptor));
        }
        EXPECT_FALSE(device->deserializePrimitiveAccelerationStructure(*tooSmall, good, descriptor));
        EXPECT_FALSE(
            device->deserializePrimitiveAccelerationStructureFromBytes(with(good, 16, uint64_t{999}), descriptor));

        cpu->copyAndCompactAccelerationStructure(*handWritten(1001), *destination);
        cpu->copyAndCompactAccelerationStructure(*handWritten(), *tooSmall);
        EXPECT_EQ(stored(*handWritten(UINT64_MAX - 8)), Bytes(1024));
        const auto sizes = device->newBufferWithLength(16);
        cpu->writeCompactedAccelerationStructureSize(*handWritten(1001), *sizes, 0);
        cpu->writeSerializedAccelerationStructureSize(*handWritten(UINT64_MAX - 8), *sizes, 8);
        EXPECT_EQ((loadUnaligned<std::array<uint64_t, 2>>(sizes->contents())), (std::array<uint64_t, 2>{}));
    });
    EXPECT_EQ(bytesOf(*destination), Bytes(1000));
    EXPECT_EQ(bytesOf(*tooSmall), Bytes(999));
}

}  // namespace
}  // namespace ZQV
