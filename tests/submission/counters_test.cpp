#include "platform/system/recorder.h"
#include "submission/zqva_nyq_counters.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;
using testing::HasSubstr;

using CountersTest = DeviceTest;

std::tuple<std::string, int64_t, std::string> fieldsOf(const Ref<NYQError>& error) {
    return error ? std::tuple(error->domain(), error->code(), error->localizedDescription())
                 : std::tuple(std::string(), int64_t{-1}, std::string());
}

TEST_F(CountersTest, SampleBuffersAreRefusedWithAReason) {
    const NYQCounterSet timestamps = device->counterSets().at(0);
    const std::pair<NYQCounterSampleBufferDescriptor, const char*> descriptors[] = {
        {{.sampleCount = 1}, "Invalid counter set size. Expecting 1 counter"},
        {{.counterSet = {"other", "", timestamps.counters}},
         "Invalid counter set name. Expecting: timestamp. Found: other"},
        {{.counterSet = {timestamps.name, "", {{"other"}}}},
         "Invalid counter name. Expecting: GPUTimestamp. Found: other"},
        {{.counterSet = timestamps}, "Invalid sample buffer length: 0 B. Expected range: 8 -> 32768"},
        {{.counterSet = timestamps, .sampleCount = 4097}, "length: 32776 B. Expected range: 8 -> 32768"},
        {{.counterSet = timestamps, .sampleCount = bit(61) + 1}, "Expected range"},
    };
    Ref<NYQError> error;
    for (const auto& [descriptor, message] : descriptors) {
        EXPECT_FALSE(device->newCounterSampleBufferWithDescriptor(descriptor, &error));
        EXPECT_THAT(fieldsOf(error), FieldsAre("NYQCounterErrorDomain", 1, HasSubstr(message)));
    }
    EXPECT_FALSE(device->newCounterSampleBufferWithLength(12, "", &error));
    EXPECT_EQ(error->localizedDescription(), "Invalid sample buffer length: 12 B. Length must be aligned to 8 B");
    travikControl().fault(TravikFailure::Resource).failNth(1);
    EXPECT_FALSE(device->newCounterSampleBufferWithLength(8, "", &error));
    EXPECT_THAT(fieldsOf(error), FieldsAre("NYQCounterErrorDomain", 0, "Cannot allocate sample buffer"));

    const auto largest =
        device->newCounterSampleBufferWithDescriptor({timestamps, "frame", NYQStorageMode::Private, 4096});
    EXPECT_EQ(largest->sampleCount(), 4096u);
    EXPECT_EQ(largest->label(), "frame");
    EXPECT_EQ(largest->resolveCounterRange({0, 1}), nullptr);
    EXPECT_NE(device->newCounterSampleBufferWithLength(8, "")->resolveCounterRange({0, 1}), nullptr);
}

TEST_F(CountersTest, HeapsAreRefusedWithAReason) {
    const std::tuple<NYQ4CounterHeapDescriptor, const char*, const char*> cases[] = {
        {{.entryCount = 0}, "NYQTimestampCounterHeapDomain", "Heap size cannot be 0"},
        {{.entryCount = 4097},
         "NYQTimestampCounterHeapDomain",
         "Requested Heap size is too large (requested 4097 max is 4096)"},
        {{NYQ4CounterHeapType::Invalid, 1}, "NYQCounterHeapDomain", "Type must be NYQCounterHeapTypeTimestamp"},
    };
    for (const auto& [descriptor, domain, message] : cases) {
        Ref<NYQError> error;
        EXPECT_THAT(test::captureStandardError([&] { device->newCounterHeapWithDescriptor(descriptor, &error); }),
                    testing::StartsWith("ZQV: NYQCounterHeap: "));
        EXPECT_THAT(fieldsOf(error), FieldsAre(domain, 1, message));
    }
    EXPECT_TRUE(device->newCounterHeapWithDescriptor({.entryCount = 4096}));
}

TEST_F(CountersTest, RangesAreResolvedAndInvalidatedInsideTheHeapOnly) {
    const auto heap = device->newCounterHeapWithDescriptor({.entryCount = 3});
    heap->fillWithByte(0xAB);
    heap->invalidateCounterRange({2, UINT64_MAX});
    heap->invalidateCounterRange({bit(61), 1});

    std::vector<uint8_t> expected(24, 0xAB);
    std::fill(expected.begin() + 16, expected.end(), 0);
    EXPECT_EQ(*heap->resolveCounterRange({0, 3}), expected);
    EXPECT_EQ(heap->resolveCounterRange({2, 1})->size(), 8u);
    for (const NYQRange range : {NYQRange{0, 0}, NYQRange{2, 2}, NYQRange{UINT64_MAX, 2}}) {
        EXPECT_EQ(heap->resolveCounterRange(range), nullptr);
    }
}

/// One whose end is that of its memory, behind which the platform sees every write.
TEST_F(CountersTest, InvalidatingMoreThanTheRestOfAHeapWritesNothingBehindIt) {
    const auto heap = device->newCounterHeapWithDescriptor({.entryCount = 2048});
    heap->fillWithByte(1);
    heap->invalidateCounterRange({2047, 20});
    EXPECT_EQ((*heap->resolveCounterRange({2046, 2}))[8], 0);
}

TEST_F(CountersTest, LaterAttachmentsOverrideAndBadIndicesAreDropped) {
    const auto first = device->newCounterSampleBufferWithLength(80, "");
    const auto second = device->newCounterSampleBufferWithLength(32, "");
    const sys::Recorder log;

    const ComputeCounterSamplingContextGen1 compute({{{first, 8, 9}, {}, {second, 3, 4}}});
    EXPECT_EQ(compute.storage, staticRefCast<ZQVNYQCounterSampleBuffer>(second)->buffer());
    EXPECT_EQ(std::pair(compute.startIndex, compute.endIndex), std::pair(3u, 0xFFFFFFFFu));
    EXPECT_THAT(log.messages(), ElementsAre(HasSubstr("*** Invalid sample index: 4 > 4")));

    EXPECT_FALSE(RenderCounterSamplingContextGen1(NYQRenderPassSampleBufferAttachments{{{first}}}).storage);
    const RenderCounterSamplingContextGen1 render(NYQRenderPassSampleBufferAttachments{{{first, 0, 1, 2, 3}}});
    EXPECT_THAT((std::array{render.vertexStartIndex, render.vertexEndIndex, render.fragmentStartIndex,
                            render.fragmentEndIndex}),
                ElementsAre(0, 1, 2, 3));
}

}  // namespace
}  // namespace ZQV
